// vsftpd: a line in the password file of its PAM service, and a settings file, for each account.
#include <conf/config.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/notloaded.h>

#include <sstream>

#include "backend.h"

namespace tvopriv_ftpuser_vsftpd {
namespace {

// One "name=value" line of vsftpd.conf or of an account's settings file. Both have the same form,
// so one class reads them.
struct Settings : HeadDataSet {
  dd::Field name{this, "name"}, value{this, "value"};

  // Takes a record only if a name starts the line and "=" follows on the same line. The rest of
  // the line is the value.
  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart()) return false;
    cf.CacheField(name);
    if (!cf.NextInLine() || cf.token() != "=") return false;
    cf.Rest();
    cf.CacheField(value);
    return true;
  }
  std::string NewRecordTemplate() const override { return "__name__=__value__\n"; }
  // Of a setting given twice, the later line is the one in force, as for vsftpd itself.
  bool LastCounts() const override { return true; }
};

struct SettingsConfig : AxoCachedConfig<SettingsConfig> {
  SettingsConfig() : AxoCachedConfig({.marks = "=", .comments = {{"#", "\n", ConfComment::AtLine}}}) {
    Add<Settings>();
  }
};

// A line "name:hash" of the password file, with the fields in this order.
struct Passwd : UnixDataSet {
  dd::Field name{this, "name"}, hash{this, "hash"};
};

struct PasswdConfig : AxoCachedConfig<PasswdConfig> {
  PasswdConfig() : AxoCachedConfig(UnixConfParams()) { Add<Passwd>(); }
};

/// The module takes "pwdfile PATH" and "pwdfile=PATH".
std::string PasswordFileOf(const std::string& service) {
  // A service file that can't be read ends in an error, as does one that names no password file.
  std::istringstream lines(axo_file::ReadE("/etc/pam.d/" + service));
  for (std::string line; std::getline(lines, line);) {
    // Cuts off a comment first, so that a line that is commented out has no words left.
    std::istringstream words(str::CGetWord(line, '#'));
    bool in_arguments = false;
    // In "auth required pam_pwdfile.so pwdfile=/etc/x" the first three words only lead up to the
    // arguments. The fourth is split at "=", which leaves "/etc/x" in word.
    for (std::string word; words >> word;) {
      if (in_arguments && word == "pwdfile" && words >> word) return word;
      if (in_arguments && str::GetWord(word, '=') == "pwdfile" && !word.empty()) return word;
      // Set after the two checks, so they look only at words behind the module's name. The name
      // may have a path before it.
      in_arguments = in_arguments || word.ends_with("pam_pwdfile.so");
    }
  }
  throw ftp_user::Fail("service is not configured for PAM");
}

// The name becomes the last part of a path in the settings folder. "..", or a name with a slash,
// would lead out of it.
bool IsFileName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

// Keeps each account in two places: a line with the hash in the password file, and a file of the
// same name that holds the system user and the folder.
class vsFTPdInterfaceFile : public ftp_user::Interface {
 public:
  vsFTPdInterfaceFile() {
    // Holds two lines for a moment, the settings folder and the password file's path, because
    // LastGood keeps a single string. If vsftpd.conf or the PAM file can't be read, the last good
    // pair serves.
    password_file_ = tvo_api::LastGood("vsftpd_accounts", [] {
      const auto settings = SettingsConfig::Get<Settings>(axo_cf::GetPath("vsftpd.conf"), false);
      settings->Assert("user_config_dir");
      const std::string folder = settings->value.Str();
      settings->Assert("pam_service_name");
      return folder + "\n" + PasswordFileOf(settings->value.Str());
    });
    // Cuts the folder off the front, so password_file_ is left with the path alone.
    settings_dir_ = str::GetWord(password_file_, '\n');
  }

  // A password without a settings file logs in as the system's user "ftp". So the settings come first, and go last.

  void Update(std::shared_ptr<tvo_db::User>& owner, const std::string& name, const std::string& password, bool hash,
              const std::string& home) override {
    const std::string file = SettingsFile(name);
    // A line break in the folder's name would begin another setting in the account's file, such as
    // a second guest_username.
    if (home.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("home", home);
    const auto settings = SettingsConfig::Get<Settings>(file, true);
    settings->Create("guest_username");
    ftp_user::Store(*settings, {{&settings->value, owner->Name}});
    settings->Create("local_root");
    // local_root is the full path: the owner's home with the account's folder behind it.
    ftp_user::Store(*settings, {{&settings->value, owner->Home + home}});

    const auto line = Passwords();
    line->Create(name);
    // HashFor also gets the hash that is stored now, which is empty for a new account.
    ftp_user::Store(*line, {{&line->hash, ftp_user::HashFor(password, hash, line->hash.Str())}});
  }

  void Rename(const std::string& old_name, const std::string& new_name) override {
    // Both names are checked before anything is changed.
    const std::string from = SettingsFile(old_name), to = SettingsFile(new_name);
    const auto lines = Passwords();
    lines->Assert(old_name);
    // The settings are copied, not moved, so that whichever name the password file has at the
    // moment has its settings. The old file goes last.
    new axo_job::CopyFile(from, to);
    ftp_user::RenameLine(*lines, lines->name, old_name, new_name);
    new axo_job::RemoveFile(from);
  }

  void Delete(std::shared_ptr<tvo_db::User>&, const std::string& name, const std::string&) override {
    const std::string file = SettingsFile(name);
    // The line may be gone already. The settings file is removed in either case, and after the
    // line.
    if (const auto line = Passwords(); line->Find(name)) line->Delete();
    new axo_job::RemoveFile(file);
  }

  // Goes by the password file, so a settings file without a login is not listed. A login without
  // local_root is left out as well.
  StringMap Folders() const override {
    StringMap folders;
    const auto line = Passwords();
    for (line->First(); !line->Eof(); line->Next()) {
      const std::string name = line->name.Str();
      if (!IsFileName(name)) continue;  // no line of the panel's
      const auto settings = SettingsConfig::Get<Settings>(SettingsFile(name), true);
      if (settings->Find("local_root")) folders[name] = settings->value.Str();
    }
    return folders;
  }

  // "vsftpd: 192.0.2.2/site: IDLE"
  std::string Title(const std::string& name) const override { return "vsftpd: [^/]*/" + name + ": "; }

 private:
  Cursor<Passwd> Passwords() const { return PasswdConfig::Get<Passwd>(password_file_, true); }

  // Every path to an account's settings is made here, so no name gets by the two checks.
  std::string SettingsFile(const std::string& name) const {
    ftp_user::CheckLogin(name);
    if (!IsFileName(name)) throw axo_err::Value("name", name);
    return settings_dir_ + "/" + name;
  }

  std::string settings_dir_;
  std::string password_file_;
};

TVO_MODULE(ftpuser_vsftpd, "ftpuser_interface") {
  // Does nothing if vsftpd is not the chosen server. The default path must be set before Start,
  // since the constructor asks for it.
  const auto storage = ftp_user::ChosenStorage("vsftpd");
  if (!storage) return;
  axo_cf::SetPathDefault("vsftpd.conf", "/etc/vsftpd.conf");
  ftp_user::Start("vsftpd", *storage, [] { return new vsFTPdInterfaceFile; });
}

}  // namespace
}  // namespace tvopriv_ftpuser_vsftpd
