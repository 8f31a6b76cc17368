#include "mysql.h"

#include <errmsg.h>
#include <mysqld_error.h>
#include <poll.h>
#include <unistd.h>

#include "libaxo/axothread.h"
#include "libaxo/db/servertable.h"

namespace mysql {
namespace {

struct FreeResult {
  void operator()(MYSQL_RES* result) const { mysql_free_result(result); }
};
using Result = std::unique_ptr<MYSQL_RES, FreeResult>;

const char* OrNull(const std::string& text) {
  return text.empty() ? nullptr : text.c_str();
}

}  // namespace

Connection::Connection(const axo_db::ConnectionParams& params) {
  static const bool ready = [] {
    axo_thread::Init([] { mysql_library_init(0, nullptr, nullptr); });
    return true;
  }();
  server_.reset(ready ? mysql_init(nullptr) : nullptr);
  if (!server_) throw axo_db::Fail("connect", params.host, "Out of memory");
  const unsigned int seconds = 30, no = 0, tcp = MYSQL_PROTOCOL_TCP;
  const unsigned int longest_statement = 900;  // some wait ten minutes for a lock
  mysql_options(server_.get(), MYSQL_OPT_CONNECT_TIMEOUT, &seconds);
  mysql_options(server_.get(), MYSQL_OPT_READ_TIMEOUT, &longest_statement);
  mysql_options(server_.get(), MYSQL_SET_CHARSET_NAME, "utf8mb4");
  // Otherwise any server could ask for files of this machine.
  mysql_options(server_.get(), MYSQL_OPT_LOCAL_INFILE, &no);
  // Since MariaDB 11.4 the library would go to no server elsewhere, or in a container, that has no certificate.
  mysql_options(server_.get(), MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &no);
  const auto [host, port] = axo_db::SplitHost(params.host);
  // The library takes "x;plugin-dir=/home/ann;default-auth=x" for a list of options, and would run ann's code as root.
  if (host.find_first_of(";/") != std::string::npos)
    throw axo_db::Fail("connect", params.host, "That is no host's name or address");
  // "localhost" means the socket, unless a port says that another server is meant.
  if (port != 0) mysql_options(server_.get(), MYSQL_OPT_PROTOCOL, &tcp);
  if (!mysql_real_connect(server_.get(), OrNull(host), params.user.c_str(), params.password.c_str(), OrNull(params.db),
                          port, OrNull(params.socket), CLIENT_FOUND_ROWS | CLIENT_MULTI_RESULTS))
    throw axo_db::Fail("connect", params.host, mysql_error(server_.get()));
  if (!Connection::IsAlive()) throw axo_db::Fail("connect", params.host, "The server doesn't answer");
  // By its settings a server can pass over what we have said so far, and read our texts as GBK, say: there a backslash
  // can be the second half of a letter, and the quote behind it ends the text.
  mysql_set_character_set(server_.get(), "utf8mb4");
}

// Quotes are doubled, as in every other database, so that whoever looks through a statement finds where a text ends.
std::string Connection::EscapeValue(const std::string& value) {
  const bool plain = server_->server_status & SERVER_STATUS_NO_BACKSLASH_ESCAPES;
  return axo_db::QuoteName(plain ? value : str::Replace(value, "\\", "\\\\"), '\'');
}

std::string Connection::ConcatValues(const std::string& first, const std::string& second,
                                     const std::string& separator) {
  return "CONCAT(" + first + ", " + (separator.empty() ? "" : EscapeValue(separator) + ", ") + second + ")";
}

// One that is stuck still lets us in. Whoever waited for it might keep everybody from writing to the panel's own
// database.
bool Connection::IsAlive() {
  if (mysql_send_query(server_.get(), "DO 0", 4) != 0) return false;
  pollfd answer{static_cast<int>(mysql_get_socket(server_.get())), POLLIN, 0};
  return TEMP_FAILURE_RETRY(poll(&answer, 1, 30'000)) > 0 && mysql_read_query_result(server_.get()) == 0;
}

void Connection::Raise() {
  const auto code = mysql_errno(server_.get());
  const std::string report = mysql_error(server_.get());
  // Only a statement that succeeds tells whether the transaction still stands: a deadlock ends it, a wrong name
  // doesn't.
  if (InTransaction() &&
      (mysql_query(server_.get(), "DO 0") != 0 || !(server_->server_status & SERVER_STATUS_IN_TRANS)))
    GaveUp();
  switch (code) {
    case ER_NO_REFERENCED_ROW:
    case ER_ROW_IS_REFERENCED:
    case ER_NO_REFERENCED_ROW_2:
    case ER_ROW_IS_REFERENCED_2:
      throw axo_db::Fail("constraint", "", report);
    case ER_DUP_ENTRY:
    case ER_DUP_ENTRY_WITH_KEY_NAME:
      throw axo_err::Exists("db", report);
    default:
      throw axo_db::Fail("query", "", report);
  }
}

void Connection::Send(const std::string& sql) {
  if (mysql_real_query(server_.get(), sql.data(), sql.size()) != 0) Raise();
}

void Connection::Control(const std::string& sql) {
  Send(sql);
}

axo_db::QueryPtr Connection::DoQuery(const std::string& sql) {
  Enter(true);
  Send(sql);
  const Result result(mysql_store_result(server_.get()));
  if (!result && mysql_field_count(server_.get()) != 0) Raise();
  std::vector<std::string> names;
  for (unsigned int i = 0; result && i < mysql_num_fields(result.get()); ++i)
    names.push_back(mysql_fetch_field_direct(result.get(), i)->name);
  auto rows = MakeRows(std::make_shared<const std::vector<std::string>>(names),
                       static_cast<std::int64_t>(result ? 0 : mysql_affected_rows(server_.get())));
  while (const auto row = result ? mysql_fetch_row(result.get()) : nullptr) {
    const auto* sizes = mysql_fetch_lengths(result.get());
    for (std::size_t i = 0; i < names.size(); ++i) row[i] ? rows->Add({row[i], sizes[i]}) : rows->AddNull();
  }
  // A stored procedure sends more, at least that it has ended.
  int more;
  while ((more = mysql_next_result(server_.get())) == 0) Result(mysql_store_result(server_.get()));
  if (more > 0) Raise();
  if (InTransaction() && !(server_->server_status & SERVER_STATUS_IN_TRANS)) EndedEarly();
  return rows;
}

// "Duplicate entry 'a-b' for key 'NAME'"; newer servers put the table and a dot before the name.
std::string Connection::DuplicateColumns(const std::string& failure, const axo_db::TableDesc& table) {
  std::string rest = failure;
  str::RGetWord(rest, '\'');
  std::string key = str::RGetWord(rest, '\'');
  if (str::StartsWith(key, table.name + ".")) key.erase(0, table.name.size() + 1);
  return key == "PRIMARY" ? axo_db::PrimaryKey(table) : axo_db::IndexColumns(table, key);
}

}  // namespace mysql

extern "C" void Register() {
  axo_db::RegisterDriver("mysql", [](const axo_db::ConnectionParams& params) -> std::shared_ptr<axo_db::Connection> {
    return std::make_shared<mysql::Connection>(params);
  });
}
