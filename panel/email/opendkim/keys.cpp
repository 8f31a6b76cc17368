/*
 * Makes, takes over and drops the DKIM key files of mail domains, and keeps OpenDKIM's two tables
 * in step with them. The ".private" file decides whether a domain has a key; the ".txt" file is
 * the source of the record, and after a kill also of the selector. Set checks the stored selector,
 * sees to the files, then the tables, and at last reads the record back to announce it. Delete
 * goes the other way and tells the hooks which record to drop. Repair and Adopt start from the
 * files on disk and bring rows and tables into line with them.
 */
#include <email/filters.h>
#include <email/opendkim/keys.h>
#include <email/opendkim/tables.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <cctype>
#include <sstream>

namespace dkim {
namespace {

using axo_proc::Execute;
using tvo_db::GetCache;

const std::string KeyTableFile = "/etc/opendkim/KeyTable", SignTableFile = "/etc/opendkim/SigningTable";
// Stands between selector and domain in DNS. In a ".txt" file it also marks where the selector
// ends.
const std::string InZone = "._domainkey";
const std::string Workshop = ".new.";  // how the folders begin in which keys are made

Interface* registered = nullptr;

// One or more labels of DNS. The generator puts it into a line for the shell, and names a file after it.
bool IsSelector(const std::string& text) {
  // DNS has this limit for one label; here it holds for the whole text, dots included.
  if (text.size() > 63) return false;
  // The dot added at the end brings out an empty last label: "a." becomes "a..", which gives "a"
  // and "", and is refused. Without it std::getline would give only "a". An empty text gives one
  // empty label.
  std::istringstream labels(text + ".");
  for (std::string label; std::getline(labels, label, '.');) {
    // The parameter is unsigned because std::isalnum is undefined for negative values, and the
    // limit of 128 keeps out letters that a locale may add.
    const auto plain = [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '-' || c == '_'); };
    if (label.empty() || label.front() == '-' || label.back() == '-' || !std::ranges::all_of(label, plain))
      return false;
  }
  return !text.empty();
}

/// Empty for what is no key.
std::string KeyLength(const std::string& path) {
  // "Private-Key: (2048 bit, 2 primes)"
  const std::string line =
      str::CGetWord(Execute({"openssl", "rsa", "-noout", "-text", "-in", path}, Execute::OutPipe).Str(), '\n');
  // The first run of digits counts: in the line above it begins at 14 and ends before 18, which
  // gives "2048". Without a digit, as when openssl prints no key, the result is empty.
  const size_t begin = line.find_first_of("0123456789");
  return begin == std::string::npos ? "" : line.substr(begin, line.find_first_not_of("0123456789", begin) - begin);
}

// Changes the text only when both ends match. The size is asked first, so that a lone quote isn't
// taken for an opening and a closing one.
bool Strip(std::string& text, char first, char last) {
  if (text.size() < 2 || text.front() != first || text.back() != last) return false;
  text = text.substr(1, text.size() - 2);
  return true;
}

void Announce(tvo_api::Session& ses, const std::string& name, const std::string& value) {
  ses.SetParam(name, value);
  ses.NewNode(name, value);
}

}  // namespace

// AddLines and Remove change both tables, but the reload hangs on this one. The exit code is
// dropped, so a reload that fails doesn't undo the save.
void SignTable::AfterSave(const ConfRef&, SaveReason) {
  Execute(axo_cf::GetPath("opendkim-srvc") + " reload", 0).Result();
}

std::string GetEximUser() {
  return axo_env::IsDebianFamily(axo_env::GetOsType()) ? "Debian-exim" : "exim";
}

// Members are set in the order of their declaration in the class: account_ needs tables_, and
// secret_ needs account_. Moving a field there would read one that isn't set yet.
Interface::Interface()
    : tables_(axo_cf::GetParam("MTA") != "exim"),
      keys_(axo_cf::GetPath("opendkim-keyspath")),
      generator_(axo_cf::GetPath("opendkim-genkey")),
      account_(tables_ ? "opendkim" : GetEximUser()),
      secret_(0600, axo_user::Uid(account_), axo_user::GroupGid(account_)) {}

