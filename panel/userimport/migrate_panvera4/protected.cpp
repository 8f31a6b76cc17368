#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <pwd.h>

#include <map>

#include "oldpanel.h"
#include "sites.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

/// Reads a customer's file as the customer, who may have made it a link to anything. False when he may not read it.
bool ReadAs(const std::string& owner, const std::string& path, std::string& text) {
  axo_proc::Execute reader({"head", "-c", "10000000", "--", path}, axo_proc::Execute::OutPipe);
  text = reader.SetUser(owner).SetTimeout(10).Str();
  return reader.Result() == 0;
}

/// The sites by their folders; of several in one folder the first counts.
class Roots {
 public:
  explicit Roots(const FoundSites& sites) : sites_(sites) {
    for (size_t i = 0; i < sites.docRoots.size(); ++i) places_.emplace(sites.docRoots[i].second, i);
  }

  /// The first site in whose folder the path lies: name and folder. None when there is none.
  const std::pair<std::string, std::string>* Find(std::string path) const {
    size_t first = sites_.docRoots.size();
    for (; !path.empty(); str::RGetWord(path, '/'))
      if (const auto place = places_.find(path); place != places_.end()) first = std::min(first, place->second);
    return first < sites_.docRoots.size() ? &sites_.docRoots[first] : nullptr;
  }

 private:
  const FoundSites& sites_;
  std::map<std::string, size_t> places_;
};

/// The users of a protected folder as Apache reads them; nothing, with a warning, when they can't be had.
std::string UserLines(const std::string& owner, const std::string& folder) {
  const std::string access = axo_file::ConcatPath(folder, ".htaccess");
  std::string text;
  if (!ReadAs(owner, access, text)) {
    AXO_LOG(logger, WARNING, "diraccess: access file '%s' does not exists, skipping", access.c_str());
    return {};
  }
  constexpr char directive[] = "AuthUserFile";
  if (!Holds(text, directive)) {
    AXO_LOG(logger, WARNING, "diraccess: directive 'AuthUserFile' not found in '%s', skipping", text.c_str());
    return {};
  }
  str::GetWord(text, std::string(directive));
  std::string passwords = str::Trim(str::GetWord(text, '\n'));
  if (passwords.size() > 1 && passwords.starts_with('"') && passwords.ends_with('"'))
    passwords = passwords.substr(1, passwords.size() - 2);
  std::string users;
  if (!ReadAs(owner, passwords, users))
    AXO_LOG(logger, WARNING, "diraccess: pw file '%s' does not exists, skipping", passwords.c_str());
  return str::Trim(users);
}

}  // namespace

void ProtectedFolders(const axo_xml::Xml& store, const FoundSites& sites) {
  const Roots roots(sites);
  const auto folders = AddData(store, "func", "webdomain.diraccess.edit");
  axo_xml::XmlNode users;
  for (const auto& owner : sites.owners) {
    for (const auto& listed : CallFunc("diraccess", {{"su", owner}}).GetNodes("/doc/elem/name")) {
      const passwd* account = getpwnam(owner.c_str());
      if (!account || account->pw_uid == 0) {
        AXO_LOG(logger, WARNING, "failed to get pw entry for user '%s'", owner.c_str());
        continue;
      }
      const std::string folder = axo_file::ConcatPath(account->pw_dir, listed.Str());
      const auto* site = roots.Find(folder);
      if (!site) {
        AXO_LOG(logger, WARNING, "diraccess: failed to find web domain '%s', skipping", folder.c_str());
        continue;
      }
      const std::string path = folder == site->second ? "/" : folder.substr(site->second.size());
      const auto row = folders.AppendChild("elem");
      row.AppendChild("plid", site->first);
      row.AppendChild("path", path);

      std::string lines = UserLines(owner, folder);
      if (!lines.empty() && !users) users = AddData(store, "func", "webdomain.diraccess.user.edit");
      while (!lines.empty()) {
        std::string hash = str::Trim(str::GetWord(lines, '\n'));
        const std::string name = str::GetWord(hash, ':');
        if (name.empty() || name.starts_with('#')) continue;
        const auto user = users.AppendChild("elem");
        user.AppendChild("plid", site->first + path);
        user.AppendChild("name", name);
        user.AppendChild("passwd", hash);
        user.AppendChild("hash", "on");
      }
    }
  }
}

}  // namespace migrate
