// Slave name servers: other panels that keep copies of all master zones. sbin/tvodns_slave tells them of zones that
// come and go; of changes the name servers tell each other.
#include "slaves.h"

#include <dns/local_function.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet_dns.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_word.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <map>
#include <mutex>

#include "dns_common.h"
#include "event_dns.h"

namespace tvopriv_action_dns {
namespace {

using dns_db::SlaveServerTable;
using tvo_api::Session;

constexpr char StatusFolder[] = "var/slavestatus";
constexpr char Failing[] = "dns_slave_fails", Unasked[] = "dns_slave_unasked", Silent[] = "dns_silent";  // problems

bool IsNumber(const std::string& text) {
  return test::Const<&test::NotEmptyAnd<&test::Numeric>>(text);
}

axo_task::LongTask SlaveTask(const std::string& queue, StringVector arguments) {
  arguments.insert(arguments.begin(), {"--namespace", OpenView().Name()});
  return tvo_dns::ToolTask("tvodns_slave", queue, arguments);
}

void FollowZone(const tvo_dns::ZoneEvent& event) {
  if (event.slave) return;
  const StringMap slaves = SlaveUrls();
  if (slaves.empty()) return;
  StringVector arguments{"--delete", event.name};
  if (event.what != tvo_dns::ZoneEvent::Deleted) {
    const bool is_new = event.what == tvo_dns::ZoneEvent::Created;
    const StringMap states = StatusOnSlaves(event.name, slaves, true);
    if (!is_new && !states.contains("2") && !states.contains("3")) return;
    auto view = OpenView();
    view.Assert(event.name);
    arguments = {is_new ? "--create" : "--update",
                 event.name,
                 "--master",
                 GetMasterIp(),
                 "--dnssecstatus",
                 view.GetDnssecStatus()};
  }
  // Not the signer's queue: a slave that doesn't answer must not hold up signatures.
  SlaveTask("slave_" + event.name, arguments).Start(axo_task::Now | axo_task::Reenter);
}

/// Sends the zones again that a slave lacks, those first that wait longest. It refuses one that it has itself, as does
/// the old server of a customer who has moved in, until he is deleted there. And the tool can be ended before its time,
/// as by a reboot while a slave was down: it tries for an hour at most.
void SendMissed() {
  constexpr std::time_t Patience = 2 * 60 * 60;
  size_t most = 50;  // at once
  std::multimap<std::time_t, std::string> missed;
  for (axo_file::Dir zones(StatusFolder, axo_file::IgnoreMissed); zones.Read();) {
    std::time_t since = std::time(nullptr) - Patience;
    bool lacks = false;
    if (zones.Info(true).IsDir())
      for (axo_file::Dir slaves(zones.FullName(), axo_file::IgnoreMissed); slaves.Read();) {
        const std::string status = axo_file::ReadE(slaves.FullName());
        const std::time_t time = slaves.Info(axo_file::IgnoreMissed).Time();
        if ((status != "1" && status != "2") || time >= since) continue;
        since = time;
        lacks = true;
      }
    if (lacks) missed.emplace(since, str::Replace(zones.name(), "%2F", "/"));
  }
  for (const auto& [since, name] : missed) {
    if (most-- == 0) break;
    auto view = OpenView();
    const auto what = view.SelectZone(name) ? tvo_dns::ZoneEvent::Created : tvo_dns::ZoneEvent::Deleted;
    FollowZone({what, view.Name(), name, false});
  }
}

/// A slave that has got a zone after all, or deleted it, is no problem any more.
void DropSolved() {
  const char problem[] = "tvodns_slave";
  StringSet ids;
  tvo_api::GetProblems(problem, ids);
  for (const std::string& id : ids) {
    std::string slave = id;
    const std::string zone = str::GetWord(slave, '#');
    if (!IsNumber(slave)) continue;
    const std::string status = axo_file::ReadE(axo_file::ConcatPath(tvo_dns::SlaveStatusDir(zone), slave));
    if (status.empty() || status == "0") tvo_api::DeleteProblem(problem, id);
  }
}

/// "Problems" shows root these texts.
bool IsWord(const std::string& text) {
  return text == str::FirstWord(text);
}

/// "https://[2001:db8::2]:1500/panvera" has "2001:db8::2"; empty for what is no panel's address.
std::string HostOf(std::string url) {
  if (str::GetWord(url, "://") != "https" || !IsWord(url) || url.find_first_of("?#@") != url.npos) return {};
  std::string host = url.starts_with('[') ? str::CGetWord(url.substr(1), ']') : url.substr(0, url.find_first_of(":/"));
  return test::Ip(host) || (host != "@" && test::SubDomain(host)) ? host : "";
}

/// Those of the panel's name, and the one from which that server fetches zones: it may have several, or call through a
/// private network. Without a login the panel isn't asked.
std::string AddressesOf(const std::string& url, const std::string& login) {
  const std::string host = HostOf(url);
  std::string addresses;
  try {
    addresses = str::Join(axo_net::GetHostIp(host), " ");
    if (login.empty()) return addresses;
    const auto own =
        axo_client::Remote(url).SetTimeout(5).UnavailableTimeout(5).Query("func=ipparam&authinfo=?", login);
    for (const std::string& address : {own.value("ip"), own.value("ip6")})
      if (test::Const<&test::Ip>(address) && !std::ranges::count(str::Words(addresses), address))
        str::inpl::Append(addresses, address, " ");
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Not all addresses of the slave name server '%s' are known: %s", host.c_str(),
            error.what());
  }
  return addresses;
}

void TryLogin(const std::string& url, const std::string& user, const std::string& password) {
  std::string has_server;
  try {
    has_server = axo_client::Remote(url)
                     .SetTimeout(30)
                     .UnavailableTimeout(30)
                     .Query("func=dnsparam&authinfo=?", user + ':' + password)
                     .value("dnssec_available");
  } catch (axo_err::Error& error) {
    if (error.type() == "client" && error.object() != "peer_key") {
      error.add_param("input", "url");
      throw;
    }
    if (error.type() == "client")
      throw axo_err::Error("dns", "slave_peer_key", error.value()).add_param("input", "url");
    throw axo_err::Error("dns", "slave_login", error.what())
        .add_param("input", error.type() == "auth" ? "password" : "url");
  }
  if (has_server.empty()) throw axo_err::Error("dns", "slave_without_dns");
}

void SendAll(const SlaveServerTable& slave, const std::string& master) {
  SlaveTask("sync", {"--sync", slave.Title(), "--master", master}).Start(axo_task::AtCommit | axo_task::Reenter);
}

/// The same for a new address of this server, and only once at a time: it is asked for until it has come to its end.
void SendAddress(const SlaveServerTable& slave, const std::string& master) {
  axo_task::LongTask task("sbin/tvodns_slave", str::hex::Encode(slave.Id.AsString() + ' ' + master), "dns_sync");
  task.SetParams({"--manager", tvo_api::GetAxoName(), "--namespace", OpenView().Name(), "--sync", slave.Title(),
                  "--master", master});
  task.Start(axo_task::AtCommit | axo_task::Reenter);
}

/// Lets a panel that was set up anew be added again.
struct ForgetPanel : axo_job::SafeJob {
  explicit ForgetPanel(std::string at) : url(std::move(at)) {}
  void onCommit() override { axo_client::Peer(url).Forget(); }
  const std::string url;
};

std::vector<std::shared_ptr<SlaveServerTable>> AllSlaves() {
  std::vector<std::shared_ptr<SlaveServerTable>> slaves;
  for (auto ids = tvo_db::GetCache()->Query("SELECT id FROM core_slaveserver ORDER BY id"); !ids->Eof(); ids->Next())
    slaves.push_back(tvo_db::GetCache()->Get<SlaveServerTable>(ids->AsString(0)));
  return slaves;
}

class SlaveServers : public tvo_api::StdListAction {
 public:
  SlaveServers() : StdListAction("slaveserver", axo_access::AccessAdmin) {}

