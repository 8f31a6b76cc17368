/*
 * Reads and changes the options of the MySQL server on this machine or in a container. Current and
 * default values come from the help that the server program prints, once with its option files and
 * once without. Changes go through a job into one option file: mysqld.ini here, custom.cnf in a
 * container's folder. An option may be spelled with "_" or "-", so names are compared in one form,
 * while a line that exists keeps its spelling.
 */
#include <core/docker/docker.h>
#include <database/driver_tools.h>
#include <database/mysql/mysql.h>
#include <libaxo/axofile_kept.h>
#include <libaxo/axouser.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <sstream>

using tvopriv_dbms::logger;

namespace tvopriv_dbms_mysql {
namespace {

constexpr char ServerSection[] = "mysqld";

/// Enters the server's section, which has another name in the files of MariaDB 11.
bool FindServer(misc_cf::Section& section) {
  return section.Find(ServerSection) || section.Find("mariadbd");
}

/// The server takes "-" and "_" alike, and prints the first.
std::string OptionName(const std::string& name) {
  return str::Replace(name, "_", "-");
}

// A "#" begins a comment even in the middle of a line of an option file, so a value with "#" or
// ";" is put between quotes. One that begins with a quote already stays as it is, or it would be
// quoted twice.
std::string ToFile(const std::string& value) {
  const bool bare = value.find_first_of("#;") == std::string::npos || value.starts_with('"') || value.starts_with('\'');
  return bare ? value : '"' + value + '"';
}

std::string FromFile(const std::string& value) {
  // At least two characters, else a lone quote would count as both its ends. "a;b" with its quotes
  // has five, and the three from the second on are left.
  const bool quoted = value.size() > 1 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0];
  return quoted ? value.substr(1, value.size() - 2) : value;
}

/// Empty for a container that has no folder for it.
std::string OptionFile(const std::string& container) {
  std::string path;
  if (container.empty()) {
    path = tvopriv_dbms::GetValidCfPath("mysqld.ini");
  } else {
    AXO_DEBUG(logger, "container %s", container.c_str());
    const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
    // A server that is not found or has no folder leaves the path empty: the job then throws, and
    // GetCustomConfigParams adds nothing.
    if (server->FindByServer(container) && !server->MountDir.AsString().empty())
      path = axo_file::ConcatPath(server->MountDir, "custom.cnf");
  }
  AXO_DEBUG(logger, "mysql ini path %s", path.c_str());
  return path;
}

/// What the server program prints. That takes it a second, so on this machine it is asked again only when it or its
/// settings have changed.
std::string Help(const StringVector& command, const std::string& container) {
  static axo_file::Kept known;
  const auto ask = [&](std::string& text) {
    axo_proc::Execute program(command, axo_proc::Execute::OutPipe);
    // Its settings name libraries, which it loads for this too.
    if (container.empty()) program.SetUser(axo_user::Exists("mysql") ? "mysql" : "nobody");
    text = program.Str();
    return program.Result() == 0;
  };
  std::string text;
  if (!container.empty()) return ask(text), text;
  // The whole command is the key, so the run with --no-defaults does not get the answer of the run
  // without.
  return known.Get(str::Join(command, " "),
                   {command[0], axo_file::GetFullPath(command[0]), "/etc/mysql", "/etc/my.cnf", "/etc/my.cnf.d",
                    "/root/.my.cnf", axo_cf::GetPath("mysqld.ini")},
                   ask);
}

/// The table at the end of the server program's help.
StringMap OptionsInHelp(StringVector command, const std::string& container) {
  command.insert(command.end(), {"--verbose", "--help"});
  std::istringstream lines(Help(command, container));
  std::string line;
  while (std::getline(lines, line) && !str::Trim(line).starts_with("---")) continue;
  StringMap options;
  // A line such as "port 3306" gives its first word as the name, and what GetWord leaves of it as
  // the value. The table ends at an empty line; when no dashed line was found above it, the map
  // stays empty.
  while (std::getline(lines, line) && !str::inpl::Trim(line).empty()) {
    const std::string name = str::GetWord(line);
    options[name] = line;
  }
  return options;
}

/// Each way in which the section spells that option, in the order of its lines.
StringVector Spellings(misc_cf::DataSet& lines, const std::string& name) {
  // A spelling comes once for each line that uses it, so Drop has a name for every line that it
  // must delete.
  StringVector names;
  for (lines.First(); !lines.Eof(); lines.Next())
    if (OptionName(lines.name.Str()) == OptionName(name)) names.push_back(lines.name.Str());
  return names;
}

}  // namespace
}  // namespace tvopriv_dbms_mysql

