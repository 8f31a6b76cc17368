/*
 * Finds the files, links and folders that a list of including and excluding rules lets through and
 * hands them to the caller's processor. DoFilter has FillTrees sort the rules into three trees,
 * and a Walk turns these into sets of exact paths and lists of rules for the ends of paths. If a
 * rule includes by name, Expand2 goes through the whole base folder and decides on each entry;
 * otherwise ToArchive follows the tree of paths and Expand takes what each included path holds.
 * Trouble with a single entry goes to `passed`, and the walk goes on.
 */
#include <backup/engine/file_filter.h>
#include <backup/engine/listing.h>
#include <fnmatch.h>
#include <glob.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <unordered_set>
#include <vector>

namespace backup_engine::filter {

namespace {

const axo_log::Module logger("backup", "backup");

bool IsGlob(char c) {
  return c == '*' || c == '?' || c == '[';
}

// An item's rules say what is saved of its own folder. Root would list what lies above it, for whoever has the storage.
bool Climbs(const std::string& path) {
  // The added slash makes a path that ends in ".." count as well: "/srv/.." becomes "/srv/../". A
  // name such as "..a" does not.
  return (path + "/").find("/../") != std::string::npos;
}

// The path of a rule without wildcards: a backslash before one takes its meaning away.
std::string Meant(const std::string& rule) {
  std::string path;
  // A backslash before another character, or at the very end, belongs to the name and stays:
  // "a\*b" becomes "a*b", while "a\b" is unchanged.
  for (std::size_t i = 0; i < rule.size(); ++i)
    if (rule[i] != '\\' || i + 1 == rule.size() || !IsGlob(rule[i + 1])) path += rule[i];
  return path;
}

const Node* Find(const Node* node, const std::function<bool(const Filter&)>& fits) {
  std::vector<const Node*> nodes{node};
  while (!nodes.empty()) {
    node = nodes.back();
    nodes.pop_back();
    if (!node || !node->element) continue;
    if (fits(*node->element)) return node;
    // The child is pushed last and so comes out first: a node, then all below it, then what is
    // beside it. The first one that fits is the answer.
    nodes.push_back(node->sibling.get());
    nodes.push_back(node->child.get());
  }
  return nullptr;
}

// As many names of the path's end as the rule has.
bool FitsEnd(const Filter& rule, const std::string& path) {
  std::size_t from = path.size();
  // Each round steps back by one slash. For the rule "b/c" and the path "/a/b/c", two rounds stop
  // at 4 and then 2, and "b/c" is compared. A path with fewer slashes than that is compared whole.
  for (auto left = 1 + std::count(rule.path.begin(), rule.path.end(), '/'); left > 0; --left) {
    from = from ? path.rfind('/', from - 1) : std::string::npos;
    if (from == std::string::npos) return match(path, rule.path);
  }
  return match(path.substr(from + 1), rule.path);
}

// Where something lies: an entry of an open folder, or a path that the rules name.
struct Place {
  std::string path;
  axo_file::safe::Folder parent;
  std::string name;

  // An entry is looked at through its open folder, not by its full path. Only a place that the
  // rules name has no parent and goes by its path.
  axo_file::Info Info() const {
    return parent ? parent.Info(name) : axo_file::Info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  }
  axo_file::safe::Folder Open() const { return parent ? parent.GetFolder(name) : axo_file::safe::Folder(path); }
};

// The trees as they are asked for each file.
class Walk {
 public:
  Walk(const Node& paths, const Node& names, const Node& patterns, const FileProcessor& processor, const Passed& passed)
      : processor_(processor), passed_(passed) {
    paths.Walk([this](const Filter& rule, int) { (rule.include ? included_ : excluded_).insert(rule.path); });
    for (const Node* tree : {&names, &patterns})
      tree->Walk([this](const Filter& rule, int) { (rule.include ? included_ends_ : excluded_ends_).push_back(rule); });
  }

  // Only what the rules name. What lies in a folder that was taken came along with it.
  void ToArchive(const Node* node, bool above_taken) {
    for (; node && node->element; node = node->sibling.get()) {
      const Filter& rule = *node->element;
      // An excluding rule for names wins here even over an including rule for this very path. In
      // Decide the path's own rule comes first.
      const bool take = rule.include && !Ends(excluded_ends_, rule.path);
      if (take && !above_taken) {
        // Filled anew for each rule that is expanded. Expand is done before the rules further down
        // get their turn, so one set serves them all.
        below_.clear();
        if (node->child)
          node->child->Walk([this](const Filter& inner, int) {
            if (!inner.include) below_.insert(inner.path);
          });
        Expand({rule.path, {}, {}});
      }
      // What counts for the children is this node's answer. With "/a" included, "/a/b" excluded
      // and "/a/b/c" included, "/a" is expanded without "/a/b", and "/a/b/c" is then expanded by
      // itself.
      ToArchive(node->child.get(), take);
    }
  }

