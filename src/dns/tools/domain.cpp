/*
 * Carries what the drivers for BIND and PowerDNS share about one signed zone: its lock, its row,
 * and the steps that sign it, switch its keys and check them against the parent. State is read
 * from the database directly, while changes go to the panel as requests, many of them through
 * Call. The constructor takes the lock before it loads `info_`, which is a snapshot from then on.
 * SetDnssecStatus keeps the status in it up to date; `published` stays as it was loaded.
 */
#include <dns/server.h>
#include <dns/tools/tvodns_dnssec.h>
#include <libaxo/axojob.h>

DnssecDomain::DnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view)
    : db_(PanelDatabase(client)), client_(client) {
  axo_file::MkDir("var/dnssec");
  // The lock is named by the zone without its view, so work on the same name in two views takes
  // turns. It comes before the query, or the row could change between reading and locking.
  lock_.DoLock("var/dnssec/" + tvo_dns::FileName(tvo_dns::ZoneName(domain)), true);

  // Built once, for the query and for the error that names the missing row.
  const std::string condition = db_->Sql("domain=? AND view=?", domain, view);
  const auto found = db_->Query(
      "SELECT id, user, type, status, has_default_view, has_nsec3,  published, maxttl, original_file, signed_file, "
      "rollback FROM core_dnssec_domain WHERE " +
      condition);
  if (found->Eof()) throw axo_err::Error("no_dnssec_domain_found_in_db", "core_dnssec_domain", condition);
  axo_db::Query& row = *found;
  info_ = {.id = row["id"],
           .user = row["user"],
           .domain = domain,
           .view = view,
           .type = row["type"],
           .status = row["status"],
           .has_default_view = row["has_default_view"] == "on",
           .has_nsec3 = row["has_nsec3"] == "on",
           .published = row["published"] == "on",
           .maxttl = row.AsInt("maxttl"),
           .original_file = row["original_file"],
           .signed_file = row["signed_file"],
           .rollback = row["rollback"] == "on"};
}

// Telling the panel.

void DnssecDomain::Call(const std::string& function, StringMap params) {
  // `params` is the function's own copy, so callers needn't give the zone's id.
  params["core_dnssec_domain"] = info_.id;
  client_.Query("func=" + function, params);
}

void DnssecDomain::AddDnssecBanner(const std::string& banner) {
  Call("dnssec.banner.add", {{"banner", banner}, {"datetime", Seconds(axo_date::DateTime())}});
}

void DnssecDomain::DelDnssecBanner(const std::string& banner) {
  Call("dnssec.banner.delete", {{"banner_type", banner}});
}

std::string DnssecDomain::SetDnssecStatus(const std::string& status) {
  Call("dnssec.domain.change", {{"status", status}});
  // Reached only when the panel has accepted the change. The former status goes back to the
  // caller, who can tell from it whether the zone was in "queue" already.
  return std::exchange(info_.status, status);
}

void DnssecDomain::SetPublishedStatus(bool published) {
  DNS_TRACE();
  // Leaves `info_.published` alone, so CheckPublished goes on comparing with the value loaded at
  // the start.
  Call("dnssec.domain.change", {{"published", str::OnOff(published)}});
}

void DnssecDomain::SetUpdateTime(const axo_date::DateTime& time) {
  DNS_TRACE();
  Call("dnssec.domain.change", {{"update_time", Seconds(time)}});
}

// Finds the zone by name and view rather than by id, and doesn't touch the status in `info_`.
void DnssecDomain::DnssecDomainUpdate(const std::string& status, bool has_error) {
  client_.Query(
      "func=dnssec.domain.update",
      StringMap{
          {"domain", info_.domain}, {"view", info_.view}, {"status", status}, {"has_error", str::OnOff(has_error)}});
}

void DnssecDomain::MarkSignedStatus() {
  DnssecDomainUpdate(IsActiveKskPublished() ? "protected" : "signed", false);
}

void DnssecDomain::SetPublishedStatusForKey(const std::string& key_tag, bool published) {
  Call("dnssec.key.change", {{"key_tag", key_tag}, {"published", str::OnOff(published)}});
}

void DnssecDomain::SetFlagNextKey(const std::string& type) {
  Call("dnssec.key.change", {{"active", "on"}, {"type", type}, {"next_key", "on"}});
}

void DnssecDomain::ForgetKey(const std::string& key_tag) {
  Call("dnssec.key.delete", {{"key_tag", key_tag}, {"elid", key_tag}});
}

