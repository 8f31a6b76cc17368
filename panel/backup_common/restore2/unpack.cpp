#include "unpack.h"

#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <stdexcept>

namespace restore2 {
namespace {

/// A user can halt what runs as him. He must not hold up the restores of the others.
constexpr std::int64_t LongestRun = 48 * 60 * 60;
constexpr std::int64_t LeastSpeed = 1'000'000;  // bytes a second, which a very large backup may need beyond that
constexpr std::chrono::minutes LongestEnd{15};  // when all has come
/// What is kept of its words: he can write there too.
constexpr size_t LongestText = 1 << 16;
constexpr size_t MostCut = 10'000;

}  // namespace

Unpacker::Unpacker(const std::string& user, const std::string& folder, Trust trust, std::int64_t size,
                   const std::string& umask, bool keep) {
  StringVector line{"sh",
                    "-c",
                    "umask \"$0\"; exec \"$@\"",
                    umask,
                    "tar",
                    "-xvC",
                    folder,
                    "--keep-directory-symlink",
                    "--warning=no-timestamp",
                    "-f",
                    "-"};
  if (trust == Ours) line.push_back("-p");
  if (trust == Foreign) line.insert(line.end(), {"--no-same-owner", "--no-same-permissions"});
  if (keep) line.push_back("--skip-old-files");
  axo_proc::Pipe pipe;
  tar_ = axo_proc::Execute(line, axo_proc::Execute::OutAndErr);
  if (user != "root") tar_.SetUser(user);
  const auto seconds = std::min(LongestRun + size / LeastSpeed, 30 * LongestRun);  // a stranger may have told the size
  tar_.SetTimeout(static_cast<int>(seconds)).SetEnv({{"LANG", "C.UTF-8"}}).RedirectInTo(pipe.move_read_side()).Run();
  in_ = pipe.move_write_side();
  output_ = std::async(std::launch::async, Read, std::ref(tar_.Out()));
}

Unpacker::Output Unpacker::Read(std::istream& output) {
  Output result;
  std::string last;
  const auto add = [](std::string& text, const std::string& line) {
    if (text.size() + line.size() < LongestText) text += line + "\n";
  };
  for (std::string line; axo_stream::GetLine(output, line);) {
    if (!line.starts_with("tar: ")) {
      last = line;  // it is written now
      continue;
    }
    line.erase(0, 5);
    if (line.ends_with(": skipping existing file")) {
      last.clear();
      continue;
    }
    const size_t name = std::min(line.rfind(": Cannot "), line.rfind(": Wrote only "));
    const bool ended = line.starts_with("Unexpected EOF") && !last.empty();
    if (name != std::string::npos || ended) {
      const std::string file = ended ? last : line.substr(0, name), why = ended ? "" : line.substr(name);
      add(result.failed, file);
      const bool cut = ended || why.starts_with(": Wrote only ") || why.starts_with(": Cannot write");
      if (cut && result.cut.size() < MostCut) result.cut.insert(file);
    } else if (!line.starts_with("Exiting with failure")) {
      add(result.said, line);
    }
  }
  return result;
}

std::string Unpacker::Finish(bool whole) {
  // Only then: in a file that was cut off it would be taken for content.
  if (whole) axo_file::raw::WriteAll(in_, std::string(1024, '\0'));
  in_.Close();
  if (output_.wait_for(LongestEnd) == std::future_status::timeout) kill(tar_.Pid(), SIGKILL);
  const Output output = output_.get();
  cut_ = output.cut;
  if (tar_.Result() == 0) return {};
  if (whole && output.failed.empty())
    throw std::runtime_error("The files can't be unpacked. " + str::Trim(output.said));
  return output.failed;
}

}  // namespace restore2
