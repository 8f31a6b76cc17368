// Folders that a ".htaccess" closes. Not every web server here reads such files, and their passwords lie elsewhere now.
#include <backup_common/convert/converter.h>
#include <backup_common/convert/objects.h>
#include <backup_common/convert/unpack.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <web/webdomain/htaccess.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <ctime>
#include <sstream>
#include <tuple>

namespace convert {
namespace {

axo_log::Module logger("folders", "panvera");

std::string Unquoted(const std::string& value) {
  const std::string text = str::Trim(value);
  const bool quoted = text.size() > 1 && (text[0] == '"' || text[0] == '\'') && text.back() == text[0];
  return quoted ? text.substr(1, text.size() - 2) : text;
}

/// Whether it has PHP run in files that are called otherwise, such as ".html" or ".inc".
bool RunsInPages(const std::string& line) {
  const StringVector words = str::Words(str::Lower(line));
  return words.size() > 2 && (words[0] == "addtype" || words[0] == "addhandler") && words[1].find("php") != line.npos &&
         std::any_of(words.begin() + 2, words.end(),
                     [](const auto& ending) { return ending.find("ph") == ending.npos; });
}

/// A line of Apache's or PHP's settings as this server can have it.
std::string FitSetting(const std::string& line) {
  const std::string text = str::Lower(str::Trim(line));
  // This server has a place of its own for sessions, and doesn't know what cPanel's other way to PHP is told.
  if (text.find("session.save_path") != text.npos || text.starts_with("suphp_")) return {};
  // Where nginx takes the visitors' HTTPS, Apache would refuse them all.
  if (text == "sslrequiressl") return "<If \"%{HTTPS} != 'on'\">\nRequire all denied\n</If>\n";
  if (text == "require ssl") return "Require expr \"%{HTTPS} == 'on'\"\n";
  // cPanel's settings for all of a site's PHP are for a module that is called after its version: "php8_module".
  if (text.starts_with("<ifmodule php") && text.ends_with("_module>")) return "<IfModule php_module>\n";
  return line + "\n";
}

/// What a ".htaccess" sets for all of PHP, as a ".user.ini" has it. LiteSpeed and Apache's module read it there, and no
/// other PHP does.
std::string PhpSettings(const std::string& rules) {
  std::string settings;
  std::istringstream lines(rules);
  int sections = 0;
  for (std::string value; std::getline(lines, value);) {
    const std::string word = str::Lower(str::GetWord(str::inpl::Trim(value)));
    if (word.starts_with('<')) sections += word.starts_with("</") ? -1 : 1;
    const bool flag = word == "php_flag";
    if (sections != 0 || !(flag || word == "php_value")) continue;
    const std::string name = str::GetWord(value), text = Unquoted(value);
    // Those are this server's.
    if (name == "engine" || name == "open_basedir" || text.find_first_of("\"\\$") != text.npos) continue;
    settings += name + " = " + (flag || str::Lower(text) == "none" ? text : '"' + text + '"') + "\n";
  }
  return settings;
}

/// Whether a rule's target is the page that was asked for, by HTTPS.
bool IsSamePage(std::string target, const std::string& site) {
  std::erase(target, '\\');
  const auto has = [&target](const std::string& text) { return target.find(text) != target.npos; };
  return target.starts_with("https") && (target.ends_with("/$1") || target.ends_with("%{request_uri}")) &&
         (has("%{http_host}") || has("%{server_name}") || has(site));
}

/// Whether visitors who have come without HTTPS are sent to the same page with it. Where a proxy is asked how they have
/// come, it may have done so itself: they would be sent on for ever here.
bool LeadsToHttps(const StringVector& lines, const std::string& site) {
  bool without = false, others = false;  // it is for these visitors, or only for some of them
  for (const std::string& line : lines) {
    const StringVector words = str::Words(str::Lower(line));
    if (words.size() < 3) continue;
    const auto names = [&words](const char* text) { return words[1].find(text) != std::string::npos; };
    if (words[0] == "rewritecond") {
      without |= names("https}") || names("%{server_port}");
      others |= names("%{http:") || (names("%{request_uri}") && !words[2].starts_with('!'));
    } else if (words[0] == "rewriterule") {
      if (without && !others && IsSamePage(Unquoted(words[2]), site) &&
          std::ranges::none_of(words[1], [](unsigned char c) { return std::isalnum(c); }))
        return true;
      without = others = false;
    }
  }
  return false;
}

/// Many shops, forums and the like name their own folders there, and are down without them.
bool IsProgramsSettings(const std::string& file) {
  const std::string name = str::Lower(file);
  const auto has = [&name](const char* part) { return name.find(part) != name.npos; };
  return name == ".env" ||
         (name.ends_with(".php") && (has("conf") || has("settings") || has("parameters") || name == "env.php"));
}

/// Hand-written ones name their files as they stand on the server.
const StringSet Scripts = {".php", ".inc", ".sh", ".pl", ".py", ".cgi"};

/// Where programs have settings under names of their own, and no visitor's files lie.
const StringSet SettingsFolders = {"conf", "config", "inc", "include", "includes"};

using Settings = std::vector<std::pair<std::string, std::string>>;

/// The texts that such a file sets, and their names in small letters, in its order. A text that is computed is empty.
Settings ReadSettings(const std::string& text, bool php) {
  Settings settings;
  std::string before, name;
  bool sets = false;  // the name has been, and its text comes
  static const StringSet logs_in = {"mysql_connect", "mysqli", "mysqli_connect", "pdo"};
  std::string called;
  int argument = 0;  // of a call of those: the second one is the account, and the next its password
  const auto take = [&](const std::string& word, const std::string& value) {
    if (sets) settings.emplace_back(str::Lower(name), value);
    before = sets ? "" : std::move(name);
    name = sets ? "" : word;
    sets = false;
  };
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    const auto is_word = [&](size_t place) {
      return place < text.size() && (text[place] == '_' || std::isalnum(static_cast<unsigned char>(text[place])));
    };
    if (c == '#' || text.compare(at, 2, "//") == 0) {
      at = std::min(text.find('\n', at), text.size());
    } else if (text.compare(at, 2, "/*") == 0) {
      at = std::min(text.find("*/", at + 2), text.size());
    } else if (c == '\'' || c == '"') {
      std::string value;
      for (++at; at < text.size() && text[at] != c; ++at) {
        const char next = at + 1 < text.size() ? text[at + 1] : c;
        if (text[at] == '\\' && (next == '\\' || next == c || (next == '$' && c == '"'))) ++at;
        if (at < text.size()) value += text[at];
      }
      take(value, value);
      if (argument == 2 || argument == 3) settings.emplace_back(argument == 2 ? "user" : "pass", value);
    } else if (is_word(at)) {
      const size_t begin = at;
      while (is_word(at + 1)) ++at;
      called = text.substr(begin, at + 1 - begin);
      take(called, "");
    } else if (c == '=' && !php && !std::strchr("'\"", text[at + 1])) {
      const size_t end = std::min(text.find('\n', at), text.size());
      const std::string value = text.substr(at + 1, end - at - 1);
      sets = true;
      take("", str::Trim(value.substr(0, value.find(" #"))));
      at = end;
    } else if (c == '=') {
      sets = !name.empty();
    } else if (c == '(' || c == ')') {
      argument = c == '(' && logs_in.contains(str::Lower(called)) ? 1 : 0;
    } else if (c == ',') {
      if (argument > 0) ++argument;
      sets = before == "define";
      if (!sets) name.clear();
    } else if (c == '[') {
      sets = false;
    }
  }
  return settings;
}

/// Both stand together. Some programs sort them by name.
std::string PasswordNear(const Settings& settings, size_t account) {
  for (const size_t distance : {1, 2, 3, 4, 5})
    for (const size_t at : {account + distance, account - distance})
      if (at < settings.size() && settings[at].first.find("pass") != std::string::npos) return settings[at].second;
  return {};
}

}  // namespace