void DnssecDomain::SendEmail(const std::string& message_type, const std::string& tag_first,
                             const std::string& tag_second, const std::string& update_time) {
  DNS_TRACE();
  // A mail that fails is only logged. SignWithNewKeys sends its mail inside its own try, after the
  // commit; an error from here would make it report a signed zone as "off".
  try {
    client_.Query("func=dnssec.notify", StringMap{{"domain", info_.domain},
                                                  {"namespace", info_.view},
                                                  {"has_default_view", str::OnOff(info_.has_default_view)},
                                                  {"owner", info_.user},
                                                  {"message_type", message_type},
                                                  {"tag_first", tag_first},
                                                  {"tag_second", tag_second},
                                                  {"update_time", update_time}});
  } catch (const axo_err::Error&) {
    AXO_LOG(dns_logger, ERROR, "Fail to send email'%s'", info_.domain.c_str());
  }
}

// Hands a record change to the panel's rollback request. Action, type and key are passed on in
// each case; "del" and "edit" add the record's values, so an "edit" of an MX also sends ttl, name,
// addr and prio.
void DnssecDomain::Rollback(axo_args::Args& args) {
  DNS_TRACE();
  static const std::map<std::string, StringVector> fields = {{"MX", {"prio"}},
                                                             {"SRV", {"prio", "wght", "port"}},
                                                             {"CAA", {"caa_tag", "caa_flags"}},
                                                             {"DS", {"ds_key_tag", "ds_algorithm", "ds_digest_type"}}};
  StringMap params = {{"domain", args["zone"]}, {"namespace", args["view"]}};
  for (const char* name : {"action", "type", "key"}) params[name] = args[name];
  if (args["action"] == "del" || args["action"] == "edit") {
    for (const char* name : {"ttl", "name", "addr"}) params[name] = args[name];
    // Types that aren't in the table, such as A, have no further fields.
    if (const auto more = fields.find(args["type"]); more != fields.end())
      for (const auto& name : more->second) params[name] = args[name];
  }
  for (const auto& [name, value] : params) AXO_DEBUG(dns_logger, "'%s' = '%s'", name.c_str(), value.c_str());
  AXO_DEBUG(dns_logger, "DTest: DCheck - false");
  client_.Query("func=dnssec.rollback", params);
}

// Keys.

bool DnssecDomain::HasKeys() {
  // Counts types, not keys, so it takes an active KSK and an active ZSK to reach 2.
  return db_->Query("SELECT COUNT(DISTINCT type) FROM core_dnssec_key WHERE core_dnssec_domain=? AND active='on'",
                    info_.id)
             ->Int() == 2;
}

bool DnssecDomain::IsActiveKskPublished() {
  DNS_TRACE();
  // Asked of the database each time rather than kept, so it sees the flags that CheckPublished has
  // just set.
  const bool published =
      db_->Query("SELECT published FROM core_dnssec_key WHERE core_dnssec_domain=? AND type = 'ksk' AND active ='on'",
                 info_.id)
          ->Str() == "on";
  AXO_DEBUG(dns_logger, "DTest: IsActiveKskPublished = '%s'", published ? "true" : "false");
  return published;
}

// Makes two KSKs and a ZSK, lets the driver do its part in `finish`, and then reports the result.
// The first KSK and the ZSK are active at once, the second KSK waits to follow the first.
void DnssecDomain::SignWithNewKeys(const tvo_dns::DnssecParam& param, const std::function<void()>& finish) {
  try {
    KeyParam wish{.type = "ksk",
                  .active = true,
                  .algorithm = param.algorithm,
                  .size = param.ksk_size,
                  .period = param.ksk_period};
    // One moment for the whole set, so that the ZSK starts together with the first KSK.
    const axo_date::DateTime now = wish.activate_time;
    DnssecKey first(info_.id, wish);
    // Brings the end of the first KSK forward. If it would go inactive on day 365 and the overlap
    // is 10 days, it does so on day 355.
    for (auto* time : {&first.revoke_time, &first.inactive_time, &first.delete_time})
      time->AddDays(-tvo_dns::OverlapDays);
    // The registrar gets the DS records of both at once.
    wish.active = false;
    // The second KSK takes over at the very moment when the first one steps down, day 355 in that
    // example.
    wish.activate_time = first.inactive_time;
    DnssecKey second(info_.id, wish);
    DnssecKey zsk(info_.id, {"zsk", true, false, param.algorithm, param.zsk_size, param.zsk_period, now, now});

    // All three keys exist before `finish` runs, and none is committed until it has succeeded.
    for (DnssecKey* key : {&first, &second, &zsk}) CreateKey(*key);
    finish();
    for (DnssecKey* key : {&first, &second, &zsk}) KeyCommit(*key);
    AddDnssecBanner("dnssec_banner_unpublished");
    SetPublishedStatus(false);
    DnssecDomainUpdate("signed", false);
    axo_job::Commit();
    // Only after the commit, as the owner is to pass on DS records of keys that will stay.
    SendEmail("sign_domain", first.key_tag, second.key_tag, "");
  } catch (const axo_err::Error&) {
    // Undo comes first, then the zone is reported as "off" with an error. The new exception
    // replaces the cause with one that names the zone.
    axo_job::Rollback();
    DnssecDomainUpdate("off", true);
    throw axo_err::Error("fail_to_sign_zone", info_.domain);
  }
}

