#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <sys/file.h>

#include <cerrno>

namespace axo_file {

namespace {

axo_log::Module logger("libaxo", "core");

// The locked file, if it still stands at the path: it may have been replaced while we waited. An empty handle with
// `busy` set: somebody else holds the lock.
ResHandle LockOnce(const std::string& path, int operation, bool& busy) {
  ResHandle handle(open(path.c_str(), O_RDWR | O_CREAT, 0640));
  if (!handle) throw Lock::LockFail("open_w", path);
  int result;
  do result = flock(handle, operation);
  while (result != 0 && errno == EINTR);
  busy = result != 0 && errno == EWOULDBLOCK;
  if (busy) return {};
  if (result != 0) throw Lock::LockFail("lock", path);
  struct stat locked, there;
  if (fstat(handle, &locked) == 0 && stat(path.c_str(), &there) == 0 && raw::IsSame(locked, there)) return handle;
  AXO_LOG(logger, EXT, "File '%s' was removed while we have been waiting for a lock", path.c_str());
  return {};
}

}  // namespace

Lock& Lock::DoLock(const std::string& path, bool exclusive) {
  Release();
  for (bool busy; !handle_;) handle_ = LockOnce(path, exclusive ? LOCK_EX : LOCK_SH, busy);
  return *this;
}

bool Lock::TryLock(const std::string& path, bool exclusive) {
  Release();
  for (int attempt = 0; attempt < 100; ++attempt) {
    bool busy;
    handle_ = LockOnce(path, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB, busy);
    if (handle_ || busy) return handle_;
  }
  AXO_LOG(logger, WARNING, "Too many lock attemps for '%s'", path.c_str());
  return false;
}

Lock& Lock::DoLockWithTimeout(const std::string& path, bool exclusive, unsigned timeout, unsigned step) {
  for (unsigned elapsed = 0; !TryLock(path, exclusive); elapsed += step) {
    if (elapsed >= timeout) throw LockFail("lock", path);
    axo_proc::Sleep(step * 1000UL);
  }
  return *this;
}

Lock& Lock::Release() {
  handle_.Close();
  return *this;
}

Lock& Lock::Write(const std::string& text) {
  axo_err::Assert(handle_, "try to write to dummy lock");
  // Cut last: a process that is killed here must not leave an empty file, which means something else.
  if (lseek(handle_, 0, SEEK_SET) != 0 || !raw::WriteAll(handle_, text) ||
      ftruncate(handle_, static_cast<off_t>(text.size())) != 0)
    throw LockFail("lock_write");
  return *this;
}

Lock& Lock::Append(const std::string& text) {
  axo_err::Assert(handle_, "try to write to dummy lock");
  const off_t end = lseek(handle_, 0, SEEK_END);
  if (end != -1 && raw::WriteAll(handle_, text)) return *this;
  // A part of it would stand before what is added next.
  [[maybe_unused]] const int cut = end == -1 ? 0 : ftruncate(handle_, end);
  throw LockFail("lock_write");
}

std::string Lock::Read() {
  axo_err::Assert(handle_, "try to read from dummy lock");
  std::string text;
  if (!raw::ReadAll(handle_, text)) throw LockFail("lock_read");
  return text;
}

}  // namespace axo_file
