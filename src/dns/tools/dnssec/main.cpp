// sbin/tvodns_dnssec looks after all signed zones, once a day: it replaces keys whose time is over, looks whether the
// parents have their DS records, and renews BIND's signatures. It also runs when the name server is another one. A zone
// that fails keeps no other from its turn.
#include <dns/tools/schedule.h>
#include <dns/tools/tvodns_dnssec.h>
#include <launcher/tvomain.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>

namespace {

using key_schedule::Keys;
using key_schedule::NextStep;
using key_schedule::Step;

axo_date::DateTime TimeAt(axo_db::Query& row, const char* column) {
  return axo_date::DateTime(static_cast<time_t>(row.AsLong(column)));
}

/// The zone's status is "queue" meanwhile. What fails is undone, and its owner finds a notice.
void Act(DnssecDomain& zone, const std::function<void()>& action) {
  // Outside the try: if even this request fails, there is nothing to undo yet.
  zone.SetDnssecStatus("queue");
  try {
    action();
    zone.MarkSignedStatus();
    axo_job::Commit();
  } catch (...) {
    // Runs the steps left with OnRollback, so the status below is worked out from the keys that
    // remain.
    axo_job::Rollback();
    zone.DnssecDomainUpdate(zone.IsActiveKskPublished() ? "protected" : "signed", true);
    // Passed on so that ForEach logs the zone and the run ends as failed.
    throw;
  }
}

void AddKey(DnssecDomain& zone, DnssecKey& key) {
  zone.CreateKey(key);
  // The step holds references to `zone` and `key`, so both must outlive the Commit or Rollback in
  // Act. It is registered after CreateKey has returned; a key that could not be made leaves no
  // step here.
  OnRollback([&] {
    if (!key.id.empty()) zone.DeleteKey(key.identifier, key.key_tag);
  });
  zone.UpdateSignature();
  // Reached only when the zone has been signed with the new key in place.
  zone.KeyCommit(key);
}

// One run over the zones. ForEach picks them and catches what fails, `good_` remembers a failure
// for the exit code, and `changed_` gathers the need for a single reload at the end.
class Upkeep {
 public:
  explicit Upkeep(const axo_args::Args& args)
      : driver_(args["driver"]), client_(args["manager"], "dnssec_rollover"), db_(PanelDatabase(client_)) {
    // Whoever works on a zone has its lock. One that is still "queue" when the lock is ours was left by a crash.
    condition_ = "domain.status IN ('signed', 'protected', 'queue') AND domain.type = 'master'";
    // The user's name is bound here because ForEach puts this condition into a query that takes no
    // parameters.
    if (args->Has("user")) condition_ += db_->Sql(" AND domain.user = ?", args["user"]);
  }

  /// False when a zone has failed.
  bool Run() {
    // Comes first, so that keys brought over are in the tables when the walks below choose their
    // zones.
    TakeOver();
    ForEach("1=1", "Rollover failed", [this](const Name& name) { WalkKeys(name); });
    // ForEach selects anew, so a zone that was given a KSK in the walk above is already looked up
    // in this run.
    ForEach(
        "domain.status<>'queue' AND (domain.published = 'off' OR EXISTS (SELECT 1 FROM core_dnssec_key k WHERE "
        "k.core_dnssec_domain = domain.id AND k.type = 'ksk' AND k.published = 'off'))",
        "Failed check publish ds-records", [this](const Name& name) { Open(name)->CheckPublished(); });
    // PowerDNS signs its answers by itself; the renewal and the reload below are for BIND.
    if (driver_ != "named") return good_;
    // A zone without an update time counts as 0 and is due at once.
    ForEach("domain.status<>'queue' AND COALESCE(domain.update_time, 0) < " + Seconds(now_), "Resign failed",
            [this](const Name& name) { Refresh(*Open(name)); });
    // One reload serves all zones, and it also comes when some have failed, for others may have
    // new signatures.
    if (changed_) ReloadNamed();
    return good_;
  }

 private:
  struct Name {
    std::string id, domain, view, status;
  };

  // The names are collected before any work begins, since the work changes the very rows that are
  // selected. An exception ends the turn of its own zone only.
  void ForEach(const std::string& which, const char* failure, const std::function<void(const Name&)>& work) {
    std::vector<Name> names;
    for (auto rows = db_->Query("SELECT domain.id, domain.domain, domain.view, domain.status FROM core_dnssec_domain "
                                "domain WHERE " +
                                condition_ + " AND " + which + " ORDER BY domain.id");
         !rows->Eof(); rows->Next())
      names.push_back({rows->AsString(0), rows->AsString(1), rows->AsString(2), rows->AsString(3)});
    for (const Name& name : names) {
      try {
        work(name);
      } catch (const std::exception&) {
        AXO_LOG(dns_logger, ERROR, "%s for domain '%s'", failure, name.domain.c_str());
        good_ = false;
      }
    }
  }

