#include <libaxo/axostr.h>
#include <libaxo/db/table.h>

#include <cctype>

namespace axo_db {
namespace {

bool InWord(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '.';
}

// The place of the first such word outside of literals, quoted names and brackets; npos when there is none.
size_t FindWord(const std::string& sql, size_t from, const StringSet& words) {
  int depth = 0;
  for (size_t i = from; i < sql.size(); ++i) {
    const char c = sql[i];
    if (c == '\'' || c == '"' || c == '`') {
      // A doubled quote ends one literal here and begins the next, which comes to the same.
      i = sql.find(c, i + 1);
      if (i == std::string::npos) return i;
    } else if (c == '(') {
      ++depth;
    } else if (c == ')') {
      --depth;
    } else if (InWord(c)) {
      const size_t begin = i;
      while (i + 1 < sql.size() && InWord(sql[i + 1])) ++i;
      if (depth == 0 && words.contains(str::Upper(sql.substr(begin, i + 1 - begin)))) return begin;
    }
  }
  return std::string::npos;
}

std::string Bracketed(const std::string& condition) {
  return FindWord(condition, 0, {"OR"}) == std::string::npos ? condition : "(" + condition + ")";
}

}  // namespace

std::string AddCondition(const std::string& query, const std::string& condition) {
  if (condition.empty()) return query;
  const StringSet tail = {"GROUP", "ORDER", "LIMIT"};
  const size_t where = FindWord(query, 0, {"WHERE"});
  if (where == std::string::npos) {
    const size_t end = FindWord(query, 0, tail);
    if (end == std::string::npos || end == 0) return query + " WHERE " + condition;
    return query.substr(0, end - 1) + " WHERE " + condition + query.substr(end - 1);
  }
  const size_t begin = query.find_first_not_of(" \t\r\n", where + 5);
  if (begin == std::string::npos) return query + " " + condition;
  size_t end = FindWord(query, begin, tail);
  end = end == std::string::npos ? query.size() : query.find_last_not_of(" \t\r\n", end - 1) + 1;
  return query.substr(0, begin) + Bracketed(condition) + " AND " + Bracketed(query.substr(begin, end - begin)) +
         query.substr(end);
}

}  // namespace axo_db
