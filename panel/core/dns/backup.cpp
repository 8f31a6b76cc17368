// Zones in backups, and zones that the name server had before the panel.
#include <core/backup/old_part.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

#include "action_domain.h"
#include "action_record.h"
#include "delegation.h"
#include "event_dns.h"

namespace tvopriv_action_dns {
namespace {

using axo_xml::XmlNode;
using tvo_api::Session;

constexpr char DataFile[] = "domain_data.xml";
constexpr char KeysFunction[] = "dnssec.backup.get";

/// What the file has of a record's form, under the same names.
constexpr const char* RecordFields[] = {
    "ip",        "domain",  "srvdomain",        "priority",        "weight",     "port",         "value",
    "caa_flags", "caa_tag", "caa_value_domain", "caa_value_email", "ds_key_tag", "ds_algorithm", "ds_digest_type",
    "ds_digest", "ttl"};

/// As the table has it.
std::string AskedZone(const Session& ses) {
  std::string name = ses.Param("name");
  return test::Domain(name) ? name : str::puny::Encode(ses.Param("name"));
}

void DumpRecord(const XmlNode& dump, const std::string& zone, const XmlNode& row) {
  const auto form = tvo_api::InternalCall("domain.record.edit", StringMap{{"elid", row.Text("rkey")}, {"plid", zone}});
  const auto record = dump.AppendChild("record");
  const auto add = [&](const std::string& name, const std::string& text) {
    if (!text.empty()) record.AppendChild(name, text);
  };
  add("name", row.Text("name"));
  add("rkey", row.Text("rkey"));
  add("type", row.Text("rtype_hidden"));
  for (const char* field : RecordFields) add(field, form.GetRoot().Text(field));
  add("custom", row.Text("custom"));
}

class EventDomainBackup : public tvo_api::Event {
 public:
  explicit EventDomainBackup(const std::string& kind)
      : Event("backup.list", kind + ".backup", After, ""), of_admins_(kind == "admindnsdomain") {}

  void AfterExecute(Session& ses) const override {
    const std::string type = of_admins_ ? "admindomain" : "domain";
    const auto module = ses.NewNode("module");
    module.SetProp("name", type).SetProp(of_admins_ ? "auto_filter_default" : "showowner", "on");
    module.AppendChild("type").SetProp("name", type).SetProp("prepfunc", "domain.dump").SetProp("rootarchiver", "on");

    const bool filtered = ses.Checked("filter") && ses.Has("username");
    const auto list = tvo_api::InternalCall("domain");
    for (const auto& row : list.GetNodes("/doc/elem[dtype='master']")) {
      const std::string owner = row.Text("user");
      if ((owner == NoOwner) != of_admins_ || (filtered && owner != ses.Param("username"))) continue;
      const auto backup = ses.NewNode("elem").AppendChild("backup");
      backup.AppendChild("type", type);
      backup.AppendChild("name", row.Text("name"));
      backup.AppendChild("display_name", row.Text("displayname"));
      backup.AppendChild("user", owner);
      backup.AppendChild("owner", owner);
      if (!of_admins_)
        backup.AppendChild("depend").SetProp("type", "user").SetProp("name", owner).SetProp("inside", "on");
    }
  }

