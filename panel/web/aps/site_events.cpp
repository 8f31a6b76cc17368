// An application that is chosen on the form of a new site is installed along with it, without further questions.
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/problems.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/email_notify.h>
#include <tvodb/tvodb.h>
#include <web/aps/action_aps.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/docroot.h>

#include <algorithm>

namespace tvopriv_action_aps {
namespace {

using axo_xml::XmlNode;
using tvo_api::InternalCall;
using tvo_db::GetCache;

const std::string OwnersNotice = "aps_script_installed_user", Withheld = "********";
constexpr int PasswordLength = 12;
constexpr size_t MaxDatabaseStem = 57;  // with six digits it is still a database's name

std::string RandomHex(size_t bytes) {
  return str::hex::Encode(str::Random(bytes));
}

bool Contains(const std::string& text, const char* part) {
  return text.find(part) != std::string::npos;
}

void HideScriptList(Session& ses) {
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='script_selector']");
}

void GetScriptListForSession(Session& ses) {
  const auto rows =
      InternalCall(ses, "aps.user_catalog", "out=xml").GetNodes("/doc/list[@name='aps_installable']/elem");
  ses.NewSelect("script_selector");
  ses.AddChildNode("msg", "*");
  for (const auto& row : rows) ses.AddChildNode("val", row.Text("name") + " " + row.Text("version"));
  if (rows.empty()) HideScriptList(ses);
}

/// Fetches the application that a form names: before any row is written, from when on other requests wait. Returns its
/// name and its catalogue id; both are empty when none was chosen.
std::pair<std::string, std::string> FetchChosen(Session& ses) {
  const std::string choice = ses.Param("script_selector");
  if (choice.empty() || choice == "*") return {};
  const std::string application = choice.substr(0, choice.rfind(' ')), id = DefaultVersionId(ses, application);
  APSInstall(ses, VersionById(id));
  return {application, id};
}

/// The words of the owner's notice, with the values in their places.
std::string Tell(const std::string& lang, const std::string& message, const StringMap& values, StringMap also = {}) {
  for (const auto& [name, value] : values) also["__" + name + "__"] = value;
  return str::Replace(tvo_api::Messages(lang, "problem_" + OwnersNotice, true).Msg(message), also);
}

/// Answers the wizard's questions for a new site.
class QuickInstall {
 public:
  QuickInstall(Session& ses, const std::string& catalog_id, const std::string& application)
      : ses_(ses),
        site_(ses.Param("name")),
        values_{{"name", application}, {"admin", ""}, {"db", ""}, {"username", ""}} {
    const auto site = GetCache()->Query(
        "SELECT w.id, u.name FROM webdomain w JOIN users u ON u.id = w.users WHERE w.name = ?", site_);
    if (site->Eof()) throw axo_err::Missed("webdomain", site_);
    site_id_ = site->AsString(0);
    owner_ = site->AsString(1);
    params_ = {{"elid", catalog_id}, {"owner", owner_}, {"webdomain", site_}, {"not_validate", "on"}, {"quick", "on"}};
    settings_ = tvo_api::Fetch(ses, "aps.install.settings", params_);
    values_["passwd"] = tvo_db::GenPasswd(PasswordLength);
    values_["adminpass"] = tvo_db::GenPasswd(PasswordLength);
  }

  /// The request is committed when the script begins.
  void Run() {
    const auto license = InternalCall(ses_, "aps.install.license", StringMap{{"elid", params_["elid"]}});
    if (const auto box = license.GetNode("/doc/metadata/form//field[contains(@name, 'must_accept')]"))
      params_[box.GetProp("name")] = "on";
    for (const auto& field : settings_.GetNodes("/doc/metadata/form/page/field/*[self::input or self::select]"))
      Answer(field);
    params_.try_emplace("path", "/");
    if (tvo_api::Submit(ses_, "aps.install", params_).GetNode("/doc/ok").Str() == AfterFailure)
      throw axo_err::Error("aps_install", "script", values_["name"]);
  }

