#include <backup_common/convert/objects.h>
#include <backup_common/kit/convert.h>
#include <core/backup/given_names.h>
#include <core/backup/lists/stored.h>
#include <core/backup/metadata/metadata.h>
#include <core/backup/metadata/restorer.h>
#include <core/backup/metadata/settings.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <scheduler/scheduler.h>
#include <tvoapi/action.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <map>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

const char* const UserRecord = "/doc/elem[@name='user.edit']";
constexpr char Jobs[] = "scheduler";

/// Whether a list has a row of that name.
bool Has(const Xml& list, const std::string& name) {
  return bool(list.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]"));
}

bool IsAdmin(const std::string& name) {
  return name == "root" || Has(Query().Call("admin"), name);
}

bool IsSuper(const std::string& name) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  return name == "root" || (user->Name.Lookup(name) && user->Level == axo_access::Super);
}

/// The panel itself makes him, and a customer may have written the record: nothing counts but the fields of the form,
/// and what he may have of programs that this server lacks.
void KeepFields(const XmlNode& record, const Xml& form, const std::string& user) {
  constexpr size_t most = 300;  // of what he can write a million of
  const StringMap fields = FormValues(form);
  StringSet kept;  // of two with one name the checks look at the first, and the last would be sent
  for (auto child = record.FirstChild(); child;) {
    const auto next = child.Next();
    const std::string name = child.GetProp("name");
    const bool is_field =
        child.Name() == "param" && (fields.contains(name) || (name.starts_with("limit_") && kept.size() < most));
    if (!is_field || !kept.insert(name).second) child.Unlink();
    child = next;
  }
  DropParam(record, "name");
  AddParam(record, "name", user);
}

/// What this server lacks isn't asked of it.
void FitUser(const XmlNode& record, const Xml& form, const std::string& user, backup2::BackupReport& report) {
  if (const auto preset = GetElemParam(record, "preset"); preset && preset.Str().empty())
    preset.Unlink();
  else if (preset && !Offers(form, "preset", preset.Str()))
    preset.SetContent("#custom");

  for (const std::string field : {"php_cgi_version", "php_fpm_version", "php_mode", "cl_php", "php_lsapi_version"}) {
    const std::string limit = "limit_" + field, value = ParamText(record, limit);
    if (value.empty() || Offers(form, limit, value)) continue;
    // The form for a new user offers only the first of the modes that are here, and none before there is PHP.
    if (field == "php_mode" && (Choices(form, limit).empty() || tvo_api::HasFeature(str::Replace(value, "mode_", ""))))
      continue;
    DropParam(record, limit);
    if (value == "native") continue;  // this server has no such kind of PHP, and he loses no version
    AddError(report, user, "user", "backup2_" + field, {{"version", value}});
  }
  // Another panel's doesn't tell whether new sites run PHP. His do, as those of anybody who is made here.
  if (!GetElemParam(record, "limit_php_mode")) AddParam(record, "limit_php_mode", Text(form, "/doc/limit_php_mode"));
}

/// A customer may have written the record, and a password's hash that takes days to check.
void ReplaceCostlyPassword(const XmlNode& record) {
  if (!str::IsCostlyHash(ParamText(record, "safepasswd"))) return;
  for (const char* field : {"safepasswd", "passwd"}) DropParam(record, field);
  AddParam(record, "passwd", tvo_db::GenPasswd(20)).SetProp("generated", "yes");
}

/// Whether the user that the document describes could be made. If others could have written it, he gets only what the
/// `caller` could give him; nobody stands for the panel itself.
bool MakeUser(const Xml& document, const std::string& user, const std::string& caller, backup2::BackupReport& report) {
  bool made = false;
  const Xml failure = Attempt([&] {
    const XmlNode record = document.GetNode(UserRecord);
    if (!record) throw axo_err::Missed("users", user);
    Query panel(caller);
    const Xml form = panel.Call("user.edit");
    KeepFields(record, form, user);
    FitUser(record, form, user, report);
    if (!caller.empty()) ReplaceCostlyPassword(record);
    record.DropProp("norestore");
    record.DropProp("active");  // he rests when all is there
    made = GetRestorer(panel, "user.edit")->RestoreElem(user, "", record, false, report);
  });
  report.SaveMetadataReport(failure, user, "user");
  return made;
}

