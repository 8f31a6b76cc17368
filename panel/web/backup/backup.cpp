#include <core/backup/old_part.h>
#include <libaxo/axostr_utf8.h>
#include <tvodb/tvodb.h>
#include <web/backup/restore.h>
#include <web/webdomain/action_webdomain.h>

#include <vector>

// What the sites answer to "backup.list".
namespace tvopriv_web_backup {
namespace {

using axo_xml::XmlNode;
using tvo_api::Session;
using tvopriv_action_webdomain::logger;

const std::string Directory = "webdomain.diraccess", DirectoryUser = Directory + ".user";

struct Site {
  std::string name, owner;
  std::string unicode = str::puny::Decode(name);
};

/// A list of what hangs on a site. `func` is the type of its elements too, and `parent` what their form calls `plid`.
struct Fn {
  std::string func;
  StringMap params;
  std::string key, parent;
};

void DeclareTypes(Session& ses) {
  const XmlNode module = ses.NewNode("module").SetProp("name", "webdomain").SetProp("showowner", "on");
  const auto declare = [&module](const std::string& type) {
    module.AppendChild("type").SetProp("name", type).SetProp("filter_files", "on");
  };
  for (const std::string suffix : {"", ".error", ".redirect", ".diraccess", ".diraccess.user"})
    declare("webdomain" + suffix);
  declare("aps");  // the applications list their own
  module.AppendChild("type").SetProp("name", "phpconf").SetProp("prepfunc", "phpconf.dump");
}

XmlNode AddElement(Session& ses, const std::string& type, const std::string& name) {
  const XmlNode backup = ses.NewNode("elem").AppendChild("backup");
  backup.AppendChild("type", type);
  backup.AppendChild("name", name);
  return backup;
}

void Depend(const XmlNode& backup, const std::string& type, const std::string& name, const char* inside = "on") {
  backup.AppendChild("depend").SetProp("type", type).SetProp("name", name).SetProp("inside", inside);
}

void AddOwner(const XmlNode& backup, const Site& site) {
  backup.AppendChild("owner", site.owner);
  Depend(backup, "user", site.owner);
}

/// Saves the element's form as the site's owner sees it, whatever he may open, and returns the values.
XmlNode AddData(const XmlNode& backup, const Site& site, const std::string& type, StringMap params) {
  params.insert({{"su", site.owner}, {"all_rights", "on"}});
  const auto form = tvo_api::InternalCall(type + ".edit", params);
  const bool is_site = type == "webdomain";
  const XmlNode data = backup.Parent().AppendChild("data");
  for (const auto& value : form.GetNodes("/doc/*[count(*) = 0]")) {
    if (value.Name() == "elid" || (!is_site && value.Str().empty())) continue;
    data.AppendChild(value);
    if (is_site && value.Name() == "docroot") data.AppendChild("home", value.Str());  // as a new site's form asks
  }
  return data;
}

void AddPassword(const XmlNode& data, const Site& site, const std::string& path, const std::string& user) {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT usr.passwd, usr.pwhash FROM webdomain_access_users AS usr LEFT JOIN webdomain_access_dir AS dir ON "
      "usr.webdomain_access_dir = dir.id LEFT JOIN webdomain AS web ON dir.webdomain = web.id WHERE web.name = ? AND "
      "dir.path = ? AND usr.name = ?",
      site.name, path, user);
  if (!row->Eof() && !data.FindNode("pwhash")) data.AppendChild("pwhash", row->AsString(1));
  data.AppendChild("passwd", row->Eof() ? "" : row->AsString(0));
}

void AddChild(Session& ses, const Site& site, const Fn& list, const std::string& key) {
  const bool is_user = list.func == DirectoryUser;
  const XmlNode backup = AddElement(ses, list.func, (is_user ? list.parent : site.name) + key);
  Depend(backup, "webdomain", site.name);
  // By the name of the directory's own element, which has the site's in ASCII form.
  if (is_user) Depend(backup, Directory, site.name + list.params.at("elid"));
  backup.AppendChild("edit_elid", key);
  backup.AppendChild("display_name", key);
  backup.AppendChild("partname", "metadata");
  AddOwner(backup, site);
  // As in a change of the site, its folder isn't read: for one whose owner has made it a file nobody would be saved.
  const XmlNode data =
      AddData(backup, site, list.func, {{"plid", list.parent}, {"elid", key}, {"child_restore", "on"}});
  if (!data.FindNode("plid")) data.AppendChild("plid", list.parent);
  if (is_user) AddPassword(data, site, list.params.at("elid"), key);
}

void AddChildren(Session& ses, const Site& site) {
  const StringMap of_site = {{"elid", site.unicode}};
  std::vector<Fn> lists = {{"webdomain.error", of_site, "code", site.unicode},
                           {"webdomain.redirect", of_site, "path", site.unicode},
                           {Directory, of_site, "path", site.unicode}};
  for (size_t next = 0; next < lists.size(); ++next) {
    const Fn list = lists[next];  // a copy, for they grow
    const auto rows = tvo_api::InternalCall(ses, list.func, list.params);
    for (const auto& row : rows.GetNodes("/doc/elem/" + list.key)) {
      const std::string key = row.Str();
      AddChild(ses, site, list, key);
      if (list.func == Directory)
        lists.push_back({DirectoryUser, {{"plid", site.unicode}, {"elid", key}}, "name", site.unicode + key});
    }
  }
}

void AddSite(Session& ses, const XmlNode& row) {
  const Site site{row.Text("name"), row.Text("owner")};
  const XmlNode backup = AddElement(ses, "webdomain", site.name);
  backup.AppendChild("partname", "metadata");
  backup.AppendChild("path", row.Text("docroot"));
  AddOwner(backup, site);
  if (!ses.Checked("alldata")) return;

  const XmlNode data = AddData(backup, site, "webdomain", {{"elid", site.name}});
  // What an administrator has added to its files. Without it the site is saved all the same.
  const auto lines =
      tvopriv_action_metadata::Query().Call("webdomain.plain", {{"elid", site.name}, {"own_lines", "on"}});
  for (const char* file : {"nginx_data", "apache_data"})
    if (const auto text = lines.GetNode(std::string("/doc/") + file + "[text()]")) data.AppendChild(text);
  if (row.Text("secure") == "on") Depend(backup, "sslcert", site.owner + "%#%" + data.Text("ssl_cert"), "off");
  AddChildren(ses, site);
}

struct EventBackup : tvo_api::Event {
  EventBackup() : Event("backup.list", "webdomain", After, "") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    DeclareTypes(ses);
    const bool filtered = ses.Checked("filter") && ses.Has("username");
    const auto sites = tvo_api::InternalCall("webdomain", "backup2=on");  // also those that wait for a web server
    StringSet owners;
    for (const auto& row : sites.GetNodes("/doc/elem[name]")) {
      const std::string owner = row.Text("owner");
      if (filtered && owner != ses.Param("username")) continue;
      backup2::ListUnlessGone(ses, [&] { AddSite(ses, row); });
      if (owners.insert(owner).second) AddOwner(AddElement(ses, "phpconf", owner), {"", owner});
    }
  }
};

TVO_MODULE(webbackup, "webdomain") {
  new EventBackup;
  new ActionRestoreWebDomain;
  new ActionRestore("webdomain.error", "code");
  new ActionRestore("webdomain.redirect", "path");
  new ActionRestore(Directory, "path");
  new ActionRestore(DirectoryUser, "name");
  MakePhpBackup();
  for (const char* form : {"backups.restore", "backupdata.restore"}) new WebIpFormEvent(form);
}

}  // namespace
}  // namespace tvopriv_web_backup
