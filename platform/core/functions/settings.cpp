/*
 * Holds the settings of a single user and those of the server. A user's form changes password,
 * language and mail address; a new address is stored together with a key that goes out by mail,
 * and the confirm action deletes the key when its link is opened. As long as a key is stored, the
 * address counts as unconfirmed. The server's form sets the time zone, which is read from and
 * written to the link at /etc/localtime.
 */
#include <libaxo/axoemail.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <openssl/crypto.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

#include <ctime>

namespace core {
namespace {

axo_log::Module logger("settings", "core");

using tvo_api::Session;

// ---- The user's own

std::string Message(const Session& ses, const std::string& name) {
  return tvo_api::Messages(ses.conn.lang(), "usrparam", true).Msg(name);
}

class ActionUserParams : public tvo_api::FormAction {
 public:
  ActionUserParams() : FormAction("usrparam", 0xFFFFFFFC) {}

  void Get(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    ses.NewNode("email", tvo_api::email_notify::GetEmail(user));
    ses.NewNode("lang", tvo_api::GetNotifyLang(user, ses.conn.lang()));
    ses.NewSelect("lang");
    StringSet langs;
    tvo_api::GetLangs(langs);
    for (const auto& lang : langs) ses.AddChildNode("msg", lang);
    if (!tvo_api::email_notify::GetConfirmKey(user).empty()) ses.NewBanner("email_confirm", 3);
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    // The password comes first, so that a wrong one throws before the language or the address has
    // changed.
    if (const std::string password = ses.Param("passwd"); !password.empty()) {
      if (ses.Has("confirm") && ses.Param("confirm") != password) throw axo_err::Value("confirm", "");
      if (!ses.conn.isInternal()) CheckPresentPassword(ses);
      // Encoded, as an "&" in the password would otherwise begin another parameter.
      tvo_api::InternalCall(ses, "authenticate." + ses.auth.method() + ".setpass",
                            "password=" + str::url::Encode(password));
      tvo_api::LeaveMeAlone(ses.auth);
    }
    if (ses.Has("lang")) tvo_api::email_notify::SetLang(user, ses.Param("lang"));
    // Saving the form with the same address must not come to SetEmail, which would void the key of
    // a mail already on its way.
    if (ses.Has("email") && ses.Param("email") != tvo_api::email_notify::GetEmail(user)) SetEmail(ses, user);
    ses.Ok();
  }

 private:
  // Logs in anew with the typed password. A refused login and one that ends up as another user
  // give the same error.
  static void CheckPresentPassword(const Session& ses) {
    try {
      if (tvo_api::AuthenByPassword(ses.conn, ses.auth.name(), ses.Param("old_passwd")).name() == ses.auth.name()) return;
    } catch (const axo_err::Error&) {
    }
    throw axo_err::Value("old_passwd", "");
  }

  // An address that a user types gets a mail first: notices go there once he has followed its link.
  static void SetEmail(Session& ses, const std::string& user) {
    const std::string email = str::Trim(ses.Param("email"));
    const auto at = email.find('@');
    // Refuses "@host", "name" and "name@", and characters that could make several addresses or a
    // further mail header out of one. An empty address passes and takes away the old one.
    if (!email.empty() && (at == 0 || at == std::string::npos || at + 1 == email.size() ||
                           email.find_first_of(" \t\r\n<>,;\"") != std::string::npos))
      throw axo_err::Value("email", email);
    tvo_api::email_notify::SetEmail(user, email);
    // The old key goes with the old address, or a link mailed there would confirm the new one.
    // Where no mail follows, the key stays empty and nothing is left to confirm.
    tvo_api::email_notify::SetConfirmKey(user, "");
    if (ses.conn.isInternal() || email.empty() || !tvo_api::CanSendEmail()) return;
    const std::string key = str::hex::Encode(str::Random(16));
    // Stored before the mail leaves, so the link works as soon as it arrives.
    tvo_api::email_notify::SetConfirmKey(user, key);
    axo_email::Message letter;
    letter.SetTo(email).SetSubject(Message(ses, "mail_subject"));
    letter.AddTextMsg(str::Replace(Message(ses, "mail_text"), "__url__",
                                   tvo_api::GetNotifyAxoUrl(ses) + "?func=usrparam.confirm&key=" + key),
                      "text/plain");
    tvo_api::SendEmail(letter);
  }
};

// Opened from a mail, perhaps on another site's page: the key says that the user means it.
class ActionConfirmEmail : public tvo_api::ConstAction {
 public:
  // The parent makes this usrparam.confirm, the name in the mailed link.
  explicit ActionConfirmEmail(const Action* parent) : ConstAction("confirm", 0xFFFFFFFC, parent) {}

