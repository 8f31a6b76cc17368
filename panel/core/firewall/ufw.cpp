// Guides on new servers begin with "ufw enable", once SSH and the sites are let in. From then on no letter comes, and
// the domains whose name server this is are found nowhere, once others have forgotten them. Nobody is told.
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/periodic.h>

namespace tvopriv_action_firewall {
namespace {

constexpr char Problem[] = "firewall.ufw", Period[] = "UfwCheckPeriod";

// The ports at which this server answers strangers, and that ufw closes. It shows them so:
//   25 * (exim4)
//   80 * (nginx)
//    [ 2] allow 80
constexpr char Closed[] = R"sh(
  export LC_ALL=C
  ufw status verbose 2>/dev/null | grep -qE '(deny|reject) \(incoming\)' && ufw show listening | awk '
    /^   \[/ { if (/\] (allow|limit)/) open[port]; next }
    { port = $1; program[port] = $NF }
    END { for (port in program) if (!(port in open)) print port, program[port] }' |
    grep -E '^(21|25|53|80|443|465|587|993|995) ' | sort -n)sh";

struct CheckUfw : tvo_api::Action {
  CheckUfw() : Action(Problem, axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    const std::string said = axo_proc::Execute({"sh", "-c", Closed}, axo_proc::Execute::OutPipe).Str();
    const std::string ports = str::Replace(str::Trim(said), "\n", ", ");
    // Whoever deletes the problem wants it so, and is told again only of another list.
    cached::MemFileCache told("var/.tvocache/firewall.ufw");
    std::string before;
    if (told.GetData("ports", before) && before == ports) return;
    told.SetData("ports", ports);
    tvo_api::DeleteProblem(Problem, Problem);
    if (!ports.empty())
      tvo_api::RegisterProblem(Problem, Problem, tvo_api::ProblemWarning, 0).add_param("ports", ports).Post();
  }
};

TVO_MODULE(firewall_ufw, "problems periodic") {
  axo_cf::AddParam(Period, "15");
  new CheckUfw;
  periodic::RegisterAction(Problem, "", Period);
}

}  // namespace
}  // namespace tvopriv_action_firewall
