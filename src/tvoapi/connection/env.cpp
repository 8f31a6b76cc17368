#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/connection/data.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <cstdint>
#include <istream>

namespace tvo_api {

using conn::logger;

namespace {

// Far more than any front server passes on, and little enough to read before anybody knows who asks.
constexpr size_t MaxEnv = 16 << 20;

}  // namespace

void Connection::Read(char* buffer, size_t size) {
  while (size) {
    in().read(buffer, static_cast<std::streamsize>(size));
    const auto got = static_cast<size_t>(in().gcount());
    if (!got) throw conn::Fail("read");
    buffer += got;
    size -= got;
  }
}

void Connection::ReadRecords() {
  const auto length = [this] {
    std::uint32_t value;
    Read(reinterpret_cast<char*>(&value), sizeof(value));
    return value;
  };
  size_t total = 0;
  bool wide = false;
  bool first = true;
  for (std::uint32_t size = length(); size; first = false) {
    total += size_t{size} + 64;
    if (total > MaxEnv) throw conn::Fail("read");
    std::string text(size, '\0');
    size_t had = 0;
    if (first) {
      // Lengths of 8 bytes show by the upper half of the first one: no name begins with it.
      char start = 0;
      int zeros = 0;
      for (; zeros < 4 && !start; zeros += !start) Read(&start, 1);
      if (zeros != 0 && zeros != 4) throw conn::Fail("read");
      wide = zeros == 4;
      if (wide) AXO_LOG(logger, EXTINFO, "%s", "Amd64 env detected");
      if (!wide) text[had++] = start;
    }
    Read(text.data() + had, size - had);
    const std::string name = str::GetWord(text, '=');
    set_env(name, text);
    size = length();
    if (wide) length();
  }
}

// A front server that knows our secret tells for whom it asks.
void Connection::ReadForwarded() {
  const std::string secret = env("HTTP_X_FORWARDED_SECRET");
  if (secret.empty()) return;
  if (secret != axo_cf::GetParam("ForwardedSecret")) {
    AXO_LOG(logger, WARNING, "%s", "X-Forwarded-Secret recieved but not matched with config");
    return;
  }
  if (std::string list = str::Trim(env("HTTP_X_FORWARDED_FOR")); !list.empty()) {
    // The last one is what that server saw itself; the others are what its client claims.
    const auto other = list.find_last_not_of("0123456789abcdef.:");
    set_env("REMOTE_ADDR", other == std::string::npos ? list : list.substr(other + 1));
  }
  if (env("HTTP_X_FORWARDED_PROTO") == "https") set_env("HTTPS", "on");
}

void Connection::DropDefaultPort() {
  std::string host = env("HTTP_HOST");
  if (host.empty() || host.back() == ']' || host.find(':') == std::string::npos) return;
  const std::string port = str::RGetWord(host, ':');
  if (!host.empty() && port == (env("HTTPS") == "on" ? "443" : "80")) set_env("HTTP_HOST", host);
}

bool Connection::ReadCookies() {
  const std::string cookies = env("HTTP_COOKIE");
  set_hasCookie(!cookies.empty());
  if (cookies.empty()) return false;
  const std::string session = GetSessionCookieName();
  const std::string language = GetLangCookieName();
  AXO_DEBUG(logger, "Lookup cookie '%s' and '%s'", session.c_str(), language.c_str());
  bool has_lang = false;
  for (std::string& value : str::Split<StringVector>(cookies, ";")) {
    const std::string name = str::GetWord(value, '=');
    if (name == session) set_authId(str::url::Decode(value));
    if (name != language) continue;
    std::string lang = str::url::Decode(value);
    set_theme(str::GetWord(lang, ':'));
    set_lang(lang, true);
    has_lang = true;
  }
  return has_lang;
}

void Connection::ReadEnv() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  ReadRecords();
  ReadForwarded();
  DropDefaultPort();
  const bool has_lang = ReadCookies();

  const std::string default_theme = GetDefaultTheme();
  if (theme().empty()) set_theme(default_theme);
  // Belongs to this request: the process's own environment is shared by all threads.
  set_env("HAS_MOBILE_HEADERS", default_theme == "z-mobile" ? "yes" : "no");
  if (has_lang) return;

  StringSet langs;
  GetLangs(langs);
  std::string best;
  double weight = -1;
  for (const auto& lang : langs) {
    const double wanted = GetLangWeight(lang);
    if (wanted <= weight) continue;
    best = lang;
    weight = wanted;
  }
  set_lang(best, false);
}

}  // namespace tvo_api
