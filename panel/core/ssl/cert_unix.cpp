// The files of the store. A certificate NAME is NAME.crt and NAME.key; with a chain it also has NAME.ca, and NAME.crtca
// for servers that want certificate and chain in one file. NAME may be written in Unicode or in its ASCII form.
#include <core/ssl/cert.h>
#include <core/ssl/subject.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/home_files.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>
#include <vector>

namespace axo_job {
namespace {

using sslcert::logger;
using sslcert::SSLUserCertList;

// Jobs are undone newest first: made before the jobs of the files, these see the folder as it was.

class ReloadListOnRollback : public SafeJob {
 public:
  explicit ReloadListOnRollback(SSLUserCertList* list) : list_(list) {}

 protected:
  void onRollback() override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    list_->LoadUserCert();
  }
  SSLUserCertList* list_;
};

// The owner's folder is never a job's own: another request may have put a certificate into it meanwhile.
class OnSSLCertCreate : public ReloadListOnRollback {
 public:
  using ReloadListOnRollback::ReloadListOnRollback;

 protected:
  void onRollback() override {
    list_->DropEmptyDir();
    ReloadListOnRollback::onRollback();
  }
};

/// Made after the jobs of the files, which lie in the folder until their commit.
class OnSSLCertDelete : public SafeJob {
 public:
  explicit OnSSLCertDelete(SSLUserCertList* list) : list_(list) {}

 protected:
  void onCommit() override { list_->DropEmptyDir(); }

 private:
  SSLUserCertList* list_;
};

}  // namespace
}  // namespace axo_job

