#pragma once
#include <tvocommonbase/datapass/pass.h>
#include <tvocommonbase/datapass/tables.h>

#include <memory>
#include <string>
#include <vector>

/// The queue processor. All that it knows is in the tables, so a new panel goes on where a killed one was.
///
/// A queue:    processing -> done         it is committed some seconds before its end
///                        -> rollback -> failed, or cancelled
/// An action:  pending -> running -> prepared -> done
///                        ^     v
///                        retry          at a rollback: running, retry and prepared -> undone, or undo_failed
///
/// An action is "pending" until its step "new" has succeeded once; before that there is nothing to take back.
namespace datapass {

using QueuePtr = std::shared_ptr<DataPassQueueTable>;
using ActionPtr = std::shared_ptr<DataPassActionsTable>;
using TryPtr = std::shared_ptr<DataPassTrysTable>;

/// In the queue's order; the last one is the commit.
std::vector<ActionPtr> ActionsOf(const std::string& queue);
/// Without a record when the action wasn't tried yet.
TryPtr LastTry(const ActionPtr& action);
/// Adds what a step that is done has to tell, if anything, to what the transfer's page says of the object.
void Remark(const ActionPtr& action, const PassResult& result);
StringVector ActiveQueues();

/// The request of a step.
StringMap StepParams(const QueuePtr& queue, const ActionPtr& action, const std::string& dest);

/// Takes a queue one step further and commits what it has learned. One thread at a time may do so for a queue.
enum class Progress { GoOn, Wait, Ended };
Progress Advance(const std::string& queue);

// For the module's constructor.
void MakeWorkers();
void MakeSteps();
void MakePages();

}  // namespace datapass
