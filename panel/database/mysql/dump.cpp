#include <database/mysql/guest.h>
#include <database/mysql/mysql.h>
#include <database/mysql/sql_text.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <libaxo/db/driver.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <iterator>
#include <sstream>

using axo_proc::Execute;
using tvopriv_dbms::ClientFailure;
using tvopriv_dbms::Column;
using tvopriv_dbms::logger;

namespace tvopriv_dbms_mysql {
namespace {

// Whatever the database's own: every other character set would turn some of a table's text into "?".
constexpr char Charset[] = "utf8mb4";
constexpr char AnyRowFits[] = "--max-allowed-packet=1G";
constexpr char Heading[] = "-- MySQL dump";  // by which a dump that is cut off is known
// For the server a comment can hold what the client takes for a command: "\!" would run as whoever loads the dump by
// hand. Behind this line the client refuses those; the dump program writes it too, but the routines stand before that.
constexpr char Sandbox[] = "/*M!999999\\- enable the sandbox mode */ ";
constexpr char Definer[] = "-- Definer: ";  // of an object, for a restore
constexpr int LongestCheck = 30 * 60;       // seconds; it waits for tables that their owner has locked

std::string OptionLine(const std::string& name, const std::string& value) {
  return name + "=\"" + str::Replace(value, {{"\\", "\\\\"}, {"\"", "\\\""}, {"\n", "\\n"}, {"\r", "\\r"}}) + "\"\n";
}

/// Since 11.4 MariaDB's programs go to no server elsewhere, or in a container, that has no certificate.
std::string LoginSection(const std::string& tool, const std::string& user, const std::string& password) {
  return "[" + tool + "]\n" + OptionLine("user", user) + OptionLine("password", password) +
         OptionLine("default-character-set", Charset) + "loose-ssl-verify-server-cert=0\n\n";
}

bool IsRoutine(const Object& object) {
  return object.kind != "VIEW" && object.kind != "TRIGGER" && object.kind != "EVENT";
}

/// Whether the dump program can write the history of versioned tables. It fails at one that goes by transactions.
bool HasHistory(const Server& reader, const std::string& db) {
  return reader.IsMariaDb() && reader.Since("10.11", "") &&
         reader
             .Query(
                 "SELECT 1 FROM information_schema.COLUMNS WHERE GENERATION_EXPRESSION = 'ROW START'"
                 " AND DATA_TYPE = 'bigint' AND TABLE_SCHEMA = " +
                 reader.Quote(db) + " LIMIT 1")
             ->Eof();
}

/// With those that are built on them. Any of them would stop the dump, or later its restore.
StringMap LostViews(const Server& reader, const std::string& db) {
  reader.Query("SET lock_wait_timeout = 60");  // for a table that is being altered; the dump itself waits longer
  StringMap lost = ForbiddenViews(reader, db, true);
  const StringMap texts = lost.empty() ? StringMap() : ViewTexts(reader, db);
  std::map<std::string, StringVector> built_on;  // by quoted names
  StringSet names;
  for (const auto& [view, unused] : texts) names.insert(Name(view));
  for (const auto& [view, text] : texts)
    for (const auto& base : NamesIn(text, Name(db) + ".", names)) built_on[base].push_back(view);

  StringVector bases;
  for (const auto& [view, unused] : lost) bases.push_back(view);
  while (!bases.empty()) {
    const std::string base = Name(bases.back());
    bases.pop_back();
    for (const auto& view : built_on[base])
      if (lost.emplace(view, texts.at(view)).second) bases.push_back(view);
  }
  return lost;
}

/// Ends a load by an administrator of this server: what runs as its definer would have his rights, and the owner calls
/// it. Elsewhere all databases may be the owner's own. The client goes on after an error where "source" loads the dump,
/// so nothing can be written any more.
std::string Guard(const Server& server) {
  const std::string here =
      "SET @who = IF(@@hostname = " + server.Quote(server.Query("SELECT @@hostname")->Str()) +
      " AND EXISTS (SELECT 1 FROM information_schema.USER_PRIVILEGES WHERE PRIVILEGE_TYPE = 'SUPER'"
      " AND GRANTEE = REPLACE(QUOTE(CURRENT_USER()), '@', '''@''')), '";
  std::string text;
  for (const std::string deed :
       {"SET SESSION TRANSACTION READ ONLY", "CALL mysql.`Load this dump as a user of the database, not as root`()"})
    text += here + deed + "', 'DO 0');\nPREPARE who FROM @who;\nEXECUTE who;\nDEALLOCATE PREPARE who;\n";
  return text;
}

/// By which new tables and the texts in routines are sorted and compared, where it isn't the character set's own. Empty
/// otherwise.
std::string OwnCollation(const Server& server, const std::string& db) {
  return server
      .Query(
          "SELECT DEFAULT_COLLATION_NAME FROM information_schema.SCHEMATA JOIN information_schema.CHARACTER_SETS ON"
          " CHARACTER_SET_NAME = DEFAULT_CHARACTER_SET_NAME WHERE DEFAULT_COLLATION_NAME != DEFAULT_COLLATE_NAME AND"
          " SCHEMA_NAME = " +
          server.Quote(db))
      ->Str();
}

/// As a dump program would write them, but for their definers: whoever loads them becomes that.
std::string Script(const Server& server, const Objects& objects, const Objects& routines, const StringMap& lost_views,
                   const std::string& collation) {
  const std::string usual = std::string(UsualSettings) + ";\n";
  std::string text = std::string(Sandbox) + "\n" + Heading + "\n";
  for (const auto& object : objects) text += Definer + str::url::Encode(object.Key()) + "@" + object.user + "\n";
  if (!objects.empty()) text += Guard(server);
  for (const auto& [view, select] : lost_views)
    text += "-- " +
            str::Replace("Left out, for it names what is gone or not the owner's: VIEW " + Name(view) + " AS " + select,
                         {{"\n", "\n-- "}, {"\r", " "}}) +
            "\n";
  text += usual;
  if (!collation.empty()) text += "ALTER DATABASE COLLATE " + collation + ";\n";
  // That mode is no matter of routines, and MySQL 8 refuses it: customers move there, too.
  for (const auto& routine : routines)
    text += "SET " + str::Replace(routine.settings, "NO_AUTO_CREATE_USER,", "") + ";\nDROP " + routine.kind +
            " IF EXISTS " + Name(routine.name) + ";\nDELIMITER ;;\nCREATE" + routine.head + routine.tail +
            "\n;;\nDELIMITER ;\n";
  return text + usual;
}

/// What Script has told of them, by the objects' keys. Nothing for a dump from elsewhere.
StringMap Definers(const ResHandle& dump) {
  std::string begin(16 << 20, '\0');
  begin.resize(std::max<ssize_t>(pread(dump, begin.data(), begin.size(), 0), 0));
  std::istringstream lines(begin);
  StringMap definers;
  for (std::string line; std::getline(lines, line) && !line.starts_with("SET ");)
    if (line.starts_with(Definer)) {
      const std::string user = str::RGetWord(line, '@');
      definers[str::url::Decode(line.substr(std::size(Definer) - 1))] = user;
    }
  return definers;
}

/// For the other objects, which the dump program writes. Elsewhere only an administrator could load them, or on MySQL 8
/// nobody, and the tables behind them would be missing.
void HideDefiners(const ResHandle& dump) {
  constexpr std::size_t block = 1 << 20, longest = 2048;  // bytes; no line of data begins like these
  std::string text(block + longest, '\0');
  // No dump has holes, and its owner can give it some that take hours to read.
  const off_t end = lseek(dump, 0, SEEK_HOLE);
  for (off_t start = 0; start < end; start += block) {
    const auto size = pread(dump, text.data(), text.size(), start);
    if (size < 0) throw axo_err::System("pread", errno);
    const std::string_view read(text.data(), size);
    for (auto at = read.find("\n/*!50"); at < block; at = read.find("\n/*!50", at + 1)) {
      const std::string line(read.substr(at + 1, read.substr(at + 1, longest).find('\n')));
      if (const std::string bare = WithoutDefiner(line);
          bare != line && pwrite(dump, bare.data(), bare.size(), start + at + 1) < 0)
        throw axo_err::System("pwrite", errno);
    }
  }
}

/// Sites empty, alter and drop tables at any time, such as caches, and a dump of one moment lacks these. Adds their
/// names; false when the errors tell of anything else.
bool AddChanged(const std::string& errors, StringSet& tables) {
  std::istringstream lines(errors);
  for (std::string line; std::getline(lines, line);) {
    // The line before or after these has its name.
    if (line.starts_with("Error: Couldn't read status information for table ") ||
        line.find(": Got error: 1054: ") != line.npos || line.find(": Got error: 1146: ") != line.npos)
      continue;
    const bool gone = line.find(": Couldn't find table: ") != line.npos;
    const char quote = gone ? '"' : '`';
    const auto from = line.rfind(" FROM `"), end = line.rfind(quote);
    const auto begin = from == line.npos ? line.find(quote) : from + 6;
    const bool changed =
        gone || line.find(": Error 1412: ") != line.npos || line.ends_with(" (1146)") || line.ends_with(" (1054)");
    if (!changed || begin == end) return false;
    tables.insert(str::Replace(line.substr(begin + 1, end - begin - 1), "``", "`"));
  }
  return !tables.empty();
}

/// The arguments with which a client program reaches the server. `failure` is thrown when it isn't installed.
StringVector Client(const std::string& tool, const std::string& failure, const std::string& option_file,
                    const axo_db::ConnectionParams& server) {
  StringVector command = tvopriv_dbms::ClientProgram(tool);
  if (command.empty()) throw ClientFailure(failure, tool + ": not found");
  const auto [host, port] = axo_db::SplitHost(server.host);
  command.insert(command.end(), {"--defaults-file=" + axo_file::RealPath(option_file), "--host=" + host});
  if (port) command.insert(command.end(), {"--port=" + str::Str(port), "--protocol=tcp"});
  if (!server.socket.empty()) command.push_back("--socket=" + server.socket);
  return command;
}

/// Repairs what a crash has damaged. A check that takes too long keeps nobody from trying the dump.
void CheckTables(const std::string& option_file, const axo_db::ConnectionParams& server, const std::string& db) {
  StringVector command = Client("mysqlcheck", "check_error", option_file, server);
  command.insert(command.end(), {"--auto-repair", "--silent", "--", db});
  Execute checking(command, Execute::OutAndErr);
  checking.SetTimeout(LongestCheck);
  if (const std::string output = checking.Str(); checking.Result() > 0) {
    AXO_DEBUG(logger, "%s", output.c_str());
    throw ClientFailure("check_error", output);
  }
}

/// A site that fills a table has it locked until that is done. A dump that begins before, and waits for the lock, would
/// hold a part of its rows.
void AwaitTables(const Server& reader, const std::string& db, const std::string& owner) {
  const tvopriv_dbms::LockPatience patience(owner);
  for (auto row = reader.Query("SHOW FULL TABLES IN " + Name(db)); !row->Eof(); row->Next()) {
    if (row->AsString(1) == "VIEW") continue;
    reader.Query("SET lock_wait_timeout = " + patience.Seconds());
    try {
      reader.Query("SELECT 1 FROM " + Name(db) + "." + Name(row->AsString(0)) + " LIMIT 0");
    } catch (const axo_db::Fail&) {  // it may be gone, or damaged
      if (reader.Query("SHOW ERRORS")->AsString("Code") == "1205")
        throw ClientFailure("dump_error", "A table is locked");
    }
  }
}

/// MySQL takes no values for columns that it computes itself, and MariaDB's dump program writes them, but for those
/// that its account may not read.
void HideComputed(const Server& server, const std::string& db, const std::string& reader) {
  if (server.IsMariaDb() || !server.Since("", "5.7")) return;
  const Guest look(server, {db}, Guest::Look);
  StringMap stored;  // the other columns, by table
  StringSet computing;
  for (auto row = (*look).Query("SELECT TABLE_NAME, COLUMN_NAME, GENERATION_EXPRESSION = '' FROM"
                                " information_schema.COLUMNS WHERE TABLE_SCHEMA = " +
                                server.Quote(db));
       !row->Eof(); row->Next()) {
    std::string& columns = stored[row->AsString(0)];
    if (row->AsInt(2))
      str::inpl::Append(columns, Name(row->AsString(1)), ", ");
    else
      computing.insert(row->AsString(0));
  }
  if (computing.empty()) return;
  for (const auto& account : server.Accounts(reader)) {
    const std::string who = server.Who(reader, account.host), all = " ON " + Name(Pattern(db)) + ".* ";
    server.Query("REVOKE ALL PRIVILEGES" + all + "FROM " + who);
    server.Query("GRANT SHOW VIEW, EXECUTE, TRIGGER, EVENT" + all + "TO " + who);
    // With CREATE also on what is just gone.
    for (const auto& [table, columns] : stored)
      server.Query("GRANT CREATE, SELECT" +
                   (computing.contains(table) && !columns.empty() ? " (" + columns + ")" : "") + " ON " + Name(db) +
                   "." + Name(table) + " TO " + who);
  }
}

/// In bytes. InnoDB's own figures can be from before a table was filled.
double SizeOfFiles(const Server& server, const std::string& db) {
  try {
    return server
        .Query("SELECT SUM(FILE_SIZE) FROM information_schema.INNODB_" + std::string(server.IsMySql8() ? "" : "SYS_") +
               "TABLESPACES WHERE SUBSTRING_INDEX(NAME, '/', 1) = " + InPath(server, db))
        ->AsDouble(0);
  } catch (const axo_db::Fail& error) {
    AXO_DEBUG(logger, "An old server doesn't tell how large its files are: %s", error.what());
    return 0;
  }
}

/// The tables of a database, with the time when each was made: another one can get the name of one that was there.
struct Tables {
  StringMap made;
  double size = 0;  // in bytes, as the server tells it
};

Tables ListTables(const Server& server, const std::string& db) {
  const Guest look(server, {db}, Guest::Look);
  (*look).Query("SET lock_wait_timeout = 1");  // a table that is just being made is listed without its time
  if (server.IsMySql8()) (*look).Query("SET information_schema_stats_expiry = 0");  // sizes could be a day old
  Tables tables;
  const std::string of_db = " FROM information_schema.TABLES WHERE TABLE_SCHEMA = " + server.Quote(db);
  // A MERGE table tells the size of others.
  for (auto row = (*look).Query(
           "SELECT TABLE_NAME, CREATE_TIME, IF(ENGINE LIKE 'MRG%', 0, DATA_LENGTH + INDEX_LENGTH)" + of_db);
       !row->Eof(); row->Next()) {
    tables.made[row->AsString(0)] = row->AsString(1);
    tables.size += row->AsDouble(2);
  }
  return tables;
}

/// Writes what `dump` gives out. Then it does so again for the tables that have changed meanwhile, or got another name.
void WriteTables(const Server& server, const std::string& db, const std::string& reader, const StringVector& dump,
                 const ResHandle& file) {
  Tables before = ListTables(server, db);
  StringSet again;  // all at first
  for (int tries = 5;; --tries) {
    StringVector command = dump;
    command.insert(command.end(), again.begin(), again.end());
    StringSet changed;
    HideComputed(server, db, reader);
    tvopriv_dbms::WriteDump(
        Execute(command, 0), file, [&] { return std::max(before.size, SizeOfFiles(server, db)) / 1024 / 1024; },
        [&](const std::string& errors) { return tries > 1 && AddChanged(errors, changed); });
    Tables now = ListTables(server, db);
    again.clear();
    for (const auto& [table, made] : now.made) {
      const auto was = before.made.find(table);
      if (changed.contains(table) || (was == before.made.end() ? !changed.empty() : was->second != made))
        again.insert(table);
    }
    if (again.empty() || tries == 1) return;
    before = std::move(now);
  }
}

std::function<std::string(const std::string&)> CollationsOf(const Server& server) {
  // Newer ones are listed once for all character sets.
  const bool full_names = server.IsMariaDb() && server.Since("10.10.1", "");
  const StringSet known = Column(server.Query(
      full_names ? "SELECT FULL_COLLATION_NAME FROM information_schema.COLLATION_CHARACTER_SET_APPLICABILITY"
                 : "SELECT COLLATION_NAME FROM information_schema.COLLATIONS"));
  StringMap usual;
  for (auto row =
           server.Query("SELECT CHARACTER_SET_NAME, DEFAULT_COLLATE_NAME FROM information_schema.CHARACTER_SETS");
       !row->Eof(); row->Next())
    usual[row->AsString(0)] = row->AsString(1);
  return [known, usual](const std::string& name) { return NearestCollation(name, known, usual); };
}

/// On MySQL 8 this is the collation of all tables that name none. A new database for such tables does the same with
/// what stands in its place here: sites join them with those that they make later.
void SetCollation(const Server& server, const std::string& db, const ResHandle& dump,
                  const std::function<std::string(const std::string&)>& nearest) {
  const std::string usual = nearest("utf8mb4_0900_ai_ci");
  std::string begin(1 << 20, '\0'), unused;
  begin.resize(std::max<ssize_t>(pread(dump, begin.data(), begin.size(), 0), 0));
  bool used = false;
  DefinerFilter([&](const std::string& name) {
    used |= nearest(name) == usual;
    return name;
  }).Pass(begin, begin.size(), unused);
  const auto charset = server.Query(
      "SELECT DEFAULT_CHARACTER_SET_NAME FROM information_schema.SCHEMATA WHERE SCHEMA_NAME = " + server.Quote(db));
  if (used && charset->Str() == Charset) server.Query("ALTER DATABASE " + Name(db) + " COLLATE " + usual);
}

}  // namespace
}  // namespace tvopriv_dbms_mysql

