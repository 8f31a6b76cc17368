/*
 * Prepares Apache for the WebDAV disks before the module registers its main action. The check runs
 * from cheap to costly: the configured folder, the list of loaded modules, the lock database, and
 * last the enabling of missing modules in the way of the operating system. Problems found on the
 * way are logged and answered with false, upon which the disk is not offered.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/fileoperations.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/webdisk/webdisk.h>
#include <web/web_misc.h>
#include <web/web_server.h>

namespace webdisk {
namespace {

using axo_file::ConcatPath;

// Only the program's path is escaped. The arguments reach the shell as they are, so callers must
// pass fixed or already quoted text.
bool Run(const std::string& program, const std::string& arguments, std::string& output) {
  return web::RunCmd(axo_proc::Escape(axo_file::GetFullPath(program)) + " " + arguments, output);
}

/// Apache looks for it, and then opens one in the user's home: lib/homeguard.so sees to that.
void ObtainLockDatabase(const StringVector& files) {
  // Everybody may write to /var/lock, and the web server's user to Apache's folder.
  axo_file::MkDir("/var/lock/apache2");
  const auto folder = safe_file::OpenDir(axo_file::safe::Folder("/var/lock"), "apache2");
  // A database that exists is kept, with the locks in it. Mode 0666 is needed because mpm-itk
  // serves each disk under its user's own uid, and these users all write to the same files.
  for (const auto& file : files)
    if (folder.Info(file).IsMissed()) folder.MkFile(file, axo_file::Attrs(0666));
}

bool EnableOnDebian(const StringSet& loaded) {
  std::string output;
  const bool dav = loaded.contains("dav_module") && loaded.contains("dav_fs_module");
  // One call covers both modules, since Debian's dav_fs depends on dav and a2enmod enables
  // dependencies as well.
  if (!dav && !Run("a2enmod", "dav_fs", output)) {
    AXO_LOG(logger, ERROR, "%s", "WebDisk couldn't init, because there is error in loading dav_fs apache module");
    return false;
  }
  if (!loaded.contains("auth_digest_module") && !Run("a2enmod", "auth_digest", output)) {
    AXO_LOG(logger, ERROR, "WebDisk couldn't init, because there is error in loading auth_digest apache module, %s",
            output.c_str());
    return false;
  }
  return true;
}

// Makes the given list the only LoadModule lines of the file; the module "dav" becomes "dav_module
// modules/mod_dav.so". Apache loads in the order of the lines and mod_dav_fs builds on mod_dav, so
// "dav" has to stand before "dav_fs" in the list.
void WriteModules(const std::string& path, const StringVector& modules) {
  web::LockConfig();
  const auto conf = apache::Conf::Config(path, true);
  const auto lines = conf.Get<apache::LoadModule>();
  lines->DeleteAll();
  for (const auto& module : modules) {
    lines->AppendRecord(module + "_module modules/mod_" + module + ".so");
    lines->Post();
  }
  conf.Save();
}

}  // namespace

bool CheckDavConfiguration() {
  if (axo_cf::GetPath("apache-webdav").empty()) {
    AXO_LOG(logger, ERROR, "%s", "WebDisk couldn't init, because there is no path \"apache-webdav\" in httpd-itk.conf");
    return false;
  }
  axo_file::MkDir(web::GetValidConfPath("apache-webdav"));

  std::string output;
  if (!Run("apachectl", "-M -D PANVERA_NO_SITES", output)) {
    AXO_LOG(logger, ERROR, "%s", "WebDisk couldn't init, because there is no result to get  Apache modules list");
    return false;
  }
  // Takes the first word of each line: " dav_module (shared)" gives "dav_module". The heading adds
  // a word that matches no module. GetWord cuts the line off `output`, which ends the loop.
  StringSet loaded;
  while (!output.empty()) loaded.insert(str::CGetWord(str::Trim(str::GetWord(output, '\n'))));

  const auto os = axo_env::GetOsType();
  const bool redhat = axo_env::IsRedHatFamily(os);
  try {
    // On the Red Hat family the database consists of two files, .dir and .pag; elsewhere it is a
    // single file.
    ObtainLockDatabase(redhat ? StringVector{"lockdb.dir", "lockdb.pag"} : StringVector{"lockdb"});
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, ERROR, "WebDisk couldn't init, because there is no lock database: %s", error.what());
    return false;
  }

  if (axo_env::IsDebianFamily(os)) return EnableOnDebian(loaded);
  // Reached only outside the Debian family. A file is written only if at least one of the three
  // modules is missing.
  if (loaded.contains("dav_module") && loaded.contains("dav_fs_module") && loaded.contains("auth_digest_module"))
    return true;
  // Releases after 6 keep module lines in conf.modules.d; older ones and other systems get them in
  // a file of conf.d.
  if (redhat && str::Int(axo_env::GetOsVersion()) > 6) {
    WriteModules(ConcatPath(web::GetValidConfPath("apacheroot"), "conf.modules.d", "00-dav.conf"),
                 {"dav", "dav_fs", "auth_digest", "dav_lock"});
  } else {
    WriteModules(ConcatPath(web::GetValidConfPath("apache-conf.d"), "dav.conf"), {"dav", "auth_digest", "dav_fs"});
  }
  return true;
}

}  // namespace webdisk
