#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <cstdint>
#include <functional>
#include <string>

namespace backup2 {
class Settings;
}

namespace backup_import {

/// The type of the error when another panel's backup is none, or damaged.
inline constexpr char CantConvert[] = "Cant convert backup";

/// What kind of backup an archive is.
struct Source {
  std::uintmax_t size;  // of the archive; its owner can still let it grow, and no more of it counts
  std::string panel;    // "Plesk" or "cPanel"; empty for a backup of this panel
  std::string program;  // reads the other panel's
  StringVector owners;  // there
};

/// Makes archives the custom backups of their users. Each was made by a stranger.
class Importer {
 public:
  /// `folder` belongs to this import alone. `unreadable` is the error's type for what is no backup.
  Importer(std::string folder, std::string unreadable);

  /// Throws for what is no backup. Of one of this panel it doesn't tell the owners.
  Source Recognize(const std::string& archive) const;
  /// Whose backup of this panel it is.
  StringVector Owners(const std::string& archive) const;

  /// The archive takes the place of the user's last custom backup, which goes when all of the new one has been read.
  /// All accounts in it become his, or only that of `owner`, as the other panel writes his name. Two imports of one
  /// user wait for each other. With `same_domain` he is here, and the error "account_taken" tells that he has none of
  /// the archive's domains: then he keeps what he has.
  void Store(const Source& source, const std::string& archive, const std::string& user, const std::string& owner = {},
             bool same_domain = false) const;

  std::string folder() const { return folder_; }
  std::string date() const { return date_; }
  [[noreturn]] void Refuse() const;

 private:
  axo_xml::Xml Document(const std::string& archive) const;
  void Split(const backup2::Settings& settings, const std::string& archive, const std::string& user,
             std::uintmax_t size) const;

  const std::string folder_, unreadable_, date_;
};

}  // namespace backup_import