 private:
  bool of_admins_;
};

/// Addresses of the server that made the dump, and what takes their place here; empty where nothing does.
StringMap MovedAddresses(const axo_xml::Xml& dump) {
  const StringVector here = tvopriv_event_dns::ServerAddresses();
  StringMap moved;
  for (const auto& ip : dump.GetNodes("/doc/record/ip[@own='yes'] | /doc/own")) {
    if (std::ranges::count(here, ip.Str())) continue;
    const std::string address = tvo_api::PublicAddress(ip.Str());  // named since then
    const auto same = std::ranges::find(here, AddressType(address), AddressType);
    moved[ip.Str()] = std::ranges::count(here, address) ? address : same == here.end() ? "" : *same;
  }
  return moved;
}

void RestoreByXmlRecord(const std::string& name, const XmlNode& record, const StringMap& moved, tvo_dns::Zone& zone) {
  if (record.FindNode("custom")) return;
  StringMap fields = {{"name", record.Text("name")}};
  for (const char* field : RecordFields) fields[field] = record.Text(field);
  if (fields["ttl"] == tvo_dns::GetDefaultTTL()) fields.erase("ttl");  // it goes on following the setting
  const auto place = [&](const std::string& address) {
    const auto found = moved.find(address);
    return found == moved.end() ? address : found->second;
  };
  const std::string old = fields["ip"] + fields["value"];  // a record has one of them
  fields["value"] = MoveSpf(fields["value"], place);
  fields["ip"] = place(fields["ip"]);
  const std::string now = fields["ip"] + fields["value"];
  // Two addresses can have become one, or none.
  if (now.empty() != old.empty()) return;
  if (!moved.empty() && !old.empty() && zone.Find(str::Replace(record.Text("rkey"), "  " + old, "  " + now))) return;
  AddRecord(zone, name, record.Text("type"), fields);
}

/// A mail domain can sign with another key by now: with that of then its letters would be refused.
void TakePresentKey(const XmlNode& record) {
  const std::string mark = "._domainkey.";
  std::string domain = tvo_dns::DropLastDot(record.Text("name"));
  const std::string selector = str::GetWord(domain, mark);
  const auto form = tvopriv_action_metadata::Query().Call("emaildomain.edit", {{"elid", domain}});
  std::string now = form.GetRoot().Text("dkim_record");
  if (str::GetWord(now, '\n').starts_with(selector + mark)) record.FindNode("value").SetContent(now);
}

StringMap Fields(const XmlNode& elem) {
  StringMap fields;
  for (auto param = elem.FirstChild(); param; param = param.Next())
    if (param.Name() == "param") fields[param.GetProp("name")] = param.Str();
  return fields;
}

/// The keys of deleted zones for which the registrar still vouched.
struct KeptKeysTable : axo_db::IdTable {
  KeptKeysTable()
      : IdTable("core_dnssec_kept"),
        Domain(this, "domain", 254),
        Owner(this, "users", axo_db::ReferenceType::Cascade),
        Keys(this, "keys", tvo_db::GetPrivateKey()) {
    AddIndex(axo_db::IndexType::Unique, Domain);
    Owner.info().nullable = true;
  }

  axo_db::StringField Domain;
  axo_db::ReferenceField Owner;  // as in the table of zones
  axo_db::CryptedField Keys;     // what backups have of them
};

/// Without the keys for which its registrar vouches, nobody would find the domain any more. They come back where zones
/// are signed the same way, and not in place of others that do their work. False when the domain lacks them.
bool RestoreKeys(const std::string& name, const axo_xml::Xml& dump, tvo_dns::View& view) {
  const auto saved = dump.GetNode("/doc/dnssec/list/elem");
  const auto now = tvo_api::InternalCall(KeysFunction, StringMap{{"elid", name}});
  if (!saved || now.GetNode("/doc/dnssec[not(@notused='yes')]")) return true;
  const auto present = now.GetNode("/doc/dnssec/list/elem");
  if (!present) return false;
  const StringMap wanted = Fields(saved);
  StringMap usual = Fields(present);
  usual.erase("published");  // "off" of a zone that is no longer signed, also where the parent still has its DS records
  if (!std::ranges::includes(wanted, usual)) return false;
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  domain->FindByName(name);
  for (const auto& elem : dump.GetNodes("/doc/dnssec//elem")) {
    StringMap piece = Fields(elem);
    piece["elid"] = elem.GetProp("elid");
    view.SetDnssecData(piece, GetDomainOwner(domain));
  }
  view.Resign(view.Name(), {});
  return true;
}

class ActionDomainRestore : public tvo_api::Action {
 public:
  explicit ActionDomainRestore(const std::string& type)
      : Action("restore." + type, axo_access::AccessSuper), of_admins_(type == "admindomain") {}

  void Execute(Session& ses) const override {
    if (ses.Has("backup_files")) RestoreFromFile(ses, axo_file::ConcatPath(ses.Param("backup_files"), DataFile));
    ses.Ok();
  }

