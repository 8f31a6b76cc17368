// When zones are signed and checked, and how their keys get through a backup.
#include <libaxo/axofile.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/action.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include "delegation.h"
#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;

// ActionDnssecBackupGet puts this name on its lists and elems, and ActionDnssecBackupSet is
// registered under it. One constant keeps both ends alike.
constexpr char SetFunction[] = "dnssec.backup.set";

/// A DS record that is left at the registrar keeps the world from a zone that isn't signed; a signed zone above that
/// doesn't know of it does the same.
struct ActionCheckDsRecords : tvo_api::Action {
  ActionCheckDsRecords() : Action("checkdsrecords", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    auto view = OpenView();
    // The LEFT JOIN keeps master zones whose owner has no row in the table of users, so they are
    // checked too.
    for (auto rows = tvo_db::GetCache()->Query(
             "SELECT d.name, u.name FROM domain d LEFT JOIN users u ON d.users = u.id WHERE d.dtype='master'");
         !rows->Eof(); rows->Next()) {
      if (!view.SelectZone(rows->AsString(0))) continue;
      AXO_DEBUG(logger, "DTest: check ds record - night");
      // isUsingDnssec() takes no name and speaks of the zone that SelectZone() has made current,
      // so the selection has to come first.
      view.isUsingDnssec() ? DelegateBelow(rows->AsString(0))
                           : view.CheckDsRecords(rows->AsString(0), rows->AsString(1));
    }
  }
};

/// It runs last, when all others have added their records.
struct EventSignZone : tvo_api::Event {
  EventSignZone() : Event("domain.edit", "signzone", After, "#0") {}

  void AfterExecute(Session& ses) const override {
    const std::string owner = ses.IParam("dnssec_domain_owner"), name = ses.Param("name");
    // An edit that doesn't bring an owner for the keys signs nothing, nor does the mere opening of
    // the form.
    if (!ses.IsSubmitted() || owner.empty()) return;
    auto view = OpenView();
    if (!view.SelectZone(name)) return;
    // Signatures cover the records as they are at the time of signing, so the delegations come
    // before Sign().
    DelegateBelow(name);
    view.Sign(name, owner);
  }
};

struct EventDnssecRecordDelete : tvo_api::Event {
  EventDnssecRecordDelete() : Event("domain.record.delete", "dnssec_record_delete", After, "#1") {}

  void AfterExecute(Session& ses) const override {
    if (ses.Param("elid").empty()) return;
    const std::string name = ses.Param("plid");
    // The record is already deleted when this runs. A failure to sign again is logged and not
    // thrown, so it doesn't turn the finished deletion into an error.
    try {
      CheckDnssecAccess(ses, name);
      auto view = OpenView();
      const auto zone = view.GetZone(name);
      if (zone.Eof() || !view.isUsingDnssec()) return;
      // Resign() takes a record along: here the one on which the newly opened zone stands, marked
      // "del". The test for Eof() above makes sure that there is one.
      StringMap record = zone.GetCurentRecord();
      record["action"] = "del";
      view.Resign(view.Name(), record);
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "Error resign domain '%s' after delete records. What '%s'", name.c_str(), error.what());
    }
  }
};

struct BackupAction : tvo_api::Action {
  explicit BackupAction(const std::string& name) : Action(name, axo_access::AccessUser) {}

  /// At the caller's zone.
  static tvo_dns::View Open(const Session& ses, const std::string& name) {
    // OwnDomain() can return a domain without an owner. Such a zone has to pass CheckPanelsZone()
    // as well.
    if (OwnDomain(ses, name)->Owner.IsNull()) CheckPanelsZone(ses, name);
    tvo_api::RequireSeen(ses, "domain", name);
    auto view = OpenView();
    // The view goes back with the zone already chosen, so callers can use isUsingDnssec() and
    // GetDnssecData() without naming it.
    view.Assert(name);
    return view;
  }
};

struct ActionDnssecBackupGet : BackupAction {
  ActionDnssecBackupGet() : BackupAction("dnssec.backup.get") {}

