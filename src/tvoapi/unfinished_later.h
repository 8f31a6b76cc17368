#pragma once
#include <libaxo/axotypes.h>

/// What is left of a change (see unfinished.h) because another server was down when it was due.
namespace tvo_api {

/// For a job that fails in its commit: the notes of these kinds outlast the thread's work.
void KeepUnfinished(const StringSet& kinds);

/// Works off all such notes whose work has ended, each as a unit of work of its own. Those that fail stay for the next
/// call. For a thread that has changed nothing yet, once the panel has started.
void RetryUnfinished(const StringSet& kinds);

}  // namespace tvo_api
