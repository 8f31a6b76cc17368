/*
 * Turns addresses into socket structures and back, reads and sets the name of this machine, lists
 * the addresses of its interfaces and asks the system's resolver for those of a host. SockAddr
 * keeps one of three families in a zeroed storage, and its accessors go by the family that the
 * constructor wrote there. GetIpList and GetIpIfaceMap share the walk in EachInterface and leave
 * out special addresses. SetHostName tells the kernel first and then changes the files of the
 * system at hand, under a lock.
 */
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/reshandle.h>
#include <netdb.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fstream>
#include <functional>
#include <memory>
#include <set>

namespace axo_net {
namespace {

std::string AddressText(int family, const void* address) {
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(family, address, text, sizeof(text));
  return text;
}

/// Calls `use` with each address of the interfaces, IPv4 first, and the name of its interface.
void EachInterface(const std::function<void(const Ip&, const std::string& name)>& use) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) throw axo_err::System("getifaddrs", errno);
  // Frees the list also when `use` throws.
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, &freeifaddrs);
  for (const int family : {AF_INET, AF_INET6}) {
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
      // An interface can have an entry without an address.
      if (entry->ifa_addr && entry->ifa_addr->sa_family == family) {
        use(Ip(SockAddr(entry->ifa_addr).ip()), entry->ifa_name);
      }
    }
  }
}

/// Gives a key of a file of settings its value, and adds the key when it isn't there.
void SetLine(const std::string& path, const std::string& key, const std::string& value) {
  axo_file::Lock lock;
  lock.DoLockWithTimeout(path, true, 1, 10);
  std::string text = lock.Read();
  // A new key must start on its own line, and the search for the end of a value below relies on a
  // line break.
  if (!str::EndsWith(text, "\n")) text += "\n";
  // The key counts only at the start of a line, so "#HOSTNAME=" isn't taken for it.
  size_t line = str::StartsWith(text, key) ? 0 : text.find("\n" + key);
  if (line == std::string::npos) {
    text += key + value + "\n";
  } else {
    // The search stops at the line break before the key, which must stay. In "A=1\nHOSTNAME=old\n"
    // line goes from 3 to 4, begin is 13, and the three characters up to the next break are
    // replaced.
    if (text[line] == '\n') ++line;
    const size_t begin = line + key.size();
    text.replace(begin, text.find('\n', begin) - begin, value);
  }
  lock.Write(text);
}

void SetFile(const std::string& path, const std::string& text) {
  axo_file::Lock().DoLockWithTimeout(path, true, 1, 10).Write(text);
}

}  // namespace

SockAddr::SockAddr(const std::string& ip, int port) {
  // Checked before the casts to 16 bits below, which would turn 65616 into 80.
  if (port < 0 || port > 0xFFFF) throw axo_err::Value("port", str::Str(long(port)));
  std::string address = ip;
  if (test::Ip4(address)) {
    auto& in = reinterpret_cast<sockaddr_in&>(storage_);
    in.sin_family = AF_INET;
    in.sin_port = htons(uint16_t(port));
    inet_pton(AF_INET, address.c_str(), &in.sin_addr);
  } else if (test::Ip6(address)) {
    auto& in = reinterpret_cast<sockaddr_in6&>(storage_);
    in.sin6_family = AF_INET6;
    in.sin6_port = htons(uint16_t(port));
    inet_pton(AF_INET6, address.c_str(), &in.sin6_addr);
  } else {
    throw axo_err::Value("ip", ip);
  }
}

SockAddr::SockAddr(const std::string& path) {
  auto& un = reinterpret_cast<sockaddr_un&>(storage_);
  // One byte must stay free for the closing zero, which is there already because storage_ starts
  // out zeroed.
  if (path.size() >= sizeof(un.sun_path)) throw axo_err::Value("path", path);
  un.sun_family = AF_UNIX;
  std::memcpy(un.sun_path, path.data(), path.size());
}

