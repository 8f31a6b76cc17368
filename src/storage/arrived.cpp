#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream_misc.h>
#include <storage/arrived.h>
#include <storage/patience.h>
#include <unistd.h>

#include <climits>
#include <ctime>

namespace backup2 {
namespace {

std::string Lasting(const std::string& name) {
  return str::CGetWord(name, ':');
}

StringMap Read(const axo_file::safe::Folder& home, const std::string& box) {
  StringMap names;
  const auto place = axo_file::safe::GetFolder(home, box);
  if (!place || !place.GetFolder("tmp")) return names;  // sites have folders of these names too
  for (const char* state : {"cur", "new"})
    if (const auto letters = place.GetFolder(state))
      for (auto dir = letters.GetDir(); dir.Read();)
        names[Lasting(dir.name())] = axo_file::ConcatPath(state, dir.name());
  return names;
}

/// Whether Dovecot has known the mailbox for a while. Its list starts with "3 V1798492501", the time at which that was
/// made. Who looks at a box that is just coming back gets a new one.
bool IsInUse(const axo_file::safe::Folder& box) {
  constexpr std::time_t a_while = 60 * 60;
  const auto list = box.Info("dovecot-uidlist").IsMissed() ? axo_file::safe::File() : box.GetFile("dovecot-uidlist");
  std::string line(64, '\0');
  if (!list || pread(list.fd(), line.data(), line.size(), 0) <= 0) return false;
  str::GetWord(line, " V");
  return str::Int64(str::GetWord(line)) < std::time(nullptr) - a_while;
}

/// Runs a command on files, as their owner. He can put a pipe in a file's place, on which it waits for ever, and the
/// restores of others wait behind his.
void RunOn(const StringVector& command, const std::string& user, const std::string& folder, const StringSet& files) {
  constexpr size_t most = 500;  // that one command takes
  StringVector line = command;
  bool is_stuck = false;
  const auto run = [&] {
    if (line.size() > command.size() && !is_stuck)
      is_stuck = axo_proc::Execute(line, 0).SetTimeout(Patience()).SetUser(user).SetDir(folder).Result() < 0;
    line = command;
  };
  for (const std::string& file : files) {
    if (!file.empty()) line.push_back(file);
    if (line.size() > most) run();
  }
  run();
}

}  // namespace

void RemoveCut(const std::string& user, const std::string& folder, const StringSet& files) {
  RunOn({"rm", "-f", "--"}, user, folder, files);
}

void MakeWay(const std::string& user, const std::string& folder, const StringSet& links) {
  constexpr char script[] = R"sh(for link; do
  link=./$link page=$link/webstat/index.html
  [ ! -L "$link" ] && [ -d "$link" ] || continue
  [ -z "$(find "$link" '(' -name cur -o ! -type d ! -path "$page" ')' -print -quit)" ] || continue
  rm -f "$page"
  find "$link" -depth -type d -delete
done)sh";
  RunOn({"sh", "-c", script, "sh"}, user, folder, links);
}

bool IsNameOfSite(const std::string& link, const std::string& target) {
  return target == "." || (!target.empty() && link.ends_with("." + target));
}

void OpenFolders(const std::string& user, const std::string& home) {
  const StringVector line{"find", "-H", home, "-type", "d", "!", "-perm", "-u+w", "-exec", "chmod", "u+w", "{}", "+"};
  axo_proc::Execute(line, 0).SetTimeout(Patience()).SetUser(user).Result();
}

void OpenFolders(const std::string& user, const std::string& folder, const StringSet& closed) {
  RunOn({"chmod", "u+w", "--"}, user, folder, closed);
}

void SkipNumbers(const std::string& user, const std::string& folder, const StringSet& lists) {
  // The first line is "3 V1798492501 N4 G...", or before Dovecot 1.1 "1 1798492501 4": the next letter gets number 4.
  // No box gets a letter each second, so what a clock shows is higher than all before, also after several restores.
  constexpr char script[] = R"(umask 077
least=$(($(date +%s) - 1577836800))
for list; do
  place=${list%.came}
  [ -f "$list" ] && awk -v least=$least 'NR == 1 && $1 == 3 {
    for (i = 2; i <= NF; i++) if ($i ~ /^N[0-9]+$/ && substr($i, 2) + 0 < least) $i = "N" least
  }
  NR == 1 && $1 == 1 && $3 < least { $3 = least }
  1' <"$list" >"$list.new" && mv -f "$list.new" "$place" || rm -f "$list.new"
  [ "$list" = "$place" ] || rm -f "$list"
