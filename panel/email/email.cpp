/*
 * Gives back-ends and filters their common access to mail's tables: finding boxes and domains,
 * storing lists, reading servers' files back and handling certificate files. A pass over a file
 * takes Lock, asks FileIsChanged, marks the rows it meets with a tag from NewTag and ends with
 * DeleteUnseen. Lists are compared with the stored rows first and rewritten as a whole only when
 * they differ. Certificate files and links are changed through jobs, and an update of a domain
 * relies on a Changing object that was made before the row was altered.
 */
#include <email/backend.h>
#include <email/email.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <sys/stat.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "email/private.h"

namespace email {
namespace {

using tvo_db::GetCache;
using tvopriv_email::Column;

// Set by the constructor of Changing and cleared by its destructor, so a thread may have one such
// object at a time. CleenUpCerts reads the former state through it.
thread_local const domain::Changing* changing = nullptr;

// Keeps the first of equal values and drops empty ones without sorting: "b", "", "a", "b" gives
// "b", "a".
StringVector Unique(const StringVector& values) {
  StringSet seen;
  StringVector once;
  for (const std::string& value : values) {
    if (!value.empty() && seen.insert(value).second) once.push_back(value);
  }
  return once;
}

// Ids grow as rows are added, so this order is the one in which the names were stored.
StringVector NamesOf(const std::string& table, const Box& box) {
  return Column("SELECT name FROM " + table + " WHERE email=" + box->Id + " ORDER BY id");
}

template <class Table>
void StoreNames(const Box& box, const StringVector& given) {
  const auto row = GetCache()->Get<Table>();
  const StringVector names = Unique(given);
  // The order counts as well: stored "a", "b" and given "b", "a" differ, and all rows are written
  // anew so that their ids follow the given order.
  if (names == NamesOf(row->name(), box)) return;
  row->DbDelete("email=" + box->Id);
  for (const std::string& name : names) {
    row->New();
    row->Email = box->Id;
    row->Name = name;
    row->Post();
  }
}

void StoreList(axo_db::Table& list, const StringVector& given) {
  const StringVector entries = Unique(given);
  if (entries == Column("SELECT name FROM " + list.name() + " ORDER BY id")) return;
  GetCache()->Query("DELETE FROM " + list.name());
  // The rows went by a plain query and not through this object, so what it has cached must go
  // before new rows are added.
  list.ClearCache(false);
  for (const std::string& entry : entries) {
    list.New();
    list.Name = entry;
    list.Post();
  }
}

}  // namespace

Domain GetDomain(int id) {
  return GetCache()->Get<tvo_db::EmailDomainTable>(str::Str(id));
}

Box GetBox(int id) {
  return GetCache()->Get<tvo_db::EmailTable>(str::Str(id));
}

bool IsMainAddress(const std::string& ip) {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  return !addresses.empty() && addresses.front() == ip;
}

std::string GetEmailName(const Box& box) {
  return box->Name + "@" + GetDomain(box->Domain)->Name;
}

std::shared_ptr<tvo_db::User> GetEmailOwner(const Box& box) {
  return GetCache()->Get<tvo_db::User>(GetDomain(box->Domain)->User.AsString());
}

bool FindByEmailName(const std::string& address, const Box& box, const Domain& domain) {
  std::string host = address;
  const std::string name = str::GetWord(host, '@');
  // Also without a domain the box's cursor must leave the row where it stood.
  const std::string id = domain->Name.Lookup(host) ? domain->Id.AsString() : "0";
  return box->DbFind("domain=? AND name=?", id, name);
}

bool FindByEmailName(const std::string& address, const Box& box) {
  return FindByEmailName(address, box, GetCache()->Get<tvo_db::EmailDomainTable>());
}

BoxesByDomain::BoxesByDomain() : box_(GetCache()->Get<tvo_db::EmailTable>()) {}

void BoxesByDomain::Assert(int domain_id) {
  // The ids are read once, the highest first, because Next takes them from the back: 9, 5, 3 is
  // walked as 3, 5, 9.
  left_ = Column("SELECT id FROM email WHERE domain=" + str::Str(domain_id) + " ORDER BY id DESC");
  Next();
}

void BoxesByDomain::Next() {
  while (!left_.empty()) {
    // A box deleted since the ids were read isn't found and is passed over, so the walk goes on
    // with the next id.
    const bool found = box_->Find(left_.back());
    left_.pop_back();
    if (found) return;
  }
  // At the end a new cursor that stands on no row makes Eof true; the constructor begins in the
  // same state.
  box_ = GetCache()->Get<tvo_db::EmailTable>();
}

StringVector GetAliases(const Box& box) {
  return NamesOf("email_alias", box);
}

StringVector GetForwards(const Box& box) {
  return NamesOf("email_forward", box);
}

void StoreAliases(const Box& box, const StringVector& names) {
  StoreNames<tvo_db::EmailAliasTable>(box, names);
}

void StoreForwards(const Box& box, const StringVector& addresses) {
  StoreNames<tvo_db::EmailForwardTable>(box, addresses);
}

std::string GetResponderAction(const Box& box) {
  return "\"|" + axo_cf::GetPath("email-responder") + " " + GetEmailName(box) + "\"";
}

// The value is trimmed even when the answer is false. The address and domain checks alter it only
// when they succeed.
bool WListValValid(std::string& value) {
  str::inpl::Trim(value);
  return test::Ip(value) || tvopriv_email::IsAddress(value) || tvopriv_email::IsDomain(value);
}

// A locked row: the database lets go of it with the transaction, and no second lock can come in the wrong order.
void Lock() {
  const auto row = GetCache()->Get<tvo_db::Source>();
  // The row is there after the first call that was ever committed; until then it is added below.
  // Its name has no ":", so it can't clash with the marks of FileIsChanged in the same table.
  if (row->DbFindForUpdate("name='email.lock'")) return;
  row->New();
  row->Name = "email.lock";
  row->Post();
}

bool FileIsChanged(const std::string& pass, const std::string& path) {
  struct stat file {};
  if (stat(path.c_str(), &file) != 0) return false;
  // This answer comes before the mark is touched, so a forced pass leaves the remembered time as
  // it was.
  if (axo_cf::FindOption("ForceRecache")) return true;
  // Nanoseconds in one number: 1700000000 seconds and 5 nanoseconds give 1700000000000000005,
  // which fits into 64 bits.
  const long long stamp = file.st_mtim.tv_sec * 1'000'000'000LL + file.st_mtim.tv_nsec;
  const auto mark = GetCache()->Get<tvo_db::Source>();
  const std::string name = pass + ":" + path;
  if (mark->DbFind("name=?", name)) {
    // Any other time counts as a change, also an earlier one, as when an old copy was put back.
    // DisableCacheCheck silences only files that have a mark; a file met for the first time is
    // still reported.
    if (static_cast<long long>(mark->Mtime) == stamp || axo_cf::FindOption("DisableCacheCheck")) return false;
  } else {
    mark->New();
    mark->Name = name;
  }
  mark->Mtime = stamp;
  mark->Post();
  return true;
}

int NewTag() {
  // Setting the lowest bit makes the tag odd and so never 0: 6 becomes 7, and 0 becomes 1.
  return str::Random<int>() | 1;
}

void DeleteUnseen(axo_db::CustomTable& table, int tag, const std::string& path, const std::string& condition) {
  // The condition narrows only the rows to be deleted; a seen row counts wherever it is in the
  // table. A condition with OR needs its own parentheses, since it is joined by AND.
  const std::string seen = "tag = " + str::Str(tag), unseen = "tag != " + str::Str(tag) + " AND " + condition;
  const auto has = [&](const std::string& which) {
    return !GetCache()->Query("SELECT 1 FROM " + table.name() + " WHERE " + which + " LIMIT 1")->Eof();
  };
  // This comes before the deletion, so a lost file costs no rows. When there is nothing to delete,
  // an empty file passes.
  if (has(unseen) && !has(seen)) throw Fail("file_empty", path);
  table.DbDelete(unseen);
}

bool FindOrAdoptDomain(const std::string& name, const Domain& domain) {
  if (domain->Name.Lookup(name)) return true;
  const std::string owner = tvopriv_email::OwnerIn("domain", name);
  if (owner.empty()) return false;
  // The row is only begun here: the caller fills in the rest and posts it.
  domain->New();
  domain->Name = name;
  domain->User.Set(owner);
  return true;
}

void StoreWhitelist(const StringVector& entries) {
  StoreList(*GetCache()->Get<tvo_db::EmailWhitelist>(), entries);
}

void StoreBlacklist(const StringVector& entries) {
  StoreList(*GetCache()->Get<tvo_db::EmailBlacklist>(), entries);
}

namespace domain {

// Both values are copies, so they stay as they were while the row changes.
Changing::Changing(const Domain& domain)
    : alias(domain->Secure ? domain->SecureAlias.AsString() : ""), cert(domain->SslName) {
  changing = this;
}

Changing::~Changing() {
  changing = nullptr;
}

bool IsAliasOfAnother(const Domain& domain) {
  return !Column("SELECT id FROM emaildomain WHERE secure='on' AND secure_alias=? AND name!=?", domain->Name,
                 domain->Name)
              .empty();
}

// On "update" it acts only within the life of a Changing object, and only if the alias or the
// certificate differs from what that holds. The files lie under the former alias, so that one is
// used: after a change from "mail.a.com" to "pop.a.com" those of "mail.a.com" go. A domain that
// wasn't secure before has none to remove.
void CleenUpCerts(const Domain& domain, const std::string& action, const std::string& server) {
  std::string alias = domain->Secure ? domain->SecureAlias.AsString() : "";
  if (action == "update") {
    if (!changing || (changing->alias == alias && domain->SslName == changing->cert)) return;
    alias = changing->alias;
  }
  if (alias.empty()) return;
  StringSet names = {alias};
  // The domain's own name has files too, but they stay while another secure domain uses that name
  // as its alias.
  if (!IsAliasOfAnother(domain)) names.insert(domain->Name);
  // Dovecot's file goes with its links: it doesn't start while one of them leads nowhere.
  const struct {
    const char *server, *folder, *extension;
  } files[] = {{"exim", "exim-certdir", ".crt"},
               {"exim", "exim-certdir", ".key"},
               {"dovecot", "dovecot-certconf", ".conf"},
               {"dovecot", "dovecot-ssl-certs", ".crt"},
               {"dovecot", "dovecot-ssl-certs", ".key"}};
  for (const auto& file : files) {
    const std::string folder = axo_cf::GetPath(file.folder);
    if (server != file.server || folder.empty()) continue;
    for (const std::string& name : names) new axo_job::RemoveFile(axo_file::ConcatPath(folder, name + file.extension));
  }
  new axo_job::CallOnCommit(server + ".reload", "");
}

std::string CreateSymbLink(const std::string& name, const std::string& folder, const std::string& file,
                           const std::string& extension) {
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(folder, &closed);
  const std::string link = axo_file::ConcatPath(folder, name + extension);
  // A relative target would be resolved from the link's folder and not from the current one, so it
  // is made absolute first.
  new axo_job::SymLink(file.starts_with('/') ? file : axo_file::ConcatPath(axo_file::GetCurrentDir(), file), link);
  return link;
}

}  // namespace domain
}  // namespace email

