/*
 * Writes a database out as an SQL file, either sent to the caller or left in a folder he names,
 * and loads such files back. The upload form and the form that picks a file from the owner's home
 * load nothing themselves: they work out a path and submit "db.restore" with "chosen_by_hand" on,
 * which switches on stricter checks there. A full restore takes its calls in order: the content
 * first, then the users, then the definers. Nothing is remembered between calls, so each request
 * must carry all that its step needs.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/upload.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/dbms.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include "accounts.h"
#include "action_db.h"
#include "driver_tools.h"
#include "restore.h"

// The functions that move a database's content into a file, and back.
namespace tvopriv_action_database {
namespace {

using axo_file::safe::Folder;
using tvo_api::Session;

template <class Base>
struct Child : Base {
  Child(const char* name, const ActionDatabase* list) : Base(name, axo_access::AccessUser, list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }
};

// A caller at user level or below gets his own account, whatever "owner" his request names. Only
// above that level is the field read.
OwnerCursor OwnerIn(const Session& ses) {
  return ses.auth.level() <= axo_access::User ? tvo_db::UserByName(ses.auth.name()) : tvo_api::ChosenUser(ses, "owner");
}

/// What both forms show. Returns the database's owner.
OwnerCursor ShowTarget(Session& ses, const ActionDatabase& list, const std::string& key) {
  const auto database = list.GetCursor();
  if (!list.FindAndCheck(ses, database, key)) throw axo_err::Missed("db", key);
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(database->Owner.AsString());
  ses.NewNode("name", database->Name);
  if (ses.auth.level() > axo_access::User) {
    tvo_api::RequireReachable(ses, *owner);  // the page lists his home
    ses.NewNode("owner", owner->Name);
    ses.NewNode("plid", owner->Home);
    ses.NewNode("plname", database->Name);  // what the page is about, and not that folder
  }
  ses.NewNode("server", ServerOf(database)->Name);
  ses.NewNode("axoname", tvo_api::GetAxoName());
  ses.NewNode("saveasnew", "on");
  return owner;
}

}  // namespace

// With "elid" the dump goes to the caller as a download. Without it the file stays on the server
// and only its path is returned, which counts as a modification.
class ActionDatabase::Dump : public Child<tvo_api::Action> {
 public:
  explicit Dump(const ActionDatabase* list) : Child("dump", list) {}
  bool IsModify(const Session& ses) const override { return !ses.Has("elid"); }

  void Execute(Session& ses) const override {
    const auto database = Find(ses);
    CheckUserAccess(ses, database);
    const std::string name = database->Name;
    if (ses.Has("elid")) {
      const std::string path = axo_file::Tmp("tmp/dump").path;
      DumpInto(database, path);
      return ses.SendFromFile(name + ".sql", path, true);
    }
    const std::string folder = ses.Param("backuptmpdir");
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(database->Owner.AsString());
    // Elsewhere on the server its text could be read as a configuration.
    const bool is_his = owner->Level == axo_access::User && IsInHome(owner->Home, folder);
    // From Super up, any folder will do as long as one is named. Below that it must lie in the
    // home of the database's owner, and that owner must himself be at user level.
    if (folder.empty() || (ses.auth.level() < axo_access::Super && !is_his)) throw axo_err::Missed("path", folder);
    const std::string path = axo_file::ConcatPath(folder, name + ".sql");
    DumpInto(database, path);
    ses.NewNode("path", path);
  }

 private:
  static DatabaseCursor Find(const Session& ses) {
    if (ses.Has("elid")) return DatabaseByKey(ses.Param("elid"));
    for (const char* param : {"server", "name"})
      if (ses.Param(param).empty()) throw axo_err::Value(param, "");
    return DatabaseByKey(DatabaseKey(ses.Param("name"), ses.Param("server")));
  }

  // By its words too: a path that only leads there now would be trusted.
  static bool IsInHome(const std::string& home, const std::string& path) {
    // The added slash keeps neighbours apart: with the home /home/ann, the path /home/anna/x
    // doesn't start with /home/ann/.
    return axo_file::GoodPath(path).starts_with(axo_file::GoodPath(home) + "/") && axo_file::IsChild(home, path);
  }
};

class ActionDatabase::DumpPath : public Child<tvo_api::Action> {
 public:
  explicit DumpPath(const ActionDatabase* list) : Child("dumppath", list) {}

  void Execute(Session& ses) const override { ses.NewNode("dumppath", DumpFolder(OwnerIn(ses)).name()); }
};

// Each call does one step, picked by "type". A user step handles a single user, so a database with
// three users takes three such calls.
class ActionDatabase::Restore : public Child<tvo_api::Action> {
 public:
  explicit Restore(const ActionDatabase* list) : Child("restore", list) {}

  void Execute(Session& ses) const override {
    const auto server = ServerByName(ses.Param("server"));
    const auto owner = OwnerIn(ses);
    if (ses.Param("type") == "db") Database(ses, server, owner);
    if (ses.Param("type") == "db.users") User(ses, server, owner);
    // For one that was made from that dump, and has its users since.
    if (ses.Param("type") == "db.definers") GiveBackDefiners(server, owner, ses.Param("name"), ses.Param("path"));
    ses.Ok();
  }

 private:
  static void Database(const Session& ses, const ServerCursor& server, const OwnerCursor& owner) {
    std::string path = ses.Param("path"), name = ses.Param("name");
    if (path.empty() || !test::Path(path)) throw axo_err::Value("path", path);
    // A restore can make a database that didn't exist, so the caller needs the right to the form
    // that makes them.
    if (!tvo_api::GetAction("db.edit").Authorize(ses.auth)) RefuseCall("db.edit");
    // One that was made by hand may have a name that the panel wouldn't give.
    const auto present = tvo_db::GetCache()->Get<DbAssign>();
    if (!present->FindByName(name, server->Id.AsString())) name = NameInRightCase(ses, name);
    // The form is one database's, and says that another name makes a new one.
    const std::string opened = ses.Param("elid");
    // Opened for shop with the name blog typed in, this refuses if the server already has a blog,
    // as the form never spoke of replacing that one. The name shop itself, or one not in use, goes
    // on. Without "elid" nothing is compared.
    if (ses.Checked("chosen_by_hand") && !opened.empty() && opened != DatabaseKey(name, server->Name) &&
        present->FindByName(name, server->Id.AsString()))
      throw axo_err::Exists("name", name);
    const auto driver = Connect(server);
    const bool by_hand = ses.Checked("chosen_by_hand");
    // Counted before the load, which may replace the old tables. A database that doesn't exist yet
    // counts as 0, and no result can fall below that.
    const int before = by_hand && driver->DatabaseExists(name) ? driver->CountTables(name) : 0;
    RestoreDatabase(server, owner, name, path, !ses.Checked("drop_existing_users"), ses.Param("charset"));
    // Only a file chosen by hand is judged: otherwise the fixed 1 passes both tests, as the count
    // before is 0 then. With 10 tables before, 4 now are refused, since 8 < 10, while 5 pass,
    // since 10 is not less than 10.
    const int now = by_hand ? driver->CountTables(name) : 1;
    // The file may come from another, empty database, and would leave nothing of this one. A backup may be so.
    if (now == 0) throw tvopriv_dbms::RestoreRefused("The file makes no table");
    // Or it holds a single table, which other programs would add to those that are there.
    if (2 * now < before)
      throw tvopriv_dbms::RestoreRefused(
          "The file makes " + str::Str(now) + " of " + str::Str(before) +
          " tables, and all others would be lost: phpMyAdmin adds single ones. If it is to replace "
          "them all the same, delete them there first");
  }

  // Gives one user back to an existing database by submitting the user form. A user of this
  // database is edited by "elid". One that the owner has only on his other databases goes in by
  // "name", and one he has nowhere on this server is made by "username".
  static void User(const Session& ses, const ServerCursor& server, const OwnerCursor& owner) {
    const std::string name = ses.Param("name"), dbname = ses.Param("dbname"), owner_id = owner->Id.AsString();
    const auto database = DatabaseByKey(DatabaseKey(dbname, server->Name));
    if (database->Owner.AsString() != owner_id) throw axo_err::Error("dbms", "db_exists", name);
    if (dbms::IsTemporaryUser(name) && ses.auth.level() < axo_access::Admin) throw axo_err::Value("username", name);
    const auto driver = Connect(server);
    StringSet users;
    driver->GetDatabaseUsers(dbname, users);
    const bool edited = users.contains(name);
    const bool made =
        !edited && !OwnUsers(driver, server, owner_id, DatabasesOf(owner_id, server->Id.AsString())).contains(name);

    tvo_api::SessionConnection form(ses);
    form.set_param("plid", DatabaseKey(dbname, server->Name));
    form.set_param("sok", "ok");
    // An "elid" left over from the request would turn making a user into editing one, so it is
    // removed.
    edited ? form.set_param("elid", name) : form.del_param("elid");
    if (made) {
      form.set_param("username", name);
      form.del_param("name");
    }
    tvo_api::Submit(form, ses.auth, "db.users.edit");
    // Tested after the submit, when the new user is counted too. One that was there before adds
    // nothing to the count.
    if (made) tvo_limit::CheckLimit(owner, "db_users");
  }
};

/// The dump comes in the field "file".
class ActionDatabase::Upload : public Child<tvo_api::FormAction> {
 public:
  explicit Upload(const ActionDatabase* list) : Child("upload", list), list_(list) {}

  void Get(Session& ses, const std::string& key) const override {
    ses.NewSelect("type");
    for (const char* type : {"data", "link"}) ses.AddChildNode("msg", type);
    ShowTarget(ses, *list_, key);
  }

  void Set(Session& ses, const std::string&) const override {
    tvo_api::CheckUpload(ses);
    if (ses.Param("type") == "link") throw axo_err::Value("type", "link");
    const auto owner = OwnerIn(ses);
    const Folder folder = DumpFolder(owner);
    const auto file = folder.MkTmpFile("upload", axo_file::Attrs(0600, owner->Uid, owner->Gid));
    tvo_api::ReadUpload(ses, [&file](const std::string& piece) { file.Append(piece); });

    tvo_api::SessionConnection request(ses);
    // The form's own "type" says how the file arrives, such as "data". Restore expects the kind of
    // step there, so it must be overwritten.
    request.set_param("type", "db");
    request.set_param("chosen_by_hand", "on");
    request.set_param("path", axo_file::ConcatPath(folder.name(), file.name()));
    tvo_api::Submit(request, ses.auth, "db.restore");
  }

 private:
  const ActionDatabase* list_;
};

/// The dump is picked from the owner's home. The key of an entry of the tree is its path in hexadecimal digits.
class ActionDatabase::LocalUpload : public Child<tvo_api::FormAction> {
 public:
  explicit LocalUpload(const ActionDatabase* list) : Child("localupload", list), list_(list) {}

  void Get(Session& ses, const std::string& key) const override {
    const auto owner = ShowTarget(ses, *list_, key);
    if (owner->HomeExists()) BuildTree(ses, owner, owner->Home);
  }

  // Answers with one level of the tree. The empty key is the one BuildTree gives to the root
  // entry, and means the home.
  void SetValues(Session& ses, const std::string&, const std::string& key) const override {
    const auto owner = OwnerIn(ses);
    BuildTree(ses, owner, key.empty() ? owner->Home.AsString() : axo_file::GoodPath(str::hex::Decode(key)));
  }

  // The path comes from the request and need not be one that the tree offered, so it is tested
  // anew: inside the home, present, and a plain file.
  void Set(Session& ses, const std::string& key) const override {
    const std::string path = axo_file::GoodPath(str::Trim(str::hex::Decode(ses.Param("path"))));
    if (path.empty()) throw axo_err::Missed("dump_path", "");
    if (!axo_file::IsChild(OwnerIn(ses)->Home, path)) throw axo_err::Error("dbms", "dump_not_file", path);
    // A link at the end of the path isn't followed, so it doesn't pass as a plain file below. A
    // missing file is let through here to get an error of its own.
    const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
    if (info.IsMissed()) throw axo_err::Access("path", path);
    if (!info.IsFile()) throw axo_err::Error("dbms", "dump_not_file", path);
    // The key of the opened database goes along as "elid": Restore compares it with the name to
    // see whether another database would be replaced.
    StringMap params = {{"type", "db"}, {"path", path}, {"chosen_by_hand", "on"}, {"elid", key}};
    for (const char* param : {"server", "name", "owner"}) params[param] = ses.Param(param);
    tvo_api::Submit(ses, "db.restore", params);
  }

 private:
  static void BuildTree(Session& ses, const OwnerCursor& owner, const std::string& path) {
    const std::string relative = owner->GetHomeRelPath(path);
    const Folder folder = axo_file::safe::GetFolder(owner->GetHome(), relative);
    if (!folder) throw axo_err::Access("path", path);
    auto tree = ses.NewNode("tlist");
    tree.SetProp("name", "path");
    if (!relative.empty()) return FillTree(tree, folder, path);
    auto root = tree.AppendChild("val", ses.auth.level() < axo_access::Admin ? "~/" : path);
    root.SetProp("key", "");
    root.SetProp("img", "p-file-0");
    root.SetProp("colapsed", "yes");
    FillTree(root.AppendChild("tlist"), folder, path);
  }

  static void FillTree(axo_xml::XmlNode tree, const Folder& folder, const std::string& path) {
    int room = 10'000;  // he can have millions, and each takes a kilobyte or more in the page
    for (auto dir = folder.GetDir(); room && dir.Read();) {
      const auto info = dir.Info();
      // Sockets, devices and the like are skipped before the countdown, so they use up no room. Of
      // 10,001 plain files, 10,000 are shown.
      if (!info.IsDir() && !info.IsFile()) continue;
      --room;
      const std::string full = axo_file::ConcatPath(path, dir.name());
      auto entry = tree.AppendChild("val", dir.name());
      // The key holds the full path, so a later request needs no memory of the tree: /a becomes
      // 2f61, and decoding gives /a back.
      entry.SetProp("key", str::hex::Encode(full));
      entry.SetProp("img", info.IsDir() ? "p-file-0" : GetFileIcon(full));
      if (!info.IsDir()) continue;
      // A folder gets an empty list and not its entries: those come through SetValues, one level
      // at a time.
      entry.AppendChild("tlist");
      if (safe_file::HasEntries(folder.GetFolder(dir.name()))) entry.SetProp("collapsed", "yes");
    }
  }

  static std::string GetFileIcon(const std::string& path) {
    static const StringMap icons = {{".tar", "p-file-1"}, {".zip", "p-file-4"}, {".rar", "p-file-6"}};
    for (const auto& [ending, icon] : icons)
      if (path.ends_with(ending)) return icon;
    return "p-file-100";
  }

  const ActionDatabase* list_;
};

// Upload and LocalUpload keep the pointer to this list, so it must outlive them.
void ActionDatabase::AddDumps() {
  new DumpPath(this);
  new Dump(this);
  new Restore(this);
  new Upload(this);
  new LocalUpload(this);
}

}  // namespace tvopriv_action_database
