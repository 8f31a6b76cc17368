/*
 * Joins the engine to its host program and holds its small helpers for paths, texts and XML. Name,
 * settings folder and options are asked of GetHost() at each call. Settings collects pairs of
 * folder and entry through Add; Str then packs them with tar into a temporary archive and returns
 * that as base64 text, while DDebug sends the same pairs through the file filter to log what they
 * hold.
 */
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/tmpdir.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace backup_engine {

namespace {

const axo_log::Module logger("backup", "backup");

}  // namespace

std::string axoname() {
  return GetHost().name;
}

std::string settings_directory() {
  const std::string& folder = GetHost().settings;
  // Without a folder from the host this is a relative path: "etc/.x-backup" for a host named "x".
  return folder.empty() ? "etc/." + axoname() + "-backup" : folder;
}

void set_axoname(const std::string&) {}

void set_settings_directory(const std::string&) {}

std::string GetConfigureOption(const std::string& name) {
  const Host& host = GetHost();
  const std::string path = host.path ? host.path(name) : "";
  // A path wins over a parameter of the same name. Either function may be unset; with no answer
  // from both the result is empty.
  return path.empty() && host.param ? host.param(name) : path;
}

namespace helper {

std::string BackSlashed(const std::string& path) {
  // An empty path becomes "/", the root.
  return path.ends_with('/') ? path : path + "/";
}

std::string NoBackSlashed(const std::string& path) {
  return path.size() > 1 && path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
}

std::string GetCommonPath(std::string a, std::string b) {
  std::string common;
  while (!a.empty() && !b.empty()) {
    const std::string name = str::GetWord(a, '/');
    // Whole names are compared, so "srv/ab" and "srv/ac" share "srv/" and not "srv/a".
    if (name != str::GetWord(b, '/')) break;
    common += name + "/";
  }
  return common;
}

std::size_t count_symbol(const std::string& text, const std::string& pattern) {
  return filter::count_symbol(text, pattern);
}

bool contains_glob(const std::string& text) {
  return filter::contains_glob(text);
}

std::string space2under(const std::string& text) {
  return str::Replace(text, " ", "_");
}

std::string colon2dash(const std::string& text) {
  return str::Replace(text, ":", "-");
}

std::string BackupName(const std::string& plan, const std::string& backup) {
  return space2under(plan) + "." + backup;
}

std::string ts2date(const std::string& seconds) {
  return axo_date::DateTime(time_t(str::Int(seconds))).AsDateTime();
}

// Blocks until somebody else removes the file from the current folder.
void Sleep() {
  static const char file[] = "sleepfile";
  axo_file::Write(file, "");
  AXO_LOG(logger, INFO, "sleepfile exists. sleep");
  while (axo_file::Exists(file)) axo_proc::Sleep(5000);
}

axo_xml::Xml node2xml(const axo_xml::XmlNode& node) {
  axo_xml::Xml xml;
  xml.SetRoot(node.Clone());
  return xml;
}

std::string Message(std::string text) {
  static const std::size_t limit = 16 << 10;
  std::size_t length = 0;
  int sequence = 0, expected = 0;
  const bool is_long = text.size() > limit;
  // Cut before cleaning, since the cut can split a character of several bytes.
  if (is_long) text.resize(limit);
  axo_xml::RemoveBadChars(text.data(), text.size(), length, sequence, expected);
  // Drops the bytes of a character that was begun and not finished: of three bytes with one still
  // expected, 3 - 1 = 2 go.
  text.resize(length - (expected ? sequence - expected : 0));
  return is_long ? text + "\n..." : text;
}

std::string GetError(const axo_xml::XmlNode& error) {
  const std::string message = error.Text("msg");
  return message.empty() ? node2xml(error).Str(true) : message;
}

void FillCallbackParams(const axo_xml::Xml& item, StringMap& params) {
  for (const auto& node : item.GetNodes("/elem/backup/*"))
    if (node.Name() != "delete_elid" && node.Name() != "depend") params[node.Name()] = node.Str();
  // Collected apart from `params`: values of one name are joined, "a" and "b" to "a,b", and then
  // replace a parameter of that name from above instead of being added to it.
  StringMap data;
  for (const auto& node : item.GetNodes("/elem/data/*")) str::inpl::Append(data[node.Name()], node.Str(), ",");
  for (const auto& [name, text] : data) params[name] = text;
}

}  // namespace helper

void Settings::Add(const std::string& folder, const std::string& entry) {
  // Made absolute at once: tar takes a relative -C from the folder of the -C before it.
  entries_.emplace_back(GetAbsolutePath(folder), entry);
}

std::string Settings::GetAbsolutePath(const std::string& path) {
  return path.starts_with('/') ? path : axo_file::ConcatPath(axo_file::GetCurrentDir(), path);
}

std::string Settings::Str() const {
  if (entries_.empty()) return {};
  const axo_file::Tmp archive(axo_file::ConcatPath(GetBackupTmpDir(), "settings"));
  StringVector argv{"tar", "czf", archive.path};
  for (const auto& [folder, entry] : entries_) {
    // A name that begins with "-" would be read by tar as an option.
    argv.insert(argv.end(), {"-C", folder, entry.starts_with('-') ? "./" + entry : entry});
  }
  axo_proc::Execute tar(argv, axo_proc::Execute::ErrPipe);
  const std::string errors = tar.Str();
  if (tar.Result() != 0) throw EBackup("archive_error", errors);
  return str::base64::Encode(axo_file::Read(archive.path));
}

void Settings::DDebug() const {
  AXO_DEBUG(logger, "Debug Settings");
  for (const auto& [folder, entry] : entries_) {
    filter::DoFilter(folder, {{axo_file::ConcatPath(folder, entry), true}}, FileDebugger());
  }
}

bool FileDebugger::operator()(const std::string& path, const axo_file::Info&) const {
  AXO_DEBUG(logger, "File '%s'", path.c_str());
  // True sends the filter into each folder, so everything below an entry is logged.
  return true;
}

}  // namespace backup_engine
