#include <core/backup/metadata/kinds.h>
#include <core/backup/metadata/metadata.h>
#include <core/backup/metadata/saver.h>
#include <core/backup/metadata/settings.h>
#include <libaxo/axofile.h>
#include <tvoapi/action.h>
#include <tvoapi/tvoapi.h>
#include <tvocommonbase/notloaded.h>
#include <tvodb/user.h>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

std::string NamedList(const std::string& name) {
  return "/doc/list[@name='" + name + "']";
}

void SaveUser(const Xml& document, const std::string& user) {
  Query panel;
  const XmlNode elem = GetEditAction(panel, "user")->SaveForm(user, "", document.GetRoot(), "user.edit", true);
  if (!GetElemParam(elem, "name")) throw axo_err::Missed("users", user);
  elem.SetProp("norestore", "yes");  // the restore makes the user before all else
  elem.SetProp("home", tvo_db::UserByName(user)->Home);
  // Without one, nothing chosen: as a choice the form would refuse it.
  if (ParamText(elem, "preset").empty()) DropParam(elem, "preset");
}

/// Restored later than what it needs.
void MoveBehind(const Xml& document, const std::string& anchor, const std::string& moved) {
  const XmlNode first = document.GetNode(anchor), second = document.GetNode(moved);
  if (first && second) first.AddNextSibling(second.Unlink());
}

/// A free certificate that is being issued needs the site and the zone: it comes last.
void MoveIssued(const Xml& document) {
  const auto issued = document.GetNodes("/doc/list/elem[@name='letsencrypt.backup.set']");
  if (!issued) return;
  const XmlNode list = document.GetRoot().AppendChild("list").SetProp("name", "sslcert");
  for (const auto& elem : issued) list.AppendChild(elem.Unlink());
}

/// Requests for certificates, which a menu may not show.
void AddMenuItem(const Xml& menu, const std::string& func, const std::string& type) {
  if (menu.GetNode("//node[@action=" + axo_xml::EscapePropValue(func) + "]") || !tvo_api::HasAction(func)) return;
  const XmlNode main = menu.GetNode("/doc/mainmenu");
  if (main) main.AppendChild("node").SetProp("name", func).SetProp("action", func).SetProp("type", type);
}

/// Who made it, and where.
void SaveOrigin(const XmlNode& root) {
  root.AppendChild("info")
      .SetProp("dist", tvo_api::ManagerInfo('b'))
      .SetProp("name", tvo_api::ManagerInfo('F'))
      .SetProp("ver", tvo_api::ManagerInfo('v'));
  const XmlNode addresses = root.AppendChild("ipaddrs");
  for (const auto& digest : GetHashedIps()) addresses.AppendChild("ip", digest);
}

void Write(const Xml& document, const Query& query, const std::string& filename) {
  for (const auto& [func, elid] : query.unread)
    document.GetRoot().AppendChild("unread").SetProp("name", func).SetNotEmptyProp("elid", elid);
  axo_file::Replace(filename, document.Str());  // it holds keys and hashes, and is closed to others
}

}  // namespace

void Dump(const std::string& user, const std::string& filename) {
  tvo_api::AssertLoaded({"db"});  // the archive would lack the databases themselves, not only their settings
  const Xml document;
  const XmlNode root = document.GetRoot();
  SaveOrigin(root);
  SaveUser(document, user);
  SaveOwnFile(root, user);

  Query query(user);
  query.all_rights = true;
  const Xml menu = query.Read("menu", {});
  AddMenuItem(menu, "sslcert.csr", "list");
  for (const auto& entry : menu.GetNodes("//node[@action]")) {
    const std::string func = entry.GetProp("action"), type = tvo_api::GetAction(func).type();
    const auto saver = GetEditAction(query, func);
    if (type == "form") Attempt([&] { saver->SaveForm("", "", root, "", true); });
    if (type == "list") saver->SaveList("", "", root);
  }
  SaveSettings(root, query);

  MoveBehind(document, "/doc/elem[@name='user.edit']", NamedList("domain"));
  MoveBehind(document, NamedList("sslcert"), NamedList("webdomain"));
  MoveIssued(document);
  for (const auto& [func, failures] : tvo_api::GetNotLoadedMap()) root.AppendChild("unread").SetProp("name", func);
  Write(document, query, filename);
}

void DumpZones(const std::string& filename) {
  const Xml document;
  SaveOrigin(document.GetRoot());
  Query panel;
  if (tvo_api::HasAction("domain")) SaveOwnerlessZones(panel, document.GetRoot());
  Write(document, panel, filename);
}

}  // namespace tvopriv_action_metadata
