#include "sqlite.h"

#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace sqlite {
namespace {

// A page repeats a few dozen statements; the table code of the whole panel has some hundred.
constexpr std::size_t MostCompiled = 200;

// Which file stands there now: device and number. Empty for none.
std::string FileAt(const char* path) {
  struct stat info;
  if (!path || !*path || stat(path, &info) != 0) return "";
  return std::to_string(info.st_dev) + ":" + std::to_string(info.st_ino);
}

// SQLite's own LIKE and LOWER know only the letters of English: "MÜLLER" was not found for "müller".

bool HasOtherLetters(const char* text) {
  return std::any_of(text, text + std::strlen(text), [](unsigned char c) { return c >= 0x80; });
}

std::string Fold(const char* text) {
  const std::string lower = str::Lower(text);
  if (!HasOtherLetters(text)) return lower;
  try {
    return str::utf8::toCasefold(lower);
  } catch (const std::exception&) {  // it refuses emoji
    return lower;
  }
}

const char* Text(sqlite3_value* value) {
  return reinterpret_cast<const char*>(sqlite3_value_text(value));
}

// The pattern is the first one. With an escape character SQLite's own function goes on.
void Like(sqlite3_context* context, int, sqlite3_value** values) {
  const char *pattern = Text(values[0]), *text = Text(values[1]);
  if (!pattern || !text) return;
  if (sqlite3_value_bytes(values[0]) >
      sqlite3_limit(sqlite3_context_db_handle(context), SQLITE_LIMIT_LIKE_PATTERN_LENGTH, -1))
    return sqlite3_result_error(context, "LIKE or GLOB pattern too complex", -1);
  const bool differs = HasOtherLetters(pattern) ? sqlite3_strlike(Fold(pattern).c_str(), Fold(text).c_str(), 0)
                                                : sqlite3_strlike(pattern, text, 0);
  sqlite3_result_int(context, !differs);
}

void Lower(sqlite3_context* context, int, sqlite3_value** values) {
  if (const char* text = Text(values[0])) sqlite3_result_text(context, Fold(text).c_str(), -1, SQLITE_TRANSIENT);
}

}  // namespace

