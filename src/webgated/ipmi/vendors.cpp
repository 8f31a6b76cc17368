// The two kinds of board whose pages are rewritten as a whole.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include "adapter.h"

namespace {

using str::url::Encode;

class WholePageAdapter : public IpmiAdapter {
 public:
  std::string ProcessContent(const std::string& chunk) override {
    const bool console = type_ == "application/x-java-jnlp-file";
    if (!console && !IsPage(type_)) return chunk;
    Hold(content_, chunk);
    if (!chunk.empty()) return {};
    console ? RewriteConsole(content_) : RewritePage(content_);
    return std::move(content_);
  }

 protected:
  using IpmiAdapter::IpmiAdapter;

  virtual bool IsPage(const std::string& type) const { return type == "text/html" || type == "text/javascript"; }
  virtual void RewritePage(std::string& page) const = 0;
  /// The file from which Java starts the console.
  virtual void RewriteConsole(std::string& file) const = 0;

  bool ProcessHead(std::string& head) override {
    type_ = HeaderOf(head, "Content-Type").value_or("unknown");
    return true;
  }

  static std::string Argument(const std::string& value) { return "<argument>" + value + "</argument>"; }
  void ForwardArgument(std::string& file, int port) const {
    Apply(file, {{Argument(std::to_string(port)), Argument(Forward(port))}});
  }
  std::string OwnHost() const {
    return (own_.family() == AF_INET6 ? "[" + own_.ip() + "]:" : own_.ip() + ":") + std::to_string(own_.port());
  }
  void SetCodebase(std::string& file, const std::string& folder) const {
    const std::string start = "codebase=\"";
    const auto at = file.find(start), begin = at + start.size();
    if (const auto end = at == std::string::npos ? at : file.find('"', begin); end != std::string::npos)
      file.replace(begin, end - begin, "https://" + OwnHost() + base_ + folder);
  }

 private:
  std::string type_, content_;
};

class IpmiSupermicro : public WholePageAdapter {
 public:
  explicit IpmiSupermicro(const BoardRequest& asked) : WholePageAdapter(asked) {
    Begin(address_, path_ == "/" ? LoginRequest("/cgi/login.cgi", "name=" + Encode(user_) + "&pwd=" + Encode(password_))
                                 : ForwardedHead() + "\r\n");
  }

 private:
  void RewritePage(std::string& page) const override {
    for (const std::string folder : {"css/", "js/", "images/", "cgi/"}) Apply(page, {{"../" + folder, base_ + folder}});
    Apply(page, {{"\"/cgi/", "\"" + base_ + "cgi/"},
                 {"'/cgi/", "'" + base_ + "cgi/"},
                 {"CONTENT=\"0;URL=/\"", "CONTENT=\"0;URL=" + base_ + "\""}});
  }

  void RewriteConsole(std::string& file) const override {
    ForwardArgument(file, 5900);
    for (const int port : {3520, 623})
      if (file.find(Argument(std::to_string(port))) != std::string::npos) ForwardArgument(file, port);
    SetCodebase(file, "");
  }
};

class IpmiAsus : public WholePageAdapter {
 public:
  explicit IpmiAsus(const BoardRequest& asked) : WholePageAdapter(asked), logging_in_(path_ == "/") {
    const std::string form = "WEBVAR_USERNAME=" + Encode(user_) + "&WEBVAR_PASSWORD=" + Encode(password_);
    Begin(address_, logging_in_ ? LoginRequest("/rpc/WEBSES/create.asp", form) : ForwardedHead() + "\r\n");
  }

  void Process(const Events& events) override {
    if (!logging_in_) return WholePageAdapter::Process(events);
    std::string piece;
    const auto result = link.Process(events, request, piece, 1024);
    Hold(login_answer_, piece);
    if (result == Link::SendFailed) throw Error("Failed to send request");
    if (result == Link::ReceiveFailed) throw Error("Failed to get response");
    if (result == Link::Closed) return OpenIndex();
    if (result != Link::Open) throw Failure();
  }

 private:
  static HttpError Error(const char* words) { return {words, MHD_HTTP_INTERNAL_SERVER_ERROR}; }

  void OpenIndex() {
    const std::string marker = "'SESSION_COOKIE' : '";
    const auto at = login_answer_.find(marker), begin = at + marker.size();
    if (at == std::string::npos) throw Error("Authenticate failed");
    const auto end = login_answer_.find_first_of("'\r\n", begin);
    if (end == std::string::npos || login_answer_[end] != '\'') throw Error("Bad response");
    const std::string cookie = "SessionCookie=" + login_answer_.substr(begin, end - begin);
    AddHeader("Set-Cookie", cookie + "; path=" + base_);
    logging_in_ = false;
    Begin(address_,
          "GET /index.html HTTP/1.1\r\n" + plain_headers_ + "Cookie: " + cookie + "\r\nConnection:close\r\n\r\n");
  }

  bool IsPage(const std::string& type) const override {
    return WholePageAdapter::IsPage(type) || type == "application/x-javascript";
  }

  void RewritePage(std::string& page) const override {
    Apply(page, {{"'/page/", "'" + base_ + "page/"},
                 {"'/Java/", "'" + base_ + "Java/"},
                 {"../lib/", base_ + "lib/"},
                 {"\"/lib/", "\"" + base_ + "lib/"},
                 {"/rpc/", base_ + "rpc/"},
                 {"\"/index.html\"", "\"" + base_ + "index.html\""},
                 {"../str/", base_ + "str/"},
                 {"\"/str/", "\"" + base_ + "str/"},
                 {"\"/res/", "\"" + base_ + "res/"},
                 {"../res/", base_ + "res/"},
                 {"'/res/", "'" + base_ + "res/"}});
  }

  void RewriteConsole(std::string& file) const override {
    Apply(file, {{Argument(OwnHost()), Argument(own_.ip())}});
    for (const int port : {5120, 5123, 7578}) ForwardArgument(file, port);
    SetCodebase(file, "Java/");
  }

  bool logging_in_;
  std::string login_answer_;
};

}  // namespace

Page IpmiSupermicroPage(const BoardRequest& asked) {
  return std::make_shared<IpmiSupermicro>(asked);
}

Page IpmiAsusPage(const BoardRequest& asked) {
  return std::make_shared<IpmiAsus>(asked);
}
