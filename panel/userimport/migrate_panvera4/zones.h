#pragma once
#include <libaxo/axoxml.h>

namespace migrate {

/// Moves the store's zones from BIND's main file, where the old panel kept them, to the one that the new panel reads.
/// BIND serves what it has served before; where that can't be had, both files stay as they are.
void MoveZones(const axo_xml::Xml& store);

}  // namespace migrate
