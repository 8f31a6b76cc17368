#pragma once
#include <backup_common/kit/report.h>
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

/// The objects of a user as a document, which travels in each of his backups. Nothing here knows a table: the panel's
/// own lists and forms tell what he has, and the same forms make it again.
namespace tvopriv_action_metadata {

/// Whether what was begun for that account may go on: its owner can be deleted meanwhile, and somebody else have his
/// name. What he has begun himself also ends when he is suspended.
bool MayGoOn(const std::string& user_id, bool by_himself);

/// Calls the panel as the user whose backup it is, each time with a request of its own, which the core commits or rolls
/// back. So the request that runs the dump or restore must not hold a write.
class Query {
 public:
  /// Without a name as the panel itself.
  explicit Query(std::string user_name = {}) : user(std::move(user_name)) {}

  /// An error is a reply too, with "/doc/error". Empties the parameters.
  axo_xml::Xml Call(const std::string& func);
  axo_xml::Xml Call(const std::string& func, const StringMap& with);
  /// The same for what a backup must not miss: throws the error, and remembers it in `unread` unless the user may have
  /// nothing there.
  axo_xml::Xml Read(const std::string& func, const StringMap& with);

  std::string user;
  std::string user_id;        // of whom a restore is for
  bool by_himself = false;    // he has started it
  bool for_admin = false;     // an administrator answers for it: he has started this restore
  bool by_super = false;      // a super administrator
  bool ours = false;          // and the panel has written the document
  std::string gone;           // the domains in it that somebody else has by now
  bool has_zones = false;     // all DNS zones that he had are back, or stay away
  bool sealed = false;        // and nobody could change it where it was kept
  bool servers_name = false;  // among the names that it gives again
  bool all_rights = false;    // for what he has, whatever he may open
  bool rest = false;          // new sites do, until their files have come
  StringMap params;           // of the next call
  axo_xml::Xml answer;        // of the form that took the last object
  std::vector<std::pair<std::string, std::string>> unread;  // functions, each with its "elid"

 private:
  axo_xml::Xml Ask(const std::string& func);

  axo_client::Local panel_{"panvera", "backup2"};
};

/// Objects are nodes "elem"; their fields are nodes "param" with the attribute "name".

/// The field of that name, or an empty node.
axo_xml::XmlNode GetElemParam(const axo_xml::XmlNode& elem, const std::string& name);
/// Its text; empty when there is none.
std::string ParamText(const axo_xml::XmlNode& elem, const std::string& name);
axo_xml::XmlNode AddParam(const axo_xml::XmlNode& elem, const std::string& name, const std::string& value);
void DropParam(const axo_xml::XmlNode& elem, const std::string& name);
void Map2Node(const StringMap& map, const axo_xml::XmlNode& elem);
/// Marks the object as suspended when its form says so, unless only its owner is: it wakes with him.
void SetStatus(const axo_xml::Xml& form, const axo_xml::XmlNode& elem);

/// Text of a node of a reply; empty when there is none.
std::string Text(const axo_xml::Xml& reply, const std::string& xpath);
/// All fields of a form with their values, shown or hidden. A password's form names the place of what is stored.
StringMap FormValues(const axo_xml::Xml& form);
/// What a form lets choose for a field. Without such a choice it is empty, as with one of nothing.
StringVector Choices(const axo_xml::Xml& form, const std::string& field);
bool Offers(const axo_xml::Xml& form, const std::string& field, const std::string& choice);

/// Whether there is anything in that folder of a site. What comes into one that is empty needs the password that it
/// had.
bool HasFiles(const std::string& user, const std::string& site, const std::string& path);

/// Tells the one who restores what became of an object.
void AddError(backup2::BackupReport& report, const std::string& name, const std::string& func, const std::string& type,
              const StringMap& params = {});

/// Runs a step whose failure must not end the whole, and returns the failure as a reply with "/doc/error".
axo_xml::Xml Attempt(const std::function<void()>& step);

std::string AddressDigest(const std::string& address);
/// The digests of this server's addresses: a backup names none, but is known again on the server that made it.
StringSet GetHashedIps();

}  // namespace tvopriv_action_metadata