  // Everything below a folder. True when it reported the parent.
  bool Expand2(const Place& place, bool inherited, const Place* parent, bool parent_reported) {
    const bool take = Decide(place.path, inherited);
    const auto info = Look(place);
    if (info.IsMissed()) return false;
    if (info.IsFile() || info.IsLink()) {
      if (!take) return false;
      // A folder that no rule takes is reported here, ahead of a file in it that is taken. The
      // flag keeps it from being reported again for the next file.
      const bool report = parent && !parent_reported;
      if (report) processor_(parent->path, parent->Info());
      processor_(place.path, info);
      return report;
    }
    if (!info.IsDir() && take) TellOfPipe(place.path);
    // A folder that is not taken is entered all the same, since a name further down may be
    // included. If it is taken, the processor's refusal keeps the walk out.
    if (!info.IsDir() || (take && !processor_(place.path, info))) return false;
    bool reported = take;
    ForEach(place, [&](const Place& entry) { reported |= Expand2(entry, take, &place, reported); });
    return reported;
  }

 private:
  static bool Ends(const std::vector<Filter>& rules, const std::string& path) {
    return std::any_of(rules.begin(), rules.end(), [&path](const Filter& rule) { return FitsEnd(rule, path); });
  }

  bool Decide(const std::string& path, bool inherited) const {
    // The order is the precedence: the path's own rule, then excluded names, and last the folder's
    // answer or an included name. With "*.log" excluded and "/srv/a.log" included, that one log is
    // taken; below an included folder the others are not.
    if (excluded_.contains(path)) return false;
    if (included_.contains(path)) return true;
    if (Ends(excluded_ends_, path)) return false;
    return inherited || Ends(included_ends_, path);
  }

  void Expand(const Place& place) {
    const auto info = Look(place);
    if (info.IsMissed()) return;
    if (info.IsFile() || info.IsLink()) {
      processor_(place.path, info);
    } else if (!info.IsDir()) {
      TellOfPipe(place.path);
    } else if (processor_(place.path, info)) {
      ForEach(place, [this](const Place& entry) {
        if (!below_.contains(entry.path) && !Ends(excluded_ends_, entry.path)) Expand(entry);
      });
    }
  }

  // Sockets come back with the program that has made them. Nobody makes a pipe anew.
  void TellOfPipe(const std::string& path) const {
    struct stat info;
    if (lstat(path.c_str(), &info) == 0 && S_ISFIFO(info.st_mode)) Pass(path, "a named pipe");
  }

  void Pass(const std::string& path, const std::string& reason) const {
    AXO_LOG(logger, WARNING, "'%s' is passed over: %s", path.c_str(), reason.c_str());
    if (passed_) passed_(path, reason);
  }

  axo_file::Info Look(const Place& place) const {
    // An exception from here would end the whole walk because of one entry.
    try {
      return place.Info();
    } catch (const axo_file::Fail& e) {
      Pass(place.path, e.what());
      return axo_file::Info("", axo_file::IgnoreMissed);
    }
  }

  // In the order of the names. A live site's folders come and go, and customers can make any: none of them stops the
  // walk.
  void ForEach(const Place& place, const std::function<void(const Place&)>& visit) const {
    Place entry;
    StringVector names;
    try {
      entry.parent = place.Open();
      // An empty folder object is turned into the same failure, so that one handler deals with
      // both.
      if (!entry.parent) throw axo_file::Fail("open", place.path);
      // All names are read before the first is visited, as they have to be sorted. The folder
      // itself stays open until its last entry is done, one for each level of the walk.
      for (auto dir = entry.parent.GetDir(); dir.Read();) names.push_back(dir.name());
    } catch (const axo_file::Fail& e) {
      // A folder that has vanished since it was listed is no trouble worth telling.
      if (!Look(place).IsMissed()) Pass(place.path, e.what());
      return;
    }
    std::sort(names.begin(), names.end());
    // Below "/" no second slash may be added: "//etc" would equal none of the exact paths in the
    // rules.
    const std::string folder = place.path.ends_with('/') ? place.path : place.path + "/";
    for (const auto& name : names) {
      entry.name = name;
      entry.path = folder + name;
      if (!listing::IsGoodName(name)) {
        Pass(entry.path, "a tab or line end in the name");
      } else if (entry.path.size() > PATH_MAX - 2) {  // no program reaches it by its path
        // PATH_MAX is 4096 on Linux, so a path of 4094 bytes is still visited and one of 4095 is
        // not.
        Pass(entry.path, "the path is too long");
      } else {
        visit(entry);
      }
    }
  }

