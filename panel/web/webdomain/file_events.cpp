// What the sites add to the file manager: its folders can be protected where they lie in a site.
#include <libaxo/axofile.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/events.h>

#include <map>

namespace tvopriv_action_webdomain {
namespace {

using axo_file::ConcatPath;

bool LiesIn(const std::string& folder, const std::string& path) {
  return path == folder || path.starts_with(folder == "/" ? folder : folder + "/");
}

/// The file manager's paths begin at the home for a hosting user.
std::string Absolute(const Session& ses, const std::string& path) {
  if (ses.auth.level() != axo_access::User) return ConcatPath("/", path);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(ses.auth.name())) throw axo_err::Missed("user", ses.auth.name());
  return ConcatPath(user->Home, path);
}

/// The caller's sites by their roots. Of two with the same one, the older.
std::map<std::string, std::string> SitesByRoot(const Session& ses) {
  std::string sql = "SELECT w.docroot, w.name FROM webdomain w JOIN users u ON u.id = w.users";
  sql += " WHERE " + (ses.auth.level() < axo_access::Admin ? tvo_db::Sql("u.name = ?", ses.auth.name())
                                                           : tvo_api::IsSeenUser(ses, "u.name"));
  std::map<std::string, std::string> sites;
  for (const auto site = tvo_db::GetCache()->Query(sql + " ORDER BY w.id"); !site->Eof(); site->Next())
    sites.emplace(axo_file::GoodPath(site->AsString(0)), site->AsString(1));
  return sites;
}

/// The site that the request names.
SiteCursor NamedSite(const Session& ses) {
  return GetDomain(ses, ses.Param("webdomain"));
}

/// The longest root that holds the path; empty when there is none.
std::string RootOf(const std::map<std::string, std::string>& sites, const std::string& path) {
  std::string longest;
  for (const auto& [root, site] : sites)
    if (LiesIn(root, path)) longest = root;
  return longest;
}

}  // namespace

void EventFileList::AfterExecute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // The reply names the folder also when the request did so by `path`, and in its normal form.
  const auto listed = ses.xml.GetNode("/doc/plid");
  if (!listed) {
    AXO_DEBUG(logger, "%s", "no path or plid found");
    return;
  }
  const std::string path = Absolute(ses, listed.Str());
  AXO_DEBUG(logger, "current path '%s'", path.c_str());

  auto sites = SitesByRoot(ses);
  const bool inside = !RootOf(sites, path).empty();
  std::erase_if(sites, [&](const auto& site) { return !LiesIn(path, site.first); });
  for (const auto& name : ses.xml.GetNodes("/doc/elem[type='dir']/name"))
    if (inside || sites.erase(ConcatPath(path, name.Str()))) name.Parent().AppendChild("diraccess_action", "on");
  if (!inside && !sites.empty() && !ses.xml.GetNode("/doc/elem/diraccess_action"))
    ses.xml.RemoveNodes("//toolbtn[@name='diraccess']");
}

void ActionFileDirAccess::Get(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // A save opens the form too, and one that doesn't come from the file manager names only the site and its folder.
  if (elid.empty() && ses.Param("plid").empty() && ses.Has("webdomain")) {
    ses.NewNode("webdomain", str::puny::Decode(NamedSite(ses)->Name));
    ses.NewNode("path", ses.Param("path"));
    return;
  }
  const std::string path = Absolute(ses, ConcatPath(ses.Param("plid"), elid));
  const auto sites = SitesByRoot(ses);
  const std::string root = RootOf(sites, path);
  if (root.empty()) throw axo_err::Error("webdomain_not_found");
  tvo_api::RequireSeen(ses, "webdomain", sites.at(root));
  ses.NewNode("webdomain", str::puny::Decode(sites.at(root)));
  ses.NewNode("path", path == root ? "/" : path.substr(root.size()));
}

void ActionFileDirAccess::Set(Session& ses, const std::string&) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const SiteCursor site = NamedSite(ses);
  const std::string path = ses.Param("path");
  StringMap params = {{"plid", site->Name}, {"name", ses.Param("name")}, {"passwd", ses.Param("passwd")}};
  const bool known = tvo_db::GetCache()->Get<AccessDir>()->DbFind("webdomain = ? AND path = ?", site->Id, path);
  params[known ? "plid" : "path"] += path;
  tvo_api::Submit(ses, known ? "webdomain.diraccess.user.edit" : "webdomain.diraccess.add", params);
}

}  // namespace tvopriv_action_webdomain
