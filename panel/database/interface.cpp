#include <database/interface.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <libaxo/db/driver.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

#include "impostor.h"

namespace dbms {
namespace {

constexpr std::string_view TemporaryPrefix = "tmp_";
constexpr std::size_t TemporaryBytes = 6;  // the name must fit the 16 characters of old MySQL servers

}  // namespace

const std::shared_ptr<Provider> ProviderPtr = std::make_shared<Provider>();

bool IsForPackages(const std::string& name) {
  return name == "panvera_roundcube" || name == "panvera_phpmyadmin";
}

bool DbNameInvalid(const std::string& name) {
  // Any phpMyAdmin, also a customer's own, runs queries that it finds in a database of its name, as whoever logs in.
  static const StringSet reserved = {"test", "mysql", "postgres", "phpmyadmin"};
  // Each database has a folder among the server's own files. In the place of one of these it would keep MySQL or
  // MariaDB from starting, with everybody's databases, or from being upgraded.
  static const StringSet files = {"ib_logfile", "ib_buffer_pool",   "ibdata",        "ibtmp",          "undo0",
                                  "undo_0",     "aria_log_control", "mysql_upgrade", "mariadb_upgrade"};
  const std::string lower = str::Lower(name);
  return reserved.contains(lower) || IsForPackages(lower) || lower.starts_with("test_") ||
         std::ranges::any_of(files, [&](const std::string& file) { return lower.starts_with(file); });
}

bool IsLocalHost(const std::string& host) {
  std::string address = axo_db::SplitHost(host).host;
  if (!test::Ip(address)) return host == "localhost";
  if (address == "127.0.0.1" || address == "::1") return true;
  StringVector own;
  tvo_api::GetIpAddrList(own);
  return std::ranges::find(own, address) != own.end();
}

Fail::Fail(const std::string& object) : Error("dbms", object) {
  set_report();
}

Fail::Fail(const std::string& object, const std::string& value) : Error("dbms", object, value) {
  set_report();
}

void RestoreParams::Validate() {
  if (!filename.empty()) filename = axo_file::GoodPath(filename);
  for (const auto& [name, value] : {std::pair{"restore_dbname", &dbname},
                                    {"restore_dbpass", &dbpass},
                                    {"restore_dbuser", &dbuser},
                                    {"restore_filename", &filename},
                                    {"restore_owner", &owner}})
    if (value->empty()) throw axo_err::Missed(name, "");
  if (!test::Path(filename)) throw axo_err::Value("restore_filename", filename);

  const auto user = tvo_db::UserByName(owner);
  const std::string home = user->Home;
  const auto [above, last] = axo_file::SplitPath(home);
  file = axo_file::safe::GetFile(axo_file::safe::Folder(last == "data" ? above : home), filename);
  if (!file) throw axo_err::Missed("restore_filename", filename);
  // A second name could be the owner's link to a file that he may not read.
  if (file.Info().HardLinkCount() > 1) throw axo_err::Error("bad_path_link", filename);
}

std::string TemporaryUserName() {
  return std::string(TemporaryPrefix) + str::hex::Encode(str::Random(TemporaryBytes));
}

bool IsTemporaryUser(const std::string& name) {
  return name.size() == TemporaryPrefix.size() + 2 * TemporaryBytes && name.starts_with(TemporaryPrefix) &&
         name.find_first_not_of("0123456789abcdef", TemporaryPrefix.size()) == std::string::npos;
}

std::string TemporaryPassword() {
  return str::hex::Encode(str::Random(16)) + "-aA1";
}

Interface::Interface(const axo_db::ConnectionParams& params) : params_(params) {
  connection_ = tvopriv_dbms::Reach(params);
  // That is how a container is recorded which listens on every address.
  constexpr std::string_view any = "0.0.0.0:";
  if (params_.host.starts_with(any)) params_.host.replace(0, any.size(), "127.0.0.1:");
}

Interface::~Interface() = default;

void Interface::DropDatabase(const std::string& name) const {
  StringSet users;
  GetDatabaseUsers(name, users);
  std::erase_if(users, [this](const auto& user) { return IsAdministrator(user); });
  DropDatabaseAndUsers(name, users);
}

void Interface::Dump(const std::string& owner, const std::string& db, const std::string& path) const {
  const auto [above, name] = axo_file::SplitPath(path);
  const axo_file::safe::Folder folder(above.empty() ? "." : above);
  auto file = folder.GetFile(name);
  if (!file) file = folder.MkFile(name, axo_file::Attrs(0600));
  file.Truncate(0);
  DumpTo(owner, db, file.fd(), TemporaryUserName());
}

std::shared_ptr<Interface> Provider::Create(const axo_db::ConnectionParams& params) const {
  const auto driver = drivers.find(params.type);
  if (driver == drivers.end()) throw axo_err::Missed("dbm", params.type);
  return driver->second->Create(params);
}

}  // namespace dbms
