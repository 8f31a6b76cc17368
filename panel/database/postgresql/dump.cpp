#include <database/driver_tools.h>
#include <database/postgresql/postgresql.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/db/driver.h>
#include <tvoapi/stdconfig.h>

#include <istream>
#include <regex>

using axo_proc::Execute;
using tvopriv_dbms::ClientFailure;

namespace tvopriv_dbms_postgresql {
namespace {

/// The arguments with which a client program reaches the server. `failure` is thrown when it isn't installed.
StringVector Client(const std::string& tool, const std::string& failure, const std::string& server,
                    const std::string& user) {
  const std::string program = axo_file::GetFullPath(tool);
  if (program.empty()) throw ClientFailure(failure, tool + ": not found");
  const auto [host, port] = axo_db::SplitHost(server);
  StringVector command = {program, "--no-password", "--host=" + host, "--username=" + user};
  if (port) command.push_back("--port=" + str::Str(port));
  return command;
}

/// Makes psql refuse all commands of its own, such as "\!" and "\connect", behind a key that the dump can't know. The
/// dump's own pair of such lines would be refused too, so it is left out. So is the line by which nothing is found
/// without its schema: indexes, checks and views call functions that were written without one, and would fail. And that
/// by which the server takes all bytes: no later dump of this database could be loaded. The database's own encoding is
/// the usual one.
class RestrictFilter : public tvopriv_dbms::DumpFilter {
 public:
  std::size_t Pass(std::string_view text, std::size_t limit, std::string& out) override {
    out += std::exchange(first_line_, "");
    std::size_t at = 0;
    while (at < limit) {
      const auto end = text.find('\n', at);
      const auto line = text.substr(at, end == std::string_view::npos ? limit - at : end + 1 - at);
      if (!at_line_start_ || !IsUnwanted(line)) out += line;
      at_line_start_ = line.ends_with('\n');
      at += line.size();
    }
    return at;
  }

 private:
  bool IsUnwanted(std::string_view line) {
    if (!in_heading_ && !line.starts_with("\\unrestrict ")) return false;
    const std::string words = str::Trim(std::string(line));
    if (!closing_.empty() && words == closing_) return true;
    if (in_heading_ && words == "SET client_encoding = 'SQL_ASCII';") return true;
    if (!in_heading_ || words.empty() || words.starts_with("--") || words.starts_with("SET ")) return false;
    if (closing_.empty() && words.starts_with("\\restrict ")) {
      closing_ = "\\un" + words.substr(1);
      return true;
    }
    in_heading_ = false;
    return words == "SELECT pg_catalog.set_config('search_path', '', false);";
  }

  std::string first_line_ = "\\restrict " + str::hex::Encode(str::Random(16)) + "\n";
  std::string closing_;
  bool in_heading_ = true;
  bool at_line_start_ = true;
};

/// As much of the text as ends so, and no more than a statement about rights could have: others are as long as a dump.
std::string ReadTo(std::string_view end, std::istream& in) {
  std::string text;
  for (char c; text.size() < 4096 && !text.ends_with(end) && in.get(c);) text += c;
  return text;
}

/// Most dumps name owners, rights and settings that are refused or don't exist here. Many first drop what a new
/// database doesn't have, or create the schema and the language that it has. What needs an extension that was refused
/// fails by itself. Copying data to other servers and event triggers are an administrator's matter.
bool TakesNothingAway(const std::string& code, const std::string& statement) {
  // Refused; there is no such object, table, function, schema or extension; there is one already.
  static const StringSet codes = {"42501", "42704", "42P01", "42883", "3F000", "0A000", "42710", "42P06"};
  static const std::regex harmless(
      "^(GRANT|REVOKE|COMMENT|SET|DROP|ALTER\\s+DEFAULT\\s+PRIVILEGES)\\s"
      "|^CREATE\\s+(EXTENSION|SCHEMA|PROCEDURAL\\s+LANGUAGE)\\s"
      "|^(CREATE|ALTER)\\s+(PUBLICATION|SUBSCRIPTION|EVENT\\s+TRIGGER)\\s"
      "|^ALTER\\s[^]*\\s(OWNER\\s+TO|DROP\\s+(CONSTRAINT|DEFAULT))\\b|^SELECT\\s+pg_catalog\\.lo_unlink\\b",
      std::regex::icase);
  return codes.contains(code) && std::regex_search(statement, harmless);
}

/// psql goes on after an error and ends with 0, so its lines have to be read: "ERROR:  42601", and "STATEMENT:  " with
/// the whole statement. Of that only the beginning is told, for data and passwords follow.
std::string FirstComplaint(std::istream& errors) {
  const std::string error = "ERROR:  ", echo = "STATEMENT:  ";
  for (std::string line; !(line = ReadTo("\n", errors)).empty();) {
    if (StringSet{"DEBUG", "LOG", "INFO", "NOTICE", "WARNING"}.contains(line.substr(0, line.find(":  ")))) continue;
    if (!line.starts_with(error)) return line;
    const std::string code = str::Trim(line.substr(error.size())), said = ReadTo(";\n", errors);
    const std::string statement = said.starts_with(echo) ? said.substr(echo.size()) : said;
    if (!TakesNothingAway(code, statement)) return code + ": " + statement.substr(0, statement.find_first_of("('$\n"));
  }
  return "";
}

}  // namespace
}  // namespace tvopriv_dbms_postgresql

