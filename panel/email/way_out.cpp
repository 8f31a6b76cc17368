// Many hosters let no mail out until somebody asks them, and letters would wait for days without a word.
#include <email/claims.h>
#include <email/private.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

constexpr char Problem[] = "emaildomain.way_out", Port[] = "25", Period[] = "MailWayOutCheckPeriod";

/// A large service that the queue names. None where an administrator lets all mail leave by another server.
std::string ServiceInQueue() {
  axo_proc::Execute queue(
      "[ -e /usr/sbin/exim4 ] && [ -s /etc/exim4/routers.conf ] || [ -n \"$(postconf -h relayhost 2>/dev/null)\" ] || "
      "grep -qs '^DS.' /etc/mail/sendmail.cf || mailq 2>/dev/null | grep -o '@[A-Za-z0-9.-]*' | sort -u",
      axo_proc::Execute::OutPipe);
  queue.SetTimeout(60);
  for (const auto& address : str::Split<StringVector>(str::Lower(queue.Str()), "\n"))
    if (IsForEverybody(address.substr(1))) return address.substr(1);
  return {};
}

/// First over IPv4: a server can have an IPv6 address that leads nowhere.
bool TakesConnection(const std::string& host) {
  const char Try[] =
      "for address in $(getent ahostsv4 \"$0\" | cut -d' ' -f1 | head -n 1) \"$0\"; do "
      "timeout 10 bash -c 'exec 3<>/dev/tcp/\"$0\"/25' \"$address\" && exit; done; exit 1";
  return axo_proc::Execute({"bash", "-c", Try, host}, 0).Result() == 0;
}

struct CheckWayOut : tvo_api::Action {
  CheckWayOut() : Action("emaildomain.way_out", axo_access::AccessSuper) {}

  void Execute(Session&) const override {
    const std::string service = ServiceInQueue();
    StringVector hosts;
    if (!service.empty())
      for (std::string& record : str::Split<StringVector>(tvo_api::Dig(service, "MX", ""), "\n"))
        hosts.push_back(str::RGetWord(record));
    if (hosts.size() > 3) hosts.resize(3);
    if (!service.empty() && hosts.empty()) return;  // nobody answers now
    if (std::ranges::any_of(hosts, TakesConnection) || hosts.empty()) {
      tvo_api::DeleteProblem(Problem, Port);
    } else {
      tvo_api::RegisterProblem(Problem, Port, tvo_api::ProblemWarning, 0).add_param("service", service).Post();
    }
  }
};

TVO_MODULE(email_way_out, "email problems periodic") {
  if (!tvo_api::HasAction("emaildomain")) return;
  axo_cf::AddParam(Period, "60");
  new CheckWayOut;
  periodic::RegisterAction("emaildomain.way_out", "", Period);
}

}  // namespace
}  // namespace tvopriv_email
