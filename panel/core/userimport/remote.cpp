// The road of a user from another server: first the account, then what belongs to it, at last the task that brings
// files and databases.
#include "remote.h"

#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <userimport/transport/sync_user_files.h>

#include <algorithm>
#include <mutex>

#include "moved.h"

namespace tvopriv_action_userimport {

using str::url::Encode;

namespace {

constexpr int Patience = 45;  // seconds for another panel

const std::string Program = "sbin/userimport", Queue = "userimport", ParamsFile = "userimport_params";

/// Whom a request has in hand whose task has still to start.
struct Busy {
  static inline std::mutex lock;
  static inline StringSet users;
};

/// Those whose copying has not come to its end, with its parameters' file.
StringMap LeftTasks() {
  StringMap files;
  for (axo_file::Dir dir("var"); dir.Read();) {
    if (!dir.HasPrefix(ParamsFile)) continue;
    StringMap params;
    try {
      userimport::BinParams("", ParamsFile).Get(dir.FullName(), params);
    } catch (const axo_err::Error&) {  // it has just come to its end
    }
    if (!params["username"].empty()) files[params["username"]] = dir.FullName();
  }
  return files;
}

void StartTask(const std::string& user, const std::string& file, int mode) {
  axo_task::LongTask(Program, user, Queue).SetParam(file).Start(mode | axo_task::Reenter);
}

/// Has the program do nothing but let him rest on the other server again, or tell that it can't get there.
void LetRestThere(const std::string& user, const std::string& file) {
  StringMap params;
  userimport::BinParams("", ParamsFile).Get(file, params);
  params["import_files"] = params["import_databases"] = "off";
  userimport::BinParams(file, ParamsFile).Set(params);
  StartTask(user, file, axo_task::Now);
}

/// The panel was killed while it made his objects: nothing is copied, and he gets the state that he had. Only whoever
/// was to lose what is here for what comes gets that: some may be gone already.
void GiveBack(const std::string& user, const std::string& file) {
  if (!axo_file::Exists(file) || axo_task::IsRuning(Program, user, Queue)) return;
  StringMap params;
  userimport::BinParams("", ParamsFile).Get(file, params);
  const bool rests_there = params["user_disabled"] == "on";
  const bool is_here = tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(user);
  if (is_here && params["overwrite"] == "on" && !params["userhomedir"].empty())
    return StartTask(user, file, axo_task::Now);
  if (params["stays_suspended"] != "on" && is_here)
    tvo_api::InternalCall(rests_there ? "user.suspend" : "user.resume", StringMap{{"elid", user}, {"sok", "ok"}});
  rests_there ? LetRestThere(user, file) : axo_file::RemoveFile(file);
}

/// What still comes for a user who is deleted isn't for the next one of his name.
class EndCopying : public axo_job::SafeJob {
 public:
  EndCopying(std::string user, std::string file) : user_(std::move(user)), file_(std::move(file)) {}

 private:
  void onCommit() override {
    if (axo_task::IsRuning(Program, user_, Queue)) axo_task::Kill(Program, user_, Queue, 1);
    if (!axo_file::Exists(file_)) return;
    StringMap params;
    userimport::BinParams("", ParamsFile).Get(file_, params);
    if (params["user_disabled"] != "on") return axo_file::RemoveFile(file_);
    params[userimport::OnlyWakes] = "on";  // it lets him rest on the other server again
    userimport::BinParams(file_, ParamsFile).Set(params);
    StartTask(user_, file_, axo_task::Now);
  }

  const std::string user_, file_;
};

struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.ondelete", "userimport", After, "") {}
  void AfterExecute(Session& ses) const override {
    EndProblems(ses.Param("user"));
    const StringMap left = LeftTasks();
    if (const auto task = left.find(ses.Param("user")); task != left.end()) new EndCopying(task->first, task->second);
  }
};

}  // namespace

/// What a run has changed for the time of the transfer. When the request fails, no task starts that would change it
/// back.
class ImportRemote::Undo : public axo_job::SafeJob {
 public:
  Undo(const std::string& url, const std::string& auth_id, const std::string& suspends)
      : url_(url), auth_id_(auth_id), suspends_(suspends) {}
  ~Undo() override {
    const std::lock_guard lock(Busy::lock);
    for (const std::string& user : claimed_) Busy::users.erase(user);
  }

