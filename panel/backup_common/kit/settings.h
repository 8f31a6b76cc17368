#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <memory>
#include <string>

namespace backup2 {

/// What a run must know of one user's backup, as the panel describes it. Folders that it makes for the run go with it.
class Settings {
 public:
  /// Ask the panel `manager`, the second for the user's own storage or for the panel's.
  Settings(const std::string& manager, const std::string& user, const std::string& role);
  Settings(const std::string& manager, const std::string& user, bool userdata, const std::string& role);
  ~Settings();
  Settings(const Settings&) = delete;
  Settings& operator=(const Settings&) = delete;

  std::string manager() const { return manager_; }
  std::string user() const { return user_; }
  /// The folder above those that are saved.
  std::string root() const { return root_; }
  /// Where the storage's side files lie, and archives on their way.
  std::string local_dir() const { return local_dir_; }
  /// The folder ".system" with a marker for each object that the panel dumps itself; empty when there is none. It lies
  /// where no customer can reach.
  std::string system() const { return system_; }
  /// Words in front of the archiver's command line.
  std::string command_prefix() const { return command_prefix_; }
  std::string slice_size() const { return slice_size_; }
  /// Relative to the root.
  const StringList& folders() const { return folders_; }
  const StringList& exclude_files() const { return exclude_files_; }
  /// The environment of programs that reach the storage: "BACKUP_TOKEN".
  const StringMap& storage() const { return storage_; }
  /// The panel's whole answer.
  axo_xml::Xml params() const { return params_.xml; }

  /// Whether there is nothing to save.
  bool empty() const { return system_.empty() && folders_.empty(); }

 private:
  void Init();

  std::string manager_;
  std::string user_;
  std::string root_;
  std::string local_dir_;
  std::string system_;
  std::string command_prefix_;
  std::string slice_size_;
  StringList folders_;
  StringList exclude_files_;
  StringMap storage_;
  std::unique_ptr<axo_file::TmpDir> temporary_;
  axo_client::Result params_;
};

/// Lets the programs that are started from now on reach the storage, with this archive password; an empty one leaves
/// the token's own.
void SetStorageEnv(const Settings& settings, const std::string& password);

}  // namespace backup2
