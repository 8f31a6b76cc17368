#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/certificate.h>
#include <web/webdomain/limits.h>
#include <web/webdomain/request.h>

#include <algorithm>

// What follows in a site's open form when one of its fields changes.
namespace tvopriv_action_webdomain {
namespace {

using tvo_api::HasFeature;

/// A site that is itself called "www." needs no other name with a second one, but the one without any: people type it.
std::string WithoutDoubleWww(const std::string& list) {
  auto names = str::Split<StringVector>(list, " ");
  for (std::string& name : names) {
    if (!name.starts_with("www.www.")) continue;
    name.erase(0, 8);
    const bool is_free = tvo_db::GetCache()->Query("SELECT 1 FROM webdomain_alias WHERE name=?", name)->Eof();
    if (!is_free || name.find('.') == name.npos) name.clear();
  }
  std::erase(names, "");
  return str::Join(names, " ");
}

void OnName(Session& ses, std::string name) {
  // The folder is called like the name that will be stored. What is no name yet stays as it was typed.
  if (std::string normal = str::Trim(name); test::Domain(normal)) name = normal;
  const std::string current = ses.Param("currname"), old = current.empty() ? "__name__" : current;
  if (name.empty() || name == old) return;

  const std::string typed = str::Trim(ses.Param("aliases"));
  // The only one is the name itself when its "www." was typed at first, and taken out again.
  std::string aliases =
      typed.empty() || typed == name ? DefaultAliases(name) : WithoutDoubleWww(str::Replace(typed, old, name));
  if (ses.Param("autosubdomain") != "off" && current.empty()) str::inpl::Append(aliases, "*." + name, " ");

  std::string email = ses.Param("email");
  const size_t domain = email.find('@') + 1;  // the whole address when it has no "@"
  if (email.empty()) {
    email = "webmaster@" + name;
  } else if (email.compare(domain, old.size(), old) == 0) {
    email.replace(domain, old.size(), name);
  }

  ses.NewNode("currname", name);
  ses.NewNode("home", axo_file::ConcatPath("www", name));
  ses.NewNode("aliases", aliases);
  ses.NewNode("email", email);
  if (const std::string hsts = DefaultHsts(name + ' ' + aliases); hsts == "off") ses.NewNode("hsts", hsts);
  ActionWebDomain::GetSSLList(ses, ses.Param("owner"), name + " " + aliases);
}

// The form hides what the owner may not use.
void ShowRights(Session& ses, const UserCursor& owner) {
  tvo_limit::GetLimits(owner, ses, false);
  for (const auto& flag : ses.xml.GetNodes("/*/metadata/form//input[@limit='yes' and @type='hidden']"))
    if (const auto value = ses.xml.GetRoot().FindNode(flag.GetProp("name")))
      value.SetContent(value.Str() == "0" ? "" : "on");
}

// A version that is the same for all sites of an owner: shown, but no choice.
void ShowPhpVersion(Session& ses, const std::string& field, const std::string& version) {
  StringMap versions;
  php::GetPHPVersions(versions);
  ses.NewNode(field, version);
  ses.NewSelect(field);
  // One that was removed from the server must not keep the form from opening.
  ses.AddChildNode("val", versions.contains(version) ? versions[version] : version).SetProp("key", version);
}

void OnOwner(Session& ses, const UserCursor& owner) {
  ShowRights(ses, owner);
  ActionWebDomain::GetSSLList(ses, owner->Name, ses.Param("name") + " " + ses.Param("aliases"));
  ActionWebDomain::GetPHPMods(ses, owner);
  const auto version = [&owner](const char* limit) { return GetPreference(owner, limit, "native"); };
  if (HasFeature("has_any_php_fpm")) ShowPhpVersion(ses, "php_fpm_version", version("php_fpm_version"));
  if (HasFeature("php_cl")) ShowPhpVersion(ses, "php_cloudlinux_version", version("cl_php"));
  if (ses.Has("elid")) return;

  ses.NewNode("cgi", "off");
  ses.NewNode("php_cgi_version", version("php_cgi_version"));
  if (HasFeature("php_cl")) ses.NewNode("php_lsapi_version", version("php_lsapi_version"));
  ses.NewNode("charset", GetPreference(owner, "charset", "off"));
  if (const std::string index = tvo_limit::GetLimit(owner, "dirindex"); index != "0") ses.NewNode("dirindex", index);
}

void OnAutoSubdomain(Session& ses, bool on) {
  if (ses.Param("name").empty()) return;
  const std::string wildcard = "*." + ses.Param("name");
  StringVector aliases = str::Words(ses.Param("aliases"));
  const auto found = std::ranges::find(aliases, wildcard);
  if (found == aliases.end() && on) {
    aliases.push_back(wildcard);
  } else if (found != aliases.end() && !on) {
    aliases.erase(found);
  }
  ses.NewNode("aliases", str::Join(aliases, " "));
}

// An index that somebody has typed himself stays.
void OnPhp(Session& ses, const UserCursor& owner, bool on) {
  ses.NewNode("show_cache", ses.Checked("cgi") || ses.Checked("php") || HasFeature("nginx") ? "on" : "");
  const std::string full = tvo_limit::GetLimit(owner, "dirindex"), bare = EraseWord(full, "php");
  if (ses.Param("dirindex") == (on ? bare : full)) ses.NewNode("dirindex", on ? full : bare);
}

}  // namespace

void ActionWebDomain::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field == "name") {
    OnName(ses, value);
  } else if (field == "owner") {
    OnOwner(ses, ChooseOwner(ses, value));
  } else if (field == "log_access" || field == "log_error") {
    ses.NewNode("show_params", ses.Checked("log_access") || ses.Checked("log_error") ? "yes" : "");
  } else if (field == "autosubdomain") {
    OnAutoSubdomain(ses, value != "off");
  } else if (field == "php") {
    OnPhp(ses, FindSiteAndOwner(ses, GetCursor()), value == "on");
  } else if (field == "cgi") {
    ses.NewNode("show_cache", ses.Checked("cgi") || HasFeature("nginx") ? "on" : "");
  } else if (field == "nginx_limitrequest") {
    // Never less than was there: with ten, all pages that have more pictures would lose some.
    if (str::Int(ses.Param("nginx_burstrequest")) < str::Int(value)) ses.NewNode("nginx_burstrequest", value);
  }
}

