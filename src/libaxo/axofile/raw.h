#pragma once
#include <dirent.h>
#include <libaxo/axofile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

/// What the file functions by path and those below an open folder share.
namespace axo_file::raw {

/// Owns a descriptor that nobody else sees, for less than a ResHandle costs.
class Descriptor {
 public:
  explicit Descriptor(int fd) : fd_(fd) {}
  ~Descriptor() {
    if (fd_ != -1) close(fd_);
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;

  explicit operator bool() const { return fd_ != -1; }
  int get() const { return fd_; }
  /// False when the system could only now tell that the content did not reach the disk, as network file systems do.
  bool Close() { return close(std::exchange(fd_, -1)) == 0; }

 private:
  int fd_;
};

/// The error of a system call that has just failed, with its number as "fserr".
Fail Failed(const std::string& object, const std::string& value);
Fail Failed(const std::string& object);

/// False with errno when not all of it was written.
bool WriteAll(int fd, std::string_view text);
/// Appends what follows the descriptor's offset. False with errno when it can't be read to the end. One with more than
/// `most` bytes costs no more memory than that: for files whose owner can make them grow after their size was looked at.
bool ReadAll(int fd, std::string& text, size_t most = PTRDIFF_MAX);

/// Copies what follows the offset of `from`. A thread that was asked to stop stops between pieces.
enum class CopyResult { Done, CantRead, CantWrite };
CopyResult CopyContent(int from, int to);

/// The names in a folder, with a reading position of its own.
class Entries {
 public:
  explicit Entries(DIR* stream) : stream_(stream) {}
  /// For a folder that stays the caller's.
  explicit Entries(int folder);
  ~Entries() {
    if (stream_) closedir(stream_);
  }
  Entries(const Entries&) = delete;
  Entries& operator=(const Entries&) = delete;

  explicit operator bool() const { return stream_ != nullptr; }
  int fd() const { return dirfd(stream_); }
  /// Null at the end, with errno 0, and after an error.
  const char* Next();

 private:
  DIR* stream_;
};

inline bool IsSame(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

/// Removes an entry of a folder, and with `recursive` all below it, following no link. Nothing there is no error.
/// False with errno, and with the path of what could not be removed when a place for it is given.
bool Remove(int folder, const std::string& name, bool recursive, std::string* failed = nullptr);

/// Makes a pipe, device or socket like another one, whatever a user puts in its place meanwhile. False with errno.
bool MakeSpecial(int folder, const std::string& name, const struct stat& like);

/// Copies for a move: everything, times and special files too. Throws as Copy does.
void CopyWhole(const std::string& source, const std::string& target);

}  // namespace axo_file::raw