  /// Passwords go out by mail, but stand in no notice.
  void Announce() {
    const auto kept = GetCache()->Get<APSAutoInstall>();
    kept->New();
    kept->WebDomain.Set(site_id_);
    kept->AdminPassword = values_["adminpass"];
    kept->Post();
    const std::string record = kept->Id;
    CommitSoFar(ses_);  // the mail server may take its time
    Mail();

    StringMap shown = values_;
    shown["adminpass"] = shown["passwd"] = Withheld;
    tvo_api::RegisterProblem notice(OwnersNotice, RandomHex(8), tvo_api::ProblemMessage, 60);
    for (const auto& [name, value] : shown) notice.add_param(name, value);
    notice.add_param("record", record).add_param("server", server_).add_owner(owner_).Post();

    std::string info;
    for (const char* name : {"admin", "adminpass", "db", "username", "passwd"})
      str::inpl::Append(info, labels_[name] + " - " + shown[name], "\n");
    tvo_api::RegisterProblem("aps_script_installed", RandomHex(8), tvo_api::ProblemMessage, 60)
        .add_param("name", values_["name"])
        .add_info(info)
        .Post();
  }

 private:
  void Answer(const XmlNode& control) {
    const std::string service = settings_.GetRoot().Text("script_service_name"), prefix = RequirementPrefix(service);
    const std::string field = control.GetProp("name"), kind = control.GetProp("type");
    // Without the service's name, which may hold any of the words below.
    const bool of_database = field.starts_with(prefix);
    const std::string name = field.substr(of_database                  ? prefix.size()
                                          : field.starts_with(service) ? service.size()
                                                                       : 0);
    const auto give = [&](const char* value) {
      params_[field] = values_[value];
      if (!Contains(name, "confirm") && name != "dbuser_passwd") labels_[value] = Message(settings_, field);
    };

    if (of_database && (name == "name" || name == "username")) {
      params_[field] = name == "name" ? NewDatabase : NewUser;
    } else if (of_database && name == "newname") {
      values_["db"] = site_.substr(0, MaxDatabaseStem) + RandomHex(3);
      give("db");
    } else if (of_database && name == "newusername") {
      values_["username"] =
          "u" + str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(site_).Str()).substr(0, 4) + RandomHex(1);
      give("username");
    } else if (kind == "text" && Contains(name, "admin_name")) {
      values_["admin"] = "admin";
      give("admin");
    } else if (kind == "password") {
      give(Contains(name, "admin") ? "adminpass" : "passwd");
    } else if (const auto preset = settings_.GetRoot().FindNode(field); preset || kind == "text") {
      params_[field] = preset.Str();
      if (of_database && name == "type") server_ = GetDefaultAPSServer(params_[field]);
    }
  }

  void Mail() const try {
    const std::string lang = ses_.conn.lang();
    tvo_api::email_notify::SendTXTMessage(Tell(lang, "title", values_),
                                          Tell(lang, "msg_desc", values_, {{", ", "\n"}, {". ", ".\n"}}), owner_);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "No mail about the new application went to %s: %s", owner_.c_str(), error.what());
  }

  Session& ses_;
  const std::string site_;
  std::string site_id_;
  std::string owner_;
  std::string server_;
  axo_xml::Xml settings_;
  StringMap params_;  // for the wizard
  StringMap values_;  // what the owner is told, by the names of their places in his notice
  StringMap labels_;  // and what the form calls them
};

