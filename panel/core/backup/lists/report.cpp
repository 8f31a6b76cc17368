// What a restore or an import could not bring back: the report of the one who started it, and the notice at its end.
#include <backup_common/kit/report.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/error.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

#include "restores.h"

namespace backup2 {
namespace {

using axo_xml::XmlNode;
using tvo_api::Session;

axo_log::Module logger("backup", "panvera");

std::string CallersReport(const Session& ses) {
  return GetReportFile(ses.auth.name());
}

/// In the reader's words: the stored ones were made for whoever the panel worked as, and may tell more.
std::string ErrorText(const Session& ses, const XmlNode& stored, const std::string& type) {
  const axo_err::Error error(stored);
  const XmlNode node = error.xml().GetRoot().FindNode("error");
  node.DropProp("lang");
  for (const std::string text : {"default", "group", "detail", "msg"})
    while (const XmlNode old = node.FindNode(text)) old.Unlink();
  tvo_api::FillupErrorXml(ses.auth.level(), error, ses.conn.lang(), type + ".edit");
  return tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang());
}

/// Whether the row stands for a restore that waits or runs. Of one that was broken off it stays.
bool IsComing(const XmlNode& row) {
  const std::string id = row.GetProp("restore");
  return !id.empty() && tvopriv_action_backup2::IsRestoring(id);
}

std::string Reason(const Session& ses, const tvo_api::Messages& words, const XmlNode& row) {
  const std::string type = row.GetProp("type"), code = row.GetProp("code");
  if (!row.GetProp("restore").empty()) return words.Msg("error_broken_off");
  if (const XmlNode error = row.FindNode("error")) return ErrorText(ses, error, type);
  if (type == "db") {
    const std::string detail = code == "0" ? "" : str::Append(code, words.Msg("db_err_" + code), ". ");
    return str::Trim(str::Replace(words.Msg("error_database"), "__db_error__", detail));
  }
  if (code == str::Str(OnPurpose)) return words.Msg("on_purpose");
  return words.Msg(code.empty() ? "error_restore_file" : "error_get_from_storage");
}

class ActionBackupReport : public tvo_api::ListAction {
 public:
  ActionBackupReport() : ListAction("backup2.report", axo_access::AccessUser) {}

  void List(Session& ses) const override {
    const std::string path = CallersReport(ses);
    if (!axo_file::Exists(path)) return;
    const tvo_api::Messages words(ses.conn.lang(), name(), true);
    const axo_xml::Xml report = GetBackupReport(path, false);
    bool ended = true;
    for (const XmlNode& row : report.GetNodes("/doc/elem")) {
      if (IsComing(row)) {
        ended = false;
        continue;
      }
      ses.NewElem();
      for (const std::string field : {"date", "name", "type", "owner"}) ses.AddChildNode(field, row.GetProp(field));
      ses.AddChildNode("reporttext", Reason(ses, words, row));
    }
    // The next restore drops what has been read. Who looks while others still wait needs these rows at the end, too.
    if (ended) GetBackupReport(path, true);
  }
};

const StringSet Banners = {"backup2_restore_success",
                           "backup2_load_success",
                           "backup2_load_listed",
                           "backup2_has_error",
                           "backup2_has_error_badchars",
                           "backup2_load_has_error",
                           "backup2_load_has_error_badchars"};

/// Where an administrator is who has just sent an import or a restore.
const StringSet FormsEnd = {"user", "backup2.superlist", "backup2.superlist.users"};

/// People read of it where they look for it. Programs may ask any list.
bool BelongsTo(const Session& ses) {
  return !ses.conn.format().IsHtml() || FormsEnd.contains(ses.action.name()) ||
         str::StartsWith(ses.action.name(), "backup2.");
}

/// Whose backups they were, behind a colon. A customer has only his own.
std::string Names(const Session& ses, const XmlNode& report) {
  constexpr size_t most = 8;
  auto users = str::Split<StringVector>(report.GetProp("users"), " ");
  if (users.empty() || ses.auth.level() < axo_access::Admin) return {};
  const size_t more = users.size() > most ? users.size() - most : 0;
  users.resize(users.size() - more);
  return ": " + str::Join(users, ", ") + (more ? " … + " + str::Str(static_cast<long>(more)) : "");
}

class EventBackupRestore : public tvo_api::GlobalEvent {
 public:
  EventBackupRestore() : GlobalEvent("backup2_restore", Before, "banner") {}

  void AfterAction(Session& ses) const override {
    if (ses.action.type() != "list" || ses.conn.isInternal() || !BelongsTo(ses)) return;
    const std::string path = CallersReport(ses);
    const bool sent = FormsEnd.contains(ses.action.name()), reported = axo_file::Exists(path);
    // An administrator restores many at once, and each of them ends the report.
    if (ses.auth.level() >= axo_access::Admin && (sent || reported) && tvopriv_action_backup2::IsAnyoneRestoring()) {
      if (sent) ses.NewBanner("backup2_restoring", Session::Banner::Info).SetLink("longtask", Session::Banner::Func);
      return;
    }
    if (!reported) return;
    try {
      AddBanner(ses, GetBackupReport(path, false));
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Error processing report file: %s", path.c_str());
    }
  }

 private:
  static void AddBanner(Session& ses, const axo_xml::Xml& report) {
    const XmlNode root = report.GetRoot();
    const auto unfinished = report.GetNodes("/doc/elem[@restore]");
    if (root.GetProp("finalized") != "yes" && !unfinished) return;
    for (const XmlNode& row : unfinished)
      if (IsComing(row)) return;
    const bool restore = root.GetProp("type") == "restore";
    if (!root.FindNode("elem") && root.GetProp("type") == "listed") {
      ses.NewBanner("backup2_load_listed", Session::Banner::Info).SetLink("backup2.superlist", Session::Banner::Func);
    } else if (!root.FindNode("elem")) {
      ses.NewBanner(restore ? "backup2_restore_success" : "backup2_load_success", Session::Banner::Info)
          .SetParam("users", Names(ses, root));
    } else {
      const std::string id = restore ? "backup2_has_error" : "backup2_load_has_error";
      ses.NewBanner(id + (root.GetProp("badchars") == "yes" ? "_badchars" : ""), Session::Banner::Warning)
          .SetLink("backup2.report", Session::Banner::Func);
    }
    ses.xml.GetLastNode("/doc/banner").SetProp("dismiss", "yes");
  }
};

class EventDismissBackupBanner : public tvo_api::Event {
 public:
  EventDismissBackupBanner() : Event("dismiss", "", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (Banners.contains(ses.Param("id"))) axo_file::RemoveFile(CallersReport(ses));
  }
};

TVO_MODULE(backup2_report, "") {
  new ActionBackupReport;
  new EventBackupRestore;
  new EventDismissBackupBanner;
}

}  // namespace
}  // namespace backup2