  void FormValidate(Session& ses) const override { tvo_api::RequireAllSeen(ses); }

  void List(Session& ses) const override {
    for (const auto& slave : AllSlaves()) {
      ses.NewElem();
      ses.AddChildNode("name", slave->Title());
      ses.AddChildNode("url", slave->Url);
      ses.AddChildNode("username", slave->UserName);
    }
  }

  void Get(Session& ses, const std::string& name) const override {
    if (name.empty()) {
      ses.NewNode("sync", "on");
      return;
    }
    const auto slave = Existing(name);
    ses.NewNode("name", name);
    ses.NewNode("url", slave->Url);
    ses.NewNode("username", slave->UserName);
    if (ses.conn.isAdmin() && !ses.IsSubmitted()) ses.NewNode("password", slave->Password);  // for who moves the server
  }

  void Set(Session& ses, const std::string& name) const override {
    const auto slave = name.empty() ? tvo_db::GetCache()->Get<SlaveServerTable>() : Existing(name);
    const auto sent = [&](const char* field, const axo_db::Field& stored) {
      return ses.Param(field).empty() && !name.empty() ? stored.AsString() : ses.Param(field);
    };
    const std::string url = str::Trim(sent("url", slave->Url)), user = str::Trim(sent("username", slave->UserName));
    const std::string password = sent("password", slave->Password);
    if (HostOf(url).empty()) throw axo_err::Value("url", url);
    if (user.empty() || !IsWord(user) || user.find_first_of("@:") != user.npos) throw axo_err::Value("username", user);
    // The stored password goes only to the address for which it was given: at another port anybody may listen.
    if (password.empty() || (ses.Param("password").empty() && url != slave->Url.AsString()))
      throw axo_err::Value("password", "");
    const std::string title = user + '@' + url;
    if (title != name && tvo_db::GetCache()->Get<SlaveServerTable>()->FindByTitle(title))
      throw axo_err::Exists("url", url);
    if (!ses.Checked("nocheck")) TryLogin(url, user, password);
    const std::string addresses = AddressesOf(url, ses.Checked("nocheck") ? "" : user + ':' + password);

    if (name.empty()) slave->New();
    slave->Url = url;
    slave->UserName = user;
    slave->Password = password;
    slave->Addresses = addresses;
    const std::string master = GetMasterIp();
    const bool sync = ses.Has("sync") ? ses.Checked("sync") : name.empty();
    if (slave->Master == "") slave->Master = master;
    slave->Post();
    AllowTransfers();
    if (sync) SendAll(*slave, master);
    ses.NewNode("elid", title);
  }

