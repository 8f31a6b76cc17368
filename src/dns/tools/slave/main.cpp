// sbin/tvodns_slave has the panels of the slave name servers make, fetch and delete their copies of zones. What fails
// on one of them becomes a problem of this panel, and the others get their turn.
#include <dns/slave_status.h>
#include <launcher/tvomain.h>
#include <libaxo/axoargs.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_dns.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <list>
#include <stdexcept>

namespace {

// Messages of this program go to the module "main"; tvomain sets up the log before the first of
// them.
axo_log::Module logger("main", "core");

using tvo_dns::SetStatus;
using tvo_dns::SlaveStatus;

// A wait starts at 5000 ms and shrinks by 500 ms each round, so a loop looks ten times (5000,
// 4500, down to 500) and sleeps 27.5 seconds in all before it gives up.
constexpr int FirstWait = 5000, WaitStep = 500;  // milliseconds

// One slave server with the client that talks to it. The id also names the slave's mark in the
// status folder of a zone, so whoever empties it must have used it for the mark and the report
// before.
struct SlaveInfo {
  explicit SlaveInfo(const axo_xml::XmlNode& row)
      : client(row.Text("url")),
        id(row.Text("id")),
        user(row.Text("username")),
        master(row.Text("master")),
        present_master(row.Text("present_master")) {
    client.AddParam("authinfo", user + ':' + row.Text("password"));
    client.AddParam("tvodns_slave", "on");
    client.AddParam("known_master", master);
    client.UnavailableTimeout(3600);
  }

