#pragma once
#include <core/feature/catalog/catalog.h>

/// What the panel's modules have to do around a change of software. A module that isn't there has nothing to do.
namespace tvo_features::panel {

/// Takes all sites off the web servers; TakeUp brings them back.
void ShutSitesDown();

/// Tells the modules of the packages that have come or gone, starts the panel anew, and has it fill the daemons that
/// are `on`. Every step is tried; the result tells of those that failed.
StringVector TakeUp(const Catalog& catalog, const StringSet& changed, const StringSet& on);

/// Has "Problems" say what went wrong where nobody waits for the end; nothing, and it is over.
void Tell(const StringVector& failures);

}  // namespace tvo_features::panel
