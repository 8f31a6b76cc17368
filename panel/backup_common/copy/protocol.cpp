/*
 * Carries the talk between the program's processes: requests over a Unix socket, each ended by the
 * end of input, and messages over a pipe, each led by its length. A short-lived call uses
 * SendCommand, which connects to the socket that the client has opened with Listen, sends its
 * request and reads the answer. Both sides must come to the same ControlSocket path; it is
 * relative, so they need the same working directory as well as the same storage name.
 */
#include "protocol.h"

#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

/// Calls bind or connect.
template <class Call>
bool At(const std::string& path, int socket, Call call) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // An equal size is refused too, because the zero that ends the path needs the last byte.
  if (path.size() >= sizeof address.sun_path) {
    errno = ENAMETOOLONG;
    return false;
  }
  std::memcpy(address.sun_path, path.data(), path.size());
  return call(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

ResHandle OpenSocket(int flags) {
  ResHandle handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
  if (!handle) throw std::runtime_error("Failed to open socket");
  return handle;
}

/// A pipe may give less than it is asked for.
bool ReadAll(int descriptor, char* data, size_t size) {
  while (size) {
    const ssize_t got = read(descriptor, data, size);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    data += got;
    size -= static_cast<size_t>(got);
  }
  return true;
}

}  // namespace

std::string ControlSocket(const std::string& storage) {
  return str::Append("tmp/backup2_copy.sock", storage, "#");
}

ResHandle Listen(const std::string& path) {
  const ResHandle handle = OpenSocket(SOCK_NONBLOCK);
  // bind fails while the file exists, even if nobody listens there any more.
  axo_file::RemoveFile(path);
  // bind creates the file, with 0777 & ~0177 = 0600. The mask belongs to the whole process, so it
  // is put back right after; the client calls this before it has threads for calls.
  const mode_t mask = umask(0177);
  const bool bound = At(path, handle, bind);
  // Kept now, before later calls can change it.
  const int error = errno;
  umask(mask);
  if (!bound) throw std::runtime_error("Failed to bind to '" + path + "' error " + std::to_string(error));
  if (listen(handle, 5) != 0) throw std::runtime_error("Failed to listen");
  return handle;
}

std::string SendCommand(const std::string& request) {
  const std::string path = ControlSocket(axo_env::GetEnv("BACKUP_STORAGE"));
  AXO_LOG(logger, TRACE, "%s command = %s, storage = '%s'", __func__, request.c_str(), path.c_str());
  const ResHandle handle = OpenSocket(0);
  if (!At(path, handle, connect)) throw std::runtime_error("Failed to connect to size control server socket");
  if (send(handle, request.data(), request.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(request.size()))
    throw std::runtime_error("Failed to send command");
  // Read at the other side returns only at the end of input; without this both would wait for each
  // other.
  shutdown(handle, SHUT_WR);
  std::string answer = Read(handle);
  if (answer.empty()) throw std::runtime_error("Size control client has ended without an answer");
  const std::string word = str::GetWord(answer);
  // "ERR disk full" throws "disk full"; a bare "ERR" throws that word, so the message isn't empty.
  if (word != "OK") throw std::runtime_error(answer.empty() ? word : answer);
  return answer;
}

std::string Read(const ResHandle& handle) {
  std::string text;
  for (char piece[1024];;) {
    const ssize_t got = read(handle, piece, sizeof piece);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) throw std::runtime_error("Failed to read");
    if (got == 0) return text;
    text.append(piece, static_cast<size_t>(got));
  }
}

bool WriteAll(int descriptor, const std::string& text) {
  for (size_t at = 0; at < text.size();) {
    const ssize_t put = write(descriptor, text.data() + at, text.size() - at);
    if (put < 0 && errno == EINTR) continue;
    if (put <= 0) return false;
    at += static_cast<size_t>(put);
  }
  return true;
}

std::string Message(const std::string& text) {
  const auto length = static_cast<std::int32_t>(text.size());
  return std::string(reinterpret_cast<const char*>(&length), sizeof length) + text;
}

std::string ReadMessage(int descriptor) {
  std::int32_t length = 0;
  // A negative length would become a huge size_t below. Zero is valid: ReadAll then reads nothing
  // and the text is empty.
  if (!ReadAll(descriptor, reinterpret_cast<char*>(&length), sizeof length) || length < 0)
    throw std::runtime_error("Failed to get answer size from server");
  std::string text(static_cast<size_t>(length), '\0');
  if (!ReadAll(descriptor, text.data(), text.size())) throw std::runtime_error("Failed to get answer from server");
  return text;
}

}  // namespace backup2_copy
