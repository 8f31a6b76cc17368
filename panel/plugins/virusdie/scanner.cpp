/*
 * Installs, updates and removes the scanner's package and compares its versions. InstallLocal
 * fetches the package into a temporary file, clears the old scanner away on an update, then
 * unpacks the new one and sets up its rights, link, script and periodic tasks. The update action
 * calls it when the vendor offers a higher version than the installed one, and an event has that
 * action run ahead of the nightly round if automatic updates are on. The steps that change files
 * are noted as unfinished first, so that Repair can clean up after a broken first installation.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/scanner.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/tables.h>
#include <tvoapi/action.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/unzip.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>

namespace plugin_virusdie {
namespace {

using tvo_api::Session;
namespace fs = std::filesystem;

const std::string Program = ScannerDir + "/scan";
// NoteUnfinished and OnUnfinished have to use the same key, or Repair would not be called for
// these steps.
const std::string Unfinished = "virusdie";
constexpr size_t LargestPackage = 1 << 30;  // bytes
constexpr size_t Patience = 60 * 60;        // seconds; the night's scans wait for it

[[noreturn]] void Refuse(const std::string& object) {
  throw axo_err::Error("virusdie", object);
}

// The link, its removal and the scan script all take the path from here, so they agree as long as
// the setting stays the same.
std::string ScannerLink() {
  return axo_cf::GetPath("vdscanner");
}

/// Whether the scanner is there is told by a setting, which all sessions' menus follow.
void SetInstalled(bool installed) {
  // The option is set before the refresh, so that the menus are built anew with the new value.
  axo_cf::SetOption("Virusdie", installed);
  tvo_api::RefreshDesktop("");
}

void Unpack(const std::string& package) {
  new axo_job::CreateDir(ScannerDir);
  tvo_api::Unzip(package, ScannerDir);
  // What follows opens files of the package to everybody, and writes into them.
  for (const auto& entry : fs::recursive_directory_iterator(ScannerDir)) {
    // The slash at the end matters: without it a link to "/usr/local/vdserver2" would pass as one
    // within the folder. weakly_canonical also resolves a path whose last parts don't exist. The
    // walk itself doesn't follow links to folders.
    if (!entry.is_symlink() || fs::weakly_canonical(entry).string().starts_with(ScannerDir + "/")) continue;
    AXO_LOG(logger, WARNING, "The scanner's package has a link that leads out: '%s'", entry.path().c_str());
    throw axo_err::Error("unzip_proc");
  }
}

/// False when not all of it has come.
bool Fetch(const std::string& url, const std::string& path) try {
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  axo_rpc::HttpQuery().SetMaxSize(LargestPackage).SetTimeout(Patience).Get(url, file);
  // Part of the data may still be in the stream's buffer, so a full disk can show up as late as
  // here.
  return bool(file.flush());
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "The scanner's package doesn't come: %s", error.what());
  return false;
}

// The scanner runs as the customers, who have to reach it whatever the package and the panel's umask say.
void SetUpProgram() {
  axo_file::Attrs(0755).Set(ScannerDir);
  // A package without the program leaves no link behind, instead of one that leads nowhere.
  if (axo_file::Exists(Program)) {
    axo_file::Attrs(0755).Set(Program);
    new axo_job::SymLink(Program, ScannerLink());
  }
  if (const std::string config = ScannerDir + "/config.json"; axo_file::Exists(config))
    axo_file::Attrs(0664).Set(config);
}

// ---- Versions

/// A silent vendor costs a page five seconds, once an hour.
class Offer {
 public:
  std::string Get(bool anew) {
    const std::string url = GetCDNUrl() + "docs/version.txt";
    // Held during the query as well: pages that come meanwhile wait and then take the fresh answer
    // instead of asking again.
    const std::lock_guard lock(mutex_);
    const auto now = std::time(nullptr);
    // The address is compared because settings can change the server or the channel. A clock that
    // was set back makes the answer count as old. An empty answer after a failure is kept for the
    // hour too.
    if (!anew && url == url_ && now >= asked_ && now < asked_ + 3600) return version_;
    url_ = url;
    version_ = Ask(url);
    // Taken anew, as the query itself may have lasted some seconds.
    asked_ = std::time(nullptr);
    return version_;
  }

 private:
  static std::string Ask(const std::string& url) {
    std::ostringstream answer;
    try {
      // A version is a short text, so a few kilobytes and no redirects will do.
      axo_rpc::HttpQuery().SetTimeout(5).SetMaxSize(4096).SetFollowRedirect(false).Get(url, answer);
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, INFO, "The scanner's newest version is unknown: %s", e.what());
      return {};
    }
    return answer.str();
  }

  std::mutex mutex_;
  std::string url_, version_;
  std::time_t asked_ = 0;
};

std::string OfferedVersion(bool anew) {
  // One for the whole process, so all sessions share the answer and its hour.
  static Offer offer;
  std::string text = str::Trim(offer.Get(anew));
  return str::GetWord(text, ' ');
}

std::string InstalledVersion() {
  // The first of the two files that exists decides, whatever is in it.
  for (const char* file : {"/version.txt", "/docs/version.txt"}) {
    if (!axo_file::Exists(ScannerDir + file)) continue;
    std::string text = str::Trim(axo_file::Read(ScannerDir + file));
    return str::GetWord(text, ' ');
  }
  return {};
}

}  // namespace

std::string PackageName() {
  const auto os = axo_env::GetOsType();
  std::string version = axo_env::GetOsVersion();
  const std::string major = str::GetWord(version, '.');
  std::string name;
  // Ubuntu is asked for before the Debian family, as its package has no version in its name.
  // Ubuntu gives "ubuntu-amd64.zip", Debian 12.5 "debian12-amd64.zip", and a Red Hat relative 9.3
  // "centos9-amd64.zip".
  if (os == axo_env::Ubuntu)
    name = "ubuntu";
  else if (axo_env::IsDebianFamily(os))
    name = "debian" + major;
  else
    name = (axo_env::IsRedHatFamily(os) ? "centos" : "") + major;
  return name + "-amd64.zip";
}

std::string GetCDNUrl() {
  const bool eight = axo_env::IsRedHatFamily(axo_env::GetOsType()) && axo_env::GetOsVersion().starts_with("8");
  // On version 8 of the Red Hat family the channel is fixed, and the beta option has no effect
  // there. The address ends with a slash, to which callers add their file.
  const char* channel = eight ? "3.0.0" : axo_cf::FindOption("VirusdieBeta") ? "latest" : "tvo-stable";
  return axo_cf::GetParam("VirusdieDownloadServer") + "/files/vdserver/" + channel + "/";
}

// The package is fetched before anything changes: until then the old scanner goes on working.
void InstallLocal(const KeyPair& keys, bool update) {
  if (keys.first.empty() || keys.second.empty()) Refuse("no_key_pair");
  const axo_file::Tmp package("tmp/virusdie_pack");
  const std::string url = GetCDNUrl() + PackageName() + "?apikey=" + str::url::Encode(keys.first) +
                          "&injectkey=" + str::url::Encode(keys.second);
  if (!Fetch(url, package.path)) Refuse("fetch_install");

  // Noted before the first change. A failure up to here leaves nothing to repair.
  tvo_api::NoteUnfinished(Unfinished, "scanner");
  // Also removes the scan script, which InstallBin writes only if it is missing; that is how a
  // changed text reaches an older installation.
  if (update) UninstallLocal(true);
  Unpack(package.path);
  SetUpProgram();
  SetConfigValueStr("vdbApiKey", keys.first);
  InstallPeriodic();
  InstallBin();
  // Comes last, so the option tells of a complete scanner only. On an update it is on already.
  if (!update) SetInstalled(true);
}

void UninstallLocal(bool keep_data) {
  tvo_api::NoteUnfinished(Unfinished, "scanner");
  new axo_job::RemoveFile(ScannerDir);
  new axo_job::RemoveFile(ScannerLink());
  new axo_job::RemoveFile(ScanScript);
  // An update stops here and keeps the reports, the work folder, the daily task and the options.
  if (keep_data) return;
  new axo_job::RemoveFile(WorkDir);
  tvo_api::task::Remove(GetVirusdieDaily());
  const auto reports = tvo_db::GetCache()->Get<VDReports>();
  // The condition is true for every row, so the reports of all users go.
  reports->DbDelete("1=1");
  if (axo_cf::FindOption("VirusdieAutoUpdate")) axo_cf::SetOption("VirusdieAutoUpdate", false);
  if (VirusdieInstalled()) SetInstalled(false);
}

void InstallBin() {
  if (!axo_file::Exists(WorkDir)) axo_file::MkDir(WorkDir);
  const axo_file::Attrs attrs(0700);
  if (!axo_file::Exists(ScanScript)) axo_file::Create(ScanScript, VdscanContent(), &attrs);
}

// The second argument is read by two shells: here as a part of one word, then by the user's own as a line. su would
// refuse a suspended user, who is often the one with the malware.
std::string VdscanContent() {
  // $1 is the user and $2 the line from PrepareToScan. The first shell puts $2 in without reading
  // its quotes, the second one undoes what Quote has added. Errors go to the normal output, and
  // the scanner's exit code becomes the script's.
  return "#!/bin/sh\n\nrunuser -s /bin/sh -c \"" + ScannerLink() + " $2\" $1 2>&1\nexit $?\n";
}

void InstallPeriodic() {
  AXO_DEBUG(logger, "%s", "register rep collect");
  periodic::RegisterAction("virusdie.repcollect", "", "VirusdieRepcollectPeriod");
  // Runs at 3:10 each night. The command is also what UninstallLocal names to remove the task, so
  // both take it from GetVirusdieDaily.
  tvo_api::task::Schedule(GetVirusdieDaily(), "10 3 * * *", "Panvera Virusdie daily check autorun task");
  periodic::RegisterAction("virusdie_send_admin_reports", "", "VirusdieAdminReportsPeriod");
}

std::string GetVirusdieDaily() {
  // Built at the first call from the folder that is current then, and the same from there on.
  static const std::string command =
      axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl -m panvera virusdie.runall");
  return command;
}

std::string GetVDVersion(VDVersion which) {
  // The offered version may be up to an hour old here, which spares pages the query.
  return which == VDVersion::Available ? OfferedVersion(false) : InstalledVersion();
}

void SplitVersion(std::string version, int& major, int& minor, int& build) {
  // Takes the parts from the end: "2.5.2" gives build 2, then minor 5, then major 2.
  for (int* part : {&build, &minor, &major}) *part = static_cast<int>(str::Int(str::RGetWord(version, '.')));
}

bool ShouldUpdate(const std::string& available, const std::string& installed) {
  // An unknown version on either side is no reason to update.
  if (available.empty() || installed.empty()) return false;
  int offered[3], present[3];
  SplitVersion(available, offered[0], offered[1], offered[2]);
  SplitVersion(installed, present[0], present[1], present[2]);
  // Compares numbers, not text: 2.9.5 is lower than 2.10.0 because 9 is less than 10. Equal or
  // older offers give false.
  return std::lexicographical_compare(present, present + 3, offered, offered + 3);
}

void ShowUpdateBanner(Session& ses, const std::string& available, const std::string& installed, bool link) {
  // With automatic updates on, the nightly round takes care of it and nobody needs the hint.
  if (GetPropValue("auto_update", "") == "on" || !ShouldUpdate(available, installed)) return;
  auto banner = ses.NewBanner("virusdie_update_banner", Session::Banner::Info);
  banner.SetParam("value", available);
  if (link) banner.SetLink("virusdie.settings", Session::Banner::Func);
}

namespace {

struct VirusdieUpdate : tvo_api::Action {
  VirusdieUpdate() : Action("virusdie.update", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    // Asks the vendor anew, as the kept answer could miss a version that has just come out.
    if (!ShouldUpdate(OfferedVersion(true), InstalledVersion())) {
      AXO_DEBUG(logger, "%s", "There is no new version for virusdie");
      return;
    }
    AXO_DEBUG(logger, "%s", "We should update virusdie");
    InstallLocal({axo_cf::GetParam("VirusdieApiKey"), axo_cf::GetParam("VirusdieInjectKey")}, true);
  }
};

struct EventVDUpdate : tvo_api::Event {
  EventVDUpdate() : Event("virusdie.runall", "virusdie_update_before_run", After, "") {}

  // A vendor who is out of reach must not cost the night's scans.
  void BeforeExecute(Session&) const override {
    // RunApart waits for the update, so the scans are queued after it, and only logs a failure.
    if (VirusdieInstalled() && GetPropValue("auto_update", "") == "on")
      RunApart([] { tvo_api::Submit("virusdie.update"); });
  }
};

/// What was set aside is back by now; what a first installation had begun to unpack goes.
void Repair(const std::string&, const StringMap&) {
  // The option is set at the very end of a first installation. If it is on, an update was broken
  // off, and the scanner's files must stay.
  if (VirusdieInstalled()) return;
  new axo_job::RemoveFile(ScannerDir);
  new axo_job::RemoveFile(ScannerLink());
}

}  // namespace

void MakeUpdates() {
  new VirusdieUpdate;
  new EventVDUpdate;
  tvo_api::OnUnfinished(Unfinished, Repair);
}

}  // namespace plugin_virusdie
