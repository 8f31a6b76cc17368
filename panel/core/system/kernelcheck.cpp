// Tells administrators when the server's kernel needs an update or a restart. An outside program finds that out.
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

namespace tvopriv_kernelcheker {
namespace {

axo_log::Module logger("kernelchecker", "panvera");

using tvo_api::Session;

// Where the checker is fetched from, and the SHA-256 digest of the one to be trusted. Without both nothing is checked.
constexpr char CheckerUrl[] = "KernelCheckerUrl";
constexpr char CheckerDigest[] = "KernelCheckerSha256";

constexpr char Hidden[] = "kernelchecker_hide";
const std::string Fact = "kernelcheker_";  // with the checker's word behind it; the spelling is that of the stored rows
const StringSet Banners = {"kernelchecker_needsupdate", "kernelchecker_update", "kernelchecker_reboot",
                           "kernelchecker_updatekernel"};

/// Runs as a long task with the manager's name and the path for the report. Only a checker with the right digest is
/// ever run; one that was trusted before stays when the new one can't be had.
constexpr char Runner[] = R"sh(#!/bin/sh
# Written anew by the panel before each check.
cd "$(dirname "$0")" || exit 1
checker=../etc/scripts/kernelchecker.py
curl -fsSRL --max-time 120 --max-filesize 10000000 -z kernelchecker.py -o kernelchecker.new "$CHECKER_URL"
[ -s kernelchecker.new ] && mv kernelchecker.new kernelchecker.py
if echo "$CHECKER_SHA256  kernelchecker.py" | sha256sum -c --status 2>/dev/null; then
  mkdir -p ../etc/scripts && cp kernelchecker.py $checker.new && mv $checker.new $checker
fi
[ -f $checker ] && "$(command -v python || command -v python3)" $checker >"$2"
cd .. && exec sbin/axoctl -m "$1" kernelcheckparse "filename=$2"
)sh";

// Who has closed a notice is left alone for a week.
bool needUpdate() {
  const std::string hidden = tvo_db::GetProp(Hidden);
  if (hidden.empty()) return true;
  try {
    return axo_date::DateTime(hidden).AddDays(7) <= axo_date::DateTime();
  } catch (const axo_err::Error&) {
    return true;
  }
}

class ActionKernelCheck : public tvo_api::Action {
 public:
  ActionKernelCheck() : Action("kernelcheck", axo_access::AccessSuper) {}

  void Execute(Session&) const override {
    const std::string script = "var/kernelcheck.sh", task = "kernelcheck";
    const std::string url = axo_cf::GetParam(CheckerUrl), digest = axo_cf::GetParam(CheckerDigest);
    if (url.empty() || digest.empty() || !needUpdate() || axo_task::IsRuning(script, task, task)) return;
    if (axo_file::Exists(script)) {
      axo_file::Write(script, Runner);
    } else {
      const axo_file::Attrs root_only(0700, 0, 0);
      axo_file::Create(script, Runner, &root_only);
    }
    axo_file::MkDir("tmp");
    axo_file::Tmp report(axo_file::ConcatPath(axo_file::GetCurrentDir(), "tmp/kernelcheckout"));
    report.keep = true;
    axo_task::LongTask(script, task, task)
        .SetParams({"panvera", report.path})
        .SetEnv("CHECKER_URL", url)
        .SetEnv("CHECKER_SHA256", digest)
        .Start(axo_task::AtCommit | axo_task::Reenter);
  }
};

/// Takes over the checker's report: lines like "needs_update: True".
class ActionKernelCheckParse : public tvo_api::Action {
 public:
  ActionKernelCheckParse() : Action("kernelcheckparse", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const std::string path = ses.Param("filename");
    AXO_DEBUG(logger, "kernelcheckParse %s", path.c_str());
    if (path.empty() || !axo_file::Exists(path) || !axo_file::IsChild("tmp", path)) return;
    const std::string report = axo_file::Read(path);
    if (!report.empty()) AXO_DEBUG(logger, "%s", report.c_str());
    for (const auto& line : str::Split<StringVector>(report, "\n")) {
      if (line.find(':') == std::string::npos) continue;
      const std::string key = str::Trim(str::CGetWord(line, ':')), value = str::Trim(str::CRGetWord(line, ':'));
      if (!key.empty() && !value.empty()) tvo_db::SetProp(Fact + key, value);
    }
    new axo_job::RemoveFile(path);
  }
};

class EventBannerKernelchecker : public tvo_api::GlobalEvent {
 public:
  EventBannerKernelchecker() : GlobalEvent("banner_kernelchecker", After, "") {}

  void BeforeAction(Session& ses) const override {
    if (ses.auth.level() < axo_access::Admin || ses.action.type() != "list") return;
    if (ses.conn.isAdmin() || ses.conn.isInternal() || !needUpdate()) return;
    if (Is("inside_container", "True") || Is("needs_update", "False") || Is("up2date", "True")) return;
    const bool latest = Is("latest_installed", "True");
    if (Is("needs_update", "True")) {
      if (Is("installed", "True")) return;
      if (Is("installed", "False") && Is("supported", "True")) {
        auto banner = Show(ses, latest ? "kernelchecker_needsupdate" : "kernelchecker_update");
        if (tvo_api::HasAction("plugin")) banner.SetLink("plugin", Session::Banner::Func);
        return;
      }
    }
    if (Is("supported", "False")) Show(ses, latest ? "kernelchecker_reboot" : "kernelchecker_updatekernel");
  }

 private:
  static bool Is(const std::string& fact, const char* value) { return tvo_db::GetProp(Fact + fact) == value; }
  static Session::Banner Show(Session& ses, const std::string& banner) {
    return ses.NewBanner(banner, Session::Banner::Warning);
  }
};

struct EventKernelcheckerHide : tvo_api::Event {
  EventKernelcheckerHide() : Event("dismiss", "", After, "") {}
  void BeforeExecute(Session& ses) const override {
    if (ses.auth.level() < axo_access::Admin || !Banners.contains(ses.Param("id"))) return;  // who hasn't seen it
    const std::string now = axo_date::DateTime();
    tvo_db::SetProp(Hidden, now);
    AXO_DEBUG(logger, "Remember the time hiding banner: %s", now.c_str());
  }
};

TVO_MODULE(kernelchecker, "tvodb periodic") {
  if (axo_env::IsOpenVZChild()) return;
  axo_cf::AddParam("KernelCheck", "120");
  axo_cf::AddParam(CheckerUrl, "");
  axo_cf::AddParam(CheckerDigest, "");
  new EventBannerKernelchecker;
  new EventKernelcheckerHide;
  new ActionKernelCheck;
  new ActionKernelCheckParse;
  periodic::RegisterAction("kernelcheck", "", "KernelCheck");
}

}  // namespace
}  // namespace tvopriv_kernelcheker
