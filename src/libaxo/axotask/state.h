#pragma once
#include <string>
#include <utility>
#include <vector>

/// What starters, watchers and the runner of long tasks have in common: the files below var/run.
///
/// A queue is a folder there, the queue without a name is var/run itself. Each task that waits, runs or has failed has
/// a state file in it. Whoever changes anything holds the queue's lock; whoever runs a task holds its state file's
/// lock.
namespace axo_task {

std::string QueueDir(const std::string& queue);
/// The file that carries the queue's lock and names the tasks that run, one a line.
std::string QueueFile(const std::string& queue);

/// The text of a state file: a head of "key=value" lines, then sections with the program's arguments, environment and
/// result, each behind its name.
class StateText {
 public:
  explicit StateText(const std::string& text);

  /// Empty when there is none. Of several lines with one key the last one counts.
  std::string Get(const std::string& key) const;
  std::vector<std::string> GetAll(const std::string& key) const;
  /// Replaces the value where the key stands, or adds a line to the head.
  void Set(const std::string& key, const std::string& value);
  void Drop(const std::string& key);
  /// Orders the head by its keys, with the dependencies at its end.
  void Sort();
  /// The lines of a section, named with its brackets.
  std::vector<std::string> Section(const std::string& name) const;

  /// The whole text; a result that isn't empty is added as the last section.
  std::string Str(const std::string& result = {}) const;

 private:
  std::vector<std::pair<std::string, std::string>> head_;
  std::string sections_;
};

/// The head of a state file, however long its result is. Empty when there is no such file.
std::string ReadHead(const std::string& path);

enum class Owner {
  None,    // nobody runs the task
  Runner,  // a runner has it
  Orphan,  // its runner died, but the program that it started goes on
};
/// Who has a task. It tries the state file's lock, so the caller holds the queue's.
Owner FindOwner(const std::string& path);

/// Stops a task's program with all that it has started, by force after so many seconds.
void StopProgram(const std::string& path, int timeout);

/// Records that a task has failed which nobody runs any more; the caller holds the queue's lock.
void MarkFailed(const std::string& path, const std::string& result = {});
inline constexpr char Died[] = "Longtask process was killed or died";

/// Makes a file of content the task's state file; the caller holds the queue's lock. A task of that name that waits or
/// runs stays, and the answer is false; with `restart` it is stopped and replaced, and nobody sees it missing in
/// between. The file is gone afterwards. When it was gone before, the task has been placed already: starter and runner
/// both do it, so that it is done at once and also when one of them dies.
bool Place(const std::string& path, const std::string& content_file, bool restart);

/// Starts a runner for the task and those after it. Throws axo_err::Error "longtask" when it can't be started.
void StartRunner(const std::string& path, const std::string& content_file = {}, bool restart = false);

}  // namespace axo_task
