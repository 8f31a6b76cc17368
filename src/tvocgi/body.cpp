// The body of a POST request: a form, perhaps with files that are far larger than the memory.
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <poll.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cstring>
#include <stdexcept>
#include <string_view>

#include "data.h"

namespace tvo_cgi {

namespace {

constexpr long long kChunk = 65536;
constexpr size_t kMaxLine = 262144;
constexpr size_t kMaxText = 8 << 20;    // of all that isn't a file: it stays in memory
constexpr long long kLarge = 16 << 20;  // of a file
constexpr size_t kMaxBoundary = 200;    // with a long one a body made for it would keep a processor busy for hours
constexpr int kSilence = 30000;         // milliseconds

/// The attributes of a header line, such as: form-data; name="backup"; filename="a;b.zip". The first word has no name.
StringMap Attributes(std::string_view line) {
  StringMap result;
  while (!line.empty()) {
    bool quoted = false;
    size_t end = 0;
    for (; end < line.size() && (quoted || line[end] != ';'); ++end) quoted ^= line[end] == '"';
    std::string value(line.substr(0, end));
    line.remove_prefix(std::min(end + 1, line.size()));
    std::string name = str::Trim(str::GetWord(value, "=\""));
    if (result.empty()) {
      result[""] = name;
    } else {
      result.emplace(name, str::GetWord(value, '"'));
    }
  }
  return result;
}

/// Takes a form apart piece by piece, wherever the pieces are cut. Values go into the request's parameters, files to
/// the disk. Of what has come it keeps an unfinished line or what may be the beginning of a delimiter.
class Form {
 public:
  Form(Cgi::Data& data, const std::string& boundary, bool no_space)
      : data_(data), boundary_("--" + boundary), delimiter_("\r\n" + boundary_), no_space_(no_space) {}

  void Add(std::string_view piece) {
    input_.append(piece);
    while (Step()) {
    }
    input_.erase(0, taken_);
    taken_ = 0;
  }

  /// The body is complete. False when it was no such form.
  bool Finish() {
    if (state_ == Preamble) return false;
    if ((state_ == Headers || state_ == Value) && !Rest().empty()) Add("\r\n");  // the last line lacks its end
    if (state_ == File) Store(Rest());
    CloseFile();
    return true;
  }

  /// All that has come, as long as no boundary was in it.
  const std::string& input() const { return input_; }
  /// How much of it stays in memory.
  size_t text() const { return text_ + input_.size(); }
  /// Whether a file could not be stored.
  bool failed() const { return skip_; }

 private:
  enum State { Preamble, Headers, Value, File, Skip, Boundary, End };
  enum Kind { None, IsValue, IsFile };

  // Takes something off the input. False when it needs more of it.
  bool Step() {
    switch (state_) {
      case Preamble:
      case Skip:
        return Find();
      case Headers:
      case Value:
        return Line();
      case File:
        return Content();
      case Boundary:
        return AfterBoundary();
      case End:
        break;
    }
    taken_ = input_.size();
    return false;
  }

  std::string_view Rest() const { return std::string_view(input_).substr(taken_); }
  // The next step looks from here on; it need not look again where the last one has found nothing.
  void Take(size_t size) {
    taken_ += size;
    looked_ = 0;
  }

  bool Find() {
    const size_t at = Rest().find(boundary_, looked_);
    if (at == std::string::npos) {
      looked_ = Before(boundary_);
      if (state_ == Skip) Take(looked_);
      return false;
    }
    Take(at + boundary_.size());
    state_ = Boundary;
    return true;
  }

  // How much of the input can't belong to a delimiter that is cut in two.
  size_t Before(const std::string& delimiter) const {
    return Rest().size() - std::min(Rest().size(), delimiter.size() - 1);
  }

  // Two bytes more: the end of the line, or of the form.
  bool AfterBoundary() {
    if (Rest().size() < 2) return false;
    state_ = Rest().starts_with("--") ? End : Headers;
    Take(2);
    kind_ = None;
    name_.clear();
    return true;
  }

