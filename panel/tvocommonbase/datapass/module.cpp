#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>

namespace datapass {

axo_log::Module logger("datapass", "panvera");

namespace {

using tvo_api::Session;

class EventUserAction : public tvo_api::Event {
 public:
  EventUserAction(const std::string& func, SesCheckFlag flag)
      : Event(func, func + ".datapass", After, ""), flag_(flag) {}

  void BeforeExecute(Session& ses) const override {
    if ((flag_ == SesCheckFlag::Submitted && !ses.IsSubmitted()) || ses.Param("elid").empty()) return;
    const std::string name = ses.Param("elid");
    const auto hints = Hints(
        Sql("SELECT DISTINCT hint FROM datapass_queue WHERE " + IsActiveSql() + " AND (old_owner=? OR new_owner=?)",
            name, name));
    if (hints) throw axo_err::Error("datapass", "user_in_pass", *hints);
  }

 private:
  SesCheckFlag flag_;
};

class EventUserList : public tvo_api::Event {
 public:
  EventUserList() : Event("user", "user.datapass", After, "") {}

  void AfterExecute(Session& ses) const override {
    StringSet users;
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
  new EventUserList;
  MakeSteps();
  MakePages();
  MakeWorkers();
}

}  // namespace
}  // namespace datapass
