#include <email/dovecot/dovecot.h>
#include <email/email.h>
#include <fcntl.h>
#include <libaxo/axoproc.h>
#include <sys/stat.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <ostream>

namespace tvopriv_mxmod_dovecot {
namespace {

using axo_proc::Execute;

constexpr int Patience = 30;  // seconds

// Passwords are stored in the clear only where the administrator has asked for that.
std::string ChooseScheme(const std::string& doveadm) {
  Execute list({doveadm, "pw", "-l"}, Execute::OutAndErr);
  const std::string output = list.SetTimeout(Patience).Str(), wanted = axo_cf::GetParam("DovecotPwScheme");
  if (list.Result() != 0) {
    AXO_LOG(logger, ERROR, "doveadm call failed: %s", output.c_str());
    return {};
  }
  const auto known = str::Split<StringSet>(str::Replace(output, "\n", " "), " ");
  if (known.contains(wanted)) return wanted;
  AXO_LOG(logger, WARNING, "Specified DovecotPwScheme %s isn't supported by dovecot.", wanted.c_str());
  if (!known.contains("CRAM-MD5")) return {};
  AXO_DEBUG(logger, "Using CRAM-MD5 as default DovecotPwScheme");
  return "CRAM-MD5";
}

}  // namespace

// Dovecot reads the file anew when its size or the second of its time is another one, and would miss the later of two
// changes: letters went to a box's former home. So each gets a second that no other has, in the last twelve days. A reload
// would do it too, but drops the log-ins and deliveries that are just beginning.
void DovPasswdConfig::AfterSave(const ConfRef& file, SaveReason reason) {
  if (reason != SaveReason::Ordinary) return;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  const timespec times[] = {{0, UTIME_OMIT}, {now.tv_sec - now.tv_nsec / 1000, 0}};
  utimensat(AT_FDCWD, file.FileName().c_str(), times, 0);
  tvo_api::ExecuteLater("timeout 10 " + axo_proc::Escape(axo_cf::GetPath("dovecot-doveadm")) + " auth cache flush");
}

using Store = DovecotInterface::DovPwdInterface;

Store::DovPwdInterface(const std::string& passwd, const std::string& doveadm)
    : passwd_(passwd), doveadm_(doveadm), scheme_(ChooseScheme(doveadm)) {}

std::string Store::Scheme() {
  {
    const axo_thread::SafeSection section(lock_);
    if (!scheme_.empty()) return scheme_;
  }
  const std::string scheme = ChooseScheme(doveadm_);
  const axo_thread::SafeSection section(lock_);
  return scheme_ = scheme;
}

std::string Store::CryptPw(const std::string& user, const std::string& password) {
  if (password.find_first_of("\r\n") != std::string::npos) throw axo_err::Error("emailbox", "passwd");
  const std::string scheme = Scheme();
  if (scheme.empty()) throw email::Fail("doveadm", "no password scheme");
  Execute hasher({doveadm_, "pw", "-s", scheme, "-u", user}, Execute::InPipe | Execute::OutPipe | Execute::ErrPipe);
  hasher.SetTimeout(Patience).In() << password << '\n' << password << std::endl;
  hasher.CloseIn();
  const std::string output = str::Trim(hasher.Str());  // what it complains of comes behind the hash
  if (hasher.Result() != 0 || !output.starts_with('{')) throw email::Fail("doveadm", output);
  return str::CGetWord(output, '\n');
}

void Store::Update(const std::string& address, const std::string& password) {
  if (password.empty()) return;
  const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  line->Assert(address);
  line->passwd.Set(email::LooksHashed(password) ? password : CryptPw(address, password));
  line->Post();
}

void Store::Delete(const std::string& address) {
  if (const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true); line->Find(address)) line->Delete();
}

void Store::CachePasswords() {
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  for (line->First(); !line->Eof(); line->Next()) {
    if (!email::FindByEmailName(line->name.Str(), box)) continue;
    const std::string password = box->Passwd;
    if (password.empty()) continue;
    const std::string hash = email::LooksHashed(password) ? password : CryptPw(email::GetEmailName(box), password);
    if (hash == line->passwd.Str()) continue;
    line->passwd.Set(hash);
    line->Post();
  }
}

}  // namespace tvopriv_mxmod_dovecot
