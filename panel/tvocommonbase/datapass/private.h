#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <optional>
#include <string>

namespace datapass {

extern axo_log::Module logger;

/// The problem that a transfer has failed; its id is the domain.
inline constexpr char FailedProblem[] = "datapass_failed";

/// Where the requests of steps come from.
inline constexpr char EngineAddress[] = "datapass.try";

/// A failed step as it reaches its caller.
inline axo_err::Error StepError(const std::string& message, const StringMap& params) {
  axo_err::Error error("datapass_spec", message, str::Join(params, "\n"));
  for (const auto& [name, value] : params)
    if (name != "object" && name != "value") error.add_param(name, value);
  return error;
}

/// Whether a path is the root or lies below it.
inline bool IsWithin(const std::string& path, const std::string& root) {
  return (path + "/").starts_with(root + "/");
}

void OpenDatabase();
/// The condition that a queue is active; the prefix names its table.
std::string IsActiveSql(const std::string& prefix = {});
/// The column "hint" of a query in one text; nothing when there is no row.
std::optional<std::string> Hints(const std::string& sql);
/// Throws "object_in_pass" when an active queue has an object with that key.
void RefuseInPass(const std::string& type, const std::string& key);

/// Whether this panel takes requests. A client that finds none would start another, also while this one ends.
bool IsServing();

/// How long ago a queue was committed.
int SecondsSinceCommit(const std::string& queue);

/// The name of the setting by which the panel's database knows that a queue is committed. Its text lists the folders
/// that stand shut since.
std::string CommitMark(const std::string& queue);

/// For the commit, which has set that mark.
void NoteShutFolders(const std::string& queue);
/// Gives those that still stand in the old owner's home their former mode back. A failure is only logged.
void OpenShutFolders(const std::string& queue, const std::string& old_owner);

/// The repair after a kill in the commit of a queue, or behind it. Its note has this kind.
inline constexpr char CommitNote[] = "datapass";
void RepairFiles(const std::string& queue, const StringMap& facts);

}  // namespace datapass