std::string Interface::File(const std::string& name, const char* extension) const {
  return axo_file::ConcatPath(keys_, name + extension);
}

std::string Interface::GetDkimProp(const std::string& name, const std::string& property,
                                   const std::string& otherwise) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  if (!domain->Name.Lookup(name)) throw axo_err::Missed(domain->name(), name);
  const auto row = GetCache()->Get<tvo_db::EmailDomainProps>();
  // The row's key joins the domain's id and the property, as in "12,dkim_selector". The empty
  // values stored after switching off therefore read as the caller's default.
  return row->Find(domain->Id + "," + property) && !row->Value.AsString().empty() ? row->Value.AsString() : otherwise;
}

// dkim._domainkey IN TXT ( "v=DKIM1; k=rsa; "
//     "p=MIIB..." ) ; a comment
std::string Interface::GetKeyData(const std::string& path) const {
  constexpr size_t None = std::string::npos;
  const auto lines = str::Split<StringVector>(axo_file::Read(path), "\n");
  std::string text = str::Join(lines, "");
  // "TXT" is looked for behind the zone's label, since a selector may contain these letters
  // itself. The last ';' ends the value, so a record needs a comment behind it, and that comment
  // must have no ';' of its own.
  const size_t name = text.find(InZone), type = text.find("TXT", name == None ? 0 : name), comment = text.rfind(';');
  if (type == None || comment == None || comment < type) return {};
  text = str::Trim(text.substr(type + 3, comment - type - 3));
  // In the example a blank is left before the first quote and after the last, so the loop takes
  // out all four quotes and joins the pieces. The blanks between them stay; DKIM allows them
  // inside a key. The loop stops at a quote that stands at either end.
  if (Strip(text, '(', ')'))
    for (size_t quote; (quote = text.find('"')) != None && quote != 0 && quote + 1 != text.size();)
      text.erase(quote, 1);
  // For a record that is a single quoted text without parentheses.
  Strip(text, '"', '"');
  // Two faults of older generators.
  if (const size_t report = text.find("r="); report != None) {
    // The tag goes with its ';', so "r=x; p=..." leaves " p=...". When no ';' follows, everything
    // from the tag on goes.
    const size_t end = text.find(';', report);
    text.erase(report, end == None ? None : end + 1 - report);
  }
  // "; =rsa;" becomes "; k=rsa;", while "k=rsa" stays. Position 0 is asked for first, as no
  // character stands before it.
  if (const size_t rsa = text.find("=rsa"); rsa != None && (rsa == 0 || text[rsa - 1] != 'k')) text.insert(rsa, "k");
  return str::url::Encode(text);
}

// The generator names its files after the selector, which may be anybody's: it gets a folder of its own.
void Interface::GenKey(const std::string& name, const std::string& selector, const std::string& bits) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (bits != "1024" && bits != "2048") throw axo_err::Value("dkim_keylen", bits);
  // Lies in the keys' own folder, under the prefix by which Repair finds what a killed run left
  // behind.
  const axo_file::TmpDir workshop(axo_file::ConcatPath(keys_, Workshop));
  // The generator runs as the signing account and must be able to write here; nobody else needs to
  // look in while the key is being made.
  axo_file::Attrs(0700, secret_.owner(), secret_.group()).Set(workshop.path);
  Execute generator({generator_, "-D", workshop.path, "-d", name, "-s", selector, "-b", bits, "-r"},
                    Execute::OutAndErr);
  // The output is read to its end before the exit code is asked for; it is kept for the log only.
  const std::string output = generator.SetUser(account_).SetDir(workshop.path).Str();
  if (generator.Result() != 0) {
    AXO_LOG(logger, WARNING, "No key was made for '%s': %s", name.c_str(), output.c_str());
    throw axo_err::Error("opendkim_genkey", name);
  }
  const axo_file::safe::Folder made(workshop.path);
  for (const char* extension : {".txt", ".private"})  // the key last: who sees it begins to sign
    new axo_job::CreateFile(File(name, extension), made.GetFile(selector + extension).Read(), &secret_);
}

