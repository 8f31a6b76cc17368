#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axoxml.h>

#include "done.h"

/// What the import makes after the store's plain rows. Each reports what fails, and returns how much that was.
namespace migrate {

/// Mail domains, boxes with their letters, and what belongs to them. Throws when the letters have to be converted and
/// there is no converter.
int EmailRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done);
/// The theme's images.
int BrandRestore(Done& done);
/// Whom the old panel allowed or denied a function.
int UserRightsRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done);
/// Plans of the older backups, whose storages stand by then.
int BackupRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done);

}  // namespace migrate