namespace tvopriv_email {

std::string OwnerIn(const std::string& table, const std::string& name) {
  StringVector tables;
  tvo_db::GetCache()->GetTableList(tables);
  // The table may be absent, and a query on it would fail; then nobody owns the name.
  if (std::ranges::find(tables, table) == tables.end()) return {};
  const StringVector owners = Column("SELECT users FROM " + table + " WHERE name=?", name);
  return owners.empty() ? "" : owners.front();
}

// The ordinary check lets reverse zones pass, and with them a "/".
bool IsDomain(std::string& value) {
  // The check runs on a copy, so a refused value stays as the caller gave it. The list below has
  // only lower-case letters and no "_".
  std::string name = value;
  if (!test::Domain(name) || name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789.-") != std::string::npos)
    return false;
  value = name;
  return true;
}

// The ordinary check keeps "|", "/" and ":" out, by which a target would be a command or a file.
bool IsAddress(std::string& value) {
  std::string address = value;
  // A leading "-" could be taken for an option on a command line, and a shell runs what stands
  // between backticks.
  if (!test::Email(address) || address.starts_with('-') || address.find('`') != std::string::npos) return false;
  // The position of "@" is the length of the name before it: 64 characters pass, 65 don't. Without
  // an "@" the position is the largest number there is, so that is refused too.
  if (address.find('@') > 64 || !test::Const<&IsDomain>(str::CRGetWord(address, '@'))) return false;
  value = address;
  return true;
}

}  // namespace tvopriv_email