// With a record as the generator writes it.
void Interface::TakeKey(const std::string& name, const std::string& selector, const std::string& bits,
                        const std::string& pem) const {
  const auto key = axo_crypto::pem_private::Decode(pem);
  // The stored length must be the key's true one: SwitchOn compares it with the form to decide
  // whether the key is to be replaced.
  if (key.size() > 4096 || bits != str::Str(key.size())) throw axo_err::Value("dkim_keylen", bits);
  std::string half;
  // Drops the PEM lines that begin and end the block, and leaves the Base64 text in one piece.
  for (const auto& line : str::Split<StringVector>(axo_crypto::pem_public::Encode(key), "\n"))
    if (!line.starts_with('-')) half += line;
  const std::string next = "\"\n\t  \"";  // a text of DNS has at most 255 characters
  // The step counts the inserted separator, too. With 392 characters there is one cut at 250; the
  // text is then 398 long and the next position 506, so the loop ends with pieces of 250 and 142.
  // The first also carries "p=", which makes it 252 and still fits.
  for (size_t at = 250; at < half.size(); at += 250 + next.size()) half.insert(at, next);
  // The form is what the readers need: Set expects the selector at the very start, and GetKeyData
  // the ';' before the comment.
  new axo_job::CreateFile(File(name, ".txt"),
                          selector + InZone + "\tIN\tTXT\t( \"v=DKIM1; h=sha256; k=rsa; s=email; \"\n\t  \"p=" + half +
                              "\" )  ; ----- DKIM key " + selector + " for " + name + "\n",
                          &secret_);
  new axo_job::CreateFile(File(name, ".private"), pem, &secret_);
}

void Interface::AddLines(const std::string& name, const std::string& selector) const {
  if (!tables_) return;
  // For "dkim" and "example.com" the key's name is "dkim._domainkey.example.com". The first table
  // gets "dkim._domainkey.example.com example.com:dkim:FILE", the second "example.com
  // dkim._domainkey.example.com".
  const std::string key = selector + InZone + "." + name;
  if (const auto line = KeyTable::Get<KeyValues>(KeyTableFile, true); line->Create(key)) {
    line->domain.Set(name);
    line->selector.Set(selector);
    line->path.Set(File(name, ".private"));
    line->Post();
  }
  if (const auto line = SignTable::Get<SignValues>(SignTableFile, true); line->Create(name)) {
    line->key.Set(key);
    line->Post();
  }
}

// The private key goes first, the reverse of the order in which the files are made, so that a
// domain doesn't sign with a key whose record is gone.
void Interface::Remove(const std::string& name) const {
  for (const char* extension : {".private", ".txt"}) new axo_job::RemoveFile(File(name, extension));
  if (!tables_) return;
  // By the file, whatever the selector: a line that outlives its key holds the domain's mail up.
  for (const auto line = KeyTable::Get<KeyValues>(KeyTableFile, true); line->path.Locate(File(name, ".private"));)
    line->Delete();
  if (const auto line = SignTable::Get<SignValues>(SignTableFile, true); line->Find(name)) line->Delete();
}

