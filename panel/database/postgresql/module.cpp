/*
 * Makes the PostgreSQL driver known to the panel and lets the server's parameters be listed and
 * changed. Listing asks the running server, while a change edits postgresql.conf through a job.
 * The two meet in the path defaults: they are set for the newest cluster at load, and FindSettings
 * points them at the connected server's own folder. It has to run before the job is made, because
 * the job takes the file from there.
 */
#include <database/driver_tools.h>
#include <database/postgresql/hba.h>
#include <database/postgresql/postgresql.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace tvopriv_dbms_postgresql {
namespace {

/// The command that does this to the cluster of that folder. Debian's "service postgresql restart" would answer 0
/// though a bad setting keeps the server down.
std::string Control(const std::string& folder, const std::string& action) {
  if (!folder.starts_with("/etc/postgresql/")) return "service postgresql " + action;
  // The version is the folder above the cluster's: "/etc/postgresql/15/main" with "restart" gives
  // "pg_ctlcluster 15 main restart".
  return "pg_ctlcluster " + axo_proc::Escape(axo_file::Name(axo_file::SplitPath(folder).first)) + " main " + action;
}

/// The one that fails when the cluster would refuse its settings. The server itself is left alone.
std::string Test(const std::string& folder) {
  if (!folder.starts_with("/etc/postgresql/")) return "";
  const std::string program =
      axo_file::ConcatPath("/usr/lib/postgresql", axo_file::Name(axo_file::SplitPath(folder).first), "bin/postgres");
  // With -C the program reads the settings, prints one of them and exits, so an unreadable file
  // shows in its exit code. It refuses to run as root, hence runuser.
  return "runuser -u postgres -- " + axo_proc::Escape(program) + " -C port -c config_file=" +
         axo_proc::Escape(folder + "/postgresql.conf") + " >/dev/null";
}

// All four come from one folder, so that the cluster tested and restarted is the one whose file
// was edited.
void SetPaths(const std::string& folder) {
  axo_cf::SetPathDefault("postgresql.conf", folder + "/postgresql.conf");
  axo_cf::SetPathDefault("postgresql_restart", Control(folder, "restart"));
  axo_cf::SetPathDefault("postgresql_reload", Control(folder, "reload"));
  axo_cf::SetPathDefault("postgresql_test", Test(folder));
}

TVO_MODULE(dbms_postgresql, "database") {
  axo_cf::AddParam("PGDumpOptions", "");
  SetPaths(ClusterFolder());
  tvopriv_dbms::RegisterDriver("postgresql", std::make_shared<dbms::Provider::Derived<dbms::PostgreSQL>>());
}

}  // namespace
}  // namespace tvopriv_dbms_postgresql

namespace pg_job {
namespace {

// Puts a value in quotes and doubles those inside: a'b becomes 'a''b'. An empty or already quoted
// one is only trimmed.
std::string ConfParamVal(const std::string& given) {
  const std::string value = str::Trim(given);
  if (value.empty() || (value.front() == '\'' && value.back() == '\'')) return value;
  return "'" + str::Replace(value, "'", "''") + "'";
}

class jSetSrvParam : public tvopriv_dbms::SettingJob {
 public:
  jSetSrvParam(const std::string& name, const std::string& value, bool drop) : SettingJob("postgresql", "") {
    Check(name, value);
    const std::string path = tvopriv_dbms::GetValidCfPath("postgresql.conf");
    if (!axo_file::Exists(path)) throw axo_err::Missed("postgresql.conf", "");
    const ConfRef file = misc_cf::CfgFile::Config(tvopriv_dbms_postgresql::SettingsFolder(path), path, false);
    const auto lines = file.Get<misc_cf::Option>();
    const std::string spelled = Spelling(*lines, name);
    Change(file, [&] {
      const bool found = lines->Find(spelled);
      // False means nothing to do: the parameter to drop is absent, or the value is there already.
      if (drop ? !found : found && lines->value.Str() == value) return false;
      // A file may name a parameter repeatedly, and a line left behind would still set it, so a
      // drop goes on until none is found.
      if (!drop) lines->Set(spelled, ConfParamVal(value));
      while (drop && lines->Find(spelled)) lines->Delete();
      return true;
    });
  }

 private:
  /// The server calls "TimeZone" what its own file calls "timezone".
  static std::string Spelling(misc_cf::Option& lines, std::string name) {
    for (lines.First(); !lines.Eof(); lines.Next())
      if (str::Lower(lines.name.Str()) == str::Lower(name)) name = lines.name.Str();
    // Without a match the name stays as it was given.
    return name;
  }
};

}  // namespace
}  // namespace pg_job

namespace dbms {

void PostgreSQL::GetServerParams(SrvParams& params, const std::string&) {
  for (auto row = connection_->Query("SELECT name, setting, boot_val, unit, short_desc FROM pg_settings"); !row->Eof();
       row->Next()) {
    const std::string unit = row->AsString(3);
    // The number means little without its unit: shared_buffers of 16384 in units of 8kB is 128 MB.
    params[row->AsString(0)] = {row->AsString(1), row->AsString(2),
                                str::Append(row->AsString(4), unit.empty() ? "" : "Unit: '" + unit + "'. ", "<br/>")};
  }
}

// Several versions can be installed, and only the server knows which of them it is.
void PostgreSQL::FindSettings() const {
  const std::string file = connection_->Query("SHOW config_file")->Str();
  // A path on another machine says nothing about the files here, so the earlier defaults then
  // stay.
  if (IsLocal() && axo_file::Exists(file)) tvopriv_dbms_postgresql::SetPaths(axo_file::SplitPath(file).first);
}

void PostgreSQL::SetServerParam(const std::string& name, const std::string& value, const std::string&) {
  FindSettings();
  new pg_job::jSetSrvParam(name, value, false);
}

void PostgreSQL::DropServerParam(const std::string& name, const std::string&) {
  FindSettings();
  new pg_job::jSetSrvParam(name, "", true);
}

}  // namespace dbms
