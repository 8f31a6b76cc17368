#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axoxml.h>
#include <libaxo/db/connection.h>
#include <tvoapi/session.h>
#include <tvodb/user.h>
#include <web/aps/tables.h>

#include <map>
#include <string>
#include <vector>

/// What the pages of web applications and the handlers of their packages share.
namespace aps_common {

extern axo_log::Module logger;

using tvo_api::Session;
using UserCursor = std::shared_ptr<tvo_db::User>;

// -- Documents

/// The text of a node, and of a node's child; empty when there is none.
/// The child elements of that name, or all of them. An empty node has none.
std::vector<axo_xml::XmlNode> Children(const axo_xml::XmlNode& parent, const std::string& name = {});
/// Follows first children by their names; an empty node where the way ends.
axo_xml::XmlNode Descend(axo_xml::XmlNode node, std::initializer_list<const char*> names);
/// A text of a reply's page, and one more for it.
std::string Message(const axo_xml::Xml& reply, const std::string& name);
void AddMessage(const axo_xml::Xml& reply, const std::string& name, const std::string& text);

// -- Fields

/// The text as the name of a field, which is an element's too: what that can't hold becomes "_".
std::string EscapeApsField(const std::string& text);
/// What the names of a service's database fields begin with.
std::string RequirementPrefix(const std::string& service);

/// The choices that stand for a database and a user that are still to be made; so does an empty one.
inline const std::string NewDatabase = "--newdb--", NewUser = "--newusr--";

/// What a request says of the database for one service. Without a type it needs none.
struct DatabaseChoice {
  DatabaseChoice(const Session& ses, const std::string& service);

  std::string prefix;
  std::string type;
  bool is_new;
  bool is_new_user;
  std::string name;
  std::string user;
  std::string password;
};

// -- The request

/// The catalogue id that a request is about: "elid", or else what GetDefaultApsIdByName finds. Throws axo_err::Value.
std::string GetElementId(Session& ses);
/// Gives a request without "elem_id" that of the application "name", its default version if it has one.
void GetDefaultApsIdByName(Session& ses);
/// For whom the application is installed: a hosting user himself, else "owner".
std::string OwnerName(const Session& ses);
/// His row. Throws Access("user") when the caller isn't in charge of him, and Missed("users").
UserCursor GetOwner(const Session& ses);
/// Whether that user has a site. Throws Missed("users").
bool CheckUserAccess(const std::string& user);

// -- Databases

/// Where applications get their databases of that type. Throws an error of type "require_dbserver".
std::string GetDefaultAPSServer(const std::string& type);
/// The same, but for MySQL the request's "server" if it names one: only among those does the wizard let people choose.
std::string ChosenServer(const Session& ses, const std::string& type);

// -- PHP

/// The CGI program of a version; "/usr/bin/php" for one that isn't known.
std::string GetPhpBinPath(const std::string& version);
/// Adds for each mode the field of a site's form that holds its version.
void GetPhpModeMap(StringMap& fields);
/// Whether a reply of "phpextensions" has that one switched on.
bool ChekcExtension(const axo_xml::Xml& reply, const std::string& name);

// -- The catalogue

/// What the rows of "aps_entry" say of one version, for a reader of that language.
struct Description {
  /// Reads on while the first column stays the same; name, value and language of an item are the next three.
  Description(axo_db::Query& rows, const std::string& lang);

  std::string name;
  std::string version;  // "1.2-3": with the release. Versions are ordered as plain text
  std::string summary;
  std::string repository;
};

/// Takes a text in the reader's language, or one without a language while there is no other.
void ChooseByLang(std::string& chosen, const std::string& text, const std::string& text_lang, const std::string& lang);

struct ApsDesc {
  std::string id;
  std::string summary;
  bool is_default = false;
};
using Versions = std::map<std::string, ApsDesc>;
using Scripts = std::map<std::string, Versions>;

/// Adds what users may install, by name and version. Each application has a default version.
void GetUserScripts(const Session& ses, Scripts& scripts);
/// The versions of one of them. Throws Value(field, name).
Versions UserVersions(const Session& ses, const std::string& name, const std::string& field);
/// The catalogue id of its default version. Throws Value("id", name).
std::string DefaultVersionId(const Session& ses, const std::string& name);

}  // namespace aps_common
