// The road of a user from a server with this same panel: first the account, then what belongs to it, at last the task
// that brings files and databases.
#include "remote5.h"

#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <userimport/transport/bin_params.h>

namespace tvopriv_action_userimport {

using str::url::Encode;

namespace {

const std::string Program = "sbin/userimport", Queue = "userimport", ParamsFile = "userimport_params";

axo_client::Local Panel() {
  return {"panvera", "userimport"};
}

/// For the log.
std::string Masked(const axo_xml::Xml& form) {
  return axo_client::MaskedText(form);
}

}  // namespace

/// What a run has changed for the time of the transfer. When the request fails, no task starts that would change it
/// back.
class ImportAxo5Remote::Undo : public axo_job::SafeJob {
 public:
  Undo(const std::string& url, const std::string& auth_id) : url_(url), auth_id_(auth_id) {}

  StringSet suspended;  // here
  StringSet enabled;    // at the source
  StringSet files;

  void Wake(const std::string& user) {
    if (suspended.erase(user)) Try([&] { Panel().Query("func=user.resume&elid=?", user); });
    if (enabled.erase(user))
      Try([&] { userimport::RemoteQuery(url_, auth_id_, "func=user.suspend&elid=" + Encode(user)); });
  }

 protected:
  void onRollback() override {
    for (const std::string& file : files) axo_file::RemoveFile(file);
    for (const std::string& user : StringSet(suspended)) Wake(user);
    for (const std::string& user : StringSet(enabled)) Wake(user);
  }

 private:
  template <class Change>
  static void Try(Change change) {
    try {
      change();
    } catch (const axo_err::Error&) {  // it is in the log, and the others have to get their state too
    }
  }

