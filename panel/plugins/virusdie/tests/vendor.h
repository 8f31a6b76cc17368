#pragma once
#include <kit/panel.h>
#include <kit/service.h>

#include <memory>
#include <string>

/// A panel whose antivirus comes from a stand-in for the vendor.
class VirusdieTest : public testkit::PanelTest {
 protected:
  using Service = testkit::Service;

  /// False where no system can be started.
  static bool HostWithVendor(const std::string& packages = "") {
    if (!Host({.installed = packages})) return false;
    vendor = std::make_unique<Service>(Answer, Service::Place{.system = system().Pid()});
    InPanel("printf '%s\\n' 'VirusdieDownloadServer " + vendor->Address() + "' 'VirusdieSamplesApi " +
            vendor->Address() + "/api/' 'VirusdieSiteScanApi " + vendor->Address() +
            // Two can't collect reports at once: the panel must not begin while a test does.
            "/' 'VirusdieRepcollectPeriod 600' >>etc/panvera.conf");
    return true;
  }
  static void TearDownTestSuite() {
    vendor.reset();
    PanelTest::TearDownTestSuite();
  }

  /// What the server needs, and the scanner itself.
  static void Install() {
    EnterKeys();
    Must("virusdie.settings sok=ok");
  }
  static void EnterKeys() {
    InPanel("printf '%s\\n' 'VirusdieApiKey api-secret' 'VirusdieInjectKey inject-secret' >>etc/panvera.conf");
  }

  /// The package holds the scanner of this folder.
  static std::string Package() {
    const std::string scanner = testkit::SourceDir() + "/panel/plugins/virusdie/tests/scan";
    testkit::WriteFile("zip.py", R"(import sys, zipfile
with zipfile.ZipFile('package.zip', 'w') as package:
    package.write(sys.argv[1], 'scan')
    config = zipfile.ZipInfo('config.json')
    if len(sys.argv) > 3: config.external_attr = 0o120777 << 16
    package.writestr(config, sys.argv[3] if len(sys.argv) > 3 else '{"vdbHost": "db.example", "threads": 3}')
    package.writestr('version.txt', sys.argv[2] + ' stable')
)");
    testkit::Shell("python3 zip.py " + testkit::Quote(scanner) + " " + packed + " " + config_link);
    return testkit::ReadFile("package.zip");
  }

  static Service::Answer Answer(const Service::Request& request) {
    const std::string folder = "/files/vdserver/tvo-stable/";
    if (request.target == folder + "docs/version.txt") return {offered + " stable\n"};
    const bool keys = request.target.ends_with(".zip?apikey=api%2Dsecret&injectkey=inject%2Dsecret");
    if (request.target.starts_with(folder) && keys && !packed.empty()) return {Package()};
    if (request.target.starts_with("/lookup/") && request.headers.at("cookie") == "apikey=api-secret") return listed;
    if (request.target.starts_with("/api/") && request.headers.at("cookie") == "apikey=api-secret") {
      asked += request.target + " " + request.body + "\n";
      return samples;
    }
    return {"", 403};
  }

  static inline std::string offered = "3.1.9", packed = "3.1.9";  // versions; without a package there is no download
  static inline std::string config_link;  // where the package's settings lead, if they are a link
  static inline Service::Answer listed = {R"({"status":0,"blacklisted":[]})"};  // what is known of every site
  static inline Service::Answer samples;                                        // what is said of files that were sent
  static inline std::string asked;                                              // about them
  static inline std::unique_ptr<Service> vendor;
};
