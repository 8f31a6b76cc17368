#pragma once
#include <string>

/// Waits for the end of a task, named by its path below var/run; it may be queued only later. 0 seconds is no limit.
/// The answer is the program's exit status: 0 after a success, 1 after a failure or when the time is over.
int WaitForComplete(const std::string& task, int seconds, bool limited);
