/*
 * Turns the values of a list's filter form into SQL conditions and adds them to the list's query.
 * OnSetValue takes one field at a time: it splits the value where the field allows several, lets
 * OnSetSingleValue make a condition of each part, and joins the result to the text gathered so
 * far. On the way back AddFilter reads "filter_data" from the session, SplitConditions cuts it
 * into lines, and AddConditions puts them into the query one after the other. Named periods come
 * from two tables of date expressions, one for MySQL and one for SQLite, which must keep the same
 * keys and meanings.
 */
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/filter.h>

#include <map>

namespace tvo_api {
namespace {

axo_log::Module logger("action", "core");

// Two SQL expressions that bound a period: "from" belongs to it, "before" doesn't. With the end
// left out, a column that also holds a time matches up to the last second of the last day.
struct Period {
  const char* from;
  const char* before;
};
using Periods = std::map<std::string, Period>;

// The first day of each period, and the day behind its last one. Weeks begin on Monday.
const Periods& MySql() {
  // WEEKDAY() counts from 0 for Monday. On Wednesday the 10th it is 2, so "currentweek" runs from
  // the 8th to before the 15th (7 - 2 = 5 days on). The names without "current" or "last" slide
  // with today instead: "week" is today and the six days before it.
  static const Periods periods = {
      {"currentweek",
       {"DATE_SUB(CURDATE(), INTERVAL WEEKDAY(CURDATE()) DAY)",
        "DATE_ADD(CURDATE(), INTERVAL 7 - WEEKDAY(CURDATE()) DAY)"}},
      {"lastweek",
       {"DATE_SUB(CURDATE(), INTERVAL 7 + WEEKDAY(CURDATE()) DAY)",
        "DATE_SUB(CURDATE(), INTERVAL WEEKDAY(CURDATE()) DAY)"}},
      {"currentmonth",
       {"DATE(CONCAT(YEAR(CURDATE()), '-', MONTH(CURDATE()), '-01'))",
        "DATE(CONCAT(YEAR(CURDATE()), '-', MONTH(CURDATE()), '-01')) + INTERVAL 1 MONTH"}},
      {"lastmonth",
       {"DATE(CONCAT(YEAR(CURDATE()), '-', MONTH(CURDATE()), '-01')) - INTERVAL 1 MONTH",
        "DATE(CONCAT(YEAR(CURDATE()), '-', MONTH(CURDATE()), '-01'))"}},
      {"currentyear", {"DATE(CONCAT(YEAR(CURDATE()), '-01-01'))", "DATE(CONCAT(YEAR(CURDATE()) + 1, '-01-01'))"}},
      {"lastyear",
       {"DATE(CONCAT(YEAR(CURDATE()), '-01-01')) - INTERVAL 1 YEAR", "DATE(CONCAT(YEAR(CURDATE()), '-01-01'))"}},
      {"today", {"CURDATE()", "CURDATE() + INTERVAL 1 DAY"}},
      {"lastday", {"CURDATE() - INTERVAL 1 DAY", "CURDATE()"}},
      {"week", {"CURDATE() - INTERVAL 6 DAY", "CURDATE() + INTERVAL 1 DAY"}},
      {"month", {"CURDATE() - INTERVAL 1 MONTH + INTERVAL 1 DAY", "CURDATE() + INTERVAL 1 DAY"}},
      {"quarter", {"CURDATE() - INTERVAL 1 QUARTER + INTERVAL 1 DAY", "CURDATE() + INTERVAL 1 DAY"}},
      {"halfyear", {"CURDATE() - INTERVAL 2 QUARTER + INTERVAL 1 DAY", "CURDATE() + INTERVAL 1 DAY"}},
      {"year", {"CURDATE() - INTERVAL 1 YEAR + INTERVAL 1 DAY", "CURDATE() + INTERVAL 1 DAY"}}};
  return periods;
}

// "weekday 0" is this Sunday, or today when it is one: Monday is six days before it.
const Periods& Sqlite() {
  // On Wednesday the 10th "weekday 0" moves to Sunday the 14th; six days back is Monday the 8th,
  // one day on is Monday the 15th. 'localtime' has to come first, since 'now' is UTC and the day
  // could otherwise be the wrong one around midnight.
  static const Periods periods = {
      {"currentweek",
       {"DATE('now', 'localtime', 'weekday 0', '-6 days')", "DATE('now', 'localtime', 'weekday 0', '+1 days')"}},
      {"lastweek",
       {"DATE('now', 'localtime', 'weekday 0', '-13 days')", "DATE('now', 'localtime', 'weekday 0', '-6 days')"}},
      {"currentmonth",
       {"DATE('now', 'localtime', 'start of month')", "DATE('now', 'localtime', 'start of month', '+1 month')"}},
      {"lastmonth",
       {"DATE('now', 'localtime', 'start of month', '-1 month')", "DATE('now', 'localtime', 'start of month')"}},
      {"currentyear",
       {"DATE('now', 'localtime', 'start of year')", "DATE('now', 'localtime', 'start of year', '+1 years')"}},
      {"lastyear",
       {"DATE('now', 'localtime', 'start of year', '-1 years')", "DATE('now', 'localtime', 'start of year')"}},
      {"today", {"DATE('now', 'localtime')", "DATE('now', 'localtime', '+1 days')"}},
      {"lastday", {"DATE('now', 'localtime', '-1 days')", "DATE('now', 'localtime')"}},
      {"week", {"DATE('now', 'localtime', '-6 days')", "DATE('now', 'localtime', '+1 days')"}},
      {"month", {"DATE('now', 'localtime', '-1 month', '+1 days')", "DATE('now', 'localtime', '+1 days')"}},
      {"quarter", {"DATE('now', 'localtime', '-3 month', '+1 days')", "DATE('now', 'localtime', '+1 days')"}},
      {"halfyear", {"DATE('now', 'localtime', '-6 month', '+1 days')", "DATE('now', 'localtime', '+1 days')"}},
      {"year", {"DATE('now', 'localtime', '-1 years', '+1 days')", "DATE('now', 'localtime', '+1 days')"}}};
  return periods;
}

// Puts the value into a page's own condition, always inside a quoted text.
std::string FillTemplate(axo_db::Cache& cache, std::string sql, const std::string& value) {
  static const std::string place = "__VALUE__", quoted = "__QVALUE__";
  // EscapeValue brings its own quotes, so __QVALUE__ stands bare in the condition. This form is
  // filled only when the condition has no __VALUE__.
  if (sql.find(place) == std::string::npos) return str::Replace(sql, quoted, cache.EscapeValue(value));
  for (size_t at = 0; (at = sql.find(place, at)) != std::string::npos;) {
    // The quotes nearest to the macro on both sides are taken for the text around it. In "name
    // LIKE '%__VALUE__%'" they enclose the two percent signs, which have to stay in the same
    // literal as the value.
    const auto open = sql.rfind('\'', at), close = sql.find('\'', at);
    if (open == std::string::npos || close == std::string::npos) {
      AXO_LOG(logger, WARNING, "Bad query '%s'. __VALUE__ macro should be in single quotes", sql.c_str());
      return sql;
    }
    // The text is put together first and escaped as a whole: with the value "abc" it becomes
    // %abc%, and the literal made of it replaces the old one together with both of its quotes.
    const std::string text =
        sql.substr(open + 1, at - open - 1) + value + sql.substr(at + place.size(), close - at - place.size());
    const std::string literal = cache.EscapeValue(text);
    sql.replace(open, close - open + 1, literal);
    // The search goes on behind the new literal, so a value that itself contains __VALUE__ isn't
    // filled again and the loop comes to an end.
    at = open + literal.size();
  }
  return sql;
}

// The condition for a period by name, or for the days in the inputs NAMEstart and NAMEend when the
// choice is "other". It is empty, and so doesn't narrow the list, for an unknown period, for a
// database of another type, and for "other" with both days left empty.
std::string PeriodCondition(const Session& ses, axo_db::Cache& cache, const std::string& column,
                            const std::string& name, const std::string& period) {
  if (period == "other") {
    const std::string start = ses.IParam(name + "start"), end = ses.IParam(name + "end");
    std::string condition;
    if (!start.empty()) condition = cache.Sql(column + " >= ?", start);
    if (!end.empty()) {
      axo_date::Date next(end);
      // The last day counts as a whole: an end on the 31st becomes "before the 1st", which also
      // takes in times during the 31st.
      next.AddDays(1);
      str::inpl::Append(condition, cache.Sql(column + " < ?", next.AsDate()), " AND ");
    }
    return condition;
  }
  const std::string type = cache.params().type;
  if (type != "mysql" && type != "sqlite") return {};
  const Periods& periods = type == "mysql" ? MySql() : Sqlite();
  const auto found = periods.find(period);
  if (found == periods.end()) return {};
  return column + " >= " + found->second.from + " AND " + column + " < " + found->second.before;
}

}  // namespace

// Made for a table's list, the filter shares the list's cache and binds itself to the list. The
// cache is held by a plain pointer, so it must outlive the action.
DbFilterAction::DbFilterAction(TableListAction* list) : FilterAction(list), cache_(&list->cache()) {
  list->BindFilter(this);
}

// For other lists the caller names the database, and the filter isn't bound to the list here.
DbFilterAction::DbFilterAction(const ListAction* list, axo_db::Cache& cache) : FilterAction(list), cache_(&cache) {}

void DbFilterAction::FormTune(Session& ses) const {
  // Selects at any depth of the page's description are filled, provided that they have a query; it
  // runs in the filter's own database.
  for (const auto& select : ses.xml.GetNodes("/doc/metadata//select[@query]"))
    DbSelect(ses, select.GetProp("name"), cache_->Query(select.GetProp("query")), "*");
}

// Adds the field's condition to data and returns what the base class made of the value. Several
// keys of a multiple select are separated by commas, the words of a "zoom" field by GetWord's
// default; a match with one of them is enough.
std::string DbFilterAction::OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field,
                                       const std::string& name, const std::string& value) const {
  AXO_LOG(logger, TRACE, "%s name = '%s', value = '%s'", "OnSetValue", name.c_str(), value.c_str());
  const std::string words = FilterAction::OnSetValue(ses, data, field, name, value);
  const bool keys = field.Name() == "select" && field.GetProp("type") == "multiple";
  std::string condition;
  if (keys || !field.GetProp("zoom").empty()) {
    for (std::string rest = str::Trim(value); !rest.empty();) {
      const std::string one = keys ? str::GetWord(rest, ',') : str::GetWord(rest);
      if (!one.empty()) str::inpl::Append(condition, OnSetSingleValue(ses, field, name, one), " OR ");
    }
    // AND binds tighter than OR, so the alternatives need brackets before they join the other
    // fields: for the keys 3 and 5 the result has the form (id=3 OR id=5).
    if (!condition.empty()) condition = "(" + condition + ")";
  } else {
    condition = OnSetSingleValue(ses, field, name, value);
  }
  str::inpl::Append(data, condition, " AND ");
  return words;
}

