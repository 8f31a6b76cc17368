/*
 * Shows and saves the panel's backup settings, and names the paths that are of no use in a backup.
 * The form reads the configuration, and writes back only the temporary folder and the timeout,
 * each when it was sent and differs. A new folder is checked and claimed before it is stored, so a
 * refused one leaves the configuration as it was. EachUseless collects nothing itself: it hands
 * each path with its reason to the caller's function as it finds them.
 */
#include <backup/engine/fsinfo.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/schedule.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

namespace backup_pages {
namespace {

using backup_engine::GetMsg;
using backup_engine::Storage;
using backup_engine::Storages;
using tvo_api::Session;

/// The modules hang their answers on it.
struct BackupList : tvo_api::ConstAction {
  BackupList() : ConstAction("backup.list", axo_access::AccessAdmin) {}
  void Execute(Session&) const override { AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__); }
};

struct BackupSettings : tvo_api::FormAction {
  BackupSettings() : FormAction("backup.settings", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    if (!GetBuild().machines) CutField(ses, "backuptimeout");
    // The lock concerns the form alone. Set asks for the level again when the folder differs.
    if (ses.auth.level() < axo_access::Super) LockField(ses, "backuptmpdir");
    for (const std::string path : {"BackupTmpDir", "cat", "gnutar", "gzip"})
      ses.NewNode(str::Lower(path), axo_cf::GetPath(path));
    // The nodes carry the names in lower case, since Set reads the fields as "backuptmpdir" and
    // "backuptimeout".
    for (const std::string param : {"BackupTimeout", "BackupPriority", "BackupBalancer"})
      if (param != "BackupBalancer" || !GetBuild().machines) ses.NewNode(str::Lower(param), axo_cf::GetParam(param));
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string folder = ses.Param("backuptmpdir"), timeout = ses.Param("backuptimeout");
    // A folder sent back unchanged passes without the higher level, so that other administrators
    // can still save the timeout.
    if (ses.Has("backuptmpdir") && folder != axo_cf::GetPath("BackupTmpDir")) {
      RequireSuper(ses, "path", "BackupTmpDir");
      // The one that it had at first lies in the installation.
      if (folder != DefaultTmpDir()) {
        CheckFolder(folder);
        backup_engine::ClaimTmpDir(folder);
      }
      axo_cf::SetPath("BackupTmpDir", folder);
    }
    // Without the test for the field, a form that lacks it would empty the timeout.
    if (!ses.Has("backuptimeout") || timeout == axo_cf::GetParam("BackupTimeout")) return;
    // An empty timeout passes as a number. It is also the default that MakeSettings gives.
    if (!CronStr::is_number(timeout)) throw axo_err::Value("backuptimeout", timeout);
    axo_cf::SetParam("BackupTimeout", timeout);
  }

 private:
  /// What lies there is removed some day.
  static void CheckFolder(const std::string& folder) {
    backup_pages::CheckFolder("backuptmpdir", folder);
    // Refuses a folder that is a local storage's own or has one inside: with a storage in
    // /srv/tmp/store, neither /srv/tmp/store nor /srv/tmp can be taken.
    for (const Storage& storage : Storages())
      if (const std::string path = storage.settings()["path"];
          storage.get("type") == "local" && (path == folder || axo_file::IsChild(folder, path)))
        throw axo_err::Value("backuptmpdir", folder);
  }
};

}  // namespace

void EachUseless(const Session& ses,
                 const std::function<void(const std::string& path, const std::string& why)>& visit) {
  std::vector<backup_engine::fs::FS> mounted;
  std::vector<std::string> bad;
  backup_engine::fs::FsInfo(mounted);
  backup_engine::fs::FillBadFs(bad);
  // Only mounts whose type is on the bad list are reported, by their mount point.
  for (const auto& fs : mounted) {
    if (std::find(bad.begin(), bad.end(), fs.type) == bad.end()) continue;
    AXO_DEBUG(logger, "type '%s' point '%s'", fs.type.c_str(), fs.point.c_str());
    visit(fs.point, GetMsg(ses, "bad_fs_comment"));
  }
  for (const Storage& storage : Storages())
    if (storage.get("type") == "local") visit(storage.settings()["path"], GetMsg(ses, "ignore_local"));
  const std::string own = axo_file::ConcatPath(axo_file::GetCurrentDir(), "tmp");
  visit("/tmp", GetMsg(ses, "ignore_tmpdir"));
  visit(own, GetMsg(ses, "ignore_tmpdir"));
  // The configured folder is named only when it lies outside the panel's own "tmp", which has just
  // been reported as a whole.
  if (const std::string tmp = axo_cf::GetPath("BackupTmpDir"); !axo_file::IsChild(own, tmp))
    visit(axo_file::RealPath(tmp), GetMsg(ses, "ignore_tmpdir"));
}

void MakeSettingPages() {
  new BackupList;
  new BackupSettings;
}

}  // namespace backup_pages
