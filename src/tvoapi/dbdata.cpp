/*
 * Carries data between database queries and the session's XML: rows become lists and selects, a
 * record fills a form, and sent parameters go back into a record. Where a table is given, May
 * compares the caller's level with a field's read or write mask, which decides what is shown and
 * what is stored. The last part keeps one report source for the whole process; SetReportSource
 * must run before the report functions are used.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/dbdata.h>

#include <atomic>

namespace tvo_api {
namespace {

axo_log::Module logger("action", "core");

bool May(const Session& ses, axo_access::AccessMask mask) {
  // The level is the number of a bit: level 3 tests 1 << 3 = 8. Masking with 31 keeps the shift
  // within the width of the number.
  return mask & 1u << (ses.auth.level() & 31);
}

void AddRows(Session& ses, const axo_db::QueryPtr& rows, const std::vector<bool>& hidden) {
  for (rows->First(); !rows->Eof(); rows->Next()) {
    ses.NewElem();
    for (int column = rows->ColCount(); column-- > 0;)
      if (!hidden[static_cast<size_t>(column)] && !rows->IsNull(column))
        ses.AddChildNode(rows->ColName(column), rows->AsString(column));
  }
}

}  // namespace

void DbList(Session& ses, const axo_db::QueryPtr& rows) {
  AddRows(ses, rows, std::vector<bool>(static_cast<size_t>(rows->ColCount())));
}

void DbList(Session& ses, const axo_db::QueryPtr& rows, const std::shared_ptr<axo_db::CustomTable>& table) {
  std::vector<bool> hidden;
  for (int column = 0; column < rows->ColCount(); ++column) {
    const std::string name = rows->ColName(column);
    const auto field = table->FieldByName(name);
    // A column that the table doesn't know, such as a computed one, has no mask and is shown.
    hidden.push_back(field && !May(ses, field->info().access_read));
    // The heading goes too, or the list would keep an empty column.
    if (hidden.back()) ses.xml.RemoveNodes("/*/metadata/coldata/col[@name=" + axo_xml::EscapePropValue(name) + "]");
  }
  AddRows(ses, rows, hidden);
}

int DbSelect(Session& ses, const axo_db::QueryPtr& rows) {
  int count = 0;
  for (; !rows->Eof(); rows->Next(), ++count) {
    // The columns count by position: key, shown text, and optionally the value that the entry
    // depends on.
    axo_err::Assert(rows->ColCount() > 1, "Too few values in SELECT for DbSelect");
    ses.AddChildNode("val", rows->AsString(1));
    ses.NodeProp("key", rows->AsString(0));
    if (rows->ColCount() > 2 && !rows->IsNull(2)) ses.NodeProp("depend", rows->AsString(2));
  }
  return count;
}

int DbSelect(Session& ses, const std::string& field, const axo_db::QueryPtr& rows, const std::string& msg) {
  ses.NewSelect(field);
  if (!msg.empty()) {
    ses.AddChildNode("msg", msg);
    ses.NodeProp("priority", "-1");
  }
  // The message is an entry as well: three rows and a message give 4.
  return DbSelect(ses, rows) + !msg.empty();
}

void DbTuneForm(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table) {
  for (const auto& input : ses.xml.GetNodes("//field/input[@name]|//field/select[@name]")) {
    const auto field = table->FieldByName(input.GetProp("name"));
    if (!field) continue;
    // Write access is tested first. A field that may be written but not read stays in the form,
    // while DbGetProps leaves out its value.
    if (May(ses, field->info().access_write)) {
      if (field->info().size) input.SetProp("maxlength", str::Str(static_cast<long>(field->info().size)));
    } else if (May(ses, field->info().access_read)) {
      input.SetProp("readonly", "yes");
    } else {
      input.Unlink();
    }
  }
  const auto form = ses.xml.GetNode("//metadata/form[@title]");
  const auto title = form ? table->FieldByName(form.GetProp("title")) : nullptr;
  // The title names a field of the record, so it follows that field's read mask.
  if (title && !May(ses, title->info().access_read)) form.DropProp("title");
}