/// What stands there of the log-in goes from the file: the panel has these rules from now on.
Converter::Rules Converter::TakeRules(const std::string& folder) {
  if (const auto taken = rules_.find(folder); taken != rules_.end()) return taken->second;
  Rules rules;
  htaccess::Entrance entrance;
  std::string rest, rest_of_any;
  bool typed = false, any = false;
  for (const std::string& line : ReadLines(work_, folder + "/.htaccess")) {
    std::string value = str::Trim(line);
    const std::string word = str::Lower(str::GetWord(value));
    entrance.Read(word, value);
    const bool asks = word == "require" && !str::Lower(value).starts_with("all ");
    const bool frames = word.starts_with("<require") || word.starts_with("</require");  // Apache refuses an empty one
    // What stood beside the log-in in a <RequireAll> would now outvote it.
    const bool grants = word == "require" && str::Lower(str::Trim(value)) == "all granted";
    if (entrance.InSection() || !(word.starts_with("auth") || word == "satisfy" || asks || frames || grants)) {
      rules.for_some_requests |= word.starts_with("auth");
      rest += line + "\n";
      if (entrance.InSection() || !htaccess::IsAboutAddresses(word)) rest_of_any += line + "\n";
      continue;
    }
    if (word == "satisfy") any = str::Lower(str::Trim(value)) == "any";
    typed |= word == "authtype";
    if (word == "authuserfile") rules.passwords = Unquoted(value);
    if (!asks) continue;
    rules.closed = true;
    for (const std::string& name : str::Split<StringVector>(value, " ")) rules.allowed.insert(name);
  }
  rules.closed &= typed;
  rules.opens = entrance.Opens();
  rules.stops_scripts = entrance.StopsScripts();
  rules.turns_php_off = entrance.TurnsPhpOff();
  rules.denied = entrance.IsDenied() && !entrance.LetsIn();
  rules.for_some_requests |= entrance.IsDenied() && entrance.LetsIn() && !rules.closed;
  if (!rules.closed) return rules;
  work_.GetFolder(folder).GetFile(".htaccess").Write(any ? rest_of_any : rest);
  return rules_[folder] = rules;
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

/// Whether scripts of the site in that folder call for files beside it.
bool Converter::ReachesOut(const std::string& place) const try {
  const auto folder = work_.GetFolder(place);
  if (!folder) return false;
  // WordPress looks there for its settings, and without any is anybody's to set up.
  const auto has = [](const auto& where, const char* name) { return where.Info(name).IsFile(); };
  const auto beside = folder.GetParent();
  if (has(beside, "wp-config.php") && !has(beside, "wp-settings.php") && !has(folder, "wp-config.php")) return true;
  for (auto dir = folder.GetDir(); dir.Read();) {
    if (dir.Info().IsLink() && folder.ReadLink(dir.name()).starts_with("../")) return true;
    if (!dir.HasExt(".php") || !dir.Info().IsFile() || dir.Info().Size() > 1 << 20) continue;
    std::string text = folder.GetFile(dir.name()).Read();
    std::erase_if(text, [](unsigned char c) { return std::isspace(c); });
    for (const char* way : {"../", "dirname(__DIR__", "dirname(dirname("})
      if (text.find(way) != text.npos) return true;
  }
  return false;
} catch (const axo_file::Fail&) {  // a link that leads elsewhere
  return false;
}

void Converter::KeepShortTags(const std::string& root) const try {
  bool found = false;
  StringSet places{root};
  for (const std::string& name : SettingsFolders) places.insert(root + "/" + name);
  for (const std::string& place : places) {
    const auto folder = work_.GetFolder(place);
    if (!folder) continue;
    for (auto dir = folder.GetDir(); dir.Read();) {
      if (!dir.HasExt(".php") || !dir.Info().IsFile() || dir.Info().Size() > 1 << 20) continue;
      const std::string text = folder.GetFile(dir.name()).Read();
      const auto is_blank = [&text](size_t at) { return std::isspace(static_cast<unsigned char>(text[at])) != 0; };
      char before = '>';  // the last one that is no blank
      for (size_t at = 0; at < text.size(); ++at) {
        // In a page's own text PHP would stumble over it with such tags, so the old server had none.
        if (before == '>' && text.compare(at, 5, "<?xml") == 0 && text[at + 5] != '-') return;
        found |= text.compare(at, 2, "<?") == 0 && is_blank(at + 2);
        if (!is_blank(at)) before = text[at];
      }
    }
  }
  if (!found) return;
  const auto folder = work_.GetFolder(root);
  const auto rules = folder.GetFile(".htaccess");
  (rules ? rules : folder.MkFile(".htaccess", axo_file::Attrs(0644))).Append("\nphp_flag short_open_tag on\n");
} catch (const axo_file::Fail& error) {  // a link that leads elsewhere
  AXO_LOG(logger, WARNING, "No look for short tags: %s", error.what());
}

bool Converter::StaysThere(const std::string& home, const std::string& root) {
  const auto [known, fresh] = stays_.try_emplace(home + root);
  if (!fresh) return known->second;
  known->second = ReachesOut(home + root);
  for (std::string path = root; known->second && path.size() > 1; path = axo_file::SplitPath(path).first)
    work_.GetFolder(home + path).Set(axo_file::Attrs(0755), false);
  return known->second;
}

StringSet Converter::NamedBy(const std::string& root, const StringSet& names) const {
  StringSet named, places{root};
  for (const std::string& name : SettingsFolders) places.insert(root + "/" + name);
  for (const std::string& place : places) try {
      const auto folder = work_.GetFolder(place);
      if (!folder) continue;
      for (auto dir = folder.GetDir(); dir.Read();) {
        const bool php = dir.name().ends_with("php");
        if ((!php && !IsProgramsSettings(dir.name())) || !dir.Info().IsFile() || dir.Info().Size() >= 1 << 20) continue;
        for (const auto& [key, value] : ReadSettings(ReadText(folder, dir.name()), php))
          if (names.contains(value)) named.insert(value);
      }
    } catch (const axo_file::Fail&) {  // a link that leads elsewhere
    }
  return named;
}

StringMap Converter::FindPasswords(const std::string& home, const StringSet& roots, const StringSet& accounts) const {
  // Programs have them in a site's folder, in the one that holds it, or a little below. Further down lies what
  // strangers may have sent under names of their own: they must not choose a password.
  constexpr int farthest = 2;
  std::map<std::string, int> near{{"", 1}};  // home, where that is
  for (const std::string& root : roots)
    for (const std::string& place : {root, axo_file::SplitPath(root).first}) near.try_emplace(place, 0);
  StringMap found;
  // The newest of the nearest files: old copies lie beside it. Beside a site's pages any script can have them.
  std::map<std::string, std::tuple<int, bool, std::time_t>> from;
  for (std::vector<std::pair<std::string, int>> waiting(near.begin(), near.end()); !waiting.empty();) try {
      auto [path, distance] = waiting.back();
      waiting.pop_back();
      const auto folder = work_.GetFolder(home + path);
      if (!folder || accounts.empty()) continue;
      const int lies = distance;
      // A shop beside the site's own program. Strangers' folders can have such a page too, so it comes no nearer.
      if (distance == 1 && folder.Info("index.php").IsFile()) distance = 0;
      const bool any_script = distance == 0 || SettingsFolders.contains(axo_file::Name(path));
      for (auto dir = folder.GetDir(); dir.Read();) {
        const auto entry = dir.Info();
        if (const std::string below = path + "/" + dir.name();
            entry.IsDir() && distance < farthest && !near.contains(below))
          waiting.emplace_back(below, distance + 1);
        const bool known = IsProgramsSettings(dir.name());
        if (!known && !(any_script && dir.name().ends_with(".php"))) continue;
        if (!entry.IsFile() || entry.Size() >= 1 << 20) continue;
        const Settings settings = ReadSettings(ReadText(folder, dir.name()), dir.name().ends_with("php"));
        const std::tuple place(-lies, known, entry.Time());
        for (size_t at = 0; at < settings.size(); ++at) {
          const auto& [name, account] = settings[at];
          if (!accounts.contains(account) || (name.find("user") == name.npos && name.find("login") == name.npos))
            continue;
          const std::string password = PasswordNear(settings, at);
          if (password.empty()) continue;
          const auto [best, fresh] = from.try_emplace(account, place);
          if (!fresh && best->second >= place) continue;
          best->second = place;
          found[account] = password;
        }
      }
    } catch (const axo_file::Fail& error) {
      AXO_LOG(logger, WARNING, "Not all settings can be read: %s", error.what());
    }
  return found;
}

void Converter::MovePaths(const std::string& home, const StringMap& folders) const {
  convert::MovePaths(work_.GetFolder(home), folders, "");
}

namespace {

class PathMover {
 public:
  PathMover(const StringMap& folders, const std::string& user) : folders_(folders), foreign_(user.empty()) {
    if (!foreign_) owner_ = axo_file::Attrs(-1, axo_user::Uid(user), axo_user::Gid(user));
  }

  /// In that folder, or in the one of that name there, and all below. He can have millions of each kind, whose names
  /// and paths together would take all memory.
  void Move(const axo_file::safe::Folder& above, const std::string& name, int depth) try {
    const auto folder = name.empty() ? above : above.GetFolder(name);
    if (!folder) return;  // it has gone meanwhile
    MoveFiles(folder);    // before what lies below, which may use up the room
    for (auto dir = folder.GetDir(); depth < 100 && dir.Read();)
      if (dir.Info().IsDir()) Move(folder, dir.name(), depth + 1);
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, WARNING, "Not all paths are new: %s", error.what());
  }

 private:
  void MoveFiles(const axo_file::safe::Folder& folder) try {
    StringVector links, settings;
    for (auto dir = folder.GetDir(); links.size() + settings.size() < 100'000 && dir.Read();) {
      const auto entry = dir.Info();
      if (entry.IsLink()) links.push_back(dir.name());
      const bool names = IsProgramsSettings(dir.name()) ||
                         std::ranges::any_of(Scripts, [&dir](const auto& ending) { return dir.HasExt(ending); });
      if (entry.IsFile() && entry.Size() < 1 << 20 && names) settings.push_back(dir.name());
    }
    for (const std::string& link : links) {
      const std::string old = folder.ReadLink(link);
      std::string target = old;
      UpdateDocrootPath(folders_, target);
      if (target == old) continue;
      const auto attrs = foreign_ ? folder.Info(link).GetAttrs() : owner_;
      folder.Remove(link, false);
      folder.MkSymLink(link, target, attrs);
    }
    for (const std::string& file : settings) {
      const std::string old = ReadText(folder, file, 1 << 20);
      // All of them lie in the old home, and most scripts name none.
      if (folders_.empty() || old.find(folders_.begin()->first) == old.npos) continue;
      std::string text = old;
      UpdateDocrootPath(folders_, text);
      // What PHP has serialized counts its letters, and would be lost.
      if (text != old && old.find(";s:") == old.npos) Replace(folder, file, old, text);
    }
    std::string php;  // what the first one sets: in the second it goes before what stands there
    // One missing file that these settings have PHP load for each page closes the whole site.
    for (const char* file : {".htaccess", ".user.ini"}) {
      constexpr std::int64_t largest = 4'000'000;  // its new text can take ten times as much of the panel's memory
      const std::string old = ReadText(folder, file, largest);
      std::string text = foreign_ ? "" : old;
      std::istringstream lines(foreign_ ? php + old : "");
      for (std::string line; std::getline(lines, line);) text += FitSetting(line);
      if (foreign_) php = PhpSettings(old);
      if (!text.empty()) UpdateDocrootPath(folders_, text);
      if (text != old) Replace(folder, file, old, text);
    }
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, WARNING, "Not all paths are new: %s", error.what());
  }

  void Replace(const axo_file::safe::Folder& folder, const std::string& name, const std::string& old,
               const std::string& text) {
    const std::size_t more = text.size() - std::min(text.size(), old.size());
    if (more > room_ || axo_file::IsFull(folder.name())) throw NoRoom();
    room_ -= more;
    const auto file = folder.GetFile(name);
    (file || !foreign_ ? file : folder.MkFile(name, axo_file::Attrs(0644))).Write(text);
  }

  const StringMap& folders_;
  const bool foreign_;
  /// Asking the old link would tell the owner of what its user has put there meanwhile, and he could get one of root's.
  axo_file::Attrs owner_;
  /// A stranger chooses how long the new paths are, and how often the old ones stand there. No quota stops root.
  std::size_t room_ = 16 << 20;
};

}  // namespace

