// The table, and how it keeps in step with the store of certificates and with backups.
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <plugins/letsencrypt/letsencrypt.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace letsencrypt {
namespace {

using tvo_api::Session;
using tvo_db::GetCache;
using tvo_db::Sql;

std::string UserId(const std::string& name) {
  const auto user = tvo_db::UserByName(name);
  return user->Id.AsString();
}

// Anybody can add a mail domain, and every site answers every challenge: that must not get him the certificate of
// somebody else's site, or of the server.
bool IsStrangers(const std::string& user_id, const std::string& name) {
  // Goes up from the name itself, a label at a time: for "mail.shop.example.com" it asks about
  // that name, then "shop.example.com", then "example.com". The nearest name that belongs to a
  // site decides. If that site is the user's own the search ends, but the name may still be the
  // server's.
  for (std::string above = name; !above.empty() && tvo_api::HasAction(Site); str::GetWord(above, '.')) {
    const auto holder = GetCache()->Query(
        "SELECT w.users FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain WHERE a.name=?", above);
    if (!holder->Eof()) {
      if (holder->AsString(0) != user_id) return true;
      break;
    }
  }
  return tvo_api::IsServersName(name);
}

/// The row of the certificate that a call to the store names.
bool FindChosen(const Session& ses, const Cert& cert) {
  // A user's call names the certificate alone, the others put the owner and the Separator before
  // it. GetWord cuts the owner off, so "name" is the bare name only after the next line.
  std::string name = ses.Param("elid");
  const std::string owner = ses.auth.level() == axo_access::User ? ses.auth.name() : str::GetWord(name, Separator);
  return cert->FindCert(owner, name);
}

// Adds to the list of certificates how their orders stand. The marks are gathered from the table
// first and then matched to the list's elements by key, so a certificate without a row here gets
// none.
struct EventMarks : tvo_api::Event {
  EventMarks() : Event("sslcert", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    const bool own = ses.auth.level() == axo_access::User;
    std::map<std::string, StringVector> marks;  // by the list's keys
    bool comes = false;
    // A mere user gets only his own rows. For others the query has no such limit, but marks whose
    // key isn't in the list are dropped.
    const auto row = GetCache()->Query(
        "SELECT u.name, l.cert_name, l.verified, l.can_renew, l.failures FROM letsencrypt_ssl l "
        "JOIN users u ON u.id=l.users" +
        (own ? Sql(" WHERE u.id=?", ses.auth.ext("id")) : ""));
    for (; !row->Eof(); row->Next()) {
      // Must be built just as the list builds its keys: the bare name for a user, the owner,
      // Separator and name for others. Otherwise no mark finds its element.
      auto& its = marks[(own ? "" : row->AsString(0) + Separator) + row->AsString(1)];
      its.push_back(row->AsString(2) == "on" ? "letsencrypt" : "letsencrypt_verifying");
      if (row->AsString(3) != "on") its.push_back("letsencrypt_norenew");
      const bool failed = str::Int(row->AsString(4)) > 0;
      if (failed) its.push_back("letsencrypt_failed");
      // A failed order doesn't count as coming, so it doesn't keep the page updating itself.
      comes |= !failed && row->AsString(2) != "on";
    }
    if (const auto page = ses.xml.GetNode("/doc/metadata"); comes && page) page.SetProp("autoupdate", "5");
    for (const auto& key : ses.xml.GetNodes("/doc/elem/key"))
      for (const std::string& mark : marks[key.Str()]) key.Parent().AppendChild(mark, "on");
  }
};

// Runs after the store has deleted a certificate and removes its row, so that no order is left for
// something that is gone. Certificates that didn't come from here have no row and are passed over.
struct EventDelete : tvo_api::Event {
  EventDelete() : Event("sslcert.delete.one", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    const Cert cert = GetCursor();
    if (!FindChosen(ses, cert)) return;
    cert->ClearFailures();
    cert->Delete();
  }
};

// Follows a certificate to its new owner and name. The row is still found by the old ones, and
// ClearFailures runs while they are in it.
struct EventChown : tvo_api::Event {
  EventChown() : Event("sslcert.chown", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    const Cert cert = GetCursor();
    if (!FindChosen(ses, cert)) return;
    cert->ClearFailures();
    cert->User.Set(UserId(ses.Param("new_owner")));
    cert->CertName = ses.Param("new_name");
    cert->Post();
  }
};

// ---- Backups

constexpr const char* Record[] = {"cert_name",    "domain_name", "csr_req",   "acme_key", "modulus", "verified",
                                  "time_started", "check_type",  "can_renew", "aliases",  "kind"};

// The record holds a private key, so a reseller has no way to it.
constexpr axo_access::AccessMask OwnerOrAdmin = 1u << axo_access::User | axo_access::AccessAdmin;

// A user can only mean himself: a user_name that he sends is ignored. An administrator has to name
// the owner.
std::string BackupOwner(const Session& ses) {
  return ses.auth.level() == axo_access::User ? ses.auth.name() : ses.Param("user_name");
}

// Builds the key in the form in which the caller's own list has it, as EventMarks does.
void RequireSeenCert(const Session& ses, const std::string& owner, const std::string& name) {
  tvo_api::RequireSeen(ses, "sslcert", ses.auth.level() == axo_access::User ? name : owner + Separator + name);
}

// Hands out the fields of Record and no others. How the last order went and what it was to replace
// are left out, as they mean nothing after a restore.
struct BackupGet : tvo_api::ConstAction {
  BackupGet() : ConstAction("letsencrypt.backup.get", OwnerOrAdmin) {}

  void Execute(Session& ses) const override {
    const Cert cert = GetCursor();
    const std::string owner = BackupOwner(ses), name = ses.Param("cert_name");
    if (!cert->FindCert(owner, name)) throw axo_err::Missed("sslcert", name);
    RequireSeenCert(ses, owner, name);
    ses.NewNode("backup");
    for (const char* field : Record) ses.AddChildNode(field, cert->FieldByName(field)->AsString());
  }
};

/// Each order asks anew whose the names are; only the server's own are no mere user's to name.
struct BackupSet : tvo_api::Action {
  BackupSet() : Action("letsencrypt.backup.set", OwnerOrAdmin) {}

  void Execute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const std::string owner = BackupOwner(ses), name = ses.Param("cert_name"), user = UserId(owner);
    // The record only accompanies a certificate, so the certificate itself has to be restored
    // first.
    if (!IsInStore(owner, name)) throw axo_err::Missed("sslcert", name);
    RequireSeenCert(ses, owner, name);
    const Cert cert = GetCursor();
    const bool is_known = cert->FindCert(owner, name);
    if (is_known && ses.Checked("backup2")) return ses.Ok();  // what it covers, and whether it is renewed, stays
    if (!is_known) {
      cert->New();
      cert->User.Set(user);
    }
    // Read before the loop overwrites Aliases. For a new row it is empty, so none of the server's
    // names counts as held already.
    const std::string held = cert->Aliases;
    for (const char* field : Record) {
      // The shift binds more tightly than the comparison: the limit is 65536 bytes for each field.
      if (ses.Param(field).size() > 64 << 10) throw axo_err::Value(field, "");  // a request's body can have gigabytes
      cert->FieldByName(field)->Set(ses.Param(field));
    }
    // The loop has stored these two as the raw texts of the request; here they are set again as
    // flags.
    cert->Verified = ses.Checked("verified");
    cert->CanRenew = ses.Checked("can_renew");
    if (cert->Aliases == "") cert->Aliases = cert->DomainName.AsString();
    auto names = str::Split<StringVector>(cert->Aliases, " ");
    // The names come from the request, so those of the panel are taken out here, unless the row
    // held them before or the caller may give them.
    DropServersNames(ses, held, names);
    cert->Aliases = str::Join(names, " ");
    // An import doesn't tell the kind.
    if (cert->Kind != Site && cert->Kind != Mail) {
      // Mail only if the owner has a mail domain of that name and no site. With both, or with
      // neither, it is taken for a site's.
      const bool mail =
          OwnNames(user, Site, cert->DomainName).empty() && !OwnNames(user, Mail, cert->DomainName).empty();
      cert->Kind = mail ? Mail : Site;
    }
    cert->Post();
    ses.Ok();
  }
};

/// In the older backups the record lies beside the certificate's texts.
struct EventDump : tvo_api::Event {
  // Writes the same fields as BackupGet into the dump of the certificate. Without a row the dump
  // stays as it is.
  EventDump() : Event("sslcert.dump", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    const Cert cert = GetCursor();
    std::string name = ses.Param("name");
    str::GetWord(name, Separator);
    if (!cert->FindCert(ses.Param("owner"), name)) return;
    const auto data = ses.xml.GetNode("/doc/data");
    for (const char* field : Record) data.AppendChild(field, cert->FieldByName(field)->AsString());
  }
};

// The counterpart of EventDump: cert_name is among the fields that it writes, so its presence
// tells that the backup has a record. The event runs after the certificate is restored, which
// BackupSet requires.
struct EventRestore : tvo_api::Event {
  EventRestore() : Event("restore.sslcert", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.Has("cert_name")) backup2::OldPart(ses).Send("letsencrypt.backup.set");
  }
};

