/*
 * Before a domain, site or mail domain is restored, adds to the reply as "given" those of its
 * names and aliases that lie in others' domains.
 */
#include <core/backup/given_names.h>
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvocommonbase/name_owner.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace backup2 {
namespace {

/// Tells the older backups, which know nothing of domains.
struct EventGivenNames : tvo_api::Event {
  explicit EventGivenNames(const std::string& type) : Event("restore." + type, type + ".given", Before, "") {}

  void BeforeExecute(tvo_api::Session& ses) const override {
    const std::string owner = OldPart::Owner(ses);
    // Without the owner in the database there is nobody to compare with, so no "given" is added.
    if (!tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(owner)) return;
    const StringSet given = GivenNames(ses.Param("name") + " " + ses.Param("aliases"), owner);
    if (!given.empty()) ses.NewNode("given", str::Join(given, "\n"));
  }
};

TVO_MODULE(given_names, "sysuser") {
  for (const char* type : {"domain", "webdomain", "emaildomain"}) new EventGivenNames(type);
}

}  // namespace

StringSet GivenNames(std::string names, const std::string& user) {
  StringSet given;
  const auto owner = tvo_db::UserByName(user);
  std::ranges::replace_if(
      names, [](unsigned char c) { return c <= ' ' || c == ','; }, ' ');
  for (const std::string& name : str::Split<StringSet>(names, " ")) {
    // As the forms store it, however it is written.
    const std::string star = name.starts_with("*.") ? "*." : "";
    std::string normal = name.substr(star.size());
    if (!test::Domain(normal)) normal = str::puny::Encode(normal);
    // "*.bücher.de" is looked up as "*.xn--bcher-kva.de", but returned as it was written, so that
    // it still matches the request.
    if (!name.empty() && !tvo_api::StrangersDomain(star + normal, owner).empty()) given.insert(name);
  }
  return given;
}

}  // namespace backup2
