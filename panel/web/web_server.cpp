#include <libaxo/axofile.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/places.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/bulk_change.h>
#include <web/fpm_pool.h>
#include <web/own_lines.h>
#include <web/panel_host.h>
#include <web/web_last.h>
#include <web/web_misc.h>
#include <web/web_server.h>

#include <cstring>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

using axo_file::ConcatPath;
using axo_template::ParserTemplate;
using tvo_api::Session;

const std::string LockFile = "var/webconfig.lock";

/// A stand-in begins with this line. It is never taken for the real file, even when that one has been lost.
const std::string StandInMark = "# This site is suspended. Its own configuration comes back when it is resumed.\n";

/// What a thread holds from LockConfig until its transaction has ended.
thread_local axo_file::Lock held;

std::string BasePath(const WebServer& server) {
  return std::string("tmp_") + server.name + "_base_path";
}

std::string SuspendPath(const WebServer& server) {
  return std::string("tmp_") + server.name + "_suspend_path";
}

std::string Untested(const WebServer& server) {
  return server.name + std::string("_untested");
}

std::string NoteKind(const WebServer& server) {
  return server.name + std::string(".file");
}

std::string VhostsDir(const WebServer& server) {
  return axo_file::GoodPath(GetValidConfPath(server.name + std::string("-vhosts")));
}

/// Takes the path of a temporary file out of the request; empty when there is none, or it was moved already.
std::string Take(Session& ses, const std::string& param) {
  const std::string path = ses.IParam(param);
  ses.DelIParam(param);
  return !path.empty() && axo_file::Exists(path) ? path : "";
}

/// A move alone would leave the old file under a name that Apache includes; a removal hides it.
void Move(const std::string& source, const std::string& target) {
  new axo_job::RemoveFile(target);
  new axo_job::MoveFile(source, target);
}

void BeginChange(const WebServer& server, const std::string& live) {
  LockConfig();
  tvo_api::NoteUnfinished(NoteKind(server), live);
}

std::string ParkedFolder(const WebServer& server, tvo_db::User& owner) {
  return ConcatPath(owner.GetAxoUserTmp(), server.name);
}

/// After a kill: a file whose site is gone, or never came, goes too. A site that is there is saved anew by its module,
/// but not for a change of its lists, of which the server may not have heard.
void PutRight(const WebServer& server, const std::string& live) {
  const auto [folder, file] = axo_file::SplitPath(live);
  const std::string site = file.substr(0, file.size() - std::strlen(server.extension));
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
  const bool known = owner->Name.Lookup(axo_file::Name(folder));
  const std::string served = tvo_db::Sql("SELECT id FROM webdomain WHERE dropped_down <> 'on' AND name = ?", site);
  if (known && !tvo_db::GetCache()->Query(served + " AND users = ?", owner->Id)->Eof()) return server.ReloadOnCommit();
  LockConfig();
  if (known) new axo_job::RemoveFile(ConcatPath(ParkedFolder(server, *owner), file));
  new axo_job::RemoveFile(live);
  server.ReloadOnCommit();
}

/// The panel's own host names some of the sites' files, by what stands in them.
void TestAll(const WebServer& server, const std::string& live) {
  if (!BulkChange::IsOn()) PutPanelHost(server);
  server.test(live);
}

/// A test reads all sites, so an operation on a group of them has one, at its end.
void TestOrLeaveToGroup(const WebServer& server, Session& ses, const std::string& live) {
  if (ses.action.type() == "group") {
    ses.SetIParam(Untested(server), live);
  } else {
    TestAll(server, live);
  }
  server.ReloadOnCommit();
}

class EventTestGroup : public tvo_api::Event {
 public:
  EventTestGroup(const WebServer& server, const std::string& group)
      : Event(group, server.name + std::string("fin_group"), After, "#20"), server_(server) {}

  void AfterExecute(Session& ses) const override {
    if (const std::string live = Take(ses, Untested(server_)); !live.empty()) TestAll(server_, live);
  }

