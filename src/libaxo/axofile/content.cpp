/*
 * Reads and writes whole files. Write and Append change the existing file in place through Put,
 * while Create and Replace also wait until the data is on disk. Replace fills a temporary file
 * first and moves it over the target last, so a failure before the move leaves the old content
 * untouched.
 */
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axothread_state.h>
#include <unistd.h>

#include <cerrno>

namespace axo_file {

namespace {

// The mode is an open flag, O_TRUNC or O_APPEND, not permissions; those are 0666 less the umask.
// Close is checked because some file systems report a failed write only then.
void Put(const std::string& path, const std::string& content, int mode) {
  raw::Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | mode, 0666));
  if (!file) throw Fail("open_w", path);
  if (!raw::WriteAll(file.get(), content) || !file.Close()) throw Fail("write", path);
}

/// What was there before may go next, and a loss of power must not take both.
bool PutOnDisk(raw::Descriptor& file, const std::string& content) {
  return raw::WriteAll(file.get(), content) && fdatasync(file.get()) == 0 && file.Close();
}

}  // namespace

std::string Read(const std::string& path) {
  axo_thread::SetStateC("file.read");
  const raw::Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw Fail("open_r", path);
  std::string content;
  // A process has no files any more once it has ended, even if they were open.
  if (!raw::ReadAll(file.get(), content) && errno != EISDIR && errno != ESRCH) throw raw::Failed("read", path);
  return content;
}

// A missing file gives an empty string, but one that can't be opened still throws. A link to
// nowhere exists for this check, so it throws too.
std::string ReadAny(const std::string& path) {
  return Exists(path) ? Read(path) : "";
}

std::string ReadE(const std::string& path) noexcept {
  try {
    return ReadAny(path);
  } catch (...) {
    return "";
  }
}

void Write(const std::string& path, const std::string& content) {
  axo_thread::SetStateC("file.write");
  Put(path, content, O_TRUNC);
}

void Append(const std::string& path, const std::string& content) {
  axo_thread::SetStateC("file.append");
  Put(path, content, O_APPEND);
}

void Create(const std::string& path, const std::string& content, const Attrs* attrs) {
  raw::Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file) throw Fail("open_w", path);
  // Attributes come before content: until then the file is 0600, so nobody else can read the text
  // under the wrong permissions.
  if (attrs) attrs->Set(file.get());
  if (!PutOnDisk(file, content)) throw Fail("write", path);
}

void Replace(const std::string& path, const std::string& content, const Attrs* attrs) {
  // The temporary name is built from the target's own folder, because a rename can't cross file
  // systems.
  Tmp fresh(ConcatPath(SplitPath(path).first, ".new"));
  raw::Descriptor file(open(fresh.path.c_str(), O_WRONLY | O_CLOEXEC));
  if (!file) throw Fail("open_w", fresh.path);
  if (!PutOnDisk(file, content)) throw Fail("write", fresh.path);
  if (attrs) attrs->SafeSet(fresh.path);
  Move(fresh.path, path);
  fresh.keep = true;
}

// A length beyond the end makes the file longer and fills the gap with zero bytes.
void Truncate(const std::string& path, std::int64_t length) {
  if (truncate(path.c_str(), length) != 0) throw Fail("truncate", path);
}

}  // namespace axo_file
