// The page "Software". A request only says what is wished; sbin/feature does the work, in the background.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/output.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "catalog/change.h"

namespace tvo_features {
namespace {

axo_log::Module logger("feature", "panvera");

using tvo_api::Session;

const std::string Program = "sbin/feature", Queue = "feature";

bool IsBusy(const std::string& feature) {
  return axo_task::IsRuning(Program, feature, Queue);
}

/// Why the feature's last change failed; empty when it didn't.
std::string Failure(const std::string& feature) {
  auto task = axo_task::GetInfo(Program, feature, Queue);
  if (task["status"] != "ERR") return {};
  const std::string reason = str::Trim(task["result"]);
  return reason.empty() ? "The last change was cut off." : reason;
}

void StartTask(const std::string& feature, const StringVector& wishes) {
  axo_task::LongTask(Program, feature, Queue).SetParams(wishes).Start(axo_task::AtCommit | axo_task::Reenter);
}

void RefuseWhileBusy(const std::string& feature) {
  if (IsBusy(feature)) throw axo_err::Error("feature", "busy", feature);
}

/// Whether a task has work to do although the packages look as wished: the last one may have ended halfway.
bool IsUnsettled(const std::string& feature) {
  return !Failure(feature).empty() || axo_file::Exists(UnfinishedFile);
}

std::string Title(const Session& ses, const PackageList& packages) {
  const std::string title = tvo_api::Messages(ses.conn.lang(), "feature", true).Msg("name_" + packages.front().feature);
  return title.empty() ? packages.front().dispname : title;
}

/// "nginx 1.22.1": a version as the software's makers count it.
std::string Described(const PackageInfo& package) {
  const auto debian = package.sysversion.find_first_of("-+~");
  return str::Append(package.dispname, package.sysversion.substr(0, debian), " ");
}

class ActionFeature : public tvo_api::ListAction {
 public:
  ActionFeature() : ListAction("feature", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    const Catalog catalog;
    for (const auto& feature : catalog.Features()) AddRow(ses, feature, catalog.PackagesOf(feature));
  }

 private:
  static void AddRow(Session& ses, const std::string& feature, const PackageList& packages) {
    std::string installed;
    for (const auto& package : packages)
      if (package.state == Installed) str::inpl::Append(installed, Described(package), ", ");
    const std::string title = Title(ses, packages);
    ses.NewElem();
    ses.AddChildNode("name", feature);
    ses.AddChildNode("dispname", title);
    ses.AddChildNode("packages", installed);
    ses.AddChildNode("active", installed.empty() ? "off" : "on");
    if (IsBusy(feature)) {
      ses.AddChildNode("busy", axo_task::GetInfo(Program, feature, Queue)["status"] == "PRE" ? "queued" : "on");
      if (const auto page = ses.xml.GetNode("/doc/metadata")) page.SetProp("autoupdate", "3");
    } else if (const std::string reason = Failure(feature); !reason.empty()) {
      ses.AddChildNode("failed", "on");
      ses.NewBanner("feature_failed", Session::Banner::Error)
          .SetLink("longtask", Session::Banner::Func)
          .SetParam("name", title)
          .SetParam("reason", reason);
    } else if (installed.empty()) {
      ses.AddChildNode("absent", "on");
    }
  }
};

/// What the fields of a feature's form hold while nothing is changed.
StringMap FieldValues(const Catalog& catalog, const std::string& feature) {
  StringMap values;
  for (const auto& package : catalog.PackagesOf(feature)) {
    values.try_emplace(FieldName(package), package.group.empty() ? "off" : TurnOff);
    if (package.state == Installed) values[FieldName(package)] = OnValue(catalog, package);
  }
  return values;
}

class ActionEdit : public tvo_api::FormAction {
 public:
  explicit ActionEdit(const Action* list) : FormAction("edit", axo_access::AccessAdmin, list) {}

  // The hooks of other modules compare fields with their old values: they find both, however the form was sent.
  void Validate(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const auto shown = str::Split<StringMap>(ses.Param("shown"), " ");
    for (const auto& [field, value] : FieldValues(Catalog(), ses.Param("elid"))) {
      ses.SetIParam("oldvalue_" + field, value);
      // A page that was open while other software came would take that away again.
      const auto was = shown.find(field);
      const bool untouched = was != shown.end() && was->second == ses.Param(field);
      if (untouched || !ses.Has(field)) ses.SetParam(field, value);
    }
  }

  void Get(Session& ses, const std::string& feature) const override {
    const Catalog catalog;
    const PackageList packages = catalog.PackagesOf(feature);
    ses.NewNode("elid", feature);
    ses.NewNode("dispname", Title(ses, packages));
    const StringMap values = FieldValues(catalog, feature);
    for (const auto& [field, value] : values) ses.NewNode(field, value);
    if (ses.conn.format().IsHtml()) ses.NewNode("shown", str::Join(values, " "));  // programs say what they want
    for (const auto& package : packages)
      if (!package.group.empty()) AddChoice(ses, package, OnValue(catalog, package));
    if (!ses.xml.GetNode("/doc/metadata/form")) return;
    AddFields(ses, catalog, packages);
    const auto serves = [](const auto& package) { return !package.web.empty() && package.state == Installed; };
    if (std::ranges::none_of(packages, serves)) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='sites_down']");
  }

