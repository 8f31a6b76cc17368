// Records of the panel's own zones: those that a partial zone needs, and the changes that a full one has to follow.
#include <libaxo/axolog.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread_state.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/action.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <chrono>
#include <ctime>
#include <mutex>

namespace cloudflare_common {

void DNSRecord(const RecordData& data, const std::string& user, const std::string& func) {
  StringMap params = {{"su", user}, {"plid", data.plid}, {"rtype", data.rtype}};
  params[data.rtype == "a" ? "ip" : "domain"] = data.value;
  if (func == "domain.record.edit") {
    params["name"] = data.name;
  } else {
    const bool whole = !data.name.empty() && !data.value.empty();
    const std::string key = data.name + (whole ? " " + str::Upper(data.rtype) + "  " : "") + data.value;
    params["elid"] = axo_session::AppendElid("", key);
  }
  tvo_api::Submit(func, params);
}

void CreateARecord(RecordData data, const std::string& user) {
  data.rtype = "a";
  DNSRecord(data, user, "domain.record.edit");
}

void CreateCnameRecord(RecordData data, const std::string& user) {
  data.rtype = "cname";
  DNSRecord(data, user, "domain.record.edit");
}

void DeleteARecord(RecordData data, const std::string& user) {
  data.rtype = "a";
  DNSRecord(data, user, "domain.record.delete");
}

void DeleteCnameRecord(RecordData data, const std::string& user) {
  data.rtype = "cname";
  DNSRecord(data, user, "domain.record.delete");
}

}  // namespace cloudflare_common

namespace tvopriv_cloudflare {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using tvo_api::Session;

using cloudflare_db::CFDomainCur;
using cloudflare_db::CFRecordChange;
using tvo_db::GetCache;

/// The zone's row, if Cloudflare has the panel's records of it; else null.
CFDomainCur Mirrored(const std::string& zone) {
  const auto domain = GetCache()->Get<cloudflare_db::CFDomain>();
  if (!cloudflare_common::HasHostApiKey() || !domain->FindByName(zone)) return nullptr;
  return domain->Status == "off" || domain->Type == "partial" || !domain->AutoRecords ? nullptr : domain;
}

std::string Owner(const CFDomainCur& domain) {
  return GetCache()->Get<tvo_db::User>(domain->User.AsString())->Name;
}

/// Whether Cloudflare serves such records.
bool IsTaken(StringMap& record) {
  static const StringSet types = {"a", "aaaa", "cname", "mx", "ns", "srv", "txt"};
  if (!types.contains(record["rtype"])) return false;
  if (record["rtype"] != "txt" || test::AsciiPrintable(record["value"])) return true;
  AXO_LOG(logger, WARNING, "%s", "TXT value for CF must be ASCII. Skip it.");
  return false;
}

constexpr long Day = 24 * 60 * 60;
constexpr std::chrono::seconds Patience(30);
std::timed_mutex telling;  // held while Cloudflare is told of a change

void SendChange(const std::string& former, StringMap& record) {
  cloudflare_common::AddTwin(former, record);
  try {
    tvo_api::Submit("cloudflare.records.edit", record);
  } catch (const axo_err::Error& error) {
    if (error.object() != cloudflare_common::RecordGone) throw;
    // Somebody has deleted it there, and perhaps made it anew.
    tvo_api::Submit("cloudflare.records.refresh", {{"plid", record["plid"]}, {"su", record["su"]}});
    const std::string proxied = record["proxied"];  // it stays hidden behind Cloudflare
    cloudflare_common::AddTwin(former, record);
    record.try_emplace("proxied", proxied);
    tvo_api::Submit("cloudflare.records.edit", record);
  }
}

/// Whether Cloudflare stumbles over just this change: it has done so for a day, and yet answers for the zone.
bool IsStuck(const CFRecordChange& change, StringMap& record) try {
  if (std::time(nullptr) - change.Noted < Day) return false;
  tvo_api::Submit("cloudflare.records.refresh", {{"plid", record["plid"]}, {"su", record["su"]}});
  return true;
} catch (const axo_thread::Aborted&) {
  throw;
} catch (const axo_err::Error&) {
  return false;
}

/// Tells the owner. What Cloudflare has kept of the record goes by its new key from now on: the next change is to
/// change or delete just that.
void GiveUp(const CFRecordChange& change, const std::string& zone, const axo_err::Error& error) {
  const std::string key = change.Rkey == "" ? change.Former : change.Rkey;
  if (const auto domain = GetCache()->Get<cloudflare_db::CFDomain>(); domain->FindByName(zone))
    cloudflare_common::LogRefusedRecord(domain, key, error);
  const auto kept = GetCache()->Get<cloudflare_db::CFDomainRecords>();
  if (key == change.Former || kept->FindByRkey(key) || !kept->FindByRkey(change.Former)) return;
  kept->Rkey = key;
  kept->Post();
}

/// Whether there was a change, and Cloudflare could be reached. Sites whose changes it refuses for the moment are added
/// to those that wait: the next change is one of another site.
bool TellNext(std::string& waiting) {
  const std::lock_guard lock(telling);
  const auto change = GetCache()->Get<CFRecordChange>();
  const std::string next = "SELECT MIN(id) FROM cloudflare_record_change WHERE webdomain NOT IN (" + waiting + ")";
  if (!change->Find(GetCache()->Query(next)->Str())) return false;
  StringMap record;
  for (const auto& [name, value] : str::Split<StringMap>(change->Fields, "&"))
    record[str::url::Decode(name)] = str::url::Decode(value);
  const bool deleted = change->Rkey == "";
  try {
    deleted ? void(tvo_api::Submit("cloudflare.records.delete", record)) : SendChange(change->Former, record);
  } catch (const axo_thread::Aborted&) {  // the panel ends
    throw;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Cloudflare isn't told of the record '%s': %s",
            (deleted ? change->Former : change->Rkey).AsString().c_str(), error.what());
    if (error.type() == cloudflare_common::Unreachable) {
      const bool answers = error.object() == cloudflare_common::UnreachableNow;
      if (!answers || !IsStuck(*change, record)) {
        str::inpl::Append(waiting, change->WebDomain.AsString(), ",");
        return answers;
      }
    }
    GiveUp(*change, record["plid"], error);
  }
  change->Delete();
  return true;
}

