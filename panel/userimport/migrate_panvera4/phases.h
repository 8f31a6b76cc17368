#pragma once
#include <libaxo/axotypes.h>

/// The four commands, in their order. Each can be cut off at any moment and started again.
namespace migrate {

/// Reads the old panel into the store, and writes the list of packages that take its place. Refuses once the old panel
/// has given up its sites: the store is their only list then.
void PrepareImport(const StringSet& options);
/// Lets the old panel give up its sites, and installs the packages. Refuses without a store.
void PrepareServer();
/// Makes in the panel what the store holds. What fails is reported, and the rest goes on. A later import of the same
/// store makes only what is missing.
void DoImport();
/// Retires the old panel.
void FinishAxo4();

}  // namespace migrate
