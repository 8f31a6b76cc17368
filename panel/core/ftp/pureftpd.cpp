// Pure-FTPd: its tool pure-pw keeps the lines of pureftpd.passwd, and compiles them into the file that the server
// reads. The panel writes the hashes itself: those of pure-pw take seconds, at each change and at each log-in.
#include <conf/config.h>
#include <core/accounts/account.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <sstream>

#include "backend.h"

namespace tvopriv_ftpuser_pureftpd {
namespace {

using ftp_user::Fail;

/// The columns behind these are pure-pw's, and stay as they are.
struct Passwd : UnixDataSet {
  dd::Field account{this, "account"}, password{this, "password"}, uid{this, "uid"}, gid{this, "gid"},
      gecos{this, "gecos"}, home{this, "home"};
};

struct PasswdConfig : AxoCachedConfig<PasswdConfig> {
  PasswdConfig() : AxoCachedConfig(UnixConfParams()) { Add<Passwd>(); }
};

std::string AccountFile() {
  return axo_file::ConcatPath(axo_cf::GetPath("pure-ftpd-etc"), "pureftpd.passwd");
}

/// Of two pure-pw at once, one fails.
struct Turn : axo_file::Lock {
  Turn() { DoLock("var/pureftpd.lock", true); }
};

bool PurePw(StringVector arguments, const std::string& input = {}) {
  arguments.insert(arguments.begin(), "pure-pw");
  axo_proc::Execute tool(arguments, axo_proc::Execute::InPipe | axo_proc::Execute::OutAndErr);
  tool.In() << input;
  tool.CloseIn();
  const std::string said = tool.Str();
  if (tool.Result() == 0) return true;
  if (arguments[1] != "show") AXO_LOG(ftp_user::logger, WARNING, "pure-pw %s: %s", arguments[1].c_str(), said.c_str());
  return false;
}

/// Puts back the lines that accounts had before the request. There is one job for all of them, older than the undoing
/// of the hashes, so that it has the last word.
class FormerLines : public axo_job::SafeJob {
 public:
  static void Keep(const std::string& name) {
    if (!pending_) pending_ = new FormerLines;
    const auto line = PasswdConfig::Get<Passwd>(AccountFile(), true);
    pending_->lines_.emplace(name, line->Find(name) ? str::Trim(line->RawRead()) + "\n" : "");
  }
  ~FormerLines() override { pending_ = nullptr; }

 private:
  void onRollback() override try {
    const Turn turn;
    std::string text;
    std::istringstream file(axo_file::Read(AccountFile()));
    for (std::string line; std::getline(file, line);)
      if (!lines_.contains(str::CGetWord(line, ':'))) text += line + "\n";
    for (const auto& [name, line] : lines_) text += line;
    axo_file::Replace(AccountFile(), text);
    if (!PurePw({"mkdb"})) throw Fail("passwd", lines_.begin()->first);
  } catch (const axo_err::Error&) {
    account::RetryUndo();
    throw;
  }

  static inline thread_local FormerLines* pending_ = nullptr;
  StringMap lines_;
};

class PureFTPdInterfaceFile : public ftp_user::Interface {
 public:
  void Update(std::shared_ptr<tvo_db::User>& owner, const std::string& name, const std::string& password, bool hash,
              const std::string& home) override {
    ftp_user::CheckLogin(name);
    ftp_user::CheckHome(home);
    const Turn turn;
    FormerLines::Keep(name);
    const bool exists = PurePw({"show", name});
    const std::string verb = exists ? "usermod" : "useradd";
    StringVector arguments{verb, name, "-u", owner->Uid.AsString(), "-g", owner->Gid.AsString()};
    arguments.insert(arguments.end(), {"-d", owner->Home + home, "-m"});
    // It insists on a password for a new account; "-C" lowers the cost of hashing what nobody will ever type.
    if (!exists) arguments.insert(arguments.end(), {"-C", "1000"});
    const std::string throw_away = exists ? "" : str::hex::Encode(str::Random(8)) + "\n";
    if (!PurePw(arguments, throw_away + throw_away)) throw Fail(verb, name);

    if (hash) AXO_LOG(ftp_user::logger, DEBUG, "%s:%d pureftpd passw is hash", __FILE__, __LINE__);
    const auto line = PasswdConfig::Get<Passwd>(AccountFile(), true);
    if (!line->Find(name)) throw Fail("passwd", name);
    ftp_user::Store(*line, {{&line->password, ftp_user::HashFor(password, hash, line->password.Str())}});
    if (!PurePw({"mkdb"})) throw Fail("passwd", name);
  }

  /// pure-pw can't rename: the account is made anew from its row.
  void Rename(const std::string& old_name, const std::string& new_name) override {
    ftp_user::CheckLogin(old_name);
    ftp_user::CheckLogin(new_name);
    const auto row = tvo_db::GetCache()->Query(
        "SELECT users.id, ftp_users.name, ftp_users.password, ftp_users.hash, ftp_users.home FROM ftp_users LEFT JOIN "
        "users ON ftp_users.users = users.id WHERE ftp_users.name = ?",
        new_name);
    auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
    owner->Assert(row->Eof() ? "" : row->AsString(0));
    const std::string home = row->AsString(4);
    Update(owner, row->AsString(1), tvo_db::Decode(row->AsString(2)), row->AsString(3) == "on", home);
    Delete(owner, old_name, home);
  }

  void Delete(std::shared_ptr<tvo_db::User>&, const std::string& name, const std::string&) override {
    ftp_user::CheckLogin(name);
    const Turn turn;
    FormerLines::Keep(name);
    // Also for an absent one: a killed pure-pw may have left it in the compiled file.
    const bool done = PurePw({"show", name}) ? PurePw({"userdel", name, "-m"}) : PurePw({"mkdb"});
    if (!done) throw Fail("userdel", name);
  }

  StringMap Folders() const override {
    StringMap folders;
    const auto line = PasswdConfig::Get<Passwd>(AccountFile(), true);
    for (line->First(); !line->Eof(); line->Next()) folders[line->account.Str()] = line->home.Str();
    return folders;
  }

  /// It doesn't say whom they serve.
  std::string Title(const std::string&) const override { return "pure-ftpd [(]"; }
};

TVO_MODULE(ftpuser_pureftpd, "ftpuser_interface") {
  const auto storage = ftp_user::ChosenStorage("pureftpd");
  if (!storage) return;
  ftp_user::Start("pureftpd", *storage, [] {
    if (axo_file::GetFullPath("pure-pw").empty()) throw axo_err::Missed("program", "pure-pw");
    return new PureFTPdInterfaceFile;
  });
  axo_cf::SetPathDefault("pure-ftpd-etc", "/etc/pure-ftpd/");
}

}  // namespace
}  // namespace tvopriv_ftpuser_pureftpd
