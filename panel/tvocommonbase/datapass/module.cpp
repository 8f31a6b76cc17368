/*
 * Starts the transfer module and ties it to the panel's user actions. Two kinds of event throw
 * from BeforeExecute to refuse an action: one while a transfer from or to that user is active, the
 * other when a deletion would take databases away from sites that he has handed over. A third
 * waits until the user list is built and marks its rows. What they have in common is the table
 * datapass_queue, where a row's status tells active transfers from finished ones.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvodb/tvodb.h>

namespace datapass {

axo_log::Module logger("datapass", "panvera");

namespace {

using tvo_api::Session;

class EventUserAction : public tvo_api::Event {
 public:
  EventUserAction(const std::string& func, SesCheckFlag flag)
      : Event(func, func + ".datapass", After, ""), flag_(flag) {}

  void BeforeExecute(Session& ses) const override {
    // With Submitted, merely opening the form passes and only sending it is checked; with Always
    // every call is. An empty elid names no user to look for.
    if ((flag_ == SesCheckFlag::Submitted && !ses.IsSubmitted()) || ses.Param("elid").empty()) return;
    const std::string name = ses.Param("elid");
    // The user may be on either side of a transfer, so his name is bound twice. DISTINCT gives a
    // hint once when several transfers share it.
    const auto hints = Hints(
        Sql("SELECT DISTINCT hint FROM datapass_queue WHERE " + IsActiveSql() + " AND (old_owner=? OR new_owner=?)",
            name, name));
    if (hints) throw axo_err::Error("datapass", "user_in_pass", *hints);
  }

 private:
  SesCheckFlag flag_;
};

/// A site that he has handed over may still use a database that he has kept. A program knows what it deletes.
class EventLeftDatabases : public tvo_api::Event {
 public:
  // Before others have begun to delete what he has.
  EventLeftDatabases() : Event("user.delete.one", "user.datapass.databases", Before, "#1000") {}

  void BeforeExecute(Session& ses) const override {
    const std::string name = ses.Param("elid");
    if (!ses.conn.format().IsHtml() || !tvo_api::HasAction("db")) return;
    StringSet sites, databases;
    // Of the sites in finished transfers only those count that the receiver still has: one that
    // was deleted, or has another owner by now, gives no row in the inner query and is passed
    // over.
    for (auto row = GetPassCache()->Query(
             "SELECT a.obj_elid, q.new_owner FROM datapass_queue q JOIN datapass_actions a ON a.datapass_queue=q.id"
             " WHERE q.status='done' AND a.obj_type='webdomain' AND q.old_owner=?",
             name);
         !row->Eof(); row->Next())
      if (!tvo_db::GetCache()
               ->Query("SELECT 1 FROM webdomain JOIN users ON users.id=webdomain.users WHERE webdomain.name=? AND"
                       " users.name=?",
                       row->AsString(0), row->AsString(1))
               ->Eof())
        sites.insert(str::puny::Decode(row->AsString(0)));
    if (sites.empty()) return;
    for (auto row = tvo_db::GetCache()->Query(
             "SELECT db_assign.name FROM db_assign JOIN users ON users.id=db_assign.users WHERE users.name=?", name);
         !row->Eof(); row->Next())
      databases.insert(row->AsString(0));
    if (databases.empty()) return;
    throw axo_err::Error("datapass", "left_databases", str::Join(databases, ", "))
        .add_param("sites", str::Join(sites, ", "))
        .add_param("owner", name);
  }
};

class EventUserList : public tvo_api::Event {
 public:
  EventUserList() : Event("user", "user.datapass", After, "") {}

  void AfterExecute(Session& ses) const override {
    StringSet users;
    // This is the condition that EventUserAction uses too, so the mark and the refusal go by the
    // same transfers.
    for (auto row = GetPassCache()->Query("SELECT old_owner, new_owner FROM datapass_queue WHERE " + IsActiveSql());
         !row->Eof(); row->Next())
      users.insert({row->AsString("old_owner"), row->AsString("new_owner")});
    if (users.empty()) return;
    for (const auto& name : ses.xml.GetNodes("/doc/elem/name"))
      if (users.contains(name.Str())) name.Parent().AppendChild("datapass", "on");
  }
};

TVO_MODULE(datapass, "tvodb periodic") {
  OpenDatabase();
  axo_cf::AddParam("DatapassPeriod", "1");
  new EventUserAction("user.edit", SesCheckFlag::Submitted);
  new EventUserAction("user.delete.one", SesCheckFlag::Always);
  new EventLeftDatabases;
  new EventUserList;
  MakeSteps();
  MakePages();
  MakeWorkers();
}

}  // namespace
}  // namespace datapass
