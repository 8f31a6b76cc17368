#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <libaxo/db/table.h>

#include <string>

namespace tvo_api {
class Messages;
}

/// Notices by mail to users, resellers and the administrator ("root"). Their texts are messages of the pages, in the
/// reader's language: "KEY_title" and "KEY_message_body" of a section, with places such as "__name__" to be filled in.
///
/// A notice to somebody without a confirmed address, or on a server that sends no mail, is dropped with a line in the
/// log. A mail server that refuses one throws an error of type "send_email".
namespace tvo_api::email_notify {

/// What a user wants to be told about: a row for each kind of notice, with the value "on".
class EmailNotifySettings : public axo_db::CustomTable {
 public:
  EmailNotifySettings();
  bool FindSettings(const std::string& user_id, const std::string& key);

  axo_db::ReferenceField User;
  axo_db::StringField Name;
  axo_db::StringField Value;
};
bool IsRootNotificationEnabled(const std::string& key);

std::string GetUserLanguage(const std::string& user);
/// Whether a notice can go out. An empty address becomes the user's confirmed one.
bool Preparation(std::string& address, const std::string& user);
void Send(const std::string& title, const std::string& body, const std::string& address, const std::string& type);

void SendTXTMessage(const std::string& title, const std::string& text, const std::string& user);
void SendCustomHTMLMessage(const std::string& title, const std::string& body, const std::string& user,
                           std::string address);

// Parts of a notice. A value for "__name__" is given under just that key.
std::string GetTitleFromXMl(const std::string& section, const std::string& key, const std::string& user);
std::string GetMessageFromXML(const Messages& messages, const std::string& key, StringMap& params);
std::string GetHTMLNode(const std::string& section, const std::string& name, const StringMap& params,
                        const std::string& user);
/// The node's children as values to fill in.
void GetParamMap(const axo_xml::XmlNode& node, StringMap& params);
/// A whole page around the content.
std::string GetCustomMessageBody(const std::string& content);
/// Takes away the line with the paragraph "url_node", for notices that have no address to show.
void RemoveUrlNode(std::string& body);

// For modules outside: nothing in this repository calls these.

void SendHTMLMessage(const std::string& section, const std::string& key, StringMap& params, const std::string& user,
                     std::string address);

}  // namespace tvo_api::email_notify

namespace tvopriv_email_notify {

bool IsNotifyEnabled(const std::string& user_id, const std::string& key);
/// Makes the function that tells users, their resellers and the administrator whose space runs out.
void MakeFreeSpaceNotify();

}  // namespace tvopriv_email_notify
