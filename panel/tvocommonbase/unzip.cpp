/*
 * Unpacks an archive by running the external unzip program twice: first into a pipe, where the
 * bytes are only counted, then into the folder if the count stayed within the limit. Afterwards it
 * walks the folder and takes permission bits away.
 */
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <tvocommonbase/unzip.h>

#include <filesystem>

namespace tvo_api {
namespace {

using axo_proc::Execute;
namespace fs = std::filesystem;

constexpr int Patience = 10 * 60;  // seconds
constexpr int64_t MostBytes = int64_t(2) << 30;

// An archive can lie about its size, so it is unpacked once to nowhere.
bool FitsOnDisk(const std::string& unzip, const std::string& archive) {
  Execute trial({unzip, "-p", archive}, Execute::OutPipe);
  trial.SetTimeout(Patience);
  std::string buffer(1 << 16, '\0');
  // The total is checked after each read, so an endless stream is cut off at most one buffer of 64
  // KiB past the limit.
  for (int64_t total = 0; trial.Out();) {
    total += trial.Out().read(buffer.data(), buffer.size()).gcount();
    if (total <= MostBytes) continue;
    trial.Terminate();
    return false;
  }
  return trial.Result() == 0;
}

}  // namespace

void Unzip(const std::string& archive, const std::string& folder) {
  const std::string unzip = axo_file::GetFullPath("unzip");
  if (unzip.empty()) throw axo_err::Error("unzip_path");
  if (!FitsOnDisk(unzip, archive) ||
      Execute({unzip, "-q", archive, "-d", folder}, 0).SetTimeout(Patience).Result() != 0)
    throw axo_err::Error("unzip_proc");
  using enum fs::perms;
  // Changing permissions follows links, so without this test a link could change a file outside
  // the folder.
  for (const auto& entry : fs::recursive_directory_iterator(folder))
    if (!entry.is_symlink())
      fs::permissions(entry, group_write | others_write | set_uid | set_gid, fs::perm_options::remove);
}

}  // namespace tvo_api
