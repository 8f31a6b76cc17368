/*
 * Reads headers, arguments and addresses of a request through libmicrohttpd, builds answers, and
 * decides who may ask for what. Two decisions rest on the binding: AddCorsHeader holds the page's
 * origin against the allowed ones, and CheckIpAccess holds path and client address against the
 * access rules. Requests leave nothing behind here; the one flag shared with others is Finish,
 * which makes QueueError close the connections that it answers.
 */
#include "http.h"

#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace {

axo_log::Module logger("main", "core");

std::string Value(MHD_Connection* connection, MHD_ValueKind kind, const char* name) {
  const char* value = MHD_lookup_connection_value(connection, kind, name);
  return value ? value : "";
}

/// An address that starts with a scheme, cut in two.
std::pair<std::string, std::string> SplitOrigin(std::string origin) {
  const std::string scheme = str::GetWord(origin, "://");
  return {scheme, origin};
}

/// Tells whether an entry of the configuration allows a page's origin.
class Origin {
 public:
  explicit Origin(const std::string& origin) : origin_(origin) {}

  // The page's origin must be named in full, be covered by a lone "*", or match an entry like
  // "*.b.c" with the same scheme. Cutting the first label off leaves "b.c" of "a.b.c", but "a.b.c"
  // of "x.a.b.c": the star stands for one label. A port is part of the host and has to agree.
  bool operator()(const std::string& allowed) const {
    if (origin_.empty()) return false;
    if (allowed == origin_ || allowed == "*") return true;
    auto [scheme, host] = SplitOrigin(allowed);
    auto [own_scheme, own_host] = SplitOrigin(origin_);
    if (scheme != own_scheme || !host.starts_with("*.")) return false;
    str::GetWord(host, '.');
    str::GetWord(own_host, '.');
    return host == own_host;
  }

 private:
  const std::string origin_;
};

/// The segments of a path that lead anywhere. The same page must not have a second name that no rule knows.
std::vector<std::string_view> Segments(std::string_view path) {
  // "//a/./b/" gives "a" and "b". ".." is kept, so that CheckIpAccess can find and refuse it. The
  // views point into the caller's text, which must outlive them.
  std::vector<std::string_view> result;
  for (size_t start = 0; start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const std::string_view segment = path.substr(start, end - start);
    if (!segment.empty() && segment != ".") result.push_back(segment);
    start = end + 1;
  }
  return result;
}

}  // namespace

std::atomic<bool> Finish{false};

// The library copies the text, so a temporary will do. The deleter gives up our own reference; a
// queued response lives on until it is sent. The result can hold null, which callers must check.
Response MakeResponse(const std::string& text) {
  return {MHD_create_response_from_buffer(text.size(), const_cast<char*>(text.data()), MHD_RESPMEM_MUST_COPY),
          &MHD_destroy_response};
}

void AddHeader(const Response& response, const char* name, const std::string& value) {
  MHD_add_response_header(response.get(), name, value.c_str());
}

std::string Header(MHD_Connection* connection, const char* name) {
  return Value(connection, MHD_HEADER_KIND, name);
}

std::string Argument(MHD_Connection* connection, const char* name) {
  return Value(connection, MHD_GET_ARGUMENT_KIND, name);
}

bool HasHeader(MHD_Connection* connection, const char* name) {
  return MHD_lookup_connection_value(connection, MHD_HEADER_KIND, name);
}

std::string PanelCookies(const std::string& header) {
  // "a=1;__Host-b=2;c=3" becomes "a=1; c=3; b=2": marked cookies lose the mark and go last.
  const std::string mark = "__Host-";
  StringVector cookies, own;
  for (const auto& cookie : str::Split<StringVector>(header, ";"))
    cookie.starts_with(mark) ? own.push_back(cookie.substr(mark.size())) : cookies.push_back(cookie);
  cookies.insert(cookies.end(), own.begin(), own.end());
  return str::Join(cookies, "; ");
}

bool WantsJson(MHD_Connection* connection) {
  return Argument(connection, "out").find("json") != std::string::npos;
}

std::string Host(MHD_Connection* connection, const Binding& binding) {
  if (HasHeader(connection, "Host")) return Header(connection, "Host");
  return axo_net::QuoteIp(binding.ip) + ":" + std::to_string(binding.port);
}

