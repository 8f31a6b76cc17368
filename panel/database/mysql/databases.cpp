#include <database/mysql/guest.h>
#include <database/mysql/mysql.h>
#include <database/mysql/sql_text.h>
#include <database/repair.h>

#include <algorithm>
#include <cctype>
#include <sstream>

using namespace tvopriv_dbms_mysql;
using tvopriv_dbms::Column;

namespace my_job {
namespace {

std::string Schema(const Server& server, const std::string& column, const std::string& db) {
  return server.Query("SELECT " + column + " FROM INFORMATION_SCHEMA.SCHEMATA WHERE SCHEMA_NAME = " + server.Quote(db))
      ->Str();
}

/// Their quoted names, with the dot that stands behind the database's.
StringVector Tables(const Server& server, const std::string& db) {
  StringVector tables;
  for (auto row = server.Query("SHOW FULL TABLES IN " + Name(db)); !row->Eof(); row->Next())
    if (row->AsString(1) != "VIEW") tables.push_back("." + Name(row->AsString(0)));
  return tables;
}

/// Programs can keep one open for days, and with it each table that they have read.
void EndTransactions(const Server& server, const std::string& db) {
  try {
    for (const auto& user : UsersOf(server, db)) server.Disconnect(user, db);
  } catch (const axo_db::Fail&) {  // a rented server may let nobody do this, and mostly nothing is in the way
  }
}

/// Waits until no site's open transaction holds a table. It is to do so as long as the triggers are there.
void AwaitTables(const Server& server, const std::string& db) {
  std::string locks;
  for (const auto& table : Tables(server, db)) str::inpl::Append(locks, Name(db) + table + " WRITE", ", ");
  if (locks.empty()) return;
  try {
    server.Query("LOCK TABLES " + locks);
  } catch (const axo_db::Fail&) {
    if (server.Query("SHOW ERRORS")->AsString("Code") == "1205") throw;
    return;  // a damaged one can be moved all the same
  }
  server.Query("UNLOCK TABLES");
}

/// In one statement, which moves all or none.
void MoveTables(const Server& server, const std::string& from, const std::string& to) {
  std::string moves;
  for (const auto& table : Tables(server, from))
    str::inpl::Append(moves, Name(from) + table + " TO " + Name(to) + table, ", ");
  if (!moves.empty()) server.Query("RENAME TABLE " + moves);
}

/// Columns that take their defaults from a sequence name its database. `from` is the one where both were before. The
/// owner names the columns, and so he can write part of these statements: they run with no more rights than his.
void MoveDefaults(const Server& server, const std::string& from, const std::string& db) {
  if (server.Query("SHOW FULL TABLES IN " + Name(db) + " WHERE Table_type = 'SEQUENCE'")->Eof()) return;
  const std::string before = " DEFAULT nextval(" + Name(from) + ".", after = " DEFAULT nextval(" + Name(db) + ".";
  const Guest guest(server, {from, db}, Guest::Read);
  for (const auto& table : Tables(server, db)) {
    std::istringstream lines((*guest).Query("SHOW CREATE TABLE " + Name(db) + table)->AsString(1));
    for (std::string line; std::getline(lines, line);)
      if (line.find(before) != std::string::npos)
        (*guest).Query("ALTER TABLE " + Name(db) + table + " MODIFY " +
                       str::Replace(line.substr(0, line.find_last_not_of(',') + 1), before, after));
  }
}

/// On single tables and routines.
void MoveGrants(const Server& server, const std::string& from, const std::string& to) {
  bool moved = false;
  for (const auto& table : GrantTables)
    moved |= server
                 .Query("UPDATE IGNORE mysql." + table + " SET Db = " + server.Quote(to) +
                        " WHERE Db = " + server.Quote(from))
                 ->Affected() != 0;
  if (moved) server.Flush();
}

/// Those of `staying` users on the whole database aren't moved.
void MoveRights(const Server& server, const std::string& from, const std::string& to, const StringSet& staying = {}) {
  std::string move = "UPDATE IGNORE mysql.db SET Db = " + server.Quote(Pattern(to)) + " WHERE " + server.IsDb(from);
  for (const auto& user : staying) move += " AND User <> " + server.Quote(user);
  if (server.Query(move)->Affected() != 0) server.Flush();
  MoveGrants(server, from, to);
}

/// For a renaming that goes no further. All but the tables and their triggers is still where it was.
void MoveBack(const Server& server, const std::string& from, const std::string& to, bool with_rights) {
  if (with_rights) MoveRights(server, to, from);
  DropTriggers(server, to);
  MoveTables(server, to, from);
  MoveDefaults(server, to, from);
}

/// Whether tables of others refer to those of this database, or the other way round. The list with all that there is to
/// know opens each table of the server.
bool HasForeignKeys(const Server& server, const std::string& db) {
  // It has a way of its own to write what else is in names that were made by hand.
  const auto is_usual = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-' || c == '.'; };
  if (!server.Since("10.0", "5.6") || !std::ranges::all_of(db, is_usual)) return true;
  const std::string is_db = ", '/', 1) IN ('" + db + "', '" + str::Replace(db, {{"-", "@002d"}, {".", "@002e"}}) + "')";
  return !server
              .Query("SELECT 1 FROM information_schema.INNODB_" + std::string(server.IsMySql8() ? "" : "SYS_") +
                     "FOREIGN WHERE SUBSTRING_INDEX(BINARY REF_NAME" + is_db + " XOR SUBSTRING_INDEX(BINARY FOR_NAME" +
                     is_db + " LIMIT 1")
              ->Eof();
}

/// By the databases of the table that refers to another, and of that one.
using Leads = std::function<bool(const std::string& from, const std::string& to)>;

/// Tables of one database refer to those of another. These keys are to lead to a third, or with an empty `to` to go:
/// else their tables take no new rows, and the server doesn't drop what they refer to. By now a view may have a table's
/// name, and SHOW CREATE would run its functions with our rights; what we ask here runs none.
void MoveForeignKeys(const Server& server, const Leads& leads, const std::string& to) {
  server.Query("SET foreign_key_checks = 0");
  for (auto key = server.Query(
           "SELECT CONSTRAINT_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, REFERENCED_TABLE_NAME, UPDATE_RULE, DELETE_RULE,"
           " UNIQUE_CONSTRAINT_SCHEMA FROM information_schema.REFERENTIAL_CONSTRAINTS");
       !key->Eof(); key->Next()) {
    if (key->AsString(0) == key->AsString(6) || !leads(key->AsString(0), key->AsString(6))) continue;
    const std::string name = key->AsString(2);
    const std::string table = "ALTER TABLE " + Name(key->AsString(0)) + "." + Name(key->AsString(1));
    try {
      std::string columns, referenced;
      for (auto column = server.Query(
               "SELECT CONSTRAINT_NAME, COLUMN_NAME, REFERENCED_COLUMN_NAME FROM information_schema.KEY_COLUMN_USAGE"
               " WHERE REFERENCED_TABLE_NAME IS NOT NULL AND TABLE_SCHEMA = " +
               server.Quote(key->AsString(0)) + " AND TABLE_NAME = " + server.Quote(key->AsString(1)) +
               " ORDER BY ORDINAL_POSITION");
           !column->Eof(); column->Next()) {
        if (column->AsString(0) != name) continue;  // here, since the server takes "a" for "A"
        str::inpl::Append(columns, Name(column->AsString(1)), ", ");
        str::inpl::Append(referenced, Name(column->AsString(2)), ", ");
      }
      // Not in one statement: the name has to be free.
      server.Query(table + " DROP FOREIGN KEY " + Name(name));
      if (!to.empty())
        server.Query(table + " ADD CONSTRAINT " + Name(name) + " FOREIGN KEY (" + columns + ") REFERENCES " + Name(to) +
                     "." + Name(key->AsString(3)) + " (" + referenced + ") ON UPDATE " + key->AsString(4) +
                     " ON DELETE " + key->AsString(5));
    } catch (const axo_err::Error& error) {
      AXO_LOG(tvopriv_dbms::logger, WARNING, "Can't move the foreign key %s: %s", (table + " " + Name(name)).c_str(),
              error.what());
    }
  }
  server.Query("SET foreign_key_checks = DEFAULT");
}

Leads To(const std::string& db) {
  return [db](const std::string&, const std::string& to) { return to == db; };
}

/// Nothing of a database's users reaches into the next one of its name: no table that a connection keeps open, and no
/// foreign key, which can name tables that are still to come. Those lead to `to` then, or go.
void FreeName(const Server& server, const std::string& db, const StringSet& users, const std::string& to) {
  for (const auto& user : users) server.Disconnect(user);
  DropWindows(server, db);
  if (HasForeignKeys(server, db)) MoveForeignKeys(server, To(db), to);
}

/// The accounts that just load or dump another database of the same owner, and may read this one. He can log in as one
/// that loads, for its client runs as him.
StringSet Loaders(const Server& server, const std::string& db) {
  return Column(
      server.Query("SELECT USER FROM information_schema.PROCESSLIST WHERE USER LIKE 'tmp\\_%' AND USER IN"
                   " (SELECT User FROM mysql.db WHERE Insert_priv = 'N' AND " +
                   server.IsDb(db) + ")"));
}

class jCreateDatabase : public Job {
 public:
  jCreateDatabase(const Server& server, std::string name, const std::string& charset)
      : Job(server), name_(std::move(name)) {
    const bool usual = charset.empty() || charset == "default";
    server_.Query("CREATE DATABASE " + Name(name_) + (usual ? "" : " CHARACTER SET " + Name(charset)));
    AllOrNothing([this] { RevokeAll(server_, name_, ""); });  // what was left of an earlier one of this name
  }