// Returns the settings of the active keys so that the zone can be signed again in the same way. A
// type without an active key leaves its fields empty, which the caller has to check.
tvo_dns::DnssecParam DnssecDomain::unsign() {
  tvo_dns::DnssecParam param{.owner = info_.user};
  for (auto keys = db_->Query(
           "SELECT type, algorithm, size, period FROM core_dnssec_key WHERE core_dnssec_domain=? AND active = 'on'",
           info_.id);
       !keys->Eof(); keys->Next()) {
    axo_db::Query& key = *keys;
    if (key["type"] == "ksk") {
      param.algorithm = key["algorithm"];
      param.ksk_size = key["size"];
      param.ksk_period = key["period"];
    } else if (key["type"] == "zsk") {
      param.zsk_size = key["size"];
      param.zsk_period = key["period"];
    }
  }
  // Must follow the loop, since the settings are read from the rows that this request deletes.
  Call("dnssec.key.delete.all", {});
  return param;
}

void DnssecDomain::FlipKeys(const std::string& type, const std::function<void(const std::string&, bool)>& flip) {
  // The new key comes first, so that one signs at each moment. One that has stepped down before stays so.
  std::vector<std::tuple<std::string, std::string, bool>> keys;
  // "off" sorts before "on", so the pending key leads. The third value is the state each key is to
  // get: with 111 pending and 222 active, the list is 111 true, 222 false. It is complete before
  // the first change, because the changes alter the columns selected by.
  for (auto rows = db_->Query("SELECT identifier, key_tag, active FROM core_dnssec_key WHERE core_dnssec_domain=? AND "
                              "type = ? AND (active='on' OR next_key='off') ORDER BY active",
                              info_.id, type);
       !rows->Eof(); rows->Next())
    keys.emplace_back(rows->AsString(0), rows->AsString(1), rows->AsString(2) != "on");
  for (const auto& [identifier, key_tag, active] : keys) {
    // The name server is switched before the panel hears of it. If `flip` throws, the panel keeps
    // the former state of that key.
    flip(identifier, active);
    Call("dnssec.key.change", {{"key_tag", key_tag}, {"active", str::OnOff(active)}});
  }
}

// Compares the DS records at the parent with our own and stores the outcome for each key and for
// the zone. False means that the lookup failed, not that records are missing, and then nothing is
// changed.
bool DnssecDomain::CheckPublished() {
  DNS_TRACE();
  const auto seen = LookUpDs(client_.Query("func=dnssec.settings").value("resolver"), info_.domain);
  // An empty set is an answer and goes on: the parent has no DS record, so the tags below turn out
  // unpublished.
  if (!seen) return false;
  for (const auto& record : *seen) AXO_DEBUG(dns_logger, "DTest DS = '%s'", record.c_str());

  std::map<std::string, bool> tags;
  for (auto rows = db_->Query("SELECT key_tag, algorithm, digest_type, data FROM core_dnssec_record WHERE "
                              "core_dnssec_domain=? AND record_name = 'DS'",
                              info_.id);
       !rows->Eof(); rows->Next()) {
    // Brought to the form that LookUpDs returns: three numbers, then the digest in lower case
    // without blanks, as in "12345 13 2 ab01". Any difference in form would make a published
    // record look absent.
    const std::string record = str::Format("%d %d %d ", rows->AsInt(0), rows->AsInt(1), rows->AsInt(2)) +
                               str::Lower(str::Replace(rows->AsString(3), " ", ""));
    AXO_DEBUG(dns_logger, "DTest my DS = '%s'", record.c_str());
    // A key may have DS records with several digest types, and one of them at the parent is
    // enough. A tag that isn't found still gets its entry, with false.
    tags[str::Str(rows->AsInt(0))] |= seen->contains(record);
  }

  bool all = true;
  for (const auto& [tag, published] : tags) {
    SetPublishedStatusForKey(tag, published);
    all = all && published;
  }
  // The flag and the notice change only when the result differs from the loaded one, so a daily
  // check doesn't raise the same notice anew.
  if (all != info_.published) {
    SetPublishedStatus(all);
    all ? DelDnssecBanner("dnssec_banner_unpublished") : AddDnssecBanner("dnssec_banner_unpublished");
  }
  // Stands after the loop, because it reads the flags of the keys that were set there.
  SetDnssecStatus(IsActiveKskPublished() ? "protected" : "signed");
  return true;
}
