/*
 * Offers databases and their accounts to two kinds of backup. For the older one, an event adds the
 * databases and the owners' accounts to the answer of "backup.list", and two restore actions pass
 * what they are given on to "db.restore". For the present one, a single object lists, dumps and
 * restores databases by item name. Its lookup from a name to the row of the assignment is shared
 * with the action that removes a database after a failed restore, so both mean the same one.
 * AddBackup creates these objects.
 */
#include <core/backup/backup_action.h>
#include <core/backup/old_part.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>

#include "accounts.h"
#include "parts.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

using axo_xml::XmlNode;
using tvo_api::Session;

// ---- The older backup asks "backup.list" what there is, and has it restored by "restore.TYPE".

void AddEmpty(XmlNode parent, const char* name, std::initializer_list<std::pair<const char*, std::string>> props) {
  auto node = parent.AppendChild(name);
  for (const auto& [prop, value] : props) node.SetProp(prop, value);
}

void AddTexts(XmlNode parent, std::initializer_list<std::pair<const char*, std::string>> texts) {
  for (const auto& [name, text] : texts) parent.AppendChild(name, text);
}

// The rows are grouped by server, so that one connection and one wait serve all of its databases.
// Each database gives an element, followed by one for each account on it that belongs to its
// owner.
class EventBackupList : public tvo_api::Event {
 public:
  EventBackupList() : Event("backup.list", "db.backup.list", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_DEBUG(logger, "%s", name().c_str());
    auto module = ses.NewNode("module");
    module.SetProp("name", "db");
    module.SetProp("showowner", "on");
    AddEmpty(module, "type", {{"name", "db"}, {"prepfunc", "db.dump"}, {"rootarchiver", "on"}});
    AddEmpty(module, "type", {{"name", "db.users"}});

    // The inner joins leave out assignments whose server or owner has no row any more.
    std::string sql =
        "SELECT db_server.id, db_assign.name, users.name, users.id FROM db_assign"
        " JOIN db_server ON db_assign.db_server = db_server.id JOIN users ON db_assign.users = users.id"
        " WHERE users.level <= 16";
    if (ses.Checked("filter") && ses.Has("username")) sql += tvo_db::Sql(" AND users.name = ?", ses.Param("username"));
    // The loop has no step of its own, because the inner one moves the rows on. Sorting by server
    // keeps the rows of one together: a, a, b makes two calls, with two items and with one.
    // Unsorted, a server could come up several times and be waited for each time.
    for (auto rows = tvo_db::GetCache()->Query(sql + " ORDER BY db_server.name"); !rows->Eof();) {
      const std::string server_id = rows->AsString(0);
      std::vector<Item> items;
      // The first row always fits the id just read from it, so each round takes at least one row
      // and the outer loop ends.
      for (; !rows->Eof() && rows->AsString(0) == server_id; rows->Next())
        items.push_back({rows->AsString(1), rows->AsString(2), rows->AsString(3)});
      AddServer(ses, tvo_db::GetCache()->Get<DbServer>(server_id), items);
    }
  }

 private:
  struct Item {
    std::string name, owner, owner_id;
  };

  /// A server may just be starting, and a backup without accounts would lock its sites out. A restore asks again for
  /// each of its items, with a filter, and doesn't wait.
  static Driver Await(const ServerCursor& server, int attempts) {
    // Six attempts mean at most five pauses, and a single attempt means none. The result is null
    // if the server never answered, so callers must test it.
    Driver driver;
    while (!(driver = ConnectIfPossible(server)) && --attempts > 0) axo_proc::Sleep(5000);
    return driver;
  }

  static void AddServer(Session& ses, const ServerCursor& server, const std::vector<Item>& items) {
    // Without "alldata" only the names are wanted, and no server is contacted. The driver is null
    // then, just as for a server that can't be reached, and the databases are listed without data
    // and accounts.
    const Driver driver = !ses.Checked("alldata") ? nullptr : Await(server, ses.Checked("filter") ? 1 : 6);
    StringSet names;
    for (const auto& item : items) names.insert(item.name);
    // The users of all the databases are asked for at once, before the loop, and not for each
    // database in turn.
    auto users = driver ? UsersOf(driver, names) : std::map<std::string, StringSet>();
    for (const auto& item : items) {
      auto elem = ses.NewElem();
      const auto backup = elem.AppendChild("backup");
      AddTexts(backup, {{"type", "db"},
                        {"subtype", server->Type},
                        {"name", item.name},
                        {"owner", item.owner},
                        {"edit_elid", DatabaseKey(item.name, server->Name)}});
      AddEmpty(backup, "depend", {{"type", "user"}, {"name", item.owner}, {"inside", "on"}});
      if (!driver) continue;
      AddTexts(elem.AppendChild("data"), {{"server", server->Name}, {"charset", driver->GetCharset(item.name)}});
      // A stranger's password must not get into the owner's backup.
      const StringSet own = AccountsOf(item.owner_id, server);
      // A database that isn't in the map gets an empty set here, which is why `users` can't be
      // const.
      for (const auto& user : users[item.name])
        if (own.contains(user)) AddUser(ses.NewElem(), driver, server, item, user);
    }
  }

