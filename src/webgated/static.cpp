// Files.
#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <map>

#include "http.h"
#include "pages.h"

namespace {

constexpr char kDateFormat[] = "%a, %d %b %Y %H:%M:%S %Z";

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

/// Where an open file really lies.
std::string PathOf(int fd) {
  return axo_file::ReadLink("/proc/self/fd/" + std::to_string(fd));
}

/// A file below the root, found by whatever links. It is looked at before it is opened, and it can't be exchanged
/// meanwhile.
class File {
 public:
  File(const std::string& root, std::string path) : path_(std::move(path)) {
    if (!Find()) return;
    if (S_ISDIR(info.st_mode)) {
      path_ = axo_file::ConcatPath(path_, "index.html");
      if (!Find()) return;
    }
    if (!S_ISREG(info.st_mode) || !PathOf(place_).starts_with(axo_file::RealPath(root) + "/")) return;
    handle = open(("/proc/self/fd/" + std::to_string(place_.fd())).c_str(), O_RDONLY | O_CLOEXEC);
  }

  const std::string& path() const { return path_; }

  ResHandle handle;  // none when there is no such file
  struct stat info {};

 private:
  bool Find() {
    place_ = open(path_.c_str(), O_PATH | O_CLOEXEC);
    return place_ && !fstat(place_, &info);
  }

  std::string path_;
  ResHandle place_;
};

}  // namespace

MHD_Result StaticPage(MHD_Connection* connection, bool nochunked, const std::string& root, const std::string& path) {
  const File file(root, axo_file::ConcatPath(root, path));
  if (!file.handle || file.path().find('.') == std::string::npos)
    return QueueError(connection, nochunked, MHD_HTTP_NOT_FOUND, "file");

  const std::string tag = path + "-" + std::to_string(file.info.st_mtime);
  const std::string modified = axo_date::Format(file.info.st_mtime, kDateFormat);
  if (Header(connection, "If-None-Match") == tag || Header(connection, "If-Modified-Since") == modified)
    return MHD_queue_response(connection, MHD_HTTP_NOT_MODIFIED, NotModified());

  // The response closes its descriptor.
  const int fd = fcntl(file.handle, F_DUPFD_CLOEXEC, 3);
  const Response response(MHD_create_response_from_fd64(static_cast<uint64_t>(file.info.st_size), fd),
                          &MHD_destroy_response);
  if (!response) {
    close(fd);
    return MHD_NO;
  }
  AddHeader(response, "Content-Type", ContentType(file.path()));
  AddHeader(response, "Last-Modified", modified);
  AddHeader(response, "Etag", tag);
  AddHeader(response, "Date", axo_date::Format(time(nullptr), kDateFormat));
  AddHeader(response, "Cache-Control", "public, max-age = 3600");
  AddHeader(response, "Service-Worker-Allowed", "/");
  return MHD_queue_response(connection, MHD_HTTP_OK, response.get());
}
