#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvocommonbase/default_user.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvo_api {
namespace {

const std::string DefaultUser = "www-root";

class EventDefaultUser : public Event {
 public:
  EventDefaultUser(const std::string& module, const StringVector& limits)
      : Event("user.edit", module + ".defaultuser", After, ""), limits_(limits) {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.conn.isInternal() || !ses.Param("elid").empty() || ses.Param("name") != DefaultUser) return;
    for (const std::string& limit : limits_)
      if (!ses.Has(limit)) ses.SetParam(limit, "");
  }

 private:
  const StringVector limits_;
};

}  // namespace

void GrantDefaultUser(const std::string& module, const StringVector& limits) {
  new EventDefaultUser(module, limits);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(DefaultUser) || user->Level != axo_access::User) return;
  const auto prop = tvo_db::GetCache()->Get<tvo_db::UserProps>();
  for (const std::string& limit : limits) {
    if (prop->DbFind("users=? AND name=?", user->Id, limit)) continue;
    prop->New();
    prop->User.Set(user->Id.AsString());
    prop->Name = limit;
    prop->Value = "";
    prop->Post();
  }
}

}  // namespace tvo_api
