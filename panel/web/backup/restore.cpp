#include <backup_common/kit/arrival.h>
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvodb/user.h>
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
  fields["ipaddrs"] = str::Join(addresses, " ");
}

void PrepareSite(const Session& ses, StringMap& fields) {
  if (ses.Checked("analyzer_secure")) {
    const std::string password = str::hex::Encode(str::Random(10));
    for (const char* field : {"analyzer_passwd", "analyzer_confirm"}) fields[field] = password;
  }
  if (ses.Param("ipsrc") == "manual") RemapAddresses(ses, fields);
  fields["skip_wwwskel"] = "on";
}

/// A server with other software runs PHP in other ways, and other versions, of which it returns what is missing.
/// Without any, the form refuses the site: visitors would read its scripts.
std::string FitPhp(backup2::OldPart& site) {
  using namespace tvopriv_action_metadata;
  const auto form = site.Send("webdomain.edit", {});
  const auto modes = Choices(form, "php_mode");
  if (site.fields["php"] == "on" && !modes.empty() && !Offers(form, "php_mode", site.fields["php_mode"]))
    site.fields["php_mode"] = modes.front();
  // These are the server's, and the owner's.
  for (const char* version : {"php_apache_version", "php_fpm_version"}) site.fields.erase(version);
  return site.DropVersions(form, {"php_cgi_version"});
}

void AddSelect(Session& ses, const std::string& name, const StringVector& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode("msg", choice);
}

}  // namespace

axo_xml::Xml ActionRestore::Perform(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  backup2::OldPart part(ses);
  StringMap parent = {{"elid", ses.Param("plid")}};
  if (type_ == DirectoryUser) {
    parent["plid"] = str::GetWord(parent["elid"], '/');
    parent["elid"].insert(0, "/");
  }
  std::string key = ses.Param(key_), without;
  if (type_ == "webdomain") {
    key = str::puny::Encode(key);
    PrepareSite(ses, part.fields);
    without = FitPhp(part);
  } else {
    part.fields["plid"] = ses.Param("plid");
  }
  if (part.Has(type_, key, parent)) part.fields["elid"] = key;
  for (backup2::Refused refused;;) try {
      const auto reply = part.Send(type_ + ".edit");
      for (const auto& what : {refused.certificate, str::Join(refused.aliases, "\n")})
        str::inpl::Append(without, what, "\n");
      if (!without.empty()) ses.NewNode("refused", without);
      return reply;
    } catch (const axo_err::Error& error) {
      if (!backup2::DropRefused(part.fields, error, refused)) throw;
    }
}

void ActionRestore::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Perform(ses);
  // The form doesn't take a user's state: one who was shut out would get in again.
  if (type_ == DirectoryUser && ses.Param("active") == "off")
    backup2::OldPart(ses).Send(type_ + ".suspend",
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
  const std::string site = str::puny::Encode(ses.Param("name"));
  // Only administrators make it a server's default site: its owner's form doesn't take that.
  if (ses.Checked("foreground") && ses.Param("given_names") != "others")
    tvo_api::Submit(ses, "webdomain.edit", {{"elid", site}, {"foreground", "on"}});
  const bool with_owner = ses.Checked("int_suspend");
  if (ses.Param("active") != "off" || (with_owner && tvo_db::UserByName(backup2::OldPart::Owner(ses))->Active)) return;
  // A query can't carry an internal parameter.
  const auto suspend = tvo_api::InternalConnection(ses.conn, "webdomain.suspend", "");
  suspend->set_param("elid", site);
  suspend->set_param("internal_suspend", str::OnOff(with_owner));
  tvo_api::Submit(*suspend, ses.auth, "webdomain.suspend");
}

void WebIpFormEvent::AfterExecute(Session& ses) const {
  if (!ses.IsGet()) return;
  const auto types = str::Split<StringSet>(ses.Param("datatypes"), ",");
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
    if (!place) return;
    for (const auto& node : from.GetNodes(nodes)) place.AppendChild(node);
  };
  copy(tvo_api::GetMetadata(func), "//field", xpath);
  copy(tvo_api::GetMessages(ses.conn.lang(), func), "//msg[@name!='title']", "/*/messages");
}

}  // namespace tvopriv_web_backup
