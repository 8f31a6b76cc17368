/*
 * Ties container servers to the panel's forms by events that run before or after a page. For
 * db.server.edit the container is made or rebuilt first, the page then gets its address and root
 * login as if they had been typed, and afterwards the container's row is linked to the server that
 * the page has stored. The row's id travels between the two steps in the internal parameter
 * docker_server. Other events mark containers in lists, keep this machine's own addresses among
 * those of database users, and remove a container with its server. Rebuilding and deleting call
 * BeginChange before they touch a container.
 */
#include <database/common.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/error.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include "container.h"

namespace tvopriv_docker_mysql {
namespace {

using tvo_api::Session;
using tvopriv_action_database::ServerByName;

const std::string Loopback = "127.0.0.1", AllAddresses = "0.0.0.0";

/// The address on which a sent form wants the port; `present` where it doesn't say.
std::string WantedAddress(const Session& ses, const std::string& present) {
  // A browser sends the choice of addresses also while it is hidden.
  if (ses.Has("remote_access") && !ses.Checked("remote_access")) return Loopback;
  // A form without the field keeps `present`: that is empty for a new server, which ends as
  // loopback, and the stored address for an existing one, which then doesn't move.
  const std::string address = ses.Has("ip_select") ? ses.Param("ip_select") : present;
  // Both wildcards become the one spelling that is stored and compared. Another IPv6 address
  // passes through unchanged, and ValidateAddress refuses it before a rebuild.
  return address == "*" || address == "::" ? AllAddresses : address.empty() ? Loopback : address;
}

void ShowField(Session& ses, const std::string& name, const std::string& text, bool readonly) {
  ses.NewNode(name, text);
  ses.NodeProp("readonly", readonly ? "yes" : "no");
}

/// Makes and rebuilds the container before the page stores its server.
class EventDockerDbServer : public tvo_api::Event {
 public:
  EventDockerDbServer() : Event("db.server.edit", "docker.db.server.edit", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ses.IsSubmitted()) return PreSet(ses);
    if (ses.IsGet()) SetDockerIParam(ses, ses.Param("elid"));
  }

  void AfterExecute(Session& ses) const override {
    if (ses.IsSubmitted()) return PostSet(ses);
    if (ses.IsGet()) return Get(ses);
    // What is left is a form reporting a changed field: sv_field holds its name, and its value is
    // sent under that name. With sv_field=version the value is the chosen image.
    if (!IsEdit(ses)) SetValues(ses, ses.Param("sv_field"), ses.Param(ses.Param("sv_field")));
  }

 private:
  static bool IsEdit(const Session& ses) { return !ses.Param("elid").empty(); }
  // "exist" means a server that runs already and needs no container. A form without a version
  // counts as that.
  static std::string Version(const Session& ses) {
    return ses.Param("version").empty() ? "exist" : ses.Param("version");
  }

  // An existing server qualifies by its container row, whatever the form says; a new one by its
  // type and a chosen image. Everything else is left to the page alone.
  static bool ProceedSet(const Session& ses) {
    if (IsEdit(ses)) return ContainerOf(ses.Param("elid")) != nullptr;
    return ses.Param("type") == "mysql" && Version(ses) != "exist";
  }

  static void Get(Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (IsEdit(ses)) {
      const auto server = ContainerOf(ses.Param("elid"));
      ses.NewNode("hide_host", server ? "hide" : "");
      // Shows the stored address, so a form sent back untouched asks for no rebuild.
      if (server) ses.NewNode("ip_select", server->Hostname);
      return;
    }
    docker::DockerImages images;
    docker::GetDockerImagesData(images, "mysql");
    const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
    // An image can serve one server at a time. It is offered if it has no row, or if its row has
    // lost its server and only the data are kept. Lookup has to come first, as it puts the cursor
    // on the row that IsNull reads.
    for (const auto& [key, offer] : images)
      if (!server->Version.Lookup(offer.image) || server->Server.IsNull()) ses.AddChildNode("msg", offer.image);
    if (ses.Param("type") == "mysql") SetValues(ses, "version", Version(ses));
  }