  /// False when another request has him in hand.
  bool Claim(const std::string& user) {
    const std::lock_guard lock(Busy::lock);
    return Busy::users.insert(user).second && claimed_.insert(user).second;
  }

  StringSet suspended;  // here
  StringSet enabled;    // at the source
  StringMap files;      // by user

  void Wake(const std::string& user) {
    if (suspended.erase(user)) Try([&] { Panel().Query("func=user.resume&elid=?", user); });
    const bool rests_there = !enabled.erase(user) || Try([&] {
      userimport::RemoteQuery(url_, auth_id_, "func=" + suspends_ + "&elid=" + Encode(user));
    });
    if (const auto file = files.extract(user))
      Try([&] { rests_there ? axo_file::RemoveFile(file.mapped()) : LetRestThere(user, file.mapped()); });
  }

 protected:
  void onRollback() override {
    for (const auto& [user, file] : StringMap(files)) Wake(user);
  }

 private:
  template <class Change>
  static bool Try(Change change) {
    try {
      change();
      return true;
    } catch (const axo_err::Error&) {  // it is in the log, and the others have to get their state too
      return false;
    }
  }

  StringSet claimed_;
  std::string url_, auth_id_, suspends_;
};

void WakeUnfinished() {
  tvo_api::OnUnfinished(Queue, [](const std::string& user, StringMap facts) { GiveBack(user, facts["file"]); });
}

void EndWithUsers() {
  new EventUserDelete;
}

void ContinueCopying() {
  const StringSet never_begun = tvo_api::AwaitingRepair(Queue);
  for (const auto& [user, file] : LeftTasks()) {
    const std::lock_guard lock(Busy::lock);
    if (never_begun.contains(user) || Busy::users.contains(user) || axo_task::IsRuning(Program, user, Queue)) continue;
    try {
      StringMap params;
      userimport::BinParams("", ParamsFile).Get(file, params);
      params["tries"] = str::Str(str::Int(params["tries"]) + 1);
      userimport::BinParams(file, ParamsFile).Set(params);
      StartTask(user, file, axo_task::Now);
    } catch (const axo_err::Error& error) {  // the disk is full: the panel has to start all the same
      AXO_LOG(logger, ERROR, "The copying for '%s' waits: %s", user.c_str(), error.what());
    }
  }
}

void ContinueAll() {
  tvo_api::RetryUnfinished({Queue});
  ContinueCopying();
}

ImportRemote::Account::Account() : task("", ParamsFile) {}

void ImportRemote::CheckAccess(Session& ses) {
  auth_id_ = GetAuthID(ses);
  CheckProduct();
}

void ImportRemote::PrepareForm(Session& ses) {
  CheckAccess(ses);
  const StringMap& here = GetLocalList("user", "name", "active");
  StringVector taken;
  ses.NewSelect("userlist");
  for (const auto& name : userimport::RemoteQuery(url_, auth_id_, "func=user&filter=off").GetNodes("/doc/elem/name")) {
    ses.AddChildNode("val", name.Str());
    if (here.contains(name.Str()) && !IsHis(name.Str())) taken.push_back(name.Str());
  }
  if (taken.empty()) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='same_users']");
  ses.NewSelect("same_users");
  for (const std::string& name : taken) ses.AddChildNode("val", name);
}

void ImportRemote::ValidateForm(Session& ses) {
  // Whom it doesn't wake again would stay suspended.
  if (!axo_file::Exists(Program)) throw axo_err::Missed("file", Program);
  for (std::string name : str::Split<StringVector>(ses.Param("userlist"), ","))
    if (!test::UnixUserName(name)) throw axo_err::Value("userlist", name);
  if (ses.Param("overwrite_mode") == "replace" && !ses.Checked("import_files"))
    throw axo_err::Error("userimport", "replace_without_files");
}

std::string ImportRemote::GetIpList(std::string, const std::string& separator) {
  return str::Join(addresses_, separator);
}

