// What the panel adds to the file manager's search for viruses: when it runs, and for whom.
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/xmlcache.h>

namespace tvopriv_action_fileaxo_ext {
namespace {

axo_log::Module logger("fileaxo", "panvera");

using tvo_api::Session;

/// Searches the chosen files now, or makes it one of the user's scheduled jobs.
class ActionAvCheckParams : public tvo_api::FormAction {
 public:
  ActionAvCheckParams() : FormAction("file.avcheckparams", axo_access::AccessUser) {}

  void Get(Session& ses, const std::string&) const override {
    ses.NewSelect("optype");
    ses.AddChildNode("msg", "now");
    // Offered only to those who may use the scheduler, since Schedule submits its form on their
    // behalf.
    if (tvo_api::GetAction("scheduler.edit").Authorize(ses.auth)) ses.AddChildNode("msg", "schedule");
    ses.NewNode("optype", "now");
    // These defaults count only for a scheduled search. Schedule builds its job from this request,
    // so the fields must be named as scheduler.edit expects them.
    ses.NewSelect("run_every");
    for (const char* period : {"every_day", "every_week", "every_month"}) ses.AddChildNode("msg", period);
    ses.NewNode("run_every", "every_week");
    ses.NewNode("wday1", "on");
    ses.NewNode("time_hour", "0");
    ses.NewNode("time_min", "0");
    ses.NewNode("month_day", "1");
  }

  void Set(Session& ses, const std::string& elid) const override {
    // The chosen files and their folder are passed on alike in both cases, whether the search
    // starts now or becomes a job.
    const StringMap files = {{"plid", ses.Param("plid")}, {"elid", elid}};
    const std::string kind = ses.Param("optype");
    if (kind == "now") {
      tvo_api::Submit(ses, "file.avcheck", files);
    } else if (kind == "schedule") {
      Schedule(ses, files);
    } else {
      // An unknown kind is an error; otherwise the form would close as if a search had been
      // arranged.
      throw axo_err::Value("optype", kind);
    }
  }

 private:
  static void Schedule(const Session& ses, const StringMap& files) {
    // The reply brings the command line to run and the scanner's name. If the name is missing,
    // "clamscan" takes its place in the texts only. Without a command the error comes before any
    // job is made.
    const auto check = InternalCall(ses, "file.avcheck", files);
    const auto command = check.GetNode("/doc/command"), scanner = check.GetNode("/doc/avname");
    const std::string name = scanner ? scanner.Str() : "clamscan";
    if (!command || command.Str().empty()) throw axo_err::Error("fileaxo", "avcmd_detect", name);

    const tvo_api::Messages messages(ses.conn.lang(), "file.avcheckparams", true);
    // The job starts out from the user's own request and so brings his choice of period and time
    // along.
    tvo_api::SessionConnection job(ses);
    job.set_param("sok", "ok");
    // In this request elid holds the chosen files, but the scheduler would take it for an existing
    // job to edit.
    job.del_param("elid");
    job.set_param("command", command.Str());
    job.set_param("description", str::Replace(messages.Msg("schedule_description"),
                                              {{"__avname__", name}, {"__date__", axo_date::Date().AsDate()}}));
    tvo_api::Submit(job, ses.auth, "scheduler.edit");
  }
};

struct EventFileAuthInfo : tvo_api::Event {
  EventFileAuthInfo() : Event("file.authinfo", "panvera", Before, "") {}
  void BeforeExecute(Session& ses) const override {
    // Runs before the action, so that it finds the user name already in the document. Without
    // auth_user nothing is added.
    if (ses.Has("auth_user")) ses.NewNode("username", ses.Param("auth_user"));
  }
};

/// Who closes the notice of a search has read its report.
struct EventDismissAvReport : tvo_api::Event {
  EventDismissAvReport() : Event("dismiss", "fileaxo", After, "") {}
  void AfterExecute(Session& ses) const override {
    // Compared by its beginning, so the id may go on after it. The dismissal of other notices
    // passes by.
    if (!str::StartsWith(ses.Param("id"), "fileaxo_avreport")) return;
    // Called with the rights of whoever closed the notice.
    InternalCall(tvo_api::SessionConnection(ses), ses.auth, tvo_api::GetAction("file.avreport.dismiss"));
  }
};

TVO_MODULE(fileaxo_ext_module, "") {
  tvo_api::AddFeature("fileaxo");
  new ActionAvCheckParams;
  new EventDismissAvReport;
  new EventFileAuthInfo;
}

}  // namespace
}  // namespace tvopriv_action_fileaxo_ext