  void Del(Session&, const std::string& name) const override {
    const auto slave = Existing(name);
    const std::string id = slave->Id, host = HostOf(slave->Url);
    // Whoever is met there next gets the other accounts' passwords.
    if (std::ranges::none_of(
            AllSlaves(), [&](const auto& other) { return std::string(other->Id) != id && HostOf(other->Url) == host; }))
      new ForgetPanel(slave->Url);
    slave->Delete();
    for (axo_file::Dir zones(StatusFolder, axo_file::IgnoreMissed); zones.Read();)
      if (zones.Info(true).IsDir()) new axo_job::RemoveFile(zones.FullName() + '/' + slave->Id);
    AllowTransfers();
  }

 private:
  static std::shared_ptr<SlaveServerTable> Existing(const std::string& name) {
    const auto slave = tvo_db::GetCache()->Get<SlaveServerTable>();
    if (!slave->FindByTitle(name)) throw axo_err::Missed("slaveserver", name);
    return slave;
  }
};

enum class Reply { Has, Fails, Lacks, None };  // one that has trouble with the zone has it too

/// What a name server says of a zone. Over UDP first, for anybody can hold all its places for TCP.
Reply Ask(const std::string& server, const std::string& zone) {
  axo_proc::Execute dig({"dig", "@" + server, "-q", zone, "-t", "SOA", "+time=2", "+noall", "+comments", "+answer"},
                        axo_proc::Execute::OutPipe);
  const std::string text = dig.Str();
  const auto says = [&text](const char* status) { return text.find(std::string("status: ") + status) != text.npos; };
  if (says("REFUSED") || says("NXDOMAIN") || (says("NOERROR") && text.find("\tSOA\t") == text.npos))
    return Reply::Lacks;
  if (says("SERVFAIL")) return Reply::Fails;
  if (says("")) return Reply::Has;
  try {
    std::list<axo_net::DomainRecord> records;
    const bool found = axo_net::GetDomainRecords(server, zone, axo_net::DomainRecordType::Soa, records);
    return found ? Reply::Has : Reply::None;
  } catch (const axo_err::Error&) {  // an answer, if a strange one
    return Reply::Has;
  }
}

/// One that was set up anew, or its name server, has none of the zones that it had taken, and another can't fetch them:
/// one is asked for. Else nobody would notice until this server is down.
Reply AskForTaken(const SlaveServerTable& slave) {
  for (const std::string& zone :
       tvo_db::GetCache()->Column<StringVector>("SELECT name FROM domain WHERE dtype='master' ORDER BY id")) {
    if (axo_file::ReadE(axo_file::ConcatPath(tvo_dns::SlaveStatusDir(zone), slave.Id)) != "0") continue;
    Reply best = Reply::None;
    for (const std::string& address : str::Words(slave.Addresses)) best = std::min(best, Ask(address, zone));
    return best;
  }
  return Reply::None;
}

/// Each problem with what it is about; empty where there is none.
void Tell(const StringMap& problems) {
  for (const auto& [problem, value] : problems)
    if (value.empty())
      tvo_api::DeleteProblem(problem, "own");
    else
      tvo_api::RegisterProblem(problem, "own", tvo_api::ProblemError, 60).add_param("value", value).Post();
}

/// Whether questions for that type of address leave this server at all: many have an IPv6 address that leads nowhere.
bool HearsAny(const std::string& type) {
  return std::ranges::any_of(str::Words(axo_cf::GetParam("PublicResolvers")), [&](const std::string& resolver) {
    return AddressType(resolver) == type && Ask(resolver, ".") != Reply::None;
  });
}

/// The domains' name servers, as a zone here names their addresses. A new one leads them all here, and nobody asks a
/// slave. And nothing else brings them along when a server moves whose sites have gone before.
StringMap LookAtNames(bool has_slaves) {
  const std::string names = axo_cf::GetParam("NameServers");
  const StringVector server = tvopriv_event_dns::ServerAddresses();
  StringVector interfaces;
  tvo_api::GetIpAddrList(interfaces);
  bool all_here = true;
  std::string silent;
  for (const std::string& name : str::Words(names)) {
    const StringVector addresses = AddressesHere(ToNameServer(name));
    all_here &= !addresses.empty();
    for (const std::string& address : addresses) {
      if (std::ranges::count(server, address)) continue;
      all_here = false;
      // Behind a router this server may not reach the other public addresses there.
      const bool can_ask = std::ranges::any_of(interfaces, [&](const std::string& own) {
        return !tvo_api::IsPrivate(own) && AddressType(own) == AddressType(address);
      });
      if (can_ask && Ask(address, tvo_dns::DropLastDot(name)) == Reply::None && HearsAny(AddressType(address)))
        str::inpl::Append(silent, name + " (" + address + ")", ", ");
    }
  }
  return {{Unasked, has_slaves && all_here ? names : ""}, {Silent, silent}};
}

/// Slaves get other addresses, or lose their zones, and this server moves.
class FollowAddresses : public tvo_api::Action {
 public:
  FollowAddresses() : Action("slaveserver.follow", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    const auto slaves = AllSlaves();
    StringMap problems = LookAtNames(!slaves.empty());  // before the first row is written
    problems[Failing] = "";
    if (slaves.empty()) {
      Tell(problems);
      return DropSolved();
    }
    const std::string master = GetMasterIp();
    const bool stays = IsSeenAgain(master);
    StringVector present;
    std::vector<Reply> replies;
    for (const auto& slave : slaves) {
      // After a move of this server the connection that it still has there leads nowhere.
      const std::string login = slave->UserName.AsString() + ':' + slave->Password.AsString();
      present.push_back(AddressesOf(slave->Url, slave->Master == master ? login : ""));
      replies.push_back(AskForTaken(*slave));
      if (replies.back() == Reply::Fails) str::inpl::Append(problems[Failing], slave->Url, ", ");
    }
    bool moved = false;
    for (size_t i = 0; i < slaves.size(); ++i) {
      const auto& slave = slaves[i];
      const auto sorted = [](const std::string& list) { return str::Split<StringSet>(list, " "); };
      // While it is down, the one that only its panel knows is missing.
      const bool slave_moved = !std::ranges::includes(sorted(slave->Addresses), sorted(present[i])),
                 master_moved = slave->Master != master && stays;
      // What has changed since it moved, as its own name, it could not fetch.
      if ((replies[i] == Reply::Lacks || slave_moved) && !master_moved) SendAll(*slave, master);
      if (!slave_moved && !master_moved) continue;
      if (slave_moved) slave->Addresses = present[i];
      if (slave->Master == "") slave->Master = master;
      if (master_moved && slave->Master != master) SendAddress(*slave, master);
      slave->Post();
      moved |= slave_moved;
    }
    if (moved) AllowTransfers();
    Tell(problems);
    DropSolved();
    SendMissed();
  }

