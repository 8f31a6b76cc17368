#include <backup_common/convert/unpack.h>
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

constexpr int PasswordLength = 8;
const std::string Local = "localhost";
const std::string OldWebmail = "roundcube";  // its settings come with each account

bool IsHex(const std::string& text) {
  return text.find_first_not_of("0123456789ABCDEFabcdef") == std::string::npos;
}

/// "*" and 40 hexadecimal digits; another kind of hash is of no use to other servers.
std::string NativeHash(std::string text) {
  // Some lists have it encoded once more.
  if (text.size() > 41 && text.size() % 2 == 0 && IsHex(text)) text = str::hex::Decode(text);
  if (text.size() == 40) text = "*" + text;
  const bool good = text.size() == 41 && text.front() == '*' && IsHex(text.substr(1));
  return good ? str::Upper(text) : "";
}

/// Takes the hashes out of a list of accounts, wherever in it they stand.
void ReadHashes(const Json::Value& value, DBUserData& data) {
  if (value.isObject() && value.isMember("pass_hash")) {
    const auto user = data.users.find({axo_rpc::JsonMember(value, "user"), axo_rpc::JsonMember(value, "host")});
    if (user != data.users.end() && user->second.password.empty())
      user->second.password = NativeHash(axo_rpc::JsonMember(value, "pass_hash"));
  } else if (value.isObject() || value.isArray()) {
    for (const Json::Value& child : value) ReadHashes(child, data);
  }
}

/// What is left of a line behind a word; empty when the word isn't there.
std::string Behind(std::string line, const std::string& word) {
  str::GetWord(line, word);
  return line;
}

/// "%" in a grant stands for any text.
bool Matches(const std::string& pattern, const std::string& name) {
  if (!str::EndsWith(pattern, "%")) return pattern == name;
  return name.starts_with(pattern.substr(0, pattern.size() - 1));
}

/// "MAILTO" in MAILTO="root"; empty for a job.
std::string VariableName(const std::string& line) {
  const size_t sign = line.find('=');
  const std::string name = sign == std::string::npos ? "" : str::Trim(line.substr(0, sign));
  return name.find_first_of(" \t*@/") == std::string::npos ? name : "";
}

}  // namespace

void DBUserData::Init() {
  for (auto& [privilege, granted] : privileges) granted = "off";
  privileges.merge(convert::AllPrivileges("off"));
}

void DBUserData::Read(std::string line) {
  const bool grant = line.starts_with("GRANT ");
  if (!grant && !line.starts_with("CREATE USER ")) return;
  str::GetWord(line, grant ? "GRANT " : "CREATE USER ");
  std::string granted = grant ? str::GetWord(line, " TO ") : "";
  const std::string name = RemoveQuotes(str::GetWord(line, '@'));
  const std::string host = RemoveQuotes(str::CGetWord(str::CGetWord(line, ';')));
  if (name.empty()) return;
  User& user = users[{name, host}];
  for (const char* word : {"IDENTIFIED BY PASSWORD", " AS "})
    if (const std::string hash =
            NativeHash(RemoveQuotes(str::CGetWord(str::Trim(str::CGetWord(Behind(line, word), ';')))));
        !hash.empty())
      user.password = hash;
  if (!grant) return;

  const std::string list = str::Trim(str::GetWord(granted, " ON "));
  std::string database = RemoveQuotes(str::GetWord(granted, '.'));
  std::erase(database, '\\');
  if (database.empty() || database == "*") return;
  Init();
  if (list.starts_with("ALL PRIVILEGES")) {
    for (auto& [privilege, value] : privileges) value = "on";
  } else {
    for (const std::string& privilege : str::Split<StringVector>(list, ","))
      privileges[privilege == "LOCK TABLES" ? "lock" : str::Replace(str::Lower(privilege), " ", "_")] = "on";
  }
  user.databases[database] = privileges;
}

void CpanelConv::ReadGrants() {
  for (const std::string& line : convert::ReadLines(backup_, "mysql.sql")) db_users_.Read(line);
  ReadHashes(axo_rpc::ParseJson(Text("mysql.sql-auth.json")), db_users_);
}