void DbGetProps(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table) {
  for (size_t column = 0; column < table->desc().fields.size(); ++column) {
    const auto& field = *table->desc().fields[column];
    if (!table->IsNull(column) && May(ses, field.access_read)) ses.NewNode(field.name, table->AsString(column));
  }
}

void DbSetProps(Session& ses, const std::shared_ptr<axo_db::CustomTable>& table) {
  const auto hidden = str::Split<StringSet>(ses.Param("hfields"), ",");
  for (const auto& desc : table->desc().fields) {
    // Stands before both branches, so naming a field in hfields doesn't reset it without write
    // access either.
    if (!May(ses, desc->access_write)) continue;
    axo_db::Field& field = *table->FieldByName(desc->name);
    if (hidden.contains(desc->name)) {
      // A field that the form has hidden goes back to what it is without an answer.
      if (desc->default_value.empty() && desc->nullable) {
        field.SetNull();
      } else {
        field.Set(desc->default_value);
      }
    } else if (ses.Has(desc->name)) {
      // A field that is neither hidden nor sent keeps its value.
      const std::string value = ses.Param(desc->name);
      const bool text = desc->type == axo_db::FieldType::String || desc->type == axo_db::FieldType::Text;
      // The word "null" means NULL for a number but is ordinary content in a text column. An empty
      // value becomes NULL where the column allows it and is stored as empty elsewhere.
      if ((value == "null" && !text) || (value.empty() && desc->nullable)) {
        field.SetNull();
      } else {
        field.Set(value);
      }
    }
  }
}

namespace {

std::atomic<ReportSource*> report_source{nullptr};

template <class T>
class _ReportSource final : public ReportSource {
 public:
  explicit _ReportSource(const std::shared_ptr<T>& database) : database_(database) {}

  axo_db::QueryPtr Query(const std::string& sql) override {
    // A TConnection is asked for its connection at every call, while the other kinds are used
    // directly. The branch must be chosen at compile time, as both have to fit T otherwise.
    if constexpr (std::is_same_v<T, axo_db::TConnection>)
      return database_->GetConnection()->Query(sql);
    else
      return database_->Query(sql);
  }
  std::string EscapeValue(const std::string& value) override {
    if constexpr (std::is_same_v<T, axo_db::TConnection>)
      return database_->GetConnection()->EscapeValue(value);
    else
      return database_->EscapeValue(value);
  }

 private:
  const std::shared_ptr<T> database_;
};

ReportSource& Source() {
  if (!report_source) throw axo_err::Error("noreportsource");
  return *report_source;
}

}  // namespace

void SetReportSource(ReportSource* source) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // The new source takes over even when there was one. The former isn't deleted, so a reference
  // that Source() gave out before stays usable.
  if (report_source.exchange(source)) AXO_LOG(logger, WARNING, "%s", "Report source already set");
}
void SetReportSource(const std::shared_ptr<axo_db::Connection>& connection) {
  // The wrapper shares ownership and is never deleted, which keeps the connection alive.
  SetReportSource(new _ReportSource<axo_db::Connection>(connection));
}
void SetReportSource(const std::shared_ptr<axo_db::TConnection>& connections) {
  SetReportSource(new _ReportSource<axo_db::TConnection>(connections));
}
void SetReportSource(const std::shared_ptr<axo_db::Cache>& cache) {
  SetReportSource(new _ReportSource<axo_db::Cache>(cache));
}

axo_db::QueryPtr QueueReportData(const std::string& sql) {
  return Source().Query(sql);
}
std::string EscapeReportValue(const std::string& value) {
  // Asks the same source that runs the query, so the escaping suits its database.
  return Source().EscapeValue(value);
}

}  // namespace tvo_api
