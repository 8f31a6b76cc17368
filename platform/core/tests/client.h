#pragma once
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

// What a program needs to try the small panel of tests/trial.
namespace corekit {

/// What a request tells about itself: "HTTP_COOKIE" and the like.
using Environment = std::vector<std::pair<std::string, std::string>>;

class Socket {
 public:
  explicit Socket(const std::string& path) : fd_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    connected_ = connect(fd_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }
  ~Socket() { close(fd_); }
  Socket(const Socket&) = delete;

  bool Connected() const { return connected_; }
  void Send(const std::string& data) const { send(fd_, data.data(), data.size(), MSG_NOSIGNAL); }
  std::string Receive() const {
    std::string answer;
    char piece[65536];
    for (ssize_t got; (got = recv(fd_, piece, sizeof piece, 0)) > 0;) answer.append(piece, static_cast<size_t>(got));
    return answer;
  }

 private:
  const int fd_;
  bool connected_;
};

/// The bytes of a request. `width` is that of the lengths: 4, or 8 as a front server sends them.
inline std::string Bytes(const std::string& query, const Environment& more = {}, size_t width = 4) {
  Environment all = {{"REQUEST_METHOD", "GET"}, {"QUERY_STRING", query}, {"REMOTE_ADDR", "192.0.2.1"}};
  all.insert(all.end(), more.begin(), more.end());
  std::string data;
  const auto length = [&](std::uint64_t size) { data.append(reinterpret_cast<const char*>(&size), width); };
  for (const auto& [name, value] : all) {
    length(name.size() + 1 + value.size());
    data += name + "=" + value;
  }
  length(0);
  return data;
}

/// Makes the installation of a small panel in the current folder, of what was built in another one.
inline void Install(const std::string& panel, const std::string& source,
                    const std::string& trial = "/platform/core/tests/trial") {
  namespace fs = std::filesystem;
  for (const char* folder : {"bin", "etc/xml", "lib", "sbin", "tmp", "var"}) fs::create_directories(folder);
  for (const char* folder : {"xmlschema", "skins"}) fs::create_directory_symlink(panel + "/" + folder, folder);
  for (const char* program : {"core", "launcher"}) fs::copy(panel + "/bin/" + program, "bin/");
  fs::create_symlink("../bin/launcher", "sbin/xmlinstall");
  for (const auto& folder : {panel + "/lib", panel + "/../tests" + trial.substr(trial.rfind('/'))})
    for (const auto& file : fs::directory_iterator(folder))
      fs::create_symlink(fs::canonical(file), "lib/" + file.path().filename().string());
  for (const auto& folder : {std::string("/src/tvoapi/pages"), std::string("/platform/core/pages"), trial})
    for (const auto& file : fs::directory_iterator(source + folder))
      if (file.path().extension() == ".xml") fs::copy(file, "etc/xml/");
}

}  // namespace corekit
