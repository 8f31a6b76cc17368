#include "bin_params.h"

#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

namespace userimport {
namespace {

axo_log::Module logger("userimport", "panvera");

const std::string Equals = " = ";

}  // namespace

std::string BinParams::Set(const StringMap& params) {
  std::string text;
  for (const auto& [name, value] : params) {
    if (value.find_first_of("\r\n") != std::string::npos) throw axo_err::Value(name, value);
    str::inpl::Append(text, name + Equals + value, "\n");
  }
  if (path_.empty()) {
    axo_file::Tmp file(axo_file::ConcatPath("var", prefix_));
    axo_file::Write(file.path, text);
    file.keep = true;
    return path_ = file.path;
  }
  const axo_file::Attrs attrs(0600);
  axo_file::Replace(path_, text, &attrs);
  return path_;
}

void BinParams::Get(const std::string& path, StringMap& params) const {
  axo_err::Assert(!path.empty(), "incorrect use of userimport::BinParams");
  for (std::string text = axo_file::Read(path); !text.empty();) {
    std::string value = str::GetWord(text, '\n');
    const std::string name = str::GetWord(value, Equals);
    if (name.empty()) continue;
    const bool secret = name.find("_auth") != std::string::npos || axo_client::ParamIsHidden(name, value);
    AXO_DEBUG(logger, "param '%s' = '%s'", name.c_str(), secret ? "*" : value.c_str());
    params[name] = value;
  }
}

}  // namespace userimport