 private:
  /// After a boot the server's own address can come later than that of a bridge or a VPN: one that is seen for the
  /// first time may be gone at the next look.
  static bool IsSeenAgain(const std::string& address) {
    static std::mutex mutex;
    static std::string last;
    const std::lock_guard lock(mutex);
    return std::exchange(last, address) == address;
  }
};

// What the tool asks. The panel keeps its zones in one view, so their "namespace" is always that one.

void TellSlaves(Session& ses) {
  for (const auto& slave : AllSlaves()) {
    ses.NewElem();
    for (const char* column : {"id", "url", "username", "password", "master"})
      ses.AddChildNode(column, slave->FieldByName(column)->AsString());
    ses.AddChildNode("present_master", GetMasterIp());
  }
}

void TellZones(Session& ses) {
  for (auto rows = tvo_db::GetCache()->Query("SELECT d.name, COALESCE(s.status, 'off') FROM domain d LEFT JOIN "
                                             "core_dnssec_domain s ON s.domain=d.name WHERE d.dtype='master'");
       !rows->Eof(); rows->Next()) {
    ses.NewElem();
    ses.AddChildNode("name", rows->AsString(0));
    ses.AddChildNode("dnssecstatus", rows->AsString(1));
  }
}

/// The slave was told of all zones at that address of this server. If that is cut short, it is told again.
void EndSync(Session& ses) {
  const auto slave = tvo_db::GetCache()->Get<SlaveServerTable>();
  slave->Assert(ses.Param("elid"));
  slave->Master = ses.Param("master");
  slave->Post();
}

// This panel as a slave. Any customer of a master can make and delete a zone of any name there, so a master reaches
// only the slave zones that are its own.

bool IsFromMaster(const Session& ses) {
  return ses.Checked("tvodns_slave") && ses.auth.level() >= axo_access::Admin;
}

std::string Caller(const Session& ses) {
  return ses.conn.env("REMOTE_ADDR");
}

bool IsMastersZone(const Session& ses, const std::string& name) {
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  auto view = OpenView();
  if (!domain->FindByName(name) || !domain->IsSlave() || !view.SelectZone(name)) return false;
  const StringVector masters = view.GetMasterIP();
  const auto is_master = [&](const std::string& address) { return std::ranges::count(masters, address) > 0; };
  StringVector own = str::Words(ses.Param("masterip"));
  if (std::ranges::any_of(own, is_master)) return true;
  // Several masters can call from one address, as from behind a router.
  const std::string known = ses.Param("known_master"), origin = domain->Origin;
  if (!known.empty() && !is_master(known)) return false;
  own.push_back(Caller(ses));
  return std::ranges::any_of(own, is_master) || (!origin.empty() && std::ranges::count(own, origin));
}

/// Whether none of these servers has the zone any more. They have many, and to wait for one that is silent takes long:
/// that it is holds for all its zones for a minute.
bool HaveGone(const StringVector& servers, const std::string& zone, bool look_twice) {
  using std::chrono::steady_clock;
  constexpr std::chrono::minutes Pause(1);
  static std::mutex mutex;
  static std::map<std::pair<std::string, bool>, steady_clock::time_point> silent;
  const std::pair key(str::Join(servers, " "), look_twice);
  {
    const std::lock_guard lock(mutex);
    if (const auto last = silent.find(key); last != silent.end() && steady_clock::now() - last->second < Pause)
      return true;
  }
  for (int looks = look_twice ? 2 : 1;; axo_proc::Sleep(std::chrono::milliseconds(Pause).count())) {
    std::vector<Reply> replies;
    for (const std::string& server : servers) replies.push_back(Ask(server, zone));
    if (std::ranges::count(replies, Reply::Has) || std::ranges::count(replies, Reply::Fails)) return false;
    if (!std::ranges::count(replies, Reply::None)) return true;
    if (--looks > 0) continue;  // it may be restarting
    if (std::ranges::count(replies, Reply::Lacks)) return true;
    const std::lock_guard lock(mutex);
    silent[key] = steady_clock::now();
    return true;
  }
}

/// Whether the zone is the master's although it has another address now. It says by which one it is known here, or an
/// administrator there sends all its zones; and nobody answers at the old one. A customer who makes or deletes a zone
/// of that name elsewhere, while its master is down, has neither.
bool HasMoved(const Session& ses, const std::string& name) {
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  auto view = OpenView();
  if (!domain->FindByName(name) || !domain->IsSlave() || !view.SelectZone(name)) return false;
  const StringVector masters = view.GetMasterIP();
  const bool known = std::ranges::count(masters, ses.Param("known_master")) > 0;
  if (masters.empty() || (!known && !ses.Checked("master_moved")) || !HaveGone(masters, domain->Name, !known))
    return false;
  AXO_LOG(logger, INFO, "The master of '%s' is no longer at '%s'", name.c_str(), str::Join(masters, " ").c_str());
  return true;
}

bool BelongsToMaster(const Session& ses, const std::string& name) {
  return IsMastersZone(ses, name) || HasMoved(ses, name);
}

/// Whether the zone's owner has given that name away.
bool Delegates(const std::string& zone, const std::string& name) try {
  for (auto records = OpenView().GetZone(zone); !records.Eof(); records.Next())
    if (const auto record = records.Current(); record.Type() == "NS" && record.Name() == name + '.') return true;
  return false;
} catch (const tvo_dns::Fail&) {  // it has yet to come from its master
  return false;
}

/// A new zone takes its names out of the one above it, which may be somebody else's: this server would answer from the
/// new one.
void CheckZoneAbove(const Session& ses, std::string name) {
  const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  if (axo_cf::FindOption("InsecureDomain") || !test::Domain(name) || zone->FindByName(name)) return;
  std::string above = name;
  for (str::GetWord(above, '.'); above.find('.') != above.npos; str::GetWord(above, '.')) {
    if (!zone->FindByName(above)) continue;
    if (BelongsToMaster(ses, above) || Delegates(above, name)) return;
    throw axo_err::Access("domain", Readable(above));
  }
}

/// A name server whose package has put back its own settings has no copies any more: the master sends them anew.
void ForgetLostCopy(const Session& ses) {
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  if (domain->FindByName(ses.Param("name")) && domain->IsSlave() && domain->Origin == Caller(ses) &&
      !OpenView().SelectZone(domain->Name))
    domain->Delete();
}

struct EventMasterEdits : tvo_api::Event {
  EventMasterEdits() : Event("domain.edit", "tvodns_slave", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!IsFromMaster(ses)) return;
    const std::string name = ses.Param("elid");
    if (name.empty()) {
      ForgetLostCopy(ses);
      return CheckZoneAbove(ses, ses.Param("name"));
    }
    if (!BelongsToMaster(ses, name)) throw axo_err::Access("domain", Readable(name));
  }

