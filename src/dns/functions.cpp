// What the signing tools ask of the panel. They only read the tables themselves.
#include <dns/change.h>
#include <dns/dns.h>
#include <dns/local_function.h>
#include <dns/signing.h>
#include <libaxo/axolog.h>
#include <tvoapi/stdconfig.h>

#include <ctime>

namespace tvo_dns {
namespace {

axo_log::Module logger("dns", "core");

using tvo_api::Session;

/// Refuses a tool that works with keys which a backup's are just taking the place of.
SignedZone Checked(const SignedZone& zone) {
  if (zone->IsRestored()) throw Fail("dnssec_keys", zone->Domain);
  return zone;
}

SignedZone ZoneById(const Session& ses) {
  LockZones();  // or what it reads may be older than a restore that has begun meanwhile
  return Checked(Database().Get<DnssecDomainTable>(ses.Param("core_dnssec_domain")));
}

// `view` is the name of the parameter that holds the view, since the tools don't all send it under
// the same one: Rollback reads "namespace", the others "view".
ZoneId NamedZone(const Session& ses, const char* view) {
  return {&CurrentServer(), ses.Param(view), ZoneName(ses.Param("domain"))};
}

SignedZone Existing(const ZoneId& id) {
  // Locked before the row is looked up, so that what is checked here still holds when the caller
  // changes it.
  LockZones();
  const SignedZone zone = FindSigned(id);
  if (zone->Eof()) throw axo_err::Missed("core_dnssec_domain", id.name);
  return Checked(zone);
}

/// Those of the columns that were sent.
void Fill(axo_db::CustomTable& row, const Session& ses, const StringVector& columns) {
  for (const auto& name : columns)
    if (!ses.Param(name).empty()) row.FieldByName(name)->Set(ses.Param(name));
  row.Post();
}

std::string Status(const Session& ses) {
  static const str::Enum known("off", "queue", "signed", "protected");
  if (!known.Has(ses.Param("status"))) throw axo_err::Value("status", ses.Param("status"));
  return ses.Param("status");
}

std::string Matches(const Session& ses, const std::string& column) {
  // The value goes in through the placeholder, but the column becomes part of the SQL as it
  // stands, so callers must pass a fixed name.
  return Database().Sql(" AND " + column + "=?", ses.Param(column));
}

void AddKey(Session& ses) {
  const auto key = Database().Get<DnssecKeyTable>();
  key->New();
  key->Domain = ZoneById(ses)->Id;
  Fill(*key, ses,
       {"identifier", "type", "active", "next_key", "published", "key_tag", "algorithm", "size", "period",
        "publish_time", "activate_time", "revoke_time", "inactive_time", "delete_time"});
  // The tool learns the new row's id, which it can't know before Fill has posted the row.
  ses.NewNode("id", key->Id.AsString());
}

void AddRecord(Session& ses) {
  const auto record = Database().Get<DnssecRecordTable>();
  record->New();
  record->Domain = ZoneById(ses)->Id;
  Fill(*record, ses,
       {"core_dnssec_key", "record_name", "key_tag", "flags", "protocol", "algorithm", "digest_type", "data"});
}

void ChangeKeys(Session& ses) {
  // A key tag picks its key whether active or not; a type alone picks the active keys of that
  // type.
  const std::string which = ses.Has("key_tag") ? Matches(ses, "key_tag") : Matches(ses, "type") + " AND active='on'";
  for (const auto& key : Rows<DnssecKeyTable>(ZoneById(ses)->Own() + which)) {
    // One that steps down late must outlast its signatures in others' caches all the same.
    if (key->Active && ses.Param("active") == "off")
      key->DeleteTime = std::max<long long>(key->DeleteTime, long(axo_date::DateTime().AddDays(LeastOverlapDays)));
    Fill(*key, ses, {"active", "published", "next_key"});
  }
}

// `which` is appended to the condition that selects the zone's own keys, so an empty one means all
// keys of this zone and of no other.
void DeleteKeys(const Session& ses, const std::string& which) {
  for (const auto& key : Rows<DnssecKeyTable>(ZoneById(ses)->Own() + which)) key->Delete();
}

void ChangeZone(Session& ses) {
  // Called for its check alone: an unknown status throws before anything is stored.
  if (ses.Has("status")) Status(ses);
  Fill(*ZoneById(ses), ses, {"status", "published", "update_time"});
}

/// The daily run tries again.
void NoteFailure(const SignedZone& zone, const std::string& banner) {
  zone->UpdateTime = 0;
  zone->Post();
  zone->AddBanner(banner, std::time(nullptr));
}

/// A tool is done with the zone.
void UpdateZone(Session& ses) {
  const ZoneId id = NamedZone(ses, "view");
  const SignedZone zone = Existing(id);
  const std::string status = Status(ses);
  const bool failed = ses.Checked("has_error");
  if (status == "off") {
    Unsign(id, zone);
  } else {
    // DNSSEC may have been turned off and on again while it worked.
    if (!failed && !zone->HasKeys()) throw Fail("dnssec_keys", id.name);
    zone->Status = status;
    zone->Post();
  }
  // A failed run ends here with its status stored, but the zone is neither renewed nor switched to
  // its signed file.
  if (failed) return NoteFailure(zone, "dnssec_banner_signed_error");
  for (const char* banner : {"dnssec_banner_signed_error", "dnssec_banner_resign_error"}) zone->DelBanner(banner);
  // A server that signs by itself needs just a new serial number, so that slaves fetch the zone;
  // for the others the signed file has to take the plain one's place. Both wait for the commit.
  if (status != "off") id.server->SignsItself() ? Change::Get().Renew(id) : Change::Get().ServeSigned(id, true);
}

/// "key" is that of the record as it is now; the other fields are what it was.
void UndoRecord(const Session& ses, const ZoneId& id) {
  const std::string action = ses.Param("action");
  // A change of the SOA is left as it is.
  if (str::Upper(ses.Param("type")) == "SOA" || ses.Param("key") == "SOA") return;
  const Connection server = Connect("");
  Zone zone = (id.view == DefaultViewName ? server.DefaultView() : server.GetView(id.view)).GetZone(id.name);
  // A deleted record has no key to be found by, so "del" goes on without the search.
  if (action != "del" && !zone.Find(ses.Param("key"))) return;  // it has changed again since
  if (action == "new") {
    zone.Delete();
  } else if (action == "edit" || action == "del") {
    RecordSmartPtr record = action == "del" ? zone.New(ses.Param("type")) : zone.Current();
    record.SetName(ses.Param("name")).SetTTL(ses.Param("ttl"));
    for (const char* field :
         {"addr", "prio", "wght", "port", "caa_tag", "caa_flags", "ds_key_tag", "ds_algorithm", "ds_digest_type"})
      if (ses.Has(field)) record.SetValue(field, ses.Param(field));
    zone.Post();
  }
  zone.Commit();
}

void Rollback(Session& ses) {
  const ZoneId id = NamedZone(ses, "namespace");
  const SignedZone zone = Existing(id);
  try {
    UndoRecord(ses, id);
  } catch (const axo_err::Error& error) {
    // The zone's state and the owner's banner matter even if the record can't be put back, so the
    // error ends here.
    AXO_LOG(logger, WARNING, "Can't undo the last change of '%s': %s", id.name.c_str(), error.what());
  }
  // The signing that the zone was queued for has failed, so it goes back to its signed state.
  // NoteFailure posts this together with the update time.
  if (zone->Status == "queue") zone->Status = zone->SignedStatus();
  NoteFailure(zone, "dnssec_banner_resign_error");
}

/// "found" says whether the parent has DS records of a zone that isn't signed.
void ReportDs(Session& ses) {
  const ZoneId id = NamedZone(ses, "view");
  // Nothing found and no row means nothing to do, which is settled without waiting for the lock.
  // Otherwise the row is read again under the lock, as it may have changed in between.
  if (!ses.Checked("found") && FindSigned(id)->Eof()) return;
  LockZones();
  const SignedZone zone = FindSigned(id);
  // The zone has been signed or queued since the search began, so DS records at its parent are no
  // cause for a warning.
  if (!zone->Eof() && zone->Status != "off") return;
  // The banner needs a row to belong to, so the zone gets one with the status "off".
  if (ses.Checked("found"))
    return StoreSigned(id, ses.Param("owner"), "off")->AddBanner("dnssec_banner_has_ds_records", std::time(nullptr));
  if (zone->Eof()) return;
  zone->DelBanner("dnssec_banner_has_ds_records");
  // With the status "off" the row was there for its banners, and it goes with the last one.
  // Another banner keeps it.
  if (Rows<DnssecBannerTable>(zone->Own()).empty()) zone->Delete();
}

void TellSettings(Session& ses) {
  const DnssecParam param = Connect("").GetDnssecParam();
  ses.NewNode("resolver", axo_cf::GetParam("DnssecResolver"));
  ses.NewNode("algorithm", param.algorithm);
  ses.NewNode("ksk_size", param.ksk_size);
  ses.NewNode("ksk_period", param.ksk_period);
  ses.NewNode("zsk_size", param.zsk_size);
  ses.NewNode("zsk_period", param.zsk_period);
}

/// Without "elid" it only names them.
void TakeOver(Session& ses) {
  LockZones();
  // "elid" is one of the ids listed below, so zones are taken over one to a request.
  if (ses.Has("elid")) return TakeSigningOver(Database().Get<DnssecDomainTable>(ses.Param("elid")));
  for (const auto& zone : SignedElsewhere()) ses.NewNode("zone", zone->Id.AsString());
}

}  // namespace

void AddDnssecFunctions() {
  const std::pair<const char*, LocalFunction::Body> changes[] = {
      {"dnssec.key.edit", AddKey},
      {"dnssec.record.edit", AddRecord},
      {"dnssec.key.change", ChangeKeys},
      {"dnssec.key.delete", [](Session& ses) { DeleteKeys(ses, Matches(ses, "key_tag")); }},
      {"dnssec.key.delete.all", [](Session& ses) { DeleteKeys(ses, ""); }},
      {"dnssec.domain.change", ChangeZone},
      {"dnssec.domain.update", UpdateZone},
      {"dnssec.banner.add",
       [](Session& ses) { ZoneById(ses)->AddBanner(ses.Param("banner"), str::Int64(ses.Param("datetime"))); }},
      {"dnssec.banner.delete", [](Session& ses) { ZoneById(ses)->DelBanner(ses.Param("banner_type")); }},
      {"dnssec.rollback", Rollback},
      {"dnssec.ds.report", ReportDs},
      {"dnssec.takeover", TakeOver},
      {"dnssec.notify", [](Session&) {}}};  // who knows the users hangs on it
  for (const auto& change : changes)
    new LocalFunction(change.first, [body = change.second](Session& ses) {
      body(ses);
      ses.Ok();
    });
  new LocalFunction("dnssec.settings", TellSettings);
}

}  // namespace tvo_dns
