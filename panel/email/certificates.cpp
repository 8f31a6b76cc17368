// A mail domain's own certificate. It is one of its owner's, and the store of those is reached by its functions.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/ssl_replace.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

using tvo_db::GetCache;

const std::string Separator = "%#%";  // between owner and name in the store's keys
const std::string SelfSigned = "selfsigned";
const std::string Secured = " FROM emaildomain d JOIN users u ON u.id=d.users WHERE d.secure='on'";

/// The names that each covers, by its own.
StringMap CertificatesOf(const Session& ses, const std::string& owner) {
  StringMap certs;
  const auto list = tvo_api::InternalCall(ses, "sslcert", StringMap{{"su", owner}, {"filter", "off"}});
  for (const auto& row : list.GetNodes("/doc/elem[info][type!='request']")) certs[row.Text("name")] = row.Text("info");
  return certs;
}

/// The ids of the domains that use one.
StringVector UsersOf(const std::string& owner, const std::string& cert) {
  return Column("SELECT d.id" + Secured + " AND u.name=? AND d.ssl_name=?", owner, cert);
}

// Whoever has the alias shows his certificate to all who ask for that name. It is a file's name too.
std::string FreeAlias(const Session& ses, const Domain& domain) {
  std::string alias = str::Trim(Sent(ses, "secure_alias", domain->SecureAlias));
  if (alias.empty()) alias = tvo_api::MailProgramsName(domain->Name);
  if (!IsDomain(alias) || !("." + alias).ends_with("." + domain->Name))
    throw axo_err::Value("secure_alias", alias, "mail_alias", "");
  if (tvo_api::IsServersName(alias)) throw axo_err::Error("emaildomain", "alias_taken", alias);
  if (!Column("SELECT d.id" + Secured + " AND d.secure_alias=? AND d.name!=?", alias, domain->Name).empty())
    throw axo_err::Error("emaildomain", "alias_taken", alias);
  for (std::string name = alias; domain->Name != name; str::GetWord(name, '.')) {
    if (const std::string other = OwnerIn("emaildomain", name); !other.empty() && other != domain->User.AsString())
      throw axo_err::Error("emaildomain", "foreign", name);
  }
  return alias;
}

// It is called like the alias. One of that name that is left from before serves again, unless it ends soon.
std::string MakeSelfSigned(const Session& ses, const Domain& domain, const StringMap& certs) {
  const std::string owner = GetOwner(domain)->Name;
  std::string name = str::puny::Decode(domain->SecureAlias);
  if (certs.contains(name) && !sslcert::EndsSoon(owner, name)) return name;
  name = sslcert::GetSelfsignedCertName(name, owner);
  StringMap params = {{"su", owner},
                      {"end_date", sslcert::SelfsignedEndDate()},
                      {"crttype", SelfSigned},
                      {"name", name},
                      {"domain", domain->SecureAlias},
                      {"email", "postmaster@" + domain->Name}};
  for (const char* unknown : {"code", "state", "city", "org", "department"}) params[unknown] = "XX";
  tvo_api::Submit(ses, "sslcert.add", params);
  return name;
}

/// A certificate that a domain uses is not deleted.
struct EventUseCount : tvo_api::Event {
  EventUseCount() : Event("sslcert.delete.one", "email.usecount", After, "") {}

  void BeforeExecute(Session& ses) const override {
    std::string name = ses.Param("elid");
    const std::string owner = ses.auth.level() == axo_access::User ? ses.auth.name() : str::GetWord(name, Separator);
    const long others = std::clamp(str::Int(ses.Param("use_count")), 0L, 1'000'000L);
    ses.SetParam("use_count", str::Str(others + std::ssize(UsersOf(owner, name))));
  }
};

struct EventList : tvo_api::Event {
  EventList() : Event("sslcert", "email.uses", After, "") {}

  void AfterExecute(Session& ses) const override {
    std::map<std::string, StringMap> domains;  // by owner and certificate
    for (const auto row = GetCache()->Query("SELECT u.name, d.ssl_name, d.name" + Secured + " AND " + Managed(ses));
         !row->Eof(); row->Next())
      str::inpl::Append(domains[row->AsString(0)][row->AsString(1)], row->AsString(2), " ");
    if (domains.empty()) return;
    for (const auto& cert : ses.xml.GetNodes("/doc/elem[name]")) {
      const std::string owner = ses.auth.level() == axo_access::User ? ses.auth.name() : cert.Text("owner");
      const std::string names = domains[owner][cert.Text("name")];
      if (names.empty()) continue;
      const auto active = cert.FindNode("active");
      (active ? active : cert.AppendChild("active")).SetContent("on");
      cert.AppendChild("emaildomains", names);
    }
  }
};

