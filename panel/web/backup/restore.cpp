/*
 * Sends the saved values of a site, or of something that hangs on it, to the matching form again,
 * and extends the backup's own forms with a question about addresses. Perform takes the fields
 * from OldPart, fits a site's to this server and names the parent for anything else. The answers
 * to that question, rest_ipsrc and rest_ipaddrs, come back with the restore and steer
 * RemapAddresses.
 */
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <web/backup/restore.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

namespace tvopriv_web_backup {
namespace {

namespace sites = tvopriv_action_webdomain;
using sites::logger;
using tvo_api::Session;

const std::string DirectoryUser = "webdomain.diraccess.user";

void RemapAddresses(const Session& ses, StringMap& fields) {
  std::string mode = ses.Param("rest_ipsrc");
  if (mode == "none") return;
  // An empty mode that comes with rest_ipaddrs is handled like "manual", since only "none" and
  // "auto" are told apart.
  if (mode.empty() && !ses.Has("rest_ipaddrs")) mode = "auto";  // no form has asked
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
    // Nothing is missing, so the saved fields go out unchanged.
    if (!lost) return;
    AXO_DEBUG(logger, "%s", "Set web-domain ipsrc to 'auto'");
    fields["ipsrc"] = "auto";
    fields.erase("ipaddrs");
    return;
  }
  if (lost) {
    AXO_DEBUG(logger, "%s", "Add replacing IP-addresses");
    const auto replacements = str::Split<StringVector>(ses.Param("rest_ipaddrs"), ",");
    addresses.insert(replacements.begin(), replacements.end());
  }
  // The set has dropped duplicates, such as a replacement that was also saved. With nothing found
  // and no replacement the field is empty.
  fields["ipaddrs"] = str::Join(addresses, " ");
}

void PrepareSite(const Session& ses, StringMap& fields) {
  if (ses.Param("ipsrc") == "manual") RemapAddresses(ses, fields);
  // These are the server's, and the owner's.
  for (const char* version : {"php_apache_version", "php_fpm_version"}) fields.erase(version);
}

void AddSelect(Session& ses, const std::string& name, const StringVector& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode("msg", choice);
}

}  // namespace

axo_xml::Xml ActionRestore::Perform(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  backup2::OldPart part(ses);
  const std::string key = ses.Param(key_);
  if (type_ == "webdomain") {
    PrepareSite(ses, part.fields);
    return part.Restore(ses, type_, str::puny::Encode(key));
  }
  StringMap above = {{"elid", ses.Param("plid")}};
  if (type_ == DirectoryUser) {
    // GetWord takes the site off the front: "first.example/closed" gives plid "first.example" and
    // leaves "closed", which becomes "/closed" again, the directory's key in its list.
    above["plid"] = str::GetWord(above["elid"], '/');
    above["elid"].insert(0, "/");
  }
  return part.Restore(ses, type_, key, above);
}

void ActionRestore::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Perform(ses);
}

void ActionRestoreWebDomain::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // By now the site itself is restored, so an answer without docroot is logged and not thrown.
  if (const std::string docroot = Perform(ses).GetNode("/doc/docroot").Str(); !docroot.empty()) {
    ses.NewNode("node");
    ses.NewNode("path", docroot);
  } else {
    AXO_LOG(logger, WARNING, "Failed to restore web domain '%s' files. Action does not return docroot param",
            ses.Param("name").c_str());
  }
  // Only administrators make it a server's default site: its owner's form doesn't take that.
  if (ses.Checked("foreground") && ses.Param("given_names") != "others")
    tvo_api::Submit(ses, "webdomain.edit", {{"elid", str::puny::Encode(ses.Param("name"))}, {"foreground", "on"}});
}

void WebIpFormEvent::AfterExecute(Session& ses) const {
  // Only a form being opened gets the question, not one being sent.
  if (!ses.IsGet()) return;
  const auto types = str::Split<StringSet>(ses.Param("datatypes"), ",");
  // Saved users can bring sites along, so "db,user" gets the question while "db" alone doesn't.
  if (!types.contains("webdomain") && !types.contains("emaildomain") && !types.contains("user")) return;

  AddAnotherForm(ses, "check.restore.ip", "/doc/metadata/form");
  AddSelect(ses, "rest_ipsrc", {"auto", "manual", "none"});
  ses.NewNode("rest_ipsrc", "auto");
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  AddSelect(ses, "rest_ipaddrs", addresses);
}

void AddAnotherForm(Session& ses, const std::string& func, const std::string& xpath) {
  const auto copy = [&ses](const axo_xml::Xml& from, const char* nodes, const std::string& to) {
    const auto place = ses.xml.GetNode(to);
    // A reply without the target node is left as it is.
    if (!place) return;
    for (const auto& node : from.GetNodes(nodes)) place.AppendChild(node);
  };
  copy(tvo_api::GetMetadata(func), "//field", xpath);
  copy(tvo_api::GetMessages(ses.conn.lang(), func), "//msg[@name!='title']", "/*/messages");
}

}  // namespace tvopriv_web_backup
