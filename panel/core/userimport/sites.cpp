// Sites with their redirects, error pages and protected folders.
#include <core/backup/metadata/query.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvodb/tvodb.h>

#include <tuple>

#include "remote5.h"

namespace tvopriv_action_userimport {

using axo_xml::XmlNode;
using str::url::Encode;

namespace {

/// What the form for a new site offers the user here.
struct Offers {
  explicit Offers(const std::string& user) : form(Panel().Query("func=webdomain.edit&out=devel&su=?", user).xml) {}
  StringSet Of(const std::string& field) const { return Choices(form, field); }
  /// Switches off what the user can't have here: it would cost him the site. Returns the words that tell of it.
  StringVector Fit(StringMap& site) const {
    StringVector left;
    for (const auto& [field, right, word] :
         {std::tuple("secure", "limit_ssl", "no_https"), std::tuple("cgi", "limit_cgi", "no_cgi")}) {
      if (site[field] != "on" || !form.GetRoot().Text(right).empty()) continue;
      site[field] = "off";
      left.push_back(word);
    }
    return left;
  }
  axo_xml::Xml form;
};

/// Throws for a site that the source doesn't name.
std::string IdOf(const XmlNode& site) {
  if (!site.FindNode("name")) throw axo_err::Error("userimport", "key_missed", "webdomain->name");
  return userimport::KeyOf(site, "name");
}

const std::string Statistics = "webstat";  // the panel's own folder in a site's

std::string DocRootOf(const std::string& id) {
  return axo_file::GoodPath(tvo_db::GetCache()->Query("SELECT docroot FROM webdomain WHERE name=?", id)->Str());
}

class SiteStep : public IAInternal {
 public:
  using IAInternal::IAInternal;

 protected:
  void DoExecute() override {
    backup2::Refused refused;
    while (true) try {
        IAInternal::DoExecute();
        break;
      } catch (const axo_err::Error& error) {
        if (!backup2::DropRefused(params_, params_["su"], error, refused)) throw;
      }
    if (!refused.certificate.empty())
      owner_->PushError(
          axo_err::Error("userimport", "cert_refused", refused.certificate).add_param("site", params_["name"]));
    for (const std::string& alias : refused.aliases)
      owner_->PushError(axo_err::Error("userimport", "webdomain_alias", alias).add_param("site", params_["name"]));
  }
};

/// Changes a site in its place. What it held goes only when that has been done.
class ReplaceSite : public SiteStep {
 public:
  ReplaceSite(ImportCommonTools* owner, const std::shared_ptr<ImportStat>& stat, Session& ses, const StringMap& params,
              const std::string& certificate, const std::string& stays)
      : SiteStep(owner, stat, ses, "webdomain.edit", params, "userimport", "webdomain_delete", params.at("name")),
        certificate_(certificate),
        stays_(stays) {}

 protected:
  void DoExecute() override {
    const std::string id = params_["elid"], user = params_["su"];
    try {
      SiteStep::DoExecute();
    } catch (const axo_err::Error&) {
      if (!certificate_.empty())
        TakeBack("webdomain.edit", {{"elid", id}, {"secure", "on"}, {"ssl_cert", certificate_}, {"su", user}});
      throw;
    }
    for (const auto& [list, key] :
         StringMap{{"webdomain.error", "code"}, {"webdomain.redirect", "path"}, {"webdomain.diraccess", "path"}}) {
      const auto below = Panel().Query("func=" + list + "&elid=?&su=?", id, user);
      for (const auto& row : below.elems())
        Panel().Query("func=" + list + ".delete&plid=?&elid=?&su=?", id, userimport::KeyOf(row, key), user);
    }
    EmptyFolder(tvo_db::UserByName(user), id);
  }