void MovePaths(const axo_file::safe::Folder& home, const StringMap& folders, const std::string& user) {
  PathMover(folders, user).Move(home, "", 0);
}

void Converter::FindRules(const OldFiles& home, const std::string& root, const StringMap& roots, Closed& found) try {
  StringVector waiting{root};
  StringSet denied, open;
  const auto above = work_.GetFolder(home.place + axo_file::SplitPath(root).first);
  if (above && above.Info("cgi-bin").IsDir()) found.has_cgi = above.GetFolder("cgi-bin").GetDir().Read();  // Plesk's
  while (!waiting.empty()) {
    const std::string path = waiting.back();
    waiting.pop_back();
    if (IsTooDeep(path)) continue;  // as when a visitor makes folders in a site's cloud
    const auto folder = work_.GetFolder(home.place + path);
    if (!folder) continue;
    const Rules rules = TakeRules(home.place + path);
    if (rules.closed || rules.for_some_requests) found.folders.emplace_back(path.substr(root.size()), rules);
    if (rules.denied) denied.insert(path);
    if (rules.opens) open.insert(path);
    if (rules.stops_scripts && path != root && folder.Info(".user.ini").IsMissed()) {
      folder.MkFile(".user.ini", axo_file::Attrs(0644)).Write(htaccess::NoScripts);
      const auto file = folder.GetFile(".htaccess");
      if (rules.turns_php_off) file.Write(file.Read() + htaccess::NoScriptsByModule);
    }
    for (auto dir = folder.GetDir(); dir.Read();) {
      const std::string below = path + "/" + dir.name();
      if (dir.Info().IsDir() && !roots.contains(below)) waiting.push_back(below);
      found.has_cgi |= below.ends_with(".cgi") || below.ends_with(".pl") || path.ends_with("/cgi-bin");
    }
  }
  // Scripts run as the owner and read on, but no web server does.
  for (const std::string& path : denied) {
    const auto below = open.lower_bound(path + "/");
    if (below != open.end() && below->starts_with(path + "/"))
      found.folders.emplace_back(path.substr(root.size()), Rules{.for_some_requests = true});
    else
      work_.GetFolder(home.place + path).Set(axo_file::Attrs(htaccess::ShutMode), false);
  }
  found.whole = true;
} catch (const axo_file::Fail& error) {
  AXO_LOG(logger, WARNING, "Not all of '%s' can be looked at: %s", root.c_str(), error.what());
}

