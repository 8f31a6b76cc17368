#include "run.h"

#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <sys/mman.h>

#include <algorithm>
#include <ostream>

namespace tvo_features {
namespace {

axo_log::Module logger("feature", "panvera");

constexpr size_t LinesShown = 15;

/// Takes what a program prints. The end of a pipe would never come while a daemon has inherited it.
class Sink {
 public:
  Sink() : file_(memfd_create("output", MFD_CLOEXEC)) {
    if (!file_) throw axo_err::System("memfd_create", errno);
  }
  const ResHandle& Handle() const { return file_; }
  std::string Text() const { return axo_file::Read("/proc/self/fd/" + std::to_string(file_.fd())); }

 private:
  ResHandle file_;
};

/// What apt and dpkg say of every package would push the reason of a failure out of sight.
bool IsProgress(const std::string& line) {
  const char* const starts[] = {"(Reading ",  "Reading ",   "Building ",   "Get:",      "Selecting ",
                                "Preparing ", "Unpacking ", "Setting up ", "Removing ", "Processing triggers "};
  return std::ranges::any_of(starts, [&](const char* start) { return line.starts_with(start); });
}

std::string LastLines(const std::string& text) {
  auto lines = str::Split<StringList>(str::Replace(text, "\r", "\n"), "\n");
  lines.remove_if(IsProgress);
  while (lines.size() > LinesShown) lines.pop_front();
  return str::Join(lines, "\n");
}

}  // namespace

std::string Run(const StringVector& argv, const std::string& trouble, const std::string& input) {
  AXO_LOG(logger, INFO, "%s", str::Join(argv, " ").c_str());
  const Sink out, err;
  axo_proc::Execute program(argv, axo_proc::Execute::InPipe);
  program.RedirectOutTo(out.Handle()).RedirectErrTo(err.Handle()).In() << input;
  program.CloseIn();
  const int status = program.Result();
  const std::string complaints = err.Text();
  if (!complaints.empty()) AXO_LOG(logger, INFO, "%s", complaints.c_str());
  if (status == 0) return out.Text();
  throw Failure(trouble + "\n" + (complaints.empty() ? "Exit status " + str::Str(status) : LastLines(complaints)));
}

}  // namespace tvo_features
