// The form that orders a certificate for a site or a mail domain, or orders it again.
#include <core/ssl/plugin_letsencrypt.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/letsencrypt/letsencrypt.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace letsencrypt {
namespace {

using tvo_api::Session;
using tvo_db::GetCache;
using tvo_db::Sql;

constexpr size_t MostNames = 100;  // that authorities put into one certificate

std::string Readable(const std::string& names) {
  auto words = str::Split<StringVector>(names, " ");
  for (std::string& word : words) word = str::puny::TryDecode(word).value_or(word);
  return str::Join(words, " ");
}

/// The condition on a table of domains for those that the caller may choose.
std::string Reached(const Session& ses) {
  if (ses.auth.level() < axo_access::Admin) return Sql("users=?", ses.auth.ext("id"));
  return "users IN (SELECT id FROM users WHERE " + tvo_api::IsSeenUser(ses, "name") + ")";
}

/// What the field "domain" names: a site by its name, a mail domain by its name behind an "@".
struct Domain {
  Domain(const Session& ses, const std::string& choice)
      : kind(choice.starts_with('@') ? Mail : Site), name(choice.substr(kind == Mail)) {
    name = str::puny::TryEncode(name).value_or(name);
    if (!tvo_api::HasAction(kind)) throw axo_err::Missed("domain", name);
    const auto row = GetCache()->Query("SELECT users FROM " + kind + " WHERE name=? AND " + Reached(ses), name);
    if (row->Eof()) throw axo_err::Missed("domain", name);
    user = row->AsString(0);
    uses = UsedCert(kind, name);
    cert->DbFind("users=? AND kind=? AND domain_name=?", user, kind, name);
  }

  StringVector Names(const Session& ses) const {
    StringVector names = cert->Eof() ? OwnNames(user, kind, name) : HeldNames(*cert);
    std::string held = cert->Eof() ? "" : cert->Aliases.AsString();
    // A server can be called just "mail". Its full name is then also the one by which mail programs ask for the domain.
    if (kind == Mail && !tvo_api::IsAbovePanelsName(name)) held += " mail." + name;
    DropServersNames(ses, held, names);
    return names;
  }

  const std::string kind;
  std::string name, user;
  std::string uses;               // the certificate that it has now
  const Cert cert = GetCursor();  // of an earlier order, if there was one
};

std::string ChosenNames(const Session& ses, const Domain& domain) {
  const StringVector own = domain.Names(ses);
  StringVector names;
  for (const std::string& typed : str::Listed(ses.Param("aliases"))) {
    const std::string name = str::Lower(str::puny::TryEncode(typed).value_or(typed));
    if (!std::ranges::count(own, name))
      throw axo_err::Error("letsencrypt", "foreign", typed).add_param("input", "aliases");
    if (!std::ranges::count(names, name)) names.push_back(name);
  }
  if (names.empty()) names = own;
  if (names.empty()) throw axo_err::Error("letsencrypt", "foreign", Readable(domain.name));
  if (names.size() > MostNames)
    throw axo_err::Error("letsencrypt", "many", str::Str(MostNames)).add_param("input", "aliases");
  return str::Join(names, " ");
}

// One that the owner has made himself is not to be replaced.
std::string FreeCertName(const std::string& owner, const Domain& domain) {
  const std::string base = Readable(domain.name) + (domain.kind == Site ? "_le" : "_mail_le");
  std::string name = base;
  for (int n = 2; IsInStore(owner, name) || GetCursor()->FindCert(owner, name); ++n) name = base + str::Str(n);
  return name;
}

class OrderForm : public tvo_api::FormAction {
 public:
  OrderForm() : FormAction("letsencrypt.generate", 1u << axo_access::User | axo_access::AccessAdmin) {}

