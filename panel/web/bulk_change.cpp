#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <web/bulk_change.h>
#include <web/web_misc.h>

#include <optional>
#include <utility>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

thread_local const BulkChange* current = nullptr;

bool Passes(const std::string& command, const std::string& file) {
  std::string output;
  if (RunCmd(command, output)) return true;
  AXO_LOG(logger, INFO, "'%s' fails by itself, so all is tested: %s", file.c_str(), output.c_str());
  return false;
}

/// With this name defined, the panel's file among Apache's includes no site.
bool ApachePassesAlone(const std::string& file) {
  std::string command = axo_cf::GetPath("apachectl") + " -t -D PANVERA_NO_SITES";
  if (file.starts_with(axo_file::GoodPath(GetValidConfPath("apache-vhosts")) + "/"))
    command += " -c " + axo_proc::Escape("Include " + QuotePath(file));
  return Passes(command, file);
}

/// What nginx's main file has before its http block: its modules, and its user, to whom even a test hands nginx's
/// working folders.
std::optional<std::string> NginxHead(std::string main) {
  std::string head;
  while (!main.empty()) {
    const std::string line = str::GetWord(main, '\n');
    if (str::Trim(str::CGetWord(line, '{')) == "http") return head;
    head += line + "\n";
  }
  return std::nullopt;
}

/// The line with the zone of a site that limits its requests. Those of the others would cost a megabyte each.
std::string NginxZone(const std::string& file) {
  std::string site = axo_file::Name(file);
  str::RGetWord(site, '.');
  const std::string zones = axo_file::ReadE(GetNginxLimitReq());
  const size_t at = zones.find(" zone=" + site + ":");
  return at == std::string::npos ? "" : str::CGetWord(zones.substr(zones.rfind('\n', at) + 1), '\n');
}

bool NginxPassesAlone(const std::string& file) {
  const std::string main = GetValidConfPath("nginx-conf");
  const auto head = NginxHead(axo_file::ReadE(main));
  if (!head) return false;
  // Relative includes are looked for beside the main file.
  const axo_file::Tmp small(axo_file::ConcatPath(axo_file::SplitPath(main).first, ".one-site"));
  axo_file::Write(small.path, *head + "http {\nserver_names_hash_bucket_size 512;\n" +
                                  "include conf.d/panvera-catalog*.conf;\n" + NginxZone(file) + "\ninclude " +
                                  QuotePath(file) + ";\n}\n");
  return Passes(axo_cf::GetPath("nginx") + " -t -c " + axo_proc::Escape(small.path), file);
}

}  // namespace

BulkChange::BulkChange(Tests tests) : tests_(tests), outer_(std::exchange(current, this)) {}

BulkChange::~BulkChange() {
  current = outer_;
}

bool BulkChange::IsOn() {
  return current != nullptr;
}

bool BulkChange::IsTakingAway() {
  return current && current->tests_ == None;
}

bool BulkChange::SparesApacheTest(const std::string& file) {
  return current && (current->tests_ == None || ApachePassesAlone(file));
}

bool BulkChange::SparesNginxTest(const std::string& file) {
  return current && (current->tests_ == None || NginxPassesAlone(file));
}

std::string KeptFile(const std::string& server, const std::string& site) {
  return axo_file::ConcatPath("var/webreconfigure", server, site + ".conf");
}

}  // namespace web