StringVector ImportRemote::OldServer(const Session& ses) const {
  // Whoever owns its name can also give it the address of another server, which would lose its copies. And a customer
  // there can pass for its panel, at a port of his own or with a site. So it has to let us in as root, where only root
  // can listen.
  userimport::Login login = LoginOf(ses);
  StringVector addresses;
  if (!shell_ || login.user != "root" || login.ssh_port >= 1024) return addresses;
  for (const std::string& ip : axo_net::GetHostIp(login.host)) {
    login.host = ip;
    try {
      auto shell = userimport::Shell(login);
      shell.SetTimeout(Patience);
      shell.Connect();
      addresses.push_back(ip);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "'%s' isn't the old server's address: %s", ip.c_str(), error.what());
    }
  }
  return addresses;
}

void ImportRemote::DoImport(Session& ses) {
  auth_id_ = GetAuthID(ses);
  ReadMode(ses);
  CheckProduct();
  ReadSource(ses);
  if (const auto home = userimport::RemoteQuery(url_, auth_id_, "func=pathlist").GetNode("/doc/elem/DefaultHomeDir"))
    home_dir_ = home.Str();
  addresses_ = str::Split<StringList>(ses.Param("ipaddrs"), ",");
  same_users_ = str::Split<StringSet>(ses.Param("same_users"), ",");
  // What replaces something here must be able to come, and an administrator's password may not open SSH.
  if (ses.Checked("import_files")) OpenShell(ses);

  const StringMap local_users = GetLocalList("user", "name", "active");
  undo_ = new Undo(url_, auth_id_, version_.suspends);
  const auto stat = GetStatPtr("stat_10user");
  const auto names = LowerFirst(str::Split<StringVector>(ses.Param("userlist"), ","));
  ses.ProgressAddSteps(2 * static_cast<int>(names.size()));
  tvo_api::HiddenUsers hidden(ses);
  bool is_gone = false;
  for (const std::string& name : names) {
    user_ = name;
    const size_t before = errors_.size();
    if (is_gone) {
      Refuse("user_left");
    } else if (!undo_->Claim(name) || axo_task::IsRuning(Program, name, Queue) || LeftTasks().contains(name)) {
      Refuse("user_busy");
    } else if (skip_ && local_users.contains(name)) {
      Refuse("user_exists");
    } else if (local_users.contains(name) && (!IsHis(name) || hidden.Has(name))) {
      Refuse("user_alien");
    } else {
      is_gone = !Import(ses, local_users);
    }
    // Many of them can have a mailbox "info".
    if (names.size() > 1 && errors_.size() > before) errors_.insert(errors_.begin() + long(before), name + ":");
  }
  SaveStat();
}

StringVector ImportRemote::LowerFirst(const StringVector& users) const {
  if (users.size() < 2) return users;
  StringMap owners;  // of sites
  try {
    const auto sites = userimport::RemoteQuery(url_, auth_id_, std::string("func=") + version_.sites + "&filter=off");
    for (const auto& row : sites.GetNodes("/doc/elem"))
      if (const std::string name = userimport::KeyOf(row, "name"); name.size() < 256)
        owners[InAscii(name)] = row.Text("owner");
  } catch (const axo_err::Error&) {  // it is in the log
  }
  std::map<std::string, StringSet> above;  // by user: whose domains his sites lie below
  for (const auto& [site, owner] : owners)
    for (size_t dot = site.find('.'); dot != site.npos; dot = site.find('.', dot + 1))
      if (const auto upper = owners.find(site.substr(dot + 1)); upper != owners.end() && upper->second != owner)
        above[owner].insert(upper->second);
  StringVector ordered;
  for (const std::string& user : users)
    ordered.insert(std::ranges::find_if(ordered, [&](const auto& other) { return above[user].contains(other); }), user);
  return ordered;
}

bool ImportRemote::IsHis(const std::string& user) const {
  const StringMap& origins = GetLocalList("userimport.origin", "name", "origin");
  const auto known = origins.find(user);
  return same_users_.contains(user) || (known != origins.end() && known->second == Origin(user, url_));
}

void ImportRemote::Refuse(const char* reason) {
  PushError(axo_err::Error("userimport", reason, user_));
  ++GetStatPtr("stat_10user")->errors;
}