  const FileProcessor& processor_;
  const Passed& passed_;
  std::unordered_set<std::string> included_, excluded_;
  std::unordered_set<std::string> below_;  // what is excluded below the rule that is being walked
  std::vector<Filter> included_ends_, excluded_ends_;
};

}  // namespace

bool Filter::IsAbove(const Filter& other) const {
  if (contains_glob(path) && contains_glob(other.path) && path.starts_with('/') == other.path.starts_with('/'))
    return true;
  // Whole names are compared: "/a" is above "/a/b", but neither above "/ab" nor above itself.
  const auto mine = str::Split<StringVector>(path, "/"), its = str::Split<StringVector>(other.path, "/");
  return mine.size() < its.size() && std::equal(mine.begin(), mine.end(), its.begin());
}

std::size_t count_symbol(const std::string& text, const std::string& what) {
  std::size_t count = 0;
  // Goes on one character after each find, so overlapping ones count too: "aa" is twice in "aaa".
  for (std::size_t at = 0; (at = text.find(what, at)) != std::string::npos; ++at) ++count;
  return count;
}

bool contains_glob(const std::string& text) {
  // Signs with a backslash are counted against all signs: "a\*b" has one of each and is no
  // pattern, "a\*b*" has two against one and is.
  for (const std::string sign : {"*", "?", "["})
    if (count_symbol(text, sign) > count_symbol(text, "\\" + sign)) return true;
  return false;
}

std::string Literal(const std::string& path) {
  std::string rule;
  // The reverse of Meant: "a*b" becomes "a\*b", which contains_glob doesn't take for a pattern.
  for (const char c : path) rule += (IsGlob(c) ? "\\" : "") + std::string(1, c);
  return rule;
}

StringVector Here(const std::string& pattern) {
  glob_t found{};
  // Unlike in match(), "*" stops at slashes here and leaves out names that begin with a dot. The
  // result isn't checked: without a find the zeroed structure gives an empty list.
  glob(pattern.c_str(), 0, nullptr, &found);
  const StringVector paths(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  globfree(&found);
  return paths;
}

bool match(const std::string& text, const std::string& pattern) {
  // Without flags a backslash takes away a wildcard's meaning, and "*" fits a leading dot as well.
  return fnmatch(pattern.c_str(), text.c_str(), 0) == 0;
}

bool Includes(const Node* tree, const std::string& path) {
  return Find(tree, [&path](const Filter& rule) { return rule.include && rule.path == path; });
}

bool Excludes(const Node* tree, const std::string& path) {
  return Find(tree, [&path](const Filter& rule) { return !rule.include && rule.path == path; });
}

bool Includes2(const Node* tree, const std::string& path) {
  return Find(tree, [&path](const Filter& rule) { return rule.include && FitsEnd(rule, path); });
}

bool Excludes2(const Node* tree, const std::string& path) {
  return Find(tree, [&path](const Filter& rule) { return !rule.include && FitsEnd(rule, path); });
}

const Node* FindInclude(const Node* tree) {
  return Find(tree, [](const Filter& rule) { return rule.include; });
}

const Node* FindExclude(const Node* tree) {
  return Find(tree, [](const Filter& rule) { return !rule.include; });
}

void FillTrees(const std::list<Filter>& rules, Node& paths, Node& names, Node& patterns) {
  // Patterns first: a rule for the path itself overrides what they say of it.
  for (const Filter& rule : rules) {
    // A pattern that begins with "/" is replaced by the paths that exist now. What appears later
    // is not covered by it.
    if (!rule.path.starts_with('/') || !contains_glob(rule.path)) continue;
    for (const auto& path : Here(rule.path))
      if (!Climbs(path)) paths.Insert({path, rule.include});  // ".?" fits "..", too
  }
  for (const Filter& rule : rules) {
    const bool pattern = contains_glob(rule.path);
    if (!rule.path.starts_with('/')) {
      (pattern ? patterns : names).Insert(rule);
    } else if (!pattern && !Climbs(rule.path)) {
      // Paths are compared letter by letter, so their backslashes have to go now. Names keep
      // theirs, because match() reads them.
      paths.Insert({Meant(rule.path), rule.include});
    }
  }
}

void DoFilter(const std::string& basedir, const std::list<Filter>& rules, const FileProcessor& processor,
              const Passed& passed) {
  Node paths, names, patterns;
  FillTrees(rules, paths, names, patterns);
  for (const Node* tree : {&paths, &names, &patterns}) tree->DebugTree();
  // Rules are compared with this path as text: "/srv/www/" would not equal a rule for "/srv/www".
  // "/" stays as it is.
  const std::string start =
      basedir.size() > 1 && basedir.ends_with('/') ? basedir.substr(0, basedir.size() - 1) : basedir;
  AXO_DEBUG(logger, "Basedir %s", start.c_str());

  Walk walk(paths, names, patterns, processor, passed);
  // Only including rules call for the whole folder. Excluding ones merely take something away from
  // the included paths, which ToArchive sees to.
  if (FindInclude(&names) || FindInclude(&patterns)) {
    walk.Expand2({start, {}, {}}, Includes(&paths, start), nullptr, false);
  } else {
    walk.ToArchive(&paths, false);
  }
}

}  // namespace backup_engine::filter
