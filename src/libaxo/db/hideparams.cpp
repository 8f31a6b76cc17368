#include <algorithm>
#include <optional>

#include "libaxo/axoclient.h"
#include "libaxo/db/connection.h"

namespace axo_db {
namespace {

struct Span {
  std::size_t begin;
  std::size_t end;
};

constexpr char Quoted = '\1';

// The statement in lower case with every quoted text blotted out, so that words, commas and parentheses in it are those
// of the SQL. Nothing when a quote has no end: then it was read by the wrong rules.
std::optional<std::string> Outline(const std::string& sql, bool backslashes) {
  std::string outline = str::Lower(sql);
  char quote = 0;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    char& c = outline[i];
    if (quote) {
      if (c == '\\' && backslashes && quote != '`' && i + 1 < outline.size()) {
        outline[i++] = Quoted;
        outline[i] = Quoted;
        continue;
      }
      if (c == quote) quote = 0;
      c = Quoted;
    } else if (c == '\'' || c == '"' || c == '`') {
      quote = c;
      c = Quoted;
    } else if (c == '\t' || c == '\r' || c == '\n') {
      c = ' ';
    }
  }
  if (quote) return std::nullopt;
  return outline;
}

// Cuts at the commas that stand in no inner parentheses. Ends at the parenthesis that closes the list, or at `end`.
std::vector<Span> SplitList(const std::string& outline, std::size_t begin, std::size_t end) {
  std::vector<Span> pieces;
  int depth = 0;
  for (std::size_t i = begin; i < end; ++i) {
    if (outline[i] == '(') ++depth;
    if (outline[i] == ')' && depth-- == 0) end = i;
    if (i < end && (outline[i] != ',' || depth != 0)) continue;
    pieces.push_back({begin, i});
    begin = i + 1;
  }
  if (begin <= end) pieces.push_back({begin, end});
  return pieces;
}

bool IsSecret(const std::string& sql, Span name) {
  std::string text = str::Lower(str::Trim(sql.substr(name.begin, name.end - name.begin)));
  std::erase_if(text, [](char c) { return c == '"' || c == '`'; });
  return axo_client::ParamIsHidden(str::CRGetWord(text, '.'));
}

// INSERT INTO users (name, passwd) VALUES ('a', 'b'), ('c', 'd'). False when the rows don't fit the columns.
bool SecretsOfInsert(const std::string& sql, const std::string& outline, std::vector<Span>& secrets) {
  const auto values = outline.find("values");
  const auto open = outline.find('(');
  if (values == std::string::npos || open > values) return true;
  const auto names = SplitList(outline, open + 1, values);
  for (auto row = outline.find('(', values); row != std::string::npos; row = outline.find('(', row)) {
    const auto cells = SplitList(outline, row + 1, outline.size());
    if (cells.size() != names.size()) return false;
    for (std::size_t i = 0; i < cells.size(); ++i) {
      const auto begin = cells[i].begin;
      if (IsSecret(sql, names[i])) secrets.push_back({begin + (outline[begin] == ' '), cells[i].end});
    }
    row = cells.back().end;
    const auto next = outline.find_first_not_of(" )", row);
    if (next == std::string::npos || outline[next] != ',') break;
  }
  return true;
}

// UPDATE users SET name='a', passwd='b' WHERE id=1. Conditions stay as they are.
void SecretsOfUpdate(const std::string& sql, const std::string& outline, std::vector<Span>& secrets) {
  const auto set = outline.find(" set ");
  if (set == std::string::npos) return;
  for (const auto& part : SplitList(outline, set + 5, std::min(outline.size(), outline.find(" where ", set)))) {
    const auto equals = outline.find('=', part.begin);
    if (equals < part.end && IsSecret(sql, {part.begin, equals})) secrets.push_back({equals + 1, part.end});
  }
}

// CREATE USER u IDENTIFIED BY 'secret', ALTER USER u WITH PASSWORD 'secret', SET PASSWORD FOR u = 'secret',
// SELECT PASSWORD('secret').
void SecretsOfLogins(const std::string& outline, std::vector<Span>& secrets) {
  const auto identified = std::min(outline.find("identified "), outline.find("set password "));
  for (auto begin = outline.find(Quoted); begin != std::string::npos;) {
    const auto end = std::min(outline.size(), outline.find_first_not_of(Quoted, begin));
    const auto word = outline.find_last_not_of(" (", begin - 1);
    if (begin > identified ||
        (begin > 0 && word != std::string::npos && outline.substr(0, word + 1).ends_with("password")))
      secrets.push_back({begin, end});
    begin = outline.find(Quoted, end);
  }
}

std::optional<std::string> Hide(const std::string& sql, bool backslashes) {
  const auto outline = Outline(sql, backslashes);
  if (!outline) return std::nullopt;
  std::vector<Span> secrets;
  if (outline->starts_with("insert") || outline->starts_with("replace")) {
    if (!SecretsOfInsert(sql, *outline, secrets)) return std::nullopt;
  } else if (outline->starts_with("update")) {
    SecretsOfUpdate(sql, *outline, secrets);
  }
  if (secrets.empty()) SecretsOfLogins(*outline, secrets);
  std::string hidden = sql;
  for (auto secret = secrets.rbegin(); secret != secrets.rend(); ++secret)
    hidden.replace(secret->begin, secret->end - secret->begin, "'*'");
  return hidden;
}

}  // namespace

std::string HideParams(const std::string& text) {
  const std::string sql = str::Trim(text);
  const auto hidden = Hide(sql, true);
  if (hidden && sql.find('\\') == std::string::npos) return *hidden;
  // Whether a backslash protects the quote behind it depends on the database. Where both may be, hide all values.
  const auto other = Hide(sql, false);
  if (!hidden || !other || *hidden == *other) {
    if (hidden) return *hidden;
    if (other) return *other;
  }
  return sql.substr(0, sql.find('\'')) + "'*'";
}

}  // namespace axo_db