  static void SetValues(Session& ses, const std::string& field, const std::string& value) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (field == "host") return;
    const bool other_type = field == "type" && value != "mysql";
    // When the type has changed, the value is the type, so the image has to come from the version
    // field.
    const std::string image = field == "type" ? Version(ses) : value;
    // With another type and no image chosen there is nothing of a container's to take back, so
    // what the user has typed stays.
    if (other_type && image == "exist") return;
    // Leaving the container choice empties both fields and unlocks them. Type "mysql" with version
    // "exist" ends here too.
    if (other_type || image == "exist") return SetValuesNotReadonly(ses);

    ses.NewNode("hide_host", "hide");
    const std::string key = ImageKey(image);
    if (key.empty()) return;
    const auto kept = KeptServer(image);
    // Kept data bring their own name and root password, so both fields are locked and the password
    // isn't shown; Add fills it in from the row. Otherwise the image's key is suggested as the
    // name.
    ShowField(ses, "name", kept ? kept->ServerName.AsString() : key, kept != nullptr);
    ShowField(ses, "password", "", kept != nullptr);
  }

  static void SetValuesNotReadonly(Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ses.NewNode("hide_host", "");
    for (const char* field : {"password", "name"}) ShowField(ses, field, "", false);
  }

  static void PreSet(Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!ProceedSet(ses)) return;
    if (!docker::IsDockerInstalled()) tvo_api::NotConfigured("nodocker", "docker.install", "sok=ok");
    // A request may send only what it changes. Without this a missing name would look like
    // renaming the server to nothing.
    if (IsEdit(ses) && !ses.Has("name")) ses.SetParam("name", ses.Param("elid"));
    // An unchanged name isn't looked up below, since the server's own row would match it. For a
    // new server elid is empty, so the name is looked up.
    const std::string name = ses.Param("name");
    // The page would refuse it too, but only after minutes of work.
    if (name != ses.Param("elid") && tvo_db::GetCache()->Get<tvopriv_action_database::DbServer>()->Name.Lookup(name))
      throw axo_err::Exists("server_name", name);

    const auto server = IsEdit(ses) ? Change(ses) : Add(ses);
    // From here the page works with these values instead of the sent ones, and reaches the new
    // container as it would any other server.
    ses.SetParam("host", docker::HostAndPort(server->Hostname, server->Port.AsString()));
    ses.SetParam("username", "root");
    // Follows from the address and not from what was sent: loopback means off, anything else on,
    // as in RemoteAccessFix.
    ses.SetParam("remote_access", server->Hostname == Loopback ? "off" : "on");
    ses.SetIParam("docker", "on");
    // PostSet finds the row by this. For a server without a container it is never set, and PostSet
    // then does nothing.
    ses.SetIParam("docker_server", server->Id.AsString());
  }

  static ContainerCursor Add(Session& ses) {
    const std::string image = Version(ses);
    // The data in the folder know only their old root password, so it replaces whatever was sent.
    // This must precede the check for an empty password, which kept data thus pass and a new
    // server doesn't.
    if (const auto kept = KeptServer(image)) ses.SetParam("password", kept->RootPasswd);
    if (ses.Param("password").empty()) throw axo_err::Error("required", "password", "");
    tvo_api::Submit(ses, "docker_add_mysql_container",
                    {{"name", ses.Param("name")},
                     {"passwd", ses.Param("password")},
                     {"version", image},
                     {"host", WantedAddress(ses, "")},
                     {"progressid", ses.Param("progressid")}});
    // Looked up again, because for a new server the row wasn't there before the submitted function
    // ran. PreSet reads the result at once, so both folder and row must exist by now.
    return KeptServer(image);
  }

  static ContainerCursor Change(const Session& ses) {
    const auto server = ContainerOf(ses.Param("elid"));
    if (ShouldReinstallContainer(ses)) Reinstall(ses, WantedAddress(ses, server->Hostname));
    // Read afresh by id, which survives a rename: Reinstall has stored the name and the address
    // through a cursor of its own.
    return tvo_db::GetCache()->Get<docker::DbMySQLServers>(server->Id.AsString());
  }

  static void PostSet(const Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!ses.IHas("docker_server")) return;
    const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>(ses.IParam("docker_server"));
    // Only now has the page stored a new server, so its id can't be linked any earlier.
    server->Server = GetDbServerIdByName(ses.Param("name"));
    // The page has logged in with it, whether it has changed it on the server or somebody else has.
    if (!ses.Param("password").empty()) server->RootPasswd = ses.Param("password");
    server->Post();
  }

  // Against the row: only a request from outside knows what its form held before.
  static bool ShouldReinstallContainer(const Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string name = ses.Param("name"), old_name = ses.Param("elid");
    const std::string old_address = ContainerOf(old_name)->Hostname, address = WantedAddress(ses, old_address);
    if (ses.Checked("reinstall")) {
      AXO_DEBUG(logger, "reinstall checked");
    } else if (name != old_name) {
      AXO_DEBUG(logger, "name %s != oldname %s", name.c_str(), old_name.c_str());
    } else if ((address == Loopback) != (old_address == Loopback)) {
      AXO_DEBUG(logger, "remote access chaneged");
    } else if (address != old_address) {
      AXO_DEBUG(logger, "new host. old %s, new %s", old_address.c_str(), address.c_str());
    } else {
      return false;
    }
    return true;
  }

  static void Reinstall(const Session& ses, const std::string& address) {
    const std::string name = ses.Param("name"), old_name = ses.Param("elid");
    // Both checks come before BeginChange, so bad input leaves no note and the old container isn't
    // touched.
    ValidateServerName(name);
    ValidateAddress(address);
    const auto server = ContainerOf(old_name);
    // Starts from the row, so whatever isn't overwritten below carries over to the new container.
    StringMap parameters = server->Parameters();
    parameters["name"] = name;
    parameters["host"] = address;
    AXO_DEBUG(logger, "start reinstall docker %s", old_name.c_str());
    for (const auto& [key, value] : parameters) AXO_DEBUG(logger, "param [%s]%s", key.c_str(), value.c_str());
    // Written before any container changes: if the work is cut off, the note holds both names, and
    // the repair can remove either container.
    BeginChange(server->HomeDir, old_name, name);
    new docker::SetDockerContainer(parameters, old_name, true);
    // The row changes only after the job has been made. If that throws, the row still describes
    // the old container, which is the one a repair would run.
    server->ServerName = name;
    server->Hostname = address;
    server->Post();
    tvo_api::Submit("db.server.update_version", {{"id", server->Server.AsString()}});
  }

  static int GetDbServerIdByName(const std::string& name) { return ServerByName(name)->Id; }
};

