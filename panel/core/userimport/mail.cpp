// Mail domains and their boxes.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include "remote5.h"

namespace tvopriv_action_userimport {

using str::url::Encode;

namespace {

bool Covers(const axo_xml::Xml& cert, const std::string& host) {
  std::string names = cert.GetRoot().Text("subject_subjectAltName");
  str::inpl::Append(names, cert.GetRoot().Text("subject_CN"), " ");
  return str::Split<StringSet>(names, " ").contains(host);
}

}  // namespace

void ImportAxo5Remote::PrepareEmailDom5(Session& ses, axo_xml::XPath& domains) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const StringMap& here = GetLocalList("emaildomain", "name", "owner");
  for (const char* stat : {"stat_50emaildomain", "stat_60email"}) GetStatPtr(stat);
  for (const auto& domain : domains) {
    if (!domain.FindNode("name")) throw axo_err::Error("userimport", "key_missed", "emaildomain->name");
    const std::string name = domain.Text("name"), id = userimport::KeyOf(domain, "name");
    const auto known = here.find(InAscii(id));
    const bool is_here = known != here.end();
    const std::string owner = is_here ? known->second : "";
    const bool make = MayMake(ses, {"Email domain",
                                    name,
                                    owner,
                                    "stat_50emaildomain",
                                    "emaildomain_alien",
                                    "emaildomain_delete",
                                    "emaildomain.delete",
                                    {{"elid", InAscii(id)}}});
    if (is_here && owner != user_) continue;
    if (make) {
      StringMap params;
      userimport::FillParamsMap(domain, params, "id,ip,users,tag,elid,ipsrc,active,int_suspend", false);
      params["sok"] = "ok";
      params["owner"] = user_;
      params["ipsrc"] = str::CGetWord(GetIpList("", " "), ' ');
      if (params["secure"] == "on") {
        std::string& alias = params["secure_alias"];
        if (alias.empty()) alias = "mail." + params["name"];
        const auto cert =
            TryRemoteQuery(user_auth_id_, "func=sslcert.edit&elid=" + Encode(params["ssl_name"]), "rmissed_ssl");
        if (!Covers(cert, alias)) params["secure"] = "off";
      }
      Call(ses, "stat_50emaildomain", "emaildomain.edit", params, "emaildomain_create", name);
      Rest(ses, domain, "emaildomain", {{"elid", InAscii(id)}});
    }
    PlanMailboxes(ses, name, id, is_here);
  }
}

void ImportAxo5Remote::PlanMailboxes(Session& ses, const std::string& domain, const std::string& domain_id,
                                     bool is_here) {
  const StringMap none;
  const StringMap& boxes = is_here ? GetLocalList("email&elid=" + Encode(InAscii(domain_id)), "name", "active") : none;
  // Hashes are for administrators.
  const auto list = TryRemoteQuery(auth_id_, "func=email&elid=" + Encode(domain_id), "rmissed_email");
  const auto rows = list.GetNodes("/doc/elem");
  userimport::Detalize(url_, auth_id_, "email.edit&needhash=on&plid=" + Encode(domain_id), "name", rows);
  for (const auto& box : rows) {
    const std::string name = box.Text("name");
    if (!replace_ && (boxes.contains(name + "@" + domain) || boxes.contains(name + "@" + InAscii(domain_id)))) {
      ++GetStatPtr("stat_60email")->skipped;
      continue;
    }
    StringMap params;
    userimport::FillParamsMap(box, params, "id,domain,path,tag,elid,confirm,active", false);
    params["sok"] = "ok";
    params["plid"] = InAscii(domain_id);
    if (params["passwd"].empty()) {
      AXO_LOG(logger, WARNING, "resetting password for mailbox '%s'", name.c_str());
      params["passwd"] = userimport::NewPassword();
    } else {
      params["disablepasswordcheck"] = "yes";
    }
    params["confirm"] = params["passwd"];
    Call(ses, "stat_60email", "email.edit", params, "email_create", name);
    Rest(ses, box, "email", {{"elid", name + "@" + InAscii(domain_id)}});
  }
}

}  // namespace tvopriv_action_userimport
