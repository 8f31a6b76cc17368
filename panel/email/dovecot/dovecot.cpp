#include <email/dovecot/dovecot.h>
#include <email/email.h>
#include <fcntl.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>

#include <chrono>
#include <utility>

namespace tvopriv_mxmod_dovecot {
namespace {

using email::GetEmailName;

struct Report {
  std::map<std::string, int> used;
  bool whole = false;  // else a box that it lacks keeps its size
};
thread_local Report measured;

std::string QuotaRule(const Box& box) {
  return " userdb_quota_rule=*:bytes=" + str::Str(int(box->MaxSize)) + "M";
}

void Store(DovPasswd& line, const Box& box) {
  const auto owner = email::GetEmailOwner(box);
  line.uid.Set(owner->Uid.AsString());
  line.gid.Set(owner->Gid.AsString());
  line.home.Set(box->Path);
  line.maildir.Set("maildir:~/.maildir" + QuotaRule(box));
  line.Post();
}

void MakeMaildir(const Box& box) {
  const std::string path = box->Path + "/.maildir";
  if (axo_file::Exists(path)) return;
  const auto owner = email::GetEmailOwner(box);
  const axo_file::Attrs own(0700, owner->Uid, owner->Gid);
  const auto maildir = safe_file::JobCreateOddDirAbs(owner, path, own);
  for (const char* name : {"new", "cur", "tmp"}) new axo_job::safe::CreateDir(maildir, name, own);
}

}  // namespace

void DovecotInterface::Create(const Box& box) {
  const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  line->Create(GetEmailName(box));  // Dovecot would go by a line that is left from before
  line->passwd.Erase();
  Store(*line, box);
  if (!store_registered_) store_->Update(GetEmailName(box), box->Passwd);
  MakeMaildir(box);
}

// The command runs a second later, when Dovecot knows the new line. An owner can keep it waiting, by pipes in the box's
// place, and no other command is to wait with it.
void DovecotInterface::AddFolders(const Box& box) {
  tvo_api::ExecuteOnCommit("setsid -f timeout 10 " + axo_proc::Escape(doveadm_) + " mailbox create -s -u " +
                           axo_proc::Escape(GetEmailName(box)) + " Drafts Junk Sent Trash >/dev/null 2>&1");
}

void DovecotInterface::Update(const Box& box) {
  const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  line->Assert(GetEmailName(box));
  AXO_DEBUG(logger, "post quota %s", QuotaRule(box).c_str());
  Store(*line, box);
  if (box->Active && !store_registered_) store_->Update(GetEmailName(box), box->Passwd);
}

void DovecotInterface::Delete(const Box& box) {
  if (!store_registered_) store_->Delete(GetEmailName(box));
}

void DovecotInterface::OnUpdateDomain(const Domain& domain) {
  email::domain::CleenUpCerts(domain, "update", "dovecot");
}

void DovecotInterface::OnDeleteDomain(const Domain& domain) {
  email::domain::CleenUpCerts(domain, "delete", "dovecot");
}

void DovecotInterface::ReloadConfig() {
  tvo_api::ExecuteLater(axo_proc::Escape(doveadm_) + " reload");
}

void DovecotInterface::EndSessions(const Domain& domain) {
  axo_proc::Execute({doveadm_, "kick", "*@" + domain->Name}, axo_proc::Execute::OutAndErr).SetTimeout(30).Str();
}

ResHandle DovecotInterface::HoldDeliveries(int uid) {
  // Each delivery has locked one of its owner's places, which are bytes of this file: see src/homeguard.
  constexpr int places = 100;  // PANVERA_DELIVERIES in Dovecot's settings
  const ResHandle file = open("/run/dovecot/panvera-deliveries", O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  for (int place = 0; file && place < places; ++place) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_start = off_t{uid} * places + place;
    lock.l_len = 1;
    while (fcntl(file, F_OFD_SETLK, &lock) && std::chrono::steady_clock::now() < end) axo_proc::Sleep(10);
  }
  return file;
}

void DovecotInterface::SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) {
  const std::string links = axo_cf::GetPath("dovecot-ssl-certs"), folder = axo_cf::GetPath("dovecot-certconf");
  const std::string cert_link = email::domain::CreateSymbLink(name, links, cert, ".crt");
  const std::string key_link = email::domain::CreateSymbLink(name, links, key, ".key");
  const axo_file::Attrs closed(0600, 0, 0);
  axo_file::MkDir(folder, &closed);
  const std::string block = (test::Const<&test::Ip>(name) ? "local " : "local_name ") + name + " {\n\tssl_cert = <" +
                            cert_link + "\n\tssl_key = <" + key_link + "\n}\n";
  new axo_job::CreateFile(axo_file::ConcatPath(folder, name + ".conf"), block, &closed);
  new axo_job::CallOnCommit("dovecot.reload", "hard=on");
}

