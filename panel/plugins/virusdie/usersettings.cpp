// How a user's files are scanned: the form, and what it keeps.
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/emailnotify.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace plugin_virusdie {

// An address that a user types has to be confirmed, or the panel would write to anybody in his name.
void SetNotificationEmail(const tvo_api::Session& ses, const std::string& user) {
  const std::string email = ses.Param("email");
  if (email.empty()) return;
  // "typed" is on only when a hosting user makes the request himself; a change by an administrator
  // goes through with it off.
  tvo_api::Submit(ses, "usrparam",
                  {{"su", user}, {"email", email}, {"typed", str::OnOff(ses.auth.level() == axo_access::User)}});
}

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using plugin_virusdie::VDUserExcludes;
using plugin_virusdie::VDUserSettings;
using tvo_api::Session;
using tvo_db::GetCache;

namespace {

const std::string Unscanned = "logs";  // they are large, and nobody runs them

// Looks for a row of the same folder first, so a repeated call adds no duplicate.
void Exclude(const UserCursor& user, const std::string& folder) {
  const auto known = GetCache()->Get<VDUserExcludes>();
  if (known->DbFind("users=? AND filename=? AND is_directory='on'", user->Id, folder)) return;
  tvo_api::Submit("virusdie.userexcludes.edit", {{"filename", folder}, {"is_directory", "on"}, {"plid", user->Name}});
}

/// The half of a user's settings that is the caller's.
struct Choice {
  // Binds to fields inside `all`, so the settings must outlive the Choice. An administrator gets
  // the Super fields and a user the plain ones, and neither Get nor Set has to ask again which
  // half is meant.
  Choice(const Session& ses, VDUserSettings& all)
      : admin(ses.auth.level() >= axo_access::Admin),
        cure(admin ? all.SuperAutoCure : all.AutoCure),
        remove(admin ? all.SuperAutoDelete : all.AutoDelete),
        age(admin ? all.SuperMaxAge : all.MaxAge),
        size(admin ? all.SuperMaxSize : all.MaxSize) {}

  // Has to stay the first member: members are initialised in the order of their declaration, and
  // each reference below is chosen by it.
  const bool admin;
  // Being references, they let a write through a const Choice land in the settings record.
  axo_db::BoolField &cure, &remove;
  axo_db::DateTimeField& age;
  axo_db::StringField& size;
};

// A field that the request lacks keeps its stored value; only one that was sent can change it.
void Take(const Session& ses, const char* name, axo_db::BoolField& field) {
  if (ses.Has(name)) field = ses.Checked(name);
}

}  // namespace

// Creates the row when there is none, so even opening the form can write to the database. The logs
// are excluded only at that moment: a user who drops the exclusion later doesn't get it back here.
std::shared_ptr<VDUserSettings> Virusdie::GetSettingsByUser(const std::string& name) {
  const UserCursor user = tvo_db::UserByName(name);
  if (user->Level != axo_access::User) throw axo_err::Missed("user", name);
  auto settings = GetCache()->Get<VDUserSettings>();
  if (settings->FindByUser(user->Id)) return settings;
  settings->New();
  settings->User = user->Id;
  settings->Post();
  Exclude(user, Unscanned);
  return settings;
}

// Only processed reports are counted and deleted. With 3 to keep and the ids 9, 8, 6, 5, 2, newest
// first, the loop starts at index 3 and collects 5 and 2. A number below 1 keeps everything, and
// with no more reports than allowed nothing is submitted.
void Virusdie::CheckUserRepcount(const UserCursor& user) {
  const int kept = GetSettingsByUser(user->Name)->MaxReports;
  if (kept < 1) return;
  const auto reports = GetCache()->Column(
      "SELECT id FROM virusdie_reports WHERE users=? AND processed='on' ORDER BY started DESC, id DESC", user->Id);
  std::string old;
  for (size_t i = static_cast<size_t>(kept); i < reports.size(); ++i) old = axo_session::AppendElid(old, reports[i]);
  if (!old.empty()) tvo_api::Submit("virusdie.userreports.delete", {{"elid", old}});
}

class Virusdie::UserSettings : public Below<tvo_api::FormAction> {
 public:
  explicit UserSettings(const Virusdie* list) : Below("usersettings", axo_access::AccessUser, list) {}

  void Get(Session& ses, const std::string&) const override {
    const UserCursor user = Subject(ses);
    const auto settings = GetSettingsByUser(user->Name);
    const Choice choice(ses, *settings);
    if (choice.admin) {
      ses.NewNode("enabled", str::OnOff(tvo_limit::GetLimit(user, "virusdie") == "on"));
      ses.NewNode("autorun", str::OnOff(tvo_limit::GetLimit(user, "virusdie_autorun") == "on"));
      // A count below 1 means no limit, so the field stays empty rather than showing a number.
      ses.NewNode("maxreports", settings->MaxReports >= 1 ? settings->MaxReports.AsString() : "");
    }
    ses.NewNode("autocure", choice.cure.AsString());
    ses.NewNode("autodelete", choice.remove.AsString());
    if (!choice.age.AsString().empty()) {
      const axo_date::DateTime age = choice.age;
      ses.NewNode("max_age", age.AsDate());
      ses.NewNode("max_time", age.AsTime());
    }
    ses.NewNode("max_size", choice.size.AsString());
    ShowNotices(ses, user->Name, *settings);
  }

  void Set(Session& ses, const std::string&) const override {
    const UserCursor user = Subject(ses);
    const auto settings = GetSettingsByUser(user->Name);
    const Choice choice(ses, *settings);
    if (choice.admin) {
      SetLimits(ses, user);
      // A negative number becomes 0, which CheckUserRepcount takes as no limit.
      if (ses.Has("maxreports"))
        settings->MaxReports = std::max(0, static_cast<int>(str::Int(ses.Param("maxreports"))));
    }
    Take(ses, "autocure", choice.cure);
    Take(ses, "autodelete", choice.remove);
    if (ses.Has("max_age")) SetAge(ses, choice.age);
    if (ses.Has("max_size")) choice.size = Size(ses.Param("max_size"));
    // While notices are off, each save clears the wish for mail, so it has to be ticked anew once
    // they are on again.
    if (plugin_virusdie::IsPostNotifyEnabled())
      Take(ses, "sendvdemail", settings->SendEmail);
    else
      settings->SendEmail = false;
    // Has to come before CheckUserRepcount, which fetches the settings anew and would otherwise go
    // by the old MaxReports. A size that is refused throws before this point, so the record isn't
    // posted then.
    settings->Post();
    // The form sends back the address that it showed; the comparison keeps an unchanged one from
    // being submitted again.
    if (ses.Has("email") && ses.Param("email") != tvo_api::email_notify::GetEmail(user->Name))
      plugin_virusdie::SetNotificationEmail(ses, user->Name);
    CheckUserRepcount(user);
  }

 private:
  static void ShowNotices(Session& ses, const std::string& user, const VDUserSettings& settings) {
    if (!plugin_virusdie::IsPostNotifyEnabled()) {
      ses.NewNode("hide_sendemail", "hide");
      return;
    }
    const std::string email = tvo_api::email_notify::GetEmail(user);
    ses.NewNode("sendvdemail", settings.SendEmail.AsString());
    ses.NewNode("email", email);
    // An address that is already stored is shown but locked in the form; without one the field
    // stays open for input.
    const auto input = ses.xml.GetNode("/doc/metadata/form//input[@name='email']");
    if (input && !email.empty()) input.SetProp("readonly", "yes");
  }

  // Passes on only limits that were sent and differ from those in force, so saving the form
  // unchanged doesn't edit the user at all.
  static void SetLimits(const Session& ses, const UserCursor& user) {
    StringMap changed;
    for (const auto& [field, limit] : {std::pair("enabled", "virusdie"), {"autorun", "virusdie_autorun"}})
      if (ses.Has(field) && ses.Checked(field) != (tvo_limit::GetLimit(user, limit) == "on"))
        changed[std::string("limit_") + limit] = str::OnOff(ses.Checked(field));
    if (!changed.empty()) plugin_virusdie::ChangeLimits(ses, user->Name, changed);
  }

  // Joins the two fields into which Get splits the value: "2024-05-01" and "12:30" become one text
  // with a space between. An empty day clears the field, whatever the time says.
  static void SetAge(const Session& ses, axo_db::DateTimeField& age) {
    const std::string day = ses.Param("max_age");
    if (day.empty()) return age.SetNull();
    age = axo_date::DateTime(str::Append(day, ses.Param("max_time"), " "));
  }

  // Takes digits only: "10M" and "-1" are refused. An empty text passes and is stored as such.
  static std::string Size(const std::string& value) {
    if (value.find_first_not_of("0123456789") != std::string::npos) throw axo_err::Value("max_size", value);
    return value;
  }
};

void MakeUserSettings(const Virusdie* list) {
  new Virusdie::UserSettings(list);
}

}  // namespace tvopriv_virusdie
