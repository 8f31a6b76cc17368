/*
 * Reads allow and deny rules from a text file and checks names against them. The constructor keeps
 * just the rules that concern its list, in the file's order, and Good returns the verdict of the
 * first one that fits.
 */
#include <libaxo/axoaccess_file.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

namespace axo_access_file {

static axo_log::Module logger("libaxo", "core");

Access::Access(const std::string& path, const std::string& list) {
  AXO_LOG(logger, TRACE, "axo_access_file::Access::Access(const string&, const string&)");
  for (auto text = axo_file::ReadE(path); !text.empty();) {
    auto line = str::GetWord(text, '\n');
    const auto type = str::GetWord(line);
    if (type.empty() || type[0] == '#') continue;
    if (type != "allow" && type != "deny") {
      AXO_LOG(logger, WARNING, "Bad access type '%s'", type.c_str());
      continue;
    }
    const auto name = str::GetWord(line);
    if (line.empty() || line == "*" || line == list) rules_.push_back({name == "*" ? "" : name, type == "allow"});
  }
}

bool Access::Good(const std::string& name) const {
  // Order matters: "allow bob" before "deny *" lets bob through, behind it he is refused like
  // everybody else.
  for (const auto& rule : rules_)
    if (rule.name.empty() || rule.name == name) return rule.allowed;
  return true;
}

}  // namespace axo_access_file