/// Whether the user has that object of a list, also under another server's name or at another time.
bool IsPresent(const Xml& present, const std::string& list, const XmlNode& elem) {
  using axo_scheduler::WithoutSilence;
  const std::string key = elem.GetProp("elid"), command = WithoutSilence(ParamText(elem, "command"));
  // It comes behind the certificate that it renews, which has just come back.
  if (elem.GetProp("name") == "letsencrypt.backup.set")
    return bool(
        present.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(key) + "][letsencrypt or letsencrypt_verifying]"));
  if (list == "sslcert")  // one that the panel has signed itself may make way
    return bool(present.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(key) + " and type!='ssl_selfsigned']"));
  if (list == "db") return Has(present, str::CGetWord(key, "->"));
  if (list == "scheduler")
    for (const auto& job : present.GetNodes("/doc/elem/command"))
      if (WithoutSilence(job.Str()) == command) return true;
  return BaseRestorer::RestoreObjectExist(present, key);
}

/// A site that is here gets the passwords of those folders whose files are yet to come. One that has files may have
/// been opened by its owner, and stays so.
void CloseMissing(const XmlNode& site, Query& query, backup2::BackupReport& report) {
  const std::string name = site.GetProp("elid");
  for (auto list = site.FirstChild(); list; list = list.Next()) {
    if (!list.IsNode() || list.GetProp("name") != "webdomain.diraccess") continue;
    for (auto folder = list.FirstChild(); folder;) {
      const auto next = folder.Next();
      if (folder.IsNode() && HasFiles(query.user, name, folder.GetProp("elid"))) folder.Unlink();
      folder = next;
    }
    GetRestorer(query, list.GetProp("name"))->RestoreList(name, "", list, report);
  }
}

/// Restores what the user lacks in a list. Of a mail domain that he has these are boxes, of a database its users, and
/// of a zone records.
void RestoreMissing(const XmlNode& list, const std::string& above, Query& query, backup2::BackupReport& report) {
  const std::string name = list.GetProp("name");
  const Xml present = query.Call(name, {{"elid", above}, {"p_disable", "on"}});
  for (auto elem = list.FirstChild(); elem;) {
    const auto next = elem.Next();
    if (elem.IsNode() && IsPresent(present, name, elem)) {
      const bool is_same = BaseRestorer::RestoreObjectExist(present, elem.GetProp("elid"));
      for (auto child = elem.FirstChild(); is_same && child; child = child.Next()) {
        const std::string kind = child.Name() == "list" ? child.GetProp("name") : "";
        if (kind == "email" || kind == "db.users") RestoreMissing(child, elem.GetProp("elid"), query, report);
        if (kind == "domain.record")
          GetRestorer(query, kind)->RestoreList(elem.GetProp("elid"), "", child.SetProp("onlymissing", "yes"), report);
      }
      if (name == "webdomain") {
        query.Call("webdomain.firstpage.drop", {{"elid", elem.GetProp("elid")}, {"home", ParamText(elem, "home")}});
        CloseMissing(elem, query, report);
      }
      elem.Unlink();
    }
    elem = next;
  }
  GetRestorer(query, name)->RestoreList(above, "", list, report);
}

/// Takes these databases out of the document, but for those that he has. While his files come WordPress would find them
/// empty, and let the first visitor make himself its administrator.
void LeaveDatabases(const Xml& document, const StringSet& late, Query& query) {
  const Xml present = query.Call("db");
  for (const auto& elem : document.GetNodes("/doc/list[@name='db']/elem"))
    if (late.contains(elem.GetProp("elid")) && !IsPresent(present, "db", elem)) elem.Unlink();
}

/// With `keep` what he has stays, and so do his settings.
void RestoreAll(const Xml& document, Query& query, backup2::BackupReport& report, bool keep) {
  for (auto node = document.GetRoot().FirstChild(); node; node = node.Next()) {
    const std::string name = node.GetProp("name");
    if (node.Name() == "unread") AddError(report, node.GetProp("elid"), name, "backup2_unread");
    if (keep && node.Name() != "list") continue;
    if (node.Name() == "tsetting" || node.Name() == "filter") RestoreSettings(node, query);
    if (node.Name() != "list" && node.Name() != "elem") continue;
    const Xml failure = Attempt([&] {
      const auto restorer = GetRestorer(query, name);
      if (keep)
        RestoreMissing(node, "", query, report);
      else if (node.Name() == "list")
        restorer->RestoreList("", "", node, report);
      else
        restorer->RestoreElem("", "", node, false, report);
    });
    report.SaveMetadataReport(failure, name, name);
  }
}

