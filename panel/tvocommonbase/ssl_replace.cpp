/*
 * Moves secure web sites and mail domains from one certificate to another. The data event cuts the
 * elid into the internal parameters "user" and "certname", and must run first, because the other
 * events and the form read them. The web and mail events then look up the domains that use the
 * certificate, offer them as entries and choose them beforehand. SetValues narrows the owner's
 * other certificates to those that fit the chosen entries. On submission the form checks just that
 * something is chosen, and the events pass each entry to the edit form of its own kind.
 */
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/ssl_replace.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace {

using tvo_api::Session;

axo_log::Module form_log("sslcert", "panvera");
axo_log::Module event_log("account", "panvera");

// What is chosen in one of the form's lists. An entry is a domain's name, and behind it its other names.
StringVector Entries(const Session& ses, const std::string& field) {
  return str::Split<StringVector>(ses.Param(field), ",");
}

// The owner's secure domains with the certificate, as a condition on the columns of their table.
std::string Uses(const Session& ses, const std::string& prefix, const std::string& column) {
  // The owner's id and the certificate's name fill the question marks; prefix and column become
  // part of the SQL text itself, so callers must give constants. "w." and "ssl_cert" make
  // "w.users=? AND w.secure='on' AND w.ssl_cert=?".
  const auto owner = tvo_db::UserByName(ses.IParam("user"));
  return tvo_db::Sql(prefix + "users=? AND " + prefix + "secure='on' AND " + prefix + column + "=?", owner->Id,
                     ses.IParam("certname"));
}

// As the caller, never as the panel: the names come from the request, and only their own form knows whose they are.
void Switch(Session& ses, const std::string& field, const std::string& kind, const std::string& column) {
  if (!ses.IsSubmitted()) return;
  const std::string cert = ses.Param("ssl_cert"), form = kind + ".edit";
  // Without this check the edit forms would be submitted with an empty certificate.
  if (cert.empty()) throw axo_err::Value("ssl_cert", cert);
  for (const auto& entry : Entries(ses, field)) {
    AXO_DEBUG(event_log, "proceed %s '%s'", kind.c_str(), entry.c_str());
    const std::string name = str::CGetWord(entry);
    if (name.empty()) throw axo_err::Value(field, entry);  // the form would make a new domain
    tvo_api::Submit(ses, form, {{"elid", name}, {column, cert}});
  }
}

// The form opens with all that is offered chosen.
void ChooseAll(Session& ses, const std::string& field, const StringVector& keys) {
  if (keys.empty()) {
    ses.NewNode("hide_" + field, "hide");
  } else if (!ses.Has(field)) {
    // Entries splits at the same comma, so entries must not contain one. A choice that came with
    // the request is kept.
    ses.SetParam(field, str::Join(keys, ","));
  }
}

}  // namespace

namespace common_ssl_actions {

void ActionSSLCertReplace::Get(Session& ses, const std::string&) const {
  SetValues(ses, "", "");
  ses.NewNode("name", ses.IParam("certname"));
  // A field without values leaves the form, whether its module found nothing or made no list. The
  // web event has made nodes for its entries already; for the mail domains the text is made here
  // from the parameter.
  for (const std::string field : {"wwwdomains", "email_domains"}) {
    if (!ses.xml.GetNode("/doc/slist[@name='" + field + "']/val")) {
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='" + field + "']");
    } else if (!ses.xml.GetRoot().FindNode(field)) {
      ses.NewNode(field, str::Join(Entries(ses, field), ", "));
    }
  }
}

void ActionSSLCertReplace::Set(Session& ses, const std::string&) const {
  if (Entries(ses, "wwwdomains").empty() && Entries(ses, "email_domains").empty())
    throw axo_err::Error("domains_empty");
}

