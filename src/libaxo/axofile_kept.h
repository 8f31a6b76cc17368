#pragma once
#include <libaxo/axotypes.h>

#include <functional>
#include <map>
#include <mutex>
#include <string>

namespace axo_file {

/// What files, and folders with all in them, look like now: any change of one gives another text. Links are followed,
/// but for those to folders within a folder. Empty while a change is so fresh that the next one could look the same.
std::string Stamp(const StringVector& paths);

/// The answers of a slow program, each for as long as the files that it was made from stay as they are:
///
///   static axo_file::Kept answers;
///   return answers.Get("packages", {"/var/lib/dpkg/status"}, [](std::string& answer) {
///     axo_proc::Execute program("packages", axo_proc::Execute::OutPipe);
///     answer = program.Str();
///     return program.Result() == 0;
///   });
///
/// Any thread may ask.
class Kept {
 public:
  /// False when this answer is not to be kept.
  using Ask = std::function<bool(std::string& answer)>;
  std::string Get(const std::string& question, const StringVector& sources, const Ask& ask);

 private:
  struct Answer {
    std::string stamp, text;
  };
  std::mutex mutex_;  // guards the answers; free while one is made
  std::map<std::string, Answer> answers_;
};

}  // namespace axo_file
