#pragma once
#include <libaxo/axotypes.h>

/// System packages. Daemons that come with them stay down, and nothing is purged: settings and data stay on the disk.
/// Failures are thrown as Failure.
namespace tvo_features::apt {

/// Done in one run of apt, so that what needs "some mail server" stays while one takes the place of another.
struct Order {
  StringSet install;
  StringSet remove;
};

/// Returns when no other program is at the server's packages, such as the nightly upgrade. Throws after ten minutes.
void AwaitTurn();

/// Finishes what an interrupted run has left, as far as that goes.
void Repair();

/// Downloads all that the order takes, and returns the names of what it would install. Changes nothing.
/// Refuses an order that would remove more than it names; only what belongs to one of the `rivals`, and stands in the
/// way of the new packages, may go too.
StringSet Prepare(const Order& order, const StringSet& rivals);

void Apply(const Order& order);

/// What was here before as a part of something else doesn't go with that any more.
void Keep(const StringSet& debs);

}  // namespace tvo_features::apt
