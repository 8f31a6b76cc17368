/*
 * Lists the panel's administrators for a backup and restores one named part of an administrator
 * per request. Metadata goes back through the "admin.edit" form, while for the two files the
 * restore only answers the path where they belong. Listing and restore share the part names and
 * the functions that give the paths, so both must change together.
 */
#include <core/accounts/account.h>
#include <core/accounts/backup_list.h>
#include <core/accounts/forms.h>
#include <core/backup/old_part.h>
#include <libaxo/axofile.h>
#include <tvoapi/action.h>

namespace account {
namespace {

using axo_xml::Xml;
using tvo_api::Session;

/// Tells the backup what there is of each administrator.
class EventBackup : public tvo_api::Event {
 public:
  EventBackup() : Event("backup.list", "admin", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.Checked("filter") && ses.Has("username")) {
      AXO_DEBUG(logger, "filtered by username, nothing to do");
      return;
    }
    ses.NewNode("module")
        .SetProp("name", "admin")
        .SetProp("auto_filter_default", "on")
        .AppendChild("type")
        .SetProp("name", "admin")
        .SetProp("use_in_destination", "on")
        .SetProp("filter_files", "on");
    const Xml admins = tvo_api::InternalCall("admin");
    const std::string first = tvo_api::InternalCall("defaultadmin").GetNode("/doc/defaultadmin").Str();
    for (const auto& row : admins.GetNodes("/doc/elem/name"))
      backup2::ListUnlessGone(ses, [&] { AddAdmin(ses, row, row.Str() == first); });
  }

 private:
  static void AddAdmin(Session& ses, const axo_xml::XmlNode& row, bool is_first) {
    const std::string name = row.Str();
    const auto part = backup_list::AddPart(ses, "admin", name, "metadata");
    // Only the default administrator's metadata carries a home path; the others get no path here.
    if (is_first) {
      part.AppendChild("path", row.Parent().Text("home"));
      part.AppendChild("available").SetProp("level", "admin").SetProp("name", name);
    }
    // Adds nothing if the caller may not use "admin.edit", and the part is then listed without its
    // values.
    if (ses.Checked("alldata")) backup_list::AddData(ses, part, "admin.edit", row);
    // An administrator with a dashboard file but no userconf file gets two parts: metadata and
    // dashboard.
    for (const auto& [file, path] : {std::pair("dashboard", DashboardFile(name)), {"userconf", ConfFile(name)}})
      if (!path.empty() && axo_file::Exists(path))
        backup_list::AddPart(ses, "admin", name, file).AppendChild("path", path);
  }
};

class ActionRestore : public tvo_api::Action {
 public:
  ActionRestore() : Action("restore.admin", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string part = ses.Param("partname"), name = ses.Param("name");
    std::string path;
    if (part == "metadata") {
      backup_list::Restore(ses, "admin.edit");
      // Unlike a user's restore, this answers the home from the request, not the one the form
      // returns.
      if (ses.Checked("super")) ses.NewNode("path", ses.Param("home"));
    } else if (part == "dashboard") {
      path = DashboardFile(name);
    } else if (part == "userconf") {
      path = ConfFile(name);
    } else if (part == "settings") {
      backup_list::TakeSettings(ses, true);
    }
    // Still empty for metadata and settings, so metadata never answers a second path.
    if (!path.empty()) ses.NewNode("path", path);
  }
};

}  // namespace

void MakeAdminBackup() {
  new EventBackup;
  new ActionRestore;
}

}  // namespace account
