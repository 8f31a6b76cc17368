// Certificates and signing requests.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvocommonbase/common_functions.h>

#include "remote5.h"

namespace tvopriv_action_userimport {

using str::url::Encode;

namespace {

/// Between a certificate's owner and its name.
const std::string Separator = "%#%";

// The `elid` that `sslcert.delete` gets depends on who runs the import. At user level it is the
// bare name. At other levels the owner goes in front, so "shop" of "bob" becomes "bob%#%shop".
StringMap DeletedBy(const Session& ses, const std::string& user, const std::string& name) {
  return {{"elid", ses.auth.level() == axo_access::User ? name : user + Separator + name}};
}

}  // namespace

// Goes before `PlanRenewal`, which takes its candidates from `free_`. `known` gets the name of
// each certificate in the list, also of those that `MayMake` turns down.
void ImportAxo4Tools::PrepareSSL(Session& ses, axo_xml::XPath& certs, StringSet& known) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // Stands before the early return, so that an empty list also drops the names left by a former
  // run.
  free_.clear();
  if (certs.empty()) return;
  const StringSet here = OwnCertificates();
  GetStatPtr("stat_30ssl");
  for (const auto& cert : certs) {
    // Names are compared in their decoded form: "xn--mnchen-3ya" becomes "münchen". An id that
    // can't be decoded is kept as it is.
    const std::string id = cert.Text("elid"), name = str::puny::TryDecode(id).value_or(id);
    const std::string text = cert.Text("certtext"), key = cert.Text("keytext");
    known.insert(name);
    if (!MayMake(ses, {"SSL certificate", name, here.contains(name) ? user_ : "", "stat_30ssl", "", "cert_delete",
                       "sslcert.delete", DeletedBy(ses, user_, name)}))
      continue;
    StringMap params = {{"sok", "ok"}, {"username", user_}, {"crtname", name},      {"crt", text},
                        {"key", key},  {"cacrt", ""},       {"crttype", "existing"}};
    // Without its text or its key a certificate can't be installed, so a self-signed one of the
    // same name is requested in its place.
    if (text.empty() || key.empty()) {
      params["crttype"] = "selfsigned";
      params["name"] = name;
      params["domain"] = InAscii(name);
      params["end_date"] = sslcert::SelfsignedEndDate();
      params["code"] = "US";
      for (const char* field : {"city", "department", "org", "state"}) params[field] = name.substr(0, 64);
    }
    if (params["crttype"] == "existing" && backup2::IsFree(text)) free_.insert(name);
    Call(ses, "stat_30ssl", "sslcert.add", params, "cert_create", name);
  }
}

// Plans at most one renewal for a certificate: `erase` takes the name out of `free_`, so a second
// site with the same certificate finds nothing and returns.
void ImportAxo4Tools::PlanRenewal(Session& ses, const std::string& cert, const std::string& site,
                                  const std::string& aliases) {
  const char func[] = "letsencrypt.backup.set";
  if (!free_.erase(cert) || !tvo_api::HasAction(func)) return;
  StringVector names{site};
  for (const std::string& alias : str::Split<StringVector>(aliases, " ")) names.push_back(alias);
  for (std::string& name : names) name = InAscii(name);
  const StringMap params = {{"sok", "ok"},         {"cert_name", cert}, {"domain_name", names.front()},
                            {"kind", "webdomain"}, {"verified", "on"},  {"aliases", str::Join(names, " ")},
                            {"can_renew", "on"}};
  Call(ses, nullptr, func, params, "no_renewal", cert);
}

StringSet ImportCommonTools::OwnCertificates() const {
  StringSet names;
  const auto answer = Panel().Query("func=sslcert&filter=off");
  for (const auto& cert : answer.elems())
    if (cert.Text("owner") == user_) names.insert(cert.Text("name"));
  return names;
}