// Registers the table that GetCursor opens, the parameter for the authority's directory, and all
// actions and events of the plugin.
TVO_MODULE(letsencrypt, "letsencrypt_challenge periodic") {
  axo_cf::AddParam(DirectoryParam, DefaultDirectory);
  GetCache()->Register<CertTable>();
  MakeForm();
  MakeOrders();
  new EventMarks;
  new EventDelete;
  new EventChown;
  new BackupGet;
  new BackupSet;
  new EventDump;
  new EventRestore;
}

}  // namespace

CertTable::CertTable()
    : IdTable("letsencrypt_ssl"),
      User(this, "users", "users", axo_db::ReferenceType::Cascade),
      CertName(this, "cert_name", 255),
      Kind(this, "kind", 16),
      DomainName(this, "domain_name", 255),
      Aliases(this, "aliases"),
      AcmeKey(this, "acme_key", tvo_db::GetPrivateKey()),
      CsrReq(this, "csr_req"),
      Modulus(this, "modulus"),
      Verified(this, "verified"),
      TimeStarted(this, "time_started", 64),
      CheckType(this, "check_type", 64),
      CanRenew(this, "can_renew"),
      Awaited(this, "awaited"),
      Replaces(this, "replaces", 255),
      Failures(this, "failures"),
      NextTry(this, "next_try"),
      Reason(this, "reason", 32),
      Detail(this, "detail") {
  // An owner has at most one row for a name, which lets FindCert take the pair as a key. Two
  // owners may use the same name.
  AddIndex(axo_db::IndexType::Unique, User, CertName);
}