  std::string url_, auth_id_;
};

void WakeUnfinished() {
  tvo_api::OnUnfinished(Queue, [](const std::string& user, StringMap facts) {
    if (axo_task::IsRuning(Program, user, Queue)) return;
    if (!facts["file"].empty()) axo_file::RemoveFile(facts["file"]);
    tvo_api::InternalCall("user.resume", StringMap{{"elid", user}, {"sok", "ok"}});
  });
}

void ContinueCopying() {
  const StringSet never_begun = tvo_api::AwaitingRepair(Queue);
  for (axo_file::Dir dir("var"); dir.Read();) {
    if (!dir.HasPrefix(ParamsFile)) continue;
    StringMap params;
    userimport::BinParams("", ParamsFile).Get(dir.FullName(), params);
    const std::string user = params["username"];
    if (!user.empty() && !never_begun.contains(user) && !axo_task::IsRuning(Program, user, Queue))
      axo_task::LongTask(Program, user, Queue).SetParam(dir.FullName()).Start(axo_task::Now | axo_task::Reenter);
  }
}

void ImportAxo5Remote::CheckAccess(Session& ses) {
  auth_id_ = GetAuthID(ses);
  CheckProduct();
}

void ImportAxo5Remote::PrepareForm(Session& ses) {
  CheckAccess(ses);
  ses.NewSelect("userlist");
  for (const auto& name : userimport::RemoteQuery(url_, auth_id_, "func=user&filter=off").GetNodes("/doc/elem/name"))
    ses.AddChildNode("val", name.Str());
}

void ImportAxo5Remote::ValidateForm(Session& ses) {
  // Whom it doesn't wake again would stay suspended.
  if (!axo_file::Exists(Program)) throw axo_err::Missed("file", Program);
  for (std::string name : str::Split<StringVector>(ses.Param("userlist"), ","))
    if (!test::UnixUserName(name)) throw axo_err::Value("userlist", name);
  if (ses.Param("overwrite_mode") == "replace" && !ses.Checked("import_files"))
    throw axo_err::Error("userimport", "replace_without_files");
}

std::string ImportAxo5Remote::GetIpList(std::string, const std::string& separator) {
  return str::Join(addresses_, separator);
}

void ImportAxo5Remote::DoImport(Session& ses) {
  auth_id_ = GetAuthID(ses);
  ReadMode(ses);
  CheckProduct();
  const Source source = ReadSource();
  addresses_ = str::Split<StringList>(ses.Param("ipaddrs"), ",");
  // What replaces something here must be able to come, and an administrator's password may not open SSH.
  if (ses.Checked("import_files")) OpenShell(ses);

  const StringMap local_users = GetLocalList("user", "name", "active");
  undo_ = new Undo(url_, auth_id_);
  const auto stat = GetStatPtr("stat_10user");
  const auto names = str::Split<StringVector>(ses.Param("userlist"), ",");
  ses.ProgressAddSteps(2 * static_cast<int>(names.size()));
  bool is_gone = false;
  for (const std::string& name : names) {
    user_ = name;
    if (is_gone) {
      Refuse("user_left");
    } else if (axo_task::IsRuning(Program, name, Queue)) {
      Refuse("user_busy");
    } else if (skip_ && local_users.contains(name)) {
      Refuse("user_exists");
    } else {
      is_gone = !Import(ses, source, local_users);
    }
  }
  SaveStat();
}

void ImportAxo5Remote::Refuse(const char* reason) {
  PushError(axo_err::Error("userimport", reason, user_));
  ++GetStatPtr("stat_10user")->errors;
}

bool ImportAxo5Remote::Import(Session& ses, const Source& source, const StringMap& local_users) {
  Account account;
  const auto known = local_users.find(user_);
  account.is_new = known == local_users.end();
  account.is_active = account.is_new || known->second == "on";
  try {
    if (TakeUser(ses, account)) {
      ImportObjects(ses, source, account);
      HandOver(ses, source, account);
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

// ---- The source

void ImportAxo5Remote::CheckProduct() {
  const auto product = userimport::RemoteQuery(url_, auth_id_, "func=desktop").GetNode("/doc/product");
  std::string rest = product ? product.Str() : "";
  for (char& c : rest)
    if (c == '\t' || c == '\n' || c == '\r') c = ' ';
  const std::string name = str::GetWord(rest), edition = str::GetWord(rest);
  if (name != "Panvera") throw axo_err::Error("userimport", "axoversion");
  if (edition == "Gravon") throw axo_err::Error("userimport", "import_unsupported", "Panvera 5 Gravon");
  AXO_LOG(logger, NOTE, "Remote Panvera type '%s' version '%s'", edition.c_str(), rest.c_str());
}

ImportAxo5Remote::Source ImportAxo5Remote::ReadSource() {
  Source source;
  try {
    std::string names = userimport::RemoteQuery(url_, auth_id_, "func=dnsparam").GetRoot().Text("ns");
    for (std::string name = str::GetWord(names); !name.empty(); name = str::GetWord(names)) {
      source.name_servers.insert(name);
      AXO_DEBUG(logger, "imported NS standart record '%s'", name.c_str());
    }
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "Cannot retrieve dnsparams: %s", e.what());
  }
  const auto home = userimport::RemoteQuery(url_, auth_id_, "func=pathlist").GetNode("/doc/elem/DefaultHomeDir");
  if (home) source.home_dir = home.Str();
  return source;
}

void ImportAxo5Remote::OpenShell(const Session& ses) {
  shell_ = std::make_unique<axo_rpc::SSH>(userimport::Shell(LoginOf(ses)));
  try {
    shell_->Connect();
  } catch (const axo_err::Error&) {  // it is in the log
    throw axo_err::Error("userimport", "ssh_connect", ses.Param("servername"));
  }
}

// ---- The account

bool ImportAxo5Remote::TakeUser(Session& ses, Account& account) {
  ses.ProgressSetComment("user_get", user_);
  const auto form = userimport::RemoteQuery(url_, auth_id_, "func=user.edit&needhash=on&elid=" + Encode(user_));
  AXO_DEBUG(logger, "user xml '%s'", Masked(form).c_str());
  if (form.GetRoot().Text("limit_shell") != "on" && !ses.Checked("shell_auto")) {
    Refuse("ruser_shell");
    return false;
  }
  if (form.GetRoot().Text("active") != "on") {
    AXO_LOG(logger, WARNING, "Remote user '%s' is turned off. Activating user for the period of data transfer",
            user_.c_str());
    undo_->enabled.insert(user_);
    userimport::RemoteQuery(url_, auth_id_, "func=user.resume&elid=" + Encode(user_));
    account.source_disabled = true;
  }
  user_auth_id_ = userimport::GetAuthID(url_, auth_id_, user_);
  if (shell_ && shell_->Execute("su -s /bin/sh " + axo_proc::Escape(user_) + " -c true").Result() != 0) {
    Refuse("ruser_files");
    return false;
  }
  if (account.is_new) return MakeUser(ses, form, account);
  ++GetStatPtr("stat_10user")->skipped;
  account.certificates = Panel().Query("func=user.edit&elid=?", user_).value("limit_ssl") == "on";
  return true;
}

bool ImportAxo5Remote::MakeUser(Session& ses, const axo_xml::Xml& form, Account& account) {
  AXO_DEBUG(logger, "imported user to create: '%s'", Masked(form).c_str());
  StringMap params;
  userimport::FillParamsMap(form.GetRoot(), params,
                            "elid,preset,owner,active,id,uid,gid,home,shell,level,metadata,messages", false);
  // An empty limit is none at all, a missing one grants nothing.
  for (auto child = form.GetRoot().FirstChild(); child; child = child.Next())
    if (child.IsNode() && child.Name().starts_with("limit_")) params[child.Name()] = child.Str();
  params["sok"] = "ok";
  params["preset"] = "#custom";
  params["owner"] = ses.auth.name();
  account.certificates = params["limit_ssl"] == "on";
  if (!account.certificates) AXO_DEBUG(logger, "SSL import disabled");
  if (!params.contains("safepasswd")) {
    AXO_LOG(logger, WARNING, "reset password for imported user '%s'", user_.c_str());
    params["passwd"] = params["confirm"] = userimport::NewPassword();
  }
  account.is_made =
      IAInternal(this, GetStatPtr("stat_10user"), ses, "user.edit", params, "userimport", "user_create", user_)
          .Execute();
  return account.is_made;
}

// ---- What belongs to it

axo_xml::Xml ImportAxo5Remote::List(const std::string& func, const std::string& missed_key) {
  axo_xml::Xml list;
  try {
    list = userimport::RemoteQuery(url_, user_auth_id_, "func=" + func + "&filter=off");
  } catch (const axo_err::Error& e) {
    // Who may have none of a kind mostly has none, and the source has no list of what it has no software for.
    const bool is_refused = e.object() == "function" && (e.type() == "access" || e.type() == "missed");
    if (!is_refused || HasAtSource(func)) PushError(axo_err::Error("userimport", missed_key));
    return {};
  }
  if (!list.GetNode("/doc/elem") || tvo_api::HasAction(func)) return list;
  PushError(axo_err::Error("userimport", "no_function", func));
  return {};
}

bool ImportAxo5Remote::HasAtSource(const std::string& func) {
  if (!owners_.contains(func)) {
    StringSet& owners = owners_[func];
    try {
      for (const auto& row :
           userimport::RemoteQuery(url_, auth_id_, "func=" + func + "&filter=off").GetNodes("/doc/elem"))
        for (const char* column : {"owner", "user"}) owners.insert(row.Text(column));
    } catch (const axo_err::Error& e) {
      if (e.type() != "missed") throw;
    }
  }
  return owners_[func].contains(user_);
}

axo_xml::XPath ImportAxo5Remote::Completed(const axo_xml::Xml& list, const std::string& form,
                                           const std::string& key_field) {
  const auto rows = list.GetNodes("/doc/elem");
  userimport::Detalize(url_, user_auth_id_, form, key_field, rows);
  return rows;
}

/// Each zone gets its records, with the fields of their forms.
void ImportAxo5Remote::AddRecords(const axo_xml::XPath& domains) {
  const char missed[] = "rmissed_domain_sublist";
  for (const auto& domain : domains) {
    const std::string id = Encode(ZoneId(domain));
    const auto list = TryRemoteQuery(user_auth_id_, "func=domain.record&elid=" + id, missed);
    for (const auto& key : list.GetNodes("/doc/elem/rkey")) {
      const auto record = domain.AppendChild("record");
      const auto form =
          TryRemoteQuery(user_auth_id_, "func=domain.record.edit&plid=" + id + "&elid=" + Encode(key.Str()), missed);
      for (const auto& field : form.GetNodes("/doc/*[count(*)=0]")) record.AppendChild(field);
    }
  }
}

void ImportAxo5Remote::ImportObjects(Session& ses, const Source& source, const Account& account) {
  const auto domain_list = List("domain", "rmissed_domain");
  auto domains = Completed(domain_list, "domain.edit");
  if (domains) {
    AddRecords(domains);
    AXO_DEBUG(logger, "detalized domains list: '%s'", Masked(domain_list).c_str());
    PrepareDNS5(ses, domains, source.name_servers);
  }
  PrepareDB5(ses);

  const auto site_list = List("webdomain", "rmissed_wwwdomain");
  auto sites = Completed(site_list, "webdomain.edit");
  StringSet skip, certificates;
  DeleteWWW(ses, sites, "name", skip);
  if (account.certificates) {
    const auto cert_list = List("sslcert", "rmissed_ssl"), request_list = List("sslcert.csr", "rmissed_csr");
    auto certs = cert_list.GetNodes("/doc/elem"), requests = request_list.GetNodes("/doc/elem");
    PrepareSSL5(ses, certs, certificates);
    PrepareCSR5(ses, requests);
  } else {
    AXO_LOG(logger, EXTINFO, "User '%s' cannot use SSL, skipping SSL and CSR import", user_.c_str());
  }
  if (sites) {
    PrepareWWW5(ses, sites, skip, certificates);
    PrepareWWWRedirect5(ses, sites, skip);
    PrepareWWWErrPage5(ses, sites, skip);
    PrepareWWWDiraccess5(ses, sites, skip);
  }

  const auto mail_list = List("emaildomain", "rmissed_emaildomain");
  if (auto mail = Completed(mail_list, "emaildomain.edit")) PrepareEmailDom5(ses, mail);
  // Hashes are for administrators.
  const auto ftp_list = List("ftp.user", "rmissed_ftp");
  if (auto accounts = ftp_list.GetNodes("/doc/elem")) {
    userimport::Detalize(url_, auth_id_, "ftp.user.edit&needhash=on", "name", accounts);
    PrepareFtp5(ses, accounts);
  }
  PrepareCron5(ses);
  Call(ses, nullptr, "user.suspend", {{"sok", "ok"}, {"elid", user_}}, "user_suspend", user_);

  ses.ProgressAddDone(1);
  ses.ProgressSetComment("user_apply", user_);
  if (account.is_active) {
    tvo_api::NoteUnfinished(Queue, user_);
    undo_->suspended.insert(user_);
  }
  RunSteps();
  if (!domains) return;
  auto records = domain_list.GetNodes("/doc/elem/record");
  StringSet addresses;
  for (const auto& name : TryRemoteQuery(auth_id_, "func=ipaddrlist", "rmissed_ipaddrlist").GetNodes("/doc/elem/name"))
    addresses.insert(name.Str());
  ImportDNSRecords5(ses, records, addresses);
  RunSteps();
}

// ---- The task

void ImportAxo5Remote::HandOver(Session& ses, const Source& source, const Account& account) {
  StringMap params = {{"lang", ses.conn.lang()},
                      {"remote_type", "panvera5mintu"},
                      {"username", user_},
                      {"userhomedir", GetUserHomeDir(user_)},
                      {"overwrite", str::OnOff(replace_)},
                      {"url", url_},
                      {"login", ses.Param("remote_user")},
                      {"password", str::base64::Encode(ses.Param("passwd"))},
                      {"root_auth", auth_id_},
                      {"remotehomedir", source.home_dir},
                      {"masterkey", axo_cf::GetPath("MasterKey")},
                      {"user_disabled", str::OnOff(account.source_disabled)},
                      {"stays_suspended", str::OnOff(!account.is_active)}};
  for (const char* field :
       {"auth_type", "servername", "ssh_port", "import_files", "import_databases", "mysql_server", "pgsql_server"})
    params[field] = ses.Param(field);
  const std::string file = userimport::BinParams("", ParamsFile).Set(params);
  undo_->files.insert(file);
  if (account.is_active) tvo_api::NoteUnfinished(Queue, user_, {{"file", file}});
  axo_task::LongTask(Program, user_, Queue).SetParam(file).Start(axo_task::AtCommit | axo_task::Reenter);
  ses.xml.GetRoot().AppendChild("longtask").SetProp("name", Program).SetProp("id", user_).SetProp("queue", Queue);
  ses.ProgressAddDone(1);
}

}  // namespace tvopriv_action_userimport