 private:
  void onRollback() override {
    server_.Disconnect("", name_);  // a client that was ended may still have the server at work there
    server_.Query("DROP DATABASE " + Name(name_));
  }

  std::string name_;
};

class jRenameDatabase : public Job {
 public:
  jRenameDatabase(const Server& server, std::string from, std::string to)
      : Job(server), from_(std::move(from)), to_(std::move(to)), owners_(OwnersAccounts(server, from_)) {
    Execute(from_, to_);
  }

 private:
  void onCommit() override {
    server_.Disconnect("", from_);
    // A restore has made another one for the same owner.
    if (!Schema(server_, "SCHEMA_NAME", from_).empty()) return;
    for (const auto& others : {UsersOf(server_, to_), Loaders(server_, to_)})
      owners_.insert(others.begin(), others.end());
    FreeName(server_, from_, owners_, to_);
  }
  void onRollback() override { Execute(to_, from_); }

  void Execute(const std::string& from, const std::string& to) const {
    StringSet members = Column(server_.Query("SHOW TABLES IN " + Name(from)));
    Objects objects = ListObjects(server_, from), triggers;
    ReadObjects(server_, from, objects);
    // One that is locked isn't listed, and would go with the old database.
    StringSet unread = Column(server_.Query("SHOW FULL TABLES IN " + Name(from) + " WHERE Table_type = 'VIEW'"));
    for (const auto& object : objects) {
      if (object.kind == "VIEW") unread.erase(object.name);
      if (object.kind == "FUNCTION") members.insert(object.name);
      if (object.kind == "TRIGGER") triggers.push_back(object);
    }
    if (!unread.empty()) throw dbms::Fail("view", *unread.begin());
    for (auto& object : objects)
      if (object.kind == "VIEW") object.tail = MoveView(object.tail, from, to, members);

    server_.Query("CREATE DATABASE " + Name(to) + " CHARACTER SET " +
                  Name(Schema(server_, "DEFAULT_CHARACTER_SET_NAME", from)) + " COLLATE " +
                  Name(Schema(server_, "DEFAULT_COLLATION_NAME", from)));
    bool triggers_dropped = false, rights_moved = false;
    try {
      RevokeAll(server_, to, "");  // what was left of an earlier one of this name
      EndTransactions(server_, from);
      if (!triggers.empty()) AwaitTables(server_, from);
      triggers_dropped = true;
      DropTriggers(server_, from);  // a table that has one can't leave its database
      MoveTables(server_, from, to);
      MoveDefaults(server_, from, to);
      MoveRights(server_, from, to);
      rights_moved = true;
      CreateObjects(server_, to, objects, from);
      server_.Query("DROP DATABASE " + Name(from));
    } catch (const std::exception&) {
      try {
        server_.Query("SET lock_wait_timeout = 600");
        MoveBack(server_, from, to, rights_moved);
        if (triggers_dropped) CreateObjects(server_, from, triggers);
        server_.Query("DROP DATABASE " + Name(to));
      } catch (const std::exception& error) {
        AXO_LOG(tvopriv_dbms::logger, ERROR, "'%s' is half renamed: %s", from.c_str(), error.what());
        tvopriv_action_database::KeepNotesOfFailure();
      }
      throw;
    }
  }