  void Set(Session& ses, const std::string& feature) const override {
    RefuseWhileBusy(feature);
    const Catalog catalog;
    const StringVector wishes = FormWishes(catalog, ses);
    const StringSet after = Outcome(catalog, wishes);
    StringVector staying;
    for (const auto& package : catalog.PackagesOf(feature))
      if (after.contains(package.name)) staying.push_back("+" + package.sysname);

    if (staying.empty() && !wishes.empty()) return tvo_api::GetAction("feature.suspend.one").Run(ses);
    if (wishes.empty() && !IsUnsettled(feature)) return;
    StartTask(feature, wishes.empty() ? staying : wishes);
    if (std::ranges::any_of(wishes, [](const auto& wish) { return wish.starts_with('+'); })) TellOfRights(ses);
  }

 private:
  /// Their presets are from before, and nothing would tell why the new software is missing in their menus and forms.
  static void TellOfRights(Session& ses) {
    const auto user = tvo_db::GetCache()->Query("SELECT 1 FROM users WHERE level=?", int(axo_access::User));
    if (!user->Eof()) ses.NewBanner("feature_rights", Session::Banner::Info).SetLink("user", Session::Banner::Func);
  }

  static void AddChoice(Session& ses, const PackageInfo& package, const std::string& value) {
    const std::string field = FieldName(package);
    auto choices = ses.xml.GetNode("/doc/slist[@name=" + axo_xml::EscapePropValue(field) + "]");
    if (!choices) {
      choices = ses.NewSelect(field);
      ses.AddChildNode("msg", TurnOff);
    }
    choices.AppendChild("val", package.dispname).SetProp("key", value);
  }

  static void AddFields(Session& ses, const Catalog& catalog, const PackageList& packages) {
    const tvo_api::Messages texts(ses.conn.lang(), "feature.edit", true);
    auto page = ses.NewPage("packages", "");
    StringSet names, made;
    for (const auto& package : packages) names.insert(package.name);
    for (const auto package : SetUpOrder(catalog, names)) {
      const std::string field = FieldName(*package);
      if (!made.insert(field).second) continue;
      const bool box = package->group.empty();
      const std::string title = box ? package->dispname : texts.Msg("packagegroup");
      page.NewField(box ? "checkbox" : "select", field, texts.Has(field) ? "" : title);
    }
    ses.xml.RemoveNodes("/doc/metadata/form//field/desc");
  }
};

class ActionSuspend : public tvo_api::GroupAction {
 public:
  explicit ActionSuspend(const Action* list) : GroupAction("suspend", axo_access::AccessAdmin, list) {}

  void ProcessOne(Session& ses, const std::string& feature) const override {
    RefuseWhileBusy(feature);
    const Catalog catalog;
    if (RemovalWishes(catalog, feature).empty() && !IsUnsettled(feature)) return;
    // One feature may need another that goes with it, so each task is asked for all; the later ones find it done.
    const StringVector wishes = RemovalWishes(catalog, &ses.action == this ? ses.Param("elids") : feature);
    Outcome(catalog, wishes);  // refuses what others need
    StartTask(feature, wishes);
  }
};

/// Called for each package that was installed or removed, with its sysname as "elid". Other modules hang events on it.
class ActionCheck : public tvo_api::Action {
 public:
  explicit ActionCheck(const Action* list) : Action("check", axo_access::AccessAdmin, list) {}
  void Execute(Session& ses) const override { ses.Ok(); }
};

/// Sets up again all that is on, as an update does: a backup may have brought settings of another day. The task has an
/// id of its own, for which the restore waits.
class ActionAgain : public tvo_api::Action {
 public:
  explicit ActionAgain(const Action* list) : Action("again", axo_access::AccessSuper, list) {}
  void Execute(Session& ses) const override {
    const Catalog catalog;
    StringVector wishes;
    for (const auto& package : catalog.Packages())
      if (package.state == Installed) wishes.push_back("+" + package.sysname);
    if (!wishes.empty()) StartTask("again", wishes);
    ses.Ok();
  }
};

struct EventNoSoftware : tvo_api::Event {
  EventNoSoftware() : Event("desktop", "feature.none", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (tvo_api::GetAction("feature").Authorize(ses.auth) && Catalog().On().empty())
      ses.NewBanner("feature_none", Session::Banner::Info).SetLink("feature", Session::Banner::Func);
  }
};

TVO_MODULE(features, "") {
  const auto list = new ActionFeature;
  new ActionEdit(list);
  new ActionSuspend(list);
  new ActionCheck(list);
  new ActionAgain(list);
  new EventNoSoftware;
}

/// What stands becomes as a new version sets it up: every package that is on counts as one of a change that was cut
/// off. A change that is at work would take that note away at its end.
void SetUpAgain(bool at_work) {
  const tvo_api::Fix fix("software_set_up_again_", true, tvo_api::SetUpVersion());
  if (!fix) return;
  if (at_work) return StartTask(tvo_api::SetUpVersion(), {"--update"});
  const Catalog catalog;
  std::string unfinished = axo_file::ReadAny(UnfinishedFile);
  for (const auto& package : catalog.Packages())
    if (axo_file::Exists(SwitchFile(package))) unfinished += "=" + package.sysname + "\n";
  if (!unfinished.empty()) axo_file::Replace(UnfinishedFile, unfinished);
}

// A change that was cut off, by a restart of the machine for example, may have left all sites down.
TVO_MODULE(features_unfinished, "features axo:services") {
  const bool at_work = !axo_file::Lock().TryLock(TaskLock, true);
  SetUpAgain(at_work);
  if (at_work || !axo_file::Exists(UnfinishedFile)) return;
  const Catalog catalog;
  const StringVector wishes = UnfinishedWishes(catalog);
  if (wishes.empty()) return;
  AXO_LOG(logger, WARNING, "Going on with the change of software that was cut off: %s", str::Join(wishes, " ").c_str());
  StartTask(catalog.FindSysname(wishes.front().substr(1))->feature, {"--resume"});
}

}  // namespace
}  // namespace tvo_features
