#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <tvoapi/output.h>

#include <map>

namespace tvo_api {
namespace {

axo_log::Module logger("output", "core");

struct Formats {
  axo_thread::SafeLock lock;
  std::map<std::string, const OutputFormat*> known;
};

Formats& All() {
  static auto all = new Formats;
  return *all;
}

}  // namespace

OutputFormat::OutputFormat(const std::string& name) : name_(name) {
  AXO_LOG(logger, INFO, "Register output format '%s'", name.c_str());
  {
    axo_thread::SafeSection section(All().lock);
    if (!All().known.try_emplace(name, this).second) throw axo_err::Exists("format", name);
  }
  guard_ = ModuleGuard(this);
}

OutputFormat::~OutputFormat() {
  AXO_LOG(logger, INFO, "Drop output format '%s'", name_.c_str());
  axo_thread::SafeSection section(All().lock);
  All().known.erase(name_);
}

const OutputFormat& GetFormat(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s name = '%s'", "GetFormat", name.c_str());
  axo_thread::SafeSection section(All().lock);
  const auto format = All().known.find(name);
  if (format == All().known.end()) throw axo_err::Missed("format", name);
  return *format->second;
}

}  // namespace tvo_api
