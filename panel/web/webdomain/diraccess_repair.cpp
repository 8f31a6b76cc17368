#include <backup_common/convert/objects.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axostream_misc.h>
#include <libaxo/axotask.h>
#include <libaxo/axouser.h>
#include <sys/stat.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/home_files.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/htaccess.h>
#include <web/webdomain/limits.h>
#include <web/webdomain/repairs.h>
#include <web/webdomain/site_lists.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <climits>
#include <map>
#include <sstream>
#include <utility>

namespace tvopriv_action_webdomain {
namespace {

using axo_file::ConcatPath;
using axo_file::safe::Folder;

const std::string Rules = ".htaccess", UserIni = ".user.ini";
/// For a site that has left Apache, whose folders would stay open if the panel were killed before they are closed.
const char NoteKind[] = "closed_folders";

constexpr long long LargestFile = 1 << 20;  // a customer can pack a page of line ends well

struct Htaccess {
  bool basic = false;
  bool asks = false;      // who somebody is, and not only for some files, such as a log-in page
  bool lets_all = false;  // who is in the password file
  StringSet let;          // else these
  htaccess::Entrance entrance;
  std::string password_file;
  StringSet lists;  // it, and those that are for some files
  std::string kept;

  bool AsksForPassword() const { return asks && !password_file.empty(); }
};

std::string ReadFile(const Folder& folder, const std::string& name) {
  const auto file = folder ? folder.GetFile(name) : axo_file::safe::File();
  if (!file) throw axo_err::Missed("file", name);
  return file.Read(LargestFile);
}

/// The log-in goes from the text that is kept, but for "require valid-user". What a section says stays there: it may
/// hold for some files only.
Htaccess ParseHtaccess(const std::string& text) {
  static const StringSet logins = {"valid-user", "user", "group"};
  Htaccess found;
  std::istringstream lines(text.substr(text.starts_with("\xEF\xBB\xBF") ? 3 : 0));  // some editors mark UTF-8 so
  int sections = 0;
  bool any = false;
  std::string kept_of_any;
  for (std::string line; std::getline(lines, line);) {
    std::string value = str::Trim(line);
    const std::string word = str::Lower(str::GetWord(value));
    if (word.starts_with('<') && word.find("ifmodule") == std::string::npos) sections += word[1] == '/' ? -1 : 1;
    str::inpl::Trim(value);
    found.entrance.Read(word, value);
    // Others keep out addresses, such as robots', or those without HTTPS.
    const StringVector who = str::Words(value);
    if (word == "require" && !found.entrance.InSection() && !who.empty() && logins.contains(str::Lower(who[0]))) {
      found.asks = true;
      if (str::Lower(who[0]) == "user")
        found.let.insert(who.begin() + 1, who.end());
      else
        found.lets_all = true;
    }
    const bool quoted = value.size() > 1 && value.starts_with('"') && value.ends_with('"');
    const std::string list = quoted ? value.substr(1, value.size() - 2) : value;
    if (word == "authuserfile") found.lists.insert(list);
    if (word == "satisfy" && !sections) any = str::Lower(value) == "any";
    if (sections || !(word.starts_with("auth") || word == "require") || line.starts_with("require valid-user")) {
      found.kept += line + "\n";
      if (sections || !htaccess::IsAboutAddresses(word)) kept_of_any += line + "\n";
    } else if (word == "authtype") {
      found.basic = str::Lower(value) == "basic";
    } else if (word == "authuserfile") {
      found.password_file = list;
    }
  }
  if (any) found.kept = kept_of_any;
  return found;
}

/// Whether a folder's rules came after this version of the panel. Those of a site's `top` are written again by its
/// plug-ins, and may ask for a password, from when it was tried, that nobody was asked for here.
bool HasNewRules(const Folder& folder, bool top = false) {
  struct statx rules = {};
  if (statx(folder.fd().fd(), Rules.c_str(), AT_SYMLINK_NOFOLLOW, STATX_CTIME | STATX_BTIME, &rules)) return false;
  const auto& came = top && rules.stx_mask & STATX_BTIME ? rules.stx_btime : rules.stx_ctime;
  return came.tv_sec >= axo_file::Info("lib/web.so").Time();
}

/// Where a password file of the other server lies here; empty when nowhere. `root` is the site's folder, and `folder`
/// the one in it that asks for the password.
std::string LocalPath(std::string path, const std::string& remote_homes, const UserCursor& owner,
                      const std::string& root, const std::string& folder) {
  if (path.size() > PATH_MAX) return {};  // a customer can write a million folders into it
  const std::string homes = axo_cf::GetPath("DefaultHomeDir");
  if (!remote_homes.empty() && remote_homes != homes && path.size() > remote_homes.size() &&
      path.starts_with(remote_homes))
    path = ConcatPath(homes, path.substr(remote_homes.size()));
  AXO_DEBUG(logger, "passwd file is looked for at '%s'", path.c_str());
  if (axo_file::Exists(path)) return axo_file::GoodPath(path);
  // His account can have had another name there, its home another place, and the site's folder any name.
  const std::string home = owner->Home;
  for (size_t at = path.find('/', 1); at != path.npos; at = path.find('/', at + 1)) {
    const std::string rest = path.substr(at);
    // It stood in this very folder or one above it, and is lost: another of its name has other people's log-ins. But
    // "/home/acct" held the site's own folder.
    if (rest.rfind('/') == 0 && std::ranges::count(path, '/') > 3 &&
        (folder + "/").find("/" + axo_file::Name(path.substr(0, at)) + "/") != path.npos)
      return {};
    const bool beside = axo_file::Exists(home + rest), inside = axo_file::Exists(root + rest);
    // Either may be that of other people. But a home's files are in "data" on servers like this one.
    if (beside && inside && !path.substr(0, at).ends_with("/data")) return {};
    if (beside || inside) return axo_file::GoodPath((beside ? home : root) + rest);
  }
  const std::string kept = ConcatPath(home, "etc", axo_file::Name(path));
  if (axo_file::Exists(kept)) return axo_file::GoodPath(kept);
  AXO_LOG(logger, WARNING, "passwd file '%s' does not exist", path.c_str());
  return {};
}

/// A folder of his home, or that itself.
Folder OpenInHome(const UserCursor& owner, const std::string& path) {
  return path == axo_file::GoodPath(owner->Home) ? owner->GetHome() : owner->GetHomeSubdirAbs(path);
}

StringMap ReadUsers(const std::string& path, const UserCursor& owner) {
  AXO_DEBUG(logger, "reading passwd file '%s'", path.c_str());
  const auto [folder, file] = axo_file::SplitPath(path);
  StringMap users;
  int skipped = 0;
  std::istringstream lines(ReadFile(OpenInHome(owner, folder), file));
  for (std::string rest; std::getline(lines, rest);) {
    std::string name = str::GetWord(rest, ':'), hash = str::Trim(str::CGetWord(rest, ':'));
    if (IsAccessName(name) && IsAccessHash(hash)) {
      AXO_DEBUG(logger, "found user '%s'", name.c_str());
      users[name] = hash;
    } else {
      ++skipped;
    }
  }
  if (skipped) AXO_LOG(logger, WARNING, "pass file '%s': %d lines skipped", path.c_str(), skipped);
  return users;
}

/// A function refuses a value before it changes anything. After its other errors the request must be rolled back.
bool LeftHalfDone(const axo_err::Error& error) {
  const StringSet refusals = {"value", "access", "exists", "field_data_too_long"};
  const bool too_many = error.type() == "web" && error.object() == "many_folders";
  return error.xml().GetNode("//stack/action") && !too_many && !refusals.contains(error.type());
}

Folder OpenRoot(const UserCursor& owner, const std::string& path) {
  try {
    return owner->GetHomeSubdirAbs(path);
  } catch (const axo_err::Error&) {
    return {};
  }
}

bool IsOnApache(const std::string& site) {
  const char* const sql = "SELECT 1 FROM webdomain WHERE name=? AND apache_used='on'";
  return !tvo_db::GetCache()->Query(sql, str::puny::Encode(site))->Eof();
}

/// False when the folder was protected before.
bool CreateDirAccess(Session& ses, const std::string& site, std::string path, const StringMap& users) {
  const std::string user = ses.Param("user");
  if (path.empty()) path = "/";
  AXO_DEBUG(logger, "creating diraccess '%s'", path.c_str());
  StringSet existing;
  bool is_new = false;
  if (tvo_api::InternalCall(ses, "webdomain.diraccess", {{"su", user}, {"elid", site}})
          .GetNode("/doc/elem[path=" + axo_xml::EscapePropValue(path) + "]")) {
    const auto list =
        tvo_api::InternalCall(ses, "webdomain.diraccess.user", {{"su", user}, {"plid", site}, {"elid", path}});
    for (const auto& name : list.GetNodes("/doc/elem/name")) existing.insert(name.Str());
  } else {
    is_new = true;
    tvo_api::Submit(ses, "webdomain.diraccess.edit",
                    {{"mode", "manual"}, {"su", user}, {"path", path}, {"plid", site}});
  }

  for (const auto& [name, hash] : users) {
    if (existing.contains(name) && !ses.Checked("overwrite")) {
      AXO_DEBUG(logger, "skipped user '%s' for diraccess '%s%s'", name.c_str(), site.c_str(), path.c_str());
      continue;
    }
    StringMap params = {{"hash", "on"}, {"su", user},     {"plid", site + path},
                        {"name", name}, {"passwd", hash}, {"confirm", hash}};
    if (existing.contains(name)) params["elid"] = name;
    tvo_api::Submit(ses, "webdomain.diraccess.user.edit", params);
  }
  return is_new;
}

/// A folder whose file asks for a password.
struct Closed {
  std::string site, path, place;  // the place is absolute
  std::string text, kept;         // of its file, before and afterwards
  StringMap users;
  bool on_apache;
};

/// What the files of a user's sites ask for. All are read before the first row is written: from then on nobody else can
/// save anything, and he can have millions of folders come back from his backup.
struct Plan {
  const UserCursor owner;
  const std::string remote_homes;
  std::vector<Closed> closed;
  long size = 0;             // the folders and log-ins that this request makes
  long long read = 0;        // bytes
  bool only_denied = false;  // visitors already use the sites
  bool only_asked = false;   // the same, and only passwords that have come since count
  bool was_on_apache = false;
  StringSet lists;            // of passwords, which did their work there
  const StringVector roots =  // of his sites, several of which can share one
      tvo_db::GetCache()->Column<StringVector>("SELECT docroot FROM webdomain WHERE users=?", owner->Id);
};
constexpr long MostMade = 5000;
constexpr long long MostRead = 256 << 20;  // one file can have thousands of names

/// Notes what one needs to be made a protected folder.
void Protect(Plan& plan, const std::string& site, const std::string& path, const Folder& folder,
             const std::string& text, const Htaccess& found, bool on_apache) {
  if (!found.AsksForPassword() || (plan.only_asked && !HasNewRules(folder, path == "/"))) return;
  const std::string root = folder.name().substr(0, folder.name().size() - (path == "/" ? 0 : path.size()));
  StringMap users;
  try {
    const std::string passwords = found.basic && plan.size < MostMade
                                      ? LocalPath(found.password_file, plan.remote_homes, plan.owner, root, path)
                                      : "";
    if (!passwords.empty()) users = ReadUsers(passwords, plan.owner);
    if (!found.lets_all) std::erase_if(users, [&](const auto& user) { return !found.let.contains(user.first); });
  } catch (const axo_err::Error&) {  // it is in the log
  }
  // A folder is as much work as 25 log-ins, and so are 250 KB of text. One long list leaves room for the others.
  const long size = std::ssize(users) + 25 + std::ssize(text) / 10'000, too_long = 100;
  const bool fits = plan.size + size <= MostMade;
  plan.size += fits ? size : too_long;
  if (!fits) {
    AXO_LOG(logger, WARNING, "'%s' asks for one of too many passwords", folder.name().c_str());
    if (!on_apache) folder.Set(axo_file::Attrs(0700), false);  // else all could enter
    return;
  }
  if (users.empty()) {
    AXO_LOG(logger, WARNING, "nobody can log in by '%s'", found.password_file.c_str());
    // Without Apache all could enter. So nobody gets in until somebody is set up.
    if (on_apache) return;
  }
  plan.closed.push_back({site, path, folder.name(), text, found.kept, users, on_apache});
}

/// Whether another of his sites shows it, too, which isn't in the plan: it has still to read there that it asks for a
/// password, and Apache does so each time.
bool HasOtherReaders(const Plan& plan, const Closed& folder) {
  const auto shows = [&](const std::string& root) { return (folder.place + "/").starts_with(root + "/"); };
  return std::ranges::count_if(plan.roots, shows) > std::ranges::count(plan.closed, folder.place, &Closed::place);
}

/// Makes a protected folder of it.
void Close(Session& ses, const Plan& plan, const Closed& folder) {
  const UserCursor& owner = plan.owner;
  const Folder place = OpenRoot(owner, folder.place);
  bool open = !folder.on_apache;
  try {
    const bool is_new = CreateDirAccess(ses, folder.site, folder.path, folder.users);
    open = false;
    // The password file may still come, or its path be wrong. The next round looks again.
    if (!place || (is_new && folder.users.empty()) || HasOtherReaders(plan, folder)) return;
    // The copy first: whichever of the two fails, no rule is lost.
    new axo_job::safe::CreateFile(place, FreeName(place, Rules + ".orig"), folder.text, OwnedBy(owner, 0644));
    new axo_job::safe::CreateFile(place, Rules, folder.kept, OwnedBy(owner, 0644));
  } catch (const axo_err::Error& error) {
    if (LeftHalfDone(error)) throw;
    AXO_LOG(logger, WARNING, "failed to repair diraccess from '%s'", folder.place.c_str());
    if (place && open) place.Set(axo_file::Attrs(0700), false);  // else all could enter
  }
}

/// Scripts run as the site's owner and read on, but no web server does. What root has unpacked there stays root's, and
/// the owner goes on to do what everybody could.
void Shut(const Folder& folder, const UserCursor& owner) {
  const auto now = folder.Info();
  const int others = now.GetAttrs().mode() & 7;
  if (now.Owner() == OwnedBy(owner).owner()) {
    folder.Set(axo_file::Attrs(htaccess::ShutMode), false);
  } else if (others) {
    folder.Set(axo_file::Attrs(0700 | others << 3, axo_file::Attrs::NoId, owner->Gid), false);
  }
}

/// With PHP-FPM lists of years ago keep nobody out (vhosts-includes/htaccess.php): whom they name may have another
/// address by now. On Apache these have done so until today, and go on to: as after a save, by the time of the file's
/// change.
void Renew(const Folder& folder, const std::string& name) {
  const auto file = folder ? folder.GetFile(name) : axo_file::safe::File();
  if (file) file.Set(axo_file::Attrs(file.Info().GetAttrs().mode()));
}

/// Whether something in there is open to others than the folder itself, such as another site.
bool ScanDir(Plan& plan, const Folder& folder, const std::string& site, const std::string& path, bool on_apache) {
  if (convert::IsTooDeep(path)) return false;  // each level keeps files open that the whole panel needs
  bool denied = false, open = path != "/" && std::ranges::count(plan.roots, folder.name());
  AXO_DEBUG(logger, "scan '%s'", folder.name().c_str());
  for (auto dir = folder.GetDir(); dir.Read();) {
    const std::string name = dir.name();
    const auto entry = folder.Info(name);
    if (entry.IsMissed()) continue;
    if (entry.IsDir()) {
      if (const Folder below = folder.GetFolder(name))
        open |= ScanDir(plan, below, site, ConcatPath(path, name), on_apache);
    } else if (entry.IsFile() && name == Rules) {
      try {
        if ((plan.read += entry.Size()) > MostRead) throw axo_err::Value("size", name);
        std::string text = ReadFile(folder, name);
        Htaccess found = ParseHtaccess(text);
        denied = found.entrance.IsDenied() && !found.entrance.LetsIn();
        open |= found.entrance.Opens();
        if (plan.only_denied) continue;
        if (plan.was_on_apache) Renew(folder, Rules);
        if (plan.was_on_apache && std::ssize(plan.lists) < MostMade) plan.lists.merge(found.lists);
        if (!plan.only_asked && found.entrance.StopsScripts() && path != "/" && folder.Info(UserIni).IsMissed()) {
          PutAtOnce(folder, UserIni, htaccess::NoScripts, plan.owner);
          if (on_apache && found.entrance.TurnsPhpOff()) {
            text += htaccess::NoScriptsByModule;
            found.kept += htaccess::NoScriptsByModule;
            PutAtOnce(folder, Rules, text, plan.owner);
          }
        }
        Protect(plan, site, path, folder, text, found, on_apache);
      } catch (const axo_err::Error& error) {
        AXO_LOG(logger, WARNING, "failed to repair diraccess from '%s'", ConcatPath(folder.name(), name).c_str());
      }
    }
  }
  if (denied && !open && !on_apache && !plan.only_asked) Shut(folder, plan.owner);
  return open;
}

/// The folder below a site's own into which the text of its ".htaccess" leads all visitors, such as "/public"; empty
/// when there is none.
std::string ShownFolder(const std::string& rules) {
  const StringSet all = {"^(.*)$", "^(.*)", "(.*)$", "(.*)"};
  bool on = false, only_some = false;
  std::istringstream lines(rules);
  for (std::string line; std::getline(lines, line);) {
    const auto words = str::Split<StringVector>(str::Replace(line, "\t", " "), " ");
    const std::string word = words.empty() ? "" : str::Lower(words[0]);
    if (word == "rewritecond")
      only_some |= words.size() < 3 || words[1] != "%{REQUEST_URI}" || words[2][0] != '!' || words[2] == "!^/$";
    if (word == "rewriteengine") on = words.size() > 1 && str::Lower(words[1]).starts_with("on");
    if (word != "rewriterule" || !on) continue;
    if (!std::exchange(only_some, false) && words.size() > 2 && all.contains(words[1]) && words[2].ends_with("/$1")) {
      const std::string target = "/" + words[2].substr(0, words[2].size() - 3);
      const std::string shown = axo_file::GoodPath(str::Replace(target, "/./", "/"));
      return shown.size() > 1 && shown.find("..") == shown.npos ? shown : "";
    }
  }
  return {};
}

/// The same for a site's folder. Empty also when no site can have that one.
std::string ShownFolder(const UserCursor& owner, const std::string& site, const Folder& root) {
  try {
    if (root.Info(Rules).IsMissed()) return {};  // as mostly, and no error for the log
    const std::string shown = ShownFolder(ReadFile(root, Rules));
    const std::string path = ChooseDocRoot(owner, site, owner->GetHomeRelPath(root.name() + shown));
    return owner->GetHomeSubdirAbs(path) ? shown : "";
  } catch (const axo_err::Error&) {
    return {};
  }
}

/// Without PHP nobody follows the rules by which a site's visitors only see a folder of it. So that becomes the site's
/// own: they would find what lies beside it, such as passwords.
void FitRoot(Session& ses, const std::string& name, const std::string& shown) {
  const SiteCursor site = GetDomain(ses, name);
  site->DocRoot = site->DocRoot + shown;
  site->Post();
  const auto folder = tvo_db::GetCache()->Get<AccessDir>();
  const auto paths =
      tvo_db::GetCache()->Column<StringVector>("SELECT path FROM webdomain_access_dir WHERE webdomain=" + site->Id);
  for (const auto& path : paths) {
    if (!(path + "/").starts_with(shown + "/")) continue;
    const std::string now = path == shown ? "/" : path.substr(shown.size());
    // What has that path already goes on to close it.
    if (std::ranges::count(paths, now) || !folder->DbFind("webdomain=? AND path=?", site->Id, path)) continue;
    folder->Path = now;
    folder->Post();
  }
  tvo_api::Submit(ses, "webdomain.edit", {{"elid", site->Name}});
}

/// Whether a site's first page is there for its group alone. Where it comes from Apache ran as its owner.
bool IsForGroup(const Folder& root) {
  return std::ranges::any_of(std::array{"index.php", "index.html"}, [&root](const char* name) {
    const auto page = root.Info(name);
    return page.IsFile() && (page.GetAttrs().mode() & 044) == 040;
  });
}

/// Whether a web server gets in, also by its group, which guides give to a site's files.
bool IsShown(const axo_file::Info& folder) {
  const int mode = folder.GetAttrs().mode();
  return mode & 7 || (mode & 070 && folder.Group() == axo_user::Gid(axo_cf::GetParam("WebGroup")));
}

/// In a site's folder, also where there is only what kept its scripts from running. Of a closed one, which can hold all
/// the files of a cloud, only where its own lies or has lain.
StringSet FoldersWithRules(const std::string& owner, const std::string& root) {
  const std::string closed = "%P/" + Rules + "\\n", servers = axo_cf::GetParam("WebGroup");
  axo_proc::Execute find(
      {"find",  "-H", root,    "-mindepth", "1",     "-maxdepth", "7",       "-type", "d",       "!",
       "-perm", "/7", "!",     "-group",    servers, "-prune",    "-printf", closed,  "-o",      "-type",
       "f",     "(",  "-name", Rules,       "-o",    "-name",     UserIni,   ")",     "-printf", "%P\\n"},
      axo_proc::Execute::OutPipe);
  std::istream& paths = find.SetUser(owner).SetPriority(19).SetTimeout(300).Out();
  const auto found = axo_stream::ReadAtMost(paths, 1 << 20);
  if (!found || paths.bad()) find.Terminate();  // the panel's end doesn't wait for it
  // The root can be closed by a file that is gone.
  StringSet folders = {""};
  for (const auto& file : str::Split<StringVector>(found.value_or(""), "\n"))
    folders.insert(axo_file::SplitPath(file).first);
  return folders;
}

/// Whether a folder of a site asks for a password since this version of the panel, and nobody has one here.
bool IsToProtect(const std::string& site, const std::string& path, const Folder& folder, const Htaccess& found) {
  const char* const known =
      "SELECT 1 FROM webdomain_access_users u JOIN webdomain_access_dir d ON d.id=u.webdomain_access_dir JOIN "
      "webdomain w ON w.id=d.webdomain WHERE w.name=? AND d.path=?";
  return found.AsksForPassword() && HasNewRules(folder, path == "/") && IsShown(folder.Info()) &&
         tvo_db::GetCache()->Query(known, site, path)->Eof();
}

/// Does what the ".htaccess" of one folder says. True when it has to become a protected one.
bool Follow(Plan& plan, const Folder& folder, const std::string& site, const std::string& place) {
  const std::string text = folder.Info(Rules).IsMissed() ? "" : ReadFile(folder, Rules);
  plan.read += std::ssize(text);
  const Htaccess found = ParseHtaccess(text);
  const bool protect = IsToProtect(site, "/" + place, folder, found);
  const auto& entrance = found.entrance;
  const bool denied = entrance.IsDenied() && !entrance.LetsIn();
  if (!denied && folder.Info().GetAttrs().mode() == htaccess::ShutMode) folder.Set(axo_file::Attrs(0755), false);
  if (place.empty()) return protect;  // whom else the site itself lets in is up to its owner
  // An older shop may let nginx hand out from there what it has sold.
  const bool is_shop = place.ends_with("/woocommerce_uploads"), sells = is_shop && !HasNewRules(folder);
  if (denied && !sells && IsShown(folder.Info())) ScanDir(plan, folder, site, "/" + place, false);
  // Strangers may send files there. What a running site has had before goes on, but where it sells files: to nginx this
  // one tells that they are closed.
  const auto settings = folder.Info(UserIni);
  const bool sells_some = (is_shop || place.ends_with("/edd")) && entrance.IsDenied();
  if (settings.IsMissed() && (sells_some || (entrance.StopsScripts() && HasNewRules(folder))))
    PutAtOnce(folder, UserIni, htaccess::NoScripts, plan.owner);
  else if (!sells_some && !entrance.StopsScripts() && settings.Size() == sizeof(htaccess::NoScripts) - 1 &&
           ReadFile(folder, UserIni) == htaccess::NoScripts)
    folder.Remove(UserIni, false);
  return protect;
}

}  // namespace

void PutAtOnce(const Folder& folder, const std::string& name, const std::string& text, const UserCursor& owner,
               int mode) {
  const auto file = folder.MkTmpFile(name, OwnedBy(owner, mode));
  file.Write(text);
  file.Move(folder, name);
}

void CloseFolders(const std::string& site, const std::string& path, const UserCursor& owner, size_t sites) {
  // On a slow disk a walk takes minutes. All of them together get a hundredth of the time. Five minutes go by anyway.
  using Clock = std::chrono::steady_clock;
  static std::map<std::string, Clock::time_point> next;
  const auto began = Clock::now();
  if (began < next[site]) return;
  Plan plan{.owner = owner, .only_denied = true};
  const Folder root = owner->GetHomeSubdirAbs(path);
  if (!root) return;
  bool protect = false;
  for (const auto& place : FoldersWithRules(owner->Name, path)) {
    if (plan.read > MostRead) break;  // one file can have thousands of names
    try {
      if (const Folder folder = place.empty() ? root : root.GetFolder(place))
        protect |= Follow(plan, folder, site, place);
    } catch (const axo_err::Error&) {  // one that nobody can read, or that is just going
    }
  }
  if (protect) RepairDirAccess(site, owner, true);
  next[site] = Clock::now() + 100 * sites * (Clock::now() - began) - std::chrono::minutes(5);
}

void RepairDirAccess(const std::string& site, const UserCursor& owner, bool only_asked) {
  if (!only_asked) tvo_api::NoteUnfinished(NoteKind, site);
  axo_task::LongTask("sbin/axoctl", site, "diraccess#" + owner->Id)
      .SetParams({"-m", "panvera", "webdomain.diraccess.repair", "user=" + owner->Name, "site=" + site,
                  "remotehomedir=", "unread=on", "asked=" + str::OnOff(only_asked)})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

ActionDirAccessRepair::ActionDirAccessRepair() : Action("webdomain.diraccess.repair", axo_access::AccessSuper) {
  tvo_api::OnUnfinished(NoteKind, [](const std::string& name, const StringMap&) {
    const auto site = tvo_db::GetCache()->Get<Domain>();
    if (site->Name.Lookup(name)) RepairDirAccess(name, GetOwner(site));
  });
}

void ActionDirAccessRepair::Execute(Session& ses) const {
  const std::string user = ses.Param("user");
  const UserCursor owner = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!owner->Name.Lookup(user)) throw axo_err::Value("user", user);
  if (owner->Home.AsString().empty()) throw axo_err::Missed("homedir", user);
  if (!ses.Has("remotehomedir")) throw axo_err::Missed("remotehomedir", "");
  AXO_LOG(logger, INFO, "Reconstructing directory access restrictions for user '%s'", user.c_str());

  const bool only_asked = ses.Checked("asked");
  Plan plan{.owner = owner,
            .remote_homes = ses.Param("remotehomedir"),
            .only_asked = only_asked,
            .was_on_apache = ses.Has("site") && !only_asked};
  if (plan.was_on_apache) tvo_api::NoteUnfinished(NoteKind, ses.Param("site"));
  const auto had_fpm = str::Split<StringSet>(ses.Param("fpm_sites"), " ");
  StringMap shown;  // the folder below its own that a site shows
  const auto sites = tvo_api::InternalCall(ses, "webdomain", {{"out", "xml"}, {"su", user}});
  for (const auto& row : sites.GetNodes("/doc/elem")) {
    const std::string site = row.Text("name"), docroot = row.Text("docroot");
    const std::string path = ConcatPath(owner->Home, docroot);
    const bool on_apache = IsOnApache(site);
    if (on_apache && had_fpm.contains(str::puny::Encode(site)))
      if (const Folder root = OpenRoot(owner, path)) KeepReadableAddresses(root, owner);
    if (on_apache && ses.Checked("unread")) continue;
    if (ses.Has("site") && str::puny::Encode(site) != ses.Param("site")) continue;
    if (docroot.empty()) {
      AXO_LOG(logger, WARNING, "missed docroot for webdomain '%s'", site.c_str());
    } else if (const Folder root = OpenRoot(owner, path)) {
      ScanDir(plan, root, site, "/", on_apache);
      if (!on_apache && !plan.only_asked) {
        const std::string folder = ShownFolder(owner, site, root);
        // PHP-FPM goes by the file itself, and all addresses stay. But nginx would show the first page that lies beside
        // that folder, which nobody has seen until now.
        const std::string page = "index.html";
        // One that is just being handed over can't be saved, and its folders with a password would stay open.
        if (row.Text("php_mode") != PhpModeFpm)
          shown[site] = row.Text("datapass") == "on" ? "" : folder;
        else if (!folder.empty() && root.Info(page).IsFile())
          new axo_job::safe::MoveFile(root, page, root, FreeName(root, page + ".orig"));
        const Folder pages = OpenRoot(owner, path + folder);
        if (pages && IsForGroup(pages)) home_files::LetServersIn(root, user, str::Str(int(owner->Gid)));
      }
    } else {
      AXO_LOG(logger, WARNING, "missed directory '%s' for webdomain '%s'", path.c_str(), site.c_str());
    }
  }
  for (const std::string& list : plan.lists) {
    try {
      const auto [folder, name] = axo_file::SplitPath(axo_file::GoodPath(list));
      Renew(OpenInHome(owner, folder), name);
    } catch (const axo_err::Error&) {  // it isn't his
    }
  }
  for (const auto& folder : plan.closed) Close(ses, plan, folder);
  for (const auto& [site, folder] : shown)
    if (!folder.empty()) FitRoot(ses, site, folder);
}

}  // namespace tvopriv_action_webdomain
