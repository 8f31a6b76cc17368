/*
 * Joins, splits and resolves paths and finds programs. GoodPath, SplitPath, Name and the Concat
 * functions work on the text alone, while Resolve asks the file system and carries RealPath and
 * IsChild. Resolve accepts paths whose last parts don't exist yet, so its result may still hold
 * unresolved steps, which IsChild checks for.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>

#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdlib>

namespace axo_file {

namespace {

struct Resolved {
  std::string path;
  bool dangling = false;  // a link on the way leads nowhere
};

// Shortens the head until realpath accepts it and collects the rest in the tail. With only /a
// existing, "/a/b/c" goes through "/a/b" and "/c" to "/a" and "/b/c". An empty path gives the
// current folder.
Resolved Resolve(const std::string& path) {
  std::string head = path, tail;
  bool dangling = false;
  char real[PATH_MAX];
  while (!head.empty()) {
    if (realpath(head.c_str(), real)) return {real + tail, dangling};
    // Exists makes a system call of its own and may overwrite errno.
    const int error = errno;
    if (Exists(head)) {
      errno = error;
      if (error != ENOENT) throw raw::Failed("realpath", head);
      // The name is there but its target isn't. Other errors, such as a loop of links, have thrown
      // above.
      dangling = true;
    }
    const size_t slash = head.rfind('/');
    tail = "/" + head.substr(slash == std::string::npos ? 0 : slash + 1) + tail;
    head.resize(slash == std::string::npos ? 0 : slash);
  }
  if (path.starts_with('/')) return {tail, dangling};
  if (!getcwd(real, sizeof real)) throw raw::Failed("get_work_dir");
  return {real + tail, dangling};
}

bool HasParentStep(const std::string& path, size_t from) {
  // The added slash also catches a path that ends in "/..", while a name like "..b" doesn't match.
  return (path + "/").find("/../", from) != std::string::npos;
}

}  // namespace

// Works in place, as the write position never passes the read position. "//a///b/" becomes "/a/b"
// and a lone "/" stays; "." and ".." are kept.
std::string GoodPath(std::string path) {
  size_t length = 0;
  for (const char c : path)
    if (c != '/' || length == 0 || path[length - 1] != '/') path[length++] = c;
  if (length > 1 && path[length - 1] == '/') --length;
  path.resize(length);
  return path;
}

// "/a" and "a" both give an empty folder and "a", so the root can't be told from no folder.
std::pair<std::string, std::string> SplitPath(const std::string& path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string::npos) return {"", path};
  return {path.substr(0, slash), path.substr(slash + 1)};
}

std::string Name(const std::string& path) {
  // Without a slash, npos + 1 wraps to 0 and the whole path is the name.
  return path.substr(path.rfind('/') + 1);
}

std::string ConcatPath(const std::string& a, const std::string& b) {
  return GoodPath(str::Append(a, b, "/"));
}

std::string ConcatPath(const std::string& a, const std::string& b, const std::string& c) {
  return GoodPath(str::Append(str::Append(a, b, "/"), c, "/"));
}

// The count must match the arguments, and each must be a const char*; nothing checks either.
std::string ConcatNPath(int count, ...) {
  std::string path;
  va_list parts;
  va_start(parts, count);
  while (count-- > 0) str::inpl::Append(path, va_arg(parts, const char*), "/");
  va_end(parts);
  return GoodPath(path);
}

// A link to nowhere exists. A path that can't be examined counts as absent.
bool Exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

std::string RealPath(const std::string& path) {
  return Resolve(path).path;
}

bool IsChild(const std::string& parent, const std::string& path) {
  std::string above = RealPath(parent);
  const Resolved below = Resolve(path);
  // With the slash, "/ab" isn't taken for a child of "/a". The search for ".." starts at that
  // slash, so "/a/../x" is refused. A path is not its own child.
  if (above != "/") above += "/";
  return !below.dangling && below.path.size() > above.size() && below.path.starts_with(above) &&
         !HasParentStep(below.path, above.size() - 1);
}

std::string GetCurrentDir() {
  char path[PATH_MAX];
  return getcwd(path, sizeof path) ? path : "";
}

std::string GetFullPath(const std::string& program) {
  StringSet folders;
  for (const char* folder : {"/bin", "/sbin", "/usr/bin", "/usr/sbin", "/usr/local/bin", "/usr/local/sbin"})
    if (Info(folder, NoFollow | IgnoreMissed).IsDir()) folders.insert(folder);
  str::Split(axo_env::GetEnv("PATH"), ":", folders);
  folders.erase("");  // the current one
  for (const auto& folder : folders)
    if (std::string path = ConcatPath(folder, program); Exists(path)) return path;
  return "";
}

std::string ReadLink(const std::string& path) {
  std::string target(PATH_MAX, '\0');
  for (;;) {
    const ssize_t length = readlink(path.c_str(), target.data(), target.size());
    if (length < 0) throw raw::Failed("read_link", path);
    // A full buffer may mean a target that was cut off, which readlink doesn't report; only a
    // shorter result is known to be whole.
    if (static_cast<size_t>(length) < target.size()) return target.substr(0, length);
    target.resize(target.size() * 2);
  }
}

}  // namespace axo_file