  void Execute(Session& ses) const override {
    const std::string user = ses.auth.name(), wanted = tvo_api::email_notify::GetConfirmKey(user);
    const std::string key = ses.Param("key");
    // Without a stored key nothing may match, not even an empty one. The sizes are compared first,
    // as CRYPTO_memcmp reads that many bytes of both; its time doesn't tell where they differ.
    if (wanted.empty() || key.size() != wanted.size() || CRYPTO_memcmp(key.data(), wanted.data(), key.size()))
      throw axo_err::Value("key", "");
    // A link works once.
    tvo_api::email_notify::SetConfirmKey(user, "");
    ses.Ok(Session::OkForm, "usrparam");
  }
};

// ---- The server's

const std::string Zones = "/usr/share/zoneinfo/";

// The name comes from a request and becomes part of a path, so it may not lead out of the folder.
// "Europe" alone is a folder and no zone.
bool IsZone(const std::string& name) {
  return !name.empty() && name.find("..") == std::string::npos && name.front() != '/' &&
         axo_file::Info(Zones + name, axo_file::IgnoreMissed).IsFile();
}

// Follows the link: "/usr/share/zoneinfo/Europe/Berlin" gives "Europe/Berlin". Without the file,
// or if it is a copy instead of a link, the answer is "UTC".
std::string Zone() {
  const std::string path = axo_file::Exists("/etc/localtime") ? axo_file::RealPath("/etc/localtime") : "";
  return str::StartsWith(path, Zones) ? path.substr(Zones.size()) : "UTC";
}

class ActionServerParams : public tvo_api::FormAction {
 public:
  ActionServerParams() : FormAction("srvparam", 0xC0000000) {}

  void Get(Session& ses, const std::string&) const override {
    std::string zone = Zone();
    // "Etc" isn't among the regions offered below.
    if (zone == "Etc/UTC") zone = "UTC";
    ses.NewNode("timezone", zone);
    // Cuts the region off the zone: "America/Argentina/Salta" leaves "Argentina/Salta" as the
    // location, and "UTC" leaves nothing.
    const std::string region = str::GetWord(zone, '/');
    ses.NewNode("region", region);
    if (!zone.empty()) ses.NewNode("location", zone);
    ses.NewSelect("region");
    for (const char* name : {"UTC", "Africa", "America", "Antarctica", "Arctic", "Asia", "Atlantic", "Australia",
                             "Europe", "Indian", "Pacific"})
      ses.AddChildNode("val", name);
    SetValues(ses, "region", region);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& region) const override {
    if (field != "region") return;
    ses.NewSelect("location");
    // A region is one folder directly below Zones, and UTC has no places to choose from.
    if (region.find('/') != std::string::npos || region == ".." || region == "UTC") return;
    StringSet names;
    AddZones(Zones + region, "", names);
    for (const auto& name : names) ses.AddChildNode("val", name);
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string region = ses.Param("region"), location = ses.Param("location");
    const std::string zone = region == "UTC" ? region : region + "/" + location;
    if (!IsZone(zone)) throw axo_err::Value(region == "UTC" ? "region" : "location", zone);
    if (zone != Zone()) {
      AXO_LOG(logger, INFO, "The time zone is now %s", zone.c_str());
      new axo_job::SymLink(Zones + zone, "/etc/localtime");
      // Not every system has this file, and none is made where it is missing.
      if (axo_file::Exists("/etc/timezone")) new axo_job::CreateFile("/etc/timezone", zone + "\n");
      // Has the running process look up its zone again.
      tzset();
    }
    ses.Ok();
  }

 private:
  // Goes down into folders and puts their names in front, so "Argentina" within "America" gives
  // "Argentina/Salta", just as Get and Set write a location.
  static void AddZones(const std::string& folder, const std::string& prefix, StringSet& names) {
    for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) {
      if (dir.Info(0).IsDir()) {
        AddZones(dir.FullName(), prefix + dir.name() + "/", names);
      } else {
        names.insert(prefix + dir.name());
      }
    }
  }
};

// Modules that add to a user's own settings depend on this name.
TVO_MODULE(usrparam, "") {
  new ActionConfirmEmail(new ActionUserParams);
}

TVO_MODULE(core_settings, "") {
  // The mail server for the panel's own mails, their sender, and the names by which people reach the panel. What nobody
  // has made known isn't read from the file.
  for (const char* name : {"SMTPServer", "SMTPPort", "SMTPUser", "SMTPPass", "SenderName", "ServerNameParam"})
    axo_cf::AddParam(name, "");
  new ActionServerParams;
}

}  // namespace
}  // namespace core