  /// From a name server that was in use before this one. Each zone has a request of its own, for there can be
  /// thousands.
  void TakeOver() {
    const auto ask = [&](const std::string& request, const std::string& zone) {
      try {
        client_.Query("func=" + request, zone);
        return true;
      } catch (const std::exception& error) {
        AXO_LOG(dns_logger, ERROR, "The keys of zone %s were left behind: %s", zone.c_str(), error.what());
        // Assigns and returns false in one go: the caller learns of the failure, and so does the
        // exit code.
        return good_ = false;
      }
    };
    // When the takeover of a zone fails, its owner gets a notice. Should that request fail too, it
    // is logged and the loop goes on.
    for (const auto& zone : client_.Query("func=dnssec.takeover").xml.GetNodes("/doc/zone"))
      if (!ask("dnssec.takeover&elid=?", zone.Str()))
        ask("dnssec.banner.add&banner=dnssec_banner_signed_error&datetime=" + Seconds(now_) + "&core_dnssec_domain=?",
            zone.Str());
  }

  std::unique_ptr<DnssecDomain> Open(const Name& name) {
    return GetDnssecDomain(client_, name.domain, name.view, driver_);
  }

  // Ordered by publish time, with the id to settle ties.
  Keys ReadKeys(const std::string& zone_id) {
    Keys keys;
    for (auto rows =
             db_->Query("SELECT * FROM core_dnssec_key WHERE core_dnssec_domain=? ORDER BY publish_time, id", zone_id);
         !rows->Eof(); rows->Next()) {
      axo_db::Query& row = *rows;
      // The values are matched to the fields by position, so their order must follow that of the
      // key type.
      keys.push_back({row["identifier"], row["type"], row["key_tag"], row["algorithm"], row["size"], row["period"],
                      row["active"] == "on", row["next_key"] == "on", row["published"] == "on",
                      TimeAt(row, "activate_time"), TimeAt(row, "inactive_time"), TimeAt(row, "delete_time")});
    }
    return keys;
  }

  // Looks at the keys without a lock first, so that a zone with nothing to do costs one query.
  // Open then waits for the zone's lock, and status and keys are read again, for they may have
  // changed in between.
  void WalkKeys(const Name& name) {
    const Keys keys = ReadKeys(name.id);
    if (name.status != "queue" && !key_schedule::NeedsNewKeys(keys) && !NextStep(keys, "zsk", now_) &&
        !NextStep(keys, "ksk", now_))
      return;
    const auto zone = Open(name);
    // The zone was unsigned while this run waited for the lock.
    if (zone->info().status == "off") return;
    if (key_schedule::NeedsNewKeys(ReadKeys(zone->info().id))) return SignAnew(*zone);
    // Still "queue" under our lock means that earlier work broke off, so the signatures are made
    // again before keys are moved.
    if (zone->info().status == "queue") Refresh(*zone);
    for (const char* type : {"zsk", "ksk"}) Roll(*zone, type);
  }

  void Roll(DnssecDomain& zone, const std::string& type) {
    // Reads the keys afresh at each call, because CheckPublished and Act change them.
    const auto due = [&] { return NextStep(ReadKeys(zone.info().id), type, now_); };
    auto step = due();
    // The parent is asked once more before a KSK leaves: what it had when it was last asked may be gone.
    if (step && type == "ksk" && step->what != Step::Succeed) step = zone.CheckPublished() ? due() : std::nullopt;
    // Also empty when the resolver gave no answer: the KSK then stays as it is until a later run.
    if (!step) return;
    changed_ = true;
    if (step->what == Step::Succeed) return Succeed(zone, step->key, "");
    if (step->what == Step::Activate) {
      AXO_DEBUG(dns_logger, "DTest: change active %s keys", type.c_str());
      return Act(zone, [&] {
        zone.SetFlagNextKey(type);  // a crash may have come before that
        // The key that loses Active here is left with NextKey alone, which marks it as old.
        zone.ChangeActiveKeys(type);
        zone.UpdateSignature();
      });
    }
    AXO_DEBUG(dns_logger, "DTest: Delete old %s key", type.c_str());
    Act(zone, [&] {
      zone.DeleteKey(step->key.identifier, step->key.key_tag);
      zone.UpdateSignature();
    });
    // Once the old key is gone a successor may be due at once. The tag of the deleted key goes
    // along, so that the mail about a KSK can name both.
    if (const auto next = due(); next && next->what == Step::Succeed) Succeed(zone, next->key, step->key.key_tag);
  }