  void AfterExecute(Session& ses) const override {
    if (!IsFromMaster(ses) || !ses.IsSubmitted()) return;
    const auto domain = OwnDomain(ses, ses.Param(ses.Param("elid").empty() ? "name" : "elid"));
    domain->Origin = Caller(ses);
    domain->Post();
  }
};

/// What isn't the master's is missing to it. Else it would delete that zone, or take it for a fresh copy of its own.
/// Once the master has moved, a copy can't be fetched anew: it is deleted, and made again with the new address.
struct EventMasterAsks : tvo_api::Event {
  using Check = bool (*)(const Session& ses, const std::string& name);
  EventMasterAsks(const char* function, Check may) : Event(function, "tvodns_slave", Before, ""), may_(may) {}

  void BeforeExecute(Session& ses) const override {
    if (IsFromMaster(ses) && !may_(ses, ses.Param("elid"))) throw axo_err::Missed("domain", ses.Param("elid"));
  }

 private:
  const Check may_;
};

/// The customers of a server that is lost come to the one that keeps copies of its zones, and that would go on leading
/// everybody to the old addresses. Copies stand in no list, so nobody could delete them before.
struct EventCopyGivesWay : tvo_api::Event {
  EventCopyGivesWay() : Event("domain.edit", "tvodns_copy", Before, "") {}

