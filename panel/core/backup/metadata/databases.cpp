#include <core/backup/metadata/kinds.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <algorithm>

// Databases and their users. What a database holds is restored by "backup2.db".
namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

class DBSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    if (std::ranges::count(excluded_, Column("name"))) return node.AppendChild("elem").Unlink();
    const XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    if (const std::string server = Column("server"); !server.empty()) {
      DropParam(elem, "server");
      AddParam(elem, "server", server);
    }
    AddParam(elem, "server_host", Column("server_host"));
    AddParam(elem, "type", Text(form, "/doc/type"));
    return elem;
  }

 private:
  // What the administrator keeps out of backups.
  const StringVector excluded_ = str::Words(axo_file::ReadE("etc/panvera_backup2.exclude_db"));
};

/// With the word that tells a hashed password from a plain one.
class DBUserSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    AddParam(elem, "hash", Text(form, "/doc/hash"));
    return elem;
  }
};

/// Whether the object has a name. It gets its prefix in front; converters of other panels' backups write one.
bool TakeName(const XmlNode& elem, const std::string& field, const std::string& elid, backup2::BackupReport& report) {
  const std::string name = ParamText(elem, field);
  if (name.empty()) {
    AddError(report, elid, elem.GetProp("name"), "no_prefix_policy");
    return false;
  }
  const std::string prefix = ParamText(elem, field + "_prefix");
  DropParam(elem, field + "_prefix");
  DropParam(elem, field);
  AddParam(elem, field, prefix + name);
  return true;
}

/// Accounts that aren't the owner's have no password in his backup, and none could be made for him.
bool IsStrangers(const XmlNode& user) {
  return ParamText(user, "foreign") == "on";
}

/// Makes a database together with its first user. One whose server isn't here goes to another of the same type.
class DBRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;

  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    if (!TakeName(elem, "name", elid, report)) return false;
    const std::string name = ParamText(elem, "name"), type = ParamText(elem, "type");
    const std::string saved = ParamText(elem, "server"), address = ParamText(elem, "server_host");
    std::string server = saved;
    if (server != "MySQL" && server != "PostgreSQL") {
      const std::string here = FindServer(server, type);
      // One that has to move may have done so before.
      if (here != server && HasSameOfType(name, type)) return false;
      server = here;
      DropParam(elem, "server");
      AddParam(elem, "server", server);
    }
    const std::string id = name + "->" + server;
    if (id != elid) exists = RestoreObjectExist(query.Call("db"), id);
    // One that its server has lost, perhaps with all accounts, is made anew.
    if (exists && query.Call("db.users", {{"elid", id}}).GetNode("/doc/error[@type='missed' and @object='elid']")) {
      query.Call("db.delete", {{"elid", id}});
      exists = false;
    }

    const Xml form = query.Call("db.edit", {{"server", server}});
    Children children;
    FillParams(elem, query, children);
    query.params["contains_prefix"] = "on";
    if (!exists) AddFirstUser(children, form);
    if (exists) query.params["elid"] = id;
    query.params["sok"] = "ok";
    query.params["plid"] = plid;
    const StringMap params = query.params;
    Xml reply = query.Call(func);
    // Somebody else may have the login's name by now, or the server refuse its password. That costs the login, which
    // its own turn tells, not the database.
    if (reply.GetNode("/doc/error") && !exists) {
      query.params = params;
      for (const char* field : {"user", "username"}) query.params.erase(field);
      reply = query.Call(func);
    }
    report.SaveMetadataReport(reply, id, func);
    if (reply.GetNode("/doc/error")) return false;
    if (elem.GetProp("letters") == "doubled") AddError(report, id, func, "backup2_db_letters");
    // Its site goes on asking there, as for one in a container.
    if (server != saved && !address.empty() && address != "localhost")
      AddError(report, id, func, "backup2_db_server", {{"server", saved}, {"host", address}, {"now", server}});
    RestoreChildren(children, id, plid, report);
    return true;
  }

 private:
  /// Whether the user has such a database already, on any server. Of somebody else's the panel refuses the name.
  bool HasSameOfType(const std::string& name, const std::string& type) const {
    const Xml present = query.Call("db");
    for (const auto& key : present.GetNodes("/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]/pair"))
      if (Text(query.Call("db.edit", {{"elid", key.Str()}}), "/doc/type") == type) return true;
    return false;
  }

  /// The saved server, or the first of its type; empty when there is none.
  static std::string FindServer(const std::string& saved, const std::string& type) {
    const Xml servers = Query().Call("db.server");
    const std::string wanted = axo_xml::EscapePropValue(type),
                      of_type = "(type=" + wanted + " or type[@orig=" + wanted + "])";
    const std::string same = "/doc/elem[name=" + axo_xml::EscapePropValue(saved) + " and " + of_type + "]/name";
    return servers.GetNode(same) ? saved : Text(servers, "/doc/elem[" + of_type + "]/name");
  }

  void AddFirstUser(const Children& children, const Xml& form) const {
    XmlNode user = children.empty() ? XmlNode() : children.front().first.FindNode("elem");
    while (user && (!user.IsNode() || IsStrangers(user))) user = user.Next();
    const std::string name = user ? ParamText(user, "username_prefix") + ParamText(user, "username") : "";
    if (name.empty()) return;
    if (Offers(form, "user", name)) {
      query.params["user"] = name;
      DropParam(user, "password");  // the sites that use his other databases know the present one
      return;
    }
    const std::string database = query.params["name"];
    Children none;
    FillParams(user, query, none);
    query.params["name"] = database;
    query.params["username"] = name;
    user.SetProp("made", "yes");  // his own turn finds him here
  }
};

/// One who has other databases here is given this one too.
class DBUserRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    if (IsStrangers(elem) || !TakeName(elem, "username", elid, report)) return false;
    const std::string name = ParamText(elem, "username");
    if (name != elid) exists = RestoreObjectExist(query.Call("db.users", {{"elid", plid}}), name);
    DropParam(elem, "name");
    if (Offers(query.Call("db.users.edit", {{"plid", plid}}), "name", name)) AddParam(elem, "name", name);
    AddParam(elem, "contains_prefix", "on");
    return BaseRestorer::RestoreElem(name, plid, elem, exists, report);
  }
};

}  // namespace

void AddDatabases(Kinds& kinds) {
  kinds.savers["db"] = Make<DBSaver, DummySaver>;
  kinds.savers["db.users"] = Make<DBUserSaver, DummySaver>;
  kinds.restorers["db.edit"] = Make<DBRestorer, DummyRestorer>;
  for (const char* name : {"db.users", "db.users.edit"}) kinds.restorers[name] = Make<DBUserRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
