#pragma once
#include <libaxo/db/cache.h>
#include <tvoapi/session.h>

#include <memory>
#include <string>

/// Rows of tables on their way into a reply and back. A caller sees and changes only the columns that his level may.
namespace tvo_api {

/// The result as rows of a list. With a table, columns that the caller may not read go from the page as well.
void DbList(Session& ses, const axo_db::QueryPtr& rows);
void DbList(Session& ses, const axo_db::QueryPtr& rows, const std::shared_ptr<axo_db::CustomTable>& table);

/// The result as choices of a field: key, text, and the field's value on which the choice depends, if there is a third
/// column. They return how many there are. The second form begins the field's choices, with a message such as "*"
/// first.
int DbSelect(Session& ses, const axo_db::QueryPtr& rows);
int DbSelect(Session& ses, const std::string& field, const axo_db::QueryPtr& rows, const std::string& msg);

/// Takes away from a form what the caller may not see, and locks what he may not change.
void DbTuneForm(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table);
/// The table's current record into the form, and the sent form into the record, which isn't stored yet.
void DbGetProps(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table);
void DbSetProps(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table);

// For modules outside: nothing in this repository calls these.

/// The database that reports read.
class ReportSource {
 public:
  virtual axo_db::QueryPtr Query(const std::string& sql) = 0;
  virtual std::string EscapeValue(const std::string& value) = 0;

 protected:
  ~ReportSource() = default;
};
void SetReportSource(ReportSource* source);
void SetReportSource(const std::shared_ptr<axo_db::Connection>& connection);
void SetReportSource(const std::shared_ptr<axo_db::TConnection>& connections);
void SetReportSource(const std::shared_ptr<axo_db::Cache>& cache);

/// Both throw an error of type "noreportsource" when there is none.
axo_db::QueryPtr QueueReportData(const std::string& sql);
std::string EscapeReportValue(const std::string& value);

}  // namespace tvo_api