// The first rule that fits decides: the field's own "sql", then its "nullvalue", then a period,
// and last the comparison named by "delimiter". Column names and templates come from the page's
// description, only the value from the form.
std::string DbFilterAction::OnSetSingleValue(Session& ses, const axo_xml::XmlNode& field, const std::string& name,
                                             const std::string& value) const {
  if (const std::string sql = field.GetProp("sql"); !sql.empty()) return FillTemplate(*cache_, sql, value);
  std::string column = field.GetProp("sqlname");
  if (column.empty()) column = name;
  // The value that stands for "nothing" needs IS NULL, because in SQL a comparison with NULL by
  // "=" is never true.
  if (const std::string none = field.GetProp("nullvalue"); !none.empty() && none == value) return column + " IS NULL";
  if (field.GetProp("period") == "yes")  // the inputs beside the select hold the days of "other"
    return field.Name() == "select" ? PeriodCondition(ses, *cache_, column, name, value) : std::string();
  const std::string delimiter = field.GetProp("delimiter");
  if (delimiter.empty() || delimiter == " = ") return cache_->Sql(column + "=?", value);
  if (delimiter == " ~ ") return cache_->Sql(column + " LIKE ?", "%" + value + "%");
  if (delimiter == " <= ") return cache_->Sql(column + "<=?", value);
  if (delimiter == " >= ") return cache_->Sql(column + ">=?", value);
  AXO_LOG(logger, WARNING, "Unknown delimiter type '%s'", delimiter.c_str());
  return {};
}