 private:
  /// Other sites that have the folder too, or one in it, lose nothing.
  void EmptyFolder(const std::shared_ptr<tvo_db::User>& owner, const std::string& id) const {
    const std::string root = DocRootOf(id), path = owner->GetHomeRelPath(root);
    const auto cache = tvo_db::GetCache();
    if (!cache->Query("SELECT 1 FROM webdomain WHERE docroot=? AND name<>?", root, id)->Eof()) return;
    const auto home = owner->GetHome(), folder = home.GetFolder(path);
    // A link may lead to another site's.
    if (!folder || folder.RealName() != axo_file::ConcatPath(home.RealName(), path)) return;
    // By such a link Apache finds a site with automatic subdomains under its own name.
    const auto is_itself = [&](const std::string& name) {
      return folder.Info(name).IsLink() && folder.ReadLink(name) == ".";
    };
    for (auto dir = folder.GetDir(); dir.Read();)
      if (!dir.HasPrefix(Statistics) && !is_itself(dir.name()) &&
          !(stays_ + "/").starts_with(folder.RealName() + "/" + dir.name() + "/") &&
          datapass::FindSiteWithin(owner, axo_file::ConcatPath(root, dir.name()), {id}).empty())
        dir->Remove(dir.name(), true);
  }

  const std::string certificate_, stays_;
};

}  // namespace

void ImportCommonTools::MakeSite(Session& ses, const StringMap& params, const std::string& name) {
  StringMap call = params;
  call["su"] = user_;
  if (const auto here = replaced_sites_.find(InAscii(name)); here != replaced_sites_.end()) {
    call["elid"] = call["name"] = here->first;
    call.emplace("aliases", "");  // or it would keep those that it has
    return Plan(
        std::make_shared<ReplaceSite>(this, GetStatPtr("stat_40webdomain"), ses, call, here->second, source_file_));
  }
  Plan(std::make_shared<SiteStep>(this, GetStatPtr("stat_40webdomain"), ses, "webdomain.edit", call, "userimport",
                                  "webdomain_create", name));
}

void ImportCommonTools::DeleteWWW(Session& ses, axo_xml::XPath& sites, const std::string& name_field, StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  replaced_sites_.clear();
  if (sites.empty()) return;
  const StringMap& here = GetLocalList("webdomain", "name", "owner");
  GetStatPtr("stat_40webdomain");
  for (const auto& site : sites) {
    const std::string name = site.Text(name_field), id = InAscii(name);
    const auto known = here.find(id);
    if (known == here.end()) continue;
    const std::string root = site.Text("docroot");
    if (!replace_ && known->second == user_)
      IAInternal(this, nullptr, ses, "webdomain.firstpage.drop", {{"elid", id}, {"home", root}, {"su", user_}},
                 "userimport", "webdomain_create", name)
          .Execute();
    if (replace_ && known->second == user_) {
      // Where it lies is settled when a site is made.
      const std::string home = tvo_db::UserByName(user_)->Home;
      const std::string there = axo_file::ConcatPath(home, root.empty() ? "www/" + id : root);
      if (axo_file::GoodPath(there) != DocRootOf(id)) {
        PushError(axo_err::Error("userimport", "webdomain_elsewhere", name));
        ++GetStatPtr("stat_40webdomain")->skipped;
        skip.insert(name);
        continue;
      }
      // Its files go before the others come.
      if (axo_file::IsFull(home)) throw axo_err::Error("userimport", "no_room");
      const auto secure = tvo_db::GetCache()->Query("SELECT ssl_cert FROM webdomain WHERE name=? AND secure='on'", id);
      replaced_sites_[id] = secure->Eof() ? "" : secure->Str();
    }
    // A certificate that it uses couldn't be replaced.
    if (!MayMake(ses, {"webdomain",
                       name,
                       known->second,
                       "stat_40webdomain",
                       "webdomain_alien",
                       "webdomain_delete",
                       "webdomain.edit",
                       {{"elid", id}, {"secure", "off"}, {"sok", "ok"}}}))
      skip.insert(name);
  }
}

// ---- From this version

void ImportAxo5Remote::PrepareWWW5(Session& ses, axo_xml::XPath& domains, const StringSet& skip,
                                   const StringSet& certificates) {
  const std::string excluded =
      "removed_experience_tags,userexperience,id,elid,ipsrc,analyzer_secure,analyzer_passwd,analyzer_confirm,"
      "foreground,ipaddrs,active";
  GetStatPtr("stat_40webdomain");
  const Offers offers(user_);
  const StringSet php_modes = offers.Of("php_mode");
  StringVector made;
  for (const auto& site : domains) {
    const std::string name = site.Text("name");
    if (skip.contains(name)) continue;
    StringMap params;
    userimport::FillParamsMap(site, params, excluded, false);
    if (const auto mode = params.find("php_mode"); mode != params.end() && !php_modes.contains(mode->second)) {
      AXO_LOG(logger, WARNING, "Changed PHP mode for webdomain '%s' cause original is unavailable", name.c_str());
      if (php_modes.empty())
        params.erase(mode);
      else
        mode->second = *php_modes.begin();
    }
    FitPhpVersion(params, "php_cgi_version", offers.form);
    if (const auto root = params.find("docroot"); root != params.end()) params["home"] = root->second;
    // A certificate that didn't come along would cost him the site.
    if (const auto cert = params.find("ssl_cert"); cert != params.end() && !certificates.contains(cert->second))
      cert->second = "selfsigned";

    std::string addresses;
    for (auto child = site.FirstChild(); child; child = child.Next())
      if (child.IsNode() && child.Name() == "ipaddrs") str::inpl::Append(addresses, child.Str(), " ");
    params["ipaddrs"] = GetIpList(addresses, ",");
    params["ipsrc"] = "manual";
    params["owner"] = user_;
    params["analyzer_secure"] = "off";
    params["skip_wwwskel"] = "on";  // his own pages are on their way
    params["sok"] = "ok";
    for (const std::string& word : offers.Fit(params))
      if (word != "no_cgi" || HasPrograms(site.Text("docroot"), site.Text("cgi_ext")))  // many may, and few have any
        PushError(axo_err::Error("userimport", word, name));
    MakeSite(ses, params, name);
    Rest(ses, site, "webdomain", {{"elid", InAscii(name)}});
    made.push_back(InAscii(name));
  }
  TellOwnLines(made);
}

void ImportAxo5Remote::PrepareWWWRedirect5(Session& ses, axo_xml::XPath& sites, const StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  PlanBelowSites(ses, sites, skip, {"webdomain.redirect", "path", "rmissed_wwwredirect", "webdomain_redirect_create"});
}

void ImportAxo5Remote::PrepareWWWErrPage5(Session& ses, axo_xml::XPath& sites, const StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  PlanBelowSites(ses, sites, skip, {"webdomain.error", "code", "rmissed_errpage", "webdomain_error_create"});
}

void ImportAxo5Remote::PlanBelowSites(Session& ses, const axo_xml::XPath& sites, const StringSet& skip,
                                      const Below& kind) {
  const std::string list = kind.list, form = list + ".edit";
  for (const auto& site : sites) {
    const std::string id = IdOf(site), name = site.Text("name");
    if (skip.contains(name)) continue;
    const auto found = TryRemoteQuery(user_auth_id_, "func=" + list + "&elid=" + Encode(id), kind.missed);
    for (const auto& elem : Completed(found, form + "&plid=" + Encode(id), kind.key)) {
      StringMap params;
      userimport::FillParamsMap(elem, params, "elid,id,webdomain,plid", false);
      params["sok"] = "ok";
      params["plid"] = InAscii(id);
      Call(ses, nullptr, form, params, kind.object, list == "webdomain.error" ? name : id);
    }
  }
}

void ImportAxo5Remote::PrepareWWWDiraccess5(Session& ses, axo_xml::XPath& sites, const StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const char missed[] = "rmissed_diraccess";
  const StringMap& here = GetLocalList("webdomain", "name", "owner");
  for (const auto& site : sites) {
    const std::string id = IdOf(site), name = site.Text("name");
    const auto known = here.find(InAscii(id));
    const bool stays = skip.contains(name);
    if (stays && (replace_ || known == here.end() || known->second != user_)) continue;
    const auto folders = TryRemoteQuery(user_auth_id_, "func=webdomain.diraccess&elid=" + Encode(id), missed);
    for (const auto& folder : Completed(folders, "webdomain.diraccess.edit&plid=" + Encode(id), "path")) {
      StringMap params;
      userimport::FillParamsMap(folder, params, "id,webdomain,tlist,tpath,elid,plid", false);
      const std::string path = params["path"];
      // What its owner has opened here stays open. But what only comes now must not be open to everybody.
      const std::string closed = "webdomain.diraccess&su=" + Encode(user_) + "&elid=" + Encode(InAscii(id));
      if (stays &&
          (GetLocalList(closed, "path", "path").contains(path) || tvopriv_action_metadata::HasFiles(user_, id, path)))
        continue;
      params["sok"] = "ok";
      params["plid"] = InAscii(id);
      Call(ses, nullptr, "webdomain.diraccess.edit", params, "webdomain_diraccess_create", name + path);

      // Hashes are for administrators.
      const auto users = TryRemoteQuery(
          auth_id_, "func=webdomain.diraccess.user&plid=" + Encode(id) + "&elid=" + Encode(path), missed);
      const auto rows = users.GetNodes("/doc/elem");
      userimport::Detalize(url_, auth_id_, "webdomain.diraccess.user.edit&needhash=on&plid=" + Encode(id + path),
                           "name", rows);
      for (const auto& user : rows) {
        StringMap access;
        userimport::FillParamsMap(user, access, "id,webdomain_access_dir,elid,passwd,confirm,plid,active", false);
        access["sok"] = "ok";
        access["plid"] = InAscii(id) + path;
        Call(ses, nullptr, "webdomain.diraccess.user.edit", access, "webdomain_diraccess_user_create",
             name + path + ":" + access["name"]);
        Rest(ses, user, "webdomain.diraccess.user", {{"elid", access["name"]}, {"plid", access["plid"]}});
      }
    }
  }
}

void ImportAxo5Remote::PreparePhp5(Session& ses) {
  if (keeps_settings_) return;
  const char missed[] = "rmissed_php";
  const auto below = [&](const std::string& list, const std::string& version) {
    try {
      return userimport::RemoteQuery(url_, user_auth_id_, "func=" + list + "&filter=off&elid=" + Encode(version));
    } catch (const axo_err::Error& e) {
      if (e.type() != "access") PushError(axo_err::Error("userimport", missed));  // with PHP-FPM nobody has extensions
      return axo_xml::Xml();
    }
  };
  const std::string home = GetUserHomeDir(user_);
  const StringSet switched_on = {"1", "on", "yes", "true"};
  const auto versions = List("phpversions", missed);
  for (const auto& row : versions.GetNodes("/doc/elem")) {
    const std::string version = row.Text("key");
    if (!GetLocalList("phpversions", "key", "name").contains(version)) continue;
    const auto settings = below("phpconf", version), extensions = below("phpextensions", version);
    for (const auto& setting : settings.GetNodes("/doc/elem")) {
      const std::string name = setting.Text("name");
      StringMap params;
      std::string own;
      for (const std::string mode : {"", "apache_", "cgi_", "fpm_"}) {
        // What isn't his own stays there. But without such tags visitors would read his scripts.
        const bool short_tags =
            name == "short_open_tag" && switched_on.contains(str::Lower(setting.Text(mode + "value")));
        if (setting.Text(mode + "default") != "no" && !short_tags) continue;
        MovePath(setting.FindNode(mode + "value"), old_home_, home);
        params[mode + "value"] = own = setting.Text(mode + "value");
      }
      if (params.empty() || setting.Text("available") != "yes") continue;  // the panel sets the others by itself
      params.insert({{"sok", "ok"}, {"plid", version}, {"elid", name}});
      Call(ses, nullptr, "phpconf.edit", params, "php_setting", name + " = " + own);
    }
    for (const auto& extension : extensions.GetNodes("/doc/elem"))
      if (extension.Text("state") == "enable")
        Call(ses, nullptr, "phpextensions.resume", {{"plid", version}, {"elid", extension.Text("name")}},
             "php_extension", extension.Text("name"));
  }
}

// ---- From the previous version

void ImportAxo4Tools::PrepareWWW(Session& ses, axo_xml::XPath& sites, const StringSet& skip, const StringSet& certs) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (sites.empty()) return;
  const Offers offers(user_);
  AXO_LOG(logger, TRACE, "%s webform for user '%s':\n'%s'", "PrepareWWW", user_.c_str(),
          axo_client::MaskedText(offers.form).c_str());
  const StringSet modes = offers.Of("php_mode"), analyzers = offers.Of("analyzer");
  StringSet charsets = offers.Of("charset");
  charsets.erase("off");
  GetStatPtr("stat_40webdomain");
  for (const auto& site : sites) {
    const std::string name = site.Text("domain");
    if (skip.contains(name)) continue;
    const bool secure = bool(site.FindNode("ssl"));
    StringMap params = {
        {"sok", "ok"},
        {"name", name},
        {"owner", user_},
        {"ipsrc", "manual"},
        {"ipaddrs", GetIpList(site.Text("ip") + " " + site.Text("ip6"), ",")},
        {"email", site.Text("admin")},
        {"emailcreate", "off"},
        {"secure", str::OnOff(secure)},
        {"hsts", "off"},  // which it didn't have there: some shops lead visitors back to HTTP
        {"cgi", str::OnOff(bool(site.FindNode("cgi")))},
        {"skip_wwwskel", "on"},
    };
    if (const auto root = site.FindNode("docroot")) params["home"] = root.Str();

    if (secure) {
      std::string cert = str::puny::TryDecode(site.Text("cert")).value_or(site.Text("cert"));
      if (cert.empty()) {
        AXO_LOG(logger, WARNING, "Certificate node for imported web-domain '%s' is empty, using web-domain name",
                name.c_str());
        cert = name;
      }
      params["ssl_port"] = site.Text("sslport");
      params["ssl_cert"] = certs.contains(cert) ? cert : "selfsigned";
    }

    if (const std::string charset = site.Text("charset"); charsets.contains(charset))
      params["charset"] = charset;
    else if (!charset.empty())
      AXO_LOG(logger, WARNING, "charset '%s' for webdomain '%s' is unsupported, leaving default", charset.c_str(),
              name.c_str());
    if (const std::string index = site.Text("index"); !index.empty()) params["dirindex"] = index;

    std::string aliases = site.Text("alias");
    const std::string kind = site.Text("autosubdomain"), all = "*." + name;
    params["autosubdomain"] = kind == "asddir"      ? "autosubdomain_dir"
                              : kind == "asdsubdir" ? "autosubdomain_subdir"
                                                    : "off";
    if (params["autosubdomain"] != "off" && aliases.find(all) == std::string::npos)
      str::inpl::Append(aliases, all, " ");
    params["aliases"] = aliases;

    if (!SetPhpMode(params, site, modes, name)) PushError(axo_err::Error("userimport", "no_php", name));
    SetLogParams(params, site, analyzers);
    for (const std::string& word : offers.Fit(params)) PushError(axo_err::Error("userimport", word, name));
    MakeSite(ses, params, name);
    if (secure) PlanRenewal(ses, params["ssl_cert"], name, aliases);
  }
}

