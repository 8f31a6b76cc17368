#pragma once
#include <libaxo/axoxml.h>

namespace migrate {

/// Removes the system users that Sendmail and Postfix delivered to for the old panel. Their mail stays.
void DeleteVirtualUsers(const axo_xml::Xml& store);

/// Saves the old mail server's files beside themselves, as NAME.panvera4.bak, and empties them for the new one. A file
/// that was saved before is the new panel's own by now and stays as it is.
void EmptyMailFiles(const axo_xml::Xml& store);

}  // namespace migrate
