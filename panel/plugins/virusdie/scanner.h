#pragma once
#include <tvoapi/session.h>

#include <string>
#include <utility>

/// The vendor's scanner on this server: how it comes, is renewed and goes.
namespace plugin_virusdie {

/// The server's two keys: for the vendor's interfaces, and for the downloads.
using KeyPair = std::pair<std::string, std::string>;

/// Both are part of the transaction: when it fails, what stood before is back. An update leaves all settings, reports
/// and entries of the crontab alone. Throws errors "virusdie", "unzip_path" and "unzip_proc".
void InstallLocal(const KeyPair& keys, bool update);
void UninstallLocal(bool keep_data);

/// The script through which all scans run, as the user whom its first argument names. The second is a line of shell
/// with the scanner's arguments.
inline constexpr char ScanScript[] = "var/virusdie/runvdscan.sh";
/// Makes it unless it is there.
void InstallBin();
std::string VdscanContent();

/// Has the reports collected and told, and the nightly scan started.
void InstallPeriodic();
std::string GetVirusdieDaily();

enum class VDVersion { Installed = 0, Available = 1 };
/// Empty when it is unknown. What the vendor offers is asked for once an hour at most.
std::string GetVDVersion(VDVersion which);
/// The last three numbers of a version; missing ones are 0.
void SplitVersion(std::string version, int& major, int& minor, int& build);
bool ShouldUpdate(const std::string& available, const std::string& installed);
/// Tells an administrator who has to update by hand that he should.
void ShowUpdateBanner(tvo_api::Session& ses, const std::string& available, const std::string& installed, bool link);

/// Where the vendor keeps the packages for this system.
std::string GetCDNUrl();
std::string PackageName();

/// Make their functions and events, in the module's constructor.
void MakeSettingsPage();
void MakeUpdates();

}  // namespace plugin_virusdie
