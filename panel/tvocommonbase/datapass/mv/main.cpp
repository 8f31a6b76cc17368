// sbin/datapass_mv MANAGER TASK OLD_USER NEW_USER OLD_HOME NEW_HOME PATH [renew|late SINCE] [apart]
//
// Copies PATH of the old home into the hidden folder beside the new one, where it waits for the commit of its transfer.
// With "renew" it brings that copy up to date. With "late", after the commit, it takes over what was written to the
// original since it was shut: SINCE is in nanoseconds. The original isn't touched. Links that lead out of PATH stay
// behind; a line names them. With "apart" PATH holds a folder for each mailbox: then links from one into another stay
// behind too, and so do the scripts that sort their mail. A failure is exit status 1, with the lines that tell the
// panel why.
#include <fcntl.h>
#include <libaxo/axostr.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/xattr.h>
#include <tvocommonbase/datapass/staging.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "copier.h"
#include "links.h"

namespace datapass {
namespace {

using axo_file::safe::Folder;
using staging::Enter;

/// A message of the error "datapass_spec".
struct Refusal {
  std::string message;
  StringMap params;
};

void Must(bool done, const std::string& path) {
  if (!done) throw CopyFailure{path, errno};
}

Account FindAccount(const std::string& name) {
  const passwd* entry = getpwnam(name.c_str());
  if (!entry) throw Refusal{"longtask_no_user", {{"name", name}}};
  return {entry->pw_uid, entry->pw_gid};
}

bool are_apart = false;

/// Of the task "datapass-QUEUE-ACTION-TRY".
std::string PassOf(const std::string& task) {
  const auto words = str::Split<StringVector>(task, "-");
  if (words.size() != 4) throw Refusal{"bad_param", {{"name", "task"}, {"value", task}}};
  return staging::PassName(words[1], words[2]);
}

/// Whatever the new owner has put in its place goes.
Folder ProvideSecure(const std::string& home) {
  const Folder above = staging::Above(home);
  Folder secure = staging::OpenSecure(above);
  if (!secure) {
    above.Remove(staging::SecureName, true);
    Must(!mkdirat(above.fd(), staging::SecureName, 0700), above.name());
    secure = staging::OpenSecure(above);
  }
  if (!secure) throw Refusal{"longtask_no_secure_datapass", {}};
  // It may have inherited rules that would give him rights on all that is made in it.
  fremovexattr(secure.fd(), "system.posix_acl_default");
  return secure;
}

/// The path's last name with all below it, and the folders on its way with nothing else in them.
void CopyPath(const Copier& copier, const Folder& from, const Folder& to, std::string rest,
              const std::string& relpath) {
  const std::string name = str::GetWord(rest, '/');
  const Refusal missed{"longtask_old_relpath_missed", {{"relpath", relpath}}};
  if (name.empty() || name == "." || name == "..") throw missed;
  if (rest.empty()) {
    copier.Copy(from.fd(), to.fd(), name.c_str(), relpath);
    if (to.Info(name).IsMissed()) throw missed;
    return;
  }
  const Folder source = Enter(from, name);
  if (!source) throw missed;
  const Folder copy = to.MkFolder(name, axo_file::Attrs(0700));
  CopyPath(copier, source, copy, rest, relpath);
  struct stat status;
  Must(!fstat(source.fd(), &status), relpath);
  copier.Finish(copy.fd(), status, relpath);
}

Folder OpenHome(const std::string& home, const Account& owner, const std::string& relpath) {
  const Folder folder = Enter(staging::Above(home), axo_file::Name(home));
  if (!folder || folder.Info().Owner() != owner.uid)
    throw Refusal{"longtask_old_relpath_missed", {{"relpath", relpath}}};
  return folder;
}

void TellLeft(const Links& links) {
  if (const std::string left = links.Left(); !left.empty()) std::printf("%s%s\n", staging::LeftLinks, left.c_str());
}

/// The folder in which the path's last name stands; empty when a link or nothing is on the way.
Folder ParentOf(const std::string& relpath, Folder folder) {
  for (std::string rest = relpath; folder && rest.find('/') != std::string::npos;)
    folder = Enter(folder, str::GetWord(rest, '/'));
  return folder;
}

/// Makes the links of a finished copy safe for its new owner.
void SettleLinks(const Folder& copy, const Folder& home, const std::string& relpath) {
  const Folder parent = ParentOf(relpath, copy);
  const std::string name = axo_file::Name(relpath);
  if (!parent || parent.Info(name).IsLink()) throw Refusal{"longtask_old_relpath_missed", {{"relpath", relpath}}};
  const Folder folder = Enter(parent, name);
  if (!folder) return;  // a file
  StringVector places;
  for (const std::string& place : {home.name(), home.RealName()})
    places.push_back(axo_file::GoodPath(place) + "/" + relpath);
  Links links(places);
  links.Settle(folder.fd(), relpath, are_apart);
  TellLeft(links);
}

/// The copy's time tells when it was begun. What has changed since is looked at again.
void SetBegin(const Folder& copy, time_t begin, const std::string& path) {
  const timespec times[] = {{begin, 0}, {begin, 0}};
  Must(!futimens(copy.fd(), times), path);
}

void Renew(char** argv) {
  const time_t begin = time(nullptr);
  const std::string home = axo_file::GoodPath(argv[5]), relpath = argv[7];
  const Account from = FindAccount(argv[3]), to = FindAccount(argv[4]);
  const Folder secure = staging::OpenSecure(staging::Above(argv[6]));
  const Folder copy = secure ? Enter(secure, PassOf(argv[2])) : Folder();
  if (!copy) throw Refusal{"longtask_no_secure_datapass", {}};
  Must(!flock(copy.fd(), LOCK_EX), relpath);  // the program of a killed panel may still be at it

  const Folder old = OpenHome(home, from, relpath), source = ParentOf(relpath, old), target = ParentOf(relpath, copy);
  const std::string name = axo_file::Name(relpath);
  if (!source || !target || source.Info(name).IsMissed())
    throw Refusal{"longtask_old_relpath_missed", {{"relpath", relpath}}};
  Copier(from, to).Renew(source.fd(), target.fd(), name.c_str(), copy.Info().Time(), relpath);
  SettleLinks(copy, old, relpath);
  Must(!syncfs(secure.fd()), relpath);
  SetBegin(copy, begin, relpath);
}

void BringLate(char** argv) {
  const std::string home = axo_file::GoodPath(argv[5]), relpath = argv[7], name = PassOf(argv[2]) + ".late";
  const Account from = FindAccount(argv[3]), to = FindAccount(argv[4]);
  Folder source = OpenHome(home, from, relpath), target = OpenHome(axo_file::GoodPath(argv[6]), to, relpath);
  for (std::string rest = relpath; source && target && !rest.empty();) {
    const std::string above = str::GetWord(rest, '/');
    source = Enter(source, above);
    target = Enter(target, above);
  }
  const Folder secure = staging::OpenSecure(staging::Above(argv[6]));
  if (!source || !target || !secure) return;

  const auto since = str::Int64(argv[9]), second = 1'000'000'000LL;
  secure.Remove(name, true);
  const Folder stage = secure.MkFolder(name, axo_file::Attrs(0700));
  Links links({});
  Copier(from, to).BringLate(source.fd(), target.fd(), stage.fd(), {since / second, since % second}, links, relpath);
  TellLeft(links);
  secure.Remove(name, true);
  Must(!syncfs(target.fd()), relpath);
}

void Run(char** argv) {
  const time_t begin = time(nullptr);
  const std::string pass = PassOf(argv[2]), draft = staging::DraftName(pass), old_home = axo_file::GoodPath(argv[5]);
  const Account from = FindAccount(argv[3]), to = FindAccount(argv[4]);
  const Folder secure = ProvideSecure(argv[6]);
  for (const auto& name : {pass, draft}) secure.Remove(name, true);

  const Folder home = OpenHome(old_home, from, argv[7]), copy = secure.MkFolder(draft, axo_file::Attrs(0700));
  CopyPath(Copier(from, to), home, copy, argv[7], argv[7]);
  SettleLinks(copy, home, argv[7]);
  SetBegin(copy, begin, argv[7]);

  // The commit deletes the original, so the copy must outlast a loss of power by then.
  Must(!syncfs(secure.fd()) && !renameat(secure.fd(), draft.c_str(), secure.fd(), pass.c_str()) && !fsync(secure.fd()),
       argv[7]);
}

int Tell(const Refusal& refusal) {
  std::printf("%s%s\n", staging::ErrorMsg, refusal.message.c_str());
  for (const auto& [name, value] : refusal.params)  // a file's name may hold a line end
    std::printf("%s%s=%s\n", staging::ErrorParam, name.c_str(), str::Replace(value, "\n", " ").c_str());
  return 1;
}

}  // namespace
}  // namespace datapass

extern "C" int tvomain(int argc, char** argv) {
  using namespace datapass;
  are_apart = argc > 8 && argv[argc - 1] == std::string("apart");
  argc -= are_apart;
  const std::string step = argc > 8 ? argv[8] : "";
  const auto run = argc == 8 ? Run : step == "renew" ? Renew : step == "late" && argc == 10 ? BringLate : nullptr;
  if (!run) {
    std::fputs("Usage: datapass_mv MANAGER TASK OLD_USER NEW_USER OLD_HOME NEW_HOME PATH [renew|late SINCE] [apart]\n",
               stderr);
    return 1;
  }
  try {
    run(argv);
    return 0;
  } catch (const Refusal& refusal) {
    return Tell(refusal);
  } catch (const CopyFailure& failure) {
    return Tell({"copy_failed", {{"path", failure.path}, {"reason", std::strerror(failure.error)}}});
  } catch (const axo_err::Error& error) {
    return Tell({"copy_failed", {{"path", argv[7]}, {"reason", error.what()}}});
  }
}
