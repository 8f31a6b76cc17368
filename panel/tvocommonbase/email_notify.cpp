#include <libaxo/axodate.h>
#include <libaxo/axoemail.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/email_notify.h>
#include <tvocommonbase/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

using tvopriv_helpers::logger;

namespace {

// What the administrator wants to be told about stands among the panel's settings.
const std::string Prefix = "enotify_";

}  // namespace

namespace tvo_api::email_notify {

EmailNotifySettings::EmailNotifySettings()
    : CustomTable("email_notify_settings"),
      User(this, "users", "users", axo_db::ReferenceType::Cascade),
      Name(this, "name", 255),
      Value(this, "value", 255) {
  for (axo_db::Field* key : {static_cast<axo_db::Field*>(&User), static_cast<axo_db::Field*>(&Name)}) {
    key->info().primary = true;
    key->info().nullable = false;
  }
}

bool EmailNotifySettings::FindSettings(const std::string& user_id, const std::string& key) {
  return Find(user_id + "," + key);
}

bool IsRootNotificationEnabled(const std::string& key) {
  return tvo_db::GetProp(Prefix + key) == "on";
}

std::string GetUserLanguage(const std::string& user) {
  return GetNotifyLang(user, axo_cf::GetParam("DefaultLang"));
}

bool Preparation(std::string& address, const std::string& user) {
  if (!CanSendEmail()) {
    AXO_LOG(logger, ERROR, "email notifications is not configured");
    return false;
  }
  if (address.empty()) address = GetVerifiedEmail(user);
  if (address.empty()) AXO_LOG(logger, ERROR, "no verified email address for '%s'", user.c_str());
  return !address.empty();
}

void Send(const std::string& title, const std::string& body, const std::string& address, const std::string& type) {
  axo_email::Message message;
  message.SetTo(address).SetSubject(title).AddTextMsg(body, type);
  SendEmail(message);
}

void SendTXTMessage(const std::string& title, const std::string& text, const std::string& user) {
  std::string address;
  if (!Preparation(address, user)) return;
  // The text may tell him passwords.
  AXO_DEBUG(logger, "send user '%s' txt email:\n title '%s'\nmessage '%s'", user.c_str(), title.c_str(), "***");
  Send(title, text, address, "text/plain");
}

void SendCustomHTMLMessage(const std::string& title, const std::string& body, const std::string& user,
                           std::string address) {
  if (!Preparation(address, user)) return;
  AXO_DEBUG(logger, "send user '%s' html email:\n title '%s'\nmessage '%s'", user.c_str(), title.c_str(), body.c_str());
  Send(title, body, address, "text/html");
}

void SendHTMLMessage(const std::string& section, const std::string& key, StringMap& params, const std::string& user,
                     std::string address) {
  if (!Preparation(address, user)) return;
  const Messages messages(GetUserLanguage(user), section, true);
  const std::string title = GetTitleFromXMl(section, key, user);
  SendCustomHTMLMessage(title, GetMessageFromXML(messages, key, params), user, address);
}

std::string GetTitleFromXMl(const std::string& section, const std::string& key, const std::string& user) {
  return GetHTMLNode(section, key + "_title", {{"__name__", user}, {"__date__", axo_date::Date().AsDate()}}, user);
}

std::string GetMessageFromXML(const Messages& messages, const std::string& key, StringMap& params) {
  std::string body = messages.Msg(key + "_message_body");
  if (params["__url__"].empty()) RemoveUrlNode(body);
  return str::Replace(body, params);
}

std::string GetHTMLNode(const std::string& section, const std::string& name, const StringMap& params,
                        const std::string& user) {
  return str::Replace(Messages(GetUserLanguage(user), section, true).Msg(name), params);
}

void GetParamMap(const axo_xml::XmlNode& node, StringMap& params) {
  params.clear();
  for (auto child = node.FirstChild(); child; child = child.Next())
    if (child.IsNode()) params["__" + child.Name() + "__"] = child.Str();
}

std::string GetCustomMessageBody(const std::string& content) {
  return "<!DOCTYPE html><html><body><div style=\"margin: 0 auto; width: 50%;\">" + content + "</div></body></html>";
}

void RemoveUrlNode(std::string& body) {
  const auto begin = body.find("<p id=\"url_node\"");
  const auto end = begin == std::string::npos ? begin : body.find('\n', begin);
  if (end != std::string::npos) body.erase(begin, end - begin);
}

}  // namespace tvo_api::email_notify

namespace tvopriv_email_notify {

using tvo_api::Session;
using tvo_api::email_notify::EmailNotifySettings;

bool IsNotifyEnabled(const std::string& user_id, const std::string& key) {
  const auto settings = tvo_db::GetCache()->Get<EmailNotifySettings>();
  return settings->FindSettings(user_id, key) && settings->Value == "on";
}

namespace {

/// Lets everybody choose his notices on the page with his address. The field "enotify_KEY" there has a box called KEY.
class EventEmailNotifyCheckbox : public tvo_api::Event {
 public:
  EventEmailNotifyCheckbox() : Event("usrparam", "usrparam_email_notify", After, "#500") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.IsSetValues() || ses.auth.level() < axo_access::User) return;
    const bool common = ses.auth.level() >= axo_access::Super;
    const std::string id = common ? std::string() : ses.auth.ext("id");
    if (!common) tvo_db::GetCache()->Get<tvo_db::User>()->Assert(id);
    // A program that only changes the password has not seen the boxes.
    const bool sent = !ses.IsGet() && ses.Has("lang");
    for (const auto& box :
         tvo_api::GetMetadata("usrparam")
             .GetNodes("/metadata/form/page[@name='emailnotify']/field[starts-with(@name, 'enotify_')]/input")) {
      const std::string key = box.GetProp("name");
      if (ses.IsGet()) {
        ses.NewNode(
            key, str::OnOff(common ? tvo_api::email_notify::IsRootNotificationEnabled(key) : IsNotifyEnabled(id, key)));
      } else if (sent || ses.Has(key)) {
        common ? tvo_db::SetProp(Prefix + key, ses.Param(key)) : Store(id, key, ses.Param(key));
      }
    }
  }

 private:
  static void Store(const std::string& user_id, const std::string& key, const std::string& value) {
    const auto settings = tvo_db::GetCache()->Get<EmailNotifySettings>();
    if (!settings->FindSettings(user_id, key)) {
      settings->New();
      settings->User = static_cast<int>(str::Int(user_id));
      settings->Name = key;
    }
    settings->Value = value;
    settings->Post();
  }
};

TVO_MODULE(email_notify, "tvodb usrparam periodic") {
  tvo_api::AddFeature("email_notify");
  tvo_db::GetCache()->Register<EmailNotifySettings>();
  new EventEmailNotifyCheckbox;
  MakeFreeSpaceNotify();
}

}  // namespace
}  // namespace tvopriv_email_notify