Connection::Connection(const axo_db::ConnectionParams& params) {
  // SQLite would take it for a file that vanishes with the connection.
  if (params.db.empty()) throw axo_db::Fail("connect", "", "No database file is named");
  struct stat info;
  const bool fresh = lstat(params.db.c_str(), &info) != 0;
  sqlite3* database = nullptr;
  const int code = sqlite3_open_v2(params.db.c_str(), &database,
                                   SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
  database_.reset(database);
  if (code != SQLITE_OK)
    throw axo_db::Fail("connect", params.db, database ? sqlite3_errmsg(database) : sqlite3_errstr(code));
  // Passwords are in there. The mode can't be given to SQLite, and opening the file beside it would break its locks.
  if (fresh) chmod(params.db.c_str(), 0600);
  file_ = FileAt(sqlite3_db_filename(database, "main"));
  sqlite3_extended_result_codes(database, 1);
  sqlite3_busy_handler(database, WaitForWriter, this);
  constexpr int Kind = SQLITE_UTF8 | SQLITE_DETERMINISTIC;
  sqlite3_create_function(database, "like", 2, Kind, nullptr, Like, nullptr, nullptr);
  sqlite3_create_function(database, "lower", 1, Kind, nullptr, Lower, nullptr, nullptr);
  Control("PRAGMA foreign_keys=ON");
}

// Somebody else writes. Short sleeps keep the queue moving. It may be long: only when nobody in it has finished for a
// minute, the one at its head hangs.
int Connection::WaitForWriter(void* connection, int tries) {
  constexpr int Longest = 10, Minute = 60'000;
  auto& [written, since] = static_cast<Connection*>(connection)->queue_;
  sqlite3* const database = static_cast<Connection*>(connection)->database_.get();
  struct stat log {};
  stat(sqlite3_filename_wal(sqlite3_db_filename(database, "main")), &log);
  const auto last = std::pair(log.st_mtim.tv_sec, log.st_mtim.tv_nsec);
  if (tries == 0 || last != written) {
    written = last;
    since = tries;
  }
  if (tries - since > Minute / Longest) return 0;
  usleep(1000 * std::min(tries + 1, Longest));
  return 1;
}

std::string Connection::EscapeValue(const std::string& value) {
  return axo_db::QuoteName(value, '\'');
}

std::string Connection::ConcatValues(const std::string& first, const std::string& second,
                                     const std::string& separator) {
  return "(" + first + " || " + (separator.empty() ? "" : EscapeValue(separator) + " || ") + second + ")";
}

// SQLite has no such words: DoQuery takes them away again, and the write lock instead.
constexpr std::string_view LockingWords = " FOR UPDATE";

std::string Connection::ForUpdate(const std::string& select) {
  return select + std::string(LockingWords);
}

bool Connection::IsAlive() {
  return file_ == FileAt(sqlite3_db_filename(database_.get(), "main"));
}

// "UNIQUE constraint failed: users.name, users.owner"
std::string Connection::DuplicateColumns(const std::string& failure, const axo_db::TableDesc&) {
  std::string columns;
  std::string list = failure;
  str::GetWord(list, ": ");
  while (!list.empty()) str::inpl::Append(columns, str::CRGetWord(str::GetWord(list, ", "), '.'), ",");
  return columns;
}

void Connection::Raise(int code) {
  const std::string report = sqlite3_errmsg(database_.get());
  if (InTransaction() && sqlite3_get_autocommit(database_.get())) GaveUp();
  switch (code) {
    case SQLITE_CONSTRAINT_FOREIGNKEY:
    case SQLITE_CONSTRAINT_TRIGGER:
      throw axo_db::Fail("constraint", "", report);
    case SQLITE_CONSTRAINT_UNIQUE:
    case SQLITE_CONSTRAINT_PRIMARYKEY:
    case SQLITE_CONSTRAINT_ROWID:
      throw axo_err::Exists("db", report);
    default:
      throw axo_db::Fail("query", "", report);
  }
}

void Connection::Control(const std::string& sql) {
  EndHold();
  const int code = sqlite3_exec(database_.get(), sql.c_str(), nullptr, nullptr, nullptr);
  if (code != SQLITE_OK) Raise(code);
}

// Readers and the writer don't wait for each other then. It stays with the file; where it can't be had, the old way
// works.
void Connection::UseWriteAheadLog() {
  if (ahead_ || !sqlite3_get_autocommit(database_.get())) return;
  const auto statement = Compile("PRAGMA journal_mode=WAL");
  if (sqlite3_step(statement.code.get()) != SQLITE_ROW) return;
  const auto mode = reinterpret_cast<const char*>(sqlite3_column_text(statement.code.get(), 0));
  ahead_ = mode && std::string_view(mode) == "wal";
  // A commit survives the death of any process, and the file every failure; the last commits before a power cut may go.
  if (ahead_) Control("PRAGMA synchronous=NORMAL");
}

std::shared_ptr<void> Connection::HoldReads() {
  // Without the log a reader holds up those who write.
  UseWriteAheadLog();
  if (!ahead_ || !sqlite3_get_autocommit(database_.get()) || sqlite3_stmt_busy(reader_.get())) return nullptr;
  if (!reader_) reader_ = Compile("SELECT 1 FROM sqlite_master").code;
  sqlite3_step(reader_.get());
  // Like any result, it keeps the connection with its thread.
  const axo_db::QueryPtr stay = MakeRows(nullptr, 0);
  return {stay.get(), [stay, reader = reader_](void*) { sqlite3_reset(reader.get()); }};
}

// The code is null when SQLite can't compile the text, or when more than one statement stands in it.
Connection::Statement Connection::Compile(std::string_view sql) {
  sqlite3_stmt* code = nullptr;
  const char* rest = nullptr;
  const int size = static_cast<int>(sql.size());
  const int result = sqlite3_prepare_v2(database_.get(), sql.data(), size, &code, &rest);
  std::unique_ptr<sqlite3_stmt, CloseStatement> owner(code);
  if (result != SQLITE_OK || sql.find_first_not_of(" \t\r\n;", rest - sql.data()) != std::string_view::npos) return {};
  return {std::move(owner), nullptr, code && sqlite3_stmt_readonly(code)};
}

// Null when the common form doesn't compile: a text in quotes may have stood where SQLite wants a name.
Connection::Statement* Connection::FindCompiled(const std::string& common) {
  const auto found = compiled_.find(common);
  if (found != compiled_.end()) return &found->second;
  auto statement = Compile(common);
  if (!statement.code) return nullptr;
  if (compiled_.size() >= MostCompiled) compiled_.clear();
  return &(compiled_[common] = std::move(statement));
}

axo_db::QueryPtr Connection::DoQuery(const std::string& text) {
  std::string_view sql = text;
  const bool lock = sql.ends_with(LockingWords);
  if (lock) sql.remove_suffix(LockingWords.size());
  if (TakeLiterals(sql, common_, literals_)) {
    if (auto* statement = FindCompiled(common_)) return Run(*statement, lock);
  }
  literals_.clear();
  auto statement = Compile(sql);
  if (statement.code) return Run(statement, lock);
  if (const int code = sqlite3_errcode(database_.get()); code != SQLITE_OK) Raise(code);
  throw axo_db::Fail("query", "", "Not one statement, but none or several");
}

axo_db::QueryPtr Connection::Run(Statement& statement, bool lock) {
  // SQLite would take a "?" that was left in the text for one of the literals, and the last of them for NULL.
  if (sqlite3_bind_parameter_count(statement.code.get()) != static_cast<int>(literals_.size()))
    throw axo_db::Fail("not_enough_args", "", "A mark in the statement has no value");
  const bool changes = !statement.reads;
  if (changes || lock) {
    EndHold();
    UseWriteAheadLog();
  }
  Enter(changes || lock);
  auto* code = statement.code.get();
  // The texts stay where they are until the statement has run.
  const std::unique_ptr<sqlite3_stmt, void (*)(sqlite3_stmt*)> reset(code, [](sqlite3_stmt* s) { sqlite3_reset(s); });
  for (std::size_t i = 0; i < literals_.size(); ++i)
    sqlite3_bind_text(code, static_cast<int>(i) + 1, literals_[i].data(), static_cast<int>(literals_[i].size()),
                      SQLITE_STATIC);

  int result = sqlite3_step(code);
  // SQLite compiles it anew when a table has changed: the columns may be others now.
  if (!statement.names || sqlite3_stmt_status(code, SQLITE_STMTSTATUS_REPREPARE, 1) != 0) {
    std::vector<std::string> names(sqlite3_column_count(code));
    for (std::size_t i = 0; i < names.size(); ++i) names[i] = sqlite3_column_name(code, static_cast<int>(i));
    statement.names = std::make_shared<const std::vector<std::string>>(std::move(names));
  }
  const int columns = static_cast<int>(statement.names->size());
  auto rows = MakeRows(statement.names, changes ? sqlite3_changes(database_.get()) : 0);
  for (; result == SQLITE_ROW; result = sqlite3_step(code)) {
    for (int i = 0; i < columns; ++i) {
      if (const auto value = reinterpret_cast<const char*>(sqlite3_column_text(code, i))) {
        rows->Add({value, static_cast<std::size_t>(sqlite3_column_bytes(code, i))});
      } else {
        rows->AddNull();
      }
    }
  }
  if (result != SQLITE_DONE) Raise(result);
  if (InTransaction() && sqlite3_get_autocommit(database_.get())) EndedEarly();
  return rows;
}

}  // namespace sqlite

extern "C" void Register() {
  axo_db::RegisterDriver("sqlite", [](const axo_db::ConnectionParams& params) -> std::shared_ptr<axo_db::Connection> {
    return std::make_shared<sqlite::Connection>(params);
  });
}