// Leaves the cursor on the row that it finds. The values follow the order of the question marks,
// so the name comes before the owner.
bool CertTable::FindCert(const std::string& owner, const std::string& name) {
  return DbFind("cert_name=? AND users IN (SELECT id FROM users WHERE name=?)", name, owner);
}

std::string CertTable::OwnerName() const {
  return GetCache()->Get<tvo_db::User>(User.AsString())->Name;
}

// The cursor has to be set by FindCert or DbFind, or by New, before its fields mean anything.
Cert GetCursor() {
  return GetCache()->Get<CertTable>();
}

// Asks the store itself, not the table here, so it also knows certificates that were made or
// uploaded by hand. The exact key decides, whatever else the filter lets through.
bool IsInStore(const std::string& owner, const std::string& name) {
  const auto list = tvo_api::InternalCall("sslcert", StringMap{{"filter", "on"}, {"owner", owner}, {"name", name}});
  return bool(list.GetNode("/doc/elem[key=" + axo_xml::EscapePropValue(owner + Separator + name) + "]"));
}

// The names that a certificate for this domain may cover by the user's own right, the domain
// itself first. The list is empty if he has no such domain, and for mail also if all names turn
// out to be somebody else's.
StringVector OwnNames(const std::string& user_id, const std::string& kind, const std::string& domain) {
  if (!tvo_api::HasAction(kind)) return {};
  const std::string his = Sql(" WHERE d.name=? AND d.users=?", domain, user_id);
  // The LEFT JOIN gives a site without aliases one row with an empty name. So no row at all means
  // that there is no such site, and not that it has no aliases.
  const auto row = GetCache()->Query(
      kind == Site
          ? "SELECT a.name FROM webdomain d LEFT JOIN webdomain_alias a ON a.webdomain=d.id" + his + " ORDER BY a.id"
          : "SELECT d.secure_alias FROM emaildomain d" + his);
  if (row->Eof()) return {};
  StringVector names = {domain};
  for (; !row->Eof(); row->Next()) {
    std::string name = row->AsString(0);
    // A mail domain without an alias of its own for secure connections gets the name that the
    // panel has mail programs use.
    if (name.empty() && kind == Mail) name = tvo_api::MailProgramsName(domain);
    // No file on a web server proves the right to a wildcard.
    if (!name.empty() && name != domain && !name.starts_with('*')) names.push_back(name);
  }
  if (kind == Mail) std::erase_if(names, [&user_id](const std::string& name) { return IsStrangers(user_id, name); });
  return names;
}

