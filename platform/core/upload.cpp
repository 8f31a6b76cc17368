#include "upload.h"

#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <sys/socket.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace core {
namespace {

axo_log::Module logger("server", "core");

// What uploads leave free for everybody else: a twentieth of the disk, but not more than that.
constexpr size_t Reserve = 1 << 30;

}  // namespace

Upload::State Upload::Take(int socket) {
  try {
    if (!file_) Open();
    state_ = HasSpace() ? Receive(socket) : NoSpace;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "An upload can't be stored: %s", error.what());
    state_ = NoSpace;
  }
  return state_;
}

void Upload::Open() {
  const axo_file::Tmp name("tmp/upload");
  file_ = open(name.path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
  if (!file_) throw axo_file::Fail("open_w", name.path);
}

Upload::State Upload::Receive(int socket) {
  if (!Store(begin_.data(), std::min(begin_.size(), size_))) return NoSpace;
  begin_.clear();
  char buffer[65536];
  // After a while others have their turn.
  for (int pieces = 0; stored_ < size_ && pieces < 256; ++pieces) {
    const ssize_t got = recv(socket, buffer, std::min(sizeof(buffer), size_ - stored_), 0);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0 && errno == EAGAIN) return More;
    if (got <= 0) return Cut;
    if (!Store(buffer, static_cast<size_t>(got))) return NoSpace;
  }
  return stored_ < size_ ? More : Complete;
}

// For all that is still to come.
bool Upload::HasSpace() const {
  struct statvfs disk {};
  if (fstatvfs(file_, &disk)) throw axo_err::System("fstatvfs", errno);
  const size_t reserve = std::min(disk.f_blocks * disk.f_frsize / 20, Reserve);
  return disk.f_bavail * disk.f_frsize >= size_ - stored_ + reserve;
}

bool Upload::Store(const char* data, size_t size) {
  while (size) {
    const ssize_t written = write(file_, data, size);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    data += written;
    size -= static_cast<size_t>(written);
    stored_ += static_cast<size_t>(written);
  }
  return true;
}

tvo_api::Body Upload::Result() const {
  if (state_ == NoSpace) throw axo_err::Error("connection", "no_space");
  return {file_, stored_};
}

}  // namespace core