 private:
  WebServer server_;
};

/// The sites have come back one by one, each tested by itself.
class EventTestRestored : public tvo_api::Event {
 public:
  explicit EventTestRestored(const WebServer& server)
      : Event("webreconfigure.restore", server.name + std::string("fin_restore"), After, ""), server_(server) {}

  void AfterExecute(Session&) const override {
    LockConfig();
    PutPanelHost(server_, true);
    server_.test("");
    server_.ReloadOnCommit();
  }

 private:
  WebServer server_;
};

void Keep(const WebServer& server, const std::string& site, const std::string& text) {
  if (text.empty()) return;
  const std::string path = KeptFile(server.name, site);
  const axo_file::Attrs folder(0700);
  axo_file::MkDir(axo_file::SplitPath(path).first, &folder);
  new axo_job::CreateFile(path, text);
}

/// It is made anew each time: merged into an earlier version's, a rule's new condition would stand behind the rule.
void StageStandIn(const WebServer& server, Session& ses, const ParserTemplate& values) {
  ParserTemplate parser = server.Parser("");
  parser.SetValue(values).SetValue("DISABLED_PAGE_DIR", axo_template::NullValue(), SafeInQuotes(GetDisabledPageDir()));
  ApplyTemplate(parser, server.suspend_template);
  ses.SetIParam(SuspendPath(server), server.WriteTmpFile(StandInMark + parser.GetConfig(), ses.Param("name")));
}

}  // namespace

std::string ForNewOwner(const std::string& text, const std::string& old_owner, const std::string& new_owner) {
  const auto from = tvo_db::UserByName(old_owner), to = tvo_db::UserByName(new_owner);
  StringMap places = {{axo_file::GoodPath(from->Home), axo_file::GoodPath(to->Home)}};
  if (!axo_cf::GetPath("fpm-sock.d").empty()) places[GetFpmSocket(from->Name)] = GetFpmSocket(to->Name);
  return MovePlaces(text, places);
}

void LockConfig() {
  if (held) return;
  AwaitReload();
  // The database's write lock comes first, as in a save; the other way round two requests would wait for each other.
  tvo_db::GetCache()->Query("UPDATE users SET name = name WHERE 0 = 1");
  axo_job::AfterAllJobs([] { held.Release(); });
  held.DoLock(LockFile, true);
}

void AwaitReload() {
  if (!held) axo_file::Lock().DoLock(LockFile, false);
}

// A daemon that the line starts must not inherit the lock.
std::string Locked(const std::string& command) {
  return "flock -o " + LockFile + " sh -c " + axo_proc::Escape(WithManyFiles(command));
}

WebRestart::WebRestart(const std::string& group, const std::string& name, const std::string& soft_command,
                       const std::string& hard_command, const std::string& test)
    : Reloader(group, name, "WebRestartDelay", Locked(soft_command), Locked(test + " && " + hard_command),
               Locked(test)) {}

void WebServer::Register() const {
  for (const std::string group : {"suspend", "resume", "error.delete", "redirect.delete", "diraccess.delete"})
    new EventTestGroup(*this, "webdomain." + group);
  new EventTestRestored(*this);
  tvo_api::OnUnfinished(NoteKind(*this),
                        [server = *this](const std::string& live, StringMap) { PutRight(server, live); });
  axo_file::Remove(ConcatPath("tmp", name));
  KeepPanelHost(*this);
}

std::string WebServer::LiveFile(Session& ses) const {
  return GetConfigPath(ses, VhostsDir(*this)) + extension;
}

std::string WebServer::ParkedFile(Session& ses) const {
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"));
  const std::string folder = ParkedFolder(*this, *owner);
  axo_file::MkDir(folder);
  AXO_DEBUG(logger, "path to hidden config file: %s", folder.c_str());
  return ConcatPath(folder, axo_file::Name(LiveFile(ses)));
}

