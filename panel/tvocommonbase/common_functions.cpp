/*
 * Finds out facts about the server, largely by running programs and reading what they print:
 * versions of software, and whether nginx can speak HTTP/2. Other functions work on the panel's
 * own data, through its database or internal calls, to fill new columns, to name and date
 * certificates, and to hand over an application's password. GetVersions keeps its last answer
 * between calls, under a lock, until the time of the package databases changes.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/private.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace common_functions {
namespace {

constexpr char PublicIpServices[] = "PublicIpServices";

TVO_MODULE(common_functions, "") {
  axo_cf::AddParam(PublicIpServices, "");
}

/// The packages that may bring each program; the first one that is installed tells the version.
std::map<std::string, StringVector> Packages() {
  std::map<std::string, StringVector> packages = {
      {"mysql_version", {"mysql-server", "mariadb-server", "MariaDB-server"}},
      {"perl_version", {"perl"}},
  };
  // On a system of neither family there are no entries for Apache and PHP, so GetVersions leaves
  // them out.
  if (axo_env::IsDebianFamily(axo_env::GetOsType())) {
    packages["apache_version"] = {"apache2"};
    packages["php_version"] = {"php5-common", "php7.0-common", "php7.2-common", "php7.3-common", "php8.2-common"};
  } else if (axo_env::IsRedHatFamily(axo_env::GetOsType())) {
    packages["apache_version"] = {"httpd"};
    packages["php_version"] = {"php-common"};
  }
  return packages;
}

std::string Output(const std::vector<std::string>& program) {
  axo_proc::Execute run(program, axo_proc::Execute::OutPipe);
  return run.Str();
}

// All packages in one question: each costs the package manager as much as all of them.
StringMap FindVersions() {
  const auto wanted = Packages();
  std::vector<std::string> question = {"sbin/pkginfo.sh", "show"};
  for (const auto& [name, packages] : wanted) question.insert(question.end(), packages.begin(), packages.end());
  StringMap installed, versions;
  std::istringstream answer(Output(question));
  for (std::string line; std::getline(answer, line);) {
    // A line of the answer is the package, a tab and its version. GetWord takes the name off, so
    // that only the version remains in the line.
    const std::string package = str::GetWord(line, '\t');
    installed[package] = str::Trim(line);
  }
  for (const auto& [name, packages] : wanted)
    for (const auto& package : packages)
      if (const auto found = installed.find(package); found != installed.end()) {
        versions[name] = found->second;
        break;
      }
  versions["kernel_version"] = str::Trim(Output({"uname", "-r"}));
  // A program that printed nothing, such as a uname that failed, counts as not installed.
  std::erase_if(versions, [](const auto& item) { return item.second.empty(); });
  return versions;
}

// Changes whenever a package is installed, upgraded or removed.
long PackagesTime() {
  // The sum serves only to be compared with an earlier one. A missing database adds nothing, and
  // with both missing it stays 0, which GetVersions takes as unknown.
  long time = 0;
  for (const char* database : {"/var/lib/dpkg/status", "/var/lib/rpm"})
    if (const axo_file::Info info(database, axo_file::IgnoreMissed); !info.IsMissed()) time += info.Time();
  return time;
}

}  // namespace

// Package managers take their time, and people open the page often.
void GetVersions(StringMap& versions) {
  // These are never destroyed, so threads that still run while the process ends can use them.
  static auto lock = new axo_thread::SafeLock;
  static auto known = new StringMap;
  static long known_time = 0;
  // Taken before the packages are asked: if one is installed meanwhile, the older time is stored
  // with the answer, and the next call asks again.
  const long time = PackagesTime();
  {
    axo_thread::SafeSection section(*lock);
    if (time && time == known_time) {
      versions = *known;
      return;
    }
  }
  // The lock is not held while the package manager works, so nobody waits for it there. Two
  // callers may then ask at the same time, and the later answer is kept.
  versions = FindVersions();
  axo_thread::SafeSection section(*lock);
  *known = versions;
  known_time = time;
}

std::string GetPublicIp() {
  const auto urls = str::Split<StringVector>(axo_cf::GetParam(PublicIpServices), " ");
  // Each query writes into its own stream and the loop below gets it back by pointer, so the
  // vector has its full size from the start and must not grow. It stands before the try block to
  // outlive the queries.
  std::vector<std::ostringstream> answers(urls.size());
  try {
    axo_rpc::Multi multi;
    // The queries run side by side, so their timeouts overlap: three silent services cost about
    // five seconds, not fifteen.
    for (size_t i = 0; i < urls.size(); ++i)
      axo_rpc::HttpQuery().SetTimeout(5).SetMaxSize(4096).SetMulti(&multi).Get(urls[i], answers[i]);
    while (!multi.empty()) {
      const auto done = multi.Wait();
      const std::string answer = str::Trim(static_cast<std::ostringstream*>(done.out)->str());
      // The first answer that is an address wins. Anything else, such as an error page, is passed
      // over and the loop waits for the next. The test gets a copy, so the answer is returned as
      // it came.
      if (std::string ip = answer; test::Ip(ip)) return answer;
    }
  } catch (const std::exception& error) {
    AXO_LOG(tvopriv_helpers::logger, WARNING, "Failed to get public IP: %s", error.what());
  } catch (...) {
    AXO_LOG(tvopriv_helpers::logger, WARNING, "Failed to get public IP: unknown exception");
  }
  return {};
}

void SetNodeAndParam(tvo_api::Session& ses, const std::string& name, const std::string& value) {
  ses.NewNode(name, value);
  ses.SetParam(name, value);
}

void FixPresetBackup() {
  const tvo_api::Fix fix("fix_preset_backup", true);
  if (!fix) return;
  tvo_db::GetCache()->Query("UPDATE preset SET backup='on'");
  // The query changes the table directly, so rows of it that are still cached would show the old
  // value.
  tvo_db::GetCache()->ClearCache("preset");
}

void FixEmailDomainSecureAlias() {
  const tvo_api::Fix fix("fix_TVO-61_fill_secure_alias_field", true);
  if (!fix) return;
  const auto cache = tvo_db::GetCache();
  // For the domain example.com this gives mail.example.com.
  cache->Query("UPDATE emaildomain SET secure_alias=" + cache->ConcatValues("'mail'", "name", ".") +
               " WHERE secure='on'");
  cache->ClearCache("emaildomain");
}

}  // namespace common_functions

int axo_env::GetOSArchitecture() {
  // It is the pointer size of this program's own build: 8 with 64 bits, 4 with 32.
  return sizeof(void*);
}

bool axo_env::IsSystemdOS() {
  // The major release from which the answer is yes. A system that is not listed gets a no.
  const std::map<OsTypeEnum, long> since = {{Debian, 8}, {CentOS, 7}, {Ubuntu, 16}};
  const auto first = since.find(GetOsType());
  return first != since.end() && str::Int(GetOsVersion()) >= first->second;
}

bool common_web::CheckNginxHttp2() {
  AXO_LOG(tvopriv_helpers::logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!tvo_api::HasFeature("nginx")) return false;
  // nginx writes this text to the error stream, so both streams are read.
  const std::string output = axo_proc::Execute(axo_cf::GetPath("nginx") + " -V", axo_proc::Execute::OutAndErr).Str();
  // The line feed in front lets the search below match at the start of a line, even the very
  // first. From "built with OpenSSL 1.1.1k" it leaves the rest of that line, whose first word is
  // the version.
  std::string rest = "\n" + output;
  str::GetWord(rest, "\nbuilt with OpenSSL");
  const std::string openssl = str::CGetWord(str::Trim(str::GetWord(rest, '\n')));
  const bool has_module = output.find("with-http_v2") != std::string::npos;
  const bool has_alpn = str::CompareVersion(openssl, "1.0.2") >= 0;  // by which browsers agree on the protocol
  AXO_DEBUG(tvopriv_helpers::logger, "Version openssl %s %d %d", openssl.c_str(), has_module, has_alpn);
  return has_module && has_alpn;
}

std::string sslcert::GetSelfsignedCertName(const std::string& base, const std::string& owner) {
  StringSet taken;
  const auto list = tvo_api::InternalCall("sslcert", {{"su", owner}, {"out", "xml"}});
  for (const auto& name : list.GetNodes("/doc/elem/name")) taken.insert(name.Str());
  std::string name = base;
  // With "site" and "site_1" taken, the loop ends at "site_2".
  for (long number = 1; taken.contains(name); ++number) name = str::Append(base, str::Str(number), "_");
  return name;
}

bool sslcert::EndsSoon(const std::string& owner, const std::string& name) {
  const auto form = tvo_api::InternalCall("sslcert.edit", StringMap{{"elid", owner + "%#%" + name}});
  // One that has already ended also counts.
  return axo_crypto::x509::Decode(form.GetNode("/doc/crt").Str()).GetNotAfter() < axo_date::DateTime().AddMonth(1);
}

std::string sslcert::SelfsignedEndDate() {
  return axo_date::DateTime().AddMonth(10 * 12).AsDate();
}

void aps::AddAdminPasswordToXml(tvo_api::Session& ses) {
  if (!ses.IsSubmitted() || !ses.Has("script_selector") || ses.Param("script_selector") == "*") return;
  // The left join keeps a site without an installation record. Its password is then null and goes
  // out as an empty text.
  const auto site = tvo_db::GetCache()->Query(
      "SELECT u.users, a.admin_password FROM webdomain w JOIN users u ON u.id = w.users LEFT JOIN aps_autoinstall a ON "
      "a.webdomain = w.id WHERE w.name = ?",
      ses.Param("webdomain_name"));
  if (site->Eof()) return;
  const int level = ses.auth.level();
  // Administrators get it for each site, a reseller only when the site's user belongs to him, and
  // lower levels not at all.
  if (level >= axo_access::Admin || (level == axo_access::Reseller && site->AsString(0) == ses.auth.ext("id")))
    ses.NewNode("aps_admin_password", site->IsNull(1) ? "" : tvo_db::Decode(site->AsString(1)))
        .SetProp("saveoutput", "yes");  // else the wizard keeps it from its caller
}