  std::string from_, to_;
  StringSet owners_;
};

class jPassGrants : public Job {
 public:
  jPassGrants(const Server& server, std::string from, std::string to, StringSet own)
      : Job(server), from_(std::move(from)), to_(std::move(to)), own_(std::move(own)) {}

 private:
  void onCommit() override {
    MoveRights(server_, from_, to_, own_);
    // Whoever loads or dumps another one meanwhile could read both. The name that goes is nobody's.
    server_.Query("DELETE FROM mysql.db WHERE User LIKE 'tmp\\_%' AND " + server_.IsDb(from_));
    // Sites join their tables with those that they make later. A dump of another server may have set its own.
    const std::string charset = "DEFAULT_CHARACTER_SET_NAME", collation = "DEFAULT_COLLATION_NAME";
    const auto usual =
        server_.Query("SELECT DEFAULT_COLLATE_NAME FROM INFORMATION_SCHEMA.CHARACTER_SETS WHERE CHARACTER_SET_NAME = " +
                      server_.Quote(Schema(server_, charset, from_)));
    if (Schema(server_, collation, to_) == usual->Str())
      server_.Query("ALTER DATABASE " + Name(to_) + " COLLATE " + Name(Schema(server_, collation, from_)));
    if (HasForeignKeys(server_, from_)) MoveForeignKeys(server_, To(from_), to_);
  }

