#pragma once
#include <libaxo/axoxml.h>

#include <string>

namespace tvo_api {
class Session;
}

/// What modules answer to the backup, which asks with "backup.list" what there is and has it restored by
/// "restore.TYPE".
namespace backup_list {

/// Adds a part of an object to the list, and returns its description, to which more can be added.
axo_xml::XmlNode AddPart(tvo_api::Session& ses, const std::string& type, const std::string& name,
                         const std::string& part);

/// Adds the values of the object's form, and its password as the list of its kind gives it to the panel itself. `row`
/// is the object's name in that list. What the form calls its home is the part's path.
void AddData(tvo_api::Session& ses, const axo_xml::XmlNode& part, const std::string& form, const axo_xml::XmlNode& row);

/// Makes the request's "file" the settings of an account of that level, and answers "rights" when they say what he may
/// open, or did so before.
void TakeSettings(tvo_api::Session& ses, bool of_admin);

/// Sends an account's or a preset's form with the request's parameters, and returns the answer. Nobody gets more by it
/// than the administrator "owner" could give; without one the panel itself answers for it.
axo_xml::Xml Restore(tvo_api::Session& ses, const std::string& form);

}  // namespace backup_list
