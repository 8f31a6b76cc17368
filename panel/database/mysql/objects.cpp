#include <database/impostor.h>
#include <database/mysql/guest.h>
#include <database/mysql/objects.h>
#include <database/mysql/sql_text.h>
#include <libaxo/axofile_safe.h>

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <sstream>

namespace tvopriv_dbms_mysql {
namespace {

using tvopriv_dbms::logger;

/// Of a database's views or other objects together. One can have 64 MB and a customer thousands of them, for which the
/// panel would take all of the server's memory.
constexpr std::size_t MostText = 64 << 20;

const std::string AsDefiner = " SQL SECURITY DEFINER", AsInvoker = " SQL SECURITY INVOKER";

bool IsView(const Object& object) {
  return object.kind == "VIEW";
}

/// Asks the server for views or triggers. It opens their tables for that, and would wait for each that a customer has
/// locked, one after the other, and all other requests with it. What is still locked in the end is left out.
axo_db::QueryPtr Ask(const Server& server, const std::string& sql, int tries = 50) {
  const auto is_locked = [&server] {
    for (auto row = server.Query("SHOW WARNINGS"); !row->Eof(); row->Next())
      if (row->AsString("Code") == "1205") return true;
    return false;
  };
  if (!server.IsMariaDb() || !server.Since("10.3", "")) return server.Query(sql);
  for (;; --tries) {
    auto rows = server.Query("SET STATEMENT lock_wait_timeout = 0 FOR " + sql);
    if (tries == 0 || !is_locked()) return rows;
    axo_proc::Sleep(100);
  }
}

/// MERGE tables and what somebody has locked: of these the server's own files tell more than it does itself. The third
/// column is empty for what is locked.
axo_db::QueryPtr Obscure(const Server& server) {
  return Ask(server,
             "SELECT TABLE_SCHEMA, TABLE_NAME, ENGINE FROM information_schema.TABLES"
             " WHERE ENGINE LIKE 'MRG%' OR (ENGINE IS NULL AND TABLE_TYPE = 'BASE TABLE')",
             0);
}

/// Whether a file about a table has a line, with its end, that begins so and holds the other text. Nothing when we
/// can't read it.
std::optional<bool> FileHas(const Server& server, const std::string& db, const std::string& table,
                            const std::string& extension, const std::string& begin, const std::string& text = {}) {
  if (!server.IsMariaDb()) return std::nullopt;
  const std::string path =
      server.Query("SELECT CONCAT(" + InPath(server, db) + ", '/', " + InPath(server, table) + ")")->Str() + extension;
  const std::string found = "mysql.panvera_found";
  try {
    server.Query("CREATE TEMPORARY TABLE IF NOT EXISTS " + found + " (yes BOOL) ENGINE=MEMORY");
    server.Query("DELETE FROM " + found);
    server.Query("LOAD DATA INFILE " + server.Quote("./" + path) + " IGNORE INTO TABLE " + found +
                 " CHARACTER SET binary FIELDS ESCAPED BY '' (@line) SET yes = LOCATE(" + server.Quote(begin) +
                 ", CONCAT(@line, '\n')) = 1 AND INSTR(@line, " + server.Quote(text) + ")");
    return server.Query("SELECT MAX(yes) FROM " + found)->Str() == "1";
  } catch (const axo_db::Fail&) {
    if (server.params().host != MainHost) return std::nullopt;
  }
  // With secure_file_priv it reads none of its own for us.
  try {
    const axo_file::safe::Folder data(server.Query("SELECT @@datadir")->Str());
    std::istringstream lines(axo_file::safe::GetFile(data, path).Read());
    for (std::string line; std::getline(lines, line);)
      if ((line + "\n").starts_with(begin) && line.find(text) != std::string::npos) return true;
    return false;
  } catch (const std::exception&) {  // it has just gone, or its folder
    return std::nullopt;
  }
}

bool IsBroken(const Server& server, const std::string& view) {
  for (auto row = server.Query("CHECK TABLE " + Name(view)); !row->Eof(); row->Next())
    if (row->AsString("Msg_text") == "Corrupt") return true;  // and not when a lock only hides it
  return false;
}

std::string DefinerOf(const Object& object) {
  return Name(object.user) + (object.host.empty() ? "" : "@" + Name(object.host));
}

void ReadObject(const Server& server, const std::string& db, Object& object) {
  const auto row = server.Query("SHOW CREATE " + object.kind + " " + Name(object.name));
  const int text = IsView(object) ? 1 : object.kind == "EVENT" ? 3 : 2;
  object.settings = "collation_connection = " + server.Quote(row->AsString("collation_connection"));
  if (!IsView(object)) object.settings += ", sql_mode = " + server.Quote(row->AsString("sql_mode"));
  if (object.kind == "EVENT") object.settings += ", time_zone = " + server.Quote(row->AsString("time_zone"));
  if (object.kind != "TRIGGER") {
    const std::string statement = row->AsString(text);
    std::tie(object.head, object.tail) = CutAtDefiner(statement);
    // Views keep their definers when they are renamed, and so another one can have had this name for a moment.
    const std::string begin = str::Replace(statement.substr(0, statement.size() - object.tail.size()), "\"", "`");
    if (IsView(object) && !begin.ends_with("=" + DefinerOf(object))) throw dbms::Fail("view", object.name);
    return;
  }
  // A trigger's text is as it was typed: it may name the database, or the table by a name that it no longer has.
  const auto on = server.Query(
      "SELECT ACTION_TIMING, EVENT_MANIPULATION, EVENT_OBJECT_TABLE FROM information_schema.TRIGGERS"
      " WHERE EVENT_OBJECT_SCHEMA = " +
      server.Quote(db) + " AND BINARY TRIGGER_NAME = " + server.Quote(object.name));
  object.tail = " TRIGGER " + Name(object.name) + " " + on->AsString(0) + " " + on->AsString(1) + " ON " +
                Name(on->AsString(2)) + " FOR EACH ROW" + TriggerBody(row->AsString(text));
}

void Create(const Server& server, const Object& object, const std::string& definer) {
  server.Query("SET " + object.settings);
  try {
    // In one statement, where the server can: nothing is lost by a kill, and a site's trigger is never missing.
    const bool replaces = IsView(object) || (server.IsMariaDb() && server.Since("10.1.4", ""));
    if (!replaces) server.Query("DROP " + object.kind + " IF EXISTS " + Name(object.name));
    server.Query((replaces ? "CREATE OR REPLACE" : "CREATE") + object.head + " DEFINER=" + definer + object.tail);
  } catch (const axo_err::Error&) {
    server.Query(UsualSettings);
    throw;
  }
  server.Query(UsualSettings);
}

/// For servers on which only an administrator may name another definer: he must not look at a customer's view, but a
/// procedure runs as its own definer, whoever calls it. For one who may not create the view it stays as it is.
void CreateAsDefiner(const Server& server, const Server& guest, const std::string& db, const Object& view) {
  const std::string text = guest.Query("SHOW CREATE VIEW " + Name(db) + "." + Name(view.name))->AsString(1);
  auto [head, tail] = CutAtDefiner(text);
  // The owner may have put another in its place, which must not get this definer.
  if (!text.starts_with("CREATE" + head + " DEFINER=" + Name(guest.params().user) + "@")) return;
  if (view.tail.starts_with(AsDefiner)) tail.replace(0, AsInvoker.size(), AsDefiner);

  const std::string procedure = "mysql." + Name(dbms::TemporaryUserName());
  server.Query("SET " + view.settings);
  server.Query("CREATE DEFINER=" + DefinerOf(view) + " PROCEDURE " + procedure + "() CREATE OR REPLACE" + head + tail);
  server.Query(UsualSettings);
  try {
    server.Query("GRANT EXECUTE ON PROCEDURE " + procedure + " TO " + DefinerOf(view));
    // The view's functions can change the connection's settings, so it is one of its own.
    const Server caller(tvopriv_dbms::Reach(server.params()), server.params());
    const Patience patience(server, caller, 10);
    caller.Query("CALL " + procedure + "()");
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The view '%s' runs with its invoker's rights from now on: %s", view.name.c_str(),
            error.what());
  }
  server.Query("DROP PROCEDURE " + procedure);
}

/// Puts those that name others behind them.
Objects Sorted(Objects views) {
  std::map<std::string, std::size_t> numbers;  // by quoted names
  StringSet names;
  for (std::size_t i = 0; i < views.size(); ++i) numbers[*names.insert(Name(views[i].name)).first] = i;
  std::vector<std::vector<std::size_t>> above(views.size());
  std::vector<std::size_t> waits(views.size()), order;
  for (std::size_t i = 0; i < views.size(); ++i) {
    for (const auto& name : NamesIn(views[i].tail, "", names))
      if (const std::size_t base = numbers[name]; base != i) {
        above[base].push_back(i);
        ++waits[i];
      }
    if (!waits[i]) order.push_back(i);
  }
  for (std::size_t at = 0; at < order.size(); ++at)
    for (const std::size_t i : above[order[at]])
      if (--waits[i] == 0) order.push_back(i);
  for (std::size_t i = 0; i < views.size(); ++i)
    if (waits[i]) order.push_back(i);  // a string can name anything

  Objects sorted;
  for (const std::size_t i : order) sorted.push_back(std::move(views[i]));
  return sorted;
}

/// Creates the first of the views that can be, and answers which.
Objects::iterator CreateNextView(const Server& guest, Objects& views) {
  std::optional<dbms::Fail> failure;
  for (auto view = views.begin(); view != views.end(); ++view) {
    Object draft = *view;
    if (draft.tail.starts_with(AsDefiner)) draft.tail.replace(0, AsDefiner.size(), AsInvoker);
    try {
      Create(guest, draft, "CURRENT_USER");
      return view;
    } catch (const axo_err::Error& error) {
      if (view->broken || failure) continue;
      AXO_LOG(logger, WARNING, "The view '%s' can't be created again: %s", view->name.c_str(), error.what());
      failure.emplace("view", view->name);
    }
  }
  if (failure) throw *failure;
  return views.end();
}

// No view can be built on one whose definer lacks a right, and he may get his only later. So all are first made to run
// with their invoker's rights, and then get their definers back, the outermost first.
void CreateViews(const Server& server, const Server& guest, const std::string& db, Objects views) {
  guest.Query("USE " + Name(db));
  views = Sorted(std::move(views));
  Objects made;
  while (!views.empty()) {
    const auto view = CreateNextView(guest, views);
    if (view == views.end()) break;
    made.push_back(*view);
    views.erase(view);
  }
  for (const auto& view : views)
    AXO_LOG(logger, WARNING, "A view in '%s' refers to something that is gone, and can't be created again:%s",
            db.c_str(), view.tail.c_str());
  const bool may_name = !server.DefinerRight().empty();
  if (!may_name) guest.Query("USE information_schema");  // then a view's text names its own database too
  for (const auto& view : made | std::views::reverse)
    may_name ? Create(guest, view, DefinerOf(view)) : CreateAsDefiner(server, guest, db, view);
}

/// Whether a statement fails because it names what is gone, or what this account may not use.
bool LacksSomething(const Server& reader, const std::string& sql, StringSet codes, bool or_definers) {
  codes.merge(StringSet{"1044", "1049", "1054", "1142", "1143", "1146", "1305", "1370"});
  try {
    reader.Query(sql);
    return false;
  } catch (const axo_err::Error&) {
    std::string code, message;
    for (auto error = reader.Query("SHOW ERRORS"); !error->Eof(); error->Next())
      std::tie(code, message) = std::pair(error->AsString("Code"), error->AsString("Message"));
    const bool of_another = message.find(" denied ") != std::string::npos &&
                            message.find("'" + reader.params().user + "'") == std::string::npos;
    return codes.contains(code) && (or_definers || !of_another);
  }
}

/// Whether a MERGE table names tables of the database, for servers that don't show their files. By now a view may have
/// its name.
bool IsWindow(const Server& server, const std::string& db, const std::string& name, const std::string& to) {
  const std::string table = Name(db) + "." + Name(name);
  const Guest guest(server, {db}, Guest::Look);
  (*guest).Query("SET lock_wait_timeout = 1");
  try {
    const std::string text = (*guest).Query("SHOW CREATE TABLE " + table)->AsString(1);
    return str::CRGetWord(text, "UNION=(").find(Name(to) + ".") != std::string::npos;
  } catch (const axo_err::Error&) {
    // One that names what is gone works for nobody, and would again with the next owner's tables.
    return StringSet{"1146", "1168"}.contains((*guest).Query("SHOW ERRORS")->AsString("Code"));
  }
}

/// Waits until a site lets go of the tables that its views read. Else a view could neither be made again nor come back.
void AwaitTables(const Server& server, const std::string& db, const Objects& objects) {
  if (std::ranges::none_of(objects, IsView)) return;
  const StandIns stand_ins(server, db, objects);
  const Guest guest(server, {db}, Guest::Read);
  for (const auto& view : objects) {
    if (!IsView(view) || view.broken) continue;
    try {
      // A lock of our own would also wait for all who write, and a busy shop always does.
      (*guest).Query("SELECT 1 FROM " + Name(db) + "." + Name(view.name) + " LIMIT 0");
    } catch (const axo_err::Error&) {
      if ((*guest).Query("SHOW ERRORS")->AsString("Code") == "1205") throw dbms::Fail("view", view.name);
    }
  }
}

class jRedefine : public Job {
 public:
  jRedefine(const Server& server, std::string db, Objects before, const Objects& after)
      : Job(server), db_(std::move(db)), before_(std::move(before)) {
    AwaitTables(server_, db_, before_);
    AllOrNothing([&] { CreateObjects(server_, db_, after); });
  }

