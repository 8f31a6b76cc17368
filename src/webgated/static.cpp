// Files.
#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "http.h"
#include "pages.h"
#include "tls.h"

namespace {

constexpr char kDateFormat[] = "%a, %d %b %Y %H:%M:%S %Z";
constexpr size_t kSmall = 262144;       // files up to this size are kept ready
constexpr size_t kShelf = 4 * 1048576;  // but not more than this
constexpr size_t kFiles = 256;

MHD_Response* NotModified() {
  static MHD_Response* const response = MHD_create_response_from_buffer(0, nullptr, MHD_RESPMEM_PERSISTENT);
  return response;
}

std::string ContentType(const std::string& path) {
  static const std::map<std::string, std::string> types = {
      {"css", "text/css"}, {"js", "text/javascript"}, {"html", "text/html"},
      {"xml", "text/xml"}, {"svg", "image/svg+xml"},  {"swf", "application/x-shockwave-flash"}};
  const std::string extension = path.substr(path.rfind('.') + 1);
  const auto found = types.find(extension);
  return found == types.end() ? "image/" + extension : found->second;
}

/// Whether an open file lies below the folder, by whatever links it was found.
bool IsBelow(const std::string& root, int fd) {
  return axo_file::ReadLink("/proc/self/fd/" + std::to_string(fd)).starts_with(axo_file::RealPath(root) + "/");
}

/// Opens a regular file below the folder. It is looked at before it is opened for reading, and can't be exchanged
/// meanwhile.
ResHandle Open(const std::string& root, const std::string& path) {
  const ResHandle place(open(path.c_str(), O_PATH | O_CLOEXEC));
  struct stat info {};
  if (!place || fstat(place, &info) || !S_ISREG(info.st_mode) || !IsBelow(root, place)) return {};
  return open(("/proc/self/fd/" + std::to_string(place.fd())).c_str(), O_RDONLY | O_CLOEXEC);
}

/// A large file is read while it is sent.
ssize_t ReadFile(void* file, uint64_t position, char* buffer, size_t max) {
  const ssize_t got = pread(*static_cast<ResHandle*>(file), buffer, max, static_cast<off_t>(position));
  return got > 0 ? got : ssize_t{MHD_CONTENT_READER_END_WITH_ERROR};  // it has become shorter
}

void CloseFile(void* file) {
  delete static_cast<ResHandle*>(file);
}

/// The answer with a file.
struct Answer {
  Answer(const ResHandle& file, const std::string& path, const std::string& name);

  /// Whether this is still the file's content.
  bool Holds(const struct stat& now) const {
    return now.st_dev == info.st_dev && now.st_ino == info.st_ino && now.st_size == info.st_size &&
           now.st_mtim.tv_sec == info.st_mtim.tv_sec && now.st_mtim.tv_nsec == info.st_mtim.tv_nsec;
  }
  size_t size() const { return static_cast<size_t>(info.st_size); }
  bool IsSmall() const { return size() <= kSmall; }

  struct stat info {};
  std::string tag;
  std::string modified;
  Response response{nullptr, &MHD_destroy_response};

 private:
  void Small(const ResHandle& file);
  void Large(const ResHandle& file);
};

Answer::Answer(const ResHandle& file, const std::string& path, const std::string& name) {
  fstat(file, &info);
  tag = name + "-" + std::to_string(info.st_mtime);
  modified = axo_date::Format(info.st_mtime, kDateFormat);
  IsSmall() ? Small(file) : Large(file);
  if (!response) return;
  AddHeader(response, "Content-Type", ContentType(path));
  AddHeader(response, "Last-Modified", modified);
  AddHeader(response, "Etag", tag);
  AddHeader(response, "Cache-Control", "public, max-age = 3600");
  AddHeader(response, "Service-Worker-Allowed", "/");
}

void Answer::Small(const ResHandle& file) {
  std::string content(size(), '\0');
  if (pread(file, content.data(), content.size(), 0) == info.st_size) response = MakeResponse(content);
}

void Answer::Large(const ResHandle& file) {
  auto handle = std::make_unique<ResHandle>(file);
  response.reset(MHD_create_response_from_callback(size(), kRecord, &ReadFile, handle.get(), &CloseFile));
  if (response) handle.release();  // it is the response's now
}

MHD_Result Send(MHD_Connection* connection, const Answer& answer) {
  if (Header(connection, "If-None-Match") == answer.tag || Header(connection, "If-Modified-Since") == answer.modified)
    return MHD_queue_response(connection, MHD_HTTP_NOT_MODIFIED, NotModified());
  if (answer.size() <= kRecord) Collect(connection);
  return answer.response ? MHD_queue_response(connection, MHD_HTTP_OK, answer.response.get()) : MHD_NO;
}

}  // namespace

MHD_Result StaticPage(MHD_Connection* connection, bool nochunked, const std::string& root, const std::string& name) {
  // Pages consist of many small files, and ask for them again and again.
  static std::map<std::string, Answer> shelf;
  static size_t weight = 0;

  std::string path = axo_file::ConcatPath(root, name);
  struct stat info {};
  if (!stat(path.c_str(), &info) && S_ISDIR(info.st_mode)) {
    path = axo_file::ConcatPath(path, "index.html");
    info = {};
    stat(path.c_str(), &info);
  }
  const std::string key = root + "\n" + name;
  const auto ready = shelf.find(key);
  if (ready != shelf.end() && ready->second.Holds(info)) return Send(connection, ready->second);

  const ResHandle file = Open(root, path);
  if (!file || path.find('.') == std::string::npos)
    return QueueError(connection, nochunked, MHD_HTTP_NOT_FOUND, "file");
  Answer answer(file, path, name);
  const MHD_Result result = Send(connection, answer);
  if (answer.IsSmall() && answer.response) {
    weight += answer.size();
    if (weight > kShelf || shelf.size() >= kFiles) {
      shelf.clear();
      weight = answer.size();
    }
    shelf.insert_or_assign(key, std::move(answer));
  }
  return result;
}