bool ImportRemote::Import(Session& ses, const StringMap& local_users) {
  Account account;
  old_home_.clear();
  const auto known = local_users.find(user_);
  account.is_new = known == local_users.end();
  keeps_settings_ = !account.is_new && !replace_;
  // Whoever lives here by now stays on the net, unless what he has is replaced.
  account.rests = account.is_new || (replace_ && known->second == "on");
  try {
    if (TakeUser(ses, account)) {
      // He may have paid since he came.
      if (!account.is_new && known->second != "on" && !account.source_disabled)
        PushError(axo_err::Error("userimport", "user_rests", user_));
      ImportObjects(ses, account);
      HandOver(ses, account);
    } else {
      undo_->Wake(user_);
    }
    return true;
  } catch (const axo_err::Error& e) {
    Refuse("user_failed");
    PushError(e);
    // An account without anything in it would stand in the way of the next try.
    const bool is_bare = account.is_made && !undo_->suspended.contains(user_);
    undo_->Wake(user_);
    if (is_bare)
      IAInternal(this, nullptr, ses, "user.delete", {{"elid", user_}}, "userimport", "user_delete", user_).Execute();
    steps_.clear();
    return e.type() != "client";
  }
}

void ImportRemote::OpenShell(const Session& ses) {
  shell_ = std::make_unique<axo_rpc::SSH>(userimport::Shell(LoginOf(ses)));
  try {
    shell_->Connect();
  } catch (const axo_err::Error&) {  // it is in the log
    throw axo_err::Error("userimport", "ssh_connect", ses.Param("servername"));
  }
}

void ImportRemote::NoteNameServers(const std::string& names) {
  for (const std::string& name : str::Words(names)) {
    name_servers_.insert(name);
    AXO_DEBUG(logger, "imported NS standart record '%s'", name.c_str());
  }
}

// ---- The account

bool ImportRemote::TakeUser(Session& ses, Account& account) {
  ses.ProgressSetComment("user_get", user_);
  const auto form = userimport::RemoteQuery(url_, auth_id_, "func=user.edit&needhash=on&elid=" + Encode(user_));
  AXO_DEBUG(logger, "user xml '%s'", axo_client::MaskedText(form).c_str());
  if (form.GetRoot().Text(version_.shell) != "on" && !ses.Checked("shell_auto")) {
    Refuse("ruser_shell");
    return false;
  }
  if (form.GetRoot().Text(version_.state) == version_.state_if_rests) {
    AXO_LOG(logger, WARNING, "Remote user '%s' is turned off. Activating user for the period of data transfer",
            user_.c_str());
    account.source_disabled = true;
    NoteTask(ses, account);
    undo_->enabled.insert(user_);
    userimport::RemoteQuery(url_, auth_id_, "func=" + std::string(version_.wakes) + "&elid=" + Encode(user_));
  }
  bool has_code = false;
  user_auth_id_ = userimport::GetAuthID(url_, auth_id_, user_, &has_code);
  if (has_code && account.is_new) PushError(axo_err::Error("userimport", "password_alone", user_));
  if (shell_) {
    old_home_ = str::Trim(userimport::Run(*shell_, userimport::AsUser(user_, "cd && pwd")).Str());
    if (shell_->Result() != 0) {
      Refuse("ruser_files");
      return false;
    }
  }
  if (account.is_new) return MakeUser(ses, form, account);
  ++GetStatPtr("stat_10user")->skipped;
  account.certificates = Panel().Query("func=user.edit&elid=?", user_).value("limit_ssl") == "on";
  NoteOrigin();
  return true;
}

bool ImportRemote::MakeUser(Session& ses, const axo_xml::Xml& form, Account& account) {
  AXO_DEBUG(logger, "imported user to create: '%s'", axo_client::MaskedText(form).c_str());
  StringMap params = AccountFrom(form);
  params["sok"] = "ok";
  params["name"] = user_;
  params["preset"] = "#custom";
  params["userimport_import"] = "on";
  params["owner"] = ses.auth.name();
  account.certificates = params["limit_ssl"] == "on";
  if (!account.certificates) AXO_DEBUG(logger, "SSL import disabled");
  if (str::IsCostlyHash(params["safepasswd"]) || params["safepasswd"].empty()) {
    params.erase("safepasswd");
    AXO_LOG(logger, WARNING, "reset password for imported user '%s'", user_.c_str());
    params["passwd"] = params["confirm"] = userimport::NewPassword();
  }
  userimport::SyncUserFiles::Forget(user_);
  account.is_made =
      IAInternal(this, GetStatPtr("stat_10user"), ses, "user.edit", params, "userimport", "user_create", user_)
          .Execute();
  if (account.is_made) NoteOrigin();
  return account.is_made;
}

