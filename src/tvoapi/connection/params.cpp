#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/connection/data.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <istream>
#include <string_view>

namespace tvo_api {

using conn::logger;

namespace {

const std::string InternalPrefix = "internal_";

// One header line of a part, with its continuations joined.
std::string NextHeader(std::string_view& headers) {
  const auto next = [&headers] {
    const std::string line(headers.substr(0, headers.find('\n')));
    headers.remove_prefix(std::min(line.size() + 1, headers.size()));
    return line;
  };
  std::string line = next();
  while (!headers.empty() && (headers[0] == ' ' || headers[0] == '\t')) line += " " + str::Trim(next());
  return line;
}

std::string MimeGetValue(const std::string& line, const std::string& key) {
  const auto start = line.find(key + "=\"");
  if (start == std::string::npos) return {};
  return str::CGetWord(line.substr(start + key.size() + 2), '"');
}

}  // namespace

void BaseConnection::set_param(const std::string& name, const std::string& value) {
  if ((name == "elid" || name == "redirect") && value.empty()) {
    AXO_LOG(logger, WARNING, "Ignore empty '%s'", name.c_str());
    Set().params.erase(name);
    return;
  }
  Set().params[name] = value;
  if (name == "lang") set_lang(value, true);
  if (name == "theme") set_theme(value);
  if (name == "auth") set_authId(value);
  // The check of a field gets the field's value under another name.
  const bool secret = conn::IsSecret(name == "value" ? BaseConnection::param("name") : name);
  AXO_LOG(logger, EXTINFO, "Param[%s] = '%s'", name.c_str(), secret ? "*" : value.c_str());
}

void BaseConnection::set_in_param(const std::string& name, const std::string& value) {
  if (!str::StartsWith(name, InternalPrefix)) return set_param(name, value);
  AXO_LOG(logger, WARNING, "Skip param %s because it have '%s' prefix", name.c_str(), InternalPrefix.c_str());
}

void BaseConnection::del_param(const std::string& name) {
  Set().params.erase(name);
  if (name == "lang") set_lang(axo_cf::GetParam("DefaultLang"), false);
  if (name == "theme") set_theme(GetDefaultTheme());
  if (name == "auth") set_authId({});
  AXO_LOG(logger, EXTINFO, "drop Param[%s]", name.c_str());
}

void BaseConnection::GetParams(StringVector& names) const {
  for (const auto& [name, value] : Get().params)
    if (!str::StartsWith(name, InternalPrefix)) names.push_back(name);
}

std::string BaseConnection::GetQueryString(const std::string& func) const {
  StringVector names;
  GetParams(names);
  const bool hide_value = str::StartsWith(func, "check.") && conn::IsSecret(param("name"));
  std::string query;
  for (const auto& name : names) {
    std::string value;
    if (name == "func") {
      value = func;
    } else if (conn::IsSecret(name) || (hide_value && name == "value")) {
      value = "*";
    } else {
      value = str::Replace(str::url::Encode(param(name)), "%2E", ".");
    }
    str::inpl::Append(query, name + "=" + value, "&");
  }
  return query;
}

void BaseConnection::ParseQueryString(const std::string& text) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // Anybody may send a large body: each byte of it is looked at once.
  StringMap seen;
  StringSet repeated;
  for (size_t at = 0, end; at < text.size(); at = end + 1) {
    end = std::min(text.find('&', at), text.size());
    std::string value = text.substr(at, end - at);
    const std::string name = str::url::Decode(str::GetWord(value, '='));
    if (name.empty()) {
      if (!value.empty()) AXO_LOG(logger, WARNING, "Key name is empty, value = '%s'", value.c_str());
      continue;
    }
    value = str::url::Decode(value);
    const auto [known, first] = seen.try_emplace(name, value);
    if (first) {
      set_in_param(name, value);
    } else {
      str::inpl::Append(known->second, value, ", ");
      repeated.insert(name);
    }
  }
  for (const auto& name : repeated) set_in_param(name, seen[name]);
}

void BaseConnection::ParseMultipart(const std::string& type) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto mark = type.find("boundary=");
  if (mark == std::string::npos) throw conn::Fail("boundary");
  const std::string first = "--" + type.substr(mark + 9);
  const std::string next = "\r\n" + first;
  const std::string& body = Get().postdata;

  auto at = body.find(first);
  if (at == std::string::npos) return;
  at += first.size();
  while (at < body.size() && body.compare(at, 2, "--")) {
    const auto end = body.find(next, at);
    if (end == std::string::npos) break;
    const auto start = std::min(at + 2, end);  // behind the line break
    at = end + next.size();

    const auto part = std::string_view(body).substr(start, end - start);
    const auto blank = part.find("\r\n\r\n");
    std::string_view headers = part.substr(0, blank);
    const std::string content(blank == part.npos ? std::string_view() : part.substr(blank + 4));
    while (!headers.empty()) {
      const std::string line = NextHeader(headers);
      if (!str::StartsWith(line, "Content-Disposition:")) continue;
      const std::string name = MimeGetValue(line, "name");
      if (name.empty()) continue;
      const std::string file = MimeGetValue(line, "filename");
      set_in_param(name, file.empty() ? content : file);
      if (!file.empty()) set_file(name, content);
      break;
    }
  }
}

std::string Connection::Read() {
  const long expected = str::Int(env("CONTENT_LENGTH"));
  if (expected <= 0) return {};
  // The text grows with what arrives: a peer that only promises much gets no memory.
  std::string body;
  char buffer[65536];
  while (body.size() < static_cast<size_t>(expected)) {
    in().read(buffer, std::min<std::streamsize>(sizeof(buffer), expected - static_cast<long>(body.size())));
    body.append(buffer, static_cast<size_t>(in().gcount()));
    if (!in()) break;
  }
  if (static_cast<long>(body.size()) != expected) {
    AXO_LOG(logger, WARNING, "Post data size %d does not equal to CONTENT_LENGTH %d", static_cast<int>(body.size()),
            static_cast<int>(expected));
  }
  return body;
}

void Connection::ReadParams() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string method = env("REQUEST_METHOD");
  std::string text;
  if (method == "GET") {
    text = env("QUERY_STRING");
  } else if (method == "POST") {
    text = Read();
    set_postdata(text);
  } else {
    throw conn::Fail("bad_method", method);
  }
  if (const std::string type = env("CONTENT_TYPE"); str::StartsWith(type, "multipart/form-data")) {
    ParseMultipart(type);
  } else {
    ParseQueryString(text);
  }
  ParseQueryString(env("REQUEST_PARAMS"));
  set_format(GetFormat(has_param("out") ? param("out") : "html"));
}

}  // namespace tvo_api
