/*
 * Offers connection profiles for two desktop FTP clients in three steps: a form with a download
 * button for each client, a redirect from the pressed button to the download's address, and a
 * template sent with host, port and login filled in. One table of clients feeds both the form and
 * the download, so each id that the form shows is one that the download knows.
 */
#include "settings.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace tvopriv_action_ftp_user {
namespace {

constexpr char Port[] = "21";

constexpr struct {
  const char *id, *label, *file, *suffix;
} Clients[] = {{"filezilla", "FileZilla (Windows)", "etc/dist/templates/filezilla_settings.xml", ".xml"},
               {"cyberduck", "Cyberduck (Mac)", "etc/dist/templates/cyberduck_settings.bin", ".bin"}};

// Logins and hosts are put into markup, where a bare "&" would break the profile: a&b becomes
// a&amp;b.
std::string XmlText(const std::string& text) {
  return str::Replace(text, StringMap{{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&apos;"}});
}

}  // namespace

void ShowSettings(tvo_api::Session& ses, const std::string& login, const std::string& host) {
  ses.NewNode("account", login);
  ses.NewNode("server", host);
  ses.NewNode("port", Port);
  const auto list = ses.NewNode("list").SetProp("name", "auto_setting");
  for (const auto& client : Clients) {
    const auto row = list.AppendChild("elem");
    row.AppendChild("id", client.id);
    row.AppendChild("name", client.label);
    row.AppendChild("buttons").AppendChild("button").SetProp("name", "download").SetProp("type", "submit");
  }
}

void RedirectToProfile(tvo_api::Session& ses, const std::string& login) {
  using str::url::Encode;
  // A button that sends its row alone names no server, and must not get a profile without one.
  const std::string host = ses.Has("server") ? "&host=" + Encode(ses.Param("server")) : "";
  // Each value is encoded, so that an "&" or "#" in a login doesn't end its parameter.
  ses.Ok(tvo_api::Session::OkUrl, ses.GetManagerUrl() + "?func=ftp.user.settings.download&client=" +
                                      Encode(ses.Param("id")) + "&elid=" + Encode(login) + host);
}

void SendProfile(tvo_api::Session& ses, const std::string& client, const std::string& login, const std::string& host) {
  for (const auto& known : Clients) {
    if (client != known.id) continue;
    std::string text = axo_file::ReadE(known.file);
    if (client == "filezilla") str::inpl::Replace(text, "%NAME%", XmlText(login + "." + host));
    str::inpl::Replace(text, "%HOST%", XmlText(host));
    str::inpl::Replace(text, "%PORT%", Port);
    str::inpl::Replace(text, "%USER%", XmlText(login));
    // The ids in the table differ, so one file at most is sent. For bob and filezilla it is
    // bob.ftp_settings.xml.
    ses.SendFile(login + ".ftp_settings" + known.suffix, text);
  }
}

}  // namespace tvopriv_action_ftp_user
