#pragma once
#include <libaxo/db/cache.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/dbdata.h>

#include <memory>
#include <string>
#include <typeinfo>

namespace tvo_api {

class DbFilterAction;

/// A list of the rows of a database table.
class TableListAction : public StdListAction {
 public:
  /// A list of what belongs to an element of another list names the column that tells which one.
  TableListAction(const std::string& name, axo_access::AccessMask access, axo_db::Cache& cache,
                  const Action* parent = nullptr, const std::string& parent_field = {});

  /// The query for the rows that the caller may see. The table's own class doesn't know whose they are: say it here.
  virtual std::string TableList(Session& ses, const std::string& table) const = 0;

  /// The query with one row more than the reply takes at most: it then says that there are more.
  std::string AddLimit(Session& ses, const std::string& sql) const;
  /// The query with the caller's filter.
  std::string AddFilter(const Session& ses, const std::string& sql) const;
  axo_db::Connection* db_conn() const { return cache_->GetConnection(); }

  axo_db::Cache& cache() const { return *cache_; }
  void BindFilter(const DbFilterAction* filter);

 protected:
  const std::string& parent_field() const { return parent_field_; }

 private:
  axo_db::Cache* cache_;
  const std::string parent_field_;
  const DbFilterAction* filter_ = nullptr;
};

/// The whole life of a table's records in the panel: list, form, new ones, deletion. Modules override the hooks.
///
///   class ActionSite : public tvo_api::TableIdListAction<Site> { ... };
template <class T>
class TableIdListAction : public TableListAction {
 public:
  using TableListAction::TableListAction;
  using Record = std::shared_ptr<T>;

  /// The last step of both forms.
  virtual void TableFormTune(Session&, const Record&) const {}
  /// After the record's values went into its form.
  virtual void TableGet(Session&, const Record&) const {}
  /// The form of a new record.
  virtual void TableDefaults(Session&) const {}
  /// Before a sent record is stored.
  virtual void TableSet(Session&, const Record&) const {}
  virtual void TableBeforeDelete(Session&, const Record&) const {}
  virtual void TableAfterDelete(Session&, const Record&) const {}

  /// False when there is none; throws an error of type "access" when it isn't the caller's.
  virtual bool FindAndCheck(Session& ses, const Record& record, const std::string& elid) const {
    if (!Find(ses, record, elid)) return false;
    const std::string owner = ses.auth.ext("id");
    if (!record->CheckAccess(ses.auth.level(), owner.empty() ? ses.auth.name() : owner)) throw axo_err::Error("access");
    return true;
  }

  /// The same for a record that is about to be changed.
  virtual bool FindToChange(Session& ses, const Record& record, const std::string& elid) const {
    return FindAndCheck(ses, record, elid);
  }

  /// By key, or by name where the key is a number and the text is none.
  virtual bool Find(Session& ses, const Record& record, const std::string& elid) const {
    const auto key = record->FieldByName("id");
    const auto name = record->FieldByName("name");
    const bool number = key && key->info().type == axo_db::FieldType::Int;
    const bool by_name = number && name && elid.find_first_not_of("0123456789") != std::string::npos;
    if (!(by_name ? record->DbFind("name=?", elid) : record->Find(elid))) return false;
    if (key) ses.SetParam("elid", key->AsString());
    return true;
  }

  virtual std::string KeyValue(const Record& record) const { return record->FieldByName("id")->AsString(); }
  virtual Record GetCursor() const { return cache().template Get<T>(); }
  std::string KeyOf(axo_db::CustomTable& record) const override {
    const auto own = dynamic_cast<T*>(&record);
    return own ? KeyValue(Record(Record(), own)) : std::string();
  }

  std::string TableList(Session& ses, const std::string& table) const override {
    const std::string all = "SELECT * FROM " + table;
    if (parent_field().empty()) return all;
    return cache().Sql(all + " WHERE " + parent_field() + " = ?", ses.Param("elid"));
  }

  void List(Session& ses) const override {
    if (!parent_field().empty()) ses.NewNode("plid", ses.Param("elid"));
    const Record record = GetCursor();
    const std::string sql = AddLimit(ses, AddFilter(ses, TableList(ses, record->name())));
    DbList(ses, cache().Query(sql), record);
  }

