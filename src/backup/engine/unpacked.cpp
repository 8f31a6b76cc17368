/*
 * Cleans a folder that an archive was unpacked into, and moves its content to where it belongs.
 * KeepPlain and GiveLinks let `find` go over the whole tree and throw EBackup with its messages
 * when it fails. The rest works on open Folder handles, one name at a time, so that a link met on
 * the way is noticed and not followed blindly. MoveOver walks two trees side by side and leaves
 * each entry that isn't a folder on both sides to MoveInto.
 */
#include <backup/engine/error.h>
#include <backup/engine/unpacked.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <unistd.h>

namespace backup_engine {

namespace {

using axo_file::safe::Folder;

}  // namespace

// The two halves around "-o" exclude each other: regular files with a setuid or setgid bit only
// lose it, and "-delete" reaches only what is neither file nor folder. "-mindepth 1" leaves the
// folder itself alone.
void KeepPlain(const std::string& folder, bool links) {
  // By a program that goes as deep as any folder can be.
  StringVector argv{"find", folder, "-mindepth", "1",  "(", "-type", "f", "-perm", "/6000", "-exec", "chmod",
                    "ug-s", "{}",   "+",         "-o", "!", "-type", "f", "!",     "-type", "d"};
  // With `links` true this is one more exclusion, so links stay; without it they are deleted too.
  if (links) argv.insert(argv.end(), {"!", "-type", "l"});
  argv.insert(argv.end(), {"-delete", ")"});
  axo_proc::Execute find(argv, axo_proc::Execute::ErrPipe);
  const std::string errors = find.Str();
  if (find.Result() != 0) throw EBackup("extract_error", errors);
}

// "-h" changes the link and not what it leads to. The colon with nothing behind it also sets the
// owner's login group.
void GiveLinks(const std::string& folder, const std::string& owner) {
  axo_proc::Execute find({"find", folder, "-type", "l", "-exec", "chown", "-h", owner + ":", "{}", "+"},
                         axo_proc::Execute::ErrPipe);
  const std::string errors = find.Str();
  if (find.Result() != 0) throw EBackup("extract_error", errors);
}

Folder FolderBelow(const Folder& top, const std::string& path) {
  const std::string below = axo_file::GoodPath("/" + path).substr(1);
  if (below.empty()) return top;
  try {
    const Folder folder = top.GetFolder(below);
    // A link can lead elsewhere inside `top` without an error, so the real name must match too.
    // With top "/a" and path "b/c", where b leads to "d", the real name is "/a/d/c" and the result
    // is empty.
    if (folder && folder.RealName() == axo_file::ConcatPath(top.RealName(), below)) return folder;
  } catch (const axo_file::Fail&) {  // a link that leads out of the folder
  }
  return {};
}

StringList PathNames(const std::string& path) {
  StringList names = str::Split<StringList>(path, "/");
  names.remove("");
  return names;
}

Folder OpenAnywhere(const std::string& path,
                    const std::function<Folder(const Folder& at, const std::string& name, std::size_t left)>& make) {
  // Ends loops of links: the 40th one on the way throws.
  int links = 40;
  Folder at(path.starts_with('/') ? "/" : ".");
  for (StringList names = PathNames(path); at && !names.empty();) {
    const std::string name = names.front();
    names.pop_front();
    if (name == ".") continue;
    if (name == "..") {
      at = at.GetParent();
      continue;
    }
    const auto info = at.Info(name);
    if (info.IsMissed()) {
      // The name is off the list already, so `make` hears how many come after it. An empty result
      // ends the loop and is returned.
      at = make ? make(at, name, names.size()) : Folder();
    } else if (info.IsLink()) {
      if (info.Owner() != 0 || --links == 0) throw axo_err::Access("path", path);
      const std::string leads = at.ReadLink(name);
      if (leads.starts_with('/')) at = Folder("/");
      // The names of the link's target go before those still to come: in "/a/b/c", with b leading
      // to "x/y", [c] becomes [x, y, c]. A relative target goes on from the folder that holds the
      // link.
      names.splice(names.begin(), PathNames(leads));
    } else {
      at = FolderBelow(at, name);
      if (!at) throw axo_err::Access("path", path);
    }
  }
  return at;
}

bool MoveInto(const Folder& from, const std::string& name, const Folder& to, const std::string& newname) {
  const auto old = to.Info(newname);
  if (old.IsMissed()) {
    from.Move(name, to, newname);
    return true;
  }
  // From another file system it is a copy, which a full disk ends: the old one stays until that is whole.
  const Folder beside = to.MkTmpFolder("restored", axo_file::Attrs(0700));
  from.Move(name, beside, newname);
  beside.Keep(true);  // as long as nothing else has the data
  try {
    // A rename can't put a file in a folder's place or the reverse, nor replace a folder that
    // isn't empty, so the old one has to go first.
    if (old.IsDir() || beside.Info(newname).IsDir()) to.Remove(newname, true);
    beside.Move(newname, to, newname);  // a file takes a file's place at once
  } catch (const axo_file::Fail&) {
    // If the old entry still stands, the new copy is dropped and the caller hears false. If it is
    // gone, the error goes on with Keep(true) still set, since the temporary folder then holds the
    // only copy.
    if (!to.Info(newname).IsSame(old)) throw;
    beside.Keep(false);
    return false;
  }
  beside.Keep(false);
  return true;
}

void MoveOver(const Folder& from, const Folder& to, StringList& standing, const StringSet& unlisted,
              const std::string& path) {
  // A folder that can't be written to is reported as one entry, and nothing below it is tried.
  if (faccessat(to.fd(), ".", W_OK, 0) != 0) return standing.push_back(to.RealName());
  StringVector names;  // first, since they go on the way
  for (auto dir = from.GetDir(); dir.Read();) names.push_back(dir.name());
  for (const auto& name : names) {
    const auto there = to.Info(name);
    if (!there.IsMissed() && there.IsDir() && from.Info(name).IsDir())
      MoveOver(from.GetFolder(name), to.GetFolder(name), standing, unlisted, path.empty() ? name : path + "/" + name);
    else if (!MoveInto(from, name, to, name))
      standing.push_back(axo_file::ConcatPath(to.RealName(), name));
  }
  // Comes after the content. The top folder has the path "", so that is its name in `unlisted`.
  if (!unlisted.contains(path)) from.Info().GetAttrs().Set(to.fd());
}

}  // namespace backup_engine
