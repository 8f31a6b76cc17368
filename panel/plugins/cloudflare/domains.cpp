// The list of a user's domains, what it tells him once, and the mark in the list of sites.
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/problems.h>
#include <tvodb/tvodb.h>

namespace tvopriv_cloudflare {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using cloudflare_db::CFInfoBanners;
using tvo_api::Session;
using tvo_db::GetCache;

StringSet ReadZones() {
  StringSet zones;
  const std::string text = axo_file::ReadE("etc/templates/panvera_cf_zones.xml");
  if (text.empty()) return zones;
  try {
    for (const auto& zone : axo_xml::XmlString(text).GetNodes("/cloudflare_zones/zone"))
      zones.insert(zone.GetProp("name"));
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The list of zones for Cloudflare can't be read: %s", error.what());
  }
  return zones;
}

/// A domain whose site has another owner now. Where Cloudflare's name servers answer for it, changes of its zone no
/// longer get there, and he has to know.
void Forget(const cloudflare_db::CFDomainCur& domain) {
  const std::string name = domain->Name;
  const auto owner =
      GetCache()->Query("SELECT u.name FROM webdomain w JOIN users u ON u.id=w.users WHERE w.name=?", name);
  if (domain->Type == "full" && domain->Status != "off" && !owner->Eof()) ReportRemovedDomain(owner->AsString(0), name);
  cloudflare_db::CleenUpTablesOnDelete(domain);
  domain->Delete();
}

int BannerLevel(const std::string& type) {
  if (type == "warning") return Session::Banner::Error;
  return type == "info" ? Session::Banner::Info : Session::Banner::Warning;
}

class DeleteInfoJob : public axo_job::SafeJob {
 public:
  DeleteInfoJob(const std::string& owner, const std::string& domain) : owner_(owner), domain_(domain) {}

 protected:
  void onCommit() override {
    const std::string name = str::puny::Decode(domain_);
    // Notices of the same id are taken for one, and two domains can go in the same second.
    const std::string id = "cf_domain_" + axo_date::DateTime().AsDateTime() + " " + domain_;
    const auto notice = [&](const std::string& which) {
      return tvo_api::RegisterProblem("cf_removed_domain", which, tvo_api::ProblemMessage, 60).add_param("value", name);
    };
    notice(id).Post();
    notice(id + " " + owner_).add_owner(owner_).Post();
  }

 private:
  std::string owner_, domain_;
};

struct EventCFIcon : tvo_api::Event {
  EventCFIcon() : Event("webdomain", "webdomain.cf_icon", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet() || !cloudflare_common::HasHostApiKey()) return;
    std::string sql = "SELECT name FROM cloudflare_domain WHERE status='active'";
    if (ses.auth.level() == axo_access::User) sql += tvo_db::Sql(" AND users=?", ses.auth.ext("id"));
    const auto active = GetCache()->Column<StringSet>(sql);
    if (active.empty()) return;
    for (const auto& name : ses.xml.GetNodes("/doc/elem/name"))
      if (active.contains(name.Str())) name.Parent().AppendChild("cloudflare", "on");
  }
};

}  // namespace

CloudFlare::CloudFlare() : ListAction("cloudflare", OnlyUsers), zones_(ReadZones()) {}

bool CloudFlare::CheckAccess(const tvo_api::Authen& who) const {
  return cloudflare_common::HasHostApiKey() && HasCFUser(who.ext("id"));
}

void CloudFlare::List(Session& ses) const {
  const std::string user = ses.auth.ext("id");
  ShowInfoBanners(ses, user);
  GetUserDomains(user);
  const auto row =
      GetCache()->Query("SELECT name, type, subscription, status FROM cloudflare_domain WHERE users=?", user);
  for (; !row->Eof(); row->Next()) {
    ses.NewElem();
    ses.AddChildNode("name", row->AsString(0));
    ses.AddChildNode("active", row->AsString(3));
    if (row->AsString(3) == "off") continue;
    ses.AddChildNode("sub", row->AsString(2));
    ses.AddChildNode("type", row->AsString(1));
  }
}

void CloudFlare::AddPlid(Session& ses, const std::string& name) const {
  ses.NewNode("plid", name);
  ses.NewNode("plname", str::puny::Decode(name));
}

void CloudFlare::ShowInfoBanners(Session& ses, const std::string& user) const {
  const auto banner = GetCache()->Get<CFInfoBanners>();
  for (const auto& id : GetCache()->Column("SELECT id FROM cloudflare_info_banner WHERE users=?", user)) {
    if (!banner->FindForUpdate(id)) continue;  // he has opened the list twice
    const std::string domain = banner->Domain;
    ses.NewBanner(banner->Msg, BannerLevel(banner->Type))
        .SetParam("value", str::puny::TryDecode(domain).value_or(domain));
    banner->Delete();
  }
}

void CloudFlare::GetUserDomains(const std::string& user) const {
  const auto account = GetCache()->Get<cloudflare_db::CFUser>();
  // Without the list of zones nobody knows which domains have gone.
  if (zones_.empty() || !account->FindByOwner(user)) return;
  StringSet gone;
  GetCFDomainSet(gone, user);
  const auto domain = GetCache()->Get<cloudflare_db::CFDomain>();
  const auto site = GetCache()->Query("SELECT id, name FROM webdomain WHERE users=?", user);
  for (; !site->Eof(); site->Next()) {
    const std::string name = site->AsString(1);
    std::string zone = name;
    str::GetWord(zone, '.');
    if (!zones_.contains(zone)) continue;
    gone.erase(name);
    if (domain->Find(name) && domain->User.AsString() != user) {
      // What it was to its former owner, it isn't to this one.
      Forget(domain);
      domain->Find(name);
    }
    if (domain->Eof()) {
      domain->New();
      domain->Name = name;
    }
    domain->WebDomain.Set(site->AsString(0));
    domain->User.Set(user);
    domain->Account = account->Id;
    domain->Zone = name;
    domain->Post();
  }
  for (const auto& name : gone)
    if (domain->Find(name)) Forget(domain);
}

cloudflare_db::CFUserCur OwnAccount(const Session& ses) {
  const auto account = GetCache()->Get<cloudflare_db::CFUser>();
  return account->FindByOwner(ses.auth.ext("id")) ? account : nullptr;
}

cloudflare_db::CFDomainCur OwnDomain(const Session& ses, const std::string& name) {
  const auto domain = GetCache()->Get<cloudflare_db::CFDomain>();
  return domain->DbFind("name=? AND users=?", name, ses.auth.ext("id")) ? domain : nullptr;
}

bool HasCFUser(const std::string& user) {
  return GetCache()->Get<cloudflare_db::CFUser>()->FindByOwner(user);
}

void GetCFDomainSet(StringSet& names, const std::string& user) {
  names.merge(GetCache()->Column<StringSet>("SELECT name FROM cloudflare_domain WHERE users=?", user));
}

void AddBanner(int user, const std::string& domain, const std::string& type, const std::string& msg) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto banner = GetCache()->Get<CFInfoBanners>();
  if (banner->DbFind("users=? AND type=? AND domain=? AND msg=?", str::Str(user), type, domain, msg)) return;
  banner->New();
  banner->User = user;
  banner->Type = type;
  banner->Msg = msg;
  banner->Domain = domain;
  banner->Post();
}

void ReportRemovedDomain(const std::string& owner, const std::string& domain) {
  new DeleteInfoJob(owner, domain);
}

const CloudFlare& MakeDomains() {
  new EventCFIcon;
  return *new CloudFlare;
}

}  // namespace tvopriv_cloudflare