bool ImportAxo4Tools::SetPhpMode(StringMap& params, const XmlNode& site, const StringSet& modes,
                                 const std::string& site_name) {
  const std::string php = site.Text("php");
  params["php"] = str::OnOff(!php.empty() && !modes.empty());
  if (php.empty()) return true;
  if (modes.empty()) return false;
  const char usual[] = "php_mode_mod";
  const struct {
    const char *php, *mode;
  } same[] = {{"phpmod", usual},
              {"phpcgi", "php_mode_cgi"},
              {"phpfcgi", "php_mode_fcgi_apache"},
              {"phpfcgi", "php_mode_fcgi_nginxfpm"}};
  for (const auto& way : same) {
    if (php != way.php || !modes.contains(way.mode)) continue;
    params["php_mode"] = way.mode;
    return true;
  }
  const std::string mode = modes.contains(usual) ? usual : *modes.begin();
  AXO_LOG(logger, WARNING, "webdomain '%s' PHP mode '%s' replaced with '%s'", site_name.c_str(), php.c_str(),
          mode.c_str());
  params["php_mode"] = mode;
  return true;
}

void ImportAxo4Tools::SetLogParams(StringMap& params, const XmlNode& site, const StringSet& analyzers) {
  const std::string access = site.Text("accesslog"), errors = site.Text("errlog");
  const auto is_on = [](const std::string& log) { return log == "enabled" || log == "rotated"; };
  const auto or_else = [&site](const char* field, const char* usual) {
    const std::string text = site.Text(field);
    return text.empty() ? usual : text;
  };
  params["log_access"] = str::OnOff(is_on(access));
  params["log_error"] = str::OnOff(is_on(errors));
  params["analyzer_secure"] = "off";
  if (access == "rotated" || errors == "rotated") {
    const std::string period = site.Text("rotper");
    params["rotation_period"] = period == "bysize"  ? "by_size"
                                : period == "month" ? "every_month"
                                : period == "week"  ? "every_week"
                                                    : "every_day";
    if (period == "bysize") params["rotation_size"] = or_else("size", "100");
    params["rotation_count"] = or_else("arcnum", "10");
  }
  const std::string analyzer = site.Text("analyzer");
  if (!is_on(access) || analyzer.empty()) return;
  params["analyzer"] = analyzers.contains(analyzer) ? analyzer : "off";
  if (!analyzers.contains(analyzer)) return;
  if (site.Text("analper") == "hour") params["analyzer_period"] = "every_hour";
  if (const std::string lang = site.Text("anallang"); analyzer == "awstats" && lang != "auto")
    params["analyzer_lang"] = lang;
}

