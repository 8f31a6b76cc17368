// What puts the files of all sites right, every few minutes.
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <sys/stat.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/home_files.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/htaccess.h>
#include <web/webdomain/repairs.h>

#include <array>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <sstream>
#include <utility>
#include <vector>

namespace tvopriv_action_webdomain {
namespace {

axo_log::Module logger("web", "panvera");

/// A site that was fetched from elsewhere since this version of the panel: what he has closed before stays so. Who
/// closes his own to visitors now does so by "chmod 700".
void OpenFetched(const axo_file::safe::Folder& folder, const UserCursor& owner) {
  struct stat now = {};
  if (fstat(folder.fd().fd(), &now) || (now.st_mode & 017) != 010 || now.st_uid != uid_t(int(owner->Uid)) ||
      now.st_ctime < axo_file::Info("lib/web.so").Time())
    return;
  // When root has fetched it, the other server's group has its number still, which mostly means nobody.
  const std::string group = axo_user::GroupByGid(now.st_gid);
  if (now.st_gid != gid_t(int(owner->Gid)) && !group.empty() && group != "nogroup") return;
  // As cPanel has it, only the site's own folder is so, and what visitors may not read in there is secret.
  int open = 0;
  for (auto dir = folder.GetDir(); dir.Read();) open += dir.Info().GetAttrs().mode() & 4 ? 1 : -1;
  if (open > 0)
    folder.Set(axo_file::Attrs((now.st_mode & 07777) | (now.st_mode >> 3 & 5)), false);
  else
    home_files::LetServersIn(folder, owner->Name, str::Str(int(now.st_gid)));
}

/// Who has a site's files in place of its owner: the web server, as guides say first when a WordPress can't change
/// them, or a number that nobody has here. Its scripts run as the owner, who could then change nothing at all.
std::optional<uid_t> TakerOf(const axo_file::safe::Folder& folder, const std::string& owner) {
  const uid_t his = axo_user::Uid(owner), server = axo_user::Uid(axo_cf::GetParam("WebUser"));
  const auto is_foreign = [&](uid_t now) { return now != his && (now == server || axo_user::NameByUid(now).empty()); };
  uid_t now = folder.Info().Owner();
  // As tar brings it. A single folder can be a container's, such as its database.
  for (auto dir = folder.GetDir(); !is_foreign(now) && dir.Read();)
    if (const auto entry = dir.Info(); entry.IsFile()) now = entry.Owner();
  return is_foreign(now) ? std::optional(now) : std::nullopt;
}

/// A site that comes by FTP alone brings a ".user.ini" with paths of its former server. PHP would answer no request for
/// want of one file that it names, and nobody could log in without the folder for sessions. A look for a file takes
/// some milliseconds, for which all other sites wait: this one has `looks` left.
void FitUserIni(const axo_file::safe::Folder& folder, const UserCursor& owner, int& looks) {
  const std::string ini = ".user.ini";
  const auto info = folder ? folder.Info(ini) : axo_file::Info();  // it can be just going
  if (!info.IsFile()) return;
  const std::string old = folder.GetFile(ini).Read(1 << 20);
  if (old == htaccess::NoScripts) return;  // another site shows it as a folder in which none run
  std::string text;
  std::istringstream lines(old);
  for (std::string line; std::getline(lines, line); text += line + "\n") {
    const std::string name = str::Trim(line.substr(0, line.find('=')));
    const bool loads = name == "auto_prepend_file" || name == "auto_append_file";
    const size_t at = line.find_first_not_of("= \t\"'", line.find('='));
    if (!(loads || name == "session.save_path" || name == "open_basedir") || at == line.npos || line[at] != '/')
      continue;
    const std::string place = line.substr(at, line.find_first_of(":;\"' \t\r", at) - at);
    // What he names in his own home may still come. And root would tell him what others have.
    if (line.find(owner->Home) != line.npos || --looks < 0) continue;
    const int missing = axo_proc::Execute({"test", "-e", place}, 0).SetUser(owner->Name).SetTimeout(3).Result();
    if (missing < 0) looks = 0;  // he can halt what runs as him
    if (missing != 1) continue;
    const std::string file = axo_file::Name(place);
    if (!loads)
      line.insert(0, "; Not on this server: ");
    else if (folder.Info(file).IsFile())
      line.replace(at, place.size(), axo_file::ConcatPath(folder.name(), file));
  }
  if (str::Trim(text) != str::Trim(old)) PutAtOnce(folder, ini, text, owner, info.GetAttrs().mode());
}

/// Some delete by FTP what they don't know, and with this folder goes who has logged in at their sites, and will.
void MakePhpTmp(const UserCursor& owner, const std::string& mode) {
  const auto home = owner->GetHome();
  const bool is_module = mode == "php_mode_mod";
  const std::string tmp = is_module ? "mod-tmp" : "bin-tmp";
  if (!mode.empty() && home.Info(tmp).IsMissed()) home.MkFolder(tmp, OwnedBy(owner, is_module ? 02770 : 0700));
}

struct Upkeep : tvo_api::Action {
  Upkeep() : Action("webdomain.upkeep", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    if (axo_cf::GetParam("WebUser").empty()) return;
    std::vector<std::array<std::string, 5>> sites;  // a large one takes long, and nobody is to wait for it
    const char* const sql =
        "SELECT w.docroot, u.name, w.name, w.apache_used, w.php_mode FROM webdomain w JOIN users u ON w.users=u.id";
    for (auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next())
      sites.push_back({row->AsString(0), row->AsString(1), row->AsString(2), row->AsString(3), row->AsString(4)});
    const std::string in_containers = home_files::InContainers();
    const auto began = std::chrono::steady_clock::now();
    // A customer can hold up what looks through his folders, at each of his sites: he comes last from then on.
    static StringSet slow;
    std::ranges::stable_partition(sites, [](const auto& site) { return !slow.contains(site[1]); });
    static StringSet theirs;
    // Whether they have come from elsewhere. Several sites can share a folder.
    std::map<std::string, bool> returned;
    for (const auto& [path, name, site, on_apache, php_mode] : sites) {
      try {
        const auto owner = tvo_db::UserByName(name);
        // Visitors may see only a folder of the application that was copied, such as "www/example.com/public".
        const std::string inside = owner->GetHomeRelPath(path);
        const std::string whole = inside.substr(0, inside.find('/', inside.find('/') + 1));
        // A container's programs are others here, and read and write there again when it has been away for a while.
        if (in_containers.find("/" + whole + "/") != in_containers.npos) theirs.insert(path);
        if (inside.empty() || theirs.contains(path)) continue;
        const auto folder = owner->GetHome().GetFolder(whole);
        if (!folder) continue;
        const auto taker = TakerOf(folder, name);
        if (home_files::Return(folder, name, taker, axo_cf::GetParam("WebGroup")))
          returned[folder.name()] = taker && *taker != axo_user::Uid(axo_cf::GetParam("WebUser"));
        OpenFetched(folder, owner);
        // Apache may have read there what a .htaccess closes. But for a guide's "chown -R www-data" no site that runs
        // here moves into its folder "public", or closes by the password of its trial copy.
        if (const auto back = returned.find(folder.name()); back != returned.end())
          RepairDirAccess(site, owner, !back->second);
        // After a restart a slow disk takes long for all of them. The rest has its turn in the next round.
        const auto in_time = [began] { return std::chrono::steady_clock::now() - began < std::chrono::minutes(4); };
        // Who is just moving in rests, and the file with a folder's passwords may come hours after it: all are there
        // when they are looked at in the end.
        if (on_apache != "on" && owner->Active && in_time() && tvo_api::HasFeature("nginx")) {
          CloseFolders(site, path, owner, sites.size());
          if (!in_time()) slow.insert(name);
        }
        // Last: in a full home it fails, which ends this site's round.
        MakePhpTmp(owner, php_mode);
        const auto root = owner->GetHomeSubdirAbs(path);
        if (!root) continue;
        // Shut for nginx, as a .htaccess closes all of the site. Apache reads the file itself, also once it opens.
        if (on_apache == "on" && root.Info().GetAttrs().mode() == htaccess::ShutMode)
          root.Set(axo_file::Attrs(0755), false);
        int looks = 100;
        FitUserIni(root, owner, looks);
        // Many a WordPress lies in a folder of its own, such as "/blog".
        for (auto dir = root.GetDir(); dir.Read();)
          if (dir.Info().IsDir()) FitUserIni(root.GetFolder(dir.name()), owner, looks);
      } catch (const axo_err::Error&) {  // a disk that isn't mounted, or a folder that is just going
      }
    }
  }
};

TVO_MODULE(webdomain_upkeep, "webdomain periodic") {
  new Upkeep;
  axo_cf::AddParam("WebUpkeepPeriod", "5");
  periodic::RegisterAction("webdomain.upkeep", "", "WebUpkeepPeriod");
}

}  // namespace
}  // namespace tvopriv_action_webdomain