void ImportRemote::NoteOrigin() {
  Panel().Query("func=userimport.origin&elid=?&origin=?", user_, Origin(user_, url_));
}

// ---- What belongs to it

axo_xml::XPath ImportRemote::Completed(const axo_xml::Xml& list, const std::string& form,
                                       const std::string& key_field) {
  const auto rows = list.GetNodes("/doc/elem");
  userimport::Detalize(url_, user_auth_id_, form, key_field, rows);
  return rows;
}

bool ImportRemote::HasPrograms(const std::string& root, const std::string& endings) {
  if (!shell_) return true;
  std::string which = "-path '*/cgi-bin/*'";
  for (const std::string& ending : str::Words(endings)) which += " -o -name " + axo_proc::Escape("*" + ending);
  const std::string look =
      "cd && timeout 20 find " + axo_proc::Escape("./" + root + "/") + " -type f '(' " + which + " ')' -print -quit";
  const bool found = !userimport::Run(*shell_, userimport::AsUser(user_, look)).Str().empty();
  return found || shell_->Result() != 0;
}

void ImportRemote::TellOwnLines(const StringVector& sites) {
  if (!shell_ || sites.empty()) return;
  std::string names;
  for (const std::string& site : sites) str::inpl::Append(names, axo_proc::Escape(site), " ");
  const std::string look = "for site in " + names +
                           R"(; do ls /etc/nginx/vhosts-resources/"$site"/*.conf | grep -vE '/(uploads|reqlimit).conf$'
                              grep -li '^\s*ProxyPass\s' /etc/apache2/vhosts/*/"$site"
                              done 2>/dev/null)";
  const auto files = str::Words(userimport::Run(*shell_, look).Str());
  if (!files.empty()) PushError(axo_err::Error("userimport", "own_lines", str::Join(files, ", ")));
}

void ImportRemote::ImportObjects(Session& ses, Account& account) {
  PlanObjects(ses, account.certificates);
  NoteTask(ses, account);
  if (account.rests) Call(ses, nullptr, "user.suspend", {{"sok", "ok"}, {"elid", user_}}, "user_suspend", user_);

  ses.ProgressAddDone(1);
  ses.ProgressSetComment("user_apply", user_);
  if (account.rests) undo_->suspended.insert(user_);
  RunSteps();
  PlanZoneRecords(ses);
  RunSteps();
}

// ---- The task

std::string ImportRemote::NoteTask(const Session& ses, Account& account) {
  StringMap params = {{"lang", ses.conn.lang()},
                      {"remote_type", version_.name},
                      {"username", user_},
                      {"userhomedir", account.is_new && !account.is_made ? "" : GetUserHomeDir(user_)},
                      {"overwrite", str::OnOff(replace_)},
                      {"url", url_},
                      {"login", ses.Param("remote_user")},
                      {"password", str::base64::Encode(ses.Param("passwd"))},
                      {"root_auth", auth_id_},
                      {"remotehomedir", home_dir_},
                      {"oldhomedir", old_home_},
                      {"masterkey", LoginOf(ses).key},
                      {"user_disabled", str::OnOff(account.source_disabled)},
                      {"lives_here", str::OnOff(!account.is_new)},
                      {"stays_suspended", str::OnOff(!account.rests)}};
  for (const char* field :
       {"auth_type", "servername", "ssh_port", "import_files", "import_databases", "mysql_server", "pgsql_server"})
    params[field] = ses.Param(field);
  const std::string file = account.task.Set(params);
  undo_->files[user_] = file;
  tvo_api::NoteUnfinished(Queue, user_, {{"file", file}});
  return file;
}

void ImportRemote::HandOver(Session& ses, Account& account) {
  StartTask(user_, NoteTask(ses, account), axo_task::AtCommit);
  ses.xml.GetRoot().AppendChild("longtask").SetProp("name", Program).SetProp("id", user_).SetProp("queue", Queue);
  ses.ProgressAddDone(1);
}

}  // namespace tvopriv_action_userimport
