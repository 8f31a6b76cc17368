/*
 * Collects the parameters of a request and stores them in the connection. ReadParams starts it: it
 * reads the body, lets ParseMultipart or ParseQueryString take it apart, and then parses
 * REQUEST_PARAMS, whose values replace earlier ones of the same name. Both parsers store through
 * set_in_param, which refuses internal names, and set_param, which also applies language, theme
 * and auth. GetQueryString goes the other way and masks secret values.
 */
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

// Anybody may send them, before he is known.
constexpr size_t MaxParams = 100000;
// Far more than MIME allows. With one of a hundred kilobytes, a body made for it would keep a processor busy for hours.
constexpr size_t LongestBoundary = 200;

[[noreturn]] void TooLarge() {
  throw axo_err::Error("connection", "too_large");
}

/// Takes pieces of a body into memory, up to a limit in all.
class Texts {
 public:
  std::string operator()(const Body& piece) {
    // The test comes before the copy, and room_ shrinks with each piece. With room for 10 bytes, a
    // piece of 6 leaves 4, and a following one of 5 throws.
    if (piece.size() > room_) TooLarge();
    room_ -= piece.size();
    return piece.Text();
  }

 private:
  size_t room_ = Body::MaxText;
};

// One header line of a part, with its continuations joined.
std::string NextHeader(std::string_view& headers) {
  const auto next = [&headers] {
    const std::string line(headers.substr(0, headers.find('\n')));
    // One more than the line, for its line feed. The last line may have none, and remove_prefix
    // must not go past the end.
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
  // For name="elid" the value starts 4 + 2 characters behind the match, after the equals sign and
  // the quote, and ends at the next quote.
  return str::CGetWord(line.substr(start + key.size() + 2), '"');
}

}  // namespace

void BaseConnection::set_param(const std::string& name, const std::string& value) {
  // An empty value also erases one stored earlier, so the old one doesn't stay in force.
  if ((name == "elid" || name == "redirect") && value.empty()) {
    AXO_LOG(logger, WARNING, "Ignore empty '%s'", name.c_str());
    Set().params.erase(name);
    return;
  }
  Set().params[name] = value;
  // The parameter keeps the text as sent even when set_lang or set_theme refuses it; the
  // connection's own language or theme then stays as it was.
  if (name == "lang") set_lang(value, true);
  if (name == "theme") set_theme(value);
  if (name == "auth") set_authId(value);
  AXO_LOG(logger, EXTINFO, "Param[%s] = '%s'", name.c_str(),
          conn::IsSecret(name, value) || (name == "value" && HidesValue()) ? "*" : value.c_str());
}

void BaseConnection::set_in_param(const std::string& name, const std::string& value) {
  if (!str::StartsWith(name, InternalPrefix)) return set_param(name, value);
  AXO_LOG(logger, WARNING, "Skip param %s because it have '%s' prefix", name.c_str(), InternalPrefix.c_str());
}

void BaseConnection::del_param(const std::string& name) {
  Set().params.erase(name);
  // Deleting has to undo what set_param applied. The default language goes in unchecked, so it
  // holds even if GetLangs doesn't list it.
  if (name == "lang") set_lang(axo_cf::GetParam("DefaultLang"), false);
  if (name == "theme") set_theme(GetDefaultTheme());
  if (name == "auth") set_authId({});
  AXO_LOG(logger, EXTINFO, "drop Param[%s]", name.c_str());
}

void BaseConnection::GetParams(StringVector& names) const {
  for (const auto& [name, value] : Get().params)
    if (!str::StartsWith(name, InternalPrefix)) names.push_back(name);
}

// The check of a field gets the field's value under this name, and the change of a setting the setting's.
bool BaseConnection::HidesValue() const {
  return conn::IsSecret(BaseConnection::param("name"), "") || conn::IsSecret(BaseConnection::param("elid"), "");
}