std::string WebServer::RealFile(Session& ses) const {
  const std::string parked = ParkedFile(ses);
  return axo_file::Exists(parked) ? parked : LiveFile(ses);
}

std::string WebServer::ReadConfig(Session& ses) const {
  const std::string live = LiveFile(ses), parked = ParkedFile(ses);
  BeginChange(*this, live);
  const bool is_handed = ses.IHas("handed_from") && !ses.Checked("webreconfigure");
  if (is_handed && ses.Checked("without_kept")) return {};
  if (axo_file::Exists(parked)) return axo_file::Read(parked);
  if (is_handed && !axo_file::Exists(live))
    return ForNewOwner(axo_file::ReadE(KeptFile(name, ses.Param("name"))), ses.IParam("handed_from"),
                       ses.Param("owner"));
  if (BulkChange::IsOn() && !BulkChange::IsTakingAway() && !axo_file::Exists(live))
    return ses.Checked("without_kept") ? "" : axo_file::ReadE(KeptFile(name, ses.Param("name")));
  const std::string text = axo_file::ReadAny(live);
  return text.starts_with(StandInMark) ? "" : text;
}

ParserTemplate WebServer::Parser(const std::string& text) const {
  return ParserTemplate(axo_template::GetConfigType(syntax, text));
}

std::string WebServer::WriteTmpFile(const std::string& text, const std::string& site) const {
  const std::string folder = ConcatPath("tmp", name);
  axo_file::MkDir(folder);
  axo_file::Tmp file(ConcatPath(folder, axo_file::Name(site).substr(0, 100)));
  // On the disk at once: the file whose place it takes is gone at the commit.
  axo_file::Replace(file.path, text.empty() || text.ends_with('\n') ? text : text + "\n");
  axo_job::AfterAllJobs([path = file.path] { axo_file::RemoveFile(path); });
  file.keep = true;
  return file.path;
}

void WebServer::Finish(const std::string& tmp, const std::string& target) const {
  if (tmp.empty() || !axo_file::Exists(tmp)) return;
  LockConfig();
  if (!target.starts_with(VhostsDir(*this) + "/")) return Move(tmp, target);
  BeginChange(*this, target);
  Move(tmp, target);
  TestAll(*this, target);
  ReloadOnCommit();
}

void WebServer::ReloadOnCommit() const {
  if (!BulkChange::IsOn()) new axo_job::CallOnCommit(name + std::string(".restart"), "");
}

void WebServer::StageEdit(Session& ses, const ParserTemplate& parser) const {
  ses.SetIParam(BasePath(*this), WriteTmpFile(parser.GetConfig(), ses.Param("name")));
  if (ses.Param("enabled") == "off") StageStandIn(*this, ses, parser);
}

void WebServer::FinishEdit(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  const std::string real = Take(ses, BasePath(*this));
  if (real.empty()) return;
  const std::string live = LiveFile(ses), parked = ParkedFile(ses);
  // Also what is to be parked passes the test now, or the site could not be resumed.
  Finish(real, live);
  new axo_job::RemoveFile(parked);
  if (const std::string standIn = Take(ses, SuspendPath(*this)); !standIn.empty()) {
    Move(live, parked);
    Finish(standIn, live);
  }
}

std::string WebServer::ChildTarget(Session& ses, std::string (*stored)(Session&, const std::string&)) const {
  if (ses.IHas("site_going")) return {};
  LockConfig();
  const std::string file = ses.IHas(BasePath(*this)) ? ses.IParam(BasePath(*this)) : stored(ses, ses.Param("plid"));
  if (axo_file::Exists(file)) return file;
  AXO_DEBUG(logger, "%s config '%s' does not exists, skip processing '%s'", name, file.c_str(),
            ses.action.name().c_str());
  return {};
}

