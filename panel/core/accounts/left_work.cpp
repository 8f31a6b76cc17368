#include <core/accounts/left_work.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <storage/coming_back.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/act_as.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <ctime>

namespace tvopriv_sysuser_unix {
namespace {

const std::string Prefix = "left_work ";  // of the names under which it is remembered, with the user's number

bool IsOver(uid_t uid) {
  const std::string name = axo_user::NameByUid(uid);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  return name.empty() || (user->Name.Lookup(name) && !user->Active);
}

/// Whether the panel itself brings his files: he is suspended meanwhile, and they are unpacked as him.
bool IsComing(uid_t uid) {
  const std::string name = axo_user::NameByUid(uid);
  return !name.empty() && backup2::IsComingBack(name);
}

class ActionEndWork : public tvo_api::Action {
 public:
  ActionEndWork() : Action("user.endwork", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    constexpr std::time_t patience = 180;  // PHP-FPM puts reloads off for up to a minute, and waits for its scripts
    StringMap noted;
    const auto row = tvo_db::GetCache()->Query("SELECT name, value FROM props WHERE name LIKE '" + Prefix + "%'");
    for (; !row->Eof(); row->Next()) noted[row->AsString(0)] = row->AsString(1);
    for (const auto& [name, since] : noted) {
      if (std::time(nullptr) - str::Int(since) < patience) continue;
      const auto uid = static_cast<uid_t>(str::Int(name.substr(Prefix.size())));
      if (IsComing(uid)) continue;
      tvo_db::SetProp(name, "");
      if (IsOver(uid)) tvo_user::EndProcesses(uid);
    }
  }
};

}  // namespace

void EndWorkLater(int uid) {
  if (uid > 0) tvo_db::SetProp(Prefix + str::Str(uid), str::Str(std::time(nullptr)));
}

void MakeLeftWork() {
  axo_cf::AddParam("EndWorkPeriod", "1");
  periodic::RegisterAction("user.endwork", "", "EndWorkPeriod");
  new ActionEndWork;
}

}  // namespace tvopriv_sysuser_unix