using namespace tvopriv_dbms_mysql;

namespace dbms {

void MySQL::DumpTo(const std::string& owner, const std::string& db, const ResHandle& file,
                   const std::string& reader) const {
  const auto user = tvo_db::UserByName(owner);
  // The owner can put a view in the place of a table that is about to be read, and what it calls runs as whoever reads.
  const Guest guest(server_, {db}, Guest::Dump, reader);
  const std::string& password = (*guest).params().password;
  const axo_file::Tmp options(axo_file::ConcatPath(user->GetAxoUserTmp(), "mysql_dump_params"));
  axo_file::Write(options.path,
                  LoginSection("mysqlcheck", reader, password) + LoginSection("mysqldump", reader, password));

  const Objects objects = ListObjects(server_, db);
  const StandIns stand_ins(server_, db, objects);
  AwaitTables(*guest, db, owner);
  CheckTables(options.path, params_, db);
  ShowOthers(server_, user->Id.AsString(), reader, db);  // now that no table hides the views

  // Only an administrator may read others' routines, and his dump program would look at views too. They come first, for
  // views call them.
  Objects routines;
  std::ranges::copy_if(objects, std::back_inserter(routines), IsRoutine);
  ReadObjects(server_, db, routines);
  const StringMap lost = LostViews(*guest, db);
  const std::string collation = OwnCollation(server_, db);
  if (!(objects.empty() && collation.empty()) &&
      dprintf(file, "%s", Script(server_, objects, routines, lost, collation).c_str()) < 0)
    throw axo_file::Fail("write", db);

  // One moment of all tables, without locking them: the site goes on. Nor are they locked one by one when they are
  // loaded, for defaults come from sequences too.
  StringVector dump = Client("mysqldump", "dump_error", options.path, params_);
  dump.insert(dump.end(), {"--single-transaction", "--skip-add-locks", "--events", "--no-tablespaces", AnyRowFits});
  if (HasHistory(*guest, db)) dump.push_back("--loose-dump-history");
  if (!server_.IsMariaDb()) dump.push_back("--complete-insert");  // some columns are hidden
  for (const auto& option : tvopriv_dbms::SplitArguments(axo_cf::GetParam("MySQLDumpOptions"))) dump.push_back(option);
  for (const auto& [view, unused] : lost) {
    AXO_LOG(logger, WARNING, "The dump of '%s' lacks the view '%s', which names what is gone or not the owner's",
            db.c_str(), view.c_str());
    dump.push_back("--ignore-table=" + db + "." + view);
  }
  dump.insert(dump.end(), {"--force", "--", db});
  AwaitTables(*guest, db, owner);  // the check may have taken long
  WriteTables(server_, db, reader, dump, file);
  if (routines.size() < objects.size()) HideDefiners(file);
}

void MySQL::GiveBack(const RestoreParams& dump, const StringSet& users) const {
  if (server_.DefinerRight().empty()) return;  // only somebody who has his rights could be named
  const StringMap definers = Definers(dump.file.fd());
  server_.Query(ShortWait);
  Redefine(server_, dump.dbname, [&](Object& object) {
    const auto definer = definers.find(object.Key());
    if (definer != definers.end() && users.contains(definer->second))
      std::tie(object.user, object.host) = std::tie(definer->second, MainHost);
  });
}

void MySQL::Restore(RestoreParams& params) const {
  params.Validate();
  tvopriv_dbms::CheckDumpIsWhole(params.file.fd(), {Heading, "-- MariaDB dump"}, "-- Dump completed");

  if (IsTemporaryUser(params.dbuser))
    ShowOthers(server_, tvo_db::UserByName(params.owner)->Id.AsString(), params.dbuser);

  // The owner reads it, and can't enter the folder that the panel has for him.
  const axo_file::Tmp options("tmp/mysql_restore_params");
  axo_file::Write(options.path, LoginSection("mysql", params.dbuser, params.dbpass));
  axo_file::Attrs(0600, axo_user::Uid(params.owner), axo_user::Gid(params.owner)).SafeSet(options.path);

  StringVector command = Client("mysql", "restore_error", options.path, params_);
  // In binary mode the client obeys no "\!", "source" or "tee" in the dump. It would tell whole statements with the
  // customer's data, and then nobody sees the error.
  command.insert(command.end(), {"--local-infile=0", "--binary-mode", "--loose-skip-print-query-on-error", AnyRowFits});
  // Tables from older servers may have more columns than a row has room for when all are full, and rows that a CHECK
  // refuses since. MySQL 8 lets only administrators set this.
  if (!server_.IsMySql8())
    command.push_back("--init-command=SET innodb_strict_mode = OFF /*M!100201 , check_constraint_checks = OFF */");
  command.insert(command.end(), {"--", params.dbname});
  Execute client(command, Execute::InPipe);
  tvopriv_dbms::RunAs(client, params.owner, {});
  const auto nearest = CollationsOf(server_);
  SetCollation(server_, params.dbname, params.file.fd(), nearest);
  DefinerFilter filter(nearest);
  const std::string data_folder = IsLocal() ? server_.Query("SELECT @@datadir")->Str() : "";
  tvopriv_dbms::LoadDump(client, params.file.fd(), filter, data_folder, [](std::istream&) { return ""; });
}

}  // namespace dbms