/// Drops the changes that have led to a record, of which Cloudflare doesn't know yet. Returns the key under which it
/// knows the record.
std::string Forget(const std::string& site, std::string key) {
  const auto change = GetCache()->Get<CFRecordChange>();
  for (const auto& id :
       GetCache()->Column("SELECT id FROM cloudflare_record_change WHERE webdomain=? ORDER BY id DESC", site))
    if (change->Find(id) && change->Rkey == key) {
      key = change->Former;
      change->Delete();
    }
  return key;
}

/// Nobody who changes a record waits for Cloudflare.
struct Tell : axo_job::SafeJob {
  void onCommit() override { TellOfRecords(); }
};

struct EventCFRecordEdit : tvo_api::Event {
  EventCFRecordEdit() : Event("domain.record.edit", "cf_record_edit", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const std::string zone = ses.Param("plid"), elid = ses.Param("elid");
    const auto domain = Mirrored(zone);
    if (!domain) return;
    const auto saved = ses.xml.GetNode("/doc/id");
    const std::string key = saved ? saved.Str() : elid, former = elid.empty() ? key : elid;
    // The whole record: who changes one often sends only what is new.
    StringMap record;
    try {
      if (!cloudflare_common::GetRecordForm(ses, key, zone, former, record) || !IsTaken(record)) return;
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Cloudflare isn't told of the record '%s': %s", key.c_str(), error.what());
      return;
    }
    record["su"] = Owner(domain);
    cloudflare_common::NoteChange(domain, key, former, record);
  }
};

/// Deletes a record there first: what Cloudflare goes on serving must stay here too. Throws unless it is the caller's.
void DeleteThere(const Session& ses, const std::string& key) {
  const std::string zone = ses.Param("plid");
  const auto domain = Mirrored(zone);
  if (!domain) return;
  const std::string site = domain->WebDomain.AsString();
  const bool changed = !GetCache()->Query("SELECT 1 FROM cloudflare_record_change WHERE webdomain=?", site)->Eof();
  const auto records = GetCache()->Get<cloudflare_db::CFDomainRecords>();
  if (!changed && !records->FindByRkey(key)) return;
  tvo_api::Fetch(ses, "domain.record.edit", {{"plid", zone}, {"elid", key}});  // the panel's own check comes later

  std::unique_lock lock(telling, std::defer_lock);
  if (changed && !lock.try_lock_for(Patience)) throw axo_err::Error("cloudflare", "dns_records");
  const std::string known = changed ? Forget(site, key) : key;
  if (records->FindByRkey(known))
    tvo_api::Submit("cloudflare.records.delete",
                    {{"plid", zone}, {"elid", axo_session::AppendElid("", known)}, {"su", Owner(domain)}});
}

struct EventCFRecordDelete : tvo_api::Event {
  EventCFRecordDelete() : Event("domain.record.delete.one", "cf_record_delete", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.conn.isInternal()) DeleteThere(ses, ses.Param("elid"));
  }

  /// In the midst of another request, which may still fail, nothing is deleted there.
  void AfterExecute(Session& ses) const override {
    if (!ses.conn.isInternal()) return;
    const std::string zone = ses.Param("plid"), key = ses.Param("elid");
    if (const auto domain = Mirrored(zone))
      cloudflare_common::NoteChange(
          domain, "", key, {{"plid", zone}, {"elid", axo_session::AppendElid("", key)}, {"su", Owner(domain)}});
  }
};

/// The panel's own deletion of the first record locks all zones, so all are deleted there before.
struct EventCFRecordsDelete : tvo_api::Event {
  EventCFRecordsDelete() : Event("domain.record.delete", "cf_records_delete", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ses.conn.isInternal()) return;
    StringVector keys;
    axo_session::SplitElid(ses.Param("elid"), keys);
    for (const auto& key : keys) {
      DeleteThere(ses, key);
      tvo_db::GetCache()->Commit();  // it is gone there, and others want to write while Cloudflare is asked
    }
  }
};

}  // namespace

}  // namespace tvopriv_cloudflare

void cloudflare_common::NoteChange(const CFDomainCur& domain, const std::string& key, const std::string& former,
                                   const StringMap& record) {
  std::string fields;
  ParamsToQuery(record, fields);
  const auto change = tvo_db::GetCache()->Get<cloudflare_db::CFRecordChange>();
  change->New();
  change->WebDomain = domain->WebDomain;
  change->Rkey = key;
  change->Former = former;
  change->Fields = fields;
  change->Noted = std::time(nullptr);
  change->Post();
  new tvopriv_cloudflare::Tell;
}

namespace tvopriv_cloudflare {

void TellOfRecords() {
  try {
    axo_thread::GetAutoThreadList().Start(RecordsThread, [] {
      std::string waiting = "0";
      for (bool more = true; more;)
        Unit([&more, &waiting] {
          more = false;  // also when this fails
          more = TellNext(waiting);
        })();
    });
  } catch (const axo_err::Exists&) {  // it is at it, and the periodic call finds what it has just missed
  }
}

void MakeRecordEvents() {
  new EventCFRecordEdit;
  new EventCFRecordDelete;
  new EventCFRecordsDelete;
}

}  // namespace tvopriv_cloudflare
