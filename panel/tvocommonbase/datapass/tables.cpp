/*
 * Defines the three tables of transfers and opens the database that holds them. OpenDatabase must
 * run before the first GetPassCache, through which the queries here and the other code of
 * transfers reach the rows. Actions hang on their queue and tries on their action by cascading
 * references, so deleting a queue takes both along.
 */
#include <tvoapi/module.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/tables.h>
#include <tvodb/tvodb.h>

namespace datapass {
namespace {

// Doesn't own the store: OpenDatabase hands the shared pointer to _RegisterComponent and keeps
// only this plain one.
axo_db::JobCache* datapass_store = nullptr;

}  // namespace

DataPassQueueTable::DataPassQueueTable()
    : IdTable("datapass_queue"),
      OldOwner(this, "old_owner", 255),
      NewOwner(this, "new_owner", 255),
      BeginTime(this, "begin_time"),
      Hint(this, "hint", 255),
      Status(this, "status", 32),
      IsCancelled(this, "is_cancelled") {
  AddIndex(axo_db::IndexType::Plain, Status);  // many pages ask for the active ones, and ended ones pile up
}

DataPassActionsTable::DataPassActionsTable()
    : IdTable("datapass_actions"),
      Queue(this, "datapass_queue", axo_db::ReferenceType::Cascade),
      QueueOrder(this, "queue_order"),
      ObjType(this, "obj_type", 255),
      ObjElid(this, "obj_elid", 255),
      ObjRepr(this, "obj_repr", 255),
      Status(this, "status", 255),
      Descr(this, "descr", 255),
      TryMaxcount(this, "try_maxcount"),
      CommitOrder(this, "commit_order") {
  CommitOrder.info().default_value = "0";
  CommitOrder.info().has_default = true;
  // No two actions of a queue can share a place, so the order in which ActionsOf returns them is
  // definite.
  AddIndex(axo_db::IndexType::Unique, Queue, QueueOrder);
  // An object can be in a queue once: adding the same type and key twice makes the second row
  // fail.
  AddIndex(axo_db::IndexType::Unique, Queue, ObjType, ObjElid);
}

DataPassTrysTable::DataPassTrysTable()
    : IdTable("datapass_trys"),
      Action(this, "datapass_actions", axo_db::ReferenceType::Cascade),
      TryNum(this, "try_num"),
      BeginTime(this, "begin_time"),
      EndTime(this, "end_time"),
      DescrMsg(this, "descr_msg", 255),
      DescrMsgParams(this, "descr_msg_params"),
      Status(this, "status", 255),
      ErrorMsg(this, "error_msg", 255),
      ErrorMsgParams(this, "error_msg_params") {
  // LastTry relies on this: the highest number belongs to one row.
  AddIndex(axo_db::IndexType::Unique, Action, TryNum);
}

void OpenDatabase() {
  // Starts from the panel's own connection and changes only the database and the label.
  auto params = tvo_db::GetConnParams();
  params.db = "etc/panvera_datapass.db";
  params.label = "datapass";
  const auto store = std::make_shared<axo_db::JobCache>(params, 0);
  datapass_store = store.get();
  tvo_api::_RegisterComponent(store);
  store->Register<DataPassQueueTable>();
  store->Register<DataPassActionsTable>();
  store->Register<DataPassTrysTable>();
}

axo_db::JobCache* GetPassCache() {
  axo_err::Assert(datapass_store, "Try to get datapass storage before it was initialized");
  return datapass_store;
}

std::string IsActiveSql(const std::string& prefix) {
  // The prefix brings its own dot: "q." gives "q.status IN (...)". The two values must be those
  // that IsActive accepts, or pages and processor would disagree about a queue.
  return prefix + "status IN ('rollback', 'processing')";
}

// Gathers the keys from all active queues of that user. They come without their type, so two
// objects of different types with the same key appear as one.
StringSet LeavingFrom(const std::string& user) {
  StringSet keys;
  for (auto row = GetPassCache()->Query("SELECT a.obj_elid FROM datapass_queue q JOIN datapass_actions a ON "
                                        "a.datapass_queue=q.id WHERE q.old_owner=? AND " +
                                            IsActiveSql("q."),
                                        user);
       !row->Eof(); row->Next())
    keys.insert(row->AsString(0));
  return keys;
}

std::optional<std::string> Hints(const std::string& sql) {
  std::optional<std::string> hints;
  // The query must have a column "hint". Rows "a" and "b" give "a, b". The first row already sets
  // the value, so a caller can tell an empty hint from no row.
  for (auto row = GetPassCache()->Query(sql); !row->Eof(); row->Next())
    hints = str::Append(hints.value_or(""), row->AsString("hint"), ", ");
  return hints;
}

}  // namespace datapass