  void Execute(Session& ses) const override {
    if (!axo_cf::FindOption("DNSSEC")) return;
    const std::string name = ses.Param("elid");
    const auto view = Open(ses, name);
    tvo_dns::DnssecData data;
    view.GetDnssecData(data);

    const auto root = ses.NewNode("dnssec");
    // A zone that isn't signed still gets its whole entry; this mark alone tells the difference.
    if (!view.isUsingDnssec()) root.SetProp("notused", "yes");
    const auto params = AddElem(root.AppendChild("list").SetProp("name", SetFunction).SetProp("plid", name), "params");
    AddParams(params, data.params, "");
    // All groups share one flat "params", and the prefix keeps their equal fields apart: "size" in
    // a group of type "zsk" becomes "settings_zsk_size". The type itself is written too, as
    // "settings_zsk_type".
    for (auto& [group, fields] : data.settings) AddParams(params, fields, "settings_" + fields["type"] + "_");
    AddList(params, data.keys, "key", name);
    AddList(params, data.records, "record", name);
    AddList(params, data.banners, "banner", name);
  }

  static void AddParams(const axo_xml::XmlNode& elem, const StringMap& fields, const std::string& prefix) {
    for (const auto& [name, value] : fields) elem.AppendChild("param", value).SetProp("name", prefix + name);
  }

  static axo_xml::XmlNode AddElem(const axo_xml::XmlNode& parent, const std::string& elid) {
    return parent.AppendChild("elem").SetProp("name", SetFunction).SetNotEmptyProp("elid", elid);
  }

  static void AddList(const axo_xml::XmlNode& parent, const tvo_dns::DnssecData::Entries& entries,
                      const std::string& type, const std::string& zone) {
    const auto list = parent.AppendChild("list");
    list.SetProp("name", SetFunction).SetProp("type", type).SetNotEmptyProp("plid", zone);
    // The place that is an entry's key isn't written, only its fields. A list without entries
    // still appears, empty.
    for (const auto& [place, fields] : entries) AddParams(AddElem(list, type), fields, "");
  }
};

struct ActionDnssecBackupSet : BackupAction {
  ActionDnssecBackupSet() : BackupAction(SetFunction) {}

  void Execute(Session& ses) const override {
    // The zone comes as "plid" here, as ActionDnssecBackupGet has written it, though that action
    // itself takes it as "elid".
    const std::string name = ses.Param("plid");
    if (!axo_cf::FindOption("DNSSEC") || name.empty()) return;
    tvo_dns::LockZones();  // first, as for records
    auto view = Open(ses, name);
    view.SetDnssecData(SentFields(ses), GetDomainOwner(OwnDomain(ses, name)));
    // The answer has this node only when the data has been stored; where the option is off or the
    // name is empty it is missing.
    ses.NewNode("ok");
  }
};

struct ActionDnssecBackupResign : BackupAction {
  ActionDnssecBackupResign() : BackupAction("dnssec.backup.resign") {}

  void Execute(Session& ses) const override {
    const std::string name = ses.Param("domain");
    if (!axo_cf::FindOption("DNSSEC") || name.empty()) return;
    tvo_dns::LockZones();
    auto view = Open(ses, name);
    const auto zone = view.GetZone(name);
    if (zone.Eof()) return;
    // A zone that isn't signed is no error: there is nothing to do, and the answer is "ok" as
    // well.
    if (view.isUsingDnssec()) {
      DelegateBelow(name);
      view.Resign(view.Name(), zone.GetCurentRecord());
    }
    ses.NewNode("ok");
  }
};

TVO_MODULE(dnssec, "dnsdomain") {
  // The command is built before the feature is tested, because the same text serves to remove the
  // task and to schedule it.
  const std::string check = axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl") + " -m " +
                            tvo_api::GetAxoName() + " checkdsrecords";
  if (!tvo_api::HasFeature("dns")) {
    tvo_api::task::Remove(check);
    return;
  }
  new EventDnssecRecordDelete;
  new EventSignZone;
  new ActionDnssecBackupGet;
  new ActionDnssecBackupSet;
  new ActionDnssecBackupResign;
  new ActionCheckDsRecords;
  // Once a week, on Sunday between 4:00 and 4:59. The minute is drawn at the start of the module,
  // so that servers don't all ask at once: a random byte of 200 gives 200 % 60 = 20, thus "20 4 *
  // * 0".
  tvo_api::task::Schedule(check, str::Str(str::Random<unsigned char>() % 60) + " 4 * * 0",
                          "Check DS records from the domain registrar");
}

}  // namespace
}  // namespace tvopriv_action_dns
