// /ipmi/IDENTIFIER/VENDOR/...: the pages of a management board, for whoever knows the name of its file in ipmi/.
#include "adapter.h"

#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include "../http.h"
#include "forwarder.h"

namespace {

axo_log::Module logger("ipmi", "core");

constexpr size_t kLongestPage = 8 << 20;

// A compressed page couldn't be rewritten.
const StringSet kNotForBoards = {"authorization", "accept-encoding"};
const StringSet kNotForLogins = {"authorization", "accept-encoding", "cookie", "content-length"};

MHD_Result GetQueryString(void* text, MHD_ValueKind, const char* name, const char* value) {
  const std::string escaped = str::Replace(EscapePath(name), {{"&", "%26"}, {"=", "%3D"}, {"+", "%2B"}});
  str::inpl::Append(*static_cast<std::string*>(text), escaped + "=" + str::url::Encode(value ? value : ""), "&");
  return MHD_YES;
}

std::string RequestLine(const BoardRequest& asked) {
  std::string query;
  MHD_get_connection_values(asked.connection, MHD_GET_ARGUMENT_KIND, GetQueryString, &query);
  return asked.method + " " + EscapePath(asked.path) + (query.empty() ? "" : "?" + query) + " HTTP/1.1\r\n";
}

/// Finds out from a board's start page who has made it, and sends the browser on.
class IpmiType : public IpmiAdapter {
 public:
  explicit IpmiType(const BoardRequest& asked) : IpmiAdapter(asked), identifier_(asked.prefix) {
    AXO_LOG(logger, EXT, "%s", "Detect IPMI type");
    IgnoreBody();
    Begin(address_, "GET / HTTP/1.1\r\n" + plain_headers_ + "Connection: close\r\n\r\n");
  }

  void Process(const Events& events) override {
    std::string piece;
    const auto result = link.Process(events, request, piece, kLongestPage);
    Hold(page_, piece);
    if (result == Link::Open) return;
    const std::pair<const char*, const char*> markers[] = {
        {"/login.asp", "asus"}, {"/cgi/login.cgi", "supermicro"}, {"lights-out100_rgb.jpg", "hp"}};
    for (const auto& [marker, vendor] : markers) {
      if (page_.find(marker) == std::string::npos) continue;
      AnswerAdd("HTTP/1.1 301\r\nConnection: close\r\nLocation: /ipmi/" + identifier_ + "/" + vendor + "/\r\n\r\n");
      return AnswerSetState(Complete);
    }
    throw Failure();
  }

 private:
  const std::string identifier_;
  std::string page_;
};

}  // namespace

IpmiAdapter::IpmiAdapter(const BoardRequest& asked)
    : Relay(asked.binding, asked.connection, "ipmi"),
      path_(EscapePath(asked.path)),
      base_("/ipmi/" + asked.prefix + "/"),
      address_(str::CGetWord(asked.access), 80),
      own_(OwnAddress(asked.connection)),
      headers_(ForwardedHeaders(asked.connection, kNotForBoards)),
      plain_headers_(ForwardedHeaders(asked.connection, kNotForLogins)),
      line_(RequestLine(asked)) {
  std::string access = asked.access;
  str::GetWord(access);
  user_ = str::GetWord(access);
  password_ = str::GetWord(access, '\n');
}

void IpmiAdapter::Process(const Events& events) {
  const auto result = Pump(events);
  if (result == Link::Refused || result == Link::Unreachable) throw Failure();
}

std::string IpmiAdapter::LoginRequest(const std::string& path, const std::string& body) {
  IgnoreBody();
  return "POST " + path + " HTTP/1.1\r\n" + plain_headers_ +
         "Connection:close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string IpmiAdapter::Forward(int port) const {
  return ForwardPort(own_.ip(), address_.ip(), port);
}

void IpmiAdapter::Apply(std::string& text, Rules rules) {
  for (const auto& [searched, replacement] : rules) str::inpl::Replace(text, searched, replacement);
}

void IpmiAdapter::Hold(std::string& text, const std::string& more) const {
  if (text.size() + more.size() > kLongestPage) throw Failure();
  text += more;
}

Page IpmiPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string&,
              const Binding& binding) {
  if (url.find('/') == std::string::npos) return nullptr;
  std::string rest = url;
  const std::string identifier = str::GetWord(rest, '/');
  AXO_LOG(logger, EXT, "Ipmi request %s", EscapePath(rest).c_str());
  const auto access = ReadGrant("ipmi", identifier);
  if (!access) return nullptr;
  if (rest.empty())
    return std::make_shared<IpmiType>(BoardRequest{binding, connection, method, "/", EscapePath(identifier), *access});

  if (rest.find('/') == std::string::npos) return nullptr;
  const std::string vendor = str::GetWord(rest, '/');
  const BoardRequest asked{binding, connection, method, "/" + rest, EscapePath(identifier) + "/" + vendor, *access};
  AXO_LOG(logger, EXT, "Ipmi [%s] URL = %s", EscapePath(vendor).c_str(), EscapePath(asked.path).c_str());
  if (vendor == "supermicro") return IpmiSupermicroPage(asked);
  if (vendor == "asus") return IpmiAsusPage(asked);
  return vendor == "hp" ? IpmiHpPage(asked) : nullptr;
}
