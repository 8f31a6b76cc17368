// Forms that bring backups from elsewhere. Programs of the front server take the archives, keep each as its user's
// "custom" backup, and send the form on to us; we restore that.
#include <backup_common/kit/report.h>
#include <core/backup/pieces.h>
#include <core/backup/settings/path_tree.h>
#include <core/backup/state.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <utility>
#include <vector>

#include "pieces.h"
#include "restores.h"

namespace tvopriv_action_backup2 {
namespace {

using tvo_api::Session;

// OldArchive is both a choice in the form's "type" and, through HandOver, the end of a function's
// name, so it can't be renamed for one of them alone. Tree is the field by which the
// administrator's SetValues knows a click in the tree.
const std::string Tree = "local_tree", OldArchive = "panvera4_arc";

/// `present` are the arguments for what becomes of one who is here when it begins.
void ImportCustom(const Session& ses, std::string user, const StringVector& present) {
  // Only a name that is none of the caller's customers has to pass as a new one. A customer's own
  // name is taken as it stands.
  if (!IsCustomer(ses, user)) CheckNewName("restore_user", user);  // an archive can call its owner "root"
  StartRestore(ses, {user, user, {"--date", "custom"}, {}, present, "import"});
}

/// One who is being restored already is in the report: the others needn't wait for him.
void ImportAll(const Session& ses, std::string users) {
  // A mode without an entry here, such as "skip" or an empty one, ends as "--present left", so who
  // is here already is left alone unless the form clearly says otherwise.
  const StringMap ways = {{"append", "completed"}, {"replace", "replaced"}};
  const auto chosen = ways.find(ses.Param("overwrite_mode"));
  const StringVector present = {"--present", chosen == ways.end() ? "left" : chosen->second};
  StringVector busy;
  bool started = false;
  while (!users.empty()) {
    const std::string user = str::GetWord(users, ',');
    // With "anna,ben,cleo" and ben busy, anna and cleo are started and ben is kept for the loop
    // below. GetWord takes each name off the list, which is what ends this loop.
    if (IsRestoring(user)) {
      busy.push_back(user);
      continue;
    }
    ImportCustom(ses, user, present);
    started = true;
  }
  // This has to wait for the end of the first loop, as only then is it known whether anyone was
  // started. If none was, the first busy user becomes the form's error and nothing is half done;
  // otherwise each busy one gets a row in the caller's report. An empty list of users does
  // neither.
  for (const std::string& user : busy) {
    const axo_err::Exists running("restore", user);
    if (!started) throw running;
    backup2::BackupReport(user, ses.auth.name()).SaveMetadataReport(running.xml(), user, "user");
  }
}

/// Goes on in the wizard that moves users in from servers and archives of that kind.
void HandOver(Session& ses, const std::string& type, const std::vector<std::pair<std::string, std::string>>& params) {
  // The type and the names of parameters go in as they are, so they must be plain words from this
  // code. Values may hold any text, as they are encoded: an "&" in a path would otherwise begin
  // another parameter.
  std::string query = "func=userimport." + type + "&itype=" + str::url::Encode(type);
  for (const auto& [name, value] : params) query += "&" + name + "=" + str::url::Encode(value);
  ses.Ok(Session::OkForm | Session::OkChild, query);
}

// AddChildNode fills the select that was opened last, so the types must be added before another
// one is begun.
void OpenForm(Session& ses, const StringList& types) {
  ses.NewNode("restore", "on");
  ses.NewSelect("type");
  for (const std::string& type : types) ses.AddChildNode("msg", type);
  backup2::PathTree(ses, "type").Build(Tree).BuildHides();
}

/// A file was chosen in the tree.
void TakeChosen(Session& ses, const std::string& field, const std::string& value) {
  // The tree sends a path as hex. One tree serves two types, so the path goes into the field that
  // belongs to the chosen one, and the tree is built again around it.
  const std::string path = axo_file::GoodPath(str::hex::Decode(value));
  ses.NewNode(ses.Param("type") == "type_local" ? "local" : "panvera4_arc_path", path);
  backup2::PathTree(ses, "type").ReBuild(field, path);
}

/// By a customer, into his own account.
class ActionImport : public tvo_api::FormAction {
 public:
  ActionImport() : FormAction("backup2.list.import", axo_access::AccessUser) {}

  void Get(Session& ses, const std::string&) const override {
    StringList types = {"type_file", "type_local"};
    if (!axo_cf::FindOption("DisableUploadUrl")) types.push_back("type_url");
    types.insert(types.end(), {OldArchive, "type_manager"});
    OpenForm(ses, types);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    TakeChosen(ses, field, value);
  }

  void New(Session& ses) const override {
    // Comes before all else: when it throws, nothing has been started or handed over.
    backup2::ThrowReported(ses);
    if (ses.Param("type") == OldArchive) return HandOver(ses, OldArchive, {{"path", ArchivePath(ses)}});
    // The name is that of the session, not one from the form, so the archive lands in the caller's
    // account whatever owner it names. This form has no "overwrite_mode", hence the fixed
    // "replaced".
    ImportCustom(ses, ses.auth.name(), {"--present", "replaced"});
    // Without a local folder the page "backup2.list" has nothing to show him, so he goes to the
    // desktop.
    ses.Ok(Session::OkList, HasLocalDir(ses.auth) ? "func=backup2.list" : "func=desktop");
  }