void WebServer::FinishChild(Session& ses, const std::string& tmp, const std::string& target) const {
  if (axo_file::Read(tmp) == axo_file::Read(target)) return;
  if (axo_file::SplitPath(target).first == ConcatPath("tmp", name)) return Move(tmp, target);
  const std::string live = ConcatPath(VhostsDir(*this), ses.Param("owner"), axo_file::Name(target));
  BeginChange(*this, live);
  if (target == live) {
    Move(tmp, live);
    return TestOrLeaveToGroup(*this, ses, live);
  }
  // What is parked passes the test now, in the place of its stand-in, or the site could not be resumed.
  const std::string standIn = WriteTmpFile("", ses.Param("name"));
  Move(live, standIn);
  Finish(tmp, live);
  Move(live, target);
  Move(standIn, live);
}

bool WebServer::StageSuspend(Session& ses, const ParserTemplate& values) const {
  const std::string live = LiveFile(ses), parked = ParkedFile(ses);
  BeginChange(*this, live);
  if (!axo_file::Exists(parked)) {
    if (!axo_file::Exists(live)) return false;
    if (!axo_file::Read(live).starts_with(StandInMark)) Move(live, parked);
  }
  StageStandIn(*this, ses, values);
  return true;
}

bool WebServer::FinishSuspend(Session& ses) const {
  const std::string standIn = Take(ses, SuspendPath(*this));
  if (standIn.empty()) return false;
  const std::string live = LiveFile(ses);
  Move(standIn, live);
  TestOrLeaveToGroup(*this, ses, live);
  return true;
}

void WebServer::Resume(Session& ses) const {
  const std::string live = LiveFile(ses), parked = ParkedFile(ses);
  BeginChange(*this, live);
  if (axo_file::Exists(parked)) {
    Move(parked, live);
    TestOrLeaveToGroup(*this, ses, live);
  } else {
    new axo_job::RemoveFile(live);
    ses.GetNode("update_webdomain").SetContent("on");
  }
}

void WebServer::SavePlain(Session& ses) const {
  const std::string field = name + std::string("_data"), text = ses.Param(field), file = RealFile(ses);
  if (!ses.Has(field)) return;
  if (str::Trim(text).empty()) throw axo_err::Value(field, text);
  BeginChange(*this, LiveFile(ses));
  // A browser sends its lines with carriage returns.
  Move(WriteTmpFile(str::Replace(text, "\r\n", "\n"), axo_file::Name(file)), file);
}

std::string WebServer::OwnText(Session& ses) const {
  const std::string text = axo_file::ReadE(RealFile(ses));
  return !text.starts_with(StandInMark) && HasOwnLines(text, templates) ? text : "";
}

bool WebServer::Remove(Session& ses) const {
  const std::string live = LiveFile(ses), folder = axo_file::SplitPath(live).first;
  BeginChange(*this, live);
  if (BulkChange::IsTakingAway() || (ses.IHas("handed_from") && ses.Checked("webreconfigure")))
    Keep(*this, ses.Param("name"), ReadConfig(ses));
  new axo_job::RemoveFile(ParkedFile(ses));
  new axo_job::RemoveFile(live);
  // It would go on answering, also when the name is another customer's.
  if (!BulkChange::IsOn()) new axo_job::RemoveFile(live + CertbotsEnding);
  if (!BulkChange::IsOn()) PutPanelHost(*this);
  AXO_DEBUG(logger, "Check folder '%s' for files", folder.c_str());
  if (const std::string other = FirstVisibleEntry(folder); !other.empty()) {
    AXO_LOG(logger, EXTINFO, "Leave folder '%s' because file '%s' found inside", folder.c_str(), other.c_str());
    return false;
  }
  new axo_job::RemoveFile(folder);
  return true;
}

void ApplyTemplate(ParserTemplate& parser, const std::string& name) {
  parser.SetTemplate(axo_file::ReadE(GetTemplate(ConcatPath("etc/templates/default", name)))).ApplyTemplate();
}

std::string FirstVisibleEntry(const std::string& folder) {
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (!dir.HasPrefix(".")) return dir.name();
  return {};
}

}  // namespace web