void ImportAxo4Tools::PrepareWWWRedirect(Session& ses, axo_xml::XPath& redirects, axo_xml::XPath& sites,
                                         const StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (sites.empty()) return;
  for (const auto& redirect : redirects) {
    const std::string site = redirect.Text("domain"), path = redirect.Text("name");
    if (skip.contains(site)) continue;
    Call(ses, nullptr, "webdomain.redirect.edit",
         {{"sok", "ok"},
          {"plid", InAscii(site)},
          {"status", redirect.Text("code") == "seeother" ? "303" : "301"},
          {"path", path},
          {"url", redirect.Text("url")}},
         "webdomain_redirect_create", site + path);
  }
}

void ImportAxo4Tools::PrepareWWWErrPage(Session& ses, axo_xml::XPath& error_pages, axo_xml::XPath& sites,
                                        const StringSet& skip) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (sites.empty()) return;
  for (const auto& page : error_pages) {
    const std::string site = page.Text("domain"), code = page.Text("name");
    if (skip.contains(site)) continue;
    Call(ses, nullptr, "webdomain.error.edit",
         {{"sok", "ok"}, {"plid", InAscii(site)}, {"code", code}, {"uri", page.Text("url")}}, "webdomain_error_create",
         site + ":" + code);
  }
}

}  // namespace tvopriv_action_userimport