void RestoreOne(const Xml& document, const backup2::BackupContext& context, Query& query,
                backup2::BackupReport& report) {
  const XmlNode elem = document.GetNode("//list[@name=" + axo_xml::EscapePropValue(context.type) +
                                        "]/elem[@elid=" + axo_xml::EscapePropValue(context.name) + "]");
  if (!elem) return;
  const Xml present = query.Call(context.type);
  const bool exists = Has(present, context.name) || BaseRestorer::RestoreObjectExist(present, context.name);
  for (const auto& [name, value] : context.cparams)
    if (const auto param = GetElemParam(elem, name)) param.SetContent(value);
  if (context.type == "emaildomain") elem.SetProp("norestorechild", "yes");  // its boxes are chosen one by one
  GetRestorer(query, elem.GetProp("name"))->RestoreElem(context.name, "", elem, exists, report);
}

/// The document's domains that the user has handed over since, or that were given to somebody else. With them has gone
/// what lies below, also where their new owner has deleted it.
std::string GoneDomains(const Xml& document, const std::string& user) {
  const std::string id = tvo_db::UserByName(user)->Id.AsString();
  StringSet gone;
  for (const std::string list : {"domain", "webdomain", "emaildomain"}) {
    StringVector names;
    for (const auto& elem : document.GetNodes("//list[@name='" + list + "']/elem"))
      names.push_back(elem.GetProp("elid"));
    if (names.empty() || !tvo_api::HasAction(list)) continue;
    const std::string strangers = "SELECT name FROM " + list + " WHERE name IN (?) AND users<>?";
    for (auto row = tvo_db::GetCache()->Query(tvo_db::Sql(strangers, names, id)); !row->Eof(); row->Next())
      gone.insert(row->AsString(0));
  }
  return str::Join(gone, " ");
}

/// The document's names of a list that only an administrator can give to the user.
StringSet GivenNames(const Xml& document, const std::string& list, const std::string& user) {
  if (!tvo_api::HasAction(list)) return {};
  std::string names;
  for (const auto& elem : document.GetNodes("//list[@name='" + list + "']/elem"))
    names += elem.GetProp("elid") + " " + ParamText(elem, "aliases") + " ";
  return backup2::GivenNames(names, user);
}

/// His jobs name his home, which lies elsewhere where he has another name.
void MoveJobs(const Xml& document, const std::string& home) {
  const StringMap moved = {{convert::FormerHome(document), home}};
  if (moved.contains("") || moved.contains(home)) return;
  // Cron takes no longer ones. A stranger's texts could grow beyond all memory.
  constexpr std::size_t longest = 1000;
  const auto move = [&moved](const std::string& text) {
    std::string now = text;
    if (text.size() <= longest) convert::UpdateDocrootPath(moved, now);
    return now.size() <= longest ? now : text;
  };
  for (const auto& job : document.GetNodes("/doc/list[@name='scheduler']/elem")) {
    job.SetProp("elid", str::url::Encode(move(str::url::Decode(job.GetProp("elid")))));
    if (const XmlNode command = GetElemParam(job, "command")) command.SetContent(move(command.Str()));
  }
}

}  // namespace