  static void AddUser(XmlNode elem, const Driver& driver, const ServerCursor& server, const Item& item,
                      const std::string& user) {
    // An account with rights on two databases is listed under both, so its name has to carry the
    // database's key: "web->shop->main" is the account "web" on "shop" at the server "main".
    const std::string key = DatabaseKey(item.name, server->Name);
    const auto backup = elem.AppendChild("backup");
    AddTexts(backup, {{"type", "db.users"}, {"name", user + "->" + key}, {"owner", item.owner}, {"edit_plid", key}});
    AddEmpty(backup, "depend", {{"type", "user"}, {"name", item.owner}, {"inside", "on"}});
    // This names the database's own element by its type and subtype together, such as "db.mysql".
    // The account can't be restored without it.
    AddEmpty(backup, "depend", {{"type", "db." + server->Type.AsString()}, {"name", item.name}, {"inside", "on"}});

    auto data = elem.AppendChild("data");
    const std::string password = PasswordInUse(driver, server->Id.AsString(), user);
    // If no password is known, its hash is saved instead, and "hash" tells which of the two it is.
    // Whoever reads the element has to look at both.
    AddTexts(data, {{"password", password.empty() ? driver->GetPasswordHash(user) : password},
                    {"hash", str::OnOff(password.empty())},
                    {"name", user},
                    {"dbname", item.name},
                    {"server", server->Name}});
    const Rights rights = RightsOf(driver, item.name, user);
    StringSet all;
    driver->GetAllPermissions(all);
    for (const auto& privilege : rights.privileges) data.AppendChild(privilege, "on");
    // Privileges that the account lacks are written out as "off". Leaving them out would lose the
    // difference, as "db.users" gives a new account everything when a request names no privilege.
    for (const auto& privilege : all)
      if (!rights.privileges.contains(privilege)) data.AppendChild(privilege, "off");
    if (rights.remote) data.AppendChild("remote_access", "on");
    if (!rights.hosts.empty()) data.AppendChild("addr_list", str::Join(rights.hosts, " "));
  }
};

// One class serves both kinds of item, and `kind_` tells them apart. Accounts are passed on as
// they come, while the file of a database is first moved to a folder of its owner.
class ActionRestore : public tvo_api::Action {
 public:
  // Root takes the file from wherever it lies, and the answer tells how a wrong one begins.
  explicit ActionRestore(const std::string& kind) : Action("restore." + kind, axo_access::AccessSuper), kind_(kind) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (kind_ == "db.users") ses.NewNode("path");
    // Without "backup_files" there is nothing to restore, and the request ends here with what has
    // been answered so far.
    if (!ses.Has("backup_files")) return;
    backup2::OldPart part(ses);
    // Both kinds go to the same "db.restore", which needs the type to tell them apart.
    part.fields["type"] = kind_;
    if (kind_ != "db") {
      part.Send("db.restore");
      return;
    }

    // The order of the steps matters: the dump is moved to its new name, "db.restore" is sent that
    // path, and only then is the removal added. For "/backup/shop.sql" the folder is "/backup" and
    // the name "shop.sql". A bare file name has no folder, and the current one is taken.
    const auto [above, name] = axo_file::SplitPath(DumpFile(ses));
    const auto folder = DumpFolder(tvo_db::UserByName(ses.Param("owner")));
    const std::string moved = folder.MkTmpFile("restore").name();  // the dump's name can have signs that no path may
    new axo_job::safe::MoveFile(axo_file::safe::Folder(above.empty() ? "." : above), name, folder, moved);
    part.fields["path"] = axo_file::ConcatPath(folder.name(), moved);
    part.Send("db.restore");
    new axo_job::safe::RemoveFile(folder, moved);
  }

 private:
  // The request may name a folder instead of the dump. Then the first entry read from it is taken,
  // so it should hold nothing else. An empty folder is an error.
  static std::string DumpFile(const Session& ses) {
    const std::string path = ses.Param("backup_files");
    if (!axo_file::Info(path).IsDir()) return path;
    axo_file::Dir dir(path);
    if (!dir.Read()) throw axo_err::Error("backup", "no_backup_file");
    return dir.FullName();
  }

  const std::string kind_;
};

// ---- The present backup. An item is a database, named "TYPE.NAME" with the type of its server. Where a user has
// several of that name and type, such as one in a container, they are "TYPE.NAME->SERVER".

class Backup : public backup2::BackupAction {
 public:
  Backup() : BackupAction("db") {}

