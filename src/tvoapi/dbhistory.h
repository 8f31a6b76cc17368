#pragma once
#include <libaxo/db/connection.h>
#include <tvoapi/action_kinds.h>

#include <functional>
#include <map>
#include <memory>
#include <string>

namespace tvo_api {

/// The page "history" of a list: what was changed of one record, when and by whom, one sentence for each changed field.
///
/// The sentences are messages of the list, or of the page "history": "desc_FIELD", and "desc_set_FIELD" for a field
/// that had no value before.
class BaseHistory : public ListAction {
 public:
  using Row = std::shared_ptr<axo_db::Query>;
  using Reader = std::function<std::string(Session& ses, const std::string& field, const Row& row)>;
  using Converter = std::function<std::string(Session& ses, const std::string& value)>;

  explicit BaseHistory(const Action* parent);

  /// Makes the whole sentence of a field; or shows its values in another way.
  void AddReader(const std::string& field, Reader reader) { readers_[field] = std::move(reader); }
  void AddConverter(const std::string& field, Converter converter) { converters_[field] = std::move(converter); }
  static std::string DefConverter(Session& ses, const std::string& value);

  void List(Session& ses) const override;

  /// The rows of the history table for the record that the request names, which the caller must be allowed to see.
  virtual Row GetHistory(Session& ses) const = 0;
  /// Whether the caller may know of this field.
  virtual bool FieldAccessible(Session& ses, const std::string& field) const;
  /// The sentence from the messages; empty when there is none, and the change isn't shown.
  virtual std::string DefReader(Session& ses, const std::string& field, const Row& row) const;
  virtual std::string GetHumanDesc(Session& ses, const std::string& field, const Row& row) const;
  /// What people call a function.
  virtual std::string GetHumanAction(const std::string& lang, const std::string& func) const;

 private:
  void Describe(Session& ses) const;

  std::map<std::string, Reader> readers_;
  std::map<std::string, Converter> converters_;
};

/// The history of the records of a table's list.
template <class TableList>
class HistoryAction : public BaseHistory {
 public:
  explicit HistoryAction(const TableList* list) : BaseHistory(list), list_(list) {}

  Row GetHistory(Session& ses) const override {
    const auto record = list_->GetCursor();
    const std::string elid = ses.Param("elid");
    if (!list_->FindAndCheck(ses, record, elid)) throw axo_err::Missed(record->name(), elid);
    return list_->cache().Query(
        "SELECT * FROM history_" + record->name() + " WHERE reference=? ORDER BY changedate DESC", record->Get(0));
  }
  bool FieldAccessible(Session& ses, const std::string& name) const override {
    const auto field = list_->GetCursor()->FieldByName(name);
    return field && field->info().access_read & 1u << (ses.auth.level() & 31);
  }

 private:
  const TableList* list_;
};

}  // namespace tvo_api
