#pragma once
#include <libaxo/db/cache.h>

#include <string>

/// The queues of transfers, in a database of their own: etc/panvera_datapass.db. It follows the thread's transaction as
/// the panel's does, but a kill can fall between the two commits.
namespace datapass {

/// An assertion before the module "datapass" is made.
axo_db::JobCache* GetPassCache();
/// A condition with values in place of its "?" marks, to be put together with more SQL.
template <class... Args>
std::string Sql(const std::string& condition, const Args&... args) {
  return GetPassCache()->Sql(condition, args...);
}

// For an executor's repair after a kill; the keys are those of DatapassParams.

/// Whether the request of the action's step "new" has succeeded, and the queue's commit.
bool HasBegun(const std::string& action);
bool IsCommitted(const std::string& queue);

/// The keys of what is being handed over from that user.
StringSet LeavingFrom(const std::string& user);

class DataPassQueueTable : public axo_db::IdTable {
 public:
  DataPassQueueTable();
  /// While it is, its objects and both users can't be changed.
  bool IsActive() const { return Status == "processing" || Status == "rollback"; }

  axo_db::StringField OldOwner;
  axo_db::StringField NewOwner;
  axo_db::DateTimeField BeginTime;
  axo_db::StringField Hint;
  axo_db::StringField Status;  // at its end "done", "failed" or "cancelled"
  axo_db::BoolField IsCancelled;
};

/// The objects of a queue, and as its last row the commit of them all.
class DataPassActionsTable : public axo_db::IdTable {
 public:
  DataPassActionsTable();

  axo_db::ReferenceField Queue;
  axo_db::IntField QueueOrder;
  axo_db::StringField ObjType;
  axo_db::StringField ObjElid;
  axo_db::StringField ObjRepr;
  axo_db::StringField Status;
  axo_db::StringField Descr;
  axo_db::IntField TryMaxcount;
  axo_db::IntField CommitOrder;
};

class DataPassTrysTable : public axo_db::IdTable {
 public:
  DataPassTrysTable();

  axo_db::ReferenceField Action;
  axo_db::IntField TryNum;
  axo_db::DateTimeField BeginTime;
  axo_db::DateTimeField EndTime;
  axo_db::StringField DescrMsg;
  axo_db::TextField DescrMsgParams;
  axo_db::StringField Status;
  axo_db::StringField ErrorMsg;
  axo_db::TextField ErrorMsgParams;
};

}  // namespace datapass
