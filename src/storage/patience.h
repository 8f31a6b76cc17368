#pragma once
#include <libaxo/axoproc.h>

#include <string>

namespace backup2 {

/// Seconds that a server, or a process that runs as a customer, may keep us waiting without anything happening. He can
/// halt it, and others wait behind him.
int Patience();

/// Starts a program that copies, waits for its end and returns its exit status. One that reads and writes nothing for
/// that long is killed: -1. So is one that has nearly filled the disk of `target`. Its streams must not be pipes of
/// this process.
int RunPatiently(axo_proc::Execute& program, const std::string& target = {});

}  // namespace backup2
