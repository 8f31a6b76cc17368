#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axoxml.h>

#include "done.h"

/// What the import makes after the store's plain rows. Each reports what fails, and returns how much that was.
namespace migrate {

/// Whom the old panel allowed or denied a function.
int UserRightsRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done);

}  // namespace migrate