// Ignores which field has changed and works everything out anew, so Get can call it with empty
// strings.
void ActionSSLCertReplace::SetValues(Session& ses, const std::string&, const std::string&) const {
  AXO_LOG(form_log, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto list = tvo_api::InternalCall(ses, "sslcert", "su=" + str::url::Encode(ses.IParam("user")));
  StringMap certs;
  // The certificate that is to be replaced isn't offered as its own replacement.
  for (const auto& row : list.GetNodes("/doc/elem[not(name=" + axo_xml::EscapePropValue(ses.IParam("certname")) + ")]"))
    certs[row.Text("name")] = row.Text("info");

  const StringVector sites = Entries(ses, "wwwdomains");
  StringVector mail = Entries(ses, "email_domains");
  for (auto& entry : mail) str::GetWord(entry);  // mail programs connect to the alias, not to the domain
  GetSSLList(sites, certs);
  GetSSLList(mail, certs);

  ses.NewSelect("ssl_cert");
  // With nothing chosen GetSSLList removes nothing, so that case needs its own test or the whole
  // list would be offered.
  if (certs.empty() || (sites.empty() && mail.empty())) {
    ses.AddChildNode("msg", "not_cert");
    return;
  }
  for (const auto& [name, names] : certs) ses.AddChildNode("val", name);
}

void ActionSSLCertReplace::GetSSLList(const StringVector& entries, StringMap& certs) const {
  for (const auto& entry : entries) {
    std::erase_if(certs, [&entry](const auto& cert) {
      AXO_DEBUG(form_log, "ssl '%s' names '%s'", cert.first.c_str(), cert.second.c_str());
      const auto covered = str::Split<StringSet>(cert.second, " ");
      return std::ranges::none_of(str::Words(entry), [&](const std::string& name) {
        const auto dot = name.find('.');
        return covered.contains(name) || (dot != name.npos && covered.contains("*" + name.substr(dot)));
      });
    });
  }
}

}  // namespace common_ssl_actions

namespace common_ssl_events {

void EventSSLCertReplaceData::BeforeExecute(Session& ses) const {
  if (!ses.IsGet() && !ses.IsSetValues()) return;
  const std::string separator = "%#%";
  std::string elid = ses.Param("elid");
  if (elid.empty()) throw axo_err::Value("elid", elid);
  // A caller of the level User gets his own name, whatever owner the elid has. For others
  // "bob%#%shop" gives "bob" here and "shop" below.
  ses.SetIParam("user", ses.auth.level() == axo_access::User ? ses.auth.name() : str::GetWord(elid, separator));
  ses.SetIParam("certname", str::RGetWord(elid, separator));
}

void EventSSLCertReplaceWeb::BeforeExecute(Session& ses) const {
  if (!ses.IsGet()) return;
  // The test for the site's own name belongs to the join: in WHERE it would drop sites that have
  // no other alias.
  const auto rows = tvo_db::GetCache()->Query(
      "SELECT w.name AS name, wa.name AS alias FROM webdomain w "
      "LEFT JOIN webdomain_alias wa ON w.id=wa.webdomain AND NOT w.name=wa.name WHERE " +
      Uses(ses, "w.", "ssl_cert"));
  StringMap sites;  // their entries, by their names as people read them
  for (; !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString(0), alias = rows->AsString(1);
    AXO_DEBUG(event_log, "we got alias [%s]%s", name.c_str(), alias.c_str());
    // There is a row for each alias. The first one starts the entry with the stored name, where
    // Switch looks for it; later rows find the entry and only add their alias.
    str::inpl::Append(sites.try_emplace(str::puny::Decode(name), name).first->second, alias, " ");
  }
  StringVector keys;
  if (!sites.empty()) ses.NewSelect("wwwdomains");
  for (const auto& [name, key] : sites) ses.AddChildNode("val", name).SetProp("key", keys.emplace_back(key));
  for (const auto& key : keys) ses.NewNode("wwwdomains", key);
  ChooseAll(ses, "wwwdomains", keys);
}

void EventSSLCertReplaceWeb::AfterExecute(Session& ses) const {
  Switch(ses, "wwwdomains", "webdomain", "ssl_cert");
}

void EventSSLCertReplaceEmail::BeforeExecute(Session& ses) const {
  if (!ses.IsGet()) return;
  const auto rows = tvo_db::GetCache()->Query("SELECT name, name_idn, secure_alias FROM emaildomain WHERE " +
                                              Uses(ses, "", "ssl_name"));
  StringVector keys;
  ses.NewSelect("email_domains");
  for (; !rows->Eof(); rows->Next()) {
    // SetValues relies on this order: it cuts off the domain and compares what is left with the
    // certificates.
    keys.push_back(str::Append(rows->AsString(0), rows->AsString(2), " "));
    ses.AddChildNode("val", rows->AsString(1)).SetProp("key", keys.back());
  }
  ChooseAll(ses, "email_domains", keys);
}

void EventSSLCertReplaceEmail::AfterExecute(Session& ses) const {
  Switch(ses, "email_domains", "emaildomain", "ssl_name");
}

}  // namespace common_ssl_events
