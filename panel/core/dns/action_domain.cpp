/*
 * Shows callers the zones within their reach and removes zones from the domain table and the name
 * server. The list is narrowed in SQL by access level, while single names go through OwnDomain or
 * FindAndCheck. Deletion passes from the confirmation form to Del, which takes the zone lock
 * before it reads the row, removes the row, and then removes the server's zone in a view that ends
 * with Commit. The constructor attaches the filter, confirmation, refresh and other operations to
 * the list.
 */
#include "action_domain.h"

#include <libaxo/axotest.h>
#include <tvoapi/filter.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/stored_names.h>
#include <tvodb/tvodb.h>

#include "delegation.h"
#include "reverse.h"
#include "slaves.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;

std::string VisibleZones(const Session& ses) {
  // The LEFT JOINs keep zones that have no owner or no signing row: their owner is then null and
  // their status reads 'off'. Slave zones are not in this list.
  const std::string all =
      "SELECT DISTINCT d.name, u.name AS owner, d.dtype, COALESCE(s.status, 'off') AS status, s.published FROM domain d"
      " LEFT JOIN users u ON u.id=d.users LEFT JOIN core_dnssec_domain s ON s.domain=d.name WHERE d.dtype='master'";
  if (ses.auth.level() >= axo_access::Admin) return all;
  const std::string caller = ses.auth.ext("id");
  // Every level below administrator other than Reseller gets the narrow query, with the caller's
  // own zones only. A reseller also gets those of users whose `users` column holds his id.
  if (ses.auth.level() != axo_access::Reseller) return tvo_db::Sql(all + " AND d.users=?", caller);
  return tvo_db::Sql(all + " AND (d.users=? OR u.users=?)", caller, caller);
}

/// People ask it first, and their registrars want it written in this way.
void NameTheServers(Session& ses) {
  std::string names;
  // The final dot is cut off for reading: "ns1.example.com. ns2.example.com" becomes
  // "ns1.example.com, ns2.example.com".
  for (const auto& server : str::Words(axo_cf::GetParam("NameServers")))
    str::inpl::Append(names, server.ends_with('.') ? server.substr(0, server.size() - 1) : server, ", ");
  const std::string text = tvo_api::Messages(ses.conn.lang(), "domain", false).Msg("about");
  if (!names.empty()) ses.NewNode("about", str::Replace(text, "__servers__", names));
}

}  // namespace

std::string ZoneTitle(const Session& ses, const std::string& name, const std::string& gap) {
  if (!IsArpa(name)) return Readable(name);
  return str::Append(tvo_api::Messages(ses.conn.lang(), "domain", false).Msg("revzone"), ArpaToSubnet(name), gap);
}

class DomainManagement::Filter : public tvo_api::DbFilterAction {
 public:
  explicit Filter(DomainManagement* list) : DbFilterAction(list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }

  void FormTune(Session& ses) const override {
    if (ses.auth.level() == axo_access::User) {  // he must not learn the others' names
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='user']");
      return;
    }
    tvo_api::GetUsersSelectForFilter(ses, "user", true);
    // The same marker stands in the "user" column that List writes for a zone without an owner.
    ses.AddChildNode("msg", NoOwner);
  }
};

/// Asks before zones are deleted. Other modules find its check boxes in "domain.delete".
class DomainManagement::DomainDelConfirm : public tvo_api::FormAction {
 public:
  explicit DomainDelConfirm(const Action* list) : FormAction("delete.request", axo_access::AccessUser, list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }

  void Get(Session& ses, const std::string& elid) const override {
    std::string title;
    bool forward = false;
    // GetElid moves `place` past the name it returns, which is what ends the loop when several
    // zones are selected.
    for (size_t place = 0; place < elid.size();) {
      const std::string name = OwnDomain(ses, axo_session::GetElid(elid, place))->Name;
      str::inpl::Append(title, ZoneTitle(ses, name, " "), ", ");
      forward = forward || !IsArpa(name);
    }
    // A site or mail domain cannot belong to a reverse zone, so the boxes are locked when nothing
    // else is selected. One ordinary zone among the reverse ones leaves them usable.
    if (!forward)
      for (const auto& box :
           ses.xml.GetNodes("/doc/metadata/form/field[@name='webdomain' or @name='maildomain']/input"))
        box.SetProp("readonly", "yes");
    ses.NewNode("ref_title", title);
    if (!tvo_api::HasFeature("web") || !tvo_api::HasFeature("email")) ses.NewNode("notice_inaccess", "on");
  }

  void Set(Session& ses, const std::string&) const override {
    // Nothing is deleted here: the answers go on to "domain.delete" under the caller's own
    // authorization.
    tvo_api::Submit(tvo_api::SessionConnection(ses), ses.auth, "domain.delete");
  }
};

class DomainManagement::DomainRefresh : public tvo_api::GroupAction {
 public:
  explicit DomainRefresh(const Action* list) : GroupAction("refresh", axo_access::AccessAdmin, list) {}

