#pragma once
#include <database/driver_tools.h>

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

/// A view's text with `to` wherever `from` is the database of one of these tables, views and functions.
std::string MoveView(const std::string& text, const std::string& from, const std::string& to, const StringSet& members);

/// Drops the clause DEFINER from the statements that create something, and leaves data alone. Only an administrator
/// may name another definer than himself.
class DefinerFilter : public tvopriv_dbms::DumpFilter {
 public:
  std::size_t Pass(std::string_view text, std::size_t limit, std::string& out) override;

 private:
  std::size_t InQuotes(std::string_view text, std::size_t at, std::size_t limit);
  std::size_t InComment(std::string_view text, std::size_t at, std::size_t limit);
  std::size_t InCode(std::string_view text, std::size_t at, std::string& out);

  char quote_ = 0;
  std::string_view comment_end_;
  bool backslashes_ = true;  // they escape in texts
  bool creating_ = false;    // the clause may follow the last word
};

}  // namespace tvopriv_dbms_mysql