struct EventDockerIconDbServer : tvo_api::Event {
  EventDockerIconDbServer() : Event("db.server", "db.server.set_docker_icon", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet()) return;
    const auto container = tvo_db::GetCache()->Get<docker::DockerContainers>();
    for (const auto& row : ses.xml.GetNodes("/doc/elem[name]")) {
      const std::string name = row.Text("name");
      // Goes by the table of containers, so servers outside Docker get no mark.
      if (!container->Find(name)) continue;
      row.AppendChild("docker", "on");
      if (docker::CheckUpdateRuning(name)) row.AppendChild("docker_update");
    }
  }
};

struct EventRemoveColumn : tvo_api::Event {
  EventRemoveColumn() : Event("db.server", "docker_remove_data_column", After, "") {}

  void AfterExecute(Session& ses) const override {
    // Counts rows without a server too, so the column stays while data of a deleted server are
    // kept.
    if (ses.IsGet() && tvo_db::GetCache()->Query("SELECT COUNT(*) FROM db_mysql_servers")->Int() == 0)
      ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='data']");
  }
};

struct EventDbServerSettings : tvo_api::Event {
  EventDbServerSettings() : Event("db.server.settings", "docker_dbserver_settings", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!ses.IsSetValues()) SetDockerIParam(ses, ses.Param("elid"));
  }
};

struct EventDbServerSettingsEdit : tvo_api::Event {
  EventDbServerSettingsEdit() : Event("db.server.settings.edit", "docker_dbserver_settings_edit", After, "#500") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // On this page elid is the setting and plid the server, as in elid=max-connections plid=box.
    if (!ses.IsSetValues()) SetDockerIParam(ses, ses.Param("plid"));
  }
  // Who reaches a container is a matter of its published port, whatever the server inside listens on.
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.IsSubmitted() && ContainerOf(ses.Param("plid"))) tvo_api::SkipAll();
  }
};

