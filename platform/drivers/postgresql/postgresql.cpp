#include "postgresql.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

#include "libaxo/db/servertable.h"

namespace postgresql {
namespace {

constexpr Oid Bool = 16;

bool Good(const PGresult* result) {
  switch (PQresultStatus(result)) {
    case PGRES_COMMAND_OK:
    case PGRES_TUPLES_OK:
    case PGRES_EMPTY_QUERY:
      return true;
    default:
      return false;
  }
}

}  // namespace

Connection::Connection(const axo_db::ConnectionParams& params) {
  const auto [name, number] = axo_db::SplitHost(params.host);
  std::string host = name, port = number ? std::to_string(number) : "";
  if (!params.socket.empty()) {
    // The library wants the socket's folder, and the port that ends its name: /run/postgresql/.s.PGSQL.5432
    host = params.socket;
    const auto file = host.rfind("/.s.PGSQL.");
    if (file != std::string::npos) {
      port = host.substr(file + std::strlen("/.s.PGSQL."));
      host.erase(file);
    }
  }
  const std::string db = params.db.empty() ? "postgres" : params.db;
  const char* const keys[] = {"host",    "port", "dbname", "user", "password", "connect_timeout", "client_encoding",
                              "options", nullptr};
  // With a library that isn't there, the owner of a database would let nobody in.
  constexpr char options[] = "-c standard_conforming_strings=on -c datestyle=ISO -c local_preload_libraries=";
  const char* const values[] = {host.c_str(),
                                port.c_str(),
                                db.c_str(),
                                params.user.c_str(),
                                params.password.c_str(),
                                "30",
                                "UTF8",
                                options,
                                nullptr};
  server_.reset(PQconnectdbParams(keys, values, 0));
  if (PQstatus(server_.get()) != CONNECTION_OK)
    throw axo_db::Fail("connect", params.host, server_ ? PQerrorMessage(server_.get()) : "Out of memory");
  PQsetNoticeProcessor(
      server_.get(), [](void*, const char*) {}, nullptr);
  if (!Connection::IsAlive()) throw axo_db::Fail("connect", params.host, "The server doesn't answer");
}

std::string Connection::EscapeValue(const std::string& value) {
  if (value.find('\0') != std::string::npos) throw axo_db::Fail("query", "", "A text with a zero byte can't be stored");
  const std::unique_ptr<char, void (*)(void*)> literal(PQescapeLiteral(server_.get(), value.data(), value.size()),
                                                       PQfreemem);
  if (!literal) throw axo_db::Fail("query", "", PQerrorMessage(server_.get()));
  return str::Trim(literal.get());
}

std::string Connection::ConcatValues(const std::string& first, const std::string& second,
                                     const std::string& separator) {
  return "((" + first + ")::text || " + (separator.empty() ? "" : EscapeValue(separator) + " || ") + "(" + second +
         ")::text)";
}

// One that is stuck still lets us in. Whoever waited for it might keep everybody from writing to the panel's own
// database.
Result Connection::Next(int patience) {
  auto* server = server_.get();
  while (PQisBusy(server)) {
    pollfd answer{PQsocket(server), POLLIN, 0};
    if (TEMP_FAILURE_RETRY(poll(&answer, 1, patience * 1000)) == 0) shutdown(answer.fd, SHUT_RDWR);
    if (!PQconsumeInput(server)) break;
  }
  Result result(PQgetResult(server));
  const auto status = PQresultStatus(result.get());
  // Nobody asks for this, and it would be the result again and again.
  if (status == PGRES_COPY_IN || status == PGRES_COPY_OUT || status == PGRES_COPY_BOTH) {
    shutdown(PQsocket(server), SHUT_RDWR);
    PQconsumeInput(server);
  }
  return result;
}

Result Connection::Last() {
  Result last;
  while (auto result = Next())
    if (!last || Good(last.get())) last = std::move(result);
  return last;
}

bool Connection::IsAlive() {
  constexpr int patience = 30;
  if (!PQsendQuery(server_.get(), "")) return false;
  const Result result = Next(patience);
  return PQresultStatus(result.get()) == PGRES_EMPTY_QUERY && !Next(patience);
}

void Connection::Raise(const PGresult* result) {
  const char* code = PQresultErrorField(result, PG_DIAG_SQLSTATE);
  const std::string state = code ? code : "";
  const std::string report = str::Trim(result ? PQresultErrorMessage(result) : PQerrorMessage(server_.get()));
  if (InTransaction() && PQtransactionStatus(server_.get()) != PQTRANS_INTRANS) {
    if (PQsendQuery(server_.get(), "ROLLBACK")) Last();
    GaveUp();
  }
  if (state == "23503" || state == "23001") throw axo_db::Fail("constraint", "", report);
  if (state == "23505") {
    // The rule's name first, since the words behind it are in the server's language.
    const char* rule = PQresultErrorField(result, PG_DIAG_CONSTRAINT_NAME);
    throw axo_err::Exists("db", std::string(rule ? rule : "") + "\n" + report);
  }
  throw axo_db::Fail("query", "", report);
}

void Connection::Control(const std::string& sql) {
  const Result result = PQsendQuery(server_.get(), sql.c_str()) ? Last() : nullptr;
  if (!Good(result.get())) Raise(result.get());
  // The server answers the COMMIT of a transaction that it had given up with success, and this word.
  if (sql == "COMMIT" && std::strcmp(PQcmdStatus(result.get()), "ROLLBACK") == 0)
    throw axo_db::Fail("transaction_lost", "", "The database gave the transaction up");
}

// After an error the server refuses all that follows in the transaction. So the statement goes out between the making
// and the release of a savepoint, all three at once.
Result Connection::RunGuarded(const std::string& sql) {
  const char* const steps[] = {"SAVEPOINT step", sql.c_str(), "RELEASE SAVEPOINT step"};
  auto* server = server_.get();
  PQenterPipelineMode(server);
  for (const auto* step : steps) PQsendQueryParams(server, step, 0, nullptr, nullptr, nullptr, nullptr, 0);
  PQpipelineSync(server);
  Result answer, failure;
  for (std::size_t step = 0; step < std::size(steps); ++step) {
    while (auto result = Next()) {
      if (PQresultStatus(result.get()) == PGRES_FATAL_ERROR)
        failure = std::move(result);
      else if (step == 1)
        answer = std::move(result);
    }
  }
  while (auto sync = Next())
    if (PQresultStatus(sync.get()) == PGRES_PIPELINE_SYNC) break;
  PQexitPipelineMode(server);
  if (!failure) return answer;
  if (PQsendQuery(server, "ROLLBACK TO SAVEPOINT step; RELEASE SAVEPOINT step")) Last();
  return failure;
}

axo_db::QueryPtr Connection::DoQuery(const std::string& sql) {
  Enter(true);
  // With parameters, though there are none: then the server takes one statement, not several.
  const auto run = [&] {
    return PQsendQueryParams(server_.get(), sql.c_str(), 0, nullptr, nullptr, nullptr, nullptr, 0) ? Last() : nullptr;
  };
  const Result result = InTransaction() ? RunGuarded(sql) : run();
  if (!Good(result.get())) Raise(result.get());
  std::vector<std::string> names;
  for (int i = 0; i < PQnfields(result.get()); ++i) names.push_back(PQfname(result.get(), i));
  auto rows = MakeRows(std::make_shared<const std::vector<std::string>>(names), str::Int64(PQcmdTuples(result.get())));
  for (int row = 0; row < PQntuples(result.get()); ++row) {
    for (int i = 0; i < PQnfields(result.get()); ++i) {
      const char* value = PQgetvalue(result.get(), row, i);
      if (PQgetisnull(result.get(), row, i)) {
        rows->AddNull();
      } else if (PQftype(result.get(), i) == Bool) {
        rows->Add(*value == 't' ? "1" : "0");  // as the other databases have it
      } else {
        rows->Add({value, static_cast<std::size_t>(PQgetlength(result.get(), row, i))});
      }
    }
  }
  if (InTransaction() && PQtransactionStatus(server_.get()) == PQTRANS_IDLE) EndedEarly();
  return rows;
}

std::string Connection::DuplicateColumns(const std::string& failure, const axo_db::TableDesc& table) {
  const std::string rule = str::CGetWord(failure, '\n');
  const std::string columns = axo_db::IndexColumns(table, rule);
  return columns.empty() && rule == str::Lower(table.name) + "_pkey" ? axo_db::PrimaryKey(table) : columns;
}

}  // namespace postgresql

extern "C" void Register() {
  axo_db::RegisterDriver("postgresql",
                         [](const axo_db::ConnectionParams& params) -> std::shared_ptr<axo_db::Connection> {
                           return std::make_shared<postgresql::Connection>(params);
                         });
}
