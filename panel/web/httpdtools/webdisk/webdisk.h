#pragma once
#include <conf/config.h>
#include <libaxo/axolog.h>
#include <libaxo/db/table.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// The WebDAV disk: under /webdav/NAME Apache serves each hosting user his home, with his own rights, which takes ITK.
/// A user has an Apache file, the link "webdav" in his home to the folder that is served, and "passwd.dav" beside it.
///
/// Changes are jobs of the request. A name that no user has throws axo_err::Missed.
namespace webdisk {

extern axo_log::Module logger;

inline const std::string Realm = "Restricted Area";

using UserCursor = std::shared_ptr<tvo_db::User>;

/// Which folder of his home a user has chosen. Without a row it is all of it.
class WebDiskUsers : public axo_db::IdTable {
 public:
  WebDiskUsers();
  bool FindOf(const UserCursor& user);

  axo_db::StringField Home;
  axo_db::ReferenceField User;
};

/// Whether the administrator has switched the disk on.
bool IsOn();

/// Whether the user's column `active` holds that text.
bool CheckUserStatus(const std::string& user, const std::string& value);
/// The address under which a user reaches his disk.
std::string GetDavIP(const std::string& user);

// -- Passwords, as Apache's digest authentication reads them.

struct UserDav : UnixDataSet {
  dd::Field user{this, "user"}, realm{this, "realm"}, md5{this, "md5"};
};

struct AxoConfDav : AxoCachedConfig<AxoConfDav> {
  AxoConfDav();
};

/// Gives the user an empty file unless he has one. What he has put in its place goes, unless it is a folder.
void ObtainPasswordFile(const UserCursor& user);
/// Throws axo_file::Fail when something else stands in the file's place.
Cursor<UserDav> GetCursorUserDav(const std::string& user);

// -- Apache's files. These test nothing; ApacheDav::Save does, once for all.

std::string GetConfUserPath(const std::string& user);
std::string GetParamsConfPath();
void CreateParamsConf();
void CreateUserDirectoryConf(const std::string& user, const std::string& link);
/// Makes the user's link, and his Apache file unless he is suspended. A file or folder of his with the link's name
/// stays, and is served in its place.
std::string SetSymlink(const std::string& user);
/// Removes them all; links and passwords stay. Apache is reloaded if it had the disk.
void DeconfigureWebdav();

/// The main file, webdisk.conf.
class ApacheDav {
 public:
  ApacheDav();
  /// Without the folder's setting it is empty, or an error when `required`.
  static std::string GetConfPath(bool required);
  /// Writes all files anew, and saves.
  static void Rebuild();

  void CreateDirectoryConf();
  /// Fills an empty file, and writes those of all active users.
  void Update();
  void Update(const std::string& user);
  /// Takes the disk from a user, who need not exist any more.
  void Delete(const std::string& user);
  /// Has Apache test its configuration, and read it after the commit.
  void Save();

 private:
  ConfRef conf_;
};

// -- For the module's constructor.

/// Switches on the modules of Apache that the disk needs. False, with the reason in the log, when it can't be offered.
bool CheckDavConfiguration();
void RegisterRepair();
void MakeReconfigureEvent();
void MakeUserEvents();
/// Moves the passwords of all users from the one file that they once shared into their own.
void FixWebDAVPasswdFile();
/// Writes the files of earlier versions anew, with which Apache obeyed what lies in a user's home.
void FixWays();

}  // namespace webdisk