 private:
  void onRollback() override {
    try {
      return CreateObjects(server_, db_, before_);
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "The views in '%s' wait for its tables: %s", db_.c_str(), error.what());
    }
    server_.Query("SET lock_wait_timeout = 600");
    try {
      CreateObjects(server_, db_, before_);
    } catch (const std::exception&) {
      for (const auto& object : before_)
        AXO_LOG(logger, ERROR, "This may be gone from '%s':%s", db_.c_str(), object.tail.c_str());
      throw;
    }
    server_.Query(ShortWait);
  }

  std::string db_;
  Objects before_;
};

}  // namespace

std::string InPath(const Server& server, const std::string& name) {
  return "CAST(" + (server.IsMariaDb() ? "CONVERT(" + server.Quote(name) + " USING filename)" : server.Quote(name)) +
         " AS BINARY)";
}

StandIns::StandIns(const Server& server, const std::string& db, const Objects& objects) : server_(server) {
  if (std::ranges::none_of(objects, IsView)) return;
  std::set<std::pair<std::string, std::string>> definers;
  for (const auto& object : objects)
    if (!object.user.empty() && !object.host.empty()) definers.emplace(object.user, object.host);
  try {
    for (const auto& [user, host] : definers) Add(db, user, host);
  } catch (const std::exception&) {
    Drop();
    throw;
  }
}

