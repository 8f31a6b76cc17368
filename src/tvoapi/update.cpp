#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/update.h>

#include <exception>

namespace {

axo_log::Module logger("core_module", "core");

std::string ListPath() {
  return "var/fixlist_" + tvo_api::GetAxoName();
}

// The names of all fixes made here, one a line.
std::string& Applied() {
  // A list that can't be read must not look empty: all repairs would be made again.
  static std::string list = axo_file::ReadAny(ListPath());
  return list;
}

}  // namespace

namespace tvo_api {

Fix::Fix(const std::string& name, bool autocommit, const std::string& version)
    : key_(name + version + "\n"), autocommit_(autocommit), exceptions_(std::uncaught_exceptions()) {
  const size_t last = Applied().rfind(version.empty() ? key_ : name);
  if (last == std::string::npos || Applied().compare(last, key_.size(), key_) != 0) return;
  key_.clear();
  autocommit_ = false;
}

Fix::Fix(Fix&& other) noexcept
    : key_(std::move(other.key_)), autocommit_(other.autocommit_), exceptions_(other.exceptions_) {
  other.autocommit_ = false;
}

Fix::~Fix() {
  if (!autocommit_ || std::uncaught_exceptions() > exceptions_) return;
  try {
    Commit();
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "A fix was made but not recorded, and will be made again: %s", e.what());
  }
}

void Fix::Commit() {
  axo_err::Assert(!key_.empty(), "Commit for already applied fix");
  axo_file::Append(ListPath(), key_);
  Applied() += key_;
}

void Fix::Done() {
  axo_err::Assert(!key_.empty(), "Done for already applied fix");
  autocommit_ = false;
  Commit();
}

void Fix::Fail() {
  axo_err::Assert(!key_.empty(), "Fail for already applied fix");
  autocommit_ = false;
}

// Only an installation has that list of its files.
std::string SetUpVersion() {
  axo_hash::Hash files(axo_hash::htSha256);
  for (const auto& line : str::Split<StringSet>(axo_file::ReadAny("var/installed"), "\n"))
    for (const char* part : {" etc/features/", " etc/templates/default/", "guard.so"})  // daemons load the last
      if (line.find(part) != std::string::npos) files.Update(line);
  return str::hex::Encode(files.Str());
}

}  // namespace tvo_api
