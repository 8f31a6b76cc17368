#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <mutex>

namespace axo_client {

namespace {

axo_log::Module logger("rpc", "core");

constinit std::mutex hidden_lock;  // forms that are made at run time add names while others are logged

str::Enum& HiddenParams() {
  // Never freed: errors are made, and ask here, until the process ends.
  static str::Enum& names =
      *new str::Enum("password", "confirm", "confirmgen", "passwdgen", "passwd", "safepasswd", "auth", "authinfo",
                     "passw_hash", "pwhash", "acme_key", "dkim_key",
                     // What jobs get from their environment, such as a database's address with its password.
                     "variables", "all_variables",
                     // Private keys, and the fields beside them, into which people paste both.
                     "key", "crtkey", "key_text", "csr_pk", "crt", "crt_text", "cacrt", "bundle_text", nullptr);
  return names;
}

// Whether a text is a login session's id, or a list of them.
bool HoldsSession(const std::string& text) {
  constexpr size_t size = 24;  // of an id
  for (size_t begin = 0; (begin = text.find_first_of("0123456789abcdef", begin)) != std::string::npos;) {
    const size_t end = std::min(text.find_first_not_of("0123456789abcdef", begin), text.size());
    if (end - begin == size) return true;
    begin = end;
  }
  return false;
}

// A query as the log may show it.
std::string Masked(const std::string& query) {
  const bool hide_value = ValueIsHidden(query);
  std::string result;
  for (size_t at = 0; at < query.size();) {
    const size_t equals = query.find('=', at);
    if (equals == std::string::npos) break;
    const auto name = query.substr(at, equals - at);
    result = str::Append(result, name, "&") + "=";
    if (equals + 1 == query.size()) break;
    const size_t end = std::min(query.find('&', equals), query.size());
    // Pieces without a value may stand before the name.
    const std::string param = str::CRGetWord(name, '&');
    const std::string value = query.substr(equals + 1, end - equals - 1);
    result += ParamIsHidden(param, value) || (hide_value && param == "value") ? "*" : value;
    at = end + 1;
  }
  return result;
}

bool HasParam(const std::string& query, const std::string& name) {
  return query.starts_with(name + "=") || query.find("&" + name + "=") != std::string::npos;
}

// A panel's error, thrown as if it had happened here, with the panel's own document.
class RemoteError : public axo_err::Error {
 public:
  RemoteError(const axo_xml::XmlNode& error, const std::string& value, const axo_xml::XmlNode& document)
      : Error(error.GetProp("type"), error.GetProp("object"), value) {
    xml().SetRoot(document);
  }
};

}  // namespace

Fail::Fail(const std::string& object) : Error("client", object) {}

Fail::Fail(const std::string& object, const std::string& value) : Error("client", object, value) {}

void ParamHide(const std::string& name) {
  const std::lock_guard lock(hidden_lock);
  HiddenParams().Add(name);
}

bool ParamIsHidden(const std::string& name) {
  if (const std::lock_guard lock(hidden_lock); HiddenParams().Has(name)) return true;
  for (const char* end : {"Pass", "Password", "Secret", "Token"})  // of settings' names
    if (name.ends_with(end)) return true;
  for (const char* end : {"_pass", "_passwd", "_password", "_confirm"})  // of fields that are made at run time
    if (name.ends_with(end)) return true;
  return false;
}

bool ParamIsHidden(const std::string& name, const std::string& value) {
  return ParamIsHidden(name) || HoldsSession(value);
}

bool ValueIsHidden(const std::string& query) {
  const auto pieces = str::Split<StringVector>(query, "&");
  return std::any_of(pieces.begin(), pieces.end(), [](std::string piece) {
    const std::string name = str::GetWord(piece, '=');
    return (name == "name" || name == "elid") && ParamIsHidden(piece);
  });
}

std::string MaskedText(const axo_xml::Xml& xml) {
  const axo_xml::Xml copy;
  copy.SetRoot(xml.GetRoot());
  for (const auto& node : copy.GetNodes("//*")) {
    if (!node.Parent()) continue;  // gone with what was above it
    const auto text = node.FirstChild();
    if (!ParamIsHidden(node.Name()) && !ParamIsHidden(node.GetProp("name")) && node.Name() != "cookie" &&
        !(node.Name() == "param" && ParamIsHidden(node.Parent().GetProp("object"))) &&
        !(text && text.IsText() && HoldsSession(text.Str())))
      continue;
    node.SetContent("*");
    if (!node.GetProp("id").empty()) node.SetProp("id", "*");  // a login session's
  }
  return copy.Str();
}

std::string DefaultLang(const std::string& lang) {
  thread_local std::string current;
  if (lang.empty()) return current;
  AXO_LOG(logger, EXT, "Set default language to '%s'", lang.c_str());
  return std::exchange(current, lang);
}

Result::Result(const axo_xml::Xml& answer, bool relocalize, bool waitLocked) : xml(answer) {
  AXO_DEBUG(logger, "Result xml: %s", MaskedText(xml).c_str());
  const auto error = xml.GetNode("/doc/error");
  if (!error) return;
  if (waitLocked && error.GetProp("type") == "request_failed") {
    aborted_ = true;
    return;
  }

  error.SetProp("external", "yes");
  const axo_xml::Xml document;
  const auto copy = document.GetRoot().AppendChild(error);
  const auto value = [&document] { return document.GetNode("/doc/error//param[@name='value']").Str(); };
  if (copy.GetProp("type").empty() && copy.GetProp("object").empty() && value().empty()) {
    // Old panels tell no more than a text.
    copy.SetProp("type", "remote").SetProp("object", "query");
    copy.AppendChild("param", error.Str()).SetProp("name", "value");
  }
  if (relocalize) {
    document.RemoveNodes("/doc/error/msg | /doc/error/group | /doc/error/detail");
    copy.DropProp("lang");
  }
  throw RemoteError(copy, value(), document.GetRoot());
}

axo_xml::XPath Result::elems() const {
  return xml.GetNodes("/doc/elem");
}

std::string Result::value(const std::string& name) const {
  return xml.GetRoot().Text(name);
}

bool Result::is_ok() const {
  return bool(xml.GetRoot().FindNode("ok"));
}

void Client::AddParams(const std::string& text) {
  str::inpl::Append(params_, text, "&");
}

void Client::AddParam(const std::string& name, const std::string& value) {
  AddParams(str::url::Encode(name) + "=" + str::url::Encode(value));
}

void Client::ClearParams() {
  params_.clear();
}

Client& Client::Relocalize(bool flag) {
  relocalize_ = flag;
  return *this;
}

Client& Client::WaitLocked(bool flag) {
  wait_locked_ = flag;
  return *this;
}

Client& Client::UnavailableTimeout(int seconds) {
  unavailable_timeout_ = seconds;
  return *this;
}

Result Client::Query(const std::string& query) {
  auto text = str::Append(query, params_, "&");
  AXO_LOG(logger, EXTINFO, "Query('%s')", Masked(text).c_str());
  if (const auto lang = DefaultLang(); !lang.empty() && !HasParam(text, "lang")) text += "&lang=" + lang;
  if (!HasParam(text, "out")) text += "&out=xml";
  return DoQuery(text);
}

Result Client::Query(const std::string& pattern, const StringList& args) {
  auto text = pattern;
  size_t at = 0;
  for (const auto& arg : args) {
    at = text.find('?', at);
    if (at == std::string::npos) throw Fail("query_args");
    const auto value = str::url::Encode(arg);
    text.replace(at, 1, value);
    at += value.size();
  }
  return Query(text);
}

Result Client::Query(const std::string& query, const StringMap& params) {
  auto text = query;
  for (const auto& [name, value] : params) {
    // Names stay readable, but none may end here and begin another parameter, or become another name over there.
    std::string safe = name;
    for (const auto& [sign, code] : {std::pair("%", "%25"), {"+", "%2B"}, {"&", "%26"}, {"=", "%3D"}})
      safe = str::Replace(safe, sign, code);
    str::inpl::Append(text, safe + "=" + str::url::Encode(value), "&");
  }
  return Query(text);
}

void Client::Restart() {
  const auto pid = Query("func=exit").value("pid");
  if (pid.empty()) {
    AXO_LOG(logger, WARNING, "Unexpected result from 'exit' action");
    return;
  }
  // The old process still says "ok" to its own pid, the new one doesn't.
  for (int delay = 0; delay < 10000; delay += 100) {
    axo_proc::Sleep(delay);
    if (!Query("func=exit&pid=" + pid).is_ok()) return;
  }
  throw Fail("restart_fail");
}

}  // namespace axo_client