void StandIns::Add(const std::string& db, const std::string& user, const std::string& host) {
  const auto accounts = server_.Accounts(user);
  if (std::ranges::find(accounts, host, &Account::host) != accounts.end()) return;
  const std::lock_guard lock(mutex_);
  if (users_.insert(user).second && ++in_use_[{server_.params().host, user}] == 1)
    server_.DropStandIns(user);  // of a panel that was killed
  if (server_
          .Query("SELECT 1 FROM mysql.user WHERE User = " + server_.Quote(user) + " AND Host = " + server_.Quote(host))
          ->Eof())
    server_.Query("CREATE USER " + server_.Who(user, host) + server_.IdentifiedAs(server_.StandIn()));
  server_.Query("GRANT SELECT, CREATE VIEW, SHOW VIEW, DROP, EXECUTE ON " + Name(Pattern(db)) + ".* TO " +
                server_.Who(user, host));
}

void StandIns::Drop() noexcept {
  const std::lock_guard lock(mutex_);
  std::erase_if(users_, [this](const auto& user) { return --in_use_[{server_.params().host, user}] > 0; });
  try {
    for (const auto& user : users_) server_.DropStandIns(user);
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Can't drop the stand-in of a view's definer: %s", error.what());
  }
}

StringMap ViewTexts(const Server& server, const std::string& db) {
  StringMap texts;
  for (auto row = Ask(server,
                      "SELECT TABLE_NAME, (@room := @room - IFNULL(LENGTH(VIEW_DEFINITION), 0)) >= 0,"
                      " IF(@room >= 0, VIEW_DEFINITION, '') FROM information_schema.VIEWS, (SELECT @room := " +
                          str::Str(MostText) + ") AS begin WHERE TABLE_SCHEMA = " + server.Quote(db));
       !row->Eof(); row->Next()) {
    if (row->AsString(1) == "0") throw dbms::Fail("long_texts", db);
    texts[row->AsString(0)] = row->AsString(2);
  }
  return texts;
}