// One certificate can serve several sites of its owner. To the domain's own names this adds those
// of his other sites that use it and that it covers already, so that ordering it again doesn't
// take them away.
StringVector HeldNames(const CertTable& cert) {
  StringVector names = OwnNames(cert.User, cert.Kind, cert.DomainName);
  if (!tvo_api::HasAction(Site)) return names;
  const auto covered = str::Split<StringSet>(cert.Aliases, " ");
  const auto row = GetCache()->Query(
      "SELECT a.name FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain "
      "WHERE w.secure='on' AND w.users=? AND w.ssl_cert=?",
      cert.User, cert.CertName);
  for (; !row->Eof(); row->Next())
    if (const std::string name = row->AsString(0); covered.contains(name) && !std::ranges::count(names, name))
      names.push_back(name);
  return names;
}

// Takes the panel's own names out of the list unless the caller may give them. Names in "held"
// stay: a certificate that covers one already can be ordered again by its owner.
void DropServersNames(const Session& ses, const std::string& held, StringVector& names) {
  if (tvo_api::MayGiveServersName(ses)) return;
  const auto kept = str::Split<StringSet>(held, " ");
  std::erase_if(names, [&](const std::string& name) { return !kept.contains(name) && tvo_api::IsPanelsName(name); });
}

// Empty if the domain has no HTTPS or doesn't exist. The form takes an empty result as leave to
// put the new certificate in at once.
std::string UsedCert(const std::string& kind, const std::string& domain) {
  const std::string column = kind == Site ? "ssl_cert" : "ssl_name";
  const auto row = GetCache()->Query("SELECT " + column + " FROM " + kind + " WHERE secure='on' AND name=?", domain);
  return row->Eof() ? "" : row->AsString(0);
}

// The parameters for the edit action of the site or mail domain, submitted in the owner's name.
// They name only the switch for HTTPS and the certificate, whose field is called the same as the
// column in UsedCert. Callers can add to the map, as the form does with "hsts".
StringMap UseParams(const CertTable& cert) {
  return {{"sok", "ok"},
          {"su", cert.OwnerName()},
          {"elid", cert.DomainName},
          {"secure", "on"},
          {cert.Kind == Site ? "ssl_cert" : "ssl_name", cert.CertName}};
}

}  // namespace letsencrypt
