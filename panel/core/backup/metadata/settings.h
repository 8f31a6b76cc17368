#pragma once
#include <core/backup/metadata/query.h>

#include <map>
#include <string>

/// How a user has set up his lists: their columns, and the filters that he has saved or applied. A panel keeps these
/// where it has the page "tsetting"; elsewhere a filter ends with the login session, and none of this does anything.
namespace tvopriv_action_metadata {

/// Adds what he has set up in each of his lists.
void SaveSettings(const axo_xml::XmlNode& root, Query& query);

/// Sets it up again, from a node "tsetting" or "filter" of the document. What isn't taken is left out.
void RestoreSettings(const axo_xml::XmlNode& node, Query& query);

/// Adds the user's own file, which says what he may open, and his groups, which say it too.
void SaveOwnFile(const axo_xml::XmlNode& root, const std::string& user);
/// The groups whose rights he has.
StringVector GroupsOf(const std::string& user);
bool HasOwnFile(const axo_xml::Xml& document);

/// Makes that text the user's own file. A filter that is imposed on him stands there as a part of a query: unless the
/// text was sealed, the panel writes such filters anew, and returns its replies by their lists.
std::map<std::string, axo_xml::Xml> TakeOwnFile(const std::string& user, const std::string& text, bool sealed);

/// For one who has just been made from a document of the panel's own: a page that was closed to him stays closed. What
/// others could have changed meanwhile is named, to be looked at.
void RestoreOwnFile(const axo_xml::Xml& document, const std::string& user, bool sealed, backup2::BackupReport& report);

}  // namespace tvopriv_action_metadata