StringMap ForbiddenViews(const Server& reader, const std::string& db, bool or_definers) {
  reader.Query("USE " + Name(db));
  StringMap texts = ViewTexts(reader, db);
  // One that is only built on a view whose definer lacks a right just now, as while he is suspended, can be created.
  std::erase_if(texts, [&](const auto& view) {
    return !LacksSomething(reader, "SHOW FIELDS FROM " + Name(view.first), {"1356", "1449"}, or_definers) &&
           !LacksSomething(reader, "PREPARE view FROM " + reader.Quote(view.second), {}, or_definers);
  });
  return texts;
}

StringSet DefinedBy(const Server& server, const std::string& user) {
  StringSet databases;
  server.Query("SET lock_wait_timeout = 1");  // for servers on which Ask() can't tell it
  const std::string start = server.Quote(user + "@");
  for (const std::string list :
       {"ROUTINE_SCHEMA FROM information_schema.ROUTINES", "TABLE_SCHEMA FROM information_schema.VIEWS",
        "EVENT_OBJECT_SCHEMA FROM information_schema.TRIGGERS", "EVENT_SCHEMA FROM information_schema.EVENTS"})
    databases.merge(tvopriv_dbms::Column(Ask(
        server, "SELECT DISTINCT " + list + " WHERE LEFT(DEFINER, CHAR_LENGTH(" + start + ")) = BINARY " + start, 0)));
  for (auto row = Obscure(server); !row->Eof(); row->Next()) {
    if (!row->AsString(2).empty()) continue;  // not locked: the lists tell all of it
    if (const std::string db = row->AsString(0), table = row->AsString(1);
        FileHas(server, db, table, ".frm", "definer_user=" + user + "\n").value_or(false) ||
        FileHas(server, db, table, ".TRG", "definers=", "'" + user + "@").value_or(false))
      databases.insert(db);
  }
  server.Query(ShortWait);
  return databases;
}