  void Succeed(DnssecDomain& zone, const key_schedule::Key& current, const std::string& deleted_tag) {
    AXO_DEBUG(dns_logger, "DTest: Create new %s", str::Upper(current.type).c_str());
    // The successor takes algorithm, size and period from the current key and starts inactive. It
    // is declared outside the action because the undo step of AddKey refers to it until Act is
    // done.
    DnssecKey key(zone.info().id, {current.type, false, false, current.algorithm, current.size, current.period, now_,
                                   key_schedule::SuccessorTime(current, now_)});
    Act(zone, [&] {
      AddKey(zone, key);
      // After AddKey, so that a key is marked as succeeded only when its successor exists.
      zone.SetFlagNextKey(key.type);
      // The parent knows nothing of ZSKs. This leaves the action only; Act still commits.
      if (key.type != "ksk") return;
      zone.SetPublishedStatus(false);
      zone.AddDnssecBanner("dnssec_banner_unpublished");
    });
    // Sent after Act, so a step that was undone sends no mail. The date lies OverlapDays before
    // the activation: with 10 days, a key that starts on 31 March gives 21 March.
    if (key.type == "ksk")
      zone.SendEmail("change_ds", deleted_tag, key.key_tag, Seconds(key.activate_time.AddDays(-tvo_dns::OverlapDays)));
  }

  void Refresh(DnssecDomain& zone) {
    // Set before the work, so that BIND is reloaded even if the work breaks off halfway.
    changed_ = true;
    Act(zone, [&] { zone.UpdateSignature(); });
  }

  void SignAnew(DnssecDomain& zone) {
    AXO_DEBUG(dns_logger, "DTest: Resign");
    changed_ = true;
    // SetDnssecStatus returns the former status, so this is true when the zone was waiting in
    // "queue" before.
    const bool first = zone.SetDnssecStatus("queue") == "queue";
    tvo_dns::DnssecParam param = zone.unsign();
    if (first) zone.DelDnssecBanner("dnssec_banner_resign_rollover");
    // A period is empty when no active key of that type was found. The panel's settings then
    // replace the whole set, including the half that was found.
    if (param.ksk_period.empty() || param.zsk_period.empty()) {
      const auto settings = client_.Query("func=dnssec.settings");
      param = {.algorithm = settings.value("algorithm"),
               .ksk_size = settings.value("ksk_size"),
               .ksk_period = settings.value("ksk_period"),
               .zsk_size = settings.value("zsk_size"),
               .zsk_period = settings.value("zsk_period")};
    }
    zone.Sign(param);
  }

  const std::string driver_;
  // Must stay above `db_`, which is made from it.
  axo_client::Local client_;
  const std::shared_ptr<axo_db::Connection> db_;
  // Taken once, so that a long run judges each zone by the same moment.
  const axo_date::DateTime now_;
  std::string condition_;
  bool changed_ = false;
  bool good_ = true;
};

}  // namespace

int tvomain(int argc, char** argv) {
  axo_args::Args args(
      "Domain Name System Security Extensions program.\nIt can be used to resign zones and update signing-keys.");
  args.AddOption("driver", 'd', "DNS driver name for signing. [named|pdns]").SetRequired();
  args.AddOption("manager", 'm', "manager name to send notifications").SetRequired();
  args.AddOption("user", 'u', "user name").SetParam();
  if (args.Parse(argc, argv) > 0) args.Usage("");
  axo_log::Init("dnssec", axo_log::INFO);
  // Only BIND's files need such an account, so "pdns" goes on without one.
  if (args["driver"] == "named" && NamedUser().empty()) throw axo_err::Error("Fail_to_find_bind_user");
  // The user's name is part of the instance's name: a run for one user and a run for all don't
  // shut each other out, and the zones' locks keep them apart.
  const axo_proc::SingleInstance alone(str::Append("dnssec", args->Param("user"), "_"));
  AXO_LOG(dns_logger, INFO, "Start traversing the zones");
  // A single failed zone makes the exit code 1, although the others have had their turn.
  return Upkeep(args).Run() ? 0 : 1;
}