 private:
  void RestoreFromFile(Session& ses, const std::string& path) const {
    const std::string name = AskedZone(ses);
    if (!axo_file::Exists(path)) {
      AXO_LOG(logger, WARNING, "Not exists file: %s", path.c_str());
      return;
    }
    const axo_xml::XmlFile dump(path);
    const std::string owner = backup2::OldPart::Owner(ses);
    if (owner.empty() || (owner == NoOwner) != of_admins_) throw axo_err::Value("user", owner);
    if (of_admins_) CheckPanelsZone(ses, name);  // whoever restores it can have changed the file
    const std::string his = of_admins_ ? "" : owner;
    if (!Stands(name, his))  // by a request of its own, which needs the zones too
      CreateZone(of_admins_ ? backup2::OldPart(ses, "") : backup2::OldPart(ses), name, dump.GetRoot());
    for (const auto& record : dump.GetNodes("/doc/record[value][contains(name, '._domainkey.')]"))
      TakePresentKey(record);
    LockZones();
    if (!Stands(name, his)) throw axo_err::Exists("name", name);  // he has handed it over meanwhile

    // Records of kinds that the panel can't write stay if the backup had them.
    StringSet kept = {"SOA"}, names;
    for (const auto& key : dump.GetNodes("/doc/record[custom]/rkey")) kept.insert(key.Str());
    for (const auto& key : dump.GetNodes("/doc/record/rkey")) names.insert(str::CGetWord(key.Str()));
    const auto stays = [&](const tvo_dns::RecordSmartPtr& record) {
      if (kept.contains(record.Key())) return true;
      const std::string at = record.Name();
      const bool is_mails = at.starts_with("_dmarc.") || at.find("._domainkey.") != at.npos;
      return !names.contains(at) && (is_mails || tvopriv_event_dns::HasAutoRecords(at));
    };
    auto view = OpenView();
    auto zone = view.GetZone(name);
    while (!zone.Eof()) stays(zone.Current()) ? zone.Next() : zone.Delete();
    const StringMap moved = MovedAddresses(dump);
    for (const auto& record : dump.GetNodes("/doc/record")) RestoreByXmlRecord(name, record, moved, zone);
    std::string lost;  // somebody has written them by hand
    for (const auto& key : kept)
      if (!zone.Find(key)) str::inpl::Append(lost, key, "\n");
    if (!lost.empty()) ses.NewNode("refused", lost);
    zone.Commit();
    if (!RestoreKeys(name, dump, view)) ses.NewNode("unsigned", "on");
    if (view.isUsingDnssec()) DelegateBelow(name);
  }

  /// Whether that user, or for an empty name the administrators, has such a master zone.
  static bool Stands(const std::string& name, const std::string& owner) {
    const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    return domain->FindByName(name) && !domain->IsSlave() &&
           owner == (domain->Owner.IsNull() ? "" : GetDomainOwner(domain));
  }

  void CreateZone(backup2::OldPart form, const std::string& name, const XmlNode& dump) const {
    form.fields["name"] = name;
    form.fields["reversezone"] = dump.Text("reversezone");
    form.fields["owner_admins"] = str::OnOff(of_admins_);
    // A zone's own name need not point anywhere, but the form wants an address. No record with it remains.
    form.fields["ip"] = dump.Text("ip").empty() ? ip_bind::GetDefaultIP() : dump.Text("ip");
    form.Send("domain.edit");
  }

  const bool of_admins_;
};

class LoadDNSZone : public tvo_api::Action {
 public:
  LoadDNSZone() : Action("load_dns_zone", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::string name = AskedZone(ses), type = ses.Param("type"), owner = ses.Param("owner");
    if (name.empty()) throw axo_err::Missed("name", "");
    if (type.empty()) throw axo_err::Missed("type", "");
    if (type != "master" && type != "slave") throw axo_err::Value("type", type);
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!owner.empty() && !user->Name.Lookup(owner)) throw axo_err::Missed("owner", owner);
    const bool of_admins = owner.empty() || user->Level >= axo_access::Admin;
    if (!tvo_api::StrangersDomain(ses, name, of_admins ? nullptr : user).empty())
      throw axo_err::Access("domain", Readable(name));
    tvo_api::RequireAllSeen(ses);  // what the panel doesn't know yet is root's
    CheckPanelsZone(ses, name);

