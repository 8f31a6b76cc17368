#include <core/backup/given_names.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvocommonbase/name_owner.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace backup2 {
namespace {

/// Tells the older backups, which know nothing of domains.
struct EventGivenNames : tvo_api::Event {
  explicit EventGivenNames(const std::string& type) : Event("restore." + type, type + ".given", Before, "") {}

  void BeforeExecute(tvo_api::Session& ses) const override {
    const std::string owner = ses.Param(ses.Has("owner") ? "owner" : "user");
    if (!tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(owner)) return;
    const StringSet given = GivenNames(ses.Param("name") + " " + ses.Param("aliases"), owner);
    if (!given.empty()) ses.NewNode("given", str::Join(given, "\n"));
  }
};

TVO_MODULE(given_names, "sysuser") {
  for (const char* type : {"domain", "webdomain", "emaildomain"}) new EventGivenNames(type);
}

}  // namespace

StringSet GivenNames(const std::string& names, const std::string& user) {
  StringSet given;
  const auto owner = tvo_db::UserByName(user);
  for (const std::string& name : str::Split<StringSet>(str::Replace(names, ",", " "), " "))
    if (!name.empty() && !tvo_api::StrangersDomain(str::puny::Encode(name), owner).empty()) given.insert(name);
  return given;
}

}  // namespace backup2
