#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libsysimage/recipes.h>

#include <algorithm>
#include <string_view>

static axo_log::Module logger("quimbar", "core");

namespace recipe {

std::string RecipeInfo::FullName() const {
  return name + (revision.empty() ? "" : " rev." + revision) + " [" + repo + "]";
}

bool RecipeParser::NextLine(std::string line) {
  AXO_DEBUG(logger, "line '%s'", line.c_str());
  const bool batch = line.starts_with("REM");
  if (!batch && !line.starts_with('#')) return true;
  line.erase(0, std::min(line.find_first_not_of("# \t", batch ? 3 : 0), line.size()));
  AXO_DEBUG(logger, "comment '%s'", line.c_str());
  if (line.empty()) return true;
  if (!in_metadata) {
    in_metadata = str::Trim(line) == "metadata_begin";
    return true;
  }

  static constexpr std::string_view description = "description_";
  const std::string key = str::Trim(str::GetWord(line, ':')), value = str::Trim(line);
  if (key == "metadata_end") return false;
  if (key == "recipe") {
    info->name = value;
  } else if (key == "tags") {
    str::Split(value, ",", info->tags);
  } else if (key == "revision") {
    info->revision = value;
  } else if (key.starts_with(description)) {
    info->descriptions[key.substr(description.size())] = value;
  } else {
    AXO_LOG(logger, WARNING, "recipe '%s' - unknown metadata token '%s'", info->path.c_str(), key.c_str());
    return true;
  }
  AXO_DEBUG(logger, "%s '%s', tags '%s'", key.c_str(), value.c_str(), str::Join(info->tags, ",").c_str());
  return true;
}

void ParseFile(RecipeInfo& info) {
  AXO_DEBUG(logger, "parse '%s'", info.path.c_str());
  axo_stream::InStream file(info.path);
  if (!file.IsOpen()) throw axo_err::Error("read", "file", info.path);
  RecipeParser parser(info);
  char line[16384];  // a longer one is no head's, and ends the reading
  do file.getline(line, sizeof(line));
  while (parser.NextLine(str::Trim(line)) && file);
}

void Manage::ParseContent(RecipeInfo& info) const {
  RecipeParser parser(info);
  std::string content = info.content;
  while (!content.empty() && parser.NextLine(str::GetWord(content, '\n'))) {
  }
}

void Manage::SetMethod(RecipeInfo& info) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // Both are for Windows.
  info.method = info.path.ends_with(".ps1") || info.path.ends_with(".bat") ? "winrm" : "ssh";
  AXO_DEBUG(logger, "recipe '%s' by %s", info.name.c_str(), info.method.c_str());
}

bool TagMatch(const RecipeInfo& info, const StringSet& tags) {
  return std::any_of(tags.begin(), tags.end(), [&](const std::string& tag) { return info.tags.contains(tag); });
}

std::string TruncateOutput(const std::string& text) {
  constexpr std::size_t Kept = 5120;
  std::string plain;
  for (std::size_t at = text.size() > Kept ? text.size() - Kept : 0; at < text.size(); ++at) {
    const unsigned char c = text[at];
    if (c == '\n' || (c >= ' ' && c <= '~')) plain += text[at];
    if (c < 128) continue;
    // The rest of a letter of another alphabet.
    ++at;
    if (at < text.size() && static_cast<unsigned char>(text[at]) >= 128) ++at;
  }
  return plain;
}

}  // namespace recipe