// An owner can keep the program waiting, by locks and pipes among his boxes' files: so all of his have only so much time.
// And of a small compressed letter it can make any number of gigabytes, in /tmp and then in memory. Asked about several
// boxes it would stay root behind their indexes, by which he can have it overwrite its own memory.
bool DovecotInterface::CacheQuota(std::map<std::string, int>& used) const {
  std::map<std::string, StringVector> owners;
  const auto box = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  for (box->First(); !box->Eof(); box->Next()) owners[box->uid.Str()].push_back(box->name.Str());

  bool whole = true;
  for (const auto& [uid, boxes] : owners) {
    const time_t end = time(nullptr) + 60 + static_cast<int>(boxes.size() / 10);
    for (const std::string& address : boxes) {
      const time_t left = end - time(nullptr);
      if (left <= 0) {
        whole = false;
        break;
      }
      axo_proc::Execute report({"prlimit", "--data=1073741824", "--fsize=1073741824", doveadm_, "-o",
                                "mail_max_lock_timeout=5s", "-f", "tab", "quota", "get", "-u", address},
                               axo_proc::Execute::OutPipe);
      report.SetTimeout(static_cast<int>(left));
      for (std::string& line : str::Split<StringVector>(report.Str(), "\n")) {
        // The quota's name, what it counts, and how much of that: KiB, or "error".
        str::GetWord(line, '\t');
        if (str::GetWord(line, '\t') != "STORAGE" || line.starts_with("error")) continue;
        // The nearest MiB: a full box has refused what would fill its last one.
        used[address] = static_cast<int>((str::Int64(line) + 512) / 1024);
      }
      whole = report.Result() == 0 && whole;
    }
  }
  if (!whole) AXO_LOG(logger, WARNING, "Unable to get email quota.");
  return whole;
}

void DovecotInterface::Measure() {
  measured = {};
  measured.whole = CacheQuota(measured.used);
}

void DovecotInterface::CacheSizes() {
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  for (const auto& [address, used] : std::exchange(measured, {}).used) {
    if (!email::FindByEmailName(address, box)) continue;
    box->Used = used;
    box->Post();
  }
}

void DovecotInterface::Cache() {
  if (!email::FileIsChanged("logins", passwd_)) return CacheSizes();
  Report report = std::exchange(measured, {});
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  const int tag = email::NewTag();
  const auto line = DovPasswdConfig::Get<DovPasswd>(passwd_, true);
  for (line->First(); !line->Eof(); line->Next()) {
    const std::string address = line->name.Str();
    if (!email::FindByEmailName(address, box)) continue;
    if (box->Path == "") box->Path = line->home.Str();
    // A box that was made by hand would lose its password with its line, when it is suspended.
    if (store_registered_ && box->Passwd.IsNull() && line->passwd.Str().starts_with('{'))
      box->Passwd = line->passwd.Str();
    if (report.whole || report.used.contains(address)) box->Used = report.used[address];
    box->Tag = tag;
    box->Post();
  }
  // What is suspended has no line.
  email::DeleteUnseen(*box, tag, passwd_,
                      "active = 'on' AND domain IN (SELECT id FROM emaildomain WHERE active = 'on')");
  if (!store_registered_ && email::box::DelayedStart::EmailDelay()) store_->CachePasswords();
}

}  // namespace tvopriv_mxmod_dovecot
