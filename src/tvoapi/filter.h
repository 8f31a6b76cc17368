#pragma once
#include <libaxo/db/cache.h>
#include <tvoapi/action_kinds.h>

#include <string>

namespace tvo_api {

/// The form that restricts a list: its child "filter". Sent, it answers what it restricts in words, and the data by
/// which the list finds its rows.
class FilterAction : public FormAction {
 public:
  explicit FilterAction(const ListAction* list);

  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;

  /// Fills the form's choices.
  virtual void FormTune(Session& ses) const;
  /// Describes one field in words, and may add to the data.
  virtual std::string OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field,
                                 const std::string& name, const std::string& value) const;
  virtual std::string AfterSet(Session& ses, std::string& data) const;

  // For lists that test each row in memory. Without a parameter of that name every row passes.
  static bool IsSet(const Session& ses);
  static bool CheckValue(const Session& ses, const std::string& param, const std::string& value);
  static bool FindValue(const Session& ses, const std::string& param, const std::string& text);
  static bool CheckPeriod(Session& ses, const std::string& param, const std::string& date);
};

class TableListAction;

/// The same for a list that reads a database: the data are conditions of its query. Fields of the form tell how in
/// their attributes sql, sqlname, nullvalue, period, delimiter and query.
class DbFilterAction : public FilterAction {
 public:
  explicit DbFilterAction(TableListAction* list);
  DbFilterAction(const ListAction* list, axo_db::Cache& cache);

  void FormTune(Session& ses) const override;
  std::string OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field, const std::string& name,
                         const std::string& value) const override;
  /// The condition for one value of a field, or an empty text.
  virtual std::string OnSetSingleValue(Session& ses, const axo_xml::XmlNode& field, const std::string& name,
                                       const std::string& value) const;

  /// Adds the conditions that the caller has set for this list.
  std::string AddFilter(const Session& ses, const std::string& sql) const;

 private:
  axo_db::Cache* cache_;
};

/// The conditions of a filter's data, one a line. A line end in a quoted text belongs to the text. Throws
/// axo_err::Value for a text without its end: it would swallow what follows in a query.
StringVector SplitConditions(const std::string& data);
/// Adds them to a query.
std::string AddConditions(std::string sql, const std::string& data);

}  // namespace tvo_api