  void BeforeExecute(Session& ses) const override {
    std::string name = ses.Param("name");
    if (!ses.IsSubmitted() || !ses.Param("elid").empty() || ses.Param("dtype") == "slave" ||
        !test::Trim<&test::Domain>(name) || !tvo_api::MayGiveNames(ses))
      return;
    const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    auto view = OpenView();
    if (!domain->FindByName(name) || !domain->IsSlave() || !view.SelectZone(name)) return;
    if (!HaveGone(view.GetMasterIP(), name, false)) return;
    AXO_LOG(logger, INFO, "The copy of '%s' gives way to a zone of this server", name.c_str());
    tvo_api::Submit("domain.delete", {{"elid", name}});
  }
};

// The list that earlier versions kept.

bool EditSlaveServer(const std::string& url, const std::string& user, const std::string& password) {
  try {
    tvo_api::Submit("slaveserver.edit", {{"url", url}, {"username", user}, {"password", password}, {"sync", "on"}});
    return true;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to convert slave server on url '%s': %s", url.c_str(), error.what());
    return false;
  }
}

void FixSlaveManagement() {
  if (axo_cf::GetParam("SlaveNSManagement") == "core") return;
  AXO_LOG(logger, EXTINFO, "Now we should convert DNS slave nameservers to Axoframe management");
  StringSet known;
  try {
    const auto list = tvo_api::InternalCall("slaveserver");
    for (const auto& name : list.GetNodes("/doc/elem/name")) known.insert(name.Str());
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to get information about Axoframe slave nameservers: %s", error.what());
    return;
  }
  bool all = true;
  for (auto rows = tvo_db::GetCache()->Query("SELECT * FROM slave_ns"); !rows->Eof(); rows->Next()) {
    const std::string url = rows->AsString("name"), user = rows->AsString("username");
    if (!known.contains(user + '@' + url) && !EditSlaveServer(url, user, tvo_db::Decode(rows->AsString("password"))))
      all = false;
  }
  if (all) axo_cf::SetParam("SlaveNSManagement", "core");
}

