// The kind of board that wants Digest authentication for every page. What the last challenge said is kept in a cookie
// of the browser, so that later requests needn't be refused first.
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

#include <algorithm>
#include <stdexcept>

#include "adapter.h"

namespace {

namespace hex = str::hex;

std::string Md5(const std::string& text) {
  return hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(text).Str());
}

struct Digest {
  static Digest FromCookie(std::string cookie) {
    const auto next = [&cookie] { return str::GetWord(cookie, ':'); };
    Digest digest;
    digest.realm = hex::Decode(next());
    digest.qop = hex::Decode(next());
    digest.nonce = hex::Decode(next());
    const auto used = static_cast<unsigned>(std::strtoul(next().substr(0, 8).c_str(), nullptr, 16));
    digest.count = str::Format("%08x", used + 1);
    digest.opaque = hex::Decode(next());
    if (std::ranges::any_of(digest.realm + digest.qop + digest.nonce + digest.opaque,
                            [](unsigned char c) { return c < ' '; }))
      throw std::runtime_error("Bad cookie");
    return digest;
  }

  static Digest FromChallenge(const std::string& challenge) {
    auto parameters = str::Split<StringVector>(challenge, ", ");
    StringMap values;
    for (auto& parameter : parameters) {
      const std::string key = str::Trim(str::GetWord(parameter, '=')), value = str::Trim(parameter);
      if (value.size() > 2) values[key] = value.substr(1, value.size() - 2);
    }
    return {values["Digest realm"], values["qop"], values["nonce"], "00000001", values["opaque"]};
  }

  std::string Cookie() const {
    return hex::Encode(realm) + ":" + hex::Encode(qop) + ":" + hex::Encode(nonce) + ":" + count + ":" +
           hex::Encode(opaque);
  }

  std::string realm, qop, nonce, count, opaque;
};

class IpmiHp : public IpmiAdapter {
 public:
  explicit IpmiHp(const BoardRequest& asked)
      : IpmiAdapter(asked), method_(asked.method), rewrite_(path_ == "/" || path_.ends_with(".html")) {
    const StringVector cookies = Cookies(asked.connection, "ipmi");
    Begin(address_,
          ForwardedHead() + (cookies.empty() ? "" : Authorization(Digest::FromCookie(cookies.front()))) + "\r\n");
  }

  // A link never spans two lines, but it may two pieces.
  std::string ProcessContent(const std::string& chunk) override {
    if (!rewrite_) return chunk;
    Hold(text_, chunk);
    const size_t whole = chunk.empty() ? text_.size() : text_.rfind('\n') + 1;
    std::string lines = text_.substr(0, whole);
    text_.erase(0, whole);
    Rewrite(lines);
    return lines;
  }

 private:
  std::string Authorization(const Digest& digest) {
    const std::string own_nonce = hex::Encode(str::Random(16));
    const std::string response =
        Md5(Md5(user_ + ":" + digest.realm + ":" + password_) + ":" + digest.nonce + ":" + digest.count + ":" +
            own_nonce + ":" + digest.qop + ":" + Md5(method_ + ":" + path_));
    cookie_ = "Set-Cookie: ipmi=" + digest.Cookie() + "; path=" + base_ + "\r\n";
    return "Authorization: Digest username=\"" + user_ + "\", realm=\"" + digest.realm + "\", nonce=\"" + digest.nonce +
           "\", uri=\"" + path_ + "\", algorithm=MD5, qop=" + digest.qop + ", nc=" + digest.count + ", cnonce=\"" +
           own_nonce + "\", response=\"" + response + "\"" +
           (digest.opaque.empty() ? "" : ", opaque=\"" + digest.opaque + "\"") + "\r\n";
  }

  // A firmware that is too large to be kept for a second try comes with the cookie.
  void ProcessBody(const std::string& piece) override {
    if (body_.size() > kRepeatable) retried_ = true;
    if (!retried_) body_ += piece;
  }

  bool ProcessHead(std::string& head) override {
    std::string status = head;
    str::GetWord(status);
    if (retried_ || str::GetWord(status) != "401") {
      head += cookie_;
      return true;
    }
    const auto challenge = HeaderOf(head, "WWW-Authenticate");
    if (!challenge) throw Failure();
    retried_ = true;
    Begin(address_, ForwardedHead() + Authorization(Digest::FromChallenge(*challenge)) + "\r\n" + body_);
    return false;
  }

  void Rewrite(std::string& text) const {
    for (const std::string link_start : {"src=\"", "href=\"", "ACTION=\""})
      Apply(text, {{link_start, link_start + base_}});
    if (path_ != "/kvms.html") return;
    const auto param = [](const std::string& name, const std::string& value) {
      return "<PARAM NAME=\"" + name + "\" VALUE=\"" + value + "\"";
    };
    const std::string port = std::to_string(own_.port());
    Apply(text,
          {{param("port", port) + " >", param("port", Forward(5901)) + " > " + param("password", password_) + " >"},
           {param("NonSecure_KVMPort", port) + ">", param("NonSecure_KVMPort", Forward(80)) + ">"}});
  }

  static constexpr size_t kRepeatable = 8 << 20;

  const std::string method_;
  const bool rewrite_;
  bool retried_ = false;
  std::string body_;    // as far as it was sent
  std::string cookie_;  // a line for the answer's head
  std::string text_;    // the page's unfinished line
};

}  // namespace

Page IpmiHpPage(const BoardRequest& asked) {
  return std::make_shared<IpmiHp>(asked);
}
