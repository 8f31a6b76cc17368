// The catalogue as users see it: what a site has, and what it can get.
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvodb/tvodb.h>
#include <web/aps/action_aps.h>
#include <web/aps/aps_settings.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

namespace tvopriv_action_aps {
namespace {

using axo_xml::XmlNode;
using tvo_db::GetCache;
using tvopriv_action_webdomain::Domain;

// Serves two forms: the catalogue, with what a site has and what can be installed, and the choice
// among the versions of one application. Get fills the lists, and Set turns the pressed button
// into a redirect to the next step, which GoTo builds. CheckElemAccess has to run before anything
// that reads web_id or web_owner_name, since it puts them into the request; without a site both
// stay unset. An ordinary installation passes through aps.choosever when there are several
// versions, while a quick one takes the default and goes straight to the licence.
XmlNode AddRow(const XmlNode& list, ApsSettings& settings, const std::string& id, const std::string& name,
               const std::string& version, const std::string& summary) {
  const auto row = list.AppendChild("elem");
  row.AppendChild("id", id);
  row.AppendChild("image", "/manimg/common/img/" + settings.GetImage(name));
  row.AppendChild("name", name);
  row.AppendChild("version", version);
  row.AppendChild("description", summary);
  return row;
}

void AddButton(const XmlNode& cell, const char* name) {
  cell.AppendChild("button").SetProp("name", name).SetProp("type", "submit");
}

void ShowInstalled(Session& ses, ApsSettings& settings) {
  const auto list = ses.NewNode("list").SetProp("name", "aps_installed");
  // The join returns a row for each entry, so one installation spans several rows. Sorting by
  // aa.id after the name keeps them together, even when a site has the same application twice.
  const auto rows = GetCache()->Query(
      "SELECT aa.id AS id, e.name AS name, e.value AS value, e.lang AS lang, aa.path AS path FROM aps_entry AS e INNER "
      "JOIN aps ON e.aps = aps.id INNER JOIN aps_assign aa ON aps.id = aa.aps WHERE webdomain=? AND e.name IN ('name', "
      "'version', 'release', 'summary') ORDER BY aps.name, aa.id",
      ses.IParam("web_id"));
  if (!rows->Eof()) ses.NewNode("web_filled", "on");
  while (!rows->Eof()) {
    // Read before Description, which takes the rows of this installation and moves the cursor past
    // them; the loop has no step of its own.
    const std::string id = rows->AsString("id"), path = rows->AsString("path");
    const Description about(*rows, ses.conn.lang());
    const auto row = AddRow(list, settings, id, about.name, about.version, about.summary);
    AddButton(row.AppendChild("action"), "delete");
    row.AppendChild("desc_path", "desc_path");
    row.AppendChild("path", path);
  }
}

void ShowInstallable(Session& ses, ApsSettings& settings) {
  Scripts scripts;
  GetUserScripts(ses, scripts);
  if (scripts.empty()) return;
  ses.NewNode("list_filled", "on");
  const auto list = ses.NewNode("list").SetProp("name", "aps_installable");
  const bool has_sites = CheckDomainCount(ses);
  bool single = true;
  for (const auto& [name, versions] : scripts) {
    // Relies on each application having a version marked as default. That version stands for the
    // whole application: with 1.0-1 and 2.0-1 enabled and the latter the default, the row shows
    // "2.0-1*".
    const auto shown = std::ranges::find_if(versions, [](const auto& version) { return version.second.is_default; });
    const auto row =
        AddRow(list, settings, name, name, shown->first + (versions.size() > 1 ? "*" : ""), shown->second.summary);
    const auto action = row.AppendChild("action");
    if (has_sites) AddButton(action, "install");
    // The quick way has no step for choosing a site, so it is offered only when the page belongs
    // to one.
    if (ses.IHas("web_id")) AddButton(row.AppendChild("action_q"), "quickinstall");
    if (versions.size() > 1) single = false;
  }
  // Set only when no application has a second version, that is, when no row carries an asterisk.
  if (single) ses.NewNode("single_vers", "on");
}

/// An element is a site; without one the page is the catalogue alone.
class ActionAPSUserCatalog : public tvo_api::FormAction {
 public:
  ActionAPSUserCatalog() : FormAction("aps.user_catalog", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return CheckWizAccess(who); }

  void Get(Session& ses, const std::string& site) const override {
    // Comes first because it throws for a site that isn't the caller's, and because the lists
    // below depend on the web_id it leaves.
    CheckElemAccess(ses, site);
    ApsSettings settings;
    if (site.empty()) {
      ses.xml.RemoveNodes("/doc/metadata/form/page[@name='info_installed']");
    } else {
      ShowInstalled(ses, settings);
    }
    ShowInstallable(ses, settings);
  }