const sockaddr* ClientAddress(MHD_Connection* connection) {
  const auto* info = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS);
  return info ? info->client_addr : nullptr;
}

// A binding may listen on every address of the machine; the socket knows which one the client
// reached.
axo_net::SockAddr OwnAddress(MHD_Connection* connection) {
  sockaddr_storage own{};
  socklen_t size = sizeof(own);
  const int socket = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
  getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size);
  return axo_net::SockAddr(reinterpret_cast<sockaddr*>(&own));
}

std::string EscapePath(const std::string& path) {
  // "%" and "?" are not in the list: a path decoded to "a b?" becomes "a%20b%3F", so the mark
  // doesn't start a query. Line breaks are encoded too, and can't begin another header.
  static const std::string plain = "-._~!$&'()*+,;=:@/";
  std::string result;
  for (const unsigned char c : path) {
    if (test::isAlphaDigit(c) || plain.find(static_cast<char>(c)) != std::string::npos) {
      result += static_cast<char>(c);
    } else {
      result += str::Format("%%%02X", c);
    }
  }
  return result;
}

MHD_Result Redirect(MHD_Connection* connection, const std::string& location) {
  const Response response = MakeResponse("");
  if (!response) return MHD_NO;
  AddHeader(response, "Location", location);
  AddHeader(response, "Connection", "close");
  return MHD_queue_response(connection, MHD_HTTP_MOVED_PERMANENTLY, response.get());
}

void AddCorsHeader(MHD_Connection* connection, const Response& response, const Binding& binding) {
  const std::string origin = Header(connection, "Origin");
  const Origin allowed(origin);
  // Without the headers below, the browser keeps the answer from the page.
  if (std::none_of(binding.allow_origin.begin(), binding.allow_origin.end(), allowed)) {
    // Browsers name the origin of a form also to the server that it came from.
    if (!origin.empty() && SplitOrigin(origin).second != Header(connection, "Host"))
      AXO_LOG(logger, WARNING, "Cross-origin request from '%s' denied", origin.c_str());
    return;
  }
  // The origin itself is echoed, even where "*" allowed it, because browsers refuse a star
  // together with credentials.
  AddHeader(response, "Access-Control-Allow-Origin", origin);
  AddHeader(response, "Access-Control-Allow-Credentials", "true");
  AddHeader(response, "Access-Control-Allow-Methods", "GET, POST, OPTIONS");
  const char* asked = "Access-Control-Request-Headers";
  AddHeader(response, "Access-Control-Allow-Headers",
            HasHeader(connection, asked) ? Header(connection, asked) : "TVO-Client");
}

// A rule with a leading slash fits only the identical path. Others fit by whole segments: "mancgi"
// covers "mancgi/p" but not "mancgi2", and an empty rule covers every path.
bool IsChildUrlpath(const std::string& url, const std::string& rule) {
  AXO_DEBUG(logger, "check url '%s' for rule '%s'", url.c_str(), rule.c_str());
  if (url == rule) return true;
  if (rule.starts_with("/")) return false;
  const auto path = Segments(url), parent = Segments(rule);
  return parent.size() <= path.size() && std::equal(parent.begin(), parent.end(), path.begin());
}

// The first rule that fits the path and holds the client's address decides. When none holds it,
// one allowing rule for the path is enough to shut the client out; with denying rules only, or
// none for the path, it is let in. If "mancgi" is allowed to one network, a client from outside
// gets false for "mancgi/p" and true for "other".
bool CheckIpAccess(const Binding& binding, const std::string& path, MHD_Connection* connection) {
  if (binding.access_rules.empty()) return true;
  // Out of a folder and back in again, "mancgi/../cgi/p" is "mancgi/p". Browsers don't send such paths.
  if (const auto steps = Segments(path); std::find(steps.begin(), steps.end(), "..") != steps.end()) return false;
  const axo_net::Ip client(axo_net::SockAddr(ClientAddress(connection)).ip());
  bool others = true;
  for (const auto& rule : binding.access_rules) {
    if (!IsChildUrlpath(path, rule.path)) continue;
    const bool allow = rule.mode == AccessRule::Allow;
    if (allow) others = false;
    // A prefix length that is no number would let in everybody.
    if (std::string range = rule.range; !test::IpRange(range))
      throw std::runtime_error("Bad address range '" + range + "' in an access rule");
    if (axo_net::IpRange(rule.range).Has(client)) return allow;
  }
  return others;
}
