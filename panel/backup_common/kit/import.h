#pragma once
#include <libaxo/axotypes.h>

#include <cstddef>
#include <cstdint>
#include <fstream>
#include <functional>
#include <string>

/// Backups from other panels.
namespace backup2 {

/// For what a stranger's panel answers to a log-in.
inline constexpr int LoginPatience = 45;  // seconds
inline constexpr std::size_t LargestLogin = 1 << 20;

/// Logs in on another panel of this kind as its administrator, and from there as a user. Returns his session; an empty
/// one when the panel doesn't give it. Errors that it answers are thrown.
std::string Authorize(const std::string& url, const std::string& admin, std::string password, const std::string& user);

/// What an import may still store in a folder. A disk that is full to its end stops more than imports.
std::uintmax_t RoomIn(const std::string& folder);

/// A file for what another server sends, perhaps without end. It fails once there is no such room left: some come at a
/// time, and others write to the disk too. And when it has become larger than `most`.
class Incoming : private std::filebuf, public std::ostream {
 public:
  explicit Incoming(const std::string& path, std::uintmax_t most = UINTMAX_MAX);

 private:
  std::streamsize xsputn(const char* from, std::streamsize size) override;

  const std::string path_;
  const std::uintmax_t most_;
  std::uintmax_t written_ = 0;
};

/// Fetches the backup of whoever `log_in` gives a session of another panel. It is called twice: the first session may
/// be too old when the other panel has put the backup together. False when there is none; a failed download throws
/// "backup2_admin_load" and leaves no file, also when the disk would be full, or the backup is larger than `most`.
bool FetchBackup(const std::string& url, const std::function<std::string()>& log_in, const std::string& file,
                 std::uintmax_t most = UINTMAX_MAX);

/// The same for one of its users.
bool FetchRemoteManager(const std::string& url, const std::string& admin, const std::string& password,
                        const std::string& user, const std::string& file);

/// The programs that read backups of other makers, by the panel's name.
StringMap GetExternalConvertors();

}  // namespace backup2
