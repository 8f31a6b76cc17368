#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/backup/restore.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

namespace tvopriv_web_backup {
namespace {

namespace sites = tvopriv_action_webdomain;
using sites::logger;
using tvo_api::Session;
using tvo_api::SessionConnection;

const std::string DirectoryUser = "webdomain.diraccess.user";

void RemapAddresses(const Session& ses, SessionConnection& request) {
  const std::string mode = ses.Param("rest_ipsrc");
  if (mode == "none") return;
  AXO_DEBUG(logger, "%s", "Process bad ips");
  StringVector saved, server;
  str::Split(ses.Param("ipaddrs"), ",", saved);
  tvo_api::GetIpAddrList(server);

  StringSet addresses;
  bool lost = false;
  for (const auto& ip : saved) {
    const bool found = std::ranges::count(server, ip);
    AXO_DEBUG(logger, "Web-domain IP-address '%s' %s on iface", ip.c_str(), found ? "found" : "not found");
    if (found) addresses.insert(ip);
    lost |= !found;
  }

  if (mode == "auto") {
    if (!lost) return;
    AXO_DEBUG(logger, "%s", "Set web-domain ipsrc to 'auto'");
    request.set_param("ipsrc", "auto");
    return request.del_param("ipaddrs");
  }
  if (lost) {
    AXO_DEBUG(logger, "%s", "Add replacing IP-addresses");
    const auto replacements = str::Split<StringVector>(ses.Param("rest_ipaddrs"), ",");
    addresses.insert(replacements.begin(), replacements.end());
  }
  request.set_param("ipaddrs", str::Join(addresses, " "));
}

/// Its key, if there is such a site. Throws for a stranger's: one customer's settings, and then his files, would be
/// laid over it.
std::string FindOwnSite(const Session& ses, const std::string& name) {
  const auto site = tvo_db::GetCache()->Get<sites::Domain>();
  if (!site->Name.Lookup(str::puny::Encode(name))) return {};
  if (sites::GetOwner(site)->Name != ses.Param("owner")) throw axo_err::Exists("name", name);
  return site->Name;
}

void PrepareSite(const Session& ses, SessionConnection& request) {
  if (const std::string site = FindOwnSite(ses, ses.Param("name")); !site.empty()) request.set_param("elid", site);
  if (ses.Checked("analyzer_secure")) {
    const std::string password = str::hex::Encode(str::Random(10));
    for (const char* field : {"analyzer_passwd", "analyzer_confirm"}) request.set_param(field, password);
  }
  if (ses.Param("ipsrc") == "manual") RemapAddresses(ses, request);
  request.set_param("skip_wwwskel", "on");
}

void AddSelect(Session& ses, const std::string& name, const StringVector& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode("msg", choice);
}

}  // namespace

bool ActionRestore::IsListed(const Session& ses) const {
  StringMap parent = {{"elid", ses.Param("plid")}};
  if (type_ == DirectoryUser) {
    parent["plid"] = str::GetWord(parent["elid"], '/');
    parent["elid"].insert(0, "/");
  }
  const std::string row = "/doc/elem[string(" + key_ + ")=" + axo_xml::EscapePropValue(ses.Param(key_)) + "]";
  return static_cast<bool>(tvo_api::InternalCall(type_, parent).GetNode(row));
}

axo_xml::Xml ActionRestore::Perform(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  SessionConnection request(ses);
  request.set_param("sok", "ok");
  if (type_ == "webdomain") {
    PrepareSite(ses, request);
  } else {
    FindOwnSite(ses, str::CGetWord(ses.Param("plid"), '/'));
    if (IsListed(ses)) request.set_param("elid", ses.Param(key_));
  }
  return tvo_api::Submit(request, ses.auth, type_ + ".edit");
}

void ActionRestore::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Perform(ses);
  // The form doesn't take a user's state: one who was shut out would get in again.
  if (type_ == DirectoryUser && ses.Param("active") == "off")
    tvo_api::Submit(ses, type_ + ".suspend",
                    {{"plid", ses.Param("plid")}, {"elid", axo_session::AppendElid("", ses.Param(key_))}});
}

void ActionRestoreWebDomain::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (const std::string docroot = Perform(ses).GetNode("/doc/docroot").Str(); !docroot.empty()) {
    ses.NewNode("node");
    ses.NewNode("path", docroot);
  } else {
    AXO_LOG(logger, WARNING, "Failed to restore web domain '%s' files. Action does not return docroot param",
            ses.Param("name").c_str());
  }
  if (ses.Param("active") != "off") return;
  // A query can't carry an internal parameter.
  const auto suspend = tvo_api::InternalConnection(ses.conn, "webdomain.suspend", "");
  suspend->set_param("elid", str::puny::Encode(ses.Param("name")));
  suspend->set_param("internal_suspend", ses.Param("int_suspend"));
  tvo_api::Submit(*suspend, ses.auth, "webdomain.suspend");
}

void WebIpFormEvent::AfterExecute(Session& ses) const {
  if (!ses.IsGet()) return;
  const auto types = str::Split<StringSet>(ses.Param("datatypes"), ",");
  if (!types.contains("webdomain") && !types.contains("emaildomain") && !types.contains("user")) return;

  AddAnotherForm(ses, "check.restore.ip", "/doc/metadata/form");
  AddSelect(ses, "rest_ipsrc", {"auto", "manual", "none"});
  ses.NewNode("rest_ipsrc", "none");
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  AddSelect(ses, "rest_ipaddrs", addresses);
}

void AddAnotherForm(Session& ses, const std::string& func, const std::string& xpath) {
  const auto copy = [&ses](const axo_xml::Xml& from, const char* nodes, const std::string& to) {
    const auto place = ses.xml.GetNode(to);
    if (!place) return;
    for (const auto& node : from.GetNodes(nodes)) place.AppendChild(node);
  };
  copy(tvo_api::GetMetadata(func), "//field", xpath);
  copy(tvo_api::GetMessages(ses.conn.lang(), func), "//msg[@name!='title']", "/*/messages");
}

}  // namespace tvopriv_web_backup