  void Get(Session& ses, const std::string& elid) const override {
    if (!parent_field().empty()) ses.NewNode("plid", ses.Param("plid"));
    const Record record = GetCursor();
    if (elid.empty()) {
      TableDefaults(ses);
    } else {
      if (!FindAndCheck(ses, record, elid)) throw axo_err::Value("elid", elid);
      DbGetProps(ses, record);
      TableGet(ses, record);
    }
    DbTuneForm(ses, record);
    TableFormTune(ses, record);
  }

  void Set(Session& ses, const std::string& elid) const override {
    const Record record = GetCursor();
    if (!FindToChange(ses, record, elid)) throw axo_err::Value("elid", elid);
    record->Edit();  // it tells its old values, also when no column is sent
    DbSetProps(ses, record);
    TableSet(ses, record);
    record->Post();
    ses.NewNode("elid", KeyValue(record));
  }

  void New(Session& ses) const override {
    const Record record = GetCursor();
    record->New();
    DbSetProps(ses, record);
    if (!parent_field().empty()) record->FieldByName(parent_field())->Set(ses.Param("plid"));
    TableSet(ses, record);
    record->Post();
    ses.NewNode("id", KeyValue(record));
  }

  void Del(Session& ses, const std::string& elid) const override {
    const Record record = GetCursor();
    if (!FindToChange(ses, record, elid)) return;
    TableBeforeDelete(ses, record);
    record->Delete();
    TableAfterDelete(ses, record);
  }
};

/// The same for records that can be switched off and on. While one is saved, switched or deleted, nobody else changes
/// it: what a daemon gets is the record as the others have left it.
template <class T>
class ExtTableIdListAction : public TableIdListAction<T> {
 public:
  using Record = std::shared_ptr<T>;

  ExtTableIdListAction(const std::string& name, axo_access::AccessMask access, axo_db::Cache& cache)
      : TableIdListAction<T>(name, access, cache),
        suspend_("suspend", access, this, &ExtTableIdListAction::TableSuspend),
        resume_("resume", access, this, &ExtTableIdListAction::TableResume) {}

  bool FindToChange(Session& ses, const Record& record, const std::string& elid) const override {
    return this->FindAndCheck(ses, record, elid) && record->DbFindForUpdate(record->KeysCondition()) &&
           this->FindAndCheck(ses, record, elid);
  }

  virtual void TableSuspend(Session&, const Record& record) const { SetActive(record, "off"); }
  virtual void TableResume(Session&, const Record& record) const { SetActive(record, "on"); }
  virtual std::string ActiveFieldName() const { return "active"; }

  void set_one_per_proc(GroupModeType mode) {
    StdListAction::set_one_per_proc(mode);
    suspend_.set_one_per_proc(mode);
    resume_.set_one_per_proc(mode);
  }

 private:
  class Switch : public GroupAction {
   public:
    using Operation = void (ExtTableIdListAction::*)(Session&, const Record&) const;

    Switch(const char* name, axo_access::AccessMask access, const ExtTableIdListAction* list, Operation operation)
        : GroupAction(name, access, list), list_(list), operation_(operation) {}
    bool CheckAccess(const Authen& who) const override { return list_->CheckAccess(who); }

    void ProcessOne(Session& ses, const std::string& elid) const override {
      const Record record = list_->GetCursor();
      if (!list_->FindToChange(ses, record, elid)) throw axo_err::Missed("elid", elid);
      (list_->*operation_)(ses, record);
      record->Post();
    }

   private:
    const ExtTableIdListAction* list_;
    const Operation operation_;
  };

  void SetActive(const Record& record, const char* value) const {
    if (const auto field = record->FieldByName(ActiveFieldName())) field->Set(value);
  }

  Switch suspend_;
  Switch resume_;
};

/// The same two for tables whose records the panel knows by their names.
template <class Base>
class NameKeyed : public Base {
 public:
  using Base::Base;
  using typename Base::Record;

  bool Find(Session&, const Record& record, const std::string& elid) const override {
    return record->FieldByName("name")->Lookup(elid);
  }
  std::string KeyValue(const Record& record) const override { return record->FieldByName("name")->AsString(); }
};
template <class T>
using TableNameListAction = NameKeyed<TableIdListAction<T>>;
template <class T>
using ExtTableNameListAction = NameKeyed<ExtTableIdListAction<T>>;

}  // namespace tvo_api