    LockZones();
    auto view = OpenView();
    if (!view.SelectZone(name)) throw axo_err::Missed("name", ses.Param("name"));
    if (view.ZoneType() != type) throw axo_err::Error("dns", "zone_type_mismatch", type);
    const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    if (!domain->FindByName(name)) {
      domain->New();
      domain->Name = name;
    }
    domain->Type = type;
    StoreOwner(domain, of_admins ? "" : user->Id.AsString());
    ses.Ok();
  }
};

TVO_MODULE(dnsbackup, "dnsdomain") {
  if (!tvo_api::HasFeature("dns")) return;
  tvo_db::GetCache()->Register<KeptKeysTable>();
  new LoadDNSZone;
  for (const char* type : {"domain", "admindomain"}) new ActionDomainRestore(type);
  for (const char* kind : {"dnsdomain", "admindnsdomain"}) new EventDomainBackup(kind);
}

}  // namespace

void KeepKeys(const Domain& domain) {
  const std::string name = domain->Name;
  if (!OpenView().HasPublishedKeys(name)) return;
  std::string keys;
  try {
    keys = tvo_api::InternalCall(KeysFunction, StringMap{{"elid", name}}).Str();
  } catch (const axo_err::Error& error) {  // the zone may be deleted because it is broken
    AXO_LOG(logger, WARNING, "The keys of '%s' go with it: %s", name.c_str(), error.what());
    return;
  }
  const auto kept = tvo_db::GetCache()->Get<KeptKeysTable>();
  kept->DbDelete("domain=?", name);
  kept->New();
  kept->Domain = name;
  kept->Owner = domain->Owner;
  kept->Keys = keys;
  kept->Post();
}

bool TakeKeptKeys(const Domain& domain, tvo_dns::View& view) {
  const auto kept = tvo_db::GetCache()->Get<KeptKeysTable>();
  if (!kept->DbFind("domain=?", domain->Name)) return false;
  const bool are_his = kept->Owner.AsString() == domain->Owner.AsString();
  const axo_xml::XmlString keys(kept->Keys.AsString());
  kept->Delete();
  if (!are_his || !axo_cf::FindOption("DNSSEC")) return false;
  try {
    RestoreKeys(domain->Name, keys, view);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "'%s' isn't signed again: %s", domain->Name.AsString().c_str(), error.what());
    view.RemoveKeys(domain->Name);
  }
  return view.isUsingDnssec();
}

void DomainManagement::Dump::Execute(Session& ses) const {
  for (const char* param : {"name", "backuptmpdir"})
    if (ses.Param(param).empty()) throw axo_err::Value(param, "");
  const std::string name = AskedZone(ses);
  StringVector wanted;
  axo_session::SplitElid(ses.Param("keyvalues"), wanted);

  tvo_dns::LockZones();  // a record of the list is still there when its form is read
  const auto form = tvo_api::InternalCall("domain.edit", StringMap{{"elid", name}});
  const auto list = tvo_api::InternalCall("domain.record", StringMap{{"elid", name}});
  const axo_xml::Xml dump;
  const auto data = ses.NewNode("data");
  for (const char* field : {"dtype", "ip", "reversezone"})
    for (const auto& parent : {dump.GetRoot(), data}) parent.AppendChild(field, form.GetRoot().Text(field));
  dump.GetRoot().AppendChild("owner_admins", form.GetRoot().Text("owner_admins"));
  for (const auto& row : list.GetNodes("/doc/elem[rtype_hidden!='SOA' and rtype_hidden!='DNSKEY']"))
    if (!ses.Has("keyvalues") || std::ranges::count(wanted, row.Text("rkey"))) DumpRecord(dump.GetRoot(), name, row);
  const auto keys = tvo_api::InternalCall(KeysFunction, StringMap{{"elid", name}});
  if (const auto signing = keys.GetNode("/doc/dnssec[not(@notused='yes')]")) dump.GetRoot().AppendChild(signing);
  const StringVector own = tvopriv_event_dns::ServerAddresses();
  for (const auto& ip : dump.GetNodes("/doc/record/ip"))
    if (std::ranges::count(own, tvo_api::PublicAddress(ip.Str()))) ip.SetProp("own", "yes");
  for (const auto& address : own) dump.GetRoot().AppendChild("own", address);  // only an SPF record may name it

  const std::string path = axo_file::ConcatPath(ses.Param("backuptmpdir"), DataFile);
  new axo_job::CreateFile(path, dump.Str(true));
  ses.NewNode("path", path);
}

}  // namespace tvopriv_action_dns
