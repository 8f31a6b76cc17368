#include <fcntl.h>
#include <unistd.h>

#include "libaxo/axoenv.h"
#include "libaxo/axolog.h"
#include "libaxo/axoprofiler.h"
#include "libaxo/db/tconnection.h"

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

// Where SQLTRACE wants a copy of every statement; -1 for nowhere. Lives as long as the process.
int TraceFile() {
  static const int file = [] {
    const std::string path = axo_env::GetEnv("SQLTRACE");
    return path.empty() ? -1 : open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  }();
  return file;
}

// What was put in is not searched: an argument may hold a "?".
std::string PutArguments(Connection& connection, std::string sql, const StringVector& args) {
  auto mark = sql.find('?');
  for (const auto& arg : args) {
    if (mark == std::string::npos) return sql;
    const std::string literal = connection.EscapeValue(arg);
    sql.replace(mark, 1, literal);
    mark = sql.find('?', mark + literal.size());
  }
  if (mark != std::string::npos) throw Fail("not_enough_args", "", "");
  return sql;
}

// The statement without its values, and what the database says. It may repeat the statement, so not when that makes a
// login.
void LogRefusal(const std::string& sql, const axo_err::Error& error) {
  if (!logger.Check(axo_log::INFO)) return;
  const bool secret = HideParams(sql) != str::Trim(sql);
  const std::string report = error.xml().GetNode("//param[@name='dbms_report']").Str();
  logger.Write(axo_log::INFO, "Refused statement: %s... %s", str::CGetWord(sql, '\'').c_str(),
               secret ? "" : report.c_str());
}

}  // namespace

Query::Query(Connection* connection) : alive_(connection->queries_) {
  ++*alive_;
}

Query::~Query() {
  --*alive_;
}

int Query::ColId(const std::string& name) {
  if (columns_.empty())
    for (int i = ColCount() - 1; i >= 0; --i) columns_.emplace(ColName(i), i);
  const auto found = columns_.find(name);
  if (found == columns_.end()) throw axo_err::Missed("dbfield", name);
  return found->second;
}

QueryPtr Connection::Query(const std::string& sql) {
  const axo_profiler::Task task("db");
  if (const int trace = TraceFile(); trace != -1) {
    const std::string line = HideParams(sql) + "\n";
    // One call, so that the lines of threads and processes don't mix. A trace on a full disk must not stop the panel.
    [[maybe_unused]] const auto written = write(trace, line.data(), line.size());
  }
  try {
    return DoQuery(sql);
  } catch (const axo_err::Error& e) {
    LogRefusal(sql, e);
    throw;
  }
}

QueryPtr Connection::Query(const std::string& sql, const StringVector& args) {
  return Query(PutArguments(*this, sql, args));
}

QueryPtr Stmt::Execute(const StringVector& args) const {
  axo_err::Assert(connections_ != nullptr, "Try to use uninitialized statement");
  Connection* connection = connections_->GetConnection();
  return connection->Query(PutArguments(*connection, sql_, args));
}

}  // namespace axo_db
