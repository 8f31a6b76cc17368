/*
 * Splits a select, update, insert or delete into a common text, with question marks in place of
 * quoted values, and the list of those values in the same order. Connection::DoQuery looks up the
 * compiled form by the common text, and Run binds the values by position. The scan goes through
 * the statement once and gives up with false at what it doesn't follow, such as a comment or a
 * blob; the outputs may be half filled then.
 */
#include "sqlite.h"

#include <strings.h>

namespace sqlite {
namespace {

// More of them than a page ever needs: a long list of keys, which won't come back the same.
constexpr std::size_t MostLiterals = 50;

bool IsWord(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

bool StartsWithWord(std::string_view text, const char* word, std::size_t size) {
  return text.size() > size && strncasecmp(text.data(), word, size) == 0 && !IsWord(text[size]);
}

}  // namespace

bool TakeLiterals(std::string_view sql, std::string& common, std::vector<std::string>& literals) {
  common.clear();
  literals.clear();
  const bool select = StartsWithWord(sql, "select", 6);
  if (!select && !StartsWithWord(sql, "update", 6) && !StartsWithWord(sql, "insert", 6) &&
      !StartsWithWord(sql, "delete", 6))
    return false;
  bool columns = select;  // what stands before FROM names the result's columns, so it stays
  int depth = 0;
  std::size_t done = 0;  // copied up to here
  for (std::size_t i = 0; i < sql.size(); ++i) {
    const char c = sql[i];
    switch (c) {
      case '(':
        ++depth;
        break;
      case ')':
        --depth;
        break;
      case 'f':
      case 'F':
        // Only a FROM outside brackets ends the column list: in "SELECT (SELECT a FROM b), 'x'
        // FROM t" the first one stands at depth 1, so 'x' stays in the text.
        if (columns && depth == 0 && !IsWord(sql[i - 1]) && StartsWithWord(sql.substr(i), "from", 4)) columns = false;
        break;
      case '"':
      case '`':
        i = sql.find(c, i + 1);
        if (i == std::string_view::npos) return false;
        break;
      case '\'': {
        if (IsWord(sql[i - 1])) return false;  // a blob, as in x'00'
        common.append(sql, done, i - done);
        std::string literal;
        const std::size_t begin = i;
        for (;; ++i) {
          const std::size_t end = sql.find('\'', i + 1);
          if (end == std::string_view::npos) return false;
          literal.append(sql, i + 1, end - i - 1);
          i = end;
          // A doubled quote stands for one: 'it''s' is read in two pieces and gives it's.
          if (end + 1 == sql.size() || sql[end + 1] != '\'') break;
          literal += '\'';
        }
        if (columns) {
          common.append(sql, begin, i + 1 - begin);
        } else {
          if (literals.size() == MostLiterals) return false;
          literals.push_back(std::move(literal));
          common += '?';
        }
        done = i + 1;
        break;
      }
      case '-':
      case '/':
        if (i + 1 < sql.size() && (sql[i + 1] == c || sql[i + 1] == '*')) return false;  // a comment
        break;
      // A mark that is already there would shift the positions by which the values are bound.
      case '?':
      case '[':
      case '\0':
        return false;
      default:
        break;
    }
  }
  common.append(sql, done);
  return true;
}

}  // namespace sqlite
