// What the page "Software" has to know of further versions of PHP.
#include <core/feature/catalog/change.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_group.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/alt.h>
#include <web/php/log.h>
#include <web/php/user_env.h>

#include <algorithm>

namespace tvopriv_php_alt {
namespace {

using axo_xml::XmlNode;
using php::logger;
using tvo_api::Session;
using tvo_db::Sql;
using tvo_features::TurnOff;

const std::string ApacheField = "packagegroup_apache";

bool HasWebDomains(const std::string& version) {
  const std::string sites = Sql("SELECT COUNT(*) FROM webdomain WHERE php='on' AND php_cgi_version=?", version);
  return !version.empty() && tvo_db::GetCache()->Query(sites)->AsString(0) != "0";
}

/// Those whose pool is to run it, or still does.
bool HasUsers(const std::string& version, StringSet& names) {
  if (version.empty()) return false;
  const auto row = tvo_db::GetCache()->Query(
      "SELECT users.name FROM users JOIN userprops ON userprops.users=users.id WHERE users.level=16 AND userprops.name "
      "IN ('limit_php_fpm_version', 'limit_php_fpm_version_current') AND userprops.value=?",
      version);
  for (; !row->Eof(); row->Next()) names.insert(row->AsString(0));
  return !names.empty();
}

/// Who needs the version of a feature, and the fields of that feature's form.
struct Uses {
  explicit Uses(const std::string& feature) {
    const std::string version = feature.starts_with("altphp") ? FeatureToVersion(feature) : "";
    if (version.empty()) return;
    StringSet names;
    if (HasUsers(version, names)) users = str::Join(names, ", ");
    apache = php::GetApacheVersion() == version;
    sites = HasWebDomains(version);
    const std::string box = "package_" + str::Replace(version, "-", "");
    group_field = "packagegroup_" + feature + "gr";
    fpm_field = box + "_fpm";
    apache_field = box + "_mod_apache";
  }

  bool Any() const { return apache || sites || !users.empty(); }

  void KeepForApache() const {
    if (apache) throw axo_err::Error("package_altphp", "default_apache");
  }
  void KeepForUsers() const {
    if (!users.empty()) throw axo_err::Error("package_altphp", "default_fpm", users);
  }
  void Keep() const {
    KeepForApache();
    KeepForUsers();
    if (sites) throw axo_err::Error("package_altphp", "has_www_domain");
  }

  bool apache = false;
  bool sites = false;
  std::string users;
  std::string group_field, fpm_field, apache_field;
};

bool ApacheRunsOne() {
  return tvo_api::HasFeature("apache") && php::GetApacheVersion() != php::Native;
}

StringVector Features(const Session& ses) {
  StringVector features;
  axo_session::SplitElid(ses.Param("elid"), features);
  return features;
}

/// Makes a control of the form read-only, unless it is `off`. Returns what holds its field, or an empty node.
XmlNode Lock(const Session& ses, const std::string& name, const std::string& off) {
  const std::string quoted = axo_xml::EscapePropValue(name);
  const auto control = ses.xml.GetNode("/doc/metadata/form//field/*[@name=" + quoted + "]");
  if (!control || ses.xml.GetNode("/doc/*[name()=" + quoted + "][.='" + off + "']")) return {};
  return control.SetProp("readonly", "yes").Parent(2);
}

void AddNote(const XmlNode& page, const std::string& message) {
  const auto field = page.AppendChild("field").SetProp("name", message + "d").SetProp("noname", "yes");
  field.AppendChild("textdata").SetProp("type", "msg").SetProp("name", message);
}

/// Versions are registered when the panel starts.
struct EventFeatureCheck : tvo_api::Event {
  EventFeatureCheck() : Event("feature.check", "altphp.features", After, "") {}

  void AfterExecute(Session& ses) const override {
    const std::string package = ses.Param("elid");
    if (!package.starts_with("tvo-php")) return;
    // Its set-up may have changed the values with which each user's PHP as CGI begins.
    if (php::cgi_modules->contains(package)) php::MergeUserINIs(package);
    AXO_LOG(logger, WARNING, "Package '%s' of tvo-altphp installed. Need to restart", package.c_str());
    tvo_api::Submit("exit");
  }
};

struct EventFeatureEditCheck : tvo_api::Event {
  EventFeatureEditCheck() : Event("feature.edit", "feature.edit.php", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const Uses uses(ses.Param("elid"));
    if (!uses.Any()) return;
    const auto unticked = [&](const std::string& box) { return ses.OldValue(box) == "on" && !ses.Checked(box); };
    if (ses.Param(uses.group_field) == TurnOff && ses.OldValue(uses.group_field) == tvo_features::TurnOn) uses.Keep();
    if (unticked(uses.fpm_field)) uses.KeepForUsers();
    if (unticked(uses.apache_field)) uses.KeepForApache();
  }

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet()) return;
    const Uses uses(ses.Param("elid"));
    const XmlNode page = uses.Any() ? Lock(ses, uses.group_field, TurnOff) : XmlNode();
    if (!page) return;
    if (uses.sites) AddNote(page, "alt_php_has_webdomain");
    if (!uses.users.empty()) {
      Lock(ses, uses.fpm_field, "off");
      AddNote(page, "alt_php_has_fpm");
      const auto list = page.AppendChild("field").SetProp("name", "fpm_users").AppendChild("textarea");
      list.SetProp("type", "data").SetProp("name", "fpm_users").SetProp("readonly", "yes");
      ses.NewNode("fpm_users", uses.users);
    }
    if (uses.apache) {
      Lock(ses, uses.apache_field, "off");
      AddNote(page, "alt_php_has_apache");
    }
  }
};

struct EventFeatureSuspendCheck : tvo_api::Event {
  EventFeatureSuspendCheck() : Event("feature.suspend", "feature.suspend.php", After, "") {}

  void BeforeExecute(Session& ses) const override {
    for (const auto& feature : Features(ses)) Uses(feature).Keep();
  }
};

struct ApacheVersionFeatureSuspend : tvo_api::Event {
  ApacheVersionFeatureSuspend() : Event("feature.suspend", "feature.suspend.apache_version", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ApacheRunsOne() && std::ranges::count(Features(ses), "web"))
      throw axo_err::Error("package_apache", "not_native");
  }
};

struct ApacheVersionFeatureEdit : tvo_api::Event {
  ApacheVersionFeatureEdit() : Event("feature.edit", "feature.edit.apache_version", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("elid") != "web" || !ApacheRunsOne()) return;
    const std::string old = ses.OldValue(ApacheField);
    if (old != TurnOff && ses.Param(ApacheField) != old) throw axo_err::Error("package_apache", "not_native");
  }

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet() || ses.Param("elid") != "web" || !ApacheRunsOne()) return;
    if (const XmlNode page = Lock(ses, ApacheField, TurnOff)) AddNote(page, "apache_not_native");
  }
};

}  // namespace

void MakeFeatureChecks() {
  new EventFeatureCheck;
  new EventFeatureEditCheck;
  new EventFeatureSuspendCheck;
  new ApacheVersionFeatureSuspend;
  new ApacheVersionFeatureEdit;
}

}  // namespace tvopriv_php_alt
