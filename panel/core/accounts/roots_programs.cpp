#include <core/accounts/account.h>
#include <core/accounts/homes.h>
#include <core/accounts/roots_programs.h>
#include <core/accounts/run.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <cstdio>
#include <sstream>

namespace tvopriv_sysuser_unix {
namespace {

using account::logger;

// After "chmod 777 /tmp" a customer could put a file or link of his in the place of root's, until the next boot.
void KeepTemporaryFiles() try {
  constexpr int of_all = 02, sticky = 01000;
  for (const char* folder : {"/tmp", "/var/tmp"}) {
    const axo_file::Info info(folder, axo_file::IgnoreMissed);
    const int mode = info.IsMissed() ? 0 : info.GetAttrs().mode();
    if ((mode & (of_all | sticky)) == of_all) axo_file::Attrs(mode | sticky).SafeSet(folder);
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may replace others' temporary files: %s", error.what());
}

/// Node (from version 22 on), yarn, Tailwind, Nuxt, Jest and tsx keep compiled scripts there, and run what they find:
/// who made the folder first would have root's npm run his. And "pecl install" builds PHP's extensions in the last one.
/// In root's folders customers' own programs keep none.
void KeepCompiledScripts() try {
  constexpr int of_others = 022;
  for (const std::string cache : {"/tmp/node-compile-cache", "/tmp/v8-compile-cache-0", "/tmp/node-jiti", "/tmp/jiti",
                                  "/tmp/jest_0", "/tmp/tsx-0", "/tmp/esbuild-kit", "/tmp/pear"}) {
    const axo_file::Info info(cache, axo_file::NoFollow | axo_file::IgnoreMissed);
    const bool missed = info.IsMissed();
    if (!missed && info.IsDir() && info.Owner() == 0 && !(info.GetAttrs().mode() & of_others)) continue;
    axo_file::TmpDir own(cache);
    axo_file::Attrs(0755, 0, 0).SafeSet(own.path);
    // What stood there stays under the other name, as it may take hours to delete.
    own.keep = renameat2(AT_FDCWD, own.path.c_str(), AT_FDCWD, cache.c_str(), missed ? 0 : RENAME_EXCHANGE) == 0;
    if (!own.keep) throw axo_file::Fail("rename", cache);
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Root's programs may run customers' scripts: %s", error.what());
}

// What the memory has no room for waits there: passwords, private keys, others' letters. Many a guide makes that file
// without closing it, and the kernel takes it all the same.
void CloseSwapFiles() try {
  std::istringstream swaps(axo_file::ReadAny("/proc/swaps"));
  for (std::string line; std::getline(swaps, line);) {
    const std::string path = str::GetWord(line);
    const axo_file::Info file(path, axo_file::NoFollow | axo_file::IgnoreMissed);
    if (!file.IsMissed() && file.IsFile() && file.GetAttrs().mode() & 077) axo_file::Attrs(0600).SafeSet(path);
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may read what others' programs have in memory: %s", error.what());
}

// Forums tell whose nginx answers 502, or who may not use Docker, to run "chmod 666" on their sockets: by these every
// customer would be www-data, or root. In /etc many a guide writes a password into such a file, and an editor leaves it
// open to all: that of all databases, for a nightly copy, of the storage where backups lie, or of Cloudflare.
void BarFromSocketsAndSettings() {
  for (const char* path : {"/run/php", "/run/docker.sock", "/etc/crontab", "/etc/cron.d", "/etc/cron.hourly",
                           "/etc/cron.daily", "/etc/cron.weekly", "/etc/cron.monthly", "/etc/fail2ban", "/etc/fstab"})
    BarCustomers(path);
}

// PostgreSQL's clients and ssh look for Kerberos' tickets, by themselves in a file of /tmp whose name everybody knows.
// By a pipe there a customer would halt all of root's, or a neighbour's scripts. An administrator's own settings stay.
void KeepTickets() try {
  const std::string settings = "/etc/krb5.conf";
  const axo_file::Attrs attrs(0644, 0, 0);
  if (!axo_file::Exists(settings))
    axo_file::Replace(settings, "[libdefaults]\n\tdefault_ccache_name = KEYRING:persistent:%{uid}\n", &attrs);
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may halt programs that look for tickets of Kerberos: %s", error.what());
}

/// Gives a package's program these rights. Without dpkg's own list of them each upgrade would open it for a moment, for
/// which a customer's program can wait. The list comes first: what is closed already isn't looked at again. It names
/// the group, and dpkg installs nothing while that is gone.
void CloseProgram(const std::string& program, const axo_file::Attrs& attrs) {
  account::Run({"dpkg-statoverride", "--force-statoverride-add", "--add", "root", "#" + str::Str(int(attrs.group())),
                str::Format("%o", attrs.mode() & 07777), program});
  attrs.SafeSet(program);
}

// A program that becomes root for whoever starts it goes by what he hands on. Where a customer bounds its memory, su
// and procmail can't read who is in that large group, and don't say so: he would start himself programs that take all
// memory by the message bus. And a timer of his can end chfn and chsh while they have locked the accounts. That lock
// counts for as long as he keeps the dead process, and nobody could be made or suspended. And polkit's tells him
// whether a password is root's, as often as he asks.
void CloseRootsPrograms() try {
  constexpr int as_root = 04000, of_group = 070, of_others = 01;
  for (const char* program : {"/bin/su", "/usr/bin/chfn", "/usr/bin/chsh", "/usr/sbin/sensible-mda",
                              "/usr/lib/polkit-1/polkit-agent-helper-1"}) {
    const axo_file::Info file(program, axo_file::IgnoreMissed);
    if (file.IsMissed() || file.Group() == SecureGroup || !(file.GetAttrs().mode() & of_others)) continue;
    CloseProgram(program, axo_file::Attrs(file.GetAttrs().mode() & ~of_group, 0, SecureGroup));
  }
  // Mail servers start it as root, or as who gets the letter: nobody else has to become root by it.
  const char* const procmail = "/usr/bin/procmail";
  if (const axo_file::Info file(procmail, axo_file::IgnoreMissed); !file.IsMissed() && file.GetAttrs().mode() & as_root)
    CloseProgram(procmail, axo_file::Attrs(file.GetAttrs().mode() & ~as_root, 0, file.Group()));
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may leave their group by root's programs: %s", error.what());
}

}  // namespace

void GuardRootsPrograms() {
  KeepTemporaryFiles();
  KeepCompiledScripts();
  CloseSwapFiles();
  BarFromSocketsAndSettings();
  KeepTickets();
  CloseRootsPrograms();
}

}  // namespace tvopriv_sysuser_unix
