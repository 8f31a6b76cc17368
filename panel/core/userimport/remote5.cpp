// What a server with this same panel tells of its users.
#include "remote5.h"

#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace tvopriv_action_userimport {

using str::url::Encode;

void ImportAxo5Remote::CheckProduct() {
  const auto product = userimport::RemoteQuery(url_, auth_id_, "func=desktop").GetNode("/doc/product");
  std::string rest = product ? product.Str() : "";
  for (char& c : rest)
    if (c == '\t' || c == '\n' || c == '\r') c = ' ';
  const std::string name = str::GetWord(rest), edition = str::GetWord(rest);
  if (name != "Panvera") throw axo_err::Error("userimport", "axoversion");
  if (edition == "Gravon") throw axo_err::Error("userimport", "import_unsupported", "Panvera 5 Gravon");
  AXO_LOG(logger, NOTE, "Remote Panvera type '%s' version '%s'", edition.c_str(), rest.c_str());
}

void ImportAxo5Remote::ReadSource(Session&) {
  try {
    NoteNameServers(userimport::RemoteQuery(url_, auth_id_, "func=dnsparam").GetRoot().Text("ns"));
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "Cannot retrieve dnsparams: %s", e.what());
  }
}

StringMap ImportAxo5Remote::AccountFrom(const axo_xml::Xml& form) {
  // The panel itself makes him: beside his limits the source has a say only in what an administrator could enter.
  StringSet known;
  const auto own = Panel().Query("func=user.edit&out=devel").xml;
  for (const auto& field : own.GetNodes("/doc/metadata//field/*[@name]"))
    known.insert({field.GetProp("name"), field.GetProp("safevalue")});
  StringMap params;
  for (auto child = form.GetRoot().FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.Name(), value = child.Str();
    // An empty limit is none at all, a missing one grants nothing.
    if (name.starts_with("limit_") || (!value.empty() && known.contains(name))) params[name] = value;
  }
  for (const char* version : {"limit_php_cgi_version", "limit_php_fpm_version"}) FitPhpVersion(params, version, own);
  return params;
}

void ImportAxo5Remote::FitPhpVersion(StringMap& params, const std::string& field, const axo_xml::Xml& form) {
  const auto version = params.find(field);
  const StringSet here = Choices(form, field);
  if (version == params.end() || here.empty() || here.contains(version->second)) return;
  PushError(axo_err::Error("userimport", "php_version", version->second).add_param("whose", params["name"]));
  params.erase(version);
}

// ---- What belongs to it

axo_xml::Xml ImportAxo5Remote::List(const std::string& func, const std::string& missed_key) {
  axo_xml::Xml list;
  try {
    list = userimport::RemoteQuery(url_, user_auth_id_, "func=" + func + "&filter=off");
  } catch (const axo_err::Error& e) {
    // Who may have none of a kind mostly has none, and the source has no list of what it has no software for.
    const bool is_refused = e.object() == "function" && (e.type() == "access" || e.type() == "missed");
    if (!is_refused || HasAtSource(func)) PushError(axo_err::Error("userimport", missed_key));
    return {};
  }
  if (list.GetNode("/doc/elem") && !Knows(func)) return {};
  return list;
}

bool ImportAxo5Remote::HasAtSource(const std::string& func) {
  if (!owners_.contains(func)) {
    StringSet& owners = owners_[func];
    try {
      for (const auto& row :
           userimport::RemoteQuery(url_, auth_id_, "func=" + func + "&filter=off").GetNodes("/doc/elem"))
        for (const char* column : {"owner", "user"}) owners.insert(row.Text(column));
    } catch (const axo_err::Error& e) {
      if (e.object() != "function") throw;  // it has no software for them
    }
  }
  return owners_[func].contains(user_);
}

/// Each zone gets its records, with the fields of their forms.
void ImportAxo5Remote::AddRecords(const axo_xml::XPath& domains) {
  const char missed[] = "rmissed_domain_sublist";
  size_t kept = 0;
  for (const auto& domain : domains) {
    const std::string id = Encode(ZoneId(domain));
    const auto list = TryRemoteQuery(user_auth_id_, "func=domain.record&elid=" + id, missed);
    for (const auto& key : list.GetNodes("/doc/elem/rkey")) {
      const auto record = domain.AppendChild("record");
      const auto form =
          TryRemoteQuery(user_auth_id_, "func=domain.record.edit&plid=" + id + "&elid=" + Encode(key.Str()), missed);
      userimport::Keep(form, kept);
      for (const auto& field : form.GetNodes("/doc/*[count(*)=0]")) record.AppendChild(field);
    }
  }
}

void ImportAxo5Remote::PlanObjects(Session& ses, bool certificates) {
  zones_ = List("domain", "rmissed_domain");
  auto domains = Completed(zones_, "domain.edit");
  if (domains) {
    AddRecords(domains);
    AXO_DEBUG(logger, "detalized domains list: '%s'", axo_client::MaskedText(zones_).c_str());
    PrepareDNS5(ses, domains, name_servers_);
  }
  PrepareDB5(ses);

  const auto site_list = List("webdomain", "rmissed_wwwdomain");
  auto sites = Completed(site_list, "webdomain.edit");
  StringSet skip, known_certs;
  DeleteWWW(ses, sites, "name", skip);
  if (certificates) {
    const auto cert_list = List("sslcert", "rmissed_ssl"), request_list = List("sslcert.csr", "rmissed_csr");
    auto certs = cert_list.GetNodes("/doc/elem"), requests = request_list.GetNodes("/doc/elem");
    PrepareSSL5(ses, certs, known_certs);
    PrepareCSR5(ses, requests);
  } else {
    AXO_LOG(logger, EXTINFO, "User '%s' cannot use SSL, skipping SSL and CSR import", user_.c_str());
  }
  if (sites) {
    PrepareWWW5(ses, sites, skip, known_certs);
    PrepareWWWRedirect5(ses, sites, skip);
    PrepareWWWErrPage5(ses, sites, skip);
    PrepareWWWDiraccess5(ses, sites, skip);
    PreparePhp5(ses);
  }

  const auto mail_list = List("emaildomain", "rmissed_emaildomain");
  if (auto mail = Completed(mail_list, "emaildomain.edit&backup2=on")) PrepareEmailDom5(ses, mail, known_certs);
  // Hashes are for administrators.
  const auto ftp_list = List("ftp.user", "rmissed_ftp");
  if (auto accounts = ftp_list.GetNodes("/doc/elem")) {
    userimport::Detalize(url_, auth_id_, "ftp.user.edit&needhash=on", "name", accounts);
    PrepareFtp5(ses, accounts);
  }
  PrepareCron5(ses);
}

void ImportAxo5Remote::PlanZoneRecords(Session& ses) {
  auto records = zones_.GetNodes("/doc/elem/record");
  if (records.empty()) return;
  StringSet addresses;
  const auto own = TryRemoteQuery(auth_id_, "func=ipaddrlist", "rmissed_ipaddrlist");
  for (const auto& address : own.GetNodes("/doc/elem/name|/doc/elem/public")) addresses.insert(address.Str());
  // Behind a router, as in a cloud, it doesn't know the address that its records have.
  for (const auto& ip : axo_net::GetHostIp(userimport::HostOf(url_))) addresses.insert(ip);
  ImportDNSRecords5(ses, records, addresses);
}

}  // namespace tvopriv_action_userimport