void CpanelConv::ConvertDB() {
  AXO_LOG(logger, INFO, "Convert database, db users, move dumps");
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "db");
  StringSet locked;  // MySQL 8 has hashes of its own
  for (const auto& [key, user] : db_users_.users)
    if (user.password.empty() && !user.databases.empty()) locked.insert(key.first);
  StringSet roots;
  for (const auto& [name, site] : sites_) roots.insert(site.docroot);
  const StringMap passwords = home_.empty() ? StringMap() : FindPasswords(home_, roots, locked);
  for (const std::string& file : convert::Names(backup_, "psql"))
    if (str::EndsWith(file, ".tar")) Missing("db", file.substr(0, file.size() - 4));  // of PostgreSQL
  StringSet lacking;                                                                  // some archives have no dumps
  for (const auto& [key, user] : db_users_.users)
    for (const auto& [pattern, privileges] : user.databases)
      if (!str::EndsWith(pattern, "%")) lacking.insert(pattern);
  StringSet names;
  for (const std::string& file : convert::Names(backup_, "mysql"))
    if (str::EndsWith(file, ".sql")) names.insert(file.substr(0, file.size() - 4));
  // Where he may have fewer than there, his main site goes on.
  const auto main = sites_.find(cp_["DNS"]);
  const bool has_files = !home_.empty() && main != sites_.end() && !main->second.docroot.empty();
  const StringSet needed = has_files ? NamedBy(home_ + main->second.docroot, names) : StringSet();
  StringVector ordered(names.begin(), names.end());
  std::ranges::stable_partition(ordered, [&needed](const auto& name) { return needed.contains(name); });
  for (const std::string& name : ordered) {
    AXO_LOG(logger, EXTINFO, "Process: '%s'", name.c_str());
    lacking.erase(name);

    std::map<std::string, std::pair<const DBUserData::User*, const StringMap*>> granted;
    for (const bool local : {true, false})
      for (const auto& [key, user] : db_users_.users)
        for (const auto& [pattern, privileges] : user.databases)
          if ((key.second == Local) == local && Matches(pattern, name))
            granted.try_emplace(key.first, &user, &privileges);
    if (granted.empty() && !name.starts_with(cp_user_ + "_")) {
      AXO_LOG(logger, WARNING, "Skip data base without users: '%s'", name.c_str());
      if (name != OldWebmail) Missing("db", name);
      continue;
    }
    SafeMove(axo_file::ConcatPath(root_, "mysql", name + ".sql"), ".system/db.mysql." + name);
    const axo_xml::XmlNode users = convert::AddDatabase(list, name);
    for (const auto& [user, rights] : granted) {
      const bool known = !rights.first->password.empty();
      const axo_xml::XmlNode elem = convert::AddDatabaseUser(users, user, *rights.second, known);
      if (known)
        convert::AddParam(elem, "password", rights.first->password);
      else if (const auto found = passwords.find(user); found != passwords.end())
        convert::AddParam(elem, "password", found->second);
      else
        convert::AddGenerated(elem, "password", PasswordLength);
    }
  }
  for (const std::string& name : lacking) Missing("db", name);
}

void CpanelConv::ConvertScheduler() {
  AXO_LOG(logger, INFO, "Convert cron");
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "scheduler");
  StringMap folders = Moved(old_home_, new_home_);
  for (const char* home : {"~", "$HOME", "${HOME}"}) folders.merge(Moved(home, home));
  folders.merge(convert::MovedBelow("public_html", docroots_));
  for (const auto& [old, now] : Moved("~", "~"))
    if ((old + "/").starts_with("~/www/")) folders.emplace(" " + old.substr(2), " " + now.substr(2));
  std::string mailto;
  bool silent = false;
  for (std::string line : convert::ReadLines(backup_, "cron/" + cp_user_)) {
    str::inpl::Trim(line);
    if (line.empty() || line.starts_with('#')) continue;
    if (const std::string variable = VariableName(line); !variable.empty()) {
      if (variable != "MAILTO") continue;
      mailto = RemoveQuotes(Behind(line, "="));
      silent = mailto.empty();
      continue;
    }
    std::string time = str::GetWord(line);
    if (!time.starts_with('@'))
      for (int field = 1; field < 5; ++field) time += " " + str::GetWord(line);
    convert::UpdateDocrootPath(folders, line);
    convert::AddJob(list, time, line, mailto, silent);
  }
}
