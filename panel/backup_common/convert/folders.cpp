// Folders that a ".htaccess" closes. Not every web server here reads such files, and their passwords lie elsewhere now.
#include <backup_common/convert/converter.h>
#include <backup_common/convert/objects.h>
#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <sstream>

namespace convert {
namespace {

axo_log::Module logger("folders", "panvera");

constexpr std::int64_t LargestList = 1 << 20;

std::string Unquoted(const std::string& value) {
  const std::string text = str::Trim(value);
  return text.size() > 1 && text.starts_with('"') && text.ends_with('"') ? text.substr(1, text.size() - 2) : text;
}

}  // namespace

/// What stands there of the log-in goes from the file: the panel has these rules from now on.
const Converter::Rules& Converter::TakeRules(const std::string& folder) {
  const auto [known, fresh] = rules_.try_emplace(folder);
  Rules& rules = known->second;
  const std::string path = folder + "/.htaccess", text = fresh ? ReadText(work_, path, LargestList) : "";
  std::string rest;
  bool typed = false, some_files = false;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::string value = str::Trim(line);
    const std::string word = str::Lower(str::GetWord(value));
    if (word.starts_with("<files") || word.starts_with("</files")) some_files = word[1] != '/';
    const bool asks = word == "require" && str::Lower(value).find("all ") != 0;
    if (word.starts_with("auth") && some_files) rules.for_some_files = true;
    if (some_files || !(word.starts_with("auth") || asks || word == "satisfy")) {
      rest += line + "\n";
      continue;
    }
    typed |= word == "authtype";
    if (word == "authuserfile") rules.passwords = Unquoted(value);
    if (!asks) continue;
    rules.closed = true;
    for (const std::string& name : str::Split<StringVector>(value, " ")) rules.allowed.insert(name);
  }
  rules.closed &= typed;
  if (rules.closed) work_.GetFolder(folder).GetFile(".htaccess").Write(rest);
  return rules;
}

void Converter::Close(const axo_xml::XmlNode& site, const OldFiles& home, const std::string& path, const Rules& rules) {
  const axo_xml::XmlNode users = AddClosedFolder(site, path);
  const std::string inside = home.name + "/";
  if (!home.name.empty() && rules.passwords.starts_with(inside))
    for (std::string line : ReadLines(work_, home.place + "/" + rules.passwords.substr(inside.size()))) {
      const std::string name = str::GetWord(line, ':'), hash = str::Trim(str::CGetWord(line, ':'));
      if (hash.empty() || !(rules.allowed.contains("valid-user") || rules.allowed.contains(name))) continue;
      const axo_xml::XmlNode user = AddFolderUser(users, name);
      AddParam(user, "passwd", hash);
      AddParam(user, "hash", "on");
    }
  // Nobody gets in until he has set somebody up.
  if (!users.FirstChild()) Missing("webdomain.diraccess.user", site.GetProp("elid") + path);
}

void Converter::CloseFolders(const axo_xml::XmlNode& site, const OldFiles& home, const std::string& root,
                             const StringMap& roots) try {
  // What closes a folder closes those in it, also where another site's folder was.
  for (std::string above = root;; above = axo_file::SplitPath(above).first) {
    if (const Rules& rules = TakeRules(home.place + above); rules.closed) {
      Close(site, home, "/", rules);
      break;
    }
    if (above.size() < 2) break;
  }
  StringVector waiting{root};
  while (!waiting.empty()) {
    const std::string path = waiting.back();
    waiting.pop_back();
    const auto folder = work_.GetFolder(home.place + path);
    if (!folder) continue;
    const Rules& rules = TakeRules(home.place + path);
    if (rules.for_some_files) Missing("webdomain.diraccess", site.GetProp("elid") + path.substr(root.size()));
    if (rules.closed && path != root) Close(site, home, path.substr(root.size()), rules);
    for (auto dir = folder.GetDir(); dir.Read();)
      if (const std::string below = path + "/" + dir.name(); dir.Info().IsDir() && !roots.contains(below))
        waiting.push_back(below);
  }
} catch (const axo_file::Fail& error) {  // a link that leads elsewhere
  AXO_LOG(logger, WARNING, "'%s' stays closed: %s", site.GetProp("elid").c_str(), error.what());
  site.SetProp("active", "off");
}

}  // namespace convert