/// Runs last: the installation commits the site, which the web servers must have accepted by then.
struct EventWebdomainScripts : tvo_api::Event {
  EventWebdomainScripts() : Event("webdomain.edit", "aps.webdomain.scriptlist", After, "#1") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || !ses.Param("elid").empty()) return;
    const auto [application, id] = FetchChosen(ses);
    if (id.empty()) return;
    ses.SetParam("php", "on");  // the form of a new site opens without it
    ses.SetIParam("aps_name", application);
    ses.SetIParam("aps_id", id);

    using namespace tvopriv_action_webdomain;
    const std::string root =
        ChooseDocRoot(ChooseOwner(ses, ses.Param("owner")), ses.Param("name"), str::Trim(ses.Param("home")));
    if (!axo_file::Exists(root)) ses.SetIParam("aps_new_root", root);
  }

  void AfterExecute(Session& ses) const override {
    if (ses.IsGet()) ses.Param("elid").empty() ? GetScriptListForSession(ses) : HideScriptList(ses);
    if (!ses.IHas("aps_id")) return;
    QuickInstall install(ses, ses.IParam("aps_id"), ses.IParam("aps_name"));
    const bool keep_site = ses.Checked("noerror");
    if (keep_site) CommitSoFar(ses);
    try {
      install.Run();
    } catch (const axo_err::Error&) {
      axo_job::Rollback();
      if (keep_site) return;
      RemoveSite(ses);
      throw;
    }
    install.Announce();
  }

 private:
  /// If it was committed. Its folder goes only if it came with it, and no other site has been made in there since.
  static void RemoveSite(const Session& ses) {
    const std::string name = ses.Param("name");
    const auto site = GetCache()->Query(
        "SELECT w.docroot, u.name FROM webdomain w JOIN users u ON u.id = w.users WHERE w.name = ?", name);
    // The script may have taken minutes, in which the name can have become somebody else's.
    if (site->Eof() || site->AsString(0) != ses.Param("docroot")) return;
    const std::string root = site->AsString(0);
    const bool removes = root == ses.IParam("aps_new_root") &&
                         datapass::FindSiteWithin(tvo_db::UserByName(site->AsString(1)), root, {name}).empty();
    tvo_api::Submit("webdomain.delete", {{"elid", name}, {"remove_directory", str::OnOff(removes)}});
    CommitSoFar(ses);
  }
};

struct EventUserWebdomainScripts : tvo_api::Event {
  EventUserWebdomainScripts() : Event("user.add.addinfo", "aps.user.webdomain.scriptlist", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.IsGet()) GetScriptListForSession(ses);
  }
};

/// By the time when his site is made, the new user's row is written.
struct EventNewUser : tvo_api::Event {
  EventNewUser() : Event("user.add", "aps.fetch", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ses.IHas("sok") && ses.Checked("webdomain")) FetchChosen(ses);
  }
};

/// Puts the passwords into the notice when the site's owner opens it.
struct EventShowPasswords : tvo_api::Event {
  EventShowPasswords() : Event("problems.edit", "aps.passwords", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto text = ses.xml.GetRoot().FindNode("description_local");
    if (!text || ses.auth.level() != axo_access::User) return;
    StringSet ids;
    tvo_api::GetProblems(OwnersNotice, ids);
    const std::string key = tvo_api::GetProblemByElid(ses.Param("elid"));
    const auto id = std::ranges::find(
        ids, key, [](const auto& one) { return tvo_api::GetProblemByElid(OwnersNotice + " " + one); });
    if (id == ids.end()) return;

    const auto notice = tvo_api::GetProblemParams(OwnersNotice, *id);
    const auto kept = GetCache()->Get<APSAutoInstall>();
    if (!kept->DbFind("id = ? AND webdomain IN (SELECT id FROM webdomain WHERE users = ?)", notice["record"],
                      ses.auth.ext("id")))
      return;
    StringMap values = {{"adminpass", kept->AdminPassword}, {"passwd", Withheld}};
    for (const char* name : {"name", "admin", "db", "username"}) values[name] = notice[name];
    if (!notice["username"].empty())
      values["passwd"] = StoredPassword(ses, ses.auth.name(), notice["server"], notice["username"]);
    text.SetContent(Tell(ses.conn.lang(), "msg_desc", values));
  }
};

/// What is installed in a site that is handed over lies in its new owner's home.
struct EventHandedOver : tvo_api::Event {
  EventHandedOver() : Event("webdomain.chown", "aps.path", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto home = [&](const char* owner) {
      return axo_file::GoodPath(tvo_db::UserByName(ses.Param(owner))->Home) + "/";
    };
    const std::string from = home("old_owner"), to = home("new_owner");
    const auto installed = GetCache()->Get<APSAssign>();
    for (auto rows = GetCache()->Query("SELECT id FROM aps_assign WHERE webdomain = ?", ses.Param("id")); !rows->Eof();
         rows->Next()) {
      installed->Assert(rows->AsString(0));
      const std::string path = installed->Path;
      if (!path.starts_with(from)) continue;
      installed->Path = to + path.substr(from.size());
      installed->Post();
    }
  }
};

}  // namespace

void AddSiteEvents() {
  new EventHandedOver;
  new EventWebdomainScripts;
  new EventUserWebdomainScripts;
  new EventNewUser;
  new EventShowPasswords;
}

}  // namespace tvopriv_action_aps