SockAddr::SockAddr(const sockaddr* addr) {
  if (!addr || (addr->sa_family != AF_INET && addr->sa_family != AF_INET6)) throw axo_err::Value("sockaddr", "");
  // An IPv6 address is larger than a plain sockaddr, so the family decides how much is copied.
  std::memcpy(&storage_, addr, addr->sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
}

socklen_t SockAddr::addrsize() const {
  switch (family()) {
    case AF_INET:
      return sizeof(sockaddr_in);
    case AF_INET6:
      return sizeof(sockaddr_in6);
    case AF_UNIX:
      return sizeof(sockaddr_un);
    default:
      throw axo_err::Value("sockaddr", "");
  }
}

// For the Internet families only, as ip() is: in a unix address the path stands at this place.
int SockAddr::port() const {
  // Both families have it at the same place.
  return ntohs(reinterpret_cast<const sockaddr_in&>(storage_).sin_port);
}

std::string SockAddr::ip() const {
  if (family() == AF_INET) return AddressText(AF_INET, &reinterpret_cast<const sockaddr_in&>(storage_).sin_addr);
  return AddressText(AF_INET6, &reinterpret_cast<const sockaddr_in6&>(storage_).sin6_addr);
}

// Tries to bind a fresh socket. The answer holds for that moment only, since nothing keeps the
// address for the caller.
bool SockAddr::IsBusy(Proto proto) const {
  const ResHandle socket(::socket(family(), (proto == Tcp ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC, 0));
  if (!socket) throw axo_err::Error("socket", "open");
  return bind(socket, addr(), addrsize()) != 0;
}

std::string GetHostName() {
  char buffer[HOST_NAME_MAX + 1];
  if (gethostname(buffer, sizeof(buffer)) != 0) return {};
  const std::string name = buffer;
  if (!axo_env::IsDebianFamily(axo_env::GetOsType()) || test::Const<&test::Domain>(name)) return name;

  // Debian's own name is short; the full one stands beside it in /etc/hosts, in either order.
  std::string hosts = axo_file::Read("/etc/hosts");
  while (!hosts.empty()) {
    std::string line = str::GetWord(hosts, '\n'), full;
    bool found = false;
    while (!line.empty()) {
      const std::string word = str::GetWord(line);
      if (word == name) {
        found = true;
      } else if (test::Const<&test::Domain>(word) && !test::Const<&test::Ip>(word)) {
        full = word;
      }
      if (found && !full.empty()) return full;
    }
  }
  return name;
}

void SetHostName(const std::string& name) {
  // The name goes into files that the system's start-up scripts run as code.
  const auto good = [](char c) { return test::isAlphaDigit(c) || c == '-' || c == '.'; };
  if (!std::all_of(name.begin(), name.end(), good)) throw axo_err::Value("hostname", name);
  // Comes before the files, so that a refusal leaves them untouched.
  if (sethostname(name.data(), name.size()) != 0) throw axo_err::System("sethostname", errno);

  const int os = axo_env::GetOsType();
  if (axo_env::IsDebianFamily(os)) {
    SetFile("/etc/hostname", name);
  } else if (axo_env::IsRedHatFamily(os)) {
    if (axo_file::Exists("/etc/hostname")) SetFile("/etc/hostname", name);
    SetLine("/etc/sysconfig/network", "HOSTNAME=", name);
  } else if (os == axo_env::FreeBSD) {
    SetLine("/etc/rc.conf", "hostname=", "\"" + name + "\"");
  }
}

void GetIpList(std::list<std::string>& ips) {
  std::set<std::string> seen;
  EachInterface([&](const Ip& ip, const std::string&) {
    // The address is noted before it is judged, so a special one that an interface has can't come
    // in through the file below either.
    if (seen.insert(ip.Str()).second && !ip.IsSpecial()) ips.push_back(ip.Str());
  });
  // Addresses that lead here from elsewhere, such as those of a router that passes them on.
  std::ifstream file("etc/iplist.conf");
  // Without the file the first getline fails and nothing is added.
  for (std::string line; std::getline(file, line);) {
    if (test::Ip(line) && seen.insert(line).second) ips.push_back(line);
  }
}

void GetIpIfaceMap(std::map<std::string, std::string>& interfaces) {
  EachInterface([&](const Ip& ip, const std::string& name) {
    // An address found on two interfaces keeps the name met last.
    if (!ip.IsSpecial()) interfaces[ip.Str()] = name;
  });
}

void GetHostIp(const std::string& host, int family, std::vector<std::string>& ips) {
  std::string buffer(512, 0);
  hostent entry{}, *found = nullptr;
  int error = 0;
  // ERANGE means that the answer doesn't fit, so the buffer doubles from 512 bytes until it does.
  // The result points into the buffer, which must stay unchanged until the addresses are read.
  while (gethostbyname2_r(host.c_str(), family, &entry, buffer.data(), buffer.size(), &found, &error) == ERANGE) {
    buffer.resize(buffer.size() * 2);
  }
  // Stays null for an unknown name as for a failed look-up, and ips is left as it was.
  if (!found) return;
  for (char** address = found->h_addr_list; *address; ++address) {
    ips.push_back(AddressText(found->h_addrtype, *address));
  }
}

std::vector<std::string> GetHostIp(const std::string& host) {
  std::vector<std::string> ips;
  GetHostIp(host, AF_INET6, ips);
  GetHostIp(host, AF_INET, ips);
  return ips;
}

}  // namespace axo_net