/// To a container this machine's own programs come from another host. Every user may come from there, and isn't shown.
class EventDockerInterfaceIp : public tvo_api::Event {
 public:
  explicit EventDockerInterfaceIp(const std::string& func)
      : Event(func, "db.users.edit.docker.ip", After, ""), func_(func) {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    // Empty for a server outside Docker, whose form then goes through unchanged.
    const std::string own = str::Join(OwnAddresses(ses), " ");
    if (own.empty()) return;
    // Only for an existing user: the form didn't show his remote access, so what it says about it
    // isn't his choice.
    if (!ses.Param("elid").empty() && (!ses.Has("remote_access") || ses.Checked("hide_remote_access")))
      return;  // his addresses stay
    if (ses.Checked("remote_access")) {
      if (!str::Trim(ses.Param("addr_list")).empty())
        ses.SetParam("addr_list", str::Trim(ses.Param("addr_list")) + " " + own);
      return;
    }
    // Reached by a new user, or by one whose box was shown and is unticked. In a container that
    // would shut out this machine's programs too, so access is turned on for the own addresses
    // alone.
    if (ses.Checked("hide_remote_access")) ses.SetParam("hide_remote_access", "");
    ses.SetParam("remote_access", "on");
    ses.SetParam("addr_list", own);
  }

  void AfterExecute(Session& ses) const override {
    // The reverse of BeforeExecute, needed only where an existing user's list is shown.
    if (func_ != "db.users.edit" || !ses.IsGet() || !ses.Has("elid")) return;
    const auto list = ses.xml.GetNode("/doc/addr_list");
    const StringSet own = OwnAddresses(ses);
    if (!list || list.Str().empty() || own.empty()) return;
    AXO_DEBUG(logger, "docker ip %s", str::Join(own, " ").c_str());
    std::string others;
    for (std::string rest = list.Str(); !rest.empty();)
      if (const std::string word = str::GetWord(rest); !own.contains(word)) str::inpl::Append(others, word, " ");
    if (!others.empty()) {
      list.SetContent(others);
      return;
    }
    AXO_DEBUG(logger, "remove all remote access");
    // Nothing but own addresses means that the user has chosen no remote access, so the form shows
    // none. Saving it adds them again.
    ses.xml.RemoveNodes("/doc/addr_list | /doc/remote_access");
  }

 private:
  /// None for a server that is in no container.
  StringSet OwnAddresses(const Session& ses) const {
    const std::string bridge = axo_cf::GetParam("DockerIntIp");
    std::string key = ses.Param("plid");
    // The database form has the server in its own field; the form of users has it at the end of
    // plid, where "shop->box" gives "box".
    const auto server = ContainerOf(func_ == "db.edit" ? ses.Param("server") : str::RGetWord(key, "->"));
    if (!server || bridge.empty()) return {};
    // What goes to the public address that the list of databases shows also comes from it.
    StringVector shown;
    // A server on all addresses has none of its own to add, so the first of the machine's list
    // stands in.
    if (server->Hostname == AllAddresses) tvo_api::GetIpAddrList(shown);
    if (server->Hostname != AllAddresses && server->Hostname != Loopback) shown.push_back(server->Hostname);
    return {bridge, shown.empty() ? bridge : shown.front()};
  }

  const std::string func_;
};

struct EventDockerMysqlRemove : tvo_api::Event {
  EventDockerMysqlRemove() : Event("db.server.delete.one", "docker.db.server.delete.one", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string name = ses.Param("elid");
    const auto server = ContainerOf(name);
    if (!server) return;
    // Not while the engine is down: it would bring the container back, and no page would know of it.
    docker::DockerOperation(docker::Operation::ps, "-q");
    // With an empty new name the note holds only the old one. Should the deletion be cut off while
    // the row still has its server, the repair runs the container again.
    BeginChange(server->HomeDir, name, "");
    // Made before the stop, so that when anything later fails, onRollback starts the container
    // again. The removal itself waits for onCommit.
    new docker::RmDockerContainer(name);
    try {
      docker::DockerOperation(docker::Operation::stop, axo_proc::Escape(name));
    } catch (const axo_err::Error&) {
      // It is gone already, or the removal will say what is the matter.
    }
  }
};

}  // namespace

// Stands apart from the others because the module adds this event even without an engine.
void AddServerFormEvent() {
  new EventDockerDbServer;
}

void AddContainerEvents() {
  new EventDockerIconDbServer;
  new EventDockerMysqlRemove;
  new EventDockerInterfaceIp("db.edit");
  new EventDockerInterfaceIp("db.users.edit");
  new EventDbServerSettingsEdit;
  new EventDbServerSettings;
  new EventRemoveColumn;
}

}  // namespace tvopriv_docker_mysql