 private:
  /// A customer's is relative to his home.
  static std::string ArchivePath(const Session& ses) {
    std::string path = ses.Param("panvera4_arc_path");
    if (ses.auth.level() >= axo_access::Admin) return path;
    const std::string home = tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"))->Home;
    // With the home "/home/anna", "/home/anna/old/a.tgz" becomes "old/a.tgz". The slash after the
    // home keeps "/home/annabel/a.tgz" from matching. An empty home is left out, as "/" alone
    // would match every absolute path; a path outside the home stays whole.
    if (!home.empty() && str::StartsWith(path, home + "/")) path.erase(0, home.size() + 1);
    return path;
  }
};

/// By an administrator, of any users.
class ActionAdminImport : public tvo_api::FormAction {
 public:
  ActionAdminImport() : FormAction("backup2.superlist.import", axo_access::AccessAdmin) {
    axo_client::ParamHide("panvera_password");
    axo_client::ParamHide("local_password");
  }

  void Get(Session& ses, const std::string&) const override {
    // Lists the users at once when the form is opened with the other panel and its login filled
    // in, and returns early otherwise. The field's name only has to be another than Tree.
    SetValues(ses, "manager", "");
    // What is picked from this server's disk, and a login by key, are offered from this level on.
    const bool super = ses.auth.level() >= axo_access::Super;
    StringList types = {"type_file"};
    if (super) types.push_back("type_local");
    if (!axo_cf::FindOption("DisableUploadUrl")) types.push_back("type_url");
    if (super) types.push_back(OldArchive);
    types.insert(types.end(), {"panvera4_remote", "panvera5_remote", "type_manager"});
    OpenForm(ses, types);
    ses.NewSelect("overwrite_mode");
    for (const char* mode : {"skip", "append", "replace"}) ses.AddChildNode("msg", mode);
    ses.NewNode("panvera_ssh_port", "22");
    ses.NewSelect("auth_type");
    ses.AddChildNode("msg", "bypassword").SetProp("key", "bypassword");
    if (super) ses.AddChildNode("msg", "bykey").SetProp("key", "bykey");
  }

  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field == Tree) return TakeChosen(ses, field, value);
    if (ses.Param("type") != "type_manager") return;
    // No connection is tried until all three are there, so filling in the form field by field
    // doesn't make it wait each time.
    for (const char* name : {"manager", "user", "password"})
      if (ses.Param(name).empty()) return;
    // Opened before the attempt, so a failed one still leaves the form its select, only without
    // names.
    ses.NewSelect("users");
    try {
      ListUsers(ses);
      // Set on success too, so that an earlier "yes" doesn't stay in the form.
      ses.NewNode("show_remote_panvera5_error", "");
    } catch (const std::exception&) {  // it is in the log, and the form says so
      ses.NewNode("show_remote_panvera5_error", "yes");
    }
  }

  void New(Session& ses) const override {
    backup2::ThrowReported(ses);
    const std::string type = ses.Param("type");
    // Unlike in ActionImport, the path goes on whole, as an administrator's isn't relative to a
    // home.
    if (type == OldArchive) return HandOver(ses, type, {{"path", ses.Param("panvera4_arc_path")}});
    if (type == "panvera4_remote" || type == "panvera5_remote") return HandOver(ses, type, RemoteServer(ses));
    // What is left are the types whose archives have been taken already; "restore_user" names
    // their users, with commas between them.
    ImportAll(ses, ses.Param("restore_user"));
    ses.Ok(Session::OkList, backup2::HasBackup() ? "func=backup2.superlist" : "func=user");
  }

 private:
  /// Those of another panel.
  static void ListUsers(Session& ses) {
    constexpr int Patience = 30;  // seconds: a person waits
    axo_client::Remote panel(ses.Param("manager"));
    panel.SetTimeout(Patience).UnavailableTimeout(Patience);
    const StringMap login = {{"username", ses.Param("user")}, {"password", ses.Param("password")}};
    // Only a reply with both properties counts as a login. Its "id" then stands for the session in
    // the next query. The error thrown otherwise ends in SetValues like a failed connection.
    const auto key = panel.Query("func=auth", login).xml.GetNode("/doc/auth[@id and @level]");
    if (!key) throw axo_err::Access("manager", panel.url());
    for (const auto& name : panel.Query("func=user&auth=?", key.GetProp("id")).xml.GetNodes("/doc/elem/name"))
      ses.AddChildNode("val", name.Str());
  }

  static std::vector<std::pair<std::string, std::string>> RemoteServer(const Session& ses) {
    std::vector<std::pair<std::string, std::string>> params = {{"servername", ServerName(ses.Param("panvera_manager"))},
                                                               {"url", ses.Param("panvera_manager")},
                                                               {"remote_user", ses.Param("panvera_user")}};
    const std::string by = ses.Param("auth_type");
    // With "bykey" no password is sent along, even if the field has one.
    if (by == "bypassword") params.emplace_back("passwd", ses.Param("panvera_password"));
    params.emplace_back("ssh_port", ses.Param("panvera_ssh_port"));
    params.emplace_back("auth_type", by);
    return params;
  }

  static std::string ServerName(std::string url) {
    str::GetWord(url, "://");
    std::string host = str::GetWord(url, '/');
    // An IPv6 address has colons of its own, so it is taken from between its brackets:
    // "[a::b]:1500" gives "a::b", while "panel:1500" is cut at the colon and gives "panel".
    if (host.find('[') == std::string::npos || host.find(']') == std::string::npos) return str::GetWord(host, ':');
    return host.substr(1, host.rfind(']') - 1);
  }
};

}  // namespace

void AddImports() {
  new ActionImport;
  new ActionAdminImport;
}

}  // namespace tvopriv_action_backup2
