/*
 * Keeps the certificates of all owners in memory, decides whose a caller may see, and lists them.
 * SSLCertList hands out one SSLUserCertList per owner, made when first asked for, and each walks
 * its map with a single position that all threads share. MakeList picks the owners through
 * ManagedUsers, and MakeUserList builds the identifiers that GetUserName later takes apart. When
 * the module starts, it narrows the rights of the store's folder, loads the lists and only then
 * sets the pointer that GetSslCertList returns; a periodic event repeats the first step.
 */
#include <core/ssl/cert.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/userrights/store.h>
#include <tvocommonbase/home_files.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace sslcert {

using axo_thread::SafeSection;
using tvo_api::Session;

axo_log::Module logger("sslcert", "panvera");
// Does not own the list. The local shared_ptr in the module's start ends there, so the object
// lives on through the registered component.
SSLCertList* internal_ssllist = nullptr;

SSLCertList* GetSslCertList() {
  // The pointer is null until the module has started; this gives a message instead of a crash.
  axo_err::Assert(internal_ssllist, "Try to use dummy SSL Certificate list. Add sslcert module to dependencies");
  return internal_ssllist;
}

std::string CrtTypeToStr(cert_type type) {
  if (type == existing) return "ssl_existing";
  if (type == selfsigned) return "ssl_selfsigned";
  throw axo_err::Error("bad_crt_type");
}

bool IsOwnerName(const std::string& owner) {
  // The name becomes a folder below StoreRoot. An empty one would mean the root itself, and the
  // rule about the dot shuts out "." and "..".
  return !owner.empty() && owner[0] != '.' && test::Const<&test::FileName>(owner);
}

// The lookup comes first, so even a super administrator gets false for a user without a row, and
// it also puts the row where the later lines read it.
bool Manages(const Session& ses, const std::string& user) {
  const auto row = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!row->Name.Lookup(user)) return false;
  if (ses.auth.level() >= axo_access::Super) return true;
  if (ses.auth.level() == axo_access::Admin)
    return row->Level == axo_access::User && !tvo_api::HiddenUsers(ses).Has(user, axo_access::User);
  // Without the test for null, a user who has no owner could match a caller whose id is empty.
  return !row->Owner.IsNull() && row->Owner.AsString() == ses.auth.ext("id");
}

StringVector ManagedUsers(const Session& ses) {
  StringVector names;
  const bool admin = ses.auth.level() >= axo_access::Admin;
  // An administrator with limits gets his names from the function "user", called in his own
  // session, so that its restrictions hold here too.
  if (admin && tvo_api::userrights::IsLimited(ses.auth.name(), ses.auth.level())) {
    const auto users = tvo_api::InternalCall(ses, "user");
    for (const auto& user : users.GetNodes("/doc/elem/name")) names.push_back(user.Str());
    return names;
  }
  // That list is not open to resellers, and tells much more than is needed.
  const std::string whose =
      admin ? "level=" + str::Str(int(axo_access::User)) : tvo_db::Sql("users=?", ses.auth.ext("id"));
  const auto row = tvo_db::GetCache()->Query("SELECT name FROM users WHERE " + whose + " ORDER BY name");
  for (; !row->Eof(); row->Next()) names.push_back(row->AsString(0));
  return names;
}

void GetUserName(const Session& ses, std::string& owner, std::string& name) {
  // For callers above users "bob%#%shop" is split: GetWord takes "bob" as owner and leaves "shop"
  // in name. A user's identifier stays whole and his owner comes from the session, so a separator
  // in it leads to nobody else's certificate.
  name = ses.Param("elid");
  if (name.empty()) throw axo_err::Value("elid", name);
  if (ses.auth.level() == axo_access::User) {
    owner = ses.auth.name();
    return;
  }
  owner = str::GetWord(name, Separator);
  if (ses.auth.level() < axo_access::Super && !Manages(ses, owner)) throw axo_err::Missed("sslcert", name);
}

// ---- One certificate

axo_crypto::Cert SSLCertParam::GetSSLCert() const {
  return axo_crypto::x509::Decode(crt);
}

std::string SSLCertParam::Path(const std::string& role) const {
  const auto path = paths.find(role);
  return path == paths.end() ? std::string() : path->second;
}

std::string SSLCertParam::Text(const std::string& role) const {
  const std::string path = Path(role);
  return home_files::IsPlanted(path) ? "" : axo_file::ReadE(path);
}

std::string SSLCertParam::Names() const {
  return str::Append(domain, altname, " ");
}

// ---- One owner's

SSLUserCertList::SSLUserCertList(const std::string& owner) : directory_(axo_file::ConcatPath(StoreRoot, owner)) {
  // Loading leaves the position at the end, so First is needed before the list can be walked.
  LoadUserCert();
  First();
}

bool SSLUserCertList::First() {
  // Eof takes the same lock again, as do Find and GetCertParam inside Get, so SafeLock must let
  // one thread take it repeatedly.
  SafeSection section(lock_);
  position_ = certs_.begin();
  return Eof();
}

bool SSLUserCertList::Next() {
  SafeSection section(lock_);
  // Moving an iterator past the end is undefined, so at the end Next changes nothing.
  if (!Eof()) ++position_;
  return Eof();
}

bool SSLUserCertList::Eof() const {
  SafeSection section(lock_);
  return position_ == certs_.end();
}

bool SSLUserCertList::Find(const std::string& name) {
  SafeSection section(lock_);
  const auto found = certs_.find(name);
  if (found == certs_.end()) return false;
  position_ = found;
  return true;
}

void SSLUserCertList::Assert(const std::string& name) {
  if (!Find(name)) throw axo_err::Missed("sslcert", name);
}

