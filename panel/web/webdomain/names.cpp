/*
 * Decides whether a site may have the names asked for, and answers two requests about sites and
 * their aliases. FormValidate finds the site and its owner, has the request completed, and passes
 * both to CheckNames, which throws at the first name that is taken or not the owner's to use. The
 * questions about taken names go through AnyAlias, which joins the aliases to their sites so that
 * a condition can also look at the site's user.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/events.h>
#include <web/webdomain/request.h>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

bool AnyAlias(const std::string& condition) {
  const std::string aliases = "SELECT 1 FROM webdomain_alias a INNER JOIN webdomain w ON w.id=a.webdomain WHERE ";
  return !tvo_db::GetCache()->Query(aliases + condition + " LIMIT 1")->Eof();
}

// Apache takes the first host that matches: one user's "*.a.example" would answer for another's "b.a.example".
bool MeetsStrangersWildcard(const Session& ses, const std::string& name, const UserCursor& owner) {
  std::string strangers = Sql(" AND w.users<>?", owner->Id);
  // Sites listed in "handed_sites" don't count as a stranger's, even if their rows name another
  // user.
  if (const auto handed = str::Split<StringVector>(ses.IParam("handed_sites"), " "); !handed.empty())
    strangers += Sql(" AND w.name NOT IN (?)", handed);
  // The asterisk is cut off and the rest sought as an ending: "*.a.example" becomes "%.a.example",
  // which finds a stranger's "b.a.example".
  if (name.starts_with("*.") && AnyAlias(Sql("a.name LIKE ?", "%" + name.substr(1)) + strangers)) return true;
  StringVector wildcards;
  // The other direction: the name "b.a.example" is held against the wildcards "*.a.example" and
  // "*.example", one for each dot.
  for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    wildcards.push_back("*" + name.substr(dot));
  return AnyAlias(Sql("a.name IN (?)", wildcards) + strangers);
}

}  // namespace

void ActionWebDomain::CheckNames(const Session& ses, const std::string& id, const UserCursor& owner) {
  // An existing site's own aliases don't count as taken, or it couldn't be saved again with them.
  // A new site has no id and is compared with all.
  const std::string others = id.empty() ? "" : " AND a.webdomain<>" + id;
  for (std::string names = str::Append(ses.Param("name"), ses.Param("aliases"), " "); !names.empty();) {
    const std::string name = str::GetWord(names);
    if (AnyAlias(Sql("a.name=?" + others, name)) || MeetsStrangersWildcard(ses, name, owner))
      throw axo_err::Exists("aliases", name);
    // A site that has it already was given it.
    const bool given = !id.empty() && AnyAlias(Sql("a.name=? AND a.webdomain=?", name, id));
    // Names that the site has already skip the checks of rights below, but not the two above for
    // clashes with others.
    if (given) continue;
    if (!tvo_api::MayGiveServersName(ses) && tvo_api::IsPanelsName(name))
      throw axo_err::Error("web", test::Const<test::Ip>(name) ? "address_name" : "servers_name", name);
    if (!tvo_api::MayGiveNames(ses) && tvo_api::IsPublicSuffix(name))
      throw axo_err::Value("name", str::puny::Decode(name), "public_suffix", "");
    if (const std::string domain = tvo_api::StrangersDomain(ses, name, owner); !domain.empty())
      throw axo_err::Access("domain", str::puny::Decode(domain));
  }
}

void ActionWebDomain::FormValidate(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  const Record site = GetCursor();
  const UserCursor owner = FindSiteAndOwner(ses, site);
  CompleteRequest(ses, site, owner);
  const std::string name = ses.Param("name");
  // Eof tells a new site. The lookup uses a cursor of its own, so that site stays without a row
  // and CheckNames gets an empty id.
  if (site->Eof() && GetCursor()->Name.Lookup(name)) throw axo_err::Exists("name", name);
  CheckNames(ses, site->Eof() ? "" : site->Id.AsString(), owner);
}

void ActionWebDomain::Aliases::Execute(Session& ses) const {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT w.name, wa.name, u.name FROM webdomain w JOIN webdomain_alias wa ON w.id=wa.webdomain "
      "JOIN users u ON u.id=w.users ORDER BY w.name");
  tvo_api::HiddenUsers hidden(ses);
  // A new element begins when the site's name changes, which relies on the query's order by that
  // name. Three rows "a.example", "a.example", "b.example" give two elements, the first with two
  // aliases.
  for (std::string site; !row->Eof(); row->Next()) {
    if (hidden.Has(row->AsString(2))) continue;
    if (site != row->AsString(0)) {
      site = row->AsString(0);
      ses.NewElem();
      ses.AddChildNode("name", site);
    }
    ses.AddChildNode("alias", row->AsString(1));
  }
}

// Writes no nodes itself: it checks that site and user exist and leaves their values in the
// session's parameters.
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
