#pragma once
#include <backup/engine/file_filter.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>
#include <utility>
#include <vector>

namespace backup_engine {

std::string axoname();
/// The folder of plans, storages and backups, relative to the installation.
std::string settings_directory();

/// The path of that name from the configuration, else the parameter.
std::string GetConfigureOption(const std::string& name);

namespace helper {

/// With a slash at its end, and without; "/" stays.
std::string BackSlashed(const std::string& path);
std::string NoBackSlashed(const std::string& path);
/// The folders that both paths begin with, with a slash at the end.
std::string GetCommonPath(std::string a, std::string b);

/// Whether the text has a "*", "?" or "[" without a backslash before it.
bool contains_glob(const std::string& text);

std::string space2under(const std::string& text);
std::string colon2dash(const std::string& text);
/// PLAN.ID without blanks in the plan.
std::string BackupName(const std::string& plan, const std::string& backup);

axo_xml::Xml node2xml(const axo_xml::XmlNode& node);
/// What a listing's head can hold of other programs' messages: customers choose the names in them, and how many.
std::string Message(std::string text);
/// An error's message, or all of it when it has none.
std::string GetError(const axo_xml::XmlNode& error);
/// What a module's function needs to prepare or restore an item: the values of its description, and its data, those of
/// one name joined by commas.
void FillCallbackParams(const axo_xml::Xml& item, StringMap& params);

}  // namespace helper

/// Files and folders as one text.
class Settings {
 public:
  static std::string GetAbsolutePath(const std::string& path);

  // For modules outside: nothing in this repository calls these.

  void Add(const std::string& folder, const std::string& entry);
  /// A tar.gz in Base64. Throws EBackup("archive_error") when an entry can't be packed.
  std::string Str() const;
  /// Writes the names of all files into the debug log.
  void DDebug() const;

 private:
  std::vector<std::pair<std::string, std::string>> entries_;
};

class FileDebugger : public filter::FileProcessor {
 public:
  bool operator()(const std::string& path, const axo_file::Info& info) const override;
};

// For modules outside: nothing in this repository calls these.

/// Both do nothing: name and folder follow from the host.
void set_axoname(const std::string& name);
void set_settings_directory(const std::string& path);

namespace helper {

/// How often the pattern stands in the text; overlapping ones count.
std::size_t count_symbol(const std::string& text, const std::string& pattern);
/// Seconds since 1970 as local date and time.
std::string ts2date(const std::string& seconds);
/// For looking at what a program has made so far: waits until somebody removes the file "sleepfile".
void Sleep();

}  // namespace helper
}  // namespace backup_engine