TVO_MODULE(dnsslaves, "dnsdomain periodic") {
  if (!tvo_api::HasFeature("dns")) return;
  new SlaveServers;
  axo_cf::AddParam("SlaveFollowPeriod", "60");
  new FollowAddresses;
  periodic::RegisterAction("slaveserver.follow", "", "SlaveFollowPeriod");
  new tvo_dns::LocalFunction("slaveserver.byns", TellSlaves);
  new tvo_dns::LocalFunction("slaveserver.domainbyns", TellZones);
  new tvo_dns::LocalFunction("slaveserver.synced", EndSync);
  new EventMasterEdits;
  new EventCopyGivesWay;
  new EventMasterAsks("domain.delete", BelongsToMaster);
  new EventMasterAsks("domain.refresh", IsMastersZone);
  tvo_dns::OnZoneEvent(FollowZone);
}

TVO_MODULE(dnsnsfix, "dnsslaves axo:services") {
  if (!tvo_api::HasFeature("dns")) return;
  axo_cf::AddParam("SlaveNSManagement", "");
  FixSlaveManagement();
}

}  // namespace

StringMap SlaveUrls() {
  StringMap urls;
  for (auto rows = tvo_db::GetCache()->Query("SELECT id, url FROM core_slaveserver"); !rows->Eof(); rows->Next())
    urls[rows->AsString(0)] = rows->AsString(1);
  return urls;
}

StringMap StatusOnSlaves(const std::string& zone, const StringMap& urls, bool grouped) {
  StringMap states;
  for (axo_file::Dir dir(tvo_dns::SlaveStatusDir(zone), axo_file::IgnoreMissed); dir.Read();) {
    const std::string status = axo_file::ReadE(dir.FullName());
    if (!IsNumber(dir.name()) || !IsNumber(status)) continue;  // one that is being written, or removed
    const auto slave = urls.find(dir.name());
    const std::string url = slave == urls.end() ? "" : slave->second;
    grouped ? str::inpl::Append(states[status], url, ", ") : states[url] = status;
  }
  return states;
}

void GetStatusOnSlaves(std::map<std::string, StringMap>& zones, bool grouped) {
  const StringMap urls = SlaveUrls();
  for (axo_file::Dir dir(StatusFolder, axo_file::IgnoreMissed); dir.Read();) {
    const std::string zone = str::Replace(dir.name(), "%2F", "/");
    if (!dir.Info(true).IsDir() || !test::Const<&test::Domain>(zone)) continue;
    if (StringMap states = StatusOnSlaves(zone, urls, grouped); !states.empty()) zones[zone] = std::move(states);
  }
}

}  // namespace tvopriv_action_dns