// The list gives only names here, and `Dump` fetches each certificate from the other server. One
// that can't be fetched, or comes without text or key, is reported and left out of `known`; there
// is no self-signed substitute as in `PrepareSSL`.
void ImportAxo5Remote::PrepareSSL5(Session& ses, axo_xml::XPath& certs, StringSet& known) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (certs.empty()) return;
  const StringSet here = OwnCertificates();
  GetStatPtr("stat_30ssl");
  for (const auto& cert : certs) {
    const std::string name = cert.Text("name");
    const bool is_here = here.contains(name);
    StringMap params;
    // For one that is here and stays, `params` remains empty. The code below relies on `MayMake`
    // to refuse it, or an empty certificate would be sent.
    if (!is_here || replace_) {  // what can't be had replaces nothing
      const auto dump = Dump("sslcert.dump", user_ + Separator + name, "cert_get");
      const auto data = dump.GetNode("/doc/data");
      // `Dump` has already reported the failure.
      if (!data) continue;
      for (auto child = data.FirstChild(); child; child = child.Next())
        if (child.IsNode()) params[child.Name()] = str::url::Decode(child.Str());
      if (params["crt"].empty() || params["key"].empty()) {  // its files are gone there
        PushError(axo_err::Error("userimport", "cert_lost", name));
        continue;
      }
    }
    known.insert(name);
    if (!MayMake(ses, {"SSL certificate", name, is_here ? user_ : "", "stat_30ssl", "", "cert_delete", "sslcert.delete",
                       DeletedBy(ses, user_, name)}))
      continue;
    // Only these fields of the dump are passed on. A dump without `cacrt` yields an empty one, as
    // `[]` adds what is missing.
    const StringMap call = {{"crt", params["crt"]}, {"key", params["key"]}, {"cacrt", params["cacrt"]},
                            {"username", user_},    {"crtname", name},      {"crttype", "existing"},
                            {"sok", "ok"}};
    Call(ses, "stat_30ssl", "sslcert.add", call, "cert_create", name);
  }
}

// Unlike certificates, requests are looked up among those of other owners too, so a name can turn
// out to be taken by somebody else.
void ImportAxo5Remote::PrepareCSR5(Session& ses, axo_xml::XPath& requests) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (requests.empty()) return;
  const StringMap& here = GetLocalList("sslcert.csr", "name", "owner");
  GetStatPtr("stat_31csr");
  for (const auto& request : requests) {
    // It need not be a domain, and then has no other form.
    const std::string name = request.Text("name"), ascii = str::puny::TryEncode(name).value_or(name);
    auto known = here.find(name);
    // The local list may hold the name in either form, so both are tried before it counts as free.
    if (known == here.end()) known = here.find(ascii);
    const std::string owner = known == here.end() ? "" : known->second;
    axo_xml::Xml dump;
    // Fetched before `MayMake` is given the means to delete the old request, so that a failed
    // fetch leaves that one alone. For a request that is another's, or the user's own and not to
    // be replaced, `dump` stays empty and `MayMake` has to turn it down.
    if (owner.empty() || (owner == user_ && replace_)) {
      dump = Dump("sslcert.csr.dump", ascii, "csr_get");
      if (!dump.GetNode("/doc/data")) continue;
    }
    if (!MayMake(ses, {"Signing request",
                       name,
                       owner,
                       "stat_31csr",
                       "csr_alien",
                       "csr_delete",
                       "sslcert.csr.delete",
                       {{"elid", ascii}}}))
      continue;
    const auto data = dump.GetNode("/doc/data");
    Call(ses, "stat_31csr", "sslcert.csr.restore",
         {{"name", ascii},
          {"owner", user_},
          {"sok", "ok"},
          {"csr_pk", data.Text("csr_pk")},
          {"csr_req", data.Text("csr_req")}},
         "csr_create", name);
  }
}

// Turns a failed query into a reported error and an empty document, so that one loss doesn't end
// the caller's loop. Callers must look for `/doc/data` before they use the result.
axo_xml::Xml ImportAxo5Remote::Dump(const std::string& func, const std::string& name, const char* missed) {
  try {
    // The name must be encoded, since the separator in it has characters with a meaning in a
    // query: "bob%#%shop" goes out as "bob%25%23%25shop". `func` goes in as it is.
    return userimport::RemoteQuery(url_, auth_id_,
                                   "func=" + func + "&owner=" + Encode(user_) + "&name=" + Encode(name));
  } catch (const axo_err::Error&) {  // it is in the log
    PushError(axo_err::Error("userimport", missed));
    return {};
  }
}

}  // namespace tvopriv_action_userimport