  bool Line() {
    const std::string_view rest = Rest();
    const size_t end = rest.find('\n', looked_);
    const size_t size = std::min(end, rest.size());
    if (size > kMaxLine + (rest.substr(0, size).ends_with('\r') ? 1 : 0))
      throw std::runtime_error("Element value size must be less than " + std::to_string(kMaxLine));
    if (end == std::string::npos) {
      looked_ = size;
      return false;
    }
    std::string line(rest.substr(0, end));
    if (state_ == Value && line.starts_with(boundary_)) {
      Take(boundary_.size());
      state_ = Boundary;
      return true;
    }
    if (line.ends_with('\r')) line.pop_back();
    text_ += end + 1;
    Take(end + 1);
    state_ == Value ? AddValue(line) : ReadHeader(line);
    return true;
  }

  void AddValue(const std::string& line) {
    const auto [param, added] = data_.params.emplace(name_, line);
    if (!added) param->second += (several_ ? "," : "\n") + line;
  }

  void ReadHeader(const std::string& line) {
    const std::string head = "Content-Disposition: ";
    if (line.starts_with(head)) {
      ReadDisposition(line.substr(head.size()));
    } else if (line.empty()) {
      state_ = kind_ == None ? Skip : kind_ == IsValue ? Value : File;
      if (state_ == File && !skip_) OpenFile();
    }
  }

  void ReadDisposition(const std::string& text) {
    auto attributes = Attributes(text);
    kind_ = None;
    name_ = attributes["name"];
    if (attributes[""] != "form-data") {
      AXO_DEBUG(logger, "Ignoring unknown type of Content-Disposition: %s", attributes[""].c_str());
      state_ = Skip;
    } else if (name_.empty()) {
      AXO_DEBUG(logger, "Element with empty name found. Ignoring.");
    } else if (!attributes.contains("filename")) {
      kind_ = IsValue;
      several_ = name_.ends_with("[]");
      if (several_) name_.resize(name_.size() - 2);
    } else if (attributes["filename"].empty()) {
      AXO_DEBUG(logger, "Filename not found in Content-Disposition. Ignoring this part");
    } else {
      kind_ = IsFile;
      skip_ = skip_ || no_space_;
      data_.params[name_] = attributes["filename"];
    }
  }

  bool Content() {
    const size_t at = Rest().find(delimiter_);
    const bool complete = at != std::string::npos;
    const size_t size = complete ? at : Before(delimiter_);
    Store(Rest().substr(0, size));
    Take(size);
    if (!complete) return false;
    CloseFile();
    Take(delimiter_.size());
    state_ = Boundary;
    return true;
  }

  void OpenFile() {
    axo_file::Tmp file(axo_file::ConcatPath(data_.tmpdir, "tvotemp"));
    AXO_LOG(logger, TRACE, "%s Creating new file %s", "ParseInput", file.path.c_str());
    file_ = open(file.path.c_str(), O_WRONLY | O_CLOEXEC | O_NOFOLLOW);
    if (!file_) throw axo_file::Fail("open_w", file.path);
    axo_file::Attrs(0700).Set(file_);
    auto& entry = data_.files[name_];
    if (!entry.path.empty()) axo_file::RemoveFile(entry.path);
    entry = {file.path, 0};
    file.keep = true;
  }

  void Store(std::string_view content) {
    while (file_ && !content.empty()) {
      // Some large ones at a time can take what each would have found room for.
      const bool full = data_.files[name_].size > kLarge && axo_file::IsFull(data_.tmpdir);
      const ssize_t written = full ? 0 : write(file_, content.data(), content.size());
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) {
        const std::string path = data_.files[name_].path;
        CloseFile();
        data_.files.erase(name_);
        axo_file::RemoveFile(path);
        skip_ = true;
        return;
      }
      data_.files[name_].size += written;
      content.remove_prefix(static_cast<size_t>(written));
    }
  }

  void CloseFile() { file_.Close(); }

  Cgi::Data& data_;
  const std::string boundary_;
  const std::string delimiter_;
  const bool no_space_;
  bool skip_ = false;

  std::string input_;
  size_t taken_ = 0;
  size_t looked_ = 0;
  size_t text_ = 0;  // of values and headers, so far
  State state_ = Preamble;
  Kind kind_ = None;  // of the part
  std::string name_;
  bool several_ = false;  // whether the value is one of several choices
  ResHandle file_;
};

/// What separates the parts of a form; empty when it isn't one of parts.
std::string BoundaryOf(std::string type) {
  str::GetWord(type, "boundary=");
  std::string boundary = str::GetWord(type, ';');
  if (boundary.size() > 1 && boundary.starts_with('"') && boundary.ends_with('"'))
    boundary = boundary.substr(1, boundary.size() - 2);
  if (boundary.size() > kMaxBoundary) throw std::runtime_error("The form's boundary is too long");
  return boundary;
}

}  // namespace

