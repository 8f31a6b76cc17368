#pragma once
#include <backup/engine/data.h>
#include <backup/engine/plan.h>
#include <libaxo/axoxml.h>

#include <list>

namespace backup_runner {

/// The items of a reply of "backup.list" that a plan saves. Each has the paths that are saved or left out of it: what
/// the plan's rules say, and the folders of the items inside it, which have archives of their own.
///
/// A rule takes what it names and all that lies in it. The last one that fits decides, and one for something inside
/// comes after one for what is around it. A rule with a path decides about that path alone.
std::list<backup_engine::backup_system::Data> Select(const axo_xml::Xml& list, const backup_engine::Plan& plan);

}  // namespace backup_runner
