#include <backup_common/kit/arrival.h>
#include <core/backup/metadata/kinds.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

/// In place of a certificate's name: the panel makes one.
constexpr char SelfSigned[] = "selfsigned";

/// There no ".htaccess" has PHP run in ".html" pages.
constexpr char NginxAlone[] = "php_mode_fcgi_nginxfpm";

/// The list has no form button, but its rows have a form.
class WebDomainDirAccessSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string&, bool) override {
    return BaseSaver::SaveForm(elid, plid, node, func + ".edit", true);
  }
};

/// What was closed must not be open: where the folder can't be protected, its site stays closed.
class DirAccessRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    const bool made = BaseRestorer::RestoreElem(elid, plid, elem, exists, report);
    if (made || exists) return made;
    report.SaveMetadataReport(query.Call("webdomain.suspend", {{"elid", plid}}), plid, "webdomain.edit");
    AddError(report, plid, "webdomain.edit", "backup2_open_folder", {{"folder", elid}});
    return false;
  }
};

/// Fits a site to what its owner may have here. Each change is in the report, and the site is made all the same.
class WebDomainRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    const Xml form = query.Call(func);
    const Site site = {elid, elem, form, report};
    if (exists && HasGoodCertificate(query, func, elid, "ssl_cert"))
      for (const char* field : {"secure", "ssl_cert"}) DropParam(elem, field);
    FitStatistics(site);
    FitPhp(site);
    FitFlag(site, "secure", "limit_ssl", "backup2_change_ssl");
    FitCertificate(site);
    FitFlag(site, "cgi", "limit_cgi", "backup2_change_cgi");
    AddParam(elem, "skip_wwwskel", "on");  // his own files come back
    if (query.rest) AddParam(elem, "awaits_files", "on");
    // Another panel's lie where its converter has put them.
    if (!query.ours && elem.GetProp("placed") != "yes") AddParam(elem, "follows_files", "on");
    const bool made = BaseRestorer::RestoreElem(elid, plid, elem, exists, report);
    if (made && !refused_.certificate.empty()) site.Tell("backup2_webdomain_ssl");
    for (const std::string& name : made ? refused_.aliases : StringVector())
      site.Tell("backup2_webdomain_alias", {{"name", name}});
    // Its files come all the same, and a site that is made of them by hand shows all folders.
    for (auto list = elem.FirstChild(); !made && !exists && list; list = list.Next())
      for (auto folder = list.FirstChild(); folder; folder = folder.Next())
        if (folder.IsNode() && folder.GetProp("name") == "webdomain.diraccess.edit")
          site.Tell("backup2_webdomain_closed", {{"folder", folder.GetProp("elid")}});
    return made;
  }

 protected:
  Xml Send(const std::string& name, const Xml&) override {
    for (StringMap sent = query.params;; query.params = sent) {
      const Xml reply = query.Call(name);
      const XmlNode error = reply.GetNode("/doc/error");
      if (!error || !backup2::DropRefused(sent, query.user, axo_err::Error(error), refused_)) return reply;
    }
  }

 private:
  struct Site {
    const std::string& elid;
    const XmlNode& elem;
    const Xml& form;
    backup2::BackupReport& report;

    void Tell(const std::string& type, const StringMap& params = {}) const {
      AddError(report, elid, elem.GetProp("name"), type, params);
    }
  };

  static void FitStatistics(const Site& site) {
    const std::string analyzer = ParamText(site.elem, "analyzer");
    if (!analyzer.empty() && analyzer != "off" && !Offers(site.form, "analyzer", analyzer)) {
      for (const char* field : {"analyzer", "analyzer_lang", "analyzer_period", "analyzer_secure"})
        DropParam(site.elem, field);
      site.Tell("no_same_analyzer");
    }
    if (ParamText(site.elem, "analyzer_secure") != "on") return;
    const std::string password = str::hex::Encode(str::Random(10));
    for (const char* field : {"analyzer_passwd", "analyzer_confirm"}) {
      DropParam(site.elem, field);
      AddParam(site.elem, field, password);
    }
  }

  static void FitPhp(const Site& site) {
    const auto php = GetElemParam(site.elem, "php"), mode = GetElemParam(site.elem, "php_mode");
    const StringVector modes = Choices(site.form, "php_mode");
    if (php && php.Str() == "on" && modes.empty()) {
      for (const char* field : {"php_mode", "php_enable"}) DropParam(site.elem, field);
      php.SetContent("off");
      site.Tell("backup2_no_php");
    } else if (php && php.Str() == "on" && mode && !Offers(site.form, "php_mode", mode.Str())) {
      TellMode(site, mode.Str(), modes.front());
      mode.SetContent(modes.front());
    }

    // Other panels' backups name no mode: their sites get the form's own.
    if (php && !mode && php.Str() == "on" && site.elem.GetProp("runs_pages") == "yes" &&
        modes == StringVector{NginxAlone})
      site.Tell("backup2_webdomain_pages");

    const std::string version = ParamText(site.elem, "php_cgi_version");
    if (version.empty() || Offers(site.form, "php_cgi_version", version)) return;
    DropParam(site.elem, "php_cgi_version");
    if (version != "native") site.Tell("backup2_php_cgi_version", {{"version", version}});
  }

  /// Both modes are shown by their names.
  static void TellMode(const Site& site, const std::string& old, const std::string& mode) {
    const Xml reply;
    const XmlNode error = reply.GetRoot().AppendChild("error").SetProp("type", "backup2_change");
    AddParam(error, "old", old).SetProp("type", "msg");
    AddParam(error, "new", mode).SetProp("type", "msg");
    site.report.SaveMetadataReport(reply, site.elid, site.elem.GetProp("name"));
  }

  /// One that the panel didn't take, or that had gone before, must not cost the whole site.
  void FitCertificate(const Site& site) const {
    const auto certificate = GetElemParam(site.elem, "ssl_cert");
    if (!certificate || certificate.Str() == SelfSigned || ParamText(site.elem, "secure") != "on") return;
    if (query.Call("sslcert").GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(certificate.Str()) + "]")) return;
    certificate.SetContent(SelfSigned);
    site.Tell("backup2_webdomain_ssl");
  }

  static void FitFlag(const Site& site, const char* field, const std::string& right, const char* type) {
    const auto flag = GetElemParam(site.elem, field);
    if (!flag || flag.Str() != "on" || !Text(site.form, "/doc/" + right).empty()) return;
    flag.SetContent("off");
    if (site.elem.GetProp("has_" + std::string(field)) != "no") site.Tell(type);  // others have it for all sites
  }

  backup2::Refused refused_;
};

}  // namespace

void AddSites(Kinds& kinds) {
  kinds.savers["webdomain.diraccess"] = Make<WebDomainDirAccessSaver, DummySaver>;
  kinds.restorers["webdomain.diraccess.edit"] = Make<DirAccessRestorer, DummyRestorer>;
  kinds.restorers["webdomain.edit"] = Make<WebDomainRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