Objects ListObjects(const Server& server, const std::string& db) {
  const struct {
    const char *columns, *table, *schema, *order;
  } lists[] = {{"ROUTINE_TYPE, ROUTINE_NAME", "ROUTINES", "ROUTINE_SCHEMA", "1"},
               {"'VIEW', TABLE_NAME", "VIEWS", "TABLE_SCHEMA", "2"},
               {"'TRIGGER', TRIGGER_NAME", "TRIGGERS", "EVENT_OBJECT_SCHEMA", "ACTION_ORDER"},
               {"'EVENT', EVENT_NAME", "EVENTS", "EVENT_SCHEMA", "2"}};
  Objects objects;
  for (const auto& [columns, table, schema, order] : lists) {
    for (auto row =
             Ask(server, str::Format("SELECT %s, DEFINER, %s FROM information_schema.%s WHERE %s = %s ORDER BY %s",
                                     columns, schema, table, schema, server.Quote(db).c_str(), order));
         !row->Eof(); row->Next()) {
      if (row->AsString(3) != db) continue;  // the server compares without case here
      std::string user = row->AsString(2);
      const std::string host = user.find('@') == std::string::npos ? "" : str::RGetWord(user, '@');
      objects.push_back({row->AsString(0), row->AsString(1), user, host});
    }
  }
  return objects;
}

void ReadObjects(const Server& server, const std::string& db, Objects& objects) {
  if (objects.empty()) return;
  const StandIns stand_ins(server, db, objects);
  const bool has_views = std::ranges::any_of(objects, IsView);
  const Guest guest(server, has_views ? StringSet{db} : StringSet(), Guest::Read);
  const StringMap forbidden = has_views ? ForbiddenViews(*guest, db, false) : StringMap();
  for (const Server* connection : {&server, &*guest})
    connection->Query("USE " + Name(db));  // then the texts come without its name
  std::size_t size = 0;
  for (auto& object : objects) {
    ReadObject(IsView(object) ? *guest : server, db, object);
    if ((size += object.tail.size()) > MostText) throw dbms::Fail("long_texts", db);
    object.broken = IsView(object) && IsBroken(*guest, object.name);
    object.forbidden = IsView(object) && !object.broken && forbidden.contains(object.name);
  }
  // The owner may have replaced some meanwhile: his text must not get the definer of the former one, who can be root.
  std::map<std::string, Object> now;
  for (const auto& object : ListObjects(server, db)) now.emplace(object.Key(), object);
  std::erase_if(objects, [&now](const Object& object) { return !now.contains(object.Key()); });
  for (auto& object : objects) {
    if (IsView(object)) continue;  // its text has told its definer
    const Object& present = now.at(object.Key());
    std::tie(object.user, object.host) = std::tie(present.user, present.host);
  }
}

