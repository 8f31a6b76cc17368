#pragma once
#include <libaxo/axotypes.h>
#include <storage/token.h>
#include <tvoapi/session.h>

#include <functional>
#include <string>

namespace backup2 {

/// Opens the listings that a storage has encrypted, with its present archive password. One that doesn't open is not
/// tried again until the password is another one.
class IndexDecryptor {
 public:
  IndexDecryptor(const std::string& local_dir, const BackupToken& token);
  IndexDecryptor(const IndexDecryptor&) = delete;
  IndexDecryptor& operator=(const IndexDecryptor&) = delete;

  /// Whether the listing of that side file's backup can be read now, as far as encryption goes.
  bool TryDecrypt(const std::string& info_file);
  /// Whether it waits for that. Tells without trying, which takes a moment for each.
  bool IsEncrypted(const std::string& info_file) const { return failed_.contains(KeyOf(info_file)); }

 private:
  std::string KeyOf(const std::string& info_file) const;

  const std::string local_dir_, list_file_;
  const BackupToken token_;
  StringMap failed_;  // encrypted listings, with the hash of the password that didn't open them
};

}  // namespace backup2

namespace tvopriv_action_backup2 {

/// What lies in a backup.
struct Entry {
  explicit Entry(const std::string& line);

  std::string name;    // without its folder, any bytes
  std::string type;    // "file", "dir", "link" or another word
  std::string detail;  // where a link leads, else the time of its last change
  std::string size;
};

/// The listing of one of the caller's own backups, ready to be read.
std::string GetListing(const tvo_api::Session& ses, const std::string& backup);
/// Goes through a folder of a listing. What can't be read holds nothing. Throws RecordLimitExceeded where the list is
/// cut.
void ReadFolder(const std::string& listing, const std::string& folder, const std::function<void(const Entry&)>& each);

struct Kinds {
  bool databases = false, files = false;
};
/// What a backup holds at all.
Kinds GetKinds(const std::string& listing);

/// Rows of what lies in one folder.
class EntryRows {
 public:
  /// `folder` is how restores name it.
  EntryRows(tvo_api::Session& ses, const std::string& folder);

  /// The server's own files also tell of the copy that an undo would bring back: the time of its last change, or an
  /// empty text when there is none.
  void AddFile(const Entry& entry, const std::string* undo_time = nullptr) const;
  void AddDatabase(const Entry& entry) const;

 private:
  void AddState(const Entry& entry) const;

  tvo_api::Session& ses_;
  const std::string folder_;
  StringSet restored_;
};

}  // namespace tvopriv_action_backup2
