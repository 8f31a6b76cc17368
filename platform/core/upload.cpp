#include "upload.h"

#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <sys/socket.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

namespace core {
namespace {

axo_log::Module logger("server", "core");

std::atomic<size_t> stored_by_all{0};

}  // namespace

Upload::~Upload() {
  stored_by_all -= stored_;
}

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

// For all that is still to come. Anybody may send something, before he is known: all uploads together leave half of the
// free space to others. What is kept of one is stored a second time, too.
bool Upload::HasSpace() const {
  struct statvfs disk {};
  if (fstatvfs(file_, &disk)) throw axo_err::System("fstatvfs", errno);
  const size_t taken = stored_by_all;
  return taken + size_ - stored_ <= (disk.f_bavail * disk.f_frsize + taken) / 2;
}

bool Upload::Store(const char* data, size_t size) {
  while (size) {
    const ssize_t written = write(file_, data, size);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    data += written;
    size -= static_cast<size_t>(written);
    stored_ += static_cast<size_t>(written);
    stored_by_all += static_cast<size_t>(written);
  }
  return true;
}

tvo_api::Body Upload::Result() const {
  if (state_ == NoSpace) throw axo_err::Error("connection", "no_space");
  return {file_, stored_};
}

}  // namespace core
