#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvocommonbase/private.h>

#include <optional>

/// Whatever needs a restart of the server writes why into a flag. Administrators see a banner until it has happened.
namespace tvopriv_needreboot {
namespace {

using axo_date::DateTime;
using tvo_api::Session;
using tvopriv_helpers::logger;

const std::string Flag = "var/needreboot";
// The uptime at which the flag was first seen, as so many seconds after 1970.
const std::string Mark = "var/needreboot.uptime";

std::optional<DateTime> ReadMark() {
  if (!axo_file::Exists(Mark)) return {};
  const std::string text = str::Trim(axo_file::Read(Mark));
  try {
    return DateTime(text);
  } catch (const axo_err::Error&) {
    return {};  // is written anew
  }
}

bool WasRebooted(const DateTime& uptime) {
  // The mark alone misses a restart when no list is opened until the new uptime has passed it.
  const axo_file::Info flag(Flag, false);
  if (DateTime(flag.Time()) < axo_proc::GetBootTime()) return true;
  const auto mark = ReadMark();
  if (!mark) axo_file::Write(Mark, uptime);
  return mark && *mark > uptime;
}

class EventNeedRebootBanner : public tvo_api::GlobalEvent {
 public:
  EventNeedRebootBanner() : GlobalEvent("needreboot", Before, "banner") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.conn.isInternal() && ses.auth.level() >= axo_access::Admin && ses.action.type() == "list")
      CheckNeedReboot(ses);
  }

 private:
  static void CheckNeedReboot(Session& ses) {
    if (!axo_file::Exists(Flag)) return;
    const time_t uptime = str::Int(axo_file::Read("/proc/uptime"));
    if (uptime == 0) {
      axo_file::Remove(Flag);
      AXO_LOG(logger, WARNING, "%s", "Failed to get server uptime");
    } else if (WasRebooted(DateTime(uptime))) {
      axo_file::Remove(Flag);
      axo_file::Remove(Mark);
      return;
    }
    const std::string reason = axo_file::ReadE(Flag);
    auto banner =
        ses.NewBanner(reason == "xfsquota\n" ? "needreboot_xfsquota" : "needreboot_other", Session::Banner::Warning);
    banner.SetParam("value", reason);
    if (ses.auth.level() >= axo_access::Super) banner.SetLink("reboot_confirm", Session::Banner::FormFunc);
  }
};

TVO_MODULE(needreboot, "") {
  new EventNeedRebootBanner;
}

}  // namespace
}  // namespace tvopriv_needreboot