  axo_client::Remote client;
  std::string id;  // empty once it has failed
  std::string user;
  std::string master;          // by which address it knows this server
  // Delete sends this one, while Sync compares the other with the address it is given.
  std::string present_master;  // which one that has now
};
using Slaves = std::list<SlaveInfo>;

/// A zone as the slaves are told of it.
struct Zone {
  std::string domain, master, dnssecstatus;
  bool may_have_moved = false;  // an administrator has all zones sent, as from a server that was set up anew
};

// Each run asks the panel anew; a namespace without slaves gives an empty list, and the loops over
// it then do nothing.
Slaves LoadSlaves(axo_client::Client& local, const std::string& name_space) {
  Slaves slaves;
  const auto answer = local.Query("func=slaveserver.byns&namespace=?", name_space);
  for (const auto& row : answer.elems()) slaves.emplace_back(row);
  return slaves;
}

// Registers a problem whose id joins the domain and `whose` with "#", as in "example.com#7", so
// each slave has its own problem for a zone. What the caller puts in `more` wins over the url, id
// and info set here, because insert leaves existing keys alone.
void Report(axo_client::Client& local, const std::string& type, const std::string& url, const std::string& domain,
            const std::string& whose, const std::string& info, StringMap more = {}) {
  more["param_domain"] = domain;
  more.insert({{"param_url", url}, {"id", str::Append(domain, whose, "#")}, {"info", info}});
  local.Query("func=problems.register&level=error&name=tvodns_slave&param_type=" + type + "&msg_desc=" + type, more);
}

/// `as` is "name" for a new zone, "elid" for one that the slave has.
void Send(SlaveInfo& slave, const std::string& as, const Zone& zone) {
  // Creating and changing are the same call and differ only in the parameter that carries the
  // domain. The values fill the question marks in order, so both lists must change together.
  slave.client.Query("func=domain.edit&sok=ok&dtype=slave&" + as + "=?&masterip=?&dnssecstatus=?&master_moved=?",
                     zone.domain, zone.master, zone.dnssecstatus, str::OnOff(zone.may_have_moved));
}

/// Whether the slave had it already.
bool CreateOrChange(SlaveInfo& slave, const Zone& zone) {
  // Tries to create first and takes the error "exists" as the answer that the slave has the zone,
  // which saves asking beforehand. Any other error goes to the caller, as does one from the second
  // Send, which stands outside the try.
  try {
    Send(slave, "name", zone);
    return false;
  } catch (const axo_err::Error& error) {
    if (error.type() != "exists") throw;
  }
  Send(slave, "elid", zone);
  return true;
}

void Refresh(SlaveInfo& slave, const Zone& zone) {
  slave.client.Query("func=domain.refresh&elid=?&dnssecstatus=?&masterip=?", zone.domain, zone.dnssecstatus,
                     zone.master);
}

/// The zone's SOA as the server has it; empty when it doesn't answer.
std::string WaitForDomain(const std::string& server, const std::string& domain) {
  // The query needs the ASCII form of an international name; the log lines below show that form
  // too.
  const std::string name = str::puny::Encode(domain);
  // An answer without records counts as no answer, so a server that is up but hasn't loaded the
  // zone yet is asked again. The whole loop can take about half a minute, plus the time of the
  // queries.
  for (int wait = FirstWait; wait > 0; wait -= WaitStep) {
    std::list<axo_net::DomainRecord> records;
    // Only the first word of `server` is asked, should it list several addresses.
    if (axo_net::GetDomainRecords(str::CGetWord(server), name, axo_net::DomainRecordType::Soa, records) &&
        !records.empty()) {
      AXO_LOG(logger, EXTINFO, "Got SOA '%s'", records.front().value.c_str());
      return records.front().value;
    }
    AXO_LOG(logger, EXT, "Waiting for DNS server SOA '%s' update", name.c_str());
    axo_proc::Sleep(wait);
  }
  AXO_LOG(logger, WARNING, "Failed to get SOA for domain '%s'", name.c_str());
  return {};
}

// Polls the panel until its list of requests has no entry for that thread. After ten looks it
// throws, and Sync then ends before it has touched a slave.
void WaitForThread(axo_client::Client& client, const std::string& thread) {
  for (int wait = FirstWait; wait > 0; wait -= WaitStep) {
    if (!client.Query("func=request&filter=on&thread=?", thread).xml.GetNode("/doc/elem")) return;
    AXO_LOG(logger, EXT, "Waiting for manager thread '%s' will be finished", thread.c_str());
    axo_proc::Sleep(wait);
  }
  throw std::runtime_error("Infinit thread " + thread);
}

/// False when the slave refuses that too.
bool CreateAgain(SlaveInfo& slave, const Zone& zone, bool delete_first) {
  // The second chance of a slave that has refused a refresh. Whatever goes wrong with the deletion
  // is only logged, since the new creation decides the result.
  try {
    if (delete_first) slave.client.Query("func=domain.delete&elid=?&masterip=?", zone.domain, zone.master);
  } catch (const std::exception& error) {
    AXO_LOG(logger, EXTINFO, "Nothing to delete: %s", error.what());
  }
  try {
    Send(slave, "name", zone);
    // The mark is set only after Send has succeeded; on a refusal DoRefresh sets Failed instead.
    SetStatus(zone.domain, SlaveStatus::Accepted, slave.id);
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

// Asks each slave that still works to fetch the zone. One that refuses is offered the zone as a
// new one, after a deletion if its error was "missed", and is given up only when that fails as
// well.
void DoRefresh(axo_client::Client& local, Slaves& slaves, const Zone& zone) {
  for (SlaveInfo& slave : slaves) {
    // Follow calls this again for every change, and a slave that was given up must not be reported
    // each time.
    if (slave.id.empty()) continue;
    try {
      Refresh(slave, zone);
    } catch (const axo_err::Error& error) {
      if (CreateAgain(slave, zone, error.type() == "missed")) continue;
      Report(local, "refresh", slave.client.url(), zone.domain, slave.id, error.what());
      // The exchange hands the id to SetStatus and empties it in the slave, so the report has to
      // come before it.
      SetStatus(zone.domain, SlaveStatus::Failed, std::exchange(slave.id, {}));
    }
  }
}

// Callers use this before any slave has failed, while all ids are still there; an emptied id would
// name no slave.
void SetAll(const Slaves& slaves, const Zone& zone, SlaveStatus status) {
  for (const SlaveInfo& slave : slaves) SetStatus(zone.domain, status, slave.id);
}

/// Has the slaves fetch the zone for as long as it changes. Then nothing is in progress any more.
void Follow(axo_client::Client& local, Slaves& slaves, const Zone& zone, std::string soa) {
  // Ends when two readings in a row are equal. With serial 5 known and 6 read, the slaves refresh;
  // if 6 is read again, it is done. A server that falls silent gives an empty string, which counts
  // as one more change and then as standstill.
  for (std::string now; (now = WaitForDomain(zone.master, zone.domain)) != soa; soa = now)
    DoRefresh(local, slaves, zone);
  // Only marks that contain "1" go, so those with another status stay for the panel to show. A
  // folder that doesn't exist is no error.
  for (axo_file::Dir dir(tvo_dns::SlaveStatusDir(zone.domain), axo_file::IgnoreMissed); dir.Read();)
    if (axo_file::ReadE(dir.FullName()) == "1") axo_file::RemoveFile(dir.FullName());
}

void Create(axo_client::Client& local, Slaves& slaves, const Zone& zone) {
  SetAll(slaves, zone, SlaveStatus::InProgress);
  // Read before the slaves are told. A change that comes while they are being told then differs
  // from this value, and Follow has them fetch it.
  const std::string soa = WaitForDomain(zone.master, zone.domain);
  for (SlaveInfo& slave : slaves) {
    try {
      // A slave that had the zone already stays in progress, and Follow clears that mark at the
      // end; a new copy is marked as accepted at once.
      SetStatus(zone.domain, CreateOrChange(slave, zone) ? SlaveStatus::InProgress : SlaveStatus::Accepted, slave.id);
    } catch (const axo_err::Error& error) {
      // Must come before the report, whose arguments empty the id. With it empty, DoRefresh passes
      // over this slave.
      SetStatus(zone.domain, SlaveStatus::Failed, slave.id);
      Report(local, "create", slave.client.url(), zone.domain, std::exchange(slave.id, {}), error.what());
    }
  }
  Follow(local, slaves, zone, soa);
}

/// The SOA once it has that serial number or a later one.
std::optional<std::string> WaitForSerial(const Zone& zone, long long wanted) {
  // Up to eleven readings with half a second between them, and each may itself wait for the server
  // to answer. After the last one the empty optional tells Update that the serial number is late.
  for (int attempt = 1;; ++attempt) {
    const std::string soa = WaitForDomain(zone.master, zone.domain);
    std::string rest = soa, serial;
    // The serial number is the third word of a SOA, after the server and the contact: "ns. admin.
    // 2030061501 3600" gives 2030061501.
    for (int word = 0; word < 3; ++word) serial = str::GetWord(rest);
    // A later number will do as well, as the zone may have changed again meanwhile: 2030061502
    // satisfies a wait for 2030061501.
    if (wanted <= str::Int64(serial)) return soa;
    if (attempt == 11) return {};
    axo_proc::Sleep(WaitStep);
  }
}

/// False when the serial number has not come.
bool Update(axo_client::Client& local, Slaves& slaves, const Zone& zone, const axo_args::Args& args) {
  SetAll(slaves, zone, SlaveStatus::InProgress);
  // Without a serial number to wait for, this empty value makes Follow take whatever SOA it reads
  // first as a change, so the slaves are refreshed at least once if the server answers.
  std::optional<std::string> soa = "";
  if (args->Has("serial")) {
    if (!(soa = WaitForSerial(zone, str::Int64(args["serial"])))) {
      SetAll(slaves, zone, SlaveStatus::Late);
      // The delay is this server's and not a slave's, so there is one report, with no URL and with
      // the namespace in place of a slave's id.
      Report(local, "update", "", zone.domain, args["namespace"], "");
      return false;
    }
    // Follow starts from the SOA found above and would see no change in it, so this refresh has to
    // be asked for here.
    DoRefresh(local, slaves, zone);
  }
  Follow(local, slaves, zone, *soa);
  return true;
}

/// A slave that can't be told keeps its mark, and is told again.
void Delete(axo_client::Client& local, Slaves& slaves, const std::string& domain) {
  // The zone has nothing but its name here, which is all that SetAll reads.
  SetAll(slaves, {domain}, SlaveStatus::InProgress);
  const std::string folder = tvo_dns::SlaveStatusDir(domain);
  for (SlaveInfo& slave : slaves) {
    try {
      slave.client.Query("func=domain.delete&elid=?&masterip=?", domain, slave.present_master);
    } catch (const axo_err::Error& error) {
      // "missed" means that the slave has no such zone, which is what was wanted, so its mark goes
      // too.
      if (error.type() != "missed") {
        Report(local, "delete", slave.client.url(), domain, slave.id, error.what());
        // Skips the removal of the mark below; the folder then isn't empty and stays as well.
        continue;
      }
    }
    axo_file::RemoveFile(folder + '/' + slave.id);
  }
  // Read finds nothing when the last mark is gone, and only then is the folder removed.
  if (!axo_file::Dir(folder).Read()) axo_file::Remove(folder);
}

void Sync(axo_client::Client& local, const axo_args::Args& args) {
  // Comes first, so that the lists of slaves and zones are read after that thread's work is done.
  if (args->Has("thread")) WaitForThread(local, args["thread"]);
  std::string url = args["sync"];
  // The value has the form user@url. GetWord cuts off the part before the first "@" and leaves the
  // rest in `url`. Both parts must match, because one server may be listed for several users.
  const std::string user = str::GetWord(url, '@');
  Slaves slaves = LoadSlaves(local, args["namespace"]);
  const auto slave =
      std::ranges::find_if(slaves, [&](const SlaveInfo& one) { return one.user == user && one.client.url() == url; });
  if (slave == slaves.end()) {
    AXO_LOG(logger, ERROR, "No slave nameserver found");
    throw std::runtime_error("Slave server '" + args["sync"] + "' not found");
  }

  const auto zones = local.Query("func=slaveserver.domainbyns&namespace=?", args["namespace"]);
  // Stays true when only single zones fail. It turns false for good once an error concerns the
  // access to the slave or the address, and the panel then isn't told that this slave is in step.
  bool lets_in = true;
  for (const auto& row : zones.elems()) {
    const Zone zone{row.Text("name"), args["master"], row.Text("dnssecstatus"), slave->master == args["master"]};
    try {
      SetStatus(zone.domain, SlaveStatus::InProgress, slave->id);
      // An edit alone doesn't make the slave fetch a zone that it has, while a new one needs no
      // refresh.
      if (CreateOrChange(*slave, zone)) Refresh(*slave, zone);  // it may have missed changes
      SetStatus(zone.domain, SlaveStatus::Accepted, slave->id);
    } catch (const axo_err::Error& error) {
      lets_in &= !StringSet{"client", "auth"}.contains(error.type()) && error.object() != "ip";
      SetStatus(zone.domain, SlaveStatus::Failed, slave->id);
      // tvomain adds the master's address to the reports of the other commands only, so it is
      // passed along here with the DNSSEC status.
      Report(local, "create", args["sync"], zone.domain, slave->id, error.what(),
             {{"param_masterip", zone.master}, {"dnssecstatus", zone.dnssecstatus}});
    }
  }
  if (lets_in) local.Query("func=slaveserver.synced&elid=?&master=?", slave->id, args["master"]);
}

void Describe(axo_args::Args& args) {
  args.AddOption("namespace", 'n', "DNS namespace to get slave server list from").SetRequired();
  args.AddOption("manager", 'm', "manager name to get slave server list and report result").SetRequired();
  args.AddOption("user", 'u', "manager user name that has started this command").SetDefault("root");
  args.AddOption("lang", 'l', "language to get error messages from remote server").SetParam();
  args.AddOption("thread", 'T', "manager thread id started this program. we will wait until it will finished")
      .SetParam();

  // Puts an option into the group "command", whose name later yields which of them was given. It
  // returns the option, so that a validator and suboptions can be added.
  const auto command = [&](const char* name, char letter, const char* help) -> auto& {
    return args.AddOption(name, letter, help).SetParam().SetGroup("command").SetRequired();
  };
  const axo_args::Args::Arg::Validator domain = [](std::string& name) { return test::Const<&test::Domain>(name); };
  auto& create = command("create", 'c', "create domain on slave servers").SetValidator(domain);
  auto& update = command("update", 'u', "update domain on slave servers").SetValidator(domain);
  // No domain validator, since the value is user@url.
  auto& sync = command("sync", 's', "sync domains from local namespace to slave");
  command("delete", 'd', "delete domain on slave servers").SetValidator(domain);
  for (auto* one : {&create, &update, &sync}) one->AddSuboption("master", 'M', "DNS namespace IP").SetRequired();
  update.AddSuboption("serial", 'S', "SOA serial value. we will wait until SOA serial will be equal or greater")
      .SetParam();
  for (auto* one : {&create, &update}) one->AddSuboption("dnssecstatus", 'D', "status DNSSEC").SetRequired();
}

}  // namespace

int tvomain(int argc, char** argv) {
  axo_args::Args args(
      "TVODNS domain management. It can be used to create,\nupdate or delete domain on slave nameservers");
  Describe(args);
  axo_log::Init("tvodns_slave", axo_log::INFO);
  if (args.Parse(argc, argv) > 0) args.Usage("");
  axo_client::Local local(args["manager"], "tvodns");
  if (args->Has("lang")) axo_client::DefaultLang(args["lang"]);
  local.AddParam("owner", args["user"]);

  const std::string command = args["command"];
  // The task is named by namespace and domain, such as "ns#example.com", but by the bare word for
  // a sync, which concerns no single domain. args[command] works because the command is also the
  // name of the option that holds the domain.
  axo_task::Emulate(argc, argv, command == "sync" ? command : str::Append(args["namespace"], args[command], "#"), "",
                    args["manager"]);
  if (command == "sync") {
    Sync(local, args);
  } else if (Slaves slaves = LoadSlaves(local, args["namespace"]); command == "delete") {
    Delete(local, slaves, args[command]);
  } else {
    const Zone zone{args[command], args["master"], args["dnssecstatus"]};
    local.AddParam("param_masterip", zone.master);
    if (command == "create") {
      Create(local, slaves, zone);
    } else if (!Update(local, slaves, zone, args)) {
      // A late serial number has been reported as a problem by now, so the program still ends with
      // 0, only without the closing log line.
      return 0;
    }
  }
  AXO_LOG(logger, INFO, "Finished");
  return 0;
}
