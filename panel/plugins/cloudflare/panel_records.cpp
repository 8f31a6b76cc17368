// Records of the panel's own zones: those that a partial zone needs, and the changes that a full one has to follow.
#include <libaxo/axolog.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/action.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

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

/// Whose the zone is, if Cloudflare has the panel's records of it; else empty.
std::string MirroredFor(const std::string& zone) {
  const auto domain = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>();
  if (!cloudflare_common::HasHostApiKey() || !domain->FindByName(zone)) return "";
  if (domain->Status == "off" || domain->Type == "partial" || !domain->AutoRecords) return "";
  return tvo_db::GetCache()->Get<tvo_db::User>(domain->User.AsString())->Name;
}

/// Whether Cloudflare serves such records.
bool IsTaken(StringMap& record) {
  static const StringSet types = {"a", "aaaa", "cname", "mx", "ns", "srv", "txt"};
  if (!types.contains(record["rtype"])) return false;
  if (record["rtype"] != "txt" || test::AsciiPrintable(record["value"])) return true;
  AXO_LOG(logger, WARNING, "%s", "TXT value for CF must be ASCII. Skip it.");
  return false;
}

struct EventCFRecordEdit : tvo_api::Event {
  EventCFRecordEdit() : Event("domain.record.edit", "cf_record_edit", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const std::string zone = ses.Param("plid"), owner = MirroredFor(zone), former = ses.Param("elid");
    if (owner.empty()) return;
    const auto saved = ses.xml.GetNode("/doc/id");
    const std::string key = saved ? saved.Str() : former;
    try {
      // The whole record: who changes one often sends only what is new.
      StringMap record;
      if (!cloudflare_common::GetRecordForm(ses, key, zone, former.empty() ? key : former, record)) return;
      if (!IsTaken(record)) return;
      record["su"] = owner;
      std::string query;
      cloudflare_common::ParamsToQuery(record, query);
      AXO_DEBUG(logger, "CF record query '%s'", query.c_str());
      // Until the commit all zones are locked.
      new axo_job::CallOnCommit("cloudflare.records.edit", query);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Cloudflare isn't told of the record '%s': %s", key.c_str(), error.what());
    }
  }
};

/// Deletes a record there first: what Cloudflare goes on serving must stay here too. Throws unless it is the caller's.
void DeleteThere(const Session& ses, const std::string& key) {
  const std::string zone = ses.Param("plid"), owner = MirroredFor(zone);
  if (owner.empty() || !tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>()->FindByRkey(key)) return;
  tvo_api::Fetch(ses, "domain.record.edit", {{"plid", zone}, {"elid", key}});  // the panel's own check comes later
  tvo_api::Submit("cloudflare.records.delete",
                  {{"plid", zone}, {"elid", axo_session::AppendElid("", key)}, {"su", owner}});
}

struct EventCFRecordDelete : tvo_api::Event {
  EventCFRecordDelete() : Event("domain.record.delete.one", "cf_record_delete", After, "") {}

  void BeforeExecute(Session& ses) const override { DeleteThere(ses, ses.Param("elid")); }
};

/// The panel's own deletion of the first record locks all zones, so all are deleted there before.
struct EventCFRecordsDelete : tvo_api::Event {
  EventCFRecordsDelete() : Event("domain.record.delete", "cf_records_delete", After, "") {}

  void BeforeExecute(Session& ses) const override {
    StringVector keys;
    axo_session::SplitElid(ses.Param("elid"), keys);
    for (const auto& key : keys) {
      DeleteThere(ses, key);
      tvo_db::GetCache()->Commit();  // it is gone there, and others want to write while Cloudflare is asked
    }
  }
};

}  // namespace

void MakeRecordEvents() {
  new EventCFRecordEdit;
  new EventCFRecordDelete;
  new EventCFRecordsDelete;
}

}  // namespace tvopriv_cloudflare
