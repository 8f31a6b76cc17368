#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <sqlite3.h>
#include <tvoapi/action.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <memory>

namespace tvopriv_tvodb {
namespace {

/// Puts a record into a table as it is, for those who bring data from elsewhere. Names are those of existing tables and
/// columns, values are only values.
class ActionInjection : public tvo_api::Action {
 public:
  ActionInjection() : Action("injection", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string table = ses.Param("elid");
    if (table.empty()) return;
    // Whoever writes any record and reads any secret can make himself all that he wants to be.
    if (ses.auth.level() < axo_access::Super) throw axo_err::Access("function", name());
    const StringVector columns = Columns(table);
    const StringMap found = References(ses);

    std::string names;
    StringVector values;
    for (const auto& column : columns) {
      std::string value = ses.Param(column);
      if (const auto other = found.find(column); !ses.Has(column) && other != found.end()) value = other->second;
      if (value.empty() && column == "id") value = NextId(table);
      if (value.empty()) continue;
      str::inpl::Append(names, column, ", ");
      values.push_back(value);
    }
    if (names.empty()) throw axo_err::Value("elid", table);
    tvo_db::GetCache()->Query("INSERT INTO " + table + " (" + names + ") VALUES(?)", values);
    // Records made by the panel itself go on behind this one.
    tvo_db::GetCache()->ClearCache(table, axo_db::ClearReason::Deleted);
    tvo_db::GetCache()->TableByName(table)->ClearCache(true);
  }

 private:
  /// The table's columns. Throws axo_err::Missed when it isn't one of the panel's.
  static StringVector Columns(const std::string& table) {
    StringVector tables;
    tvo_db::GetCache()->GetTableList(tables);
    if (std::find(tables.begin(), tables.end(), table) == tables.end()) throw axo_err::Missed("table", table);
    StringVector columns;
    const auto none = tvo_db::GetCache()->Query("SELECT * FROM " + table + " WHERE 1=0");
    for (int column = 0; column < none->ColCount(); ++column) columns.push_back(none->ColName(column));
    return columns;
  }

  static std::string NextId(const std::string& table) {
    const auto cache = tvo_db::GetCache();
    return str::Str(cache->Query(cache->ForUpdate("SELECT MAX(id) FROM " + table))->Int() + 1);
  }

  /// Values that the request describes by other records, by column.
  static StringMap References(const tvo_api::Session& ses) {
    static const std::string query = "reference_field_";
    StringMap found;
    StringVector params;
    ses.GetParams(params);
    for (const auto& table : str::Split<StringVector>(ses.Param("reference"), ", "))
      found[table] = FindRecord(ses, table, params);
    for (const auto& name : params)
      if (str::StartsWith(name, query)) found[name.substr(query.size())] = Select(ses.Param(name));
    return found;
  }

  static std::string FindRecord(const tvo_api::Session& ses, const std::string& table, const StringVector& params) {
    const StringVector columns = Columns(table);
    std::string condition;
    for (const auto& name : params) {
      if (!str::StartsWith(name, table + "_")) continue;
      const std::string column = name.substr(table.size() + 1);
      if (std::find(columns.begin(), columns.end(), column) == columns.end()) throw axo_err::Missed("dbfield", column);
      str::inpl::Append(condition, tvo_db::Sql(column + "=?", ses.Param(name)), " AND ");
    }
    if (condition.empty()) throw axo_err::Value("reference", table);
    return tvo_db::GetCache()->Query("SELECT id FROM " + table + " WHERE " + condition)->Str();
  }

  // The database itself says whether a text is one statement that changes nothing.
  static std::string Select(const std::string& sql) {
    sqlite3* db = nullptr;
    const int opened = sqlite3_open_v2(tvo_db::GetConnParams().db.c_str(), &db, SQLITE_OPEN_READONLY, nullptr);
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> owner(db, &sqlite3_close);
    sqlite3_stmt* statement = nullptr;
    const char* tail = nullptr;
    if (!opened) sqlite3_prepare_v2(db, sql.c_str(), -1, &statement, &tail);
    const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> prepared(statement, &sqlite3_finalize);
    const bool good = statement && sqlite3_stmt_readonly(statement) && sqlite3_column_count(statement) > 0 &&
                      str::Trim(tail).empty() && str::StartsWith(str::Upper(str::Trim(sql)), "SELECT");
    if (!good) throw axo_err::Value("reference_field", sql);
    return tvo_db::GetCache()->Query(sql)->Str();
  }
};

}  // namespace

void MakeInjection() {
  new ActionInjection;
}

}  // namespace tvopriv_tvodb
