// What guides say first when a WordPress can't change its files: "chown -R www-data" on the site's folder. Here its
// scripts run as the site's owner, who could then change nothing at all. And "rsync -a", by which root fetches a site
// from an old server, leaves it to a number that nobody has here.
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <unistd.h>

#include <utility>
#include <vector>

namespace tvopriv_action_webdomain {
namespace {

axo_log::Module logger("web", "panvera");

struct ReturnFolders : tvo_api::Action {
  ReturnFolders() : Action("webdomain.owners", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    const std::string server = axo_cf::GetParam("WebUser");
    if (server.empty()) return;
    const auto uid = axo_user::Uid(server);
    std::vector<std::pair<std::string, std::string>> sites;  // a large one takes long, and nobody is to wait for it
    for (auto row = tvo_db::GetCache()->Query("SELECT w.docroot, u.name FROM webdomain w JOIN users u ON w.users=u.id");
         !row->Eof(); row->Next())
      sites.emplace_back(row->AsString(0), row->AsString(1));
    for (const auto& [path, owner] : sites) {
      try {
        // Its owner can put a link in any place on the way, so it is changed as it was opened.
        const auto folder = tvo_db::UserByName(owner)->GetHomeSubdirAbs(path);
        if (!folder) continue;
        const uid_t now = folder.Info().Owner();
        if (now != uid && !axo_user::NameByUid(now).empty()) continue;
        AXO_LOG(logger, WARNING, "'%s' goes back to its owner", path.c_str());
        const std::string opened = "/proc/" + str::Str(getpid()) + "/fd/" + str::Str(int(folder.fd())) + "/.";
        const StringVector command = {"chown", "-R", "--from=" + str::Str(int(now)), "--", owner + ":", opened};
        axo_proc::Execute(command, 0).Result();
      } catch (const axo_err::Error&) {  // a disk that isn't mounted, or a folder that is just going
      }
    }
  }
};

TVO_MODULE(webdomain_owners, "webdomain periodic") {
  new ReturnFolders;
  axo_cf::AddParam("WebOwnersPeriod", "5");
  periodic::RegisterAction("webdomain.owners", "", "WebOwnersPeriod");
}

}  // namespace
}  // namespace tvopriv_action_webdomain
