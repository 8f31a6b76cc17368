// ProFTPD: a line for each account in its AuthUserFile, which is laid out like /etc/passwd.
#include <conf/config.h>
#include <libaxo/axofile.h>
#include <libaxo/axotest.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/notloaded.h>

#include <iomanip>
#include <sstream>

#include "backend.h"

namespace tvopriv_ftpuser_proftpd {
namespace {

// The fields stand in the order of the file's seven columns, from the name to the shell, so their
// order is part of the format.
struct Passwd : UnixDataSet {
  dd::Field username{this, "username"}, password{this, "password"};
  dd::Field uid{this, "uid", &test::Trim<&test::Numeric>}, gid{this, "gid", &test::Trim<&test::Numeric>};
  dd::Field gecos{this, "gecos"}, homedir{this, "homedir"}, shell{this, "shell"};
};

struct PasswdConfig : AxoCachedConfig<PasswdConfig> {
  PasswdConfig() : AxoCachedConfig(UnixConfParams()) { Add<Passwd>(); }
};

/// It stands in ProFTPD's main file, or in one of those that Debian's includes.
std::string AuthUserFile() {
  // The main file comes first in the text, so its directive wins over one in conf.d.
  const std::string main = axo_cf::GetPath("proftpd.conf");
  std::string text = axo_file::Read(main);
  // A missing conf.d is no error. The line break put before each file keeps its first line from
  // joining an unended line before it.
  for (axo_file::Dir dir(axo_file::ConcatPath(axo_file::SplitPath(main).first, "conf.d"), axo_file::IgnoreMissed);
       dir.Read();)
    if (dir.HasExt(".conf")) text += "\n" + axo_file::ReadE(dir.FullName());
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::string directive, path;
    // A quoted path loses its quotes, and a plain one ends at the next space. In a commented line
    // the first word begins with "#", so it doesn't equal the directive.
    std::istringstream(line) >> directive >> std::quoted(path);
    if (str::Lower(directive) != "authuserfile") continue;
    if (path.empty()) break;
    return path;
  }
  throw ftp_user::Fail("AuthUserFile not specified in the configuration");
}

class ProFTPDInterfaceFile : public ftp_user::Interface {
 public:
  void Update(std::shared_ptr<tvo_db::User>& owner, const std::string& name, const std::string& password, bool hash,
              const std::string& home) override {
    ftp_user::CheckLogin(name);
    ftp_user::CheckHome(home);
    const auto line = Accounts();
    line->Create(name);
    ftp_user::Store(*line, {{&line->password, ftp_user::HashFor(password, hash, line->password.Str())},
                            {&line->uid, owner->Uid.AsString()},
                            {&line->gid, owner->Gid.AsString()},
                            {&line->homedir, owner->Home + home},
                            {&line->shell, "/bin/false"}});
  }

  void Rename(const std::string& old_name, const std::string& new_name) override {
    ftp_user::CheckLogin(old_name);
    ftp_user::CheckLogin(new_name);
    const auto lines = Accounts();
    ftp_user::RenameLine(*lines, lines->username, old_name, new_name);
  }

  void Delete(std::shared_ptr<tvo_db::User>&, const std::string& name, const std::string&) override {
    ftp_user::CheckLogin(name);
    // An absent account is no error: nothing is deleted then.
    if (const auto line = Accounts(); line->Find(name)) line->Delete();
  }

  StringMap Folders() const override {
    StringMap folders;
    const auto line = Accounts();
    for (line->First(); !line->Eof(); line->Next()) folders[line->username.Str()] = line->homedir.Str();
    return folders;
  }

  // ProFTPD titles a session like "proftpd: ann - host: IDLE". The dash behind the name keeps the
  // sessions of anna from matching ann.
  std::string Title(const std::string& name) const override { return "proftpd: " + name + " - "; }

 private:
  Cursor<Passwd> Accounts() const { return PasswdConfig::Get<Passwd>(user_file_, true); }

  // Settled once, when the object is made; a path that changes later isn't seen by this object.
  const std::string user_file_ = tvo_api::LastGood("proftpd_accounts", AuthUserFile);
};

TVO_MODULE(ftpuser_proftpd, "ftpuser_interface") {
  const auto storage = ftp_user::ChosenStorage("proftpd");
  if (!storage) return;
  // The default has to be set before the interface is made, because making it can read this path.
  axo_cf::SetPathDefault("proftpd.conf", "/etc/proftpd/proftpd.conf");
  ftp_user::Start("proftpd", *storage, [] { return new ProFTPDInterfaceFile; });
}

}  // namespace
}  // namespace tvopriv_ftpuser_proftpd
