#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/events.h>
#include <web/webdomain/request.h>

#include <algorithm>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

bool AnyAlias(const std::string& condition) {
  const std::string aliases = "SELECT 1 FROM webdomain_alias a INNER JOIN webdomain w ON w.id=a.webdomain WHERE ";
  return !tvo_db::GetCache()->Query(aliases + condition + " LIMIT 1")->Eof();
}

/// "b.example" and "example" above "a.b.example".
StringVector NamesAbove(const std::string& name) {
  StringVector names;
  for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    names.push_back(name.substr(dot + 1));
  return names;
}

// Apache takes the first host that matches: one user's "*.a.example" would answer for another's "b.a.example".
bool MeetsStrangersWildcard(const std::string& name, const UserCursor& owner) {
  const std::string strangers = " AND w.users<>" + owner->Id;
  if (name.starts_with("*.") && AnyAlias(Sql("a.name LIKE ?", "%" + name.substr(1)) + strangers)) return true;
  StringVector wildcards;
  for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    wildcards.push_back("*" + name.substr(dot));
  return AnyAlias(Sql("a.name IN (?)", wildcards) + strangers);
}

/// Whoever has a zone counts on what this server answers under its name.
bool HasStrangersZone(const std::string& name, const UserCursor& owner) {
  return tvo_api::HasAction("domain") &&
         !tvo_db::GetCache()->Query(Sql("SELECT 1 FROM domain WHERE name=? AND users<>?", name, owner->Id))->Eof();
}

/// The same for mail, and below its domain too: with its DNS and its site elsewhere, "mail" and "imap" still lead here.
bool LiesInStrangersMailDomain(const std::string& name, const UserCursor& owner) {
  if (!tvo_api::HasAction("emaildomain")) return false;
  StringVector names = NamesAbove(name);
  names.push_back(name);
  const auto nearest = tvo_db::GetCache()->Query(
      Sql("SELECT users FROM emaildomain WHERE name IN (?) ORDER BY LENGTH(name) DESC LIMIT 1", names));
  return !nearest->Eof() && nearest->AsString(0) != owner->Id.AsString();
}

/// Whether the nearest zone in which the name lies is somebody else's. Its records may lead here, as "mail" and "ftp"
/// do. A user with domains hears of it from those, one without isn't asked about them.
bool LiesInStrangersZone(const std::string& name, const UserCursor& owner) {
  if (!tvo_api::HasAction("domain") || axo_cf::FindOption("InsecureDomain")) return false;
  StringVector names = NamesAbove(name);
  names.push_back(name);
  const auto zone = tvo_db::GetCache()->Query(
      Sql("SELECT users, dtype FROM domain WHERE name IN (?) ORDER BY LENGTH(name) DESC LIMIT 1", names));
  if (zone->Eof()) return false;
  if (!zone->IsNull(0)) return zone->AsString(0) != owner->Id.AsString();
  // The administrators have those of customers who may have none, and copies of other servers' zones.
  return zone->AsString(1) == "master" && tvo_limit::GetLimit(owner, "domains") != "0";
}

/// A site below another one gets the cookies that are meant for that one's whole domain.
bool IsBelowStrangersSite(const std::string& name, const UserCursor& owner) {
  return AnyAlias(Sql("a.name IN (?)", NamesAbove(name)) + " AND w.users<>" + owner->Id);
}

}  // namespace

void ActionWebDomain::CheckNames(const Session& ses, const std::string& id, const UserCursor& owner) {
  const std::string others = id.empty() ? "" : " AND a.webdomain<>" + id;
  for (std::string names = str::Append(ses.Param("name"), ses.Param("aliases"), " "); !names.empty();) {
    const std::string name = str::GetWord(names);
    if (AnyAlias(Sql("a.name=?" + others, name)) || MeetsStrangersWildcard(name, owner))
      throw axo_err::Exists("aliases", name);
    // A site that has it already was given it.
    const bool given = !id.empty() && AnyAlias(Sql("a.name=? AND a.webdomain=?", name, id));
    if (given || tvo_api::MayGiveNames(ses)) continue;
    if (tvo_api::IsServersName(name))
      throw axo_err::Error("web", test::Const<test::Ip>(name) ? "address_name" : "servers_name", name);
    if (tvo_api::IsPublicSuffix(name)) throw axo_err::Value("name", str::puny::Decode(name), "public_suffix", "");
    if (HasStrangersZone(name, owner) || LiesInStrangersZone(name, owner) || LiesInStrangersMailDomain(name, owner) ||
        IsBelowStrangersSite(name, owner))
      throw axo_err::Access("domain", str::puny::Decode(name));
  }
}

void ActionWebDomain::FormValidate(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  // The site would not be saved, but the plug-ins would take it for saved.
  if (ses.IsSetValues()) throw axo_err::Value("sv_field", ses.Param("sv_field"));
  const Record site = GetCursor();
  const UserCursor owner = FindSiteAndOwner(ses, site);
  CompleteRequest(ses, site, owner);
  const std::string name = ses.Param("name");
  if (site->Eof() && GetCursor()->Name.Lookup(name)) throw axo_err::Exists("name", name);
  CheckNames(ses, site->Eof() ? "" : site->Id.AsString(), owner);
}

void ActionWebDomain::Aliases::Execute(Session& ses) const {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT w.name, wa.name FROM webdomain w INNER JOIN webdomain_alias wa ON w.id=wa.webdomain ORDER BY w.name");
  for (std::string site; !row->Eof(); row->Next()) {
    if (site != row->AsString(0)) {
      site = row->AsString(0);
      ses.NewElem();
      ses.AddChildNode("name", site);
    }
    ses.AddChildNode("alias", row->AsString(1));
  }
}

void ActionWebDomain::ActionGetConfigValues::Execute(Session& ses) const {
  for (const char* param : {"elid", "owner"})
    if (ses.Param(param).empty()) throw axo_err::Value(param, "");
  const auto owner = tvo_db::UserByName(ses.Param("owner"));
  const std::string elid = ses.Param("elid");
  const SiteCursor site = list_->GetCursor();
  if (!list_->FindAndCheck(ses, site, elid))
    throw axo_err::Missed("webdomain", str::puny::TryDecode(elid).value_or(elid));
  ses.SetParam("owner", owner->Name);
  ses.SetIParam("owner", owner->Id);
  ses.SetParam("active", site->Active);  // the real file of a suspended site is the parked one
}

}  // namespace tvopriv_action_webdomain