done)";
  RunOn({"sh", "-c", script, "sh"}, user, folder, lists);
}

void ShowFolders(const std::string& user, const std::string& folder, const StringSet& lists) {
  // Newer ones begin with "V", a tab and "2": then a tab stands between a folder's name and that of one in it.
  // There is none yet in a box that was deleted and made anew.
  constexpr char script[] = R"sh(umask 077
for list; do
  box=$(cd "$(dirname "$list")" && pwd) && shown=${box%/*}/subscriptions name=${box##*/}
  [ "$name" != "${name#.}" ] && [ -f "${box%/*}/dovecot-uidlist" ] || continue
  name=${name#.}
  [ "$(head -c 3 "$shown" 2>/dev/null)" != "$(printf 'V\t2')" ] || name=$(printf %s "$name" | tr . '\t')
  grep -sqxF -e "$name" "$shown" || printf '%s\n' "$name" >>"$shown"
done)sh";
  RunOn({"sh", "-c", script, "sh"}, user, folder, lists);
}

StringSet LetterLists(const std::string& user, const std::string& folder, const std::string& name) {
  constexpr size_t most = 16 << 20;
  axo_proc::Execute find({"find", "-H", folder, "-type", "f", "-name", name, "-printf", "%P\\n"},
                         axo_proc::Execute::OutPipe);
  const auto lists = axo_stream::ReadAtMost(find.SetTimeout(Patience()).SetUser(user).Out(), most);
  if (!lists) find.Terminate();
  return str::Split<StringSet>(lists.value_or(""), "\n");
}

void RenewScripts(const std::string& user) {
  constexpr char program[] = "sbin/phpcaches.sh";
  if (!axo_file::Exists(program)) return;
  // It runs programs as him, who reads what they have in their environment: ours holds the storage's password.
  axo_proc::Execute({program, user}, 0).SetEnv(StringMap()).Result();
}

std::string Letters::Find(const std::string& path, bool comes) {
  const auto [folder, name] = axo_file::SplitPath(path);
  const auto [box, state] = axo_file::SplitPath(folder);
  if (state != "cur" && state != "new") return {};
  if (box != box_) {
    box_ = box;
    names_.clear();
    try {
      names_ = Read(home_, box);
    } catch (const axo_err::Error&) {  // a link leads out of his home: there are no letters of his
    }
  }
  if (const auto known = names_.find(Lasting(name)); known != names_.end()) return known->second;
  // A backup has it by two names if it was read meanwhile. Sites have folders called "cur" too, but no such files. And
  // a stranger's archive can name any number, which no disk would take.
  constexpr size_t most = 500'000;
  if (comes && name.find(":2,") != name.npos && name.size() <= NAME_MAX && names_.size() < most)
    names_[Lasting(name)] = axo_file::ConcatPath(state, name);
  return {};
}

bool Letters::Has(const std::string& path) {
  return !Find(path, false).empty();
}

bool Letters::Refuse(const std::string& path) {
  const std::string here = Find(path, true);
  if (here.empty()) return Stays(path);
  // One of a letter's names tells its state. A site's "cur" and "new" can both have a page of one name.
  return !path.ends_with("/" + here) && (path + here).find(":2,") != path.npos;
}

/// Whether the path is one of the panel's scripts, and the box has some. Its folder tells them from what a customer has
/// written himself. The same for what Dovecot keeps about a mailbox, and always for the times of its folders: by them
/// it sees that letters have come. Mail programs hide the folders that "subscriptions" doesn't name, such as those made
/// since.
bool Letters::Stays(const std::string& path) {
  constexpr size_t most = 30'000;  // he can make a million
  auto [box, name] = axo_file::SplitPath(path);
  const bool is_rule = name.starts_with("panvera-rule-") && box.ends_with("/.sieve");
  const bool has_times = name == "cur" || name == "new";
  if (!is_rule && !has_times && name != ".dovecot.sieve" && !name.starts_with("dovecot") && name != "subscriptions")
    return false;
  if (is_rule) box = axo_file::SplitPath(box).first;
  if (has_times) box = path;
  const auto known = kept_.find(box);
  if (known != kept_.end() || kept_.size() == most) return known != kept_.end() && known->second;
  bool& kept = kept_[box];
  try {
    if (const auto place = axo_file::safe::GetFolder(home_, box))
      kept = has_times || IsInUse(place) || (place.GetFolder(".sieve") && !place.Info(".dovecot.sieve").IsMissed());
  } catch (const axo_err::Error&) {  // a link leads out of his home
  }
  return kept;
}

}  // namespace backup2
