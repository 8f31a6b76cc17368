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

// The next "?" outside of literals and quoted names; npos when there is none. A doubled quote ends one literal here and
// begins the next, which comes to the same; EscapeValue puts no other quotes into one.
size_t FindMark(const std::string& sql, size_t from) {
  for (size_t i = from; (i = sql.find_first_of("?'\"`", i)) != std::string::npos; ++i) {
    if (sql[i] == '?') return i;
    i = sql.find(sql[i], i + 1);
    if (i == std::string::npos) break;
  }
  return std::string::npos;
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

std::string Connection::PutLiterals(const std::string& sql, const StringVector& literals, Surplus surplus) {
  std::string result;
  size_t copied = 0;
  size_t mark = FindMark(sql, 0);
  for (const auto& literal : literals) {
    if (mark == std::string::npos) {
      if (surplus == AllUsed) throw Fail("too_many_args", "", "");
      break;
    }
    result.append(sql, copied, mark - copied).append(literal);
    copied = mark + 1;
    mark = FindMark(sql, copied);
  }
  if (mark != std::string::npos) throw Fail("not_enough_args", "", "");
  return result.append(sql, copied);
}

QueryPtr Connection::Query(const std::string& sql, const StringVector& args) {
  StringVector literals;
  for (const auto& arg : args) literals.push_back(EscapeValue(arg));
  return Query(PutLiterals(sql, literals, MayBeLeft));
}

QueryPtr Stmt::Execute(const StringVector& args) const {
  axo_err::Assert(connections_ != nullptr, "Try to use uninitialized statement");
  return connections_->GetConnection()->Query(sql_, args);
}

}  // namespace axo_db
