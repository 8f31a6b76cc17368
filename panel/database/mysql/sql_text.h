#pragma once
#include <database/driver_tools.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

/// As much reading of MySQL's statements as it takes to move an object to another definer or database.
namespace tvopriv_dbms_mysql {

/// What SHOW CREATE printed between "CREATE" and the clause DEFINER, and what behind it. Throws Fail("definer")
/// without that clause.
std::pair<std::string, std::string> CutAtDefiner(const std::string& statement);

/// What follows FOR EACH ROW. Throws Fail("definer") without these words.
std::string TriggerBody(const std::string& statement);

/// One of the lines with which a dump program makes views, triggers and events, without their definer and the mode
/// NO_AUTO_CREATE_USER. It stays as long as it was.
std::string WithoutDefiner(std::string line);

/// A view's text with `to` wherever `from` is the database of one of these tables, views and functions.
std::string MoveView(const std::string& text, const std::string& from, const std::string& to, const StringSet& members);

/// Which of these quoted names stand in a text right behind `before`, be it in a string. Reads the text once, for a
/// customer can have thousands of views.
StringSet NamesIn(const std::string& text, const std::string& before, const StringSet& names);

/// Whether a view's text reads a column of the database with this quoted name. Unlike the name alone, only somebody who
/// may read it can have written that.
bool HasColumnOf(const std::string& text, const std::string& name);

/// The collation of this server that comes nearest to one of another server. `known` are those that it has, `usual` is
/// the one of each character set, which serves when there is nothing like it.
std::string NearestCollation(const std::string& name, const StringSet& known, const StringMap& usual);

/// Drops the clause DEFINER from the statements that create something, and leaves data alone. Only an administrator
/// may name another definer than himself. Collations are replaced by what `collation` makes of them. Many dumps make
/// the database that they come from, and go there: they stay where they are loaded.
class DefinerFilter : public tvopriv_dbms::DumpFilter {
 public:
  explicit DefinerFilter(std::function<std::string(const std::string& name)> collation)
      : collation_(std::move(collation)) {}
  std::size_t Pass(std::string_view text, std::size_t limit, std::string& out) override;

 private:
  std::size_t InQuotes(std::string_view text, std::size_t at, std::size_t limit);
  std::size_t InComment(std::string_view text, std::size_t at, std::size_t limit);
  std::size_t InCode(std::string_view text, std::size_t at, std::string& out);
  /// Behind what drops, makes or opens the database that the dump comes from, or npos. A second one is left to the
  /// server, which refuses it: its tables would go over those of the first.
  std::size_t EndOfOldDatabase(std::string_view text, std::size_t at);
  std::size_t AtCollation(std::string_view text, std::size_t at, std::string& out) const;

  const std::function<std::string(const std::string&)> collation_;
  char quote_ = 0;
  std::string_view comment_end_;
  std::string old_database_;  // in its quotes
  bool backslashes_ = true;  // they escape in texts
  bool creating_ = false;    // the clause may follow the last word
  bool collating_ = false;   // the name of a collation comes next
};

}  // namespace tvopriv_dbms_mysql
