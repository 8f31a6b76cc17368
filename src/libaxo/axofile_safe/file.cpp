/*
 * Locks, reads, writes and links a file that is already open. Content goes through the descriptor,
 * and Read, Write and Append each set its offset themselves; folder() and MkHardLink work from the
 * folder in which the file was opened.
 */
#include <fcntl.h>
#include <libaxo/axofile_safe/internal.h>
#include <sys/file.h>

#include <cerrno>

namespace axo_file::safe {

Folder File::folder() const {
  return Folder(folder_, "");
}
axo_file::Info File::Info() const {
  return axo_file::Info(handle_.fd());
}

std::string File::RealName() const {
  // Read and Write call this for their error messages, so a folder that can't be found any more
  // must not raise an error of its own.
  try {
    return ConcatPath(folder().RealName(), name_);
  } catch (const Fail&) {
    return name_;
  }
}

bool File::Lock(int flags) const {
  const int operation = (flags & Exclusive ? LOCK_EX : LOCK_SH) | (flags & NoWait ? LOCK_NB : 0);
  int result;
  do result = flock(handle_, operation);
  while (result != 0 && errno == EINTR);
  if (result != 0 && errno != EWOULDBLOCK) throw Fail("lock", name_);
  // False only when NoWait was given and somebody else holds the lock.
  return result == 0;
}

void File::Unlock() const {
  flock(handle_, LOCK_UN);
}

void File::Release() {
  *this = File();
}

void File::Set(const Attrs& attrs) const {
  if (handle_) attrs.Set(handle_);
}

std::string File::Read(std::size_t largest) const {
  std::string content;
  if (handle_ && (lseek(handle_, 0, SEEK_SET) != 0 || !raw::ReadAll(handle_, content, largest)))
    throw Fail("read", RealName());
  return content;
}

void File::Write(const std::string& data) const {
  // The file is changed in place and keeps its inode and links. Three bytes over ten: it is cut to
  // three, then these are overwritten.
  Truncate(data.size());
  if (lseek(handle_, 0, SEEK_SET) != 0 || !raw::WriteAll(handle_, data)) throw raw::Failed("write", RealName());
}

void File::Append(const std::string& data) const {
  axo_err::Assert(handle_, "Bad file handle");
  if (lseek(handle_, 0, SEEK_END) == -1 || !raw::WriteAll(handle_, data)) throw raw::Failed("write", RealName());
}

void File::Truncate(long length) const {
  axo_err::Assert(handle_, "Bad file handle");
  if (ftruncate(handle_, length) != 0) throw Fail("truncate");
}

void File::MkHardLink(const Folder& to, const std::string& name) const {
  const std::string source = Name(name_), target = name.empty() ? source : CheckName(name);
  const bool made = linkat(folder_, source.c_str(), to.fd(), target.c_str(), 0) == 0;
  if (!made && errno != EEXIST) throw Fail("create", target);
  // linkat goes by name, so the result is compared with the open file. A link to it that existed
  // before counts as success.
  if (to.Info(target).IsSame(Info())) return;
  if (!made) throw Fail("create", target);
  to.Remove(target, false);  // somebody has put another file under our name
  throw Fail("badfile", target);
}

}  // namespace axo_file::safe
