/*
 * Reads and rewrites the lines of pg_hba.conf that let one user reach one database from other
 * hosts. GetHbaConfFile finds the file, and the other calls take its path. They go through Lines,
 * which opens it by way of SettingsFolder and gives a cursor over its remote lines. Names are
 * compared and written in the form that Word gives them, so lines meant for everybody are never
 * taken for those of one database. A save asks for a reload of the server, which reads the file
 * only then.
 */
#include <arpa/inet.h>
#include <conf/config.h>
#include <database/driver_tools.h>
#include <database/postgresql/hba.h>
#include <libaxo/axoenv.h>
#include <libaxo/axotest.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

namespace tvopriv_dbms_postgresql {
namespace {

struct LocalAuthDS : LineDataSet {
  LocalAuthDS() : LineDataSet("local") {}
  dd::Field db{this, "DATABASE"}, user{this, "USER"}, method{this, "METHOD"}, options{this, "OPTIONS"};
};

// Lines whose type is "host", "hostssl" or "hostnossl". Parse returns false for the rest, so that
// they aren't taken for records of this set.
struct RemoteAuthDS : HeadDataSet {
  dd::Field type{this, "TYPE"}, db{this, "DATABASE"}, user{this, "USER"}, cidr{this, "CIDR"}, method{this, "METHOD"},
      options{this, "OPTIONS"};

 protected:
  bool Parse(Cf& cf) const override {
    if (!cf.Is("host") && !cf.Is("hostssl") && !cf.Is("hostnossl")) return false;
    cf.CacheField(type);
    for (const auto* field : {&db, &user, &cidr, &method}) {
      cf.NextInLine();
      cf.CacheField(*field);
    }
    cf.Rest();
    cf.CacheField(options);
    return true;
  }
  // Method and options are not part of the key: two lines that differ only in these have the same
  // one.
  std::string KeyVal(const RecordPtr& line) const override {
    return line.Get(0) + "\t" + line.Get(1) + "\t" + line.Get(2) + "\t" + line.Get(3);
  }
  std::string NewRecordTemplate() const override {
    return std::string("__TYPE__\t__DATABASE__\t__USER__\t__CIDR__\t__METHOD__") +
           (options.Str().empty() ? "\n" : "\t__OPTIONS__\n");
  }
};

struct HbaConf : AxoCachedConfig<HbaConf> {
  // Values keep their quotes, because these carry meaning here: all is every database, while "all"
  // in quotes is a single one. Names relies on it.
  HbaConf() : AxoCachedConfig({.quotes = "\"", .keep_quotes = true, .joined_lines = true}) {
    Add<LocalAuthDS>();
    Add<RemoteAuthDS>();
  }

