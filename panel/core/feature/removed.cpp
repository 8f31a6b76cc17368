// Guides for PHP's mail have people install Postfix or Sendmail. Debian then removes the panel's mail server, and the
// new one refuses all customers' letters for good.
#include <libaxo/axofile.h>
#include <libaxo/axotask.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>

#include "catalog/change.h"
#include "open_doors.h"

namespace tvo_features {
namespace {

constexpr char Problem[] = "feature.removed", Period[] = "SoftwareCheckPeriod";

// Guides that go back to iptables have people purge it. The daemons start all the same, for some containers allow no
// rules, but nothing keeps customers' programs from others' passwords any more.
void LookForNft() {
  constexpr char type[] = "feature_nft", name[] = "nftables";
  if (axo_file::Exists("/etc/panvera-cloud.nft") && axo_file::GetFullPath("nft").empty())
    tvo_api::RegisterProblem(type, name, tvo_api::ProblemError, 0).Post();
  else
    tvo_api::DeleteProblem(type, name);
}

// Who wants a server's first settings back is told everywhere to purge its package and to install it anew, or answers
// so when an upgrade asks. It then knows nothing of the users' sites and mail, and Apache follows links from home to
// home.
void LookForSettings(const Catalog& catalog) {
  constexpr char type[] = "feature_bare";
  constexpr struct {
    const char *name, *file, *word;
  } ours[] = {{"nginx", "/etc/nginx/conf.d/vhosts.conf", "vhosts"},
              {"httpd", "/etc/apache2/envvars", "homeguard"},
              {"httpd-itk", "/etc/apache2/envvars", "homeguard"},
              {"postfix", "/etc/postfix/main.cf", "panvera_users"},
              {"bind", "/etc/bind/named.conf.options", "transfer"},  // ours, or an administrator's own in its place
              {"vsftpd", "/etc/vsftpd.conf", "/etc/vsftpd/users"},
              {"proftpd", "/etc/default/proftpd", "homeguard"}};
  for (const auto& [name, file, word] : ours) {
    const auto package = catalog.Find(name);
    if (package && package->state == Installed && axo_file::Exists(SwitchFile(*package)) &&
        axo_file::ReadE(file).find(word) == std::string::npos)
      tvo_api::RegisterProblem(type, name, tvo_api::ProblemError, 0)
          .add_param("name", package->dispname)
          .add_param("home", axo_file::GetCurrentDir())
          .Post();
    else
      tvo_api::DeleteProblem(type, name);
  }
}

struct CheckRemoved : tvo_api::Action {
  CheckRemoved() : Action(Problem, axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    if (!axo_file::Lock().TryLock(TaskLock, true)) return;  // "Software" is at work
    const Catalog catalog;
    // Or it was killed, as by Ctrl+C in root's shell, and may have left all sites down.
    if (const auto wishes = UnfinishedWishes(catalog); !wishes.empty())
      return axo_task::LongTask("sbin/feature", catalog.FindSysname(wishes[0].substr(1))->feature, "feature")
          .SetParams({"--resume"})
          .Start(axo_task::AtCommit | axo_task::Reenter);
    if (InstalledDebs().empty()) return;  // the list of packages can't be read, and all would seem to be gone
    StringSet cured;
    tvo_api::GetProblems(Problem, cured);
    for (const auto& package : catalog.Packages()) {
      if (package.state == Installed || !axo_file::Exists(SwitchFile(package))) continue;
      cured.erase(package.name);
      tvo_api::RegisterProblem(Problem, package.name, tvo_api::ProblemError, 0)
          .add_param("name", package.dispname)
          .Post();
    }
    for (const auto& name : cured) tvo_api::DeleteProblem(Problem, name);
    LookForNft();
    LookForOpenDoors();
    LookForSettings(catalog);
  }
};

TVO_MODULE(features_removed, "features problems periodic") {
  axo_cf::AddParam(Period, "15");
  new CheckRemoved;
  periodic::RegisterAction(Problem, "", Period);
}

}  // namespace
}  // namespace tvo_features
