#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/aps/common.h>
#include <web/php/cgi_modules.h>

#include <algorithm>
#include <ranges>

namespace aps_common {

axo_log::Module logger("aps", "web");

using axo_xml::EscapePropValue;
using axo_xml::XmlNode;

// ---- Documents

std::vector<XmlNode> Children(const XmlNode& parent, const std::string& name) {
  std::vector<XmlNode> children;
  for (auto child = parent ? parent.FirstChild() : parent; child; child = child.Next())
    if (child.IsNode() && (name.empty() || child.Name() == name)) children.push_back(child);
  return children;
}

XmlNode Descend(XmlNode node, std::initializer_list<const char*> names) {
  for (const char* name : names)
    if (node) node = node.FindNode(name);
  return node;
}

std::string Message(const axo_xml::Xml& reply, const std::string& name) {
  return reply.GetNode("/doc/messages/msg[@name=" + EscapePropValue(name) + "]").Str();
}

void AddMessage(const axo_xml::Xml& reply, const std::string& name, const std::string& text) {
  if (const auto messages = reply.GetNode("/doc/messages")) messages.AppendChild("msg", text).SetProp("name", name);
}

// ---- Fields

std::string EscapeApsField(const std::string& text) {
  const auto letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  std::string name = text;
  for (char& c : name)
    if (!letter(c) && (&c == name.data() || !((c >= '0' && c <= '9') || c == '-' || c == '.'))) c = '_';
  return name;
}

std::string RequirementPrefix(const std::string& service) {
  return "requirements_" + EscapeApsField(service) + "_";
}

DatabaseChoice::DatabaseChoice(const Session& ses, const std::string& service)
    : prefix(RequirementPrefix(service)),
      type(ses.Param(prefix + "type")),
      name(ses.Param(prefix + "name")),
      user(ses.Param(prefix + "username")) {
  is_new = name.empty() || name == NewDatabase;
  is_new_user = user.empty() || user == NewUser;
  if (is_new) name = ses.Param(prefix + "newname");
  if (is_new_user) user = ses.Param(prefix + "newusername");
  // The form still holds a user's stored password when the choice has gone on to a new one.
  if (!is_new_user) password = ses.Param(prefix + "dbuser_passwd");
  if (password.empty()) password = ses.Param(prefix + "password");
}

// ---- The request

std::string GetElementId(Session& ses) {
  const char* const param = ses.Has("elid") ? "elid" : "elem_id";
  if (!ses.Has("elid")) GetDefaultApsIdByName(ses);
  if (ses.Param(param).empty()) throw axo_err::Value(param, "");
  return ses.Param(param);
}

void GetDefaultApsIdByName(Session& ses) {
  if (ses.Has("elem_id")) return;
  const std::string name = str::Lower(ses.Param("name"));
  if (name.empty()) throw axo_err::Value("name", name);
  AXO_DEBUG(logger, "name '%s'", name.c_str());
  const std::string id =
      tvo_db::GetCache()
          ->Query("SELECT catalog_id FROM aps WHERE LOWER(name) = ? ORDER BY userdefault DESC, userusable DESC, id",
                  name)
          ->Str();
  if (id.empty()) return;
  AXO_DEBUG(logger, "'%s' aps default id '%s'", name.c_str(), id.c_str());
  ses.SetParam("elem_id", id);
  ses.NewNode("elem_id", id);
}

std::string OwnerName(const Session& ses) {
  return ses.auth.level() <= axo_access::User ? ses.auth.name() : ses.Param("owner");
}

UserCursor GetOwner(const Session& ses) {
  const std::string name = OwnerName(ses);
  const int level = ses.auth.level();
  if (level > axo_access::User && level < axo_access::Super && !tvo_api::IsOwner(ses.auth, name))
    throw axo_err::Access("user", name);
  return tvo_db::UserByName(name);
}

bool CheckUserAccess(const std::string& user) {
  const auto row = tvo_db::UserByName(user);
  return str::Int(tvo_limit::GetUsed(row, "webdomains")) != 0;
}

// ---- Databases

std::string GetDefaultAPSServer(const std::string& type) {
  const auto node =
      type == "mysql"
          ? tvo_api::InternalCall("db.server.default.mysql").GetNode("/doc/default_aps")
          : tvo_api::InternalCall("db.server").GetNode("/doc/elem[string(type)=" + EscapePropValue(type) + "]/name");
  const std::string server = node.Str();
  if (server.empty()) throw axo_err::Error("require_dbserver", "type", type);
  return server;
}

std::string ChosenServer(const Session& ses, const std::string& type) {
  const bool chosen = type == "mysql" && !ses.Checked("quick") && !ses.Param("server").empty();
  return chosen ? ses.Param("server") : GetDefaultAPSServer(type);
}

// ---- PHP

std::string GetPhpBinPath(const std::string& version) {
  php::CheckModule();
  return php::cgi_modules->contains(version) ? php::GetCgiMainValues(version).cgi_bin : "/usr/bin/php";
}

void GetPhpModeMap(StringMap& fields) {
  if (tvo_api::HasFeature("altphp")) {
    fields["php_mode_cgi"] = fields["php_mode_fcgi_apache"] = "php_cgi_version";
    fields["php_mode_mod"] = "php_apache_version";
    fields["php_mode_fcgi_nginxfpm"] = "php_fpm_version";
  } else if (tvo_api::HasFeature("php_cl")) {
    fields["php_mode_cgi"] = fields["php_mode_fcgi_apache"] = "php_cloudlinux_version";
    fields["php_mode_mod"] = fields["php_mode_fcgi_nginxfpm"] = "php_native_version";
    fields["php_mode_lsapi"] = "php_lsapi_version";
  }
}

bool ChekcExtension(const axo_xml::Xml& reply, const std::string& name) {
  return bool(reply.GetNode("/doc/elem[name=" + EscapePropValue(name) + " and enabled='on']"));
}

// ---- The catalogue

void ChooseByLang(std::string& chosen, const std::string& text, const std::string& text_lang, const std::string& lang) {
  if (text_lang.empty() ? chosen.empty() : text_lang.substr(0, 2) == lang) chosen = text;
}

Description::Description(axo_db::Query& rows, const std::string& lang) {
  std::string release;
  for (const std::string key = rows.AsString(0); !rows.Eof() && rows.AsString(0) == key; rows.Next()) {
    const std::string item = rows.AsString(1), value = rows.AsString(2);
    if (item == "name") name = value;
    if (item == "version") version = value;
    if (item == "release") release = "-" + value;
    if (item == "repository") repository = value;
    if (item == "summary") ChooseByLang(summary, value, rows.AsString(3), lang);
  }
  version += release;
}

void GetUserScripts(const Session& ses, Scripts& scripts) {
  const auto rows = tvo_db::GetCache()->Query(
      "SELECT aps.catalog_id AS id, e.name AS name, e.value AS value, e.lang AS lang, aps.userdefault AS def"
      " FROM aps_entry AS e INNER JOIN aps ON e.aps = aps.id WHERE aps.userusable='on'"
      " AND e.name IN ('name', 'version', 'release', 'summary') ORDER BY aps.name, aps.catalog_id");
  while (!rows->Eof()) {
    const std::string id = rows->AsString("id");
    const bool is_default = rows->AsString("def") == "on";
    const Description about(*rows, ses.conn.lang());
    scripts[about.name][about.version] = {id, about.summary, is_default};
  }
  for (auto& [name, versions] : scripts)
    if (std::ranges::none_of(versions, [](const auto& version) { return version.second.is_default; }))
      versions.rbegin()->second.is_default = true;
}

Versions UserVersions(const Session& ses, const std::string& name, const std::string& field) {
  Scripts scripts;
  GetUserScripts(ses, scripts);
  if (!scripts.contains(name)) throw axo_err::Value(field, name);
  return scripts[name];
}

std::string DefaultVersionId(const Session& ses, const std::string& name) {
  const Versions versions = UserVersions(ses, name, "id");
  for (const auto& [text, version] : versions | std::views::reverse)
    if (version.is_default) return version.id;
  throw axo_err::Error("aps", "no_def_version", name);
}

}  // namespace aps_common
