#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <tvoapi/session.h>
#include <tvocommonbase/act_as.h>

#include <optional>
#include <string>

/// Who reaches what: a hosting user his home; an administrator the homes of all hosting users, each with its owner's
/// rights; a super administrator the whole disk. No link is followed on the way.
///
/// A user's paths begin at his home, everybody else's at the root of the disk.
namespace filemanager {

using tvo_user::Account;
using tvo_user::ActAs;
using tvo_user::ChangeAs;

/// Whether the caller has a file manager at all. A reseller enters his users' accounts for that.
bool HasFiles(const tvo_api::Authen& who);

/// Both joined, with one slash before each name; "/" for the top. Throws axo_err::Value for ".." in it.
std::string CleanPath(const std::string& folder, const std::string& below = {});

/// The caller's path for an absolute one. Throws axo_err::Access when that lies outside a user's home.
std::string OwnPath(const tvo_api::Session& ses, const std::string& absolute);

/// For an administrator: the names in a folder above the homes that lead to one.
StringSet WaysToHomes(const tvo_api::Session& ses, const std::string& path);

/// A clean path of the caller's, and with whose rights it is used.
class Place {
 public:
  /// Nothing when the caller doesn't reach it.
  static std::optional<Place> Find(const tvo_api::Session& ses, const std::string& path);
  /// The same with axo_err::Access.
  static Place Require(const tvo_api::Session& ses, const std::string& path);

  const Account& account() const { return account_; }
  std::string Absolute() const;
  bool IsTop() const { return below_ == "/"; }

  // These two are for a thread that acts as the account. They throw for a folder that is missing, closed or a link.
  axo_file::safe::Folder Open() const { return Open(below_); }
  axo_file::safe::Folder OpenParent() const;
  std::string name() const;

 private:
  Place(const std::string& user, axo_file::safe::Folder top, std::string below)
      : account_(user), top_(std::move(top)), below_(std::move(below)) {}
  axo_file::safe::Folder Open(const std::string& below) const;

  Account account_;
  axo_file::safe::Folder top_;
  std::string below_;
};

}  // namespace filemanager