using namespace tvopriv_dbms_postgresql;

namespace dbms {

// The database is named in the environment: as an argument, "host=..." would be read as the way to another server.

void PostgreSQL::DumpTo(const std::string& owner, const std::string& db, const ResHandle& file,
                        const std::string&) const {
  StringVector command = Client("pg_dump", "dump_error", params_.host, params_.user);
  command.push_back("--no-owner");
  for (const auto& option : tvopriv_dbms::SplitArguments(axo_cf::GetParam("PGDumpOptions"))) command.push_back(option);
  AwaitTables(db, owner);
  // What ALTER DATABASE and ALTER ROLE have set, as the search_path without which a site may not find its tables. The
  // database and its account can have other names later. Who moves a site stops its writing there, but not where it
  // goes. What "postgres" (10) has for itself is none of this one's.
  const auto settings = connection_->Query(R"(
SELECT string_agg(format(E'DO %L;\n', format('BEGIN PERFORM pg_catalog.set_config(%L, %L, true);'
    ' EXECUTE pg_catalog.format(%L, current_database()); EXCEPTION WHEN OTHERS THEN NULL; END',
    name, substr(setting, length(name) + 2), format('ALTER DATABASE %%I SET %I FROM CURRENT', name))), ''
  ORDER BY setrole <> 0, setdatabase <> 0)
FROM pg_database d JOIN pg_db_role_setting s ON setrole IN (0, nullif(datdba, 10)) AND setdatabase IN (0, d.oid) AND
    (setrole, setdatabase) <> (0, 0) AND pg_column_size(setconfig) < 10000,
  unnest(setconfig) setting, split_part(setting, '=', 1) name
WHERE name <> 'default_transaction_read_only' AND datname = ?)",
                                           db);
  // All would be the administrator's who loads it on this server by hand, and the owner's functions and views would
  // have his rights. A load looks for the settings at the beginning in lines that begin with "SET".
  if (const auto known = connection_->Query(  // not to older servers, nor to everybody at some providers
          "SELECT 1 FROM pg_proc WHERE proname = 'pg_control_system' AND has_function_privilege(oid, 'EXECUTE')");
      !known->Eof()) {
    const auto guard = connection_->Query(R"(
SELECT format(E'-- PostgreSQL database dump\nSET statement_timeout = 0; DO %L;\n', format(
  'BEGIN IF (SELECT rolsuper FROM pg_catalog.pg_roles WHERE rolname = session_user) THEN'
  ' IF (SELECT system_identifier FROM pg_catalog.pg_control_system()) = %s THEN'
  ' RAISE WARNING %L; PERFORM pg_catalog.pg_terminate_backend(pg_catalog.pg_backend_pid()); END IF; END IF; END',
  system_identifier, 'Load this dump as a user of the database, not as postgres'))
FROM pg_control_system())");
    if (!axo_file::raw::WriteAll(file, guard->AsString(0))) throw axo_file::Fail("write", db);
  }
  tvopriv_dbms::WriteDump(Execute(command, 0).SetEnv("PGPASSWORD", params_.password).SetEnv("PGDATABASE", db), file,
                          [&] { return GetDatabaseSize(db); });
  if (!axo_file::raw::WriteAll(file, settings->AsString(0)))
    throw ClientFailure("dump_error", "There is no room left for it on this server");
}

void PostgreSQL::Restore(RestoreParams& params) const {
  params.Validate();
  tvopriv_dbms::CheckDumpIsWhole(params.file.fd(), {"-- PostgreSQL database dump"},
                                 "-- PostgreSQL database dump complete");
  const auto psql = [&](const std::string& option, int flags) {
    StringVector command = Client("psql", "restore_error", params_.host, params.dbuser);
    command.insert(command.end(), {"--no-psqlrc", "--echo-errors", option});
    Execute client(command, flags);
    tvopriv_dbms::RunAs(client, params.owner, {{"PGPASSWORD", params.dbpass}, {"PGDATABASE", params.dbname}});
    return client;
  };

  // A psql that doesn't know the command would complain, and then obey the dump.
  Execute probe = psql("--command=\\restrict key", Execute::OutAndErr);
  if (const std::string output = probe.Str(); probe.Result() != 0) throw ClientFailure("restore_error", output);

  Execute client = psql("--set=VERBOSITY=sqlstate", Execute::InPipe);
  RestrictFilter filter;
  const std::string data_folder = IsLocal() ? connection_->Query("SHOW data_directory")->Str() : "";
  tvopriv_dbms::LoadDump(client, params.file.fd(), filter, data_folder, FirstComplaint);
}

}  // namespace dbms