void ActionWebDomain::GetPHPMods(Session& ses, const UserCursor& owner) {
  if (!HasFeature("php")) {
    ses.NewNode("php_enable", "");
    return;
  }
  const StringVector modes = AllowedPhpModes(owner);
  ses.NewSelect("php_mode");
  for (const auto& mode : modes) ses.AddChildNode("msg", mode);
  if (!ses.Has("elid")) {
    const bool on = BeginsWithPhp(owner);
    if (on) ses.NewNode("php_mode", GetPreference(owner, "php_mode", ""));
    ses.NewNode("php", str::OnOff(on));
    ses.NewNode("show_cache", on ? "on" : "");
  }
  ses.NewNode("php_enable", modes.empty() ? "" : "on");
}

void ActionWebDomain::GetSSLList(Session& ses, const std::string& owner, const std::string& names) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', names = '%s'", "GetSSLList", owner.c_str(), names.c_str());
  if (const auto choices = ListCertificates(ses, owner, names)) ses.xml.GetRoot().AppendChild(choices);
}

std::string DefaultAliases(const std::string& site) {
  return WithoutDoubleWww(str::Replace(axo_cf::GetParam("WebDefaultAliases"), "__name__", site));
}

std::string EraseWord(std::string list, const std::string& word) {
  std::string kept;
  while (!list.empty()) {
    const std::string file = str::GetWord(list, ' ');
    if (str::Lower(str::CRGetWord(file, '.')).find(word) == std::string::npos) str::inpl::Append(kept, file, " ");
  }
  return kept;
}

}  // namespace tvopriv_action_webdomain