namespace sslcert {
namespace {

using axo_crypto::pem_private;
using axo_crypto::x509;
using axo_thread::SafeSection;

const StringMap Roles = {
    {"crt", "ssl_crt"}, {"key", "ssl_key"}, {"ca", "ssl_cacrt"}, {"crtca", "ssl_crt_and_ca"}, {"csr", "ssl_csr"}};

// A ".csr" is only ever put there by hand.
constexpr const char* Written[] = {"crt", "key", "ca", "crtca"};

struct File {
  std::string path;
  std::string name;  // of its certificate
  std::string extension;
  bool empty;
};

std::string Readable(const std::string& name) {
  return str::puny::TryDecode(name).value_or(name);
}

// Hidden files belong to no certificate: they are what jobs have set aside.
std::vector<File> Files(const std::string& directory) {
  std::vector<File> files;
  if (home_files::IsPlanted(directory)) return files;
  for (axo_file::Dir dir(directory, axo_file::IgnoreMissed); dir.Read();) {
    const auto info = dir.Info(axo_file::IgnoreMissed);
    if (dir.HasPrefix(".") || info.IsMissed() || !info.IsFile()) continue;
    std::string base = dir.name();
    const std::string extension = str::RGetWord(base, '.');
    files.push_back({dir.FullName(), Readable(base), extension, info.Size() == 0});
  }
  return files;
}

void Describe(SSLCertParam& record, const std::string& text) {
  const auto cert = x509::Decode(text);
  StringMap subject = GetCertSubjects(cert);
  record.type = subject == cert.GetIssuer() ? selfsigned : existing;
  record.domain = subject["CN"];
  record.altname = subject["subjectAltName"];
  record.dbefore = cert.GetNotBefore();
  record.dafter = cert.GetNotAfter();
  record.crt = text;
}

void CheckName(const std::string& name) {
  constexpr size_t Longest = 220;  // leaves room for the names under which jobs set its files aside
  for (const std::string& spelling : {name, Readable(name)})
    if (!IsOwnerName(spelling) || spelling.size() > Longest) throw axo_err::Value("name", name, "certname", "");
}

const std::string Begin = "-----BEGIN CERTIFICATE-----";

/// The chain behind a certificate, if authorities have sent both in one file.
std::string ChainBehind(const std::string& crt) {
  const size_t at = crt.find(Begin, crt.find(Begin) + 1);
  return at == std::string::npos ? "" : crt.substr(at);
}

// Servers read all certificates of a text, and don't start when one is damaged.
void DecodeAll(const std::string& text) {
  x509::Decode(text);
  for (size_t at = text.find(Begin); at != std::string::npos;) {
    const size_t next = text.find(Begin, at + 1);
    x509::Decode(text.substr(at, next - at));
    at = next;
  }
}

/// Reads what the forms' field "crt" holds; a refusal then stands there.
template <class Read>
auto ReadCrt(Read read) {
  try {
    return read();
  } catch (axo_err::Error& error) {
    error.add_param("input", "crt");
    throw;
  }
}

// The store belongs to root, and nobody's quota counts it. Whole chains have a tenth of this.
void CheckLength(const std::string& field, const std::string& text) {
  if (text.size() > 256 << 10) throw axo_err::Value(field, "");
}

// The panel has all of an owner's in memory. Authorities' have some kilobytes, and are never refused.
template <class Certs>
void CheckSum(const Certs& certs, const std::string& crt) {
  constexpr size_t usual = 16 << 10, most = 32 << 20;
  size_t sum = 0;
  for (const auto& [name, cert] : certs) sum += cert.crt.size();
  if (crt.size() > usual && sum > most) throw axo_err::Value("crt", "");
}

void CheckChain(const std::string& cacrt) {
  CheckLength("cacrt", cacrt);
  try {
    if (!cacrt.empty()) DecodeAll(cacrt);
  } catch (const axo_err::Error&) {
    throw axo_err::Value("cacrt", "");
  }
}

void CheckTexts(const std::string& crt, const std::string& key, const std::string& cacrt) {
  CheckLength("crt", crt);
  CheckLength("key", key);
  ReadCrt([&] { DecodeAll(crt); });
  CheckChain(cacrt);
  if (KeyFits(crt, key) != true) throw axo_err::Value("key", "");
  if (IsSlow(key)) throw axo_err::Error("cert_slow").add_param("input", "key");
}

// Files in use are replaced without a server's own test, and one that it refuses stops it for everybody.
void RequireAccepted(const std::string& crt, const std::string& chain) {
  if (!ServersAccept(crt + "\n" + chain)) throw axo_err::Error("cert_weak").add_param("input", "crt");
}

std::string RequireFile(const SSLCertParam& cert, const std::string& role, const char* error) {
  const std::string path = cert.Path(role);
  if (!axo_file::Exists(path) || home_files::IsPlanted(axo_file::SplitPath(path).first)) throw axo_err::Error(error);
  return path;
}

// Where the certificate's file of that kind is, or is to be: beside the certificate, and spelt like it.
std::string Place(const SSLCertParam& cert, const std::string& extension) {
  if (const std::string path = cert.Path(Roles.at(extension)); !path.empty()) return path;
  std::string base = cert.Path("ssl_crt");
  str::RGetWord(base, '.');
  return base + "." + extension;
}

void WriteChain(const SSLCertParam& cert, const std::string& crt, const std::string& cacrt) {
  new axo_job::CreateFile(Place(cert, "ca"), cacrt);
  new axo_job::CreateFile(Place(cert, "crtca"), crt + "\n" + cacrt);
}

// Whether the two files of the chain are those of this certificate.
bool HasOwnChain(const SSLCertParam& cert) {
  const std::string chain = cert.Text("ssl_cacrt"), both = cert.Text("ssl_crt_and_ca");
  if (chain.empty() || both.empty()) return chain == both;
  return str::Trim(both).starts_with(str::Trim(cert.crt)) && both.ends_with(chain);
}

}  // namespace

void RequireRoom(const std::string& folder) {
  if (!axo_file::IsFull(folder)) return;
  errno = ENOSPC;
  throw axo_file::raw::Failed("write", folder);
}

void SSLUserCertList::LoadUserCert() {
  SafeSection section(lock_);
  Certs found;
  for (const File& file : Files(directory_)) {
    if (file.empty) {
      AXO_LOG(logger, WARNING, "Empty ssl file. Skip %s", file.path.c_str());
    } else if (const auto role = Roles.find(file.extension); role != Roles.end()) {
      found[file.name].paths[role->second] = file.path;
    }
  }
  Certs known = std::exchange(certs_, {});
  for (auto& [name, files] : found) {
    if (!files.paths.contains("ssl_crt") || !files.paths.contains("ssl_key") || name.empty()) continue;
    SSLCertParam& record = known[name];
    try {
      // Decoding takes far longer than reading, and an owner may have thousands.
      if (const std::string text = files.Text("ssl_crt"); text.empty() || text != record.crt) Describe(record, text);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Failed to decode certificate: %s", e.what());
      continue;
    }
    record.name = name;
    record.paths = std::move(files.paths);
    certs_.emplace(name, std::move(record));
  }
  position_ = certs_.end();
}

void SSLUserCertList::CreateDir() {
  SafeSection section(lock_);
  for (const std::string& path : {StoreRoot, directory_})
    if (home_files::IsPlanted(path)) throw axo_file::Fail("open", path);  // all sites' certificates may be behind it
  // The folder above the store holds the homes as well, and must not get the store's mode.
  const std::pair<std::string, int> folders[] = {
      {axo_file::SplitPath(StoreRoot).first, 0755}, {StoreRoot, 0200}, {directory_, 0600}};
  for (const auto& [path, mode] : folders) {
    const axo_file::Attrs attrs(mode);
    if (!axo_file::Exists(path)) axo_file::MkDir(path, &attrs);
  }
}

void SSLUserCertList::DropEmptyDir() {
  SafeSection section(lock_);
  rmdir(directory_.c_str());
}

void SSLUserCertList::Note(const SSLCertParam& cert, StringMap facts) const {
  for (const char* extension : Written)
    if (const std::string path = Place(cert, extension); !axo_file::Exists(path)) facts[extension] = path;
  tvo_api::NoteUnfinished("sslcert", axo_file::Name(directory_) + Separator + cert.name, facts);
}

void SSLUserCertList::RequireFree(const std::string& name, const std::string& object) {
  SafeSection section(lock_);
  if (certs_.contains(name) || certs_.contains(Readable(name))) throw axo_err::Exists(object, Readable(name));
}

std::string SSLUserCertList::Store(const std::string& name, const std::string& crt, const std::string& key,
                                   const std::string& cacrt) {
  RequireRoom(axo_file::SplitPath(StoreRoot).first);
  CheckSum(certs_, crt);
  const std::string readable = Readable(name), base = axo_file::ConcatPath(directory_, name);
  SSLCertParam cert;
  cert.name = readable;
  cert.paths["ssl_crt"] = base + ".crt";
  Note(cert);
  new axo_job::OnSSLCertCreate(this);
  CreateDir();
  // Half a certificate of that name, or its chain, would be taken for a part of the new one.
  for (const File& file : Files(directory_))
    if (file.name == readable && std::ranges::count(Written, file.extension)) new axo_job::RemoveFile(file.path);
  if (!cacrt.empty()) WriteChain(cert, crt, cacrt);
  new axo_job::CreateFile(base + ".key", key);
  new axo_job::CreateFile(base + ".crt", crt);
  LoadUserCert();
  Assert(readable);
  return readable;
}

std::string SSLUserCertList::Add(std::string name, rdn& subject, const axo_date::DateTime& start,
                                 const axo_date::DateTime& end, unsigned bits) {
  CheckName(name);
  RequireFree(name, "name");
  CheckDomain(subject.domain);
  CheckCountry(subject.code);
  const axo_date::DateTime now;
  if (now > end) throw axo_err::Value("end_date", end.AsDate());
  if (start > end) throw axo_err::Value("start_date", start.AsDate());

  // A key takes seconds, in which nobody must wait for the lock.
  axo_crypto::SelfSignCert cert(bits);
  for (const auto& [field, value] : SubjectFields(subject)) cert.AddToSubject(field, value);
  if (!subject.altnames.empty()) cert.AddToSubject("subjectAltName", subject.altnames);
  const auto days = [&now](const axo_date::DateTime& time) { return (long(time) - long(now)) / 86400; };
  cert.SetNotBefore(days(start)).SetNotAfter(days(end)).Sign();

  SafeSection section(lock_);
  LoadUserCert();  // one that was put there by hand is not to be overwritten
  RequireFree(name, "name");
  return Store(name, x509::Encode(cert), pem_private::Encode(cert.key()), "");
}

std::string SSLUserCertList::Add(std::string name, const std::string& crt, const std::string& key,
                                 const std::string& cacrt) {
  CheckTexts(crt, key, cacrt);
  CheckName(name);
  SafeSection section(lock_);
  LoadUserCert();
  RequireFree(name, "cert");
  return Store(name, crt, key, cacrt);
}

void SSLUserCertList::EditCRT(const std::string& crt, const std::string& cacrt) {
  CheckLength("crt", crt);
  SafeSection section(lock_);
  CheckSum(certs_, crt);
  const SSLCertParam old = GetCertParam();
  const std::string path = RequireFile(old, "ssl_crt", "crtfile_not_exists");
  RequireFile(old, "ssl_key", "keyfile_not_exists");
  const auto cert = ReadCrt([&] { return x509::Decode(crt); });
  const auto fits = KeyFits(crt, old.Text("ssl_key"));
  if (!fits) throw axo_err::Error("cert", "key");
  if (!*fits) throw axo_err::Error("not_valid_private_key").add_param("input", "crt");
  std::string chain = cacrt.empty() ? ChainBehind(crt) : cacrt;
  CheckChain(chain);
  if (chain.empty()) {
    const std::string kept = old.Text("ssl_cacrt");
    chain = kept.empty() ? ChainBehind(old.crt) : "\n" + kept;
    // Authorities change theirs every few months. With the old one browsers often help themselves, but phones, mail
    // servers and payment services refuse the site. Who has signed his own needs none.
    if (!chain.empty() && !HoldsIssuer(crt + "\n" + chain, crt))
      throw axo_err::Error("cert_chain").add_param("input", "cacrt");
  }
  const std::string text = x509::Encode(cert);
  RequireAccepted(text, chain);

  Note(old);
  new axo_job::ReloadListOnRollback(this);
  new axo_job::CreateFile(path, text);
  if (!chain.empty()) WriteChain(old, str::Trim(text), chain);
  LoadUserCert();
}

void SSLUserCertList::HardReplace(const std::string& crt, const std::string& key, const std::string& cacrt) {
  SafeSection section(lock_);
  const SSLCertParam old = GetCertParam();
  CheckTexts(crt, key, cacrt);
  CheckSum(certs_, crt);
  const std::string keyPath = RequireFile(old, "ssl_key", "keyfile_not_exists");
  const std::string crtPath = RequireFile(old, "ssl_crt", "crtfile_not_exists");
  RequireAccepted(crt, cacrt);

  Note(old);
  new axo_job::ReloadListOnRollback(this);
  new axo_job::CreateFile(keyPath, key);
  new axo_job::CreateFile(crtPath, crt);
  if (cacrt.empty()) {
    for (const char* extension : {"ca", "crtca"}) new axo_job::RemoveFile(Place(old, extension));
  } else {
    WriteChain(old, crt, cacrt);
  }
  LoadUserCert();
  Assert(old.name);
}

void SSLUserCertList::Delete() {
  SafeSection section(lock_);
  const std::string name = GetCertParam().name;
  Note(GetCertParam(), {{"deleted", "on"}});
  new axo_job::ReloadListOnRollback(this);
  int others = 0;
  for (const File& file : Files(directory_)) {
    if (file.name == name) {
      new axo_job::RemoveFile(file.path);
    } else {
      ++others;
    }
  }
  position_ = certs_.erase(position_);
  AXO_DEBUG(logger, "Certs: '%d'", others);
  if (others == 0) new axo_job::OnSSLCertDelete(this);
}

void SSLUserCertList::Repair(const std::string& name, const StringMap& facts) {
  SafeSection section(lock_);
  if (Find(name)) {
    const SSLCertParam cert = GetCertParam();
    if (KeyFits(cert.crt, cert.Text("ssl_key")) == true && HasOwnChain(cert)) return;
  }
  for (const char* extension : Written)
    if (const auto made = facts.find(extension); made != facts.end()) axo_file::RemoveFile(made->second);
  DropEmptyDir();
  LoadUserCert();
}

}  // namespace sslcert
