/*
 * Reads MySQL's statements token by token, without a full parser, to take out or replace definers,
 * databases and collations while data stays as it is. Most of it rests on EndOfToken, which takes
 * a quoted text as one token, so that words inside are not read as code. The free functions work
 * on whole texts. DefinerFilter works on a dump in blocks: Pass hands the text to InCode, InQuotes
 * or InComment, and its members keep what must outlast a block. So one filter serves one dump,
 * whose blocks have to come in order.
 */
#include <database/mysql/server.h>
#include <database/mysql/sql_text.h>

#include <algorithm>

namespace tvopriv_dbms_mysql {
namespace {

using Text = std::string_view;
constexpr auto None = Text::npos;

bool IsQuote(char c) {
  return c == '\'' || c == '"' || c == '`';
}

// Bytes from 0x80 on belong to letters beyond ASCII in UTF-8. The parameter has to be unsigned,
// for std::isalnum is undefined for negative values.
bool InWord(unsigned char c) {
  return std::isalnum(c) || c == '_' || c == '$' || c >= 0x80;
}

std::size_t SkipBlanks(Text text, std::size_t at) {
  return std::min(text.find_first_not_of(" \t\r\n", at), text.size());
}

/// Behind the word or the quoted text that begins here; behind the character for anything else.
std::size_t EndOfToken(Text text, std::size_t at) {
  if (at >= text.size()) return text.size();
  const char first = text[at++];
  if (!IsQuote(first)) {
    while (InWord(first) && at < text.size() && InWord(text[at])) ++at;
    return at;
  }
  for (; at < text.size(); ++at) {
    // Only between single quotes does a backslash escape here. A doubled quote belongs to the
    // text: in `a``b` the quote at 2 is followed by another at 3, so the search goes on and
    // returns 6, behind the quote at 5.
    if (text[at] == '\\' && first == '\'')
      ++at;
    else if (text[at] == first && (++at == text.size() || text[at] != first))
      return at;
  }
  return text.size();
}

/// What ends the comment that begins here; empty when none does. One with "!" holds code.
Text CommentEnd(Text rest) {
  if (rest.starts_with('#') ||
      (rest.starts_with("--") && (rest.size() == 2 || rest[2] == ' ' || std::iscntrl(rest[2]))))
    return "\n";
  return rest.starts_with("/*") && !rest.starts_with("/*!") && !rest.starts_with("/*M!") ? "*/" : "";
}

/// Behind "= user@host", or None.
std::size_t EndOfDefiner(Text text, std::size_t at) {
  at = SkipBlanks(text, at);
  if (!text.substr(at).starts_with('=')) return None;
  at = EndOfToken(text, SkipBlanks(text, at + 1));
  if (text.substr(at).starts_with("()")) return at + 2;
  if (!text.substr(at).starts_with('@')) return at;
  at = EndOfToken(text, at + 1);
  while (text.substr(at).starts_with('.')) at = EndOfToken(text, at + 1);  // a host without quotes
  return at;
}

}  // namespace

std::pair<std::string, std::string> CutAtDefiner(const std::string& statement) {
  constexpr Text create = "CREATE", clause = " DEFINER";
  const auto at = statement.find(clause);
  const auto end = at == None ? None : EndOfDefiner(statement, at + clause.size());
  // Before the clause stand only words of the server's own.
  if (end == None || !statement.starts_with(create) || statement.find_first_of("`\"'(") < at)
    throw dbms::Fail("definer", statement.substr(0, 100));
  // CREATE ALGORITHM=UNDEFINED DEFINER=`a`@`%` VIEW `v` gives " ALGORITHM=UNDEFINED" and " VIEW
  // `v`". Each part keeps its leading blank.
  return {statement.substr(create.size(), at - create.size()), statement.substr(end)};
}

std::string TriggerBody(const std::string& statement) {
  std::string previous;
  for (std::size_t at = 0; (at = SkipBlanks(statement, at)) < statement.size();) {
    if (const Text end = CommentEnd(Text(statement).substr(at)); !end.empty()) {
      at = std::min(statement.find(end, at + end.size()), statement.size()) + end.size();
      continue;
    }
    const auto begin = std::exchange(at, EndOfToken(statement, at));
    const std::string word = str::Upper(statement.substr(begin, at - begin));
    // A quoted name keeps its quotes in the word, so a table called `row` can't match. Comments
    // leave the previous word alone, so one may stand between EACH and ROW.
    if (previous == "EACH" && word == "ROW") return statement.substr(at);
    previous = word;
  }
  throw dbms::Fail("definer", statement.substr(0, 100));
}

std::string WithoutDefiner(std::string line) {
  for (const Text start :
       {"/*!50003 CREATE*/ /*!50017 DEFINER", "/*!50106 CREATE*/ /*!50117 DEFINER", "/*!50013 DEFINER"})
    if (const auto end = line.starts_with(start) ? EndOfDefiner(line, start.size()) : None; end != None)
      std::fill(line.begin() + line.find("DEFINER"), line.begin() + end, ' ');
  constexpr Text mode = "NO_AUTO_CREATE_USER,";
  if (const auto at = line.starts_with("/*!50003 SET sql_mode ") ? line.find(mode) : None; at != None)
    line.erase(at, mode.size()).insert(line.find('='), mode.size(), ' ');
  return line;
}

std::string MoveView(const std::string& text, const std::string& from, const std::string& to,
                     const StringSet& members) {
  const std::string prefix = Name(from) + ".";
  // The server names the database of tables only where a view reaches into others. In front of a column it can also be
  // a table of the same name, unless there are three names.
  static const StringSet before_table = {"VIEW", "from", "join", "straight_join"};
  bool table_comes = false;
  StringSet quoted;
  for (const auto& member : members) quoted.insert(Name(member));

  std::string moved;
  for (std::size_t at = 0, end; at < text.size(); at = end) {
    end = EndOfToken(text, at);
    const auto member_end = EndOfToken(text, end + 1);
    // With the database a, `a`.`t` in a select list is column t of table a and stays, while
    // `a`.`f`( is a function and `a`.`t`.`x` a column with its database. The check for "." keeps
    // the second `a` of `a`.`a`.`x` from being taken for the database too.
    const bool is_database = text.compare(at, prefix.size(), prefix) == 0 && !moved.ends_with('.') &&
                             quoted.contains(text.substr(end + 1, member_end - end - 1)) &&
                             (table_comes || text[member_end] == '(' || text[member_end] == '.');
    const std::string token = text.substr(at, end - at);
    // Blanks and "(" leave the flag as it is, so the database in "from (`a`.`t`" is still found.
    if (token != " " && token != "(") table_comes = before_table.contains(token);
    moved += is_database ? Name(to) : token;
  }
  return moved;
}

StringSet NamesIn(const std::string& text, const std::string& before, const StringSet& names) {
  // Two quotes, and 64 characters of up to four bytes, each doubled, make 514. The limit keeps a
  // quote that never closes from being read to the end of the text at each hit.
  constexpr std::size_t longest = 2 + 64 * 4 * 2;
  const std::string start = before + "`";
  StringSet found;
  for (auto at = text.find(start); at != None; at = text.find(start, at + 1)) {
    const Text rest = Text(text).substr(at + before.size(), longest);
    if (const std::string name(rest.substr(0, EndOfToken(rest, 0))); names.contains(name)) found.insert(name);
  }
  return found;
}

bool HasColumnOf(const std::string& text, const std::string& name) {
  const std::string prefix = name + ".";
  // Going by whole tokens leaves out what stands in strings. `a`.`t`.`x` has a "." behind its
  // second name and counts; `a`.`t` alone may be a column of a table `a` and does not.
  for (std::size_t at = 0; at < text.size(); at = EndOfToken(text, at))
    if (text.compare(at, prefix.size(), prefix) == 0 && text[EndOfToken(text, at + prefix.size())] == '.') return true;
  return false;
}

std::string NearestCollation(const std::string& name, const StringSet& known, const StringMap& usual) {
  // MySQL 8 names languages by their codes.
  static const StringMap languages = {
      {"cs", "czech"},         {"da", "danish"},     {"de_pb", "german2"}, {"eo", "esperanto"}, {"es", "spanish"},
      {"es_trad", "spanish2"}, {"et", "estonian"},   {"hr", "croatian"},   {"hu", "hungarian"}, {"is", "icelandic"},
      {"la", "roman"},         {"lt", "lithuanian"}, {"lv", "latvian"},    {"pl", "polish"},    {"ro", "romanian"},
      {"sk", "slovak"},        {"sl", "slovenian"},  {"sv", "swedish"},    {"tr", "turkish"},   {"vi", "vietnamese"}};
  std::string rest = str::Lower(name);
  const std::string charset = str::GetWord(rest, '_');
  // Two names of one character set; servers know the older one too, but don't list it.
  const std::string twin = charset == "utf8" ? "utf8mb3" : charset == "utf8mb3" ? "utf8" : charset;
  if (known.contains(str::Lower(name)) || (charset == "utf8" && known.contains(twin + "_" + rest))) return name;

  StringVector wanted = {rest, str::Replace(rest, "nopad_", "")};
  if (const auto at = rest.find("0900_"); at != None) {
    // For sv_0900_ai_ci the position is 3: sv without its "_" gives swedish, and the kind is
    // ai_ci, from 8 on. When 0900 comes first the position is 0, and std::min keeps it from going
    // below zero.
    const auto found = languages.find(rest.substr(0, at - std::min<std::size_t>(at, 1)));
    const std::string language = found == languages.end() ? "" : found->second + "_", kind = rest.substr(at + 5);
    wanted = {"uca1400_" + language + "nopad_" + kind, "nopad_" + kind, language + "ci"};
    // Older ones take all emoji for one, and blanks at an end for nothing: a unique column would refuse its rows.
    if (kind.ends_with("_ci")) wanted.push_back("unicode_520_nopad_ci");
  }
  if (rest.ends_with("_cs")) wanted.push_back("uca1400_as_cs");
  if (rest.ends_with("_cs") || rest.ends_with("_bin")) wanted.push_back("bin");
  // A closer kind of collation goes before the spelling of the character set: each ending is tried
  // with both names before the next one.
  for (const auto& end : wanted)
    for (const auto& start : {charset, twin})
      if (known.contains(start + "_" + end)) return start + "_" + end;
  const auto found = usual.find(usual.contains(charset) ? charset : twin);
  return found == usual.end() ? name : found->second;
}

std::size_t DefinerFilter::InQuotes(Text text, std::size_t at, std::size_t limit) {
  const bool escapes = backslashes_ && quote_ != '`';
  for (; at < limit; ++at) {
    if (text[at] == quote_) {
      quote_ = 0;
      return at + 1;
    }
    // The escaped character goes along even when it lies behind the limit. Else the next block
    // could begin with an escaped quote and take it for the closing one.
    if (escapes && text[at] == '\\') ++at;
  }
  return std::min(at, text.size());
}

std::size_t DefinerFilter::InComment(Text text, std::size_t at, std::size_t limit) {
  const auto end = text.find(comment_end_, at);
  return end == None ? limit : end + std::exchange(comment_end_, {}).size();
}

/// Behind the name, or at the same place when there is none.
std::size_t DefinerFilter::AtCollation(Text text, std::size_t at, std::string& out) const {
  const Text quote = text.substr(at, IsQuote(text[at]) ? 1 : 0);
  const auto begin = at + quote.size();
  auto end = begin;
  while (end < text.size() && InWord(text[end])) ++end;
  if (end == begin || !text.substr(end).starts_with(quote)) return at;
  out.append(quote).append(collation_(std::string(text.substr(begin, end - begin)))).append(quote);
  return end + quote.size();
}

std::size_t DefinerFilter::EndOfOldDatabase(Text text, std::size_t at) {
  text = text.substr(0, at + Lookahead);  // else each of many that never end would be sought through the whole block
  const Text rest = text.substr(at);
  const bool making = rest.starts_with("CREATE DATABASE ");
  if (!making && !rest.starts_with("DROP DATABASE ") && !rest.starts_with("USE `")) return None;
  const auto begin = text.find_first_of("`;", at);
  if (begin == None || text[begin] == ';') return None;  // written by hand
  auto end = EndOfToken(text, begin);
  const Text name = text.substr(begin, end - begin);
  if (old_database_.empty()) old_database_ = name;
  if (name != old_database_) return None;
  while (making && end < text.size() && text[end] != ';') end = EndOfToken(text, end);
  return end;
}

std::size_t DefinerFilter::InCode(Text text, std::size_t at, std::string& out) {
  // Blanks and "=" may stand before the name. The first other character decides: when no name
  // begins there, as with @x, it is read as ordinary code.
  if (collating_ && text[at] != '=' && !std::isspace(static_cast<unsigned char>(text[at]))) {
    collating_ = false;
    if (const auto end = AtCollation(text, at, out); end != at) return end;
  }
  // Servers with a log for others write these, and only administrators may set them.
  for (const Text own : {"@@SESSION.SQL_LOG_BIN", "@@GLOBAL.GTID_PURGED"})
    if (text.substr(at).starts_with(own)) {
      out += "@unused";
      return at + own.size();
    }
  if (const auto end = EndOfOldDatabase(text, at); end != None) {
    out += "DO 0";
    return end;
  }
  // Where triggers are older than the database's collation, dumps set it for them. It may have another name here.
  if (constexpr Text alter = "ALTER DATABASE `"; text.substr(at).starts_with(alter)) {
    // Without a name the statement means the database that is in use.
    out += "ALTER DATABASE";
    return EndOfToken(text, at + alter.size() - 1);
  }
  static const StringSet before_clause = {"CREATE", "REPLACE", "ALTER", "UNDEFINED", "MERGE", "TEMPTABLE"};
  comment_end_ = CommentEnd(text.substr(at));
  if (IsQuote(text[at])) quote_ = text[at];
  std::size_t end = quote_ ? at + 1 : !comment_end_.empty() ? at + comment_end_.size() : EndOfToken(text, at);

  // Taken as a whole, else M would be read as a word and set creating_ back to false.
  if (text.substr(at).starts_with("/*M!")) end = at + 4;
  if (quote_ || text[at] == ';') creating_ = false;
  if (std::isalpha(static_cast<unsigned char>(text[at]))) {
    const std::string word = str::Upper(std::string(text.substr(at, end - at)));
    const Text ahead = text.substr(end, Lookahead / 2);
    // Here creating_ still tells of the word before this one. In CREATE ALGORITHM=UNDEFINED
    // DEFINER=a@b that is UNDEFINED, so the clause goes; in SQL SECURITY DEFINER it is SECURITY,
    // so the word stays. A version number such as 50017 does not begin with a letter and changes
    // nothing.
    const bool may_be_clause = std::exchange(creating_, before_clause.contains(word));
    if (const auto length = may_be_clause && word == "DEFINER" ? EndOfDefiner(ahead, 0) : None; length != None)
      return end + length;
    collating_ = word == "COLLATE" || word == "COLLATION_CONNECTION";
    if (word == "SQL_MODE") backslashes_ = ahead.substr(0, ahead.find(';')).find("NO_BACKSLASH_ESCAPES") == None;
  }
  out += text.substr(at, end - at);
  return end;
}

std::size_t DefinerFilter::Pass(Text text, std::size_t limit, std::string& out) {
  std::size_t at = 0;
  while (at < limit) {
    if (!quote_ && comment_end_.empty()) {
      // A token that begins before the limit is finished even behind it, so the result can be
      // greater than the limit. The caller has to go on from there.
      at = InCode(text, at, out);
      continue;
    }
    const auto begin = std::exchange(at, quote_ ? InQuotes(text, at, limit) : InComment(text, at, limit));
    out += text.substr(begin, at - begin);
  }
  return at;
}

}  // namespace tvopriv_dbms_mysql
