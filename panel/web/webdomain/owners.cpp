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
#include <web/webdomain/repairs.h>

#include <array>
#include <ctime>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace tvopriv_action_webdomain {
namespace {

axo_log::Module logger("web", "panvera");

struct ReturnFolders : tvo_api::Action {
  ReturnFolders() : Action("webdomain.owners", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    // The copying of a large site goes on, and what comes later follows.
    static std::map<std::string, std::pair<uid_t, time_t>> coming;
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    const std::string server = axo_cf::GetParam("WebUser");
    if (server.empty()) return;
    const auto uid = axo_user::Uid(server);
    std::vector<std::array<std::string, 3>> sites;  // a large one takes long, and nobody is to wait for it
    const char* const sql = "SELECT w.docroot, u.name, w.name FROM webdomain w JOIN users u ON w.users=u.id";
    for (auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next())
      sites.push_back({row->AsString(0), row->AsString(1), row->AsString(2)});
    StringSet changed;  // several sites can share a folder
    for (const auto& [path, name, site] : sites) {
      try {
        const auto owner = tvo_db::UserByName(name);
        // Visitors may see only a folder of the application that was copied, such as "www/example.com/public".
        const std::string inside = owner->GetHomeRelPath(path);
        if (inside.empty()) continue;
        // Its owner can put a link in any place on the way, so it is changed as it was opened.
        const auto folder = owner->GetHome().GetFolder(inside.substr(0, inside.find('/', inside.find('/') + 1)));
        if (!folder) continue;
        const uid_t his = axo_user::Uid(name);
        const auto is_foreign = [&](uid_t now) {
          return now != his && (now == uid || axo_user::NameByUid(now).empty());
        };
        uid_t now = folder.Info().Owner();
        // As tar brings it. A single folder can be a container's, such as its database.
        for (auto dir = folder.GetDir(); !is_foreign(now) && dir.Read();)
          if (const auto entry = dir.Info(); entry.IsFile()) now = entry.Owner();
        auto& [former, until] = coming[folder.name()];
        if (is_foreign(now)) {
          AXO_LOG(logger, WARNING, "'%s' goes back to its owner", folder.name().c_str());
          former = now;
          until = time(nullptr) + 3600;
        }
        if (time(nullptr) > until) continue;
        const std::string opened = "/proc/" + str::Str(getpid()) + "/fd/" + str::Str(int(folder.fd())) + "/.";
        // Its last word tells whether anything came: else the owner can have opened a folder again.
        const char* const change = "chown -Rc --from=$0 -- $1: $2 | sed -n '$q1'";
        if (axo_proc::Execute({"sh", "-c", change, str::Str(int(former)), name, opened}, 0).Result() == 1)
          changed.insert(folder.name());
        // Apache may have read there what a .htaccess closes.
        if (changed.contains(folder.name())) RepairDirAccess(site, owner);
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
