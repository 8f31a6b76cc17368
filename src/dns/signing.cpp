/*
 * Keeps the panel's records of signed zones and starts the programs that make keys and sign. A
 * zone gets a row with status "queue" from View::Sign, and the signer starts with the commit;
 * GetDnssecInfo later reads keys and records from the tables. Database rows change at once, while
 * key files, pdnsutil orders and DS lookups wait for the commit as jobs. An update time of zero
 * marks a zone whose signer is still expected, which the check for urgent upkeep also counts as
 * overdue. BIND and PowerDNS part ways at SignsItself: the one has key folders and signed files to
 * remove, the other is given orders.
 */
#include <dns/change.h>
#include <dns/dns.h>
#include <dns/signing.h>
#include <libaxo/axoclient.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

#include <atomic>
#include <functional>

namespace tvo_dns {
namespace {

// One row ties a parameter's name and standard value to its field in DnssecParam. Registering,
// reading and storing all loop over this table, so a new setting needs only a row here, and a
// check in StoreDnssecParam.
const struct {
  const char *name, *standard;
  std::string DnssecParam::*member;
} settings[] = {{"DnssecAlgorithm", "13", &DnssecParam::algorithm},
                {"DnssecKskSize", "0", &DnssecParam::ksk_size},
                {"DnssecKskPeriod", "12", &DnssecParam::ksk_period},
                {"DnssecZskSize", "0", &DnssecParam::zsk_size},
                {"DnssecZskPeriod", "3", &DnssecParam::zsk_period}};

// Works on a copy, so that the fault carries the value as it was given. The range is checked in 64
// bits before str::Int reads the number again; with 2 to 120, "1" and "121" throw and "12" stays
// "12".
void CheckNumber(std::string& value, int least, int most, const char* fault) {
  std::string digits = value;
  if (!test::Trim<&test::Numeric>(digits) || str::Int64(digits) < least || str::Int64(digits) > most)
    throw Fail(fault, value);
  value = str::Str(str::Int(digits));
}

/// Whether zones can't wait for the next night: another name server has their keys, or their signatures may have run
/// out while this machine was off, or came back as it was weeks ago.
bool IsUpkeepUrgent() {
  // The moment that lies OverlapDays less LeastOverlapDays before now. Rows with an older update
  // time are late, and so are signed ones that ExpectSigner has set to zero; those in "queue"
  // don't count.
  const std::string late = str::Str(long(axo_date::DateTime().AddDays(LeastOverlapDays - OverlapDays)));
  return !SignedElsewhere().empty() ||
         (!CurrentServer().SignsItself() &&
          !Rows<DnssecDomainTable>("status IN ('signed', 'protected') AND type='master' AND update_time<" + late)
               .empty());
}

/// Without it signatures run out after six weeks.
void ScheduleUpkeep() {
  // Both kinds are gone through, so that a change of the name server, or DNSSEC switched off, also
  // removes the job of the other one. At most one kind is scheduled.
  for (const std::string kind : {"named", "pdns"}) {
    // Schedule and Remove get the same text. If its wording changes, jobs scheduled under the old
    // wording are no longer the ones named to Remove.
    const std::string command =
        axo_file::GetCurrentDir() + "/sbin/tvodns_dnssec --driver " + kind + " --manager " + tvo_api::GetAxoName();
    if (axo_cf::FindOption("DNSSEC") && axo_cf::GetParam("DNS") == kind) {
      tvo_api::task::Schedule(command, tvo_api::task::Daily(), "Renew the keys and signatures of domains");
      if (IsUpkeepUrgent())
        axo_task::LongTask("sbin/tvodns_dnssec", "upkeep", "dns_upkeep")
            .SetParams({"--driver", kind, "--manager", tvo_api::GetAxoName()})
            .Start(axo_task::Now | axo_task::Reenter);
    } else {
      tvo_api::task::Remove(command);
    }
  }
}

axo_task::LongTask Signer(const ZoneId& id, StringVector arguments) {
  arguments.insert(arguments.begin(), {"--driver", id.server->kind, "--zone", id.name, "--view", id.view});
  // A change of all zones has each signed anew: a thousand at once would take all memory.
  constexpr std::size_t Queues = 16;
  // The queue depends on the name alone, so the views of one zone share it. A hash of 35 gives 35
  // % 16 = 3, hence "sign3", which ToolTask turns into "dns_sign3".
  return ToolTask("tvodns_zonesigner", str::Format("sign%zu", std::hash<std::string>()(id.name) % Queues), arguments);
}

void RemoveSignatures(const ZoneId& id) {
  if (id.server->SignsItself()) {
    // The zone's id is captured by value, since the order runs at the commit, when the caller's
    // reference may be gone.
    Change::Get().AtCommit("end NSEC3 of '" + id.name + "'", [id] { Order({"pdnsutil", "unset-nsec3", id.name}); });
  } else {
    new axo_job::RemoveFile(id.SignedFile());
  }
}

/// The zones whose DS records a transaction wants looked up; a few runs of the tool do that for all of them.
class DsChecks : public axo_job::SafeJob {
 public:
  // Adds three strings for each zone: view, name and owner. onCommit cuts the list by count, so an
  // entry must keep exactly this length.
  static void Add(const ZoneId& id, const std::string& owner) {
    Database().GetRevision();  // the database commits first
    if (!current_) current_ = new DsChecks;
    current_->zones_.insert(current_->zones_.end(), {id.view, id.name, owner.empty() ? "root" : owner});
  }
  ~DsChecks() override { current_ = nullptr; }