std::string DbFilterAction::AddFilter(const Session& ses, const std::string& sql) const {
  return AddConditions(sql, ses.IParam("filter_data"));
}

// Cuts the data at line ends, but not inside quotes, where a line end is part of a value: a=1, a
// line end and b='x, a line end and y' give two conditions, not three. Empty lines are dropped.
StringVector SplitConditions(const std::string& data) {
  StringVector conditions;
  std::string condition;
  bool text = false;  // between quotes; a doubled quote leaves and enters again
  // The added line end closes the last condition, so it needs no step of its own behind the loop.
  for (const char c : data + "\n") {
    if (c == '\'') text = !text;
    if (c != '\n' || text) {
      condition += c;
      continue;
    }
    if (!condition.empty()) conditions.push_back(condition);
    condition.clear();
  }
  // Something is left only when a quote is still open: then even the added line end was taken for
  // text. Such data is refused rather than cut at a guess.
  if (!condition.empty()) throw axo_err::Value("filter_data", data);
  return conditions;
}

// Each condition goes in by itself through AddCondition; with empty data the query comes back
// unchanged.
std::string AddConditions(std::string sql, const std::string& data) {
  for (const auto& condition : SplitConditions(data)) sql = axo_db::AddCondition(sql, condition);
  return sql;
}

}  // namespace tvo_api
