#pragma once
#include <libaxo/axoproc.h>

namespace backup2 {

/// Seconds that a server may keep us waiting without anything happening. It can be a customer's own, and others wait
/// behind him.
int Patience();

/// Starts a program that copies, waits for its end and returns its exit status. One that reads and writes nothing for
/// that long is killed: -1. Its streams must not be pipes of this process.
int RunPatiently(axo_proc::Execute& program);

}  // namespace backup2