 protected:
  // A run takes 600 strings, which is 200 zones. With 450 zones there are 1350 strings, and the
  // runs get 600, 600 and 150. The leading "--" keeps the tool from taking a view or name for an
  // option. The turn is shared by all threads, therefore atomic, and spreads the runs over eight
  // queues.
  void onCommit() override {
    constexpr size_t AtOnce = 3 * 200;
    // Where the way to the resolver is closed each takes seconds, and new zones can come faster.
    static std::atomic<unsigned> turn{0};
    for (size_t at = 0; at < zones_.size(); at += AtOnce) {
      StringVector arguments{"--"};
      arguments.insert(arguments.end(), zones_.begin() + at, zones_.begin() + std::min(at + AtOnce, zones_.size()));
      ToolTask("tvodns_dscheck", str::Format("dscheck%u", ++turn % 8), arguments)
          .Start(axo_task::Now | axo_task::Reenter);
    }
  }

 private:
  // The collection of this thread's transaction. The destructor sets it back to null, so that the
  // next transaction starts a new one instead of adding to a deleted object.
  static inline thread_local DsChecks* current_ = nullptr;
  StringVector zones_;
};

axo_date::DateTime TimeOf(const axo_db::LongField& seconds) {
  return axo_date::DateTime(static_cast<time_t>(static_cast<long long>(seconds)));
}

// Chooses one of two notices from the key signing keys. While none is published, it lists all
// their tags, as in "111, 222". Once 111 is published, a key 222 that is neither published nor
// active and has no NextKey gets the second notice, dated OverlapDays before its activation. Of
// several such keys the last one counts.
DnssecBannerInfo Notice(const std::vector<std::shared_ptr<DnssecKeyTable>>& keys) {
  DnssecBannerInfo all{.shown = true, .name = "dnssec_banner_all_ds_records"}, pending;
  for (const auto& key : keys) {
    if (key->Type != "ksk") continue;
    str::inpl::Append(all.value, key->KeyTag.AsString(), ", ");
    if (key->Published) all.shown = false;
    if (!key->Published && !key->Active && !key->NextKey)
      pending = {true, "dnssec_banner_new_ds_records", key->KeyTag.AsString(),
                 TimeOf(key->ActivateTime).AddDays(-OverlapDays)};
  }
  return all.shown && !all.value.empty() ? all : pending;
}

}  // namespace

// The caller's arguments come last because those of DsChecks begin with "--", after which
// "--manager" would no longer be read as an option. The queue's name is cut after FileName, which
// makes three characters of each "/"; with "dns_" it has at most 204, within the usual limit of
// 255 for a folder's name. The task is returned unstarted.
axo_task::LongTask ToolTask(const std::string& tool, const std::string& queue, const StringVector& arguments) {
  StringVector all{"--manager", tvo_api::GetAxoName()};
  all.insert(all.end(), arguments.begin(), arguments.end());
  // Each is a task of its own: one that runs already has read the zone as it was before. A queue is a folder.
  axo_task::LongTask task("sbin/" + tool, str::hex::Encode(str::Random(8)), "dns_" + FileName(queue).substr(0, 200));
  return task.SetParams(all);
}

void InitDnssec() {
  for (const auto& setting : settings) axo_cf::AddParam(setting.name, &test::Numeric, setting.standard);
  axo_cf::AddParam("DnssecResolver", &test::Ip, "9.9.9.9");
  axo_client::ParamHide("private_key");
  ScheduleUpkeep();
}

SignedZone FindSigned(const ZoneId& id) {
  const auto zone = Database().Get<DnssecDomainTable>();
  zone->FindZone(id.view, id.name);
  return zone;
}

// An existing row is written over, its published mark included. Keys in the tables aren't touched,
// so a caller that wants a fresh start must drop them first, as Sign does.
SignedZone StoreSigned(const ZoneId& id, const std::string& owner, const std::string& status) {
  const SignedZone zone = FindSigned(id);
  if (zone->Eof()) zone->New();
  zone->User = owner;
  zone->Domain = id.name;
  zone->ViewName = id.view;
  zone->Type = "master";
  zone->Status = status;
  zone->HasDefaultView = id.view == DefaultViewName;
  zone->HasNsec3 = true;
  zone->Published = false;
  zone->MaxTtl = str::Int(GetDefaultTTL());
  zone->OriginalFile = id.MasterFile();
  zone->SignedFile = id.SignedFile();
  zone->UpdateTime = 0;
  zone->Post();
  if (status != "off") ForgetSlaveSignatures(id);
  return zone;
}

// A zone in "queue" counts too: it has no signatures yet, but is meant to get them.
bool NeedsSigner(const ZoneId& id) {
  if (id.server->SignsItself()) return false;
  const SignedZone zone = FindSigned(id);
  return !zone->Eof() && zone->Status != "off";
}

void ExpectSigner(const ZoneId& id) {
  const SignedZone zone = FindSigned(id);
  if (zone->UpdateTime <= 0) return;  // it is expected already, or the zone's keys are yet to come
  zone->UpdateTime = 0;
  zone->Post();
}

// Each field that isn't empty becomes an option, as "--action new --key SOA --type SOA". Looking
// up a missing field with [] adds an empty one to the copy, which the loop then leaves out.
void StartResign(const ZoneId& id, const StringMap& record, axo_task::StartMode when) {
  StringMap fields = record;
  // Nothing is ever undone of the SOA.
  if (fields["action"].empty() || fields["key"].empty() || fields["type"] == "SOA")
    fields = {{"action", "new"}, {"key", "SOA"}, {"type", "SOA"}};
  // Comes after the replacement by the SOA, which has no TTL of its own and needs this one.
  if (fields["ttl"].empty()) fields["ttl"] = GetDefaultTTL();
  StringVector arguments{"--doresign"};
  for (const auto& [name, value] : fields)
    if (!value.empty()) arguments.insert(arguments.end(), {"--" + name, value});
  Signer(id, arguments).Start(when | axo_task::Reenter);
}

// Finds the keys through the zone's row, so it has to run before that row is deleted.
void DropKeys(const ZoneId& id, const SignedZone& zone) {
  Change& change = Change::Get();
  if (!id.server->SignsItself()) new axo_job::RemoveFile(id.KeyFolder());
  for (const auto& key : Rows<DnssecKeyTable>(zone->Own())) {
    // One by one, for PowerDNS drops all keys only of a zone that it still has.
    if (id.server->SignsItself())
      change.AtCommit("remove a key of '" + id.name + "'", [id, number = key->Identifier.AsString()] {
        Order({"pdnsutil", "remove-zone-key", id.name, number});
      });
    // The row goes at once, but the order for the commit still needs its identifier; that is why
    // the lambda holds it as a string.
    key->Delete();
  }
}

void Unsign(const ZoneId& id, const SignedZone& zone) {
  Change& change = Change::Get();
  // Posted before anything else, so that NeedsSigner already says no for this zone during the
  // steps below.
  zone->Status = "off";
  zone->Published = false;
  zone->Post();
  zone->DelBanner("dnssec_banner_unpublished");
  change.ServeSigned(id, false);
  change.Renew(id);
  DropKeys(id, zone);
  RemoveSignatures(id);
}

// The server.

DnssecParam Connection::GetDnssecParam() const {
  const auto has = [](const char* tool) { return !axo_file::GetFullPath(tool).empty(); };
  DnssecParam param;
  // BIND needs both tools, one for the keys and one for the signatures; for PowerDNS pdnsutil does
  // both.
  param.usable = server_->SignsItself() ? has("pdnsutil") : has("dnssec-keygen") && has("dnssec-signzone");
  for (const auto& setting : settings) param.*setting.member = axo_cf::GetParam(setting.name);
  return param;
}

// All checks come before the first SetParam, so a bad value leaves every parameter as it was.
void Connection::StoreDnssecParam(const DnssecParam& given) const {
  DnssecParam param = given;
  GetAlgorithmName(server_->kind, param.algorithm);
  for (std::string* period : {&param.ksk_period, &param.zsk_period}) CheckNumber(*period, 2, 120, "key_period");
  // An algorithm without a choice of size gets "0", whatever was given. The cast to void is needed
  // because CheckNumber returns nothing, and both branches must have the same type.
  for (std::string* size : {&param.ksk_size, &param.zsk_size})
    HaveAlgorithmSize(param.algorithm) ? CheckNumber(*size, 1024, 4096, "key_size") : void(*size = "0");
  for (const auto& setting : settings)
    if (param.*setting.member != axo_cf::GetParam(setting.name)) axo_cf::SetParam(setting.name, param.*setting.member);
}

void Connection::EnableDnssec(const DnssecParam& param) const {
  if (!GetDnssecParam().usable) throw Fail("dnssec_tools", "");
  StoreDnssecParam(param);
  axo_cf::SetOption("DNSSEC", true);
  // Reads the option DNSSEC, so it must follow SetOption; called earlier it would remove the job
  // instead of scheduling it.
  ScheduleUpkeep();
}

void Connection::DisableDnssec() const {
  LockZones();
  for (const auto& zone : Rows<DnssecDomainTable>("status<>'off'")) {
    const std::string name = zone->Domain, owner = zone->User;
    View view(*server_, zone->ViewName);
    // Asked before RemoveKeys, which deletes the rows that hold the answer. Only zones with
    // published keys can have DS records at their parent that are worth a lookup.
    const bool published = view.HasPublishedKeys(name);
    view.RemoveKeys(name);
    if (published) view.CheckDsRecords(name, owner);
  }
  axo_cf::SetOption("DNSSEC", false);
  ScheduleUpkeep();
}

// A zone.

std::string View::GetDnssecStatus() const {
  const SignedZone zone = FindSigned(Selected());
  return zone->Eof() ? "off" : zone->Status.AsString();
}

// Clears the tables, keys and signatures without renewing what is served, unlike RemoveKeys. A
// zone that is "off" has lost its keys in Unsign, so only its row is left to delete.
void View::DeleteDnssecDomain() {
  const SignedZone zone = FindSigned(Selected());
  if (zone->Eof()) return;
  if (zone->Status != "off") {
    DropKeys(Selected(), zone);
    RemoveSignatures(Selected());
  }
  zone->Delete();
}

void View::Sign(const std::string& name, const std::string& owner) {
  LockZones();
  Assert(name);
  if (isUsingDnssec()) return;
  const ZoneId& id = Selected();
  Change::Get().Accept(id);  // the signer needs a file of ours
  // Leftovers of an earlier signing must go before StoreSigned makes the row anew, or their keys
  // would belong to a zone that is to get new ones.
  DeleteDnssecDomain();
  StoreSigned(id, owner, "queue");
  const DnssecParam param = Connect("").GetDnssecParam();
  Signer(id, {"--dosign", "--algorithm", param.algorithm, "--ksksize", param.ksk_size, "--kskperiod", param.ksk_period,
              "--zsksize", param.zsk_size, "--zskperiod", param.zsk_period})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

// The zone is the selected name in the given view, which needn't be the selected view. BIND's
// zones go on to the signer through the Change; a zone that is "off" or has no row is left alone.
void View::Resign(const std::string& view, const StringMap& record) {
  const ZoneId id{zone_->server, view, Selected().name};
  Change& change = Change::Get();
  const SignedZone zone = FindSigned(id);
  if (zone->Eof() || zone->Status == "off") return;
  if (zone->HasKeys()) zone->EndRestore();
  if (!id.server->SignsItself()) return change.Resign(id, record);

  // PowerDNS has only to hear of keys that a backup brought.
  if (zone->Status != "queue" || !zone->HasKeys()) return;
  zone->Status = zone->SignedStatus();
  zone->Post();
  change.Renew(id);
}

void View::RemoveKeys(const std::string& name) {
  LockZones();
  const SignedZone zone = FindSigned(Named(name));
  if (zone->Eof()) return;
  if (zone->Status != "off" && SelectZone(name)) Unsign(Selected(), zone);
  // Unsign leaves the row in place, so it is deleted here, and only after Unsign has used it.
  zone->Delete();
}

bool View::HasPublishedKeys(const std::string& name) const {
  const SignedZone zone = FindSigned(Named(name));
  return !zone->Eof() && Database().Get<DnssecKeyTable>()->DbFind(zone->Own() + " AND published='on'");
}

// Marks only the key signing keys, as the parent's DS records refer to those. A zone still in
// "queue" keeps that status; just "signed" becomes "protected".
void View::PublishDnssecDomain(const std::string& name) {
  const SignedZone zone = FindSigned(Named(name));
  if (zone->Eof() || !zone->HasKeys()) return;
  for (const auto& key : Rows<DnssecKeyTable>(zone->Own() + " AND type='ksk'")) {
    key->Published = true;
    key->Post();
  }
  zone->Published = true;
  if (zone->Status == "signed") zone->Status = "protected";
  zone->Post();
  zone->DelBanner("dnssec_banner_unpublished");
}

void View::GetDnssecInfo(const std::string& name, DnssecInfo& info) const {
  // Clears what the caller passed in, so that nothing of another zone remains when this one has no
  // row.
  info = {.status = "off"};
  const SignedZone zone = FindSigned(Named(name));
  if (zone->Eof()) return;
  info.status = zone->Status.AsString();
  const auto keys = Rows<DnssecKeyTable>(zone->Own());
  info.notice = Notice(keys);
  for (const auto& key : keys) {
    // Only active keys fill the two summaries, and a later one replaces an earlier one of its
    // type. The records below are listed for every key, so those of a coming key can be seen
    // before it is active.
    if (key->Active) {
      DnssecInfo::Key& shown = key->Type == "ksk" ? info.ksk : info.zsk;
      shown = {key->KeyTag.AsString(), key->Algorithm, key->Size, key->Period, TimeOf(key->InactiveTime)};
    }
    for (const auto& record : Rows<DnssecRecordTable>("core_dnssec_key=" + key->Id)) {
      const auto number = [](const std::string& text) { return static_cast<int>(str::Int(text)); };
      if (record->RecordName == "DS") {
        info.ds_records.push_back({record->KeyTag, record->Algorithm, number(record->DigestType), record->Data});
      } else {
        info.dnskey_records.push_back({key->Id, record->KeyTag, number(record->Flags), number(record->Protocol),
                                       record->Algorithm, record->Data, key->Type});
      }
    }
  }
}

// Only notes the zone; the lookup starts after the commit. It needs no signing row, so
// DisableDnssec can call it when RemoveKeys has deleted that.
void View::CheckDsRecords(const std::string& name, const std::string& owner) {
  DsChecks::Add(Named(name), owner);
}

}  // namespace tvo_dns
