// The lists of senders and of block lists, and the certificates.
#include <email/email.h>
#include <email/exim/exim.h>
#include <libaxo/axoenv.h>
#include <libaxo/axojob.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/safethread.h>

namespace tvopriv_mxmod_exim {
namespace {

const std::string Anybody = "*@";

// A bare domain stands for all its senders and becomes "*@twice.example"; IP addresses and full
// mail addresses stay as they are. The IP test goes first so that an address can't be taken for a
// domain.
std::string AsLine(const std::string& entry) {
  return !test::Const<&test::Ip>(entry) && test::Const<&test::Domain>(entry) ? Anybody + entry : entry;
}

void Append(const std::string& path, const std::string& value) {
  const auto line = EximLists::Get<ListValues>(path, true);
  line->AppendRecord(value);
  line->Post();
}

// A value that isn't in the file changes nothing.
void Delete(const std::string& path, const std::string& value) {
  if (const auto line = EximLists::Get<ListValues>(path, true); line->Find(value)) line->Delete();
}

StringVector Values(const std::string& path) {
  StringVector values;
  const auto line = EximLists::Get<ListValues>(path, true);
  for (line->First(); !line->Eof(); line->Next()) values.push_back(line->name.Str());
  return values;
}

// The inverse of AsLine, for showing: "*@twice.example" becomes "twice.example". A line that is
// just "*@" is kept, as it would turn into an empty entry.
StringVector Entries(const std::string& path) {
  StringVector entries = Values(path);
  for (std::string& entry : entries)
    if (entry.size() > Anybody.size() && entry.starts_with(Anybody)) entry.erase(0, Anybody.size());
  return entries;
}

// Exim's user owns the file (0600) and the folder (0700), since the daemon reads the keys as that
// user, whose name depends on the distribution. `source` is a path and is read right here, so the
// job carries the content itself.
void CreateCertFile(const std::string& name, const std::string& source, const std::string& suffix) {
  const std::string user = axo_env::IsDebianFamily(axo_env::GetOsType()) ? "Debian-exim" : "exim";
  const axo_file::Attrs file(0600, axo_user::Uid(user), axo_user::Gid(user)), folder(0700, file.owner(), file.group());
  const std::string certs = axo_cf::GetPath("exim-certdir");
  axo_file::MkDir(certs, &folder);
  new axo_job::CreateFile(axo_file::ConcatPath(certs, name + suffix), axo_file::Read(source), &file);
}

}  // namespace

void EximInterface::AddToWhitelist(const std::string& entry) {
  Append(whitelist_, AsLine(entry));
}

void EximInterface::DeleteFromWhitelist(const std::string& entry) {
  // Needs the same spelling as when it was added, or Find would miss "*@" lines.
  Delete(whitelist_, AsLine(entry));
}

void EximInterface::CacheWhitelist() {
  // An unchanged file is neither read nor stored again.
  if (email::FileIsChanged("whitelist", whitelist_)) email::StoreWhitelist(Entries(whitelist_));
}

void EximInterface::AddToBlacklist(const std::string& entry) {
  Append(blacklist_, AsLine(entry));
}

void EximInterface::DeleteFromBlacklist(const std::string& entry) {
  Delete(blacklist_, AsLine(entry));
}

void EximInterface::CacheBlacklist() {
  if (email::FileIsChanged("blacklist", blacklist_)) email::StoreBlacklist(Entries(blacklist_));
}

// Block lists are optional: with no path set or no file there, the feature is off and the editing
// methods below throw.
bool EximInterface::CanDNSBL() {
  return !dnsbllist_.empty() && axo_file::Exists(dnsbllist_);
}

void EximInterface::CheckDnsblFile() {
  if (!CanDNSBL()) throw axo_err::Missed("config_path_help", "exim-dnsbllist").set_help("DNSBL");
}

void EximInterface::AddDNSBL(const std::string& zone) {
  CheckDnsblFile();
  // Create is false for a zone that is listed already, so no second line is written.
  if (const auto line = EximLists::Get<ListValues>(dnsbllist_, true); line->Create(zone)) line->Post();
}

void EximInterface::DeleteDNSBL(const std::string& zone) {
  CheckDnsblFile();
  Delete(dnsbllist_, zone);
}

void EximInterface::GetDNSBLs(StringVector& zones) {
  CheckDnsblFile();
  // Adds to what the caller has in `zones`, without clearing it.
  for (const std::string& zone : Values(dnsbllist_)) zones.push_back(zone);
}

void EximInterface::SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) {
  CreateCertFile(name, cert, ".crt");
  CreateCertFile(name, key, ".key");
  // Asked for after both files, and on commit, so that Exim doesn't load a certificate without its
  // key.
  new axo_job::CallOnCommit("exim.reload", "hard=on");
}

}  // namespace tvopriv_mxmod_exim
