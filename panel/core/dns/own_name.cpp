// People log in to the panel under the server's own name, and the panel to its slave name servers and to the hosts of
// its backups, databases and mail. Whoever leads such a name elsewhere gets the passwords.
#include <backup/engine/storage.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostr.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include "dns_common.h"
#include "slaves.h"

namespace tvopriv_action_dns {
namespace {

/// Looks at all that a request has done to zones, by whatever function. Who commits before its end calls this first.
struct CheckWays : tvo_api::Action {
  CheckWays() : Action("dnsparam.ways", axo_access::AccessAll) {}

  void Execute(tvo_api::Session& ses) const override {
    if (tvo_api::MayGiveServersName(ses)) return;
    const std::string fault = tvo_dns::WrongWay(tvo_api::PublicAddress(ip_bind::GetDefaultIP()));
    // A super administrator's import brings his company's domain with all its records.
    if (fault.empty() || (fault == "own_domain" && tvo_api::AnswersForSuper(ses))) return;
    throw Fail(fault, axo_net::GetHostName());
  }
};

struct KeepOwnName : tvo_api::GlobalEvent {
  KeepOwnName() : GlobalEvent("dns.own_name", After, "") {}

  void AfterAction(tvo_api::Session& ses) const override {
    if (!ses.conn.isInternal()) check_.Execute(ses);
  }

 private:
  const CheckWays& check_ = *new CheckWays;  // the core deletes it
};

/// "ftp://box.example:2121/daily" has "box.example".
std::string HostIn(std::string address) {
  if (const auto scheme = address.find("://"); scheme != address.npos) address.erase(0, scheme + 3);
  return address.substr(0, address.find_first_of(":/"));
}

/// Whether it is the administrators' zone, or lies in one. Customers decide themselves where their letters go.
bool IsInAdministrators(std::string zone) {
  StringVector names;
  for (; !zone.empty(); str::GetWord(zone, '.')) names.push_back(zone);
  return !tvo_db::GetCache()->Query("SELECT 1 FROM domain WHERE users IS NULL AND name IN (?)", names)->Eof();
}

/// Where people log in to the panel, and the panel to others. Only by SSH a host has to prove who it is: for HTTPS and
/// FTPS, whoever leads its name elsewhere gets a certificate there.
StringSet LoginHosts() {
  auto addresses = str::Split<StringSet>(axo_cf::GetParam("ServerNameParam"), " ");
  addresses.insert(axo_cf::GetParam("SMTPServer"));
  const backup2::BackupToken backups(axo_cf::GetParam("BackupToken"));
  if (backups.Type() == "ftp") addresses.insert(backups.GetParam("url"));
  if (backups.Type() == "s3") addresses.insert(axo_rpc::S3::Address(backups.GetParam("token")));
  addresses.insert(axo_cf::GetParam("NumarelURL"));
  for (const auto& [id, url] : SlaveUrls()) addresses.insert(url);
  if (tvo_api::HasFeature("oldbackup"))
    for (const auto& storage : backup_engine::Storages())
      if (storage.get("type").starts_with("ftp")) addresses.insert(storage.settings()["url"]);
  if (tvo_api::HasAction("db.server"))
    for (auto row = tvo_db::GetCache()->Query("SELECT host FROM db_server"); !row->Eof(); row->Next())
      addresses.insert(row->Str());
  StringSet hosts;
  for (const auto& address : addresses) hosts.insert(HostIn(address));
  // In a customer's own domain he leads them where he likes.
  for (const auto& host : str::Words(axo_cf::GetParam("OpenedNames")))
    if (IsInAdministrators(host)) hosts.insert(host);
  return hosts;
}

TVO_MODULE(dnsownname, "dnsdomain") {
  tvo_dns::KeepWaysTo(LoginHosts, IsInAdministrators);  // also for zones at Cloudflare
  if (tvo_api::HasFeature("dns")) new KeepOwnName;
}

}  // namespace
}  // namespace tvopriv_action_dns
