// The list of users, and what the plug-in's areas share.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/scanner.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/filter.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <thread>

namespace plugin_virusdie {

using tvo_api::Session;
using tvo_db::GetCache;

// Runs the step on a thread of its own and waits for its end. The step so begins with fresh
// thread-local variables and leaves the caller's alone. As the caller is held up by the join, the
// reference to `step` stays valid throughout.
void RunApart(const std::function<void()>& step) {
  struct Apart : axo_thread::SafeThread {
    explicit Apart(const std::function<void()>& step) : step(step) {}
    void Process() override { step(); }
    const std::function<void()>& step;
  } apart(step);
  // Without std::ref the thread would work on a copy of the object.
  std::thread(std::ref(apart)).join();
}

// The form takes a limit that isn't sent as one that is taken away.
void ChangeLimits(const Session& ses, const std::string& user, const StringMap& changed) {
  StringMap params = changed;
  // emplace leaves a key alone that is already there, so the caller's changes win over the stored
  // values. Given limit_virusdie=off, with limit_virusdie=on and limit_x=5 stored, the form gets
  // off and 5.
  for (const auto row = GetCache()->Query("SELECT p.name, p.value FROM userprops p JOIN users u ON u.id=p.users "
                                          "WHERE u.name=? AND p.name LIKE 'limit_%'",
                                          user);
       !row->Eof(); row->Next())
    params.emplace(row->AsString(0), row->AsString(1));
  params["elid"] = user;
  tvo_api::Submit(ses, "user.edit", params);
}

// Anything but "on" counts as no.
bool CheckUserVDLimit(const std::string& user_id) {
  return tvo_limit::GetLimit(GetCache()->Get<tvo_db::User>(user_id), "virusdie") == "on";
}

// Compares whole names of folders, not just the beginning of the text. For the base "/home/bob",
// the path "/home/bob/www/a" gives the rest "www/a" and the base itself an empty one, while
// "/home/bobby/a" is refused, as a "b" follows the base instead of a slash. The sizes are compared
// before that character is read, so the index lies within the path.
std::pair<std::string, std::string> SplitBase(const std::string& base, const std::string& path) {
  const bool inside =
      path.starts_with(base) && (base.ends_with('/') || path.size() == base.size() || path[base.size()] == '/');
  if (!inside) throw axo_err::Access("file", "");
  std::string rest = path.substr(base.size());
  if (rest.starts_with('/')) rest.erase(0, 1);
  return {base, rest};
}

std::pair<std::string, std::string> SplitHome(const UserCursor& user, const std::string& path) {
  axo_err::Assert(user && !user->Eof(), "Try to split home on dummy user");
  return SplitBase(user->Home, path);
}

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using tvo_api::Session;
using tvo_db::GetCache;

std::string UserSecureDir(const UserCursor& user) {
  axo_err::Assert(user && !user->Eof(), "Try to get user secure dir on dummy user");
  return axo_file::ConcatPath(plugin_virusdie::WorkDir, "reports", user->Name);
}

// A hosting user is found by the id in his session and the parameter is ignored, so naming
// somebody else changes nothing for him. The other levels below administrator are refused before
// the parameter is read.
UserCursor Subject(const Session& ses, const std::string& param) {
  const int level = ses.auth.level();
  if (level == axo_access::User) return GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
  if (level < axo_access::Admin) throw axo_err::Access("function", ses.action.name());
  return tvo_api::ChosenUser(ses, param);
}

class Virusdie::Filter : public tvo_api::DbFilterAction {
 public:
  using DbFilterAction::DbFilterAction;
  void FormTune(Session& ses) const override {
    for (const char* field : {"autorun", "enabled"}) {
      ses.NewSelect(field);
      for (const char* state : {"any", "on", "off"}) ses.AddChildNode("msg", state);
    }
  }
};

class Virusdie::HappyFilter : public tvo_api::HappyFilterAction {
 public:
  using HappyFilterAction::HappyFilterAction;
  // A row of this list is identified by the user's name, so the user himself is the owner of the
  // entry.
  UserCursor GetOwnerByElid(Session&, const std::string& elid) const override { return tvo_db::UserByName(elid); }
};

// The filter is kept in a member because List has it add the conditions to the query.
Virusdie::Virusdie() : ExtListAction("virusdie", axo_access::AccessAdmin), filter_(new Filter(this, *GetCache())) {
  new HappyFilter(this);
}

// Without the installed antivirus nobody gets in, administrators included. After that
// administrators pass whatever the limits say, while a hosting user needs his own limit to be on.
bool Virusdie::CheckAccess(const tvo_api::Authen& who) const {
  if (!plugin_virusdie::VirusdieInstalled()) return false;
  if (who.level() >= axo_access::Admin) return true;
  return who.level() == axo_access::User && plugin_virusdie::CheckUserVDLimit(who.ext("id"));
}

void Virusdie::List(Session& ses) const {
  const StringSet scanned = ScannedUsers();
  // The left joins yield empty values for a user who has no settings or reports yet; this puts a
  // default in their place.
  const auto text = [](const std::string& value, const char* otherwise) {
    return value.empty() ? std::string(otherwise) : value;
  };
  // These are the column numbers of the query below, in the order of its SELECT. A column that is
  // added or moved there has to be added or moved here too, or the rows show the wrong values.
  enum { Name, Enabled, AutoRun, Cure, Delete, Kept, Mail, Processed, Reports, Threats, Treated, Sites };
  // A user has one row, whatever else he has: the list of 10,000 users is one query.
  const std::string sql = filter_->AddFilter(
      ses,
      "SELECT u.name, e.value, a.value, s.superautocure, s.superautodelete, s.maxreports,"
      " s.sendvdemail, r.processed, r.reports, n.threats, n.treated, b.sites FROM users u"
      " LEFT JOIN userprops e ON e.users=u.id AND e.name='limit_virusdie'"
      " LEFT JOIN userprops a ON a.users=u.id AND a.name='limit_virusdie_autorun'"
      " LEFT JOIN virusdie_usersettings s ON s.users=u.id"
      " LEFT JOIN (SELECT users, MAX(id) AS newest, COUNT(*) AS reports,"
      " SUM(CASE WHEN processed='on' THEN 1 ELSE 0 END) AS processed FROM virusdie_reports GROUP BY users) r"
      " ON r.users=u.id LEFT JOIN virusdie_reports n ON n.id=r.newest"
      " LEFT JOIN (SELECT users, COUNT(*) AS sites FROM vd_webdomain_blacklist GROUP BY users) b ON b.users=u.id"
      " WHERE u.level=16 ORDER BY u.name");
  for (const auto row = GetCache()->Query(sql); !row->Eof(); row->Next()) {
    const std::string name = row->AsString(Name), kept = text(row->AsString(Kept), "10");
    const bool enabled = row->AsString(Enabled) == "on";
    ses.NewElem();
    ses.AddChildNode("name", name);
    ses.AddChildNode("enabled", str::OnOff(enabled));
    ses.AddChildNode("autorun", str::OnOff(row->AsString(AutoRun) == "on"));
    ses.AddChildNode("autocure", text(row->AsString(Cure), "off"));
    ses.AddChildNode("autodelete", text(row->AsString(Delete), "off"));
    // 0 is shown as no limit, in line with CheckUserRepcount, which then deletes nothing.
    ses.AddChildNode("maxreports", kept == "0" ? "unlimit" : kept);
    ses.AddChildNode("repcount", text(row->AsString(Processed), "0"));
    // The threats come from the newest report alone, the one with the highest id: 7 found and 5
    // treated give 2. A user without reports gets an empty text, which tells "not scanned yet"
    // from "0 threats".
    const bool known = row->AsInt(Reports) > 0;
    ses.AddChildNode("active_threats", known ? str::Str(row->AsInt(Threats) - row->AsInt(Treated)) : "");
    ses.AddChildNode("blacklisted", text(row->AsString(Sites), "0"));
    if (enabled) ses.AddChildNode("sendvdemail", row->AsString(Mail));
    // A scan that waits or runs takes precedence. Otherwise 4 reports of which 3 are processed
    // mean that one is still to be worked on.
    if (scanned.contains(name))
      ses.AddChildNode("scanning", "on");
    else if (row->AsInt(Reports) > row->AsInt(Processed))
      ses.AddChildNode("processing", "on");
  }
  // With "stat" checked the rows are all that is returned, without the banner.
  if (ses.Checked("stat")) return;
  using plugin_virusdie::GetVDVersion, plugin_virusdie::VDVersion;
  plugin_virusdie::ShowUpdateBanner(ses, GetVDVersion(VDVersion::Available), GetVDVersion(VDVersion::Installed), true);
}

// Names just the one limit, as ChangeLimits adds the stored others, which the edit would otherwise
// take away. Suspend works the same way.
void Virusdie::Resume(Session& ses, const std::string& user) const {
  plugin_virusdie::ChangeLimits(ses, user, {{"limit_virusdie", "on"}});
}

void Virusdie::Suspend(Session& ses, const std::string& user) const {
  plugin_virusdie::ChangeLimits(ses, user, {{"limit_virusdie", "off"}});
}

}  // namespace tvopriv_virusdie
