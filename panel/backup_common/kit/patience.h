#pragma once
#include <libaxo/axoproc.h>

namespace backup2 {

/// Seconds that a server, or a process that runs as a customer, may keep us waiting without anything happening. He can
/// halt it, and others wait behind him.
int Patience();

/// Starts a program that copies, waits for its end and returns its exit status. One that reads and writes nothing for
/// that long is killed: -1. Its streams must not be pipes of this process.
int RunPatiently(axo_proc::Execute& program);

}  // namespace backup2
