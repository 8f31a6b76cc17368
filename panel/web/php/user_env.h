#pragma once
#include <conf/config.h>
#include <libaxo/axofile_safe.h>
#include <web/php/ini.h>
#include <web/php/php.h>

#include <string>

/// What a user needs to run one version of PHP as CGI or FastCGI: a wrapper that starts it, and beside that his
/// php.ini. This is never edited. It is built from the server's php.ini and his own values, which he keeps in
/// HOME/BIN/.php.ini.
///
/// Wrapper and php.ini lie in DefaultHomeDir/BIN/USER, and have further names in HOME/BIN; with the option
/// DisableSecurePhpBin they lie only there. The user owns both folders and can put anything into them, so root goes
/// there only through the open folders and the functions below. The paths are for web servers and programs run as him.
namespace php {

struct PHPEnvParams {
  explicit PHPEnvParams(bool secure) : secure(secure) {}

  bool secure;  // wrapper and php.ini lie outside the home
  std::string bin_dir;
  std::string wrapper;
  std::string ini;
  std::string dot_ini;
  std::string server_ini;
  std::string check_binary;  // reads and checks a configuration
  std::string home_bin_dir;  // these three only when `secure`
  std::string home_ini;
  std::string home_wrapper;
  axo_file::safe::Folder home_bin_folder;
  std::string ini_name;
  std::string dot_ini_name;
  std::string cgi_binary;             // what the wrapper starts
  axo_file::safe::Folder bin_folder;  // bin_dir, opened
};

enum CgiEnvParam { obtain = 0, recreate_wrapper = 1 };

/// Makes what is missing, as jobs; with `recreate_wrapper` the wrapper anyway. Throws axo_file::Fail when a link stands
/// in the place of a folder, of .php.ini or of php.ini, or when one of these files is over 1 MiB.
PHPEnvParams ObtainPhpCGIEnv(const UserCursor& user, const std::string& version, CgiEnvParam param);

/// The values that each user begins with, from etc/templates/php.ini; the second with his home in place of $HOMEDIR.
void GetPhpTemplateContent(StringMap& values);
void GetDefaultCgiParams(const UserCursor& user, StringMap& values);

/// The two files, as misc_cf::INIFile reads them, for reading.
ConfRef GetUserDotIni(const PHPEnvParams& env);
ConfRef GetUserIni(const PHPEnvParams& env);
/// What he has set in .php.ini; makes nothing.
StringMap GetOwnDirectives(const UserCursor& user, const std::string& version);
/// .php.ini for an edit, which a kill takes back, and without the directives that are to go: one by one that could take
/// minutes, for he may have written thousands of a name.
ConfRef EditUserDotIni(const UserCursor& user, const PHPEnvParams& env, const ServerIni::Goes& goes);

/// Has PHP test the php.ini that he would get with these further lines in .php.ini. To be called without any lock.
void TestNewLines(const UserCursor& user, const PHPEnvParams& env, const std::string& lines);
/// Builds the user's php.ini anew, as jobs: the server's with his own values. To be called after .php.ini was changed.
void UpdateFromMainINI(const UserCursor& user, const PHPEnvParams& env);
/// The same for all users who have one, after the server's file was changed. It is done at the commit, so that no old
/// file has to be kept for a rollback. Those over their quota are passed over, and one user's failure is only logged.
void MergeUserINIs(const std::string& version);
/// To be called before the first change of the server's settings, or of a user's: after a kill they are as they were,
/// and every php.ini agrees with them.
void NoteServerChange(const std::string& version);
void NoteUserChange(const UserCursor& user, const std::string& version);
/// For the module's constructor: does that.
void RegisterSettingsRepair();

/// DefaultHomeDir/BIN/USER.
std::string GetSecureBinPath(const std::string& user, const std::string& version);
/// Where his programs keep temporary files. The folder around it is root's, so uploads find it whatever he deletes.
std::string GetTmpPath(const std::string& user);
/// Where the program lies with which the web servers start his PHP. Makes nothing.
std::string GetWrapperPath(const UserCursor& user, const std::string& version);
bool IsSecureLayout();

}  // namespace php