void Restore(const backup2::BackupContext& context) {
  backup2::BackupReport report(context.user, context.report_owner);
  axo_xml::Xml document = axo_xml::XmlFile(context.filename);
  backup2::Convert(document, tvo_api::ManagerInfo('b'));

  // Into a hosting user: nobody else's name may give a document his rights. One who is there stays as he is.
  const bool present = Has(Query().Call("user"), context.user);
  // One whose first restore was killed is present, and has no file of his own, which comes at last.
  const bool has_file = axo_file::Exists(user_cf::UserConf::PathOf(context.user));
  const bool cut_off = context.ours && !context.keep && context.type.empty() && !has_file && HasOwnFile(document);
  const bool fresh = !present || context.fresh || cut_off;
  const bool rests = fresh && document.GetNode(UserRecord + std::string("[@active='off']"));
  // Who types a backup's password can have made it himself, and put it where the panel's are.
  const bool by_super = IsSuper(context.report_owner), sealed = context.sealed && (by_super || !context.typed);
  const std::string caller = context.ours && sealed ? "" : context.report_owner;
  if (!present && !MakeUser(document, context.user, caller, report)) return;
  if (fresh && !context.deleted.empty()) {
    tvopriv_action_backup2::DeletedToCreatedInfo(context.user, context.deleted);
    axo_job::Commit();  // he is there, whatever becomes of the rest: else he would pass for the next one with his name
  }
  if (const XmlNode record = document.GetNode(UserRecord)) record.SetProp("norestore", "yes");
  MoveJobs(document, tvo_db::UserByName(context.user)->Home);
  const bool active = tvo_db::UserByName(context.user)->Active;
  if (!active)  // his jobs wake with him
    for (const auto& job : document.GetNodes("/doc/list[@name='scheduler']/elem")) {
      DropParam(job, "active");
      AddParam(job, "active", "off");
    }
  // A job that mirrors a folder elsewhere would delete there what is still to come: they are asked for at last. Those
  // of who is suspended have come at once, and rest.
  if (context.type == Jobs && context.name.empty()) {
    if (!active) return;
    document.RemoveNodes("/doc/*[not(@name='scheduler')]");
  } else if (context.late.contains(Jobs) && active && !rests) {
    document.RemoveNodes("/doc/list[@name='scheduler']");
  }

  Query query(context.user);
  query.user_id = tvo_db::UserByName(context.user)->Id.AsString();
  query.by_himself = context.report_owner == context.user;
  query.for_admin = IsAdmin(context.report_owner);
  query.ours = context.ours;
  query.rest = context.rest;
  query.gone = GoneDomains(document, context.user);
  query.sealed = sealed;
  // Whatever the document is worth: the panel may have got a name since that was the user's then.
  query.by_super = query.servers_name = by_super;
  query.all_rights = query.for_admin && query.ours;  // else he could bring himself what he is denied
  query.has_zones = context.ours && context.type.empty() && !document.GetNode("/doc/unread[not(@elid)]");
  std::map<std::string, StringSet> given;
  for (const char* list : {"domain", "webdomain", "emaildomain"})
    if (query.all_rights && !query.sealed) given[list] = GivenNames(document, list, context.user);
  if (!context.late.empty() && !rests) LeaveDatabases(document, context.late, query);
  if (context.type.empty() || context.name.empty())
    RestoreAll(document, query, report, present && context.keep);
  else
    RestoreOne(document, context, query, report);
  for (const auto& [list, names] : given)
    for (const auto& name : names)
      if (backup2::GivenNames(name, context.user).empty()) AddError(report, name, list, "backup2_name_unsealed");
  // At last, for his sites need jobs.
  if (query.all_rights && (fresh || (context.type.empty() && !has_file)))
    RestoreOwnFile(document, context.user, query.sealed, report);
  if (rests) report.SaveMetadataReport(Query().Call("user.suspend", {{"elid", context.user}}), context.user, "user");
}

void RestoreZones(const backup2::BackupContext& context) {
  backup2::BackupReport report(context.user, context.report_owner);
  const axo_xml::Xml document = axo_xml::XmlFile(context.filename);
  // The panel itself makes them, for whoever has chosen the name server's files. Nothing else gets in that way.
  const std::string others =
      "//*[(self::elem or self::list) and not(@name='domain' or starts-with(@name, 'domain.') or "
      "starts-with(@name, 'dnssec'))]";
  while (const XmlNode other = document.GetNode(others)) other.Unlink();
  for (const auto& unread : document.GetNodes("/doc/unread"))
    AddError(report, unread.GetProp("elid"), unread.GetProp("name"), "backup2_unread");
  const XmlNode list = document.GetNode("/doc/list[@name='domain']");
  if (!list) return;

  Query panel;
  panel.gone = GoneDomains(document, "root");
  const Xml present = panel.Call("domain", {{"p_disable", "on"}});
  for (const auto& zone : document.GetNodes("/doc/list[@name='domain']/elem")) {
    const std::string name = zone.GetProp("elid");
    if (BaseRestorer::RestoreObjectExist(present, name))
      zone.Unlink();
    else  // the name server may have it again, with its own files
      panel.Call("load_dns_zone", {{"name", name}, {"type", "master"}});
  }
  GetRestorer(panel, "domain")->RestoreList("", "", list, report);
}

}  // namespace tvopriv_action_metadata
