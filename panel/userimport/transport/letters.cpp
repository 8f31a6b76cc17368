#include "letters.h"

#include <libaxo/axoerr.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <storage/arrived.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <istream>

namespace userimport {

using axo_file::safe::Folder;

namespace {

const std::string Maildir = ".maildir";

/// $1 becomes the folder $2. mb2md names letters after the time of day, so they would come twice; what mail programs
/// note in a letter's head may change. Nor does it see that the disk or his quota is full: then the last line fails.
constexpr char Convert[] = R"(set -e
mb2md -s "$1" -d "$2"
cd "$2"
for letter in cur/*; do
  [ -f "$letter" ] || continue
  sum=$(grep -av -e ^X- -e ^Status: -e ^Content-Length: "$letter" | md5sum | cut -c 1-20)
  name=cur/$(stat -c %Y "$letter").$sum.mbox:${letter##*:}
  [ "$letter" = "$name" ] || mv "$letter" "$name"
done
dd if=/dev/zero of=tmp/probe bs=64k count=1
rm tmp/probe)";

bool IsLetterFile(const axo_file::safe::Dir& entry) {
  if (!entry.Info().IsFile() || entry.HasPrefix(".")) return false;
  std::string start(80, '\0');
  return pread(entry->GetFile(entry.name()).fd(), start.data(), start.size(), 0) > 0 &&
         str::Trim(start).starts_with("From ");
}

/// Brings what a mailbox lacks. The path is that of its folder in the home. Nothing is ever copied: a letter with
/// thousands of names would fill the disk, and no quota stops root.
void MoveMissing(const Folder& mail, const Folder& here, const std::string& path, backup2::Letters& letters) {
  // Each level keeps files open that the whole panel needs, and he can put more there meanwhile.
  if (std::ranges::count(path, '/') > 100) throw axo_file::Fail("read_folder", path);
  for (auto dir = mail.GetDir(); dir.Read();) {
    const std::string name = dir.name(), place = axo_file::ConcatPath(path, name);
    const auto entry = dir.Info();
    // A box that was measured while its letters came has a list of its own already, with other numbers for them.
    if (here.Info(name).IsMissed() || (name == "dovecot-uidlist" && !letters.Refuse(place))) {
      if (!letters.Has(place) && renameat(mail.fd(), name.c_str(), here.fd(), name.c_str()) != 0)
        throw axo_file::Fail("move", place);
    } else if (entry.IsDir()) {
      // In its place he can put a link by now that leads round in circles.
      const Folder more = mail.GetFolder(name), inner = here.GetFolder(name);
      if (!inner || !more || !more.Info().IsSame(entry)) throw axo_file::Fail("move", place);
      MoveMissing(more, inner, place, letters);
    }
  }
}

}  // namespace

bool HasLetterFiles(const Folder& folder) {
  for (auto dir = folder.GetDir(); dir.Read();)
    if (IsLetterFile(dir)) return true;
  return false;
}

Folder ConvertLetters(const std::string& user, const std::string& address, const Folder& files, const Folder& place) {
  const Folder maildir = place.MkTmpFolder("maildir", axo_file::Attrs(0700, axo_user::Uid(user), axo_user::Gid(user)));
  const StringSet inbox = {"mbox", "inbox", str::Lower(str::CGetWord(address, '@'))};
  for (auto dir = files.GetDir(); dir.Read();) {
    if (!IsLetterFile(dir)) continue;
    std::string to = maildir.name();
    if (!inbox.contains(str::Lower(dir.name()))) to += "/." + str::Replace(dir.name(), ".", "_");
    axo_proc::Execute convert({"sh", "-c", Convert, "sh", axo_file::ConcatPath(files.name(), dir.name()), to},
                              axo_proc::Execute::OutAndErr);
    convert.SetUser(user).SetEnv({{"HOME", axo_user::GetHome(user)}});
    while (convert.Out().ignore(1 << 12))  // he may have it complain for ever
      if (axo_file::IsFull(place.name())) convert.Terminate();
    if (convert.Result() != 0 || axo_file::IsFull(place.name()))
      throw axo_err::Error("userimport", "mb2md_execute", address);
  }
  return maildir;
}

void AddLetters(const std::string& user, const std::string& home, const std::string& path, const Folder& letters) {
  const Folder place = axo_file::safe::OpenHome(user, home), box = axo_file::safe::GetFolder(place, path);
  if (!box) throw axo_err::Error("userimport", "extract_mailbox_path", path);
  Folder maildir = box.GetFolder(Maildir);
  if (!maildir) maildir = box.MkFolder(Maildir, axo_file::Attrs(0700, axo_user::Uid(user), axo_user::Gid(user)));
  // More letters may have come to the old server since, and mail programs know their numbers.
  StringSet lists = backup2::LetterLists(user, letters.name());
  backup2::SkipNumbers(user, letters.name(), lists);
  // Mail programs show the new folders, too: the list that stands here names only the others.
  const bool all = maildir.Info("subscriptions").IsMissed();
  std::erase_if(lists, [&](const auto& list) { return all || !maildir.Info(str::CGetWord(list, '/')).IsMissed(); });
  backup2::Letters known(home);
  MoveMissing(letters, maildir, axo_file::ConcatPath(path, Maildir), known);
  backup2::ShowFolders(user, maildir.name(), lists);
}

}  // namespace userimport