  // The server goes on with the old rules until it reloads. Without a configured command the file
  // is still saved, and only the log tells that the change waits.
  void AfterSave(const ConfRef&, SaveReason) override {
    if (const std::string reload = axo_cf::GetPath("postgresql_reload"); !reload.empty()) {
      tvo_api::ExecuteLater(reload);
      return;
    }
    AXO_LOG(tvopriv_dbms::logger, WARNING, "%s",
            "'path postgresql_reload' not found in config. pg_hba.conf values will not be applied until postgresql "
            "service reload");
  }
};

template <class Set>
Cursor<Set> Lines(const std::string& path) {
  return HbaConf::Config(SettingsFolder(path), axo_file::Name(path), false).Get<Set>();
}

/// A name as it must stand in the file. Without quotes, a database called "all" would be every database.
std::string Word(const std::string& name) {
  // Anything beyond letters, digits and "_-." gets quotes as well, so a name such as "+staff"
  // isn't read as a group's members. Quotes, line breaks and backslashes are refused, since they
  // could end the word or the line early.
  static const StringSet keywords = {"all", "sameuser", "samerole", "samegroup", "replication"};
  const auto plain = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-' || c == '.'; };
  if (name.empty() || name.find_first_of("\"\r\n\\") != std::string::npos) throw axo_err::Value("name", name);
  return std::ranges::all_of(name, plain) && !keywords.contains(name) ? name : '"' + name + '"';
}

// A plain name may stand in the file with or without quotes, so shop matches both forms. For a
// database called all only the quoted form matches.
bool Names(const dd::Field& field, const std::string& name) {
  return field.Str() == Word(name) || field.Str() == '"' + name + '"';
}

std::string Cidr(const std::string& given) {
  if (std::string address = given; test::Ip4(address)) return address + "/32";
  if (std::string address = given; test::Ip6(address)) return address + "/128";
  if (std::string address = given; test::Net(address)) return address;
  // To PostgreSQL "192.168.001.010" is no host's name, but a fault for which it wouldn't start again.
  in_addr number{};
  if (std::string address = given; !inet_aton(given.c_str(), &number) && test::Domain(address)) return address;
  throw axo_err::Value("addr_list", given);
}

// The field is a pointer to a member, so one loop serves both databases and users. Returns whether
// a line matched.
bool Rename(const std::string& file, dd::Field RemoteAuthDS::*field, const std::string& from, const std::string& to) {
  const auto line = Lines<RemoteAuthDS>(file);
  bool changed = false;
  for (line->First(); !line->Eof(); line->Next()) {
    if (!Names((*line).*field, from)) continue;
    ((*line).*field).Set(Word(to));
    line->Post();
    changed = true;
  }
  return changed;
}

}  // namespace

// The highest version that has both its settings and its server program wins, so settings left
// behind by a removed version don't count. If none has both, the folder usual on Red Hat systems
// is returned.
std::string ClusterFolder() {
  std::string best;
  if (axo_env::IsDebianFamily(axo_env::GetOsType()) && axo_file::Exists("/etc/postgresql"))
    for (axo_file::Dir version("/etc/postgresql"); version.Read();)
      if (axo_file::Exists(version.FullName() + "/main/pg_hba.conf") &&
          axo_file::Exists("/usr/lib/postgresql/" + version.name() + "/bin/postgres") &&
          (best.empty() || str::CompareVersion(version.name(), best) > 0))
        best = version.name();
  return best.empty() ? "/var/lib/pgsql/data" : "/etc/postgresql/" + best + "/main";
}

// The slash added to each place keeps out neighbours such as "/etc/postgresql-common". A path
// outside the three places throws.
axo_file::safe::Folder SettingsFolder(const std::string& file) {
  for (const std::string place : {"/etc/postgresql", "/var/lib/postgresql", "/var/lib/pgsql"})
    if (file.starts_with(place + "/"))
      if (const auto folder = axo_file::safe::Folder(place).GetFolder(axo_file::SplitPath(file).first)) return folder;
  throw dbms::Fail("missed_config", file);
}

std::string GetHbaConfFile(const std::string& named) {
  if (!named.empty() && axo_file::Exists(named)) return named;
  const std::string path = ClusterFolder() + "/pg_hba.conf";
  if (!axo_file::Exists(path)) throw dbms::Fail("missed_config", path);
  return path;
}

void GetHbaRemoteAccess(const std::string& file, const std::string& db, const std::string& user, bool& remote,
                        StringSet& addresses) {
  remote = false;
  const auto line = Lines<RemoteAuthDS>(file);
  for (line->First(); !line->Eof(); line->Next()) {
    if (!Names(line->db, db) || !Names(line->user, user)) continue;
    remote = true;
    addresses.insert(line->cidr.Str());
  }
}

bool SetHbaRemoteAccess(const std::string& file, const std::string& db, const std::string& user, bool remote,
                        const StringSet& addresses) {
  // All addresses are checked before a line is deleted, so a bad one throws while the old lines
  // still stand. No addresses with remote access on means every IPv4 and IPv6 address.
  StringVector wanted;
  if (remote)
    for (const auto& address : addresses.empty() ? StringSet{"0.0.0.0/0", "::/0"} : addresses)
      wanted.push_back(Cidr(address));

  const auto line = Lines<RemoteAuthDS>(file);
  // Wanted addresses count as a change even if the same lines were there already. When access is
  // taken away, only a deleted line does.
  bool changed = !wanted.empty();
  for (line->First(); !line->Eof(); line->Next()) {
    if (!Names(line->db, db) || !Names(line->user, user)) continue;
    line->Delete();
    changed = true;
  }
  for (const auto& cidr : wanted) {
    line->New();
    line->type.Set("host");
    line->db.Set(Word(db));
    line->user.Set(Word(user));
    line->cidr.Set(cidr);
    line->method.Set("md5");  // serves SCRAM hashes too
    line->Post();
  }
  line->File().Save();
  return changed;
}

bool RenameHbaRemoteAccess(const std::string& file, const std::string& from, const std::string& to) {
  return Rename(file, &RemoteAuthDS::user, from, to);
}

bool RenameHbaDatabase(const std::string& file, const std::string& from, const std::string& to) {
  return Rename(file, &RemoteAuthDS::db, from, to);
}

}  // namespace tvopriv_dbms_postgresql