void CreateObjects(const Server& server, const std::string& db, const Objects& objects, const std::string& former) {
  if (objects.empty()) return;
  server.Query("USE " + Name(db));
  Objects views;
  std::ranges::copy_if(objects, std::back_inserter(views), IsView);
  const StandIns stand_ins(server, db, views);
  StringSet names = {db, former};
  names.erase("");
  const Guest guest(server, views.empty() ? StringSet() : names, Guest::Create);
  if (!views.empty()) {
    // A view can't call a function whose definer may not run it. So until the views stand, the guest has the functions,
    // and stays until he has none: a site's orders call them all the time.
    const std::string definer = DefinerOf({.user = (*guest).params().user, .host = MainHost});
    for (const auto& object : objects)
      if (object.kind == "FUNCTION") Create(server, object, definer);
    CreateViews(server, *guest, db, std::move(views));
  }
  for (const auto& object : objects)
    if (!IsView(object)) Create(server, object, DefinerOf(object));
}

StringVector TriggerTexts(const Server& server, const std::string& db) {
  Objects triggers = ListObjects(server, db);
  std::erase_if(triggers, [](const Object& object) { return object.kind != "TRIGGER"; });
  ReadObjects(server, db, triggers);
  StringVector texts;
  for (const auto& trigger : triggers)
    texts.push_back(trigger.settings + "\nCREATE DEFINER=" + DefinerOf(trigger) + trigger.tail);
  return texts;
}

void AddTriggers(const Server& server, const std::string& db, const StringVector& texts) {
  if (texts.empty()) return;
  server.Query("USE " + Name(db));
  for (std::string text : texts) {
    server.Query("SET " + str::GetWord(text, '\n'));
    try {
      server.Query(text);
    } catch (const axo_err::Error& error) {
      const std::string code = server.Query("SHOW ERRORS")->AsString("Code");
      if (code == "1205") throw;  // the table is locked, and the next try adds it
      if (code != "1359")         // it is there
        AXO_LOG(logger, WARNING, "A trigger in '%s' can't be created again: %s: %s", db.c_str(), error.what(),
                text.c_str());
    }
    server.Query(UsualSettings);
  }
}

// The last first: were the panel killed meanwhile, those that it adds again come behind the others, as they were.
void DropTriggers(const Server& server, const std::string& db) {
  for (const auto& object : ListObjects(server, db) | std::views::reverse)
    if (object.kind == "TRIGGER") server.Query("DROP TRIGGER " + Name(db) + "." + Name(object.name));
}

void DropWindows(const Server& server, const std::string& db, const StringSet& databases) {
  std::map<std::string, std::string> windows;  // by database, with commas
  const std::string begin =
      server.IsMariaDb() ? server.Query("SELECT CONCAT('./', " + InPath(server, db) + ", '/')")->Str() : "";
  for (auto row = Obscure(server); !row->Eof(); row->Next()) {
    const std::string other = row->AsString(0), table = row->AsString(1);
    if (other == db || databases.contains(other)) continue;
    const auto found = FileHas(server, other, table, ".MRG", begin);
    if (found ? *found : !row->AsString(2).empty() && IsWindow(server, other, table, db))
      str::inpl::Append(windows[other], Name(other) + "." + Name(table), ", ");
  }
  for (const auto& [other, tables] : windows) {
    AXO_LOG(logger, WARNING, "These led to '%s', which is no longer their owner's, and go: %s", db.c_str(),
            tables.c_str());
    // Who uses one can have another database open.
    StringSet users = OwnersAccounts(server, other);
    users.merge(UsersOf(server, other));
    for (const auto& user : users) server.Disconnect(user);
    server.Disconnect("", other);
    server.Query("DROP TABLE IF EXISTS " + tables);
  }
}

void Redefine(const Server& server, const std::string& db, const std::function<void(Object&)>& choose) {
  const auto changes = [&choose](Object object) {
    const std::string user = object.user, host = object.host;
    choose(object);
    return object.user != user || object.host != host;
  };
  Objects before = ListObjects(server, db);
  if (std::ranges::none_of(before, changes)) return;

  // Triggers keep their order, and views the functions that they call, only if all are created again.
  ReadObjects(server, db, before);
  // An administrator's view of what the owner may not read would be dropped, and could not be created again.
  std::erase_if(before, [&](const Object& object) {
    if (object.forbidden && changes(object) && !server.IsAdministrator(object.user))
      throw dbms::Fail("view", object.name);
    return object.forbidden;
  });
  // Goes by their present definers: somebody may have put his own in the place of another's meanwhile.
  Objects after = before;
  std::ranges::for_each(after, choose);
  new jRedefine(server, db, std::move(before), after);
}

}  // namespace tvopriv_dbms_mysql