  void List(Session& ses, const std::string& user) const override {
    const auto rows = tvo_db::GetCache()->Query("SELECT db_server.type, db_assign.name, db_server.name" + Of(user));
    // Maps each item to the servers that have it. If "shop" is on one MySQL server, the item is
    // "mysql.shop"; if it is on the servers "a" and "b", there are two, "mysql.shop->a" and
    // "mysql.shop->b". Find takes these names apart again.
    std::map<std::string, StringSet> servers;
    for (; !rows->Eof(); rows->Next()) servers[rows->AsString(0) + "." + rows->AsString(1)].insert(rows->AsString(2));
    // A user without databases gets no "system" node at all.
    if (servers.empty()) return;
    const auto system = ses.NewNode("system");
    for (const auto& [item, names] : servers)
      for (const auto& server : names)
        AddEmpty(system, "spec", {{"type", "db"}, {"name", names.size() == 1 ? item : DatabaseKey(item, server)}});
  }

  void Dump(backup2::BackupContext& context) const override { DumpInto(Find(context), context.filename); }

  void Restore(backup2::BackupContext& context) const override {
    const auto database = Find(context);
    // Else the new one, which is half loaded, would pass for his.
    if (AwaitsOldDatabase(database->Server.AsString(), database->Name))
      throw axo_err::Error("dbms", "restoring", database->Name);
    const auto driver = Connect(ServerOf(database));
    // Asked once, as the two tests below depend on it. With `keep`, a database that holds
    // something is left as it is; an empty one is loaded, and without `keep` a filled one is too.
    // One that the server doesn't have goes on only if its former users are known.
    const bool exists = driver->DatabaseExists(database->Name);
    // An import that has failed leaves them empty.
    if (context.keep && exists && !driver->IsEmpty(database->Name)) return;
    // Then it is made with the users that it has in the backup, and we are asked again.
    if (!exists && FormerUsers(driver, database).empty()) throw axo_err::Missed("database", database->Name);
    RestoreDatabase(ServerOf(database), tvo_db::UserByName(context.user), database->Name, context.filename, true);
  }

  // The part that List and Find have in common, so that an item can only be found among the
  // databases of the same user. It begins with a space because it follows the selected columns,
  // and it ends inside the WHERE clause, so callers can add further conditions with AND.
  static std::string Of(const std::string& user) {
    return tvo_db::Sql(
        " FROM db_assign JOIN db_server ON db_assign.db_server=db_server.id JOIN users ON db_assign.users=users.id "
        "WHERE users.name=?",
        user);
  }

  static DatabaseCursor Find(const backup2::BackupContext& context) {
    // GetWord cuts the first word off its argument and leaves the rest there, so the order counts.
    // "mysql.shop->main" gives the type "mysql", then the name "shop", and `server` is left with
    // "main". For "mysql.shop" it ends up empty. Only the first dot parts the type, so a name may
    // contain dots.
    std::string server = context.elid, saved = context.name;  // as the backup's document names it
    const std::string type = str::GetWord(server, '.'), name = str::GetWord(server, "->");
    str::GetWord(saved, "->");
    // One whose server isn't here has come to another.
    if (server.empty() && tvo_db::GetCache()->Get<DbServer>()->DbFind("name = ? AND type = ?", saved, type))
      server = saved;
    // Without a server the condition is left out. If several servers have a database of that type
    // and name, the sorting below picks the one that was assigned first.
    const std::string there = server.empty() ? "" : tvo_db::Sql(" AND db_server.name=?", server);
    const auto row = tvo_db::GetCache()->Query("SELECT db_assign.id" + Of(context.user) +
                                                   " AND db_server.type=? AND db_assign.name=?" + there +
                                                   " ORDER BY db_assign.id",  // as older backups name them
                                               type, name);
    if (row->Eof()) throw axo_err::Missed("database", name);
    return tvo_db::GetCache()->Get<DbAssign>(row->Str());
  }
};

/// Deletes a database that a restore has made and couldn't fill.
struct Unmake : tvo_api::Action {
  Unmake() : Action("backup2.db.unmake", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    // The context is read from the request as for a restore, so the same item leads to the same
    // row.
    const auto database = Backup::Find(backup2::BackupContext(ses));
    const auto driver = Connect(ServerOf(database));
    const std::string name = database->Name;
    // A database with something in it is kept, whoever filled it. An empty one, or one that the
    // server doesn't have, is handed to "db.delete".
    if (driver->DatabaseExists(name) && !driver->IsEmpty(name)) return;
    tvo_api::Submit("db.delete", {{"elid", DatabaseKey(name, ServerOf(database)->Name)}});
  }
};

}  // namespace

// The pointers aren't kept here, since the constructors of the base classes take the names under
// which the objects are called. The two ActionRestore objects answer to "restore.db" and
// "restore.db.users".
void AddBackup() {
  new EventBackupList;
  new ActionRestore("db");
  new ActionRestore("db.users");
  new Backup;
  new Unmake;
}

}  // namespace tvopriv_action_database