  /// The list of sites opens it with a site.
  void Get(Session& ses, const std::string& elid) const override {
    std::string choice = elid;
    ses.NewSelect("domain");
    for (const std::string& kind : {Site, Mail}) {
      if (!tvo_api::HasAction(kind)) continue;
      const std::string sign = kind == Mail ? "@" : "";
      const auto row = GetCache()->Query("SELECT name FROM " + kind + " WHERE " + Reached(ses) + " ORDER BY name_idn");
      for (; !row->Eof(); row->Next()) {
        ses.AddChildNode("val", sign + Readable(row->AsString(0))).SetProp("key", sign + row->AsString(0));
        if (choice.empty()) choice = sign + row->AsString(0);
      }
    }
    if (choice.empty()) {
      ses.xml.RemoveNodes("/doc/metadata/form/field");
      if (const auto form = ses.xml.GetNode("/doc/metadata/form")) form.SetProp("nosubmit", "yes");
      ses.NewBanner("no_domain", Session::Banner::Info);
      return;
    }
    ses.NewNode("domain", choice);
    const std::string directory = axo_cf::GetParam(DirectoryParam);
    ses.NewNode("terms",
                directory == DefaultDirectory ? "Let's Encrypt, https://letsencrypt.org/repository/" : directory);
    SetValues(ses, "domain", choice);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field != "domain") return;
    const Domain domain(ses, value);
    const Cert& cert = domain.cert;
    ses.NewNode("aliases", Readable(str::Join(domain.Names(ses), " ")));
    ses.NewNode("can_renew", str::OnOff(cert->Eof() || cert->CanRenew));
    const bool failed = !cert->Eof() && cert->Failures > 0;
    ses.NewNode("failed", str::OnOff(failed));
    const auto reason =
        failed ? ses.xml.GetNode("/doc/messages/msg[@name='" + cert->Reason + "']") : axo_xml::XmlNode();
    ses.NewNode("failure", failed ? str::Append(reason ? reason.Str() : "", cert->Detail, "\n\n") : "");
  }

  void Set(Session& ses, const std::string& elid) const override {
    const Domain domain(ses, ses.Has("domain") ? ses.Param("domain") : elid);
    const auto user = GetCache()->Get<tvo_db::User>(domain.user);
    const std::string owner = user->Name, names = ChosenNames(ses, domain);
    if (tvo_limit::GetLimit(user, "ssl") != "on") throw axo_err::Error("letsencrypt", "not_allowed");

    const Cert& cert = domain.cert;
    const std::string name = cert->Eof() ? FreeCertName(owner, domain) : cert->CertName.AsString();
    const bool stand_by = !IsInStore(owner, name);
    if (stand_by) plugin_letsencrypt::CreateSelfsigned(ses, owner, name, "", names);
    if (cert->Eof()) {
      cert->New();
      cert->User.Set(domain.user);
      cert->CertName = name;
      cert->Kind = domain.kind;
      cert->DomainName = domain.name;
      cert->CheckType = "http-01";
      cert->CanRenew = true;
    }
    if (ses.Has("can_renew")) cert->CanRenew = ses.Checked("can_renew");
    if (stand_by || cert->Aliases != names) cert->Verified = false;
    cert->Aliases = names;
    // Authorities issue only a few for the same names, so one that is good is not asked for again.
    const bool order = !cert->Verified || cert->Failures > 0 || IsEnding(*cert);
    cert->Awaited = order && !domain.uses.empty() && domain.uses != name;
    cert->Replaces = domain.uses;
    cert->Post();
    // A domain that has a certificate keeps it until there is a better one.
    StringMap use = UseParams(*cert);
    // A program that was set up without HTTPS, as some shops, leads visitors back to HTTP: HSTS would make that a
    // circle.
    if (domain.uses.empty() && domain.kind == Site) use["hsts"] = "off";
    if (domain.uses.empty() || (!order && domain.uses != name)) tvo_api::Submit(ses, domain.kind + ".edit", use);
    if (order) StartOrder(*cert, true);
    ses.Ok(Session::OkList, "sslcert");  // which tells how the order goes
  }
};

}  // namespace

void MakeForm() {
  new OrderForm;
}

}  // namespace letsencrypt
