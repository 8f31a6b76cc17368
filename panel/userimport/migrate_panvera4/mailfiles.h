#pragma once
#include <libaxo/axoxml.h>

namespace migrate {

/// Saves the old mail server's files beside themselves, as NAME.panvera4.bak, and empties them for the new one. A file
/// that was saved before is the new panel's own by now and stays as it is.
void EmptyMailFiles(const axo_xml::Xml& store);

}  // namespace migrate