struct EventLimit : tvo_api::Event {
  EventLimit() : Event("ssl.limit", "email", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto count = GetCache()->Query("SELECT COUNT(*)" + Secured + " AND u.name=?", ses.Param("elid"));
    ses.GetNode("ssl_limit").AppendChild("emaildomain", count->Str());
  }
};

/// The servers get a renewed certificate anew: Exim has copies, and the chain may lie in another file now.
struct EventRenewed : tvo_api::Event {
  explicit EventRenewed(const std::string& func) : Event(func, "email.renewed", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!Changes(ses)) return;
    for (const std::string& id : UsersOf(ses.Param("user"), ses.Param("ssl_cert"))) {
      BeginChange();
      const auto domain = email::GetDomain(static_cast<int>(str::Int(id)));
      // It may no longer cover the domain's own name, whose links would lead nowhere: Dovecot wouldn't start.
      email::domain::CleenUpCerts(domain, "delete", "dovecot");
      ShowCertificate(domain);
    }
  }
};

}  // namespace

void OfferCertificates(Session& ses, const std::string& owner) {
  const auto user = GetCache()->Get<tvo_db::User>();
  if (ses.auth.level() == axo_access::User && user->Name.Lookup(owner) &&
      StringSet{"0", "off"}.contains(tvo_limit::GetLimit(user, "ssl"))) {
    for (const char* field : {"secure", "secure_alias", "ssl_name"}) RemoveField(ses, field);
    return;
  }
  ses.NewSelect("ssl_name");
  ses.AddChildNode("msg", SelfSigned);
  if (owner.empty()) return;
  for (const auto& [name, covered] : CertificatesOf(ses, owner))
    ses.AddChildNode("val", covered == name ? name : name + " (" + covered + ")").SetProp("key", name);
}

void SetCertificate(const Session& ses, const Domain& domain) {
  // A page that was open while another certificate came would bring the former one back, or none.
  const std::string shown = Sent(ses, "ssl_name_was", domain->SslName);
  if (!ses.Checked("secure") && shown != domain->SslName.AsString()) return;
  const bool was_secure = domain->Secure;
  if (ses.Has("secure")) domain->Secure = ses.Checked("secure");
  if (!domain->Secure) {
    domain->SslName = "";
    return;
  }
  if (!was_secure || domain->SecureAlias != Sent(ses, "secure_alias", domain->SecureAlias))
    domain->SecureAlias = FreeAlias(ses, domain);
  std::string name = Sent(ses, "ssl_name", domain->SslName);
  if (was_secure && (domain->SslName == name || shown == name)) return;
  const StringMap certs = CertificatesOf(ses, GetOwner(domain)->Name);
  if (name.empty() || name == SelfSigned) {
    name = MakeSelfSigned(ses, domain, certs);
  } else if (!certs.contains(name)) {
    throw axo_err::Value("ssl_name", name, "mail_certificate", "");
  }
  domain->SslName = name;
}

CertificateFiles GetCertificateFiles(const Domain& domain) {
  const auto reply =
      tvo_api::InternalCall("sslcert.edit", StringMap{{"elid", GetOwner(domain)->Name + Separator + domain->SslName}});
  const auto path = [&reply](const std::string& role) {
    const auto node = reply.GetNode("/doc/" + role);
    return node ? node.Str() : std::string();
  };
  return {path(path("ssl_crtbundle").empty() ? "ssl_crt" : "ssl_crtbundle"), path("ssl_key"),
          str::Split<StringSet>(path("subject_CN") + " " + path("subject_subjectAltName"), " ")};
}

void MakeCertificateHooks() {
  new EventUseCount;
  new EventList;
  new EventLimit;
  for (const char* func : {"sslcert.prolong", "sslcert.hardreplace"}) new EventRenewed(func);
  new common_ssl_events::EventSSLCertReplaceEmail;
}

}  // namespace tvopriv_email