void Interface::Set(tvo_api::Session& ses, const email::Domain& domain) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string name = domain->Name, record = File(name, ".txt");
  const std::string selector = GetDkimProp(name, "dkim_selector", "dkim"),
                    bits = GetDkimProp(name, "dkim_keylen", "1024");
  AXO_DEBUG(logger, "set dkim with selector %s and key length %s", selector.c_str(), bits.c_str());
  if (!IsSelector(selector)) throw axo_err::Value("dkim_selector", selector, "dkim_selector", "");
  // Must come before the first change to a file: after a kill this note is what leads to Repair
  // for the domain.
  tvo_api::NoteUnfinished("dkim", name);
  // Without a private key one is taken from the request or made. With one, the files stay if the
  // record begins with the selector; otherwise only its labels change, as from "old._domainkey IN"
  // to "new._domainkey IN".
  if (!axo_file::Exists(File(name, ".private"))) {
    if (const std::string saved = ses.Param("dkim_key"); !saved.empty())
      TakeKey(name, selector, bits, saved);
    else
      GenKey(name, selector, bits);
  } else if (const std::string text = axo_file::Read(record); !text.starts_with(selector + InZone)) {
    // The key stays, under the name that DNS is to have for it. Exim takes that from this file.
    if (const size_t end = text.find(InZone); end != std::string::npos)
      new axo_job::CreateFile(record, selector + text.substr(end), &secret_);
  }
  AddLines(name, selector);
  // Reads the file that the jobs above have written, so they must do their work at once and not at
  // commit.
  const std::string value = GetKeyData(record);
  if (value.empty()) return;
  Announce(ses, "dkim.autotxt", value);
  Announce(ses, "dkim_domkey", selector + InZone);
}

std::string Interface::Secret(const std::string& name) const {
  return axo_file::ReadE(File(name, ".private"));
}

std::pair<std::string, std::string> Interface::Record(const email::Domain& domain) const {
  const std::string name = domain->Name, record = File(name, ".txt");
  if (!axo_file::Exists(record)) return {};
  // GetKeyData encodes the text for the request's parameters; here it is wanted plain.
  return {GetDkimProp(name, "dkim_selector", "dkim") + InZone, str::url::Decode(GetKeyData(record))};
}

void Interface::Delete(tvo_api::Session& ses, const email::Domain& domain, std::string selector) const {
  const std::string name = domain->Name;
  // The selector comes from the domain's properties, so callers that clear or overwrite these must
  // do so afterwards, or the hooks would be told the wrong labels.
  if (selector.empty()) selector = GetDkimProp(name, "dkim_selector", "dkim");
  tvo_api::NoteUnfinished("dkim", name);
  Remove(name);
  AXO_DEBUG(logger, "dkim_selector to delete %s", selector.c_str());
  ses.SetParam("dkim.autotxt.delete", str::puny::Encode(name));
  ses.SetParam("dkim_domkey.delete", selector + InZone);
}

bool Interface::Adopt(const email::Domain& domain) const {
  const std::string key = File(domain->Name, ".private"), record = File(domain->Name, ".txt");
  if (!axo_file::Exists(key) || !axo_file::Exists(record)) return false;
  const std::string selector = str::CGetWord(axo_file::ReadE(record), InZone);
  const auto props = GetCache()->Get<tvo_db::EmailDomainProps>();
  props->Set(domain->Id, "dkim_selector", selector);
  props->Set(domain->Id, "dkim_keylen", KeyLength(key));
  // A selector that doesn't pass is stored all the same, but gets no lines in the tables.
  if (IsSelector(selector)) AddLines(domain->Name, selector);
  return true;
}

void Interface::Repair(const std::string& name) const {
  // Callers of Set hold this lock as well, so a workshop found below belongs to no run that is
  // still at work.
  email::Lock();
  for (axo_file::Dir dir(keys_); dir.Read();)
    if (dir.HasPrefix(Workshop)) axo_file::Remove(dir.FullName());
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  if (!domain->Name.Lookup(name) || !email::filter::IsOn(domain, "dkim")) return Remove(name);
  // It may name the key that was to come.
  if (tables_)
    if (const auto line = SignTable::Get<SignValues>(SignTableFile, true); line->Find(name)) line->Delete();
  if (Adopt(domain)) return;
  // The row says that the domain signs, but one of its files is missing: the rest goes, and the
  // switch is put off to match.
  Remove(name);
  email::filter::Switch(domain, "dkim", false);
}

void RegisterInterface(Interface* keys) {
  email::filter::Register(registered, keys, "DKIM management interface already created");
}

Interface* interface() {
  return email::filter::Registered(registered, "Try to use DKIM management interface before it was created");
}

}  // namespace dkim