using namespace tvopriv_dbms_mysql;

namespace my_job {
namespace {

class jSetSrvParam : public tvopriv_dbms::SettingJob {
 public:
  jSetSrvParam(const std::string& name, const std::string& value, const std::string& container, bool drop)
      : SettingJob("mysql", container) {
    Check(name, value);
    const std::string path = OptionFile(container);
    // On this machine the file has to be there already. For a container it is made below, with the
    // section that FindServer then looks for.
    if (path.empty() || (container.empty() && !axo_file::Exists(path))) throw axo_err::Missed("mysqld.ini", "");
    if (const axo_file::Attrs for_all(0644); !axo_file::Exists(path))
      new axo_job::CreateFile(path, "[mysqld]\n", &for_all);

    const ConfRef file = misc_cf::INIFile::Config(path, false);
    const auto section = file.Get<misc_cf::Section>();
    if (!FindServer(*section))
      throw axo_err::Missed("ini_section", ServerSection).add_param("inifile", path, axo_access::AccessAdmin);
    Change(file, [&] { return drop ? Drop(section->lines, name) : Set(section->lines, name, ToFile(value)); });
  }

 private:
  static bool Drop(misc_cf::DataSet& lines, const std::string& name) {
    const StringVector names = Spellings(lines, name);
    for (const auto& spelled : names)
      if (lines.Find(spelled)) lines.Delete();
    return !names.empty();
  }

  static bool Set(misc_cf::DataSet& lines, const std::string& name, const std::string& value) {
    // That of our containers. MySQL would pass over the number of days.
    const bool freed = OptionName(name) == "expire-logs-days" && Drop(lines, "loose-binlog-expire-logs-seconds");
    const StringVector names = Spellings(lines, name);
    const std::string spelled = names.empty() ? name : names.back();  // the last line counts
    // Both values are in the form of the file, as ToFile has made the new one. Even with an equal
    // value there is a change to report when the line of the containers has just been dropped.
    if (lines.Find(spelled) && lines.value.Str() == value) return freed;
    lines.Set(spelled, value);
    return true;
  }
};

}  // namespace
}  // namespace my_job

namespace dbms {

void MySQL::GetServerParams(SrvParams& params, const std::string& container) {
  StringVector program = container.empty() ? tvopriv_dbms::SplitArguments(tvopriv_dbms::GetValidCfPath("mysqld"))
                                           : StringVector{"docker", "exec", "-i", container, "mysqld"};
  for (const auto& [name, value] : OptionsInHelp(program, container)) params[name].value = value;
  // The server takes --no-defaults only in front of its other options, so it is added before
  // OptionsInHelp appends the rest.
  program.push_back("--no-defaults");
  for (const auto& [name, value] : OptionsInHelp(program, container)) params[name].default_value = value;
}

void MySQL::SetServerParam(const std::string& name, const std::string& value, const std::string& container) {
  new my_job::jSetSrvParam(name, value, container, false);
}

void MySQL::DropServerParam(const std::string& name, const std::string& container) {
  new my_job::jSetSrvParam(name, "", container, true);
}

void MySQL::GetCustomConfigParams(StringMap& options, const std::string& container) {
  const std::string path = OptionFile(container);
  if (path.empty() || !axo_file::Exists(path)) return;
  const auto section = misc_cf::INIFile::Get<misc_cf::Section>(path, false);
  if (!FindServer(*section)) return;
  auto& lines = section->lines;
  // A later line overwrites an earlier one of the same option, as max_connections behind
  // max-connections, just as the server lets the last one count.
  for (lines.First(); !lines.Eof(); lines.Next()) options[OptionName(lines.name.Str())] = FromFile(lines.value.Str());
}

}  // namespace dbms
