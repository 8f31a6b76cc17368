/*
 * Holds what table lists share whatever their record type: the cache, at most one filter, and the
 * changes to the query's text. List runs AddFilter before AddLimit, because LIMIT has to stay at
 * the end of the query.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>

namespace tvo_api {
namespace {

axo_log::Module logger("action", "core");

}  // namespace

TableListAction::TableListAction(const std::string& name, axo_access::AccessMask access, axo_db::Cache& cache,
                                 const Action* parent, const std::string& parent_field)
    : StdListAction(name, access, parent), cache_(&cache), parent_field_(parent_field) {
  axo_err::Assert(cache_, "Cache object is not initialized yet");
}

void TableListAction::BindFilter(const DbFilterAction* filter) {
  axo_err::Assert(!filter_, "Second filter on single action");
  // Kept as a plain pointer, so the filter must live as long as the list.
  filter_ = filter;
}

std::string TableListAction::AddFilter(const Session& ses, const std::string& sql) const {
  return filter_ ? filter_->AddFilter(ses, sql) : sql;
}

std::string TableListAction::AddLimit(Session& ses, const std::string& sql) const {
  const auto limit = ses.GetRecordLimit();
  if (limit == 0 || limit == Session::NoRecordLimit) return sql;
  const auto word = sql.rfind("LIMIT");
  // Counts only a LIMIT after white space with nothing but digits and blanks behind it. A column
  // called SPEED_LIMIT or a LIMIT inside a subquery doesn't match.
  if (word != std::string::npos && word > 0 && std::string(" \t\n").find(sql[word - 1]) != std::string::npos &&
      sql.find_first_not_of(" \t\n0123456789", word + 5) == std::string::npos) {
    AXO_LOG(logger, WARNING, "Query already LIMITed '%s'", sql.c_str() + word);
    return sql;
  }
  return sql + " LIMIT " + str::Str(static_cast<long>(limit) + 1);
}

}  // namespace tvo_api