  void Set(Session& ses, const std::string& site) const override {
    // Checked again here, as a request with a button can come without the form having been opened.
    CheckElemAccess(ses, site);
    // What id holds depends on the button: the number of an installation for delete, the name of
    // an application for the two ways to install.
    const std::string button = ses.Param("clicked_button"), id = ses.Param("id"), owner = ses.IParam("web_owner_name");
    if (button == "quickinstall") return ApsQuickInstall(ses, site, id);
    if (button == "install") {
      const Versions versions = UserVersions(ses, id, "id");
      if (versions.size() > 1) return GoTo(ses, "aps.choosever", id, site, owner);
      // A single version leaves nothing to choose. This counts on UserVersions returning at least
      // one.
      return GoTo(ses, "aps.install.start", versions.begin()->second.id, site, owner);
    }
    if (button != "delete") {
      AXO_LOG(logger, WARNING, "Unknown action '%s'", button.c_str());
    } else if (!site.empty()) {  // only the record: files and databases are their owner's
      // The site in the condition ties the record to the access check: an id that belongs to
      // another site deletes nothing.
      GetCache()->Get<APSAssign>()->DbDelete("id=? AND webdomain=?", id, ses.IParam("web_id"));
    }
    GoTo(ses, name(), site, "", "");
  }

 private:
  // An empty name passes and sets nothing. A user has to own the site, and a reseller has to be in
  // charge of its owner; administrators and higher levels pass, and what is left below them is
  // refused whatever the site.
  void CheckElemAccess(Session& ses, const std::string& name) const {
    if (name.empty()) return;
    const auto site = GetCache()->Get<Domain>();
    if (!site->Name.Lookup(name)) throw axo_err::Missed("elid", name);
    const auto owner = GetOwner(site);
    const int level = ses.auth.level();
    if (level == axo_access::User || level == axo_access::Reseller) {
      const std::string in_charge = level == axo_access::User ? owner->Id.AsString() : owner->Owner.AsString();
      if (in_charge != ses.auth.ext("id")) throw axo_err::Access("elid", name);
    } else if (level < axo_access::Admin) {
      throw axo_err::Access("function", this->name()).add_message("msgval", this->name());
    }
    ses.SetIParam("web_id", site->Id);
    ses.SetIParam("web_owner_name", owner->Name);
  }

  static void ApsQuickInstall(Session& ses, const std::string& site, const std::string& name) {
    const std::string id = DefaultVersionId(ses, name);
    APSInstall(ses, VersionById(id));
    // The extra parameter travels inside the function's name, which GoTo puts into the target as
    // it is.
    GoTo(ses, "aps.install.license&quick=on", id, site, ses.IParam("web_owner_name"));
  }
};

/// An element is an application's name.
struct ActionAPSChooseVer : tvo_api::FormAction {
  ActionAPSChooseVer() : FormAction("aps.choosever", axo_access::AccessUser) {}

  void Get(Session& ses, const std::string& name) const override {
    std::string proposed;
    ses.NewSelect("ver");
    for (const auto& [text, version] : UserVersions(ses, name, "elid")) {
      // The key is the text of the version and not its id, so Set has to look the id up again.
      const auto choice =
          ses.AddChildNode("val", text).SetProp("key", text).SetProp("color", version.is_default ? "green" : "blue");
      if (!version.is_default) continue;
      choice.SetProp("priority", "-1");
      proposed = text;
    }
    // Stays empty when no version is marked as default, and then nothing is preselected.
    ses.NewNode("ver", proposed);
    // The form carries these two along so that Set can pass them on to the installation.
    for (const char* param : {"owner", "webdomain"})
      if (!ses.Param(param).empty()) ses.NewNode(param, ses.Param(param));
  }

  void Set(Session& ses, const std::string& name) const override {
    // The list is built anew, so a version that the user can't have at this moment is refused,
    // even if the form offered it earlier.
    const Versions versions = UserVersions(ses, name, "elid");
    const auto chosen = versions.find(ses.Param("ver"));
    if (chosen == versions.end()) throw axo_err::Value("ver", ses.Param("ver"));
    GoTo(ses, "aps.install.start", chosen->second.id, ses.Param("webdomain"), ses.Param("owner"));
  }
};

}  // namespace

// Values are encoded and empty ones left out: Blog without a site or owner gives
// "func=aps.choosever&elid=Blog". The function's name is not encoded, so it has to be fit for a
// target already.
void GoTo(Session& ses, const std::string& func, const std::string& elid, const std::string& site,
          const std::string& owner) {
  std::string target = "func=" + func;
  for (const auto& [name, value] : {std::pair{"&elid=", elid}, {"&webdomain=", site}, {"&owner=", owner}})
    if (!value.empty()) target += name + str::url::Encode(value);
  ses.Ok(Session::OkForm, target);
}

void AddUserCatalog() {
  new ActionAPSChooseVer;
  new ActionAPSUserCatalog;
}

}  // namespace tvopriv_action_aps
