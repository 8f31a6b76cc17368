#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// Users with a storage of their own get a copy of what the panel has saved of them.
namespace backup2 {

/// Copies that day's backup, and first the one on which it builds. `job` is the panel's job description,
/// `user_storage` the element in it that names the user's storage. Throws when anything fails.
void CopyToPrivate(const axo_xml::Xml& job, const std::string& date, const axo_xml::XmlNode& user_storage);

/// Copies the full backup again on which that day's copy builds, when the storage has lost it: customers delete old
/// files there by hand. To be called after a copy: a storage that is only away for a night seems to lack all.
void CopyLostBase(const axo_xml::Xml& job, const std::string& date, const axo_xml::XmlNode& user_storage);

/// Changes a side file so that it is true for that storage, in which the backup lies in the folder `dir`.
void UpdateInfo(const axo_xml::XmlNode& storage, const std::string& info_file, const std::string& dir);

/// The size that is counted for an encrypted file.
std::string EncryptedSize(const std::string& size);

/// Hands files to the copy utility for one storage.
class Put {
 public:
  /// `storage` is the name of the user to whom it belongs. With `keep` the local files stay.
  Put(const std::string& storage, bool keep);
  /// Throws std::runtime_error when the file isn't stored.
  void Run(const std::string& file);

 private:
  StringVector argv_;  // the last one is the file
  std::string storage_;
};

}  // namespace backup2