void Converter::CloseFolders(const axo_xml::XmlNode& site, const OldFiles& home, const std::string& root,
                             const StringMap& roots) try {
  const StringVector settings = ReadLines(work_, home.place + root + "/.htaccess");
  for (const std::string& line : settings)
    if (RunsInPages(line)) site.SetProp("runs_pages", "yes");
  if (LeadsToHttps(settings, site.GetProp("elid"))) FindParam(site, "redirect_http").SetContent("on");
  // What closes a folder closes those in it, also where another site's folder was.
  bool open = false;
  for (std::string above = root;; above = axo_file::SplitPath(above).first) {
    const Rules rules = TakeRules(home.place + above);
    if (rules.closed) Close(site, home, "/", rules);
    if (rules.denied && !open) {
      site.SetProp("active", "off");
      Missing("webdomain.diraccess", site.GetProp("elid") + "/");
    }
    if (rules.closed || rules.denied) break;
    open |= rules.opens;
    if (above.size() < 2) break;
  }
  const auto [found, fresh] = found_.try_emplace(home.place + root);
  if (fresh) {
    FindRules(home, root, roots, found->second);
    KeepShortTags(home.place + root);
  }
  if (found->second.whole && !found->second.has_cgi) site.SetProp("has_cgi", "no");
  for (const auto& [path, rules] : found->second.folders) {
    // Each WordPress comes with a plug-in that closes its scripts, which are no secret.
    if (rules.for_some_requests && path.find("/wp-content/plugins/") == path.npos)
      Missing("webdomain.diraccess", site.GetProp("elid") + path);
    if (rules.closed && !path.empty()) Close(site, home, path, rules);
  }
  if (!found->second.whole) throw axo_file::Fail("notchild", root);
} catch (const axo_file::Fail& error) {  // a link that leads elsewhere
  AXO_LOG(logger, WARNING, "'%s' stays closed: %s", site.GetProp("elid").c_str(), error.what());
  site.SetProp("active", "off");
}

}  // namespace convert
