#include <libaxo/axostr.h>
#include <tvoapi/problems/settings.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <iterator>

namespace tvo_api {
namespace {

struct Setting {
  const char* field;
  const char* param;
  bool mail;  // kept as it is while no mails are wanted
};
constexpr Setting Settings[] = {
    {"notification_enabled", "ProblemsEmailEnabled", false},
    {"smtpserver", "ProblemsSmtpServer", true},
    {"smtpport", "ProblemsSmtpPort", true},
    {"address_to", "ProblemsAddressTo", true},
    {"address_from", "ProblemsAddressFrom", true},
    {"keep_old", "ProblemsKeepOld", false},
    {"keep_solved", "ProblemsKeepSolved", false},
};

ProblemLevel GetLevel(const Session& ses) {
  if (!ses.Has("level")) return ProblemWarning;
  constexpr const char* words[] = {"warning", "error", "critical", "message"};
  const auto found = std::find(std::begin(words), std::end(words), str::Lower(ses.Param("level")));
  if (found == std::end(words)) throw axo_err::Value("level", ses.Param("level"));
  return static_cast<ProblemLevel>(found - std::begin(words));
}

int GetPeriod(const Session& ses) {
  if (!ses.Has("period")) return 60;
  const std::string text = ses.Param("period");
  if (text.find_first_not_of("0123456789") != std::string::npos) throw axo_err::Value("period", text);
  return static_cast<int>(str::Int(text));
}

/// Whoever counts on these mails looks here no more, and would go on believing that all is well.
void SendFirstMail(Session& ses) {
  const std::string to = axo_cf::GetParam("ProblemsAddressTo");
  const std::string text = Messages(ses.conn.lang(), "problems.settings", false).Msg("first_mail");
  const std::string failure = SendNotification(text, axo_cf::GetParam("ProblemsAddressFrom"), to);
  const bool sent = failure.empty();
  ses.NewBanner(sent ? "problems_mail_sent" : "problems_mail_failed",
                sent ? Session::Banner::Info : Session::Banner::Error)
      .SetParam("address", to)
      .SetParam("reason", failure);
}

}  // namespace

void ActionProblemsSettings::Get(Session& ses, const std::string&) const {
  for (const auto& setting : Settings) ses.NewNode(setting.field, axo_cf::GetParam(setting.param));
  StringSet langs;
  GetLangs(langs);
  ses.NewSelect("plang");
  for (const auto& lang : langs) ses.AddChildNode("msg", lang);
  const std::string lang = axo_cf::GetParam("ProblemsLang");
  ses.NewNode("plang", lang.empty() ? ses.conn.lang() : lang);
  if (IsAdministrator(ses)) {
    ses.NewNode("show_userproblems", axo_cf::GetParam("ProblemsShowAll"));
  } else {
    ses.xml.RemoveNodes("//field[@name='show_userproblems']");
  }
}

void ActionProblemsSettings::Set(Session& ses, const std::string&) const {
  RequireAllSeen(ses);  // all problems are sent to the address
  KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
  const bool mail = ses.Checked("notification_enabled");
  bool changed = axo_cf::GetParam("ProblemsEmailEnabled") != "on";
  for (const auto& setting : Settings) {
    if (!mail && setting.mail) continue;
    changed |= setting.mail && axo_cf::GetParam(setting.param) != ses.Param(setting.field);
    axo_cf::SetParam(setting.param, ses.Param(setting.field));
  }
  axo_cf::SetParam("ProblemsLang", ses.Param("plang"));
  if (ses.Has("show_userproblems")) axo_cf::SetParam("ProblemsShowAll", ses.Param("show_userproblems"));
  if (mail && changed) SendFirstMail(ses);
}

void ActionRegisterProblem::Execute(Session& ses) const {
  for (const char* name : {"name", "id"})
    if (ses.Param(name).empty()) throw axo_err::Value(name, "");
  const std::string type = ses.Param("name");
  const std::string id = ses.Param("id");
  const ProblemLevel level = GetLevel(ses);
  RegisterProblem problem(type, id, level, GetPeriod(ses));
  if (ses.Has("info")) problem.add_info(ses.Param("info"));
  if (ses.Has("owner")) problem.add_owner(ses.Param("owner"));
  StringVector names;
  ses.GetParams(names);
  for (const auto& name : names) {
    const auto rest = [&name](const std::string& prefix) {
      return str::StartsWith(name, prefix) ? name.substr(prefix.size()) : "";
    };
    if (const std::string param = rest("param_"); !param.empty()) problem.add_param(param, ses.Param(name));
    if (const std::string message = rest("msg_"); !message.empty()) problem.add_message(message, ses.Param(name));
  }
  problem.Post();
  ses.NewNode("real_id", GetProblemByElid(type + " " + id));
}

}  // namespace tvo_api
