/*
 * Turns a path as the caller gives it into an account, a top folder and a clean path below that.
 * CleanPath has to come first: Below and the members of Place cut and compare plain strings, and
 * count on one slash before each name. Place::Find then chooses by the caller's level, and Require
 * turns an empty result into an error. The folder that the path names is opened only later, by
 * Open or OpenParent, starting from the top folder.
 */
#include <core/filemanager/place.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace filemanager {
namespace {

using tvo_api::Session;

/// What is left of a clean path below a folder, as a clean path; nothing when it doesn't lie there.
std::optional<std::string> Below(const std::string& folder, const std::string& path) {
  // The root stands apart: with a slash added it would be "//", with which no clean path begins.
  if (folder == "/") return path;
  if (path == folder) return "/";
  // The slash keeps /data2 from passing for a part of /data; of /data/a/b it leaves /a/b.
  if (!path.starts_with(folder + "/")) return std::nullopt;
  return path.substr(folder.size());
}

/// The homes of the hosting users whom an administrator sees, by their names.
StringMap Homes(const Session& ses) {
  StringMap homes;
  tvo_api::HiddenUsers hidden(ses);
  // The pattern asks for a character after the slash, so a home that is empty or "/" is left out.
  const auto user = tvo_db::GetCache()->Query("SELECT name, home FROM users WHERE level = 16 AND home LIKE '/_%'");
  for (; !user->Eof(); user->Next())
    if (!hidden.Has(user->AsString(0), axo_access::User))
      homes[user->AsString(0)] = axo_file::GoodPath(user->AsString(1));
  return homes;
}

}  // namespace

bool HasFiles(const tvo_api::Authen& who) {
  return who.level() == axo_access::User || who.level() >= axo_access::Admin;
}

std::string CleanPath(const std::string& folder, const std::string& below) {
  std::string path;
  for (std::string rest = folder + "/" + below; !rest.empty();) {
    const std::string name = str::GetWord(rest, '/');
    // A null byte would end the path early in a system call.
    if (name == ".." || name.find('\0') != std::string::npos) throw axo_err::Value("path", folder + "/" + below);
    if (!name.empty() && name != ".") path += "/" + name;
  }
  return path.empty() ? "/" : path;
}

std::string OwnPath(const Session& ses, const std::string& absolute) {
  const std::string path = CleanPath(absolute);
  if (ses.auth.level() != axo_access::User) return path;
  const auto below = Below(axo_file::GoodPath(tvo_db::UserByName(ses.auth.name())->Home), path);
  if (!below) throw axo_err::Access("path", path);
  return *below;
}

StringSet WaysToHomes(const Session& ses, const std::string& path) {
  StringSet names;
  // Here the home is sought below the path: for /var/www, the home /var/www/bob/data leaves
  // /bob/data, and the name is bob.
  for (const auto& [user, home] : Homes(ses))
    if (const auto rest = Below(path, home)) names.insert(str::CGetWord(rest->substr(1), '/'));
  return names;
}

std::optional<Place> Place::Find(const Session& ses, const std::string& path) {
  const int level = ses.auth.level();
  if (level >= axo_access::Super) return Place(axo_user::GetDefaultAdministrator(), axo_file::safe::Folder("/"), path);
  if (level == axo_access::User) return Place(ses.auth.name(), tvo_db::UserByName(ses.auth.name())->GetHome(), path);
  if (level < axo_access::Admin) return std::nullopt;
  for (const auto& [user, home] : Homes(ses))
    if (const auto below = Below(home, path)) return Place(user, tvo_db::UserByName(user)->GetHome(), *below);
  return std::nullopt;
}

Place Place::Require(const Session& ses, const std::string& path) {
  auto place = Find(ses, path);
  if (!place) throw axo_err::Access("path", path);
  return std::move(*place);
}

std::string Place::Absolute() const {
  return CleanPath(top_.name(), below_);
}

std::string Place::name() const {
  return below_.substr(below_.rfind('/') + 1);
}

axo_file::safe::Folder Place::OpenParent() const {
  if (IsTop()) throw axo_err::Access("path", Absolute());
  // For "/a" this is empty, which means the top folder itself.
  return Open(below_.substr(0, below_.rfind('/')));
}

axo_file::safe::Folder Place::Open(const std::string& below) const {
  const auto folder = safe_file::OpenDir(top_, below);
  if (!folder) throw axo_file::Fail("open_folder", below);
  return folder;
}

}  // namespace filemanager