  void ProcessOne(Session&, const std::string& name) const override {
    auto view = OpenView();
    const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    // Both the table and the server must have the zone. SelectZone also sets the zone that
    // RefreshSlave works on, since that call names none. A master passes without any effect.
    if (!domain->FindByName(name) || !view.SelectZone(name)) throw axo_err::Missed("domain", name);
    if (domain->IsSlave()) view.RefreshSlave();
  }
};

class DomainManagement::HappyFilter : public tvo_api::HappyFilterAction {
 public:
  using HappyFilterAction::HappyFilterAction;

  std::shared_ptr<tvo_db::User> GetOwnerByElid(Session& ses, const std::string& name) const override {
    return tvo_db::GetCache()->Get<tvo_db::User>(OwnDomain(ses, name)->Owner.AsString());
  }
};

DomainManagement::DomainManagement() : NameKeyed("domain", axo_access::AccessUser, *tvo_db::GetCache()) {
  // Each operation gets this list as its parent in its constructor, and no pointer to it is kept
  // here.
  new Dump(this);
  new Filter(this);
  new DomainDelConfirm(this);
  new DomainRefresh(this);
  new AutoRecords(this);
  new HappyFilter(this);
  new PassRedirect(this);
  new tvo_api::StoredNames("domain");
}

bool DomainManagement::FindAndCheck(Session& ses, const Domain& domain, const std::string& name) const {
  // False means only that there is no row. A refusal has to come as an exception from
  // CheckUserAccess, because its result is not looked at.
  if (!domain->FindByName(name)) return false;
  CheckUserAccess(ses, domain);
  return true;
}

// While a request waits for the lock, the zone can be deleted, and made again by somebody else.
bool DomainManagement::FindToChange(Session& ses, const Domain& domain, const std::string& name) const {
  LockZones();
  return FindAndCheck(ses, domain, name);
}

void DomainManagement::List(Session& ses) const {
  if (!axo_cf::FindOption("DNSSEC")) {
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='dnssecinfo']");
    ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='dnssecstatus']");
  }
  if (ses.auth.level() == axo_access::User) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='user']");
  const StringMap slaves = SlaveUrls();
  if (slaves.empty()) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='slaves']");
  // The rights are in the innermost query, then the filter, then the limit, so a page is counted
  // only from rows that the caller may see.
  for (auto rows = cache().Query(AddLimit(ses, AddFilter(ses, VisibleZones(ses)))); !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString("name");
    ses.NewElem();
    ses.AddChildNode("name", name);
    ses.AddChildNode("displayname", IsArpa(name) ? ZoneTitle(ses, name, " ") : name);
    ses.AddChildNode("user", rows->IsNull("owner") ? NoOwner : rows->AsString("owner"));
    ses.AddChildNode("dtype", rows->AsString("dtype"));
    ses.AddChildNode("dnssecstatus", rows->AsString("status"));
    if (rows->AsString("published") == "off") ses.AddChildNode("published", "off");
    StringMap states = slaves.empty() ? StringMap() : StatusOnSlaves(name, slaves, true);
    // Indexing creates the key "0" with an empty value. The row thus gets a "state_0" node, and
    // the map is never empty when its last key is read below.
    if (states.empty()) states["0"];
    for (const auto& [status, urls] : states) ses.AddChildNode("state_" + status, urls);
    // The keys are ordered as text, so with "0" and "2" the column shows "2". A code of two digits
    // would break this, as "10" sorts before "2".
    if (!slaves.empty()) ses.AddChildNode("slaves", states.rbegin()->first);  // the worst
  }
  if (ses.xml.GetNode("/doc/metadata")) NameTheServers(ses);
  AddDnssecBanner(ses);
}

void DomainManagement::Del(Session& ses, const std::string& name) const {
  LockZones();
  const Domain domain = GetCursor();
  // This stays the owner for the DS check when the table has no row for the zone.
  std::string owner = "root";
  const bool found = FindAndCheck(ses, domain, name);
  if (found) {
    // Owner and keys are taken while the row still exists; the DS check further down needs the
    // owner after the row is gone.
    owner = GetDomainOwner(domain);
    KeepKeys(domain);
    domain->Delete();
  } else if (ses.auth.level() < axo_access::Admin) {
    // Del counts on SkipOne to leave the method here, for instance when the row vanished during
    // the wait for the lock. What follows is for administrators or for a row just deleted.
    tvo_api::SkipOne();
  }
  // An administrator can remove a zone that only the name server has.
  auto view = OpenView();
  // A row without a zone on the server still counts as a complete deletion; only a name found in
  // neither place is skipped.
  if (!view.SelectZone(name)) {
    if (!found) tvo_api::SkipOne();
    return;
  }
  // The server takes a name in any spelling, the table in one.
  if (std::string normal = name; test::Domain(normal) && domain->FindByName(normal))
    throw axo_err::Missed("domain", name);
  // This has to be asked before view.Delete, while the server still has the zone and its keys.
  if (view.HasPublishedKeys(name)) {
    AXO_DEBUG(logger, "check ds after delete");
    view.CheckDsRecords(name, owner);
  }
  if (view.ZoneType() == "master") EndDelegation(name);  // a master deletes its copy and sends it again
  view.Delete();
  view.Commit();
}

}  // namespace tvopriv_action_dns
