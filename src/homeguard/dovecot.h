#pragma once
#include <sys/types.h>

/// Dovecot's deliveries.
namespace homeguard {

/// It delivers mail as each box's owner, who can make that wait: by a lock, or by a lease on the box's files. Such
/// deliveries leave the others places, and one too many ends. The panel waits for them by their places; what looks for
/// room in a box has its own, and keeps them for a minute.
void TakeDelivery(uid_t uid);

/// Has a delivery to one box work as its owner for good. He can change his box's index so that Dovecot overwrites its own
/// memory with what he likes, and it must not become root again behind that. False for all other processes.
bool StaysWith(uid_t uid);

/// Root's connection stays open by which Dovecot asks for its settings, and so for the private keys of all domains.
void LeaveSettings();

/// What a delivery doesn't find. Dovecot follows the compiled form of a box's sorting rules blindly, and can become
/// root again: by one that the owner has made himself he would lead it anywhere. Without it the rules are compiled for
/// each letter. An administrator's, for all boxes, count: no delivery could write them anew. And for its statistics it
/// would be root for a moment when a letter is saved, and lose its place to another delivery: the mail server would send
/// the letter once more.
bool IsHidden(const char* path);

}  // namespace homeguard
