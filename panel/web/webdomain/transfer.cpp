#include <backup_common/convert/objects.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <sys/file.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvocommonbase/places.h>
#include <tvodb/tvodb.h>
#include <web/bulk_change.h>
#include <web/web_misc.h>
#include <web/web_server.h>
#include <web/webdomain/description.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/transfer.h>

namespace tvopriv_action_webdomain {
namespace {

using DatapassParams = datapass::EventProcessDatapass::DatapassParams;
using datapass::PassResult;
using datapass::PassResultState;

const char* const Servers[] = {"apache", "nginx"};

/// With the old owner's name the web servers keep what an administrator has written into the site's files.
void CallForHeir(const Session& ses, const std::string& func, const std::string& site, const DatapassParams& params,
                 const StringMap& more) {
  const auto request = tvo_api::InternalConnection(ses.conn, func, "");
  for (const auto& [name, value] : more) request->set_param(name, value);
  request->set_param("sok", "ok");
  request->set_param("elid", site);
  request->set_param("internal_handed_from", params.old_owner);
  // One that gets its new owner later is no stranger's.
  std::string sites;
  for (const auto& action : datapass::ActionsOf(params.queue))
    if (action->ObjType == params.obj_type) str::inpl::Append(sites, action->ObjElid, " ");
  request->set_param("internal_handed_sites", sites);
  tvo_api::Submit(*request, ses.auth, func);
}

bool IsRefusal(const axo_err::Error& error) {
  return error.type() == "web" && error.object() == "configtest";
}

/// The files that were kept.
StringVector KeptFiles(const std::string& site) {
  StringVector files;
  for (const char* server : Servers)
    if (const std::string file = web::KeptFile(server, site); axo_file::Exists(file)) files.push_back(file);
  return files;
}

/// What nginx reads with the site's file: an administrator's lines for a program of its own, say.
StringVector Includes(const std::string& site) {
  StringVector files;
  if (axo_cf::GetPath("nginx-vhosts-resources").empty()) return files;
  for (axo_file::Dir dir(web::GetDataPath(site), axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasExt(".conf") && !dir.name().starts_with('.')) files.push_back(dir.FullName());
  return files;
}

/// Else the old owner's program would go on answering at the socket in his home, and get the visitors' passwords.
void HandOverIncludes(const std::string& site, const DatapassParams& params) {
  web::LockConfig();
  for (const std::string& file : Includes(site)) {
    const std::string old = axo_file::ReadE(file), text = web::ForNewOwner(old, params.old_owner, params.new_owner);
    const axo_file::Attrs attrs = axo_file::Info(file).GetAttrs();
    if (text != old) new axo_job::CreateFile(file, text, &attrs);
  }
}

/// False when the web servers refuse the site's old files, and it has got new ones.
bool ServeAnew(const Session& ses, const std::string& site, const DatapassParams& params) {
  try {
    CallForHeir(ses, "webdomain.edit", site, params, {{"datapass", "on"}});
    return true;
  } catch (const axo_err::Error& error) {
    if (!IsRefusal(error) || KeptFiles(site).empty()) throw;
  }
  CallForHeir(ses, "webdomain.edit", site, params, {{"datapass", "on"}, {"without_kept", "on"}});
  return false;
}

bool Serve(const Session& ses, const std::string& site, const DatapassParams& params) {
  try {
    return ServeAnew(ses, site, params);
  } catch (const axo_err::Error& error) {
    if (!IsRefusal(error)) throw;
    const std::string output = error.xml().GetNode("/doc/error[@type='web']/param[@name='res']").Str();
    throw datapass::PassError("web_configtest")
        .SetErrorMsgParam("file", error.value())
        .SetErrorMsgParam("val", str::Replace(output, "\n", " "));
  }
}

/// Where programs listen that still run as the old owner, and to which lines in the site's files pass requests.
std::string OldOwnersPrograms(const std::string& site, const UserCursor& old_owner) {
  std::string text, found;
  for (const auto& files : {KeptFiles(site), Includes(site)})
    for (const std::string& file : files) text += axo_file::ReadE(file) + "\n";
  if (text.empty()) return {};
  // LISTEN 0 5 127.0.0.1:3000 0.0.0.0:* uid:500 ino:1 sk:2
  axo_proc::Execute ss({"ss", "-Hltne"}, axo_proc::Execute::OutPipe);
  for (auto& line : str::Split<StringVector>(ss.Str(), "\n")) {
    if ((line + " ").find(" uid:" + old_owner->Uid.AsString() + " ") == line.npos) continue;
    std::string address;
    for (int column = 0; column < 4; ++column) address = str::GetWord(line);
    const std::string port = address.substr(address.rfind(':'));
    for (const std::string host : {"127.0.0.1", "localhost", "[::1]"})
      if (MovePlaces(text, {{host + port, ""}}) != text) str::inpl::Append(found, host + port, ", ");
  }
  return found;
}

// Beside the old folder they would lead nowhere. Only the site's own names come along: under another one, a site of the
// new owner's could have its folder one day.
void MoveNameLinks(const SiteCursor& site, const axo_file::safe::Folder& from, const axo_file::safe::Folder& to,
                   const UserCursor& new_owner) {
  if (!from || !to) return;
  const std::string name = site->Name;
  const auto names = str::Split<StringSet>(GetAliases(site) + " " + str::puny::Decode(name), " ");
  for (const auto& link : NameLinks(from, name)) {
    AXO_DEBUG(logger, "\tlink '%s' destination '%s' is similar to passing webdomain name. Pass it.", link.c_str(),
              name.c_str());
    new axo_job::safe::RemoveFile(from, link);
    if (names.contains(link) && to.Info(link).IsMissed())
      new axo_job::safe::SymLink(to, link, name, OwnedBy(new_owner));
  }
}

/// The old owner may have made a site in the folder since the commit.
void RefuseNewSites(const std::string& old_owner, const std::string& path) {
  const UserCursor owner = tvo_db::UserByName(old_owner);
  const std::string site = datapass::FindSiteWithin(owner, axo_file::ConcatPath(owner->Home, path));
  if (!site.empty()) throw datapass::PassError("web_new_site").SetErrorMsgParam("site", str::puny::Decode(site));
}

/// Programs read in their settings where they lie, and PHP which files to load for each page. Without `copy` it is done
/// where the new owner has them.
void MovePaths(const DatapassParams& params, const std::string& path, const axo_file::safe::Folder& copy = {}) {
  const UserCursor from = tvo_db::UserByName(params.old_owner), to = tvo_db::UserByName(params.new_owner);
  const std::string now = axo_file::ConcatPath(to->Home, path);
  try {
    if (const auto folder = copy ? copy : to->GetHomeSubdirAbs(now))
      convert::MovePaths(folder, {{axo_file::ConcatPath(from->Home, path), now}}, to->Name);
  } catch (const std::exception& error) {  // the disk is full
    AXO_LOG(logger, WARNING, "Settings in '%s' name the old folder: %s", now.c_str(), error.what());
  }
}

/// The installation of an application locks this folder. A site that leaves meanwhile would get half of it. None begins
/// as long as the folder that this returns is open, but other sites may leave.
axo_file::safe::Folder KeepInstallersOut(const std::string& owner) {
  axo_file::safe::Folder folder(tvo_db::UserByName(owner)->GetAxoUserTmp());
  if (flock(folder.fd(), LOCK_SH | LOCK_NB) != 0) throw datapass::PassError("web_installing");
  return folder;
}

}  // namespace

std::string PassWebDomainEvent::GetWebDomRelPath(const SiteCursor& site) {
  axo_err::Assert(!site->Eof(), "Try to get rel path by dummy web domain");
  const std::string home = axo_file::GoodPath(GetOwner(site)->Home) + "/", docroot = axo_file::GoodPath(site->DocRoot);
  if (!docroot.starts_with(home)) throw axo_err::Access("docroot", site->DocRoot);
  return docroot.substr(home.size());
}

std::string PassWebDomainEvent::GetRelPath(Session& ses, const DatapassParams& params) const {
  const SiteCursor site = GetDomain(ses, params.obj_elid);
  const std::string root = GetWebDomRelPath(site), home = axo_file::GoodPath(GetOwner(site)->Home) + "/";
  return datapass::FolderOfProgram(GetOwner(site), home + root).substr(home.size());
}

// PHP keeps for minutes what it has read in a .user.ini.
void PassWebDomainEvent::OnCopied(const DatapassParams& params, const std::string& relpath,
                                  const axo_file::safe::Folder& copy) const {
  MovePaths(params, relpath, copy);
}

PassResult PassWebDomainEvent::OnLeave(Session& ses, const DatapassParams& params) const {
  const std::string path = GetRelPath(ses, params);
  RefuseNewSites(params.old_owner, path);  // its files aren't the new owner's
  const PassResult result = DefaultLongtaskBringLate(params, path);
  RefuseNewSites(params.old_owner, path);  // that can have taken long, and now the folder goes
  if (result.GetState() == PassResultState::Done) MovePaths(params, path);  // also in what came late
  return result;
}

PassResult PassWebDomainEvent::Process(Session& ses, const DatapassParams& params) const {
  KeepInstallersOut(params.old_owner);
  CreateDefaultLongtask(params, GetRelPath(ses, params));
  return {GetDataType(), PassResultState::Running};
}

PassResult PassWebDomainEvent::CheckProcessing(Session&, const DatapassParams& params) const {
  return CheckDefaultLongtask(params);
}

void PassWebDomainEvent::CancelProcessing(Session&, const DatapassParams& params) const {
  KillDefaultLongtask(params);
}

PassResult PassWebDomainEvent::OnRollback(Session&, const DatapassParams& params) const {
  return DefaultLongtaskRollback(params);
}

PassResult PassWebDomainEvent::OnCommit(Session& ses, const DatapassParams& params) const {
  const auto locked = KeepInstallersOut(params.old_owner);
  const std::string name = GetDomain(ses, params.obj_elid)->Name;
  for (const char* server : Servers) new axo_job::RemoveFile(web::KeptFile(server, name));
  CallForHeir(ses, "webdomain.delete", name, params, {{"webreconfigure", "on"}});

  const SiteCursor site = GetDomain(ses, name);  // as the deletion has left it
  const UserCursor new_owner = tvo_db::UserByName(params.new_owner), old_owner = tvo_db::UserByName(params.old_owner);
  const std::string path = GetWebDomRelPath(site), folder = GetRelPath(ses, params), old_docroot = site->DocRoot;
  const std::string new_docroot = axo_file::ConcatPath(new_owner->Home, path);
  DefaultLongtaskCommitMove(params, folder);
  site->User = new_owner->Id;
  site->DocRoot = new_docroot;
  site->SslCert = datapass::NewName(params.queue, site->SslCert);
  if (site->IntSuspend && new_owner->Active) {  // it only rested for its former owner's sake
    site->IntSuspend = false;
    site->Active = true;
  }
  site->Post();

  tvo_api::InternalCall(
      "webdomain.chown",
      {{"elid", name}, {"id", site->Id}, {"old_owner", params.old_owner}, {"new_owner", params.new_owner}});
  HandOverIncludes(name, params);
  PassResult result(GetDataType(), PassResultState::Done);
  if (!Serve(ses, name, params)) {
    result.SetDescrMsg("web_own_lines").SetDescrParam("files", str::Join(KeptFiles(name), ", "));
  } else {
    if (const std::string programs = OldOwnersPrograms(name, old_owner); !programs.empty())
      result.SetDescrMsg("web_old_programs").SetDescrParam("addresses", programs);
    for (const std::string& file : KeptFiles(name)) new axo_job::RemoveFile(file);
  }
  // As his others: it comes back with him.
  if (!new_owner->Active && GetDomain(ses, name)->Active) tvo_api::Submit("webdomain.suspend", {{"elid", name}});
  if (folder == path)  // else what lies around it has gone along
    MoveNameLinks(site, OpenParent(old_owner, old_docroot), OpenParent(new_owner, new_docroot), new_owner);
  return result;
}

}  // namespace tvopriv_action_webdomain