std::string BaseConnection::GetQueryString(const std::string& func) const {
  StringVector names;
  GetParams(names);
  const bool hide_value = HidesValue();
  std::string query;
  for (const auto& name : names) {
    std::string value;
    // The argument replaces a func that is among the parameters; without one it isn't added.
    if (name == "func") {
      value = func;
    } else if (conn::IsSecret(name, param(name)) || (hide_value && name == "value")) {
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
  // In "a=1&b=2&a=3" the first a and b are stored at once, and after the loop a is stored again as
  // "1, 3". The last pair has no "&" behind it, so its end is the end of the text.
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
    if (seen.size() > MaxParams) TooLarge();
    if (first) {
      set_in_param(name, value);
    } else {
      // Repeats are only gathered here and stored once after the loop, because set_param would
      // copy the growing list at every repeat.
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
  if (first.size() > LongestBoundary) throw conn::Fail("boundary");
  // The line break before a later boundary belongs to the boundary and not to the content in front
  // of it. The first boundary may open the body, so it is sought without one.
  const std::string next = "\r\n" + first;
  const Body& body = Get().postdata;

  Texts text;
  StringMap lists;
  size_t parts = 0;
  auto at = body.Find(first);
  if (at == std::string::npos) return;
  at += first.size();
  // Two dashes right behind a boundary mark the last one.
  while (at < body.size() && body.Piece(at, 2).Text() != "--") {
    const auto end = body.Find(next, at);
    if (end == std::string::npos) break;
    if (++parts > MaxParams) TooLarge();
    // When the next boundary follows at once, end equals at. Without the minimum, end - start
    // would wrap round to a huge length.
    const auto start = std::min(at + 2, end);  // behind the line break
    at = end + next.size();

    const Body part = body.Piece(start, end - start);
    const auto blank = part.Find("\r\n\r\n");
    const std::string head = text(part.Piece(0, blank));
    std::string_view headers = head;
    // A part without a blank line is all head and has empty content.
    const Body content = blank == std::string::npos ? Body() : part.Piece(blank + 4, part.size());
    while (!headers.empty()) {
      const std::string line = NextHeader(headers);
      if (!str::StartsWith(line, "Content-Disposition:")) continue;
      const std::string name = MimeGetValue(line, "name");
      if (name.empty()) continue;
      const std::string file = MimeGetValue(line, "filename");
      // Values of "ids[]" are joined under "ids" and stored after the last part, so the parameter
      // gets the whole list in one go.
      if (name.ends_with("[]")) {  // a choice of several
        str::inpl::Append(lists[name.substr(0, name.size() - 2)], text(content), ", ");
        break;
      }
      // For a file the parameter holds the file's name. Its content goes to set_file without
      // passing through text, so it doesn't count against the limit for texts.
      set_in_param(name, file.empty() ? text(content) : file);
      if (!file.empty()) set_file(name, content);
      break;
    }
  }
  for (const auto& [name, values] : lists) set_in_param(name, values);
}

Body Connection::body() {
  const long expected = str::Int(env("CONTENT_LENGTH"));
  // The text grows with what arrives: a peer that only promises much gets no memory.
  std::string text;
  char buffer[65536];
  while (static_cast<long>(text.size()) < expected) {
    // Asks for no more than is still due, since a read beyond CONTENT_LENGTH could wait for bytes
    // that never come.
    in().read(buffer, std::min<std::streamsize>(sizeof(buffer), expected - static_cast<long>(text.size())));
    text.append(buffer, static_cast<size_t>(in().gcount()));
    // The stream has ended or failed: what arrived until then is returned, and ReadBody logs the
    // difference.
    if (!in()) break;
  }
  return Body(std::move(text));
}

Body Connection::ReadBody() {
  // A negative length counts as zero. The upper limit is tested before body() reads anything.
  const long expected = std::max(str::Int(env("CONTENT_LENGTH")), 0l);
  if (expected > static_cast<long>(Body::Max)) TooLarge();
  Body data = body();
  if (static_cast<long>(data.size()) != expected) {
    AXO_LOG(logger, WARNING, "Post data size %d does not equal to CONTENT_LENGTH %d", static_cast<int>(data.size()),
            static_cast<int>(expected));
  }
  return data;
}

void Connection::ReadParams() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string method = env("REQUEST_METHOD");
  Body data;
  if (method == "POST") {
    data = ReadBody();
    set_postdata(data);
  } else if (method != "GET") {
    throw conn::Fail("bad_method", method);
  }
  if (const std::string type = env("CONTENT_TYPE"); str::StartsWith(type, "multipart/form-data")) {
    ParseMultipart(type);
  } else {
    ParseQueryString(method == "GET" ? env("QUERY_STRING") : Texts()(data));
  }
  ParseQueryString(env("REQUEST_PARAMS"));
  // Has to come last, because "out" may arrive through each of the sources above.
  set_format(GetFormat(has_param("out") ? param("out") : "html"));
}

}  // namespace tvo_api
