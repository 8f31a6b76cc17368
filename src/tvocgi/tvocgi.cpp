/*
 * Keeps a request in one Data object that the copies of a Cgi share, and answers questions about
 * it. Cookies are split when it is made; parameters wait for the first call that needs them and
 * come from QUERY_STRING for GET, from the body for POST. The environment is read at the moment of
 * use, so it must stay as it was until then. Paths may be relative to the folder that the
 * constructor enters, so that one has to be entered first.
 */
#include "tvocgi.h"

#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <unistd.h>

#include <stdexcept>

#include "data.h"

namespace tvo_cgi {

// The extern declaration in data.h lets other sources see it; a const would otherwise be private
// to this one.
const axo_log::Module logger("tvocgi", "core");

Cgi::Data::Data() {
  auto pieces = str::Split<StringList>(axo_env::GetEnv("HTTP_COOKIE"), ";");
  for (std::string& value : pieces) {
    // GetWord takes the name off the front, so what remains in `value` is the cookie's text, which
    // is stored without decoding. Of two cookies with one name the later stays.
    const std::string name = str::GetWord(value, '=');
    cookies[name] = value;
  }
}

Cgi::Data::~Data() {
  for (const auto& [name, file] : files) {
    // Caught file by file: one that can't be removed must not keep the others, and no exception
    // may leave a destructor. A file that the program has moved is passed over.
    try {
      if (!axo_file::Exists(file.path)) continue;
      AXO_DEBUG(logger, "dropping temporary file '%s'", file.path.c_str());
      axo_file::RemoveFile(file.path);
    } catch (const std::exception&) {
      AXO_LOG(logger, WARNING, "failed to remove tamporary file '%s'", file.path.c_str());
    }
  }
}

void Cgi::Data::Parse() {
  if (parsed) return;
  AXO_LOG(logger, TRACE, "%s", "Parse");
  const std::string method = axo_env::GetEnv("REQUEST_METHOD");
  if (method == "GET") {
    ParseQueryString();
  } else if (method == "POST") {
    ParseInput();
  } else {
    // `parsed` stays false, so the next question fails in the same way instead of finding no
    // parameters.
    throw std::runtime_error("bad request method '" + method + "'");
  }
}

void Cgi::Data::ParseQueryString() {
  ForPairs(axo_env::GetEnv("QUERY_STRING"), [this](const std::string& name, const std::string& text) {
    // Decoded after the splitting, so that "%26" in a value doesn't divide it.
    const std::string key = str::url::Decode(name);
    const std::string value = str::url::Decode(text);
    if (key.empty()) {
      if (!value.empty()) AXO_LOG(logger, WARNING, "Key name is empty, value = '%s'", value.c_str());
      return;
    }
    const auto [param, added] = params.emplace(key, value);
    if (!added) param->second += ", " + value;
  });
  parsed = true;
}

Cgi::Cgi(const std::string& program, const std::string& manager) : data_(std::make_shared<Data>()) {
  axo_err::Assert(!program.empty(), "passed binary name is empty");
  data_->axoname = manager;
  const size_t slash = program.rfind('/');
  // "/opt/cgi/program" leads to "/opt"; a name without a slash counts from the current folder.
  const std::string folder = slash == std::string::npos ? "." : program.substr(0, slash);
  const std::string home = axo_file::RealPath(folder + "/..");
  AXO_DEBUG(logger, "set working directory to '%s'", home.c_str());
  if (chdir(home.c_str())) AXO_LOG(logger, WARNING, "Can't enter '%s'", home.c_str());
}

void Cgi::SetAxoName(const std::string& manager) {
  data_->axoname = manager;
}

void Cgi::SetTmpDir(const std::string& path) {
  std::string& folder = data_->tmpdir;
  folder = path;
  if (folder.empty()) folder = axo_env::GetEnv("TMP");
  if (folder.empty()) folder = "tmp";
  if (!axo_file::Exists(folder)) {
    axo_file::MkDir(folder);
  } else if (!axo_file::Info(folder, false).IsDir()) {
    throw std::runtime_error("temp dir '" + folder + "' is not a directory");
  }
}

void Cgi::CheckContentLength(long long max) const {
  if (axo_env::GetEnv("REQUEST_METHOD") != "POST" || str::Int64(axo_env::GetEnv("CONTENT_LENGTH")) <= max) return;
  // The division drops the rest: a limit of 1535 bytes is shown as 1KB.
  throw std::runtime_error("Post data too large. Max allowed length is " + std::to_string(max / 1024) + "KB");
}

void Cgi::ParseQuery() const {
  if (data_->parsed) AXO_LOG(logger, WARNING, "%s", "CGI already parsed input");
  data_->Parse();
}

std::string Cgi::Param(const std::string& name) const {
  data_->Parse();
  const auto found = data_->params.find(name);
  return found == data_->params.end() ? "" : found->second;
}

void Cgi::GetParams(StringList& names) const {
  data_->Parse();
  names.clear();
  for (const auto& [name, value] : data_->params) names.push_back(name);
}

std::string Cgi::Cookie(const std::string& name) const {
  const auto found = data_->cookies.find(name);
  return found == data_->cookies.end() ? "" : found->second;
}

void Cgi::GetFileNames(StringList& names) const {
  data_->Parse();
  names.clear();
  for (const auto& [name, file] : data_->files) names.push_back(name);
}

std::string Cgi::File(const std::string& name) const {
  const auto found = data_->files.find(name);
  return found == data_->files.end() ? "" : found->second.path;
}

long long Cgi::GetFileSize() const {
  data_->Parse();
  long long sum = 0;
  // Sums the sizes noted in the list, not those on the disk, so a file that was moved still
  // counts.
  for (const auto& [name, file] : data_->files) sum += file.size;
  return sum;
}

long long Cgi::Read(char* buffer, long long size) const {
  return data_->Read(buffer, size);
}

}  // namespace tvo_cgi