  std::string from_, to_;
  StringSet own_;
};

class jDropDatabase : public Job {
 public:
  jDropDatabase(const Server& server, std::string name)
      : Job(server), name_(std::move(name)), owners_(OwnersAccounts(server, name_)) {}

 private:
  void onCommit() override {
    // What these have opened would be the next owner's. Then it goes later.
    if (!Loaders(server_, name_).empty()) throw axo_err::Error("dbms", "restoring", name_);
    // The server keeps rights on what is gone, and they would hold for the next owner's database of this name.
    RevokeAll(server_, name_, "");
    // Somebody may read it from another database. Then it goes later.
    server_.Query("SET lock_wait_timeout = 10");
    FreeName(server_, name_, owners_, "");
    server_.Query("DROP DATABASE IF EXISTS " + Name(name_));
  }

  std::string name_;
  const StringSet owners_;
};

}  // namespace
}  // namespace my_job

// By a key that deletes along, whoever has the other table could delete rows here, and by one of his own keep them.
void tvopriv_dbms_mysql::CutOff(const Server& server, const std::string& db, const StringSet& databases) {
  server.Query(ShortWait);
  DropWindows(server, db, databases);
  const auto leaves = [&](const std::string& from, const std::string& to) {
    return (from == db && !databases.contains(to)) || (to == db && !databases.contains(from));
  };
  if (my_job::HasForeignKeys(server, db)) my_job::MoveForeignKeys(server, leaves, "");
}

namespace dbms {

void MySQL::GetDatabases(StringSet& names) const {
  static const StringSet reserved = {"mysql",
                                     "information_schema",
                                     "performance_schema",
                                     "sys",
                                     "phpmyadmin",
                                     "axo_support",
                                     "axo_acct",
                                     "axo_bill",
                                     "panvera",
                                     "zendrill",
                                     "cavorto",
                                     "pellora",
                                     "numarel",
                                     "zonabel",
                                     "powerdns",
                                     "roundcube",
                                     "afterlogic"};
  for (const auto& name : Column(server_.Query("SHOW DATABASES")))
    if (!reserved.contains(name) && !DbNameInvalid(name)) names.insert(name);
}

void MySQL::CreateDatabase(const std::string& name, const std::string& charset) const {
  new my_job::jCreateDatabase(server_, name, charset);
}

void MySQL::RenameDatabase(const std::string& from, const std::string& to) const {
  new my_job::jRenameDatabase(server_, from, to);
}

void MySQL::TakeBackRenaming(const std::string& from, const std::string& to) const {
  StringSet left;
  for (const auto& object : ListObjects(server_, from)) left.insert(object.Key());
  for (const auto& object : ListObjects(server_, to))
    if (object.kind != "TRIGGER" && !left.contains(object.Key()))  // the server fell while it dropped the old one
      throw Fail("half_renamed", from).add_param("to", to);
  my_job::MoveBack(server_, from, to, true);
}

StringVector MySQL::GetTriggers(const std::string& db) const {
  return TriggerTexts(server_, db);
}

void MySQL::AddTriggers(const std::string& db, const StringVector& triggers) const {
  tvopriv_dbms_mysql::AddTriggers(server_, db, triggers);
}

void MySQL::PassGrants(const std::string& from, const std::string& to, const StringSet& own) const {
  new my_job::jPassGrants(server_, from, to, own);
}

void MySQL::DropDatabaseAndUsers(const std::string& name, const StringSet& own) const {
  StringSet users;
  GetDatabaseUsers(name, users);
  for (const auto& user : users)
    if (own.contains(user)) DropUser(name, user);
  new my_job::jDropDatabase(server_, name);
}

void MySQL::GetCharsets(StringSet& names) const {
  names.merge(Column(server_.Query("SHOW CHARACTER SET")));
}

std::string MySQL::GetCharset(const std::string& db) const {
  return my_job::Schema(server_, "DEFAULT_CHARACTER_SET_NAME", db);
}

double MySQL::GetDatabaseSize(const std::string& db) const {
  const Guest guest(server_, {db}, Guest::Look);
  const auto sum = (*guest).Query(
      "SELECT COALESCE(SUM(DATA_LENGTH + INDEX_LENGTH), 0) FROM information_schema.tables WHERE TABLE_SCHEMA = " +
      server_.Quote(db));
  return sum->AsDouble(0) / 1024 / 1024;
}

int MySQL::CountTables(const std::string& db) const {
  const Guest guest(server_, {db}, Guest::Look);
  return (*guest)
      .Query("SELECT COUNT(TABLE_NAME) FROM information_schema.tables WHERE TABLE_SCHEMA = " + server_.Quote(db))
      ->AsInt(0);
}

bool MySQL::DatabaseExists(const std::string& name) const {
  return !my_job::Schema(server_, "SCHEMA_NAME", name).empty();
}

}  // namespace dbms