// Returns a copy, which stays good after the lock is gone and the position has moved.
SSLCertParam SSLUserCertList::GetCertParam() const {
  SafeSection section(lock_);
  axo_err::Assert(!Eof(), "Try to work with dummy cert");
  return position_->second;
}

SSLCertParam SSLUserCertList::Get(const std::string& name) {
  // Held over both calls, or another thread could move the position between finding and reading.
  SafeSection section(lock_);
  Assert(name);
  return GetCertParam();
}

// ---- Everybody's

void SSLCertList::LoadCert() {
  SafeSection section(lock_);
  // A store that does not exist yet counts as empty, and a folder may vanish between Read and
  // Info.
  for (axo_file::Dir dir(StoreRoot, axo_file::IgnoreMissed); dir.Read();) {
    const auto info = dir.Info(axo_file::IgnoreMissed);
    // Called for its effect: making the list reads the owner's files. Owners already in the map
    // are not read again.
    if (!info.IsMissed() && info.IsDir() && IsOwnerName(dir.name())) GetUserCertList(dir.name());
  }
}

std::shared_ptr<SSLUserCertList> SSLCertList::GetUserCertList(const std::string& owner) {
  if (!IsOwnerName(owner)) throw axo_err::Value("owner", owner);
  SafeSection section(lock_);
  // The index puts an empty pointer in the map for a new owner. If reading his files throws, it
  // stays empty and the next call tries again.
  auto& list = lists_[owner];
  if (!list) list = std::make_shared<SSLUserCertList>(owner);
  return list;
}

void SSLCertList::MakeList(Session& ses, const StringMap& columns) {
  if (ses.auth.level() == axo_access::User) return MakeUserList(ses, columns, ses.auth.name(), true);
  for (const std::string& user : ManagedUsers(ses)) MakeUserList(ses, columns, user, false);
}

void SSLCertList::MakeUserList(Session& ses, const StringMap& columns, const std::string& owner, bool user_view) {
  const bool filter = ses.Checked("filter");
  // A user sees only his own, so the filter by owner counts for the other callers.
  if (filter && !user_view && ses.Has("owner") && ses.Param("owner") != owner) return;
  // An empty text is found in any name, so without a filter nothing is skipped. Otherwise a part
  // is enough: "shop" finds "myshop".
  const std::string wanted = filter ? ses.Param("name") : std::string();
  const auto list = GetUserCertList(owner);
  // The whole walk runs under the lock, because another thread's Find would move the position.
  SafeSection section(list->lock());
  for (list->First(); !list->Eof(); list->Next()) {
    const SSLCertParam cert = list->GetCertParam();
    if (cert.name.find(wanted) == std::string::npos) continue;
    ses.NewElem();
    if (!user_view) ses.AddChildNode(columns.at("ssl_owner"), owner);
    ses.AddChildNode(columns.at("ssl_key"), user_view ? cert.name : owner + Separator + cert.name);
    ses.AddChildNode(columns.at("ssl_name"), cert.name);
    ses.AddChildNode(columns.at("ssl_info"), cert.Names());
    ses.AddChildNode(columns.at("ssl_type"), CrtTypeToStr(cert.type));
    ses.AddChildNode(columns.at("ssl_dafter"), cert.dafter.AsDate());
    ses.AddChildNode("active", "off");  // the modules that use it say otherwise
  }
}

}  // namespace sslcert

namespace tvopriv_cert {
namespace {

// Finishes a change that was cut short. The name arrives as OWNER%#%NAME and is taken by value,
// since GetWord cuts the owner off it.
void Repair(std::string name, StringMap facts) {
  const std::string owner = str::GetWord(name, sslcert::Separator);
  const auto list = sslcert::GetSslCertList()->GetUserCertList(owner);
  axo_thread::SafeSection section(list->lock());
  list->Repair(name, facts);
  // It was going with its owner, whose deletion got through.
  const bool orphan = !tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(owner);
  // Delete removes whatever the position is on, so it may run only after Find has succeeded, under
  // the same lock.
  if (orphan && facts["deleted"] == "on" && list->Find(name)) list->Delete();
}

// After an administrator's "chmod -R 755 /var/www" every customer could read all keys for good, and after "chown -R
// www-data" with 750 the programs of that account.
void CloseStore() try {
  const axo_file::Info store(sslcert::StoreRoot, axo_file::IgnoreMissed);
  // Any right for group or others counts: 0755 & 077 leaves 055 and 0750 leaves 050, while 0700
  // leaves 0. An owner other than root is enough by itself.
  if (!store.IsMissed() && (store.Owner() != 0 || store.GetAttrs().mode() & 077))
    axo_file::Attrs(0200, 0).SafeSet(sslcert::StoreRoot);
} catch (const axo_err::Error& error) {
  // The error ends here, so the module still starts and the next round tries again.
  AXO_LOG(sslcert::logger, ERROR, "Customers may read the keys of certificates: %s", error.what());
}

// The rights can be changed while the panel runs, so looking once at the start is not enough.
struct EventRound : tvo_api::Event {
  EventRound() : Event("periodic", "certificates", After, "") {}
  void AfterExecute(tvo_api::Session&) const override { CloseStore(); }
};

TVO_MODULE(sslcert, "") {
  CloseStore();
  new EventRound;
  const auto list = std::make_shared<sslcert::SSLCertList>();
  sslcert::internal_ssllist = list.get();
  tvo_api::_RegisterComponent(list);
  // Comes after the pointer is set, because Repair asks GetSslCertList for the list.
  tvo_api::OnUnfinished("sslcert", Repair);
}

}  // namespace
}  // namespace tvopriv_cert