void Cgi::Data::ParseInput() {
  const long long length = str::Int64(axo_env::GetEnv("CONTENT_LENGTH"));
  if (length <= 0) {
    AXO_DEBUG(logger, "CONTENT_LENGTH=0");
    return;
  }
  const std::string boundary = BoundaryOf(axo_env::GetEnv("CONTENT_TYPE"));
  AXO_DEBUG(logger, "POST boundary detected: %s", boundary.empty() ? "false" : "true");
  if (tmpdir.empty()) {
    tmpdir = axo_env::GetEnv("TMP");
    if (tmpdir.empty()) tmpdir = "/tmp";
    AXO_DEBUG(logger, "temp dir is empty, new temp dir '%s'", tmpdir.c_str());
  }
  const unsigned long long free = FreeSpaceSize(tmpdir);
  AXO_DEBUG(logger, "query size '%llu', free space in tmpdir '%llu'", static_cast<unsigned long long>(length), free);
  const bool no_space = static_cast<unsigned long long>(length) > free;
  if (no_space) AXO_LOG(logger, WARNING, "There is not enoght free space on '%s' to process a query", tmpdir.c_str());

  Form form(*this, boundary, no_space);
  std::string buffer(static_cast<size_t>(std::min(length, kChunk)), '\0');
  std::string encoded;
  for (long long left = length; left;) {
    const long long got = Read(buffer.data(), std::min(left, kChunk));
    if (got < 0 || input_ended_) throw std::runtime_error("Error reading STDIN");
    if (!got) axo_proc::Sleep(100);
    left -= got;
    const std::string_view piece(buffer.data(), static_cast<size_t>(got));
    boundary.empty() ? void(encoded.append(piece)) : form.Add(piece);
    if (encoded.size() + form.text() > kMaxText) throw std::runtime_error("The form has too much text");
  }

  if (boundary.empty() || !form.Finish()) {
    AXO_DEBUG(logger, "no boundaries in POST data, assuming GET format");
    ForPairs(boundary.empty() ? encoded : form.input(), [this](const std::string& name, const std::string& value) {
      if (!name.empty()) params[name] = str::url::Decode(value);
    });
  }
  parsed = true;
  if (form.failed()) throw std::runtime_error("error writing temporary file");
  AXO_DEBUG(logger, "End of stdin parsing, %lld chars", length);
}

long long Cgi::Data::Read(char* buffer, long long size) {
  pollfd input{STDIN_FILENO, POLLIN, 0};
  const int ready = poll(&input, 1, kSilence);
  if (ready < 0 && errno == EINTR) {
    AXO_DEBUG(logger, "poll interrupted, trying again");
    return 0;
  }
  if (ready < 0 || input.revents & POLLERR) throw std::runtime_error(std::string("polling error: ") + strerror(errno));
  if (!ready) {
    close(STDIN_FILENO);
    throw std::runtime_error("timeout");
  }
  if (input.revents & POLLNVAL) throw std::runtime_error("invalid polling request");
  if (!(input.revents & POLLIN)) {
    if (!(input.revents & POLLHUP)) return 0;
    AXO_LOG(logger, WARNING, "%s", "Signal HUP received");
    return -1;
  }
  const ssize_t got = read(STDIN_FILENO, buffer, static_cast<size_t>(size));
  if (got < 0 && errno == EAGAIN) return 0;
  if (got < 0) AXO_LOG(logger, ERROR, "error reading stdin, code %d", errno);
  input_ended_ = !got && size > 0;
  return got;
}

unsigned long long Cgi::Data::FreeSpaceSize(const std::string& folder) {
  struct statfs info {};
  if (statfs(folder.c_str(), &info)) throw std::runtime_error("Cannot run statfs on " + folder);
  return static_cast<unsigned long long>(info.f_bfree) * static_cast<unsigned long long>(info.f_bsize);
}

}  // namespace tvo_cgi
