/*
 * Turns a request's parameters into paths, commands and template values for the configuration of
 * Apache and nginx. Names of owners and sites pass through one check before they become part of a
 * path, and the path functions build on each other, from the folder to the owner to the file. The
 * two configuration tests run a shell command, log what a failed one said and turn it into an
 * exception. Version queries use the same command runner to choose the TLS protocols. The
 * functions keep no state between calls; what they need comes from the session, the settings and
 * the disk.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <template/template.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/home_files.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/bulk_change.h>
#include <web/patterns.h>
#include <web/web_misc.h>

#include <algorithm>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

using axo_file::ConcatPath;
using tvo_api::Session;

/// The name, if it is that of one entry of a folder.
const std::string& EntryName(const char* object, const std::string& name) {
  // The bytes are compared unsigned, or those of UTF-8 letters would be negative and count as
  // control characters. The result refers to the caller's own string, so a temporary passed in
  // must be used up within the same expression.
  const bool odd = std::ranges::any_of(name, [](unsigned char c) { return c == '/' || c < ' '; });
  if (odd || name.empty() || name == "." || name == "..") throw axo_err::Value(object, name);
  return name;
}

std::string OwnerFolder(const std::string& folder, const std::string& owner) {
  // The owner is checked before anything is made: "../x" is refused for its slash instead of
  // leading out of the folder.
  const std::string path = ConcatPath(folder, EntryName("owner", owner));
  if (!axo_file::Exists(path)) new axo_job::CreateDir(path);
  return path;
}

// The owner's folder among the server's files is asked for first, even when the file is then
// parked. A request without `active` takes that folder too; only a parameter that is there and not
// checked leads to the owner's own temporary folder, which is made at once.
std::string StashPath(Session& ses, const std::string& server, const std::string& file) {
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"));
  std::string folder = OwnerFolder(GetValidConfPath(server + "-vhosts"), owner->Name);
  if (ses.Has("active") && !ses.Checked("active")) {
    folder = ConcatPath(owner->GetAxoUserTmp(), server);
    axo_file::MkDir(folder);
  }
  const std::string path = ConcatPath(folder, file);
  AXO_LOG(logger, INFO, "placement of configuration file: '%s'", path.c_str());
  return path;
}

/// What PHP sends a site's mail with. Never empty: a process of PHP-FPM would keep what it was told for another site.
std::string PhpMailer(const std::string& webmaster) {
  const std::string domain = webmaster.substr(webmaster.find('@') + 1);
  if (domain.empty()) return "/usr/sbin/sendmail -t -i";
  const std::string program = ConcatPath(axo_file::GetCurrentDir(), "sbin/sitemail");
  const std::string folder = ConcatPath(axo_cf::GetPath("MailHomeDir"), domain);
  return SafeInQuotes(program + " '" + webmaster + "' '" + folder + "' -t -i");
}

std::string LogPath(const std::string& site, const char* ending) {
  const std::string folder = ConcatPath(axo_cf::GetPath("DefaultHomeDir"), "httpd-logs");
  // Mode 0711 lets other accounts open a log whose name they know, but not list the folder and so
  // learn the names of all sites. The parent folder is made separately, without these rights.
  const axo_file::Attrs unlisted(0711, 0, 0);
  if (home_files::IsPlanted(folder)) axo_file::RemoveFile(folder);
  if (!axo_file::Exists(folder)) {
    axo_file::MkDir(axo_file::SplitPath(folder).first);
    axo_file::MkDir(folder, &unlisted);
  }
  // The name is checked before the ending is added, for an empty name or ".." would pass as part
  // of a longer one.
  return ConcatPath(folder, EntryName("name", site) + ending);
}

/// Whether the test passes; what a failed one said is logged and left in `output`.
bool Passes(const char* server, const std::string& command, const std::string& file, std::string& output) {
  if (RunCmd(WithManyFiles(command), output)) return true;
  AXO_LOG(logger, ERROR, "%s configtest failed: %s", server, output.c_str());
  AXO_LOG(logger, WARNING, "\n%s", axo_file::ReadE(file).c_str());
  return false;
}

[[noreturn]] void FailTest(const std::string& file, const std::string& output) {
  throw axo_err::Error("web", "configtest", file).add_param("res", output, axo_access::AccessAdmin);
}

/// What nginx says of its table of names in the line that tells why it failed. Its warnings name these sizes too.
std::string HashSizes(std::string output) {
  // GetWord cuts the text up to the marker, so only what follows "[emerg]" is left. Without that
  // marker the reason is empty, no size is found, and the caller reports an ordinary failed test.
  str::GetWord(output, "[emerg]");
  const std::string reason = str::GetWord(output, '\n');
  const auto size = [&](const std::string& name) {
    const std::string word = GetWordAfter(reason, name + ": ");
    if (!word.empty()) AXO_DEBUG(logger, "%s: %s", name.c_str(), word.c_str());
    return word;
  };
  const std::string max = size("server_names_hash_max_size"), bucket = size("server_names_hash_bucket_size");
  // The comma keeps the places apart: sizes 512 and 64 give "512,64", the first alone "512", the
  // second alone ",64".
  return bucket.empty() ? max : max + "," + bucket;
}

/// The version of the TLS library of the installed server; empty when the server itself is too old for TLS 1.3.
std::string ServersOpenSsl() {
  std::string output;
  // nginx is asked first, and when it answers, Apache is not looked at. Its line "nginx version:
  // nginx/1.24.0" gives "1.24.0", the word behind the first slash.
  if (RunCmd("nginx -V", output)) {
    const std::string version = GetWordAfter(output, "/");
    AXO_DEBUG(logger, "Nginx version: '%s'", version.c_str());
    return str::CompareVersion(version, "1.13.0") >= 0 ? GetWordAfter(output, "OpenSSL") : "";
  }
  if (!RunCmd("apachectl -v", output)) return {};
  const std::string version = GetWordAfter(output, "/");
  AXO_DEBUG(logger, "Apache version: '%s'", version.c_str());
  // Apache's own output is used only for its version, so the library's version is taken from the
  // openssl program instead.
  if (str::CompareVersion(version, "2.4.37") < 0 || !RunCmd("openssl version", output)) return {};
  return GetWordAfter(output, "OpenSSL");
}

bool IsSecret(const std::string& param) {
  return param.find("passw") != std::string::npos || param.ends_with("confirm") || param == "pwhash";
}

// The last part of the name is cut off before the test: ".site.conf.todelete.x1" becomes
// ".site.conf.todelete" and matches, while ".site.conf.todelete" becomes ".site.conf" and does
// not. The name is passed by value because it is shortened here.
bool IsSetAside(std::string name) {
  if (!name.starts_with('.')) return false;
  str::RGetWord(name, '.');
  return name.ends_with(".todelete");
}

void RemoveSetAside(const std::string& folder) {
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) {
    const auto info = dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    // Links are left alone, even those with a matching name, so the walk never leaves the folder
    // through one. An entry may also vanish between the listing and this look at it.
    if (info.IsMissed() || info.IsLink()) continue;
    if (IsSetAside(dir.name())) {
      axo_file::Remove(dir.FullName());
    } else if (info.IsDir()) {
      RemoveSetAside(dir.FullName());
    }
  }
}

}  // namespace

std::string GetValidConfPath(const std::string& name) {
  const std::string path = axo_cf::GetPath(name);
  if (path.empty()) throw axo_err::Error("web", "missedconfpath", name);
  return path;
}

std::string GetValidConfParam(const std::string& name) {
  const std::string value = axo_cf::GetParam(name);
  if (value.empty()) throw axo_err::Error("web", "missedconfparam", name);
  return value;
}

std::string GetConfigPath(Session& ses, const std::string& folder) {
  // An existing site is found by `elid` even if the request also carries a new `name`. The key is
  // passed on so that an error names the parameter that was really read.
  const char* key = ses.Param("elid").empty() ? "name" : "elid";
  const std::string file = EntryName(key, ses.Param(key));
  return ConcatPath(OwnerFolder(folder, ses.Param("owner")), file);
}

std::string GetApacheConfigPath(Session& ses, const std::string& folder) {
  return GetConfigPath(ses, folder);
}

std::string GetNginxConfigPath(Session& ses, const std::string& folder) {
  return GetConfigPath(ses, folder) + ".conf";
}

std::string GetApacheConfigPath(Session& ses) {
  return GetApacheConfigPath(ses, GetValidConfPath("apache-vhosts"));
}

std::string GetNginxConfigPath(Session& ses) {
  return GetNginxConfigPath(ses, GetValidConfPath("nginx-vhosts"));
}

std::string GetStashApacheConfigPath(Session& ses, const std::string& site) {
  // The name is encoded first, so that the check sees the very text that becomes the file's name.
  return StashPath(ses, "apache", EntryName("name", str::puny::Encode(site)));
}

std::string GetNginxStashConfigPath(Session& ses, const std::string& site) {
  return StashPath(ses, "nginx", EntryName("name", str::puny::Encode(site)) + ".conf");
}

std::string GetDataPath(const std::string& site) {
  return ConcatPath(GetValidConfPath("nginx-vhosts-resources"), EntryName("name", site));
}

std::string GetReqLimitPath(const std::string& site) {
  return ConcatPath(GetDataPath(site), "reqlimit.conf");
}

std::string GetNginxLimitReq() {
  return ConcatPath(GetValidConfPath("nginx-conf.d"), "tvolimitreq.conf");
}

std::string GetAccessLogPath(const std::string& site) {
  return LogPath(site, ".access.log");
}

std::string GetErrorLogPath(const std::string& site) {
  return LogPath(site, ".error.log");
}

axo_file::Attrs LogRights(axo_file::GidType group) {
  constexpr int bin = 2;  // an account as which nobody works
  return axo_file::Attrs(0660, bin, group);
}

void CreateLogFile(const std::string& path, axo_file::GidType group) {
  const axo_file::Info old(path, axo_file::IgnoreMissed);
  // A log that already has this group is kept, and so is anything that isn't a plain file.
  if (!old.IsMissed() && (!old.IsFile() || old.Group() == group)) return;
  // The earlier log must leave its place before the new one is created under the same path.
  new axo_job::MoveFile(path, path + ".previous");
  const axo_file::Attrs attrs = LogRights(group);
  new axo_job::CreateFile(path, "", &attrs);
}

bool RunCmd(const std::string& command, std::string& output) {
  axo_proc::Execute program(command, axo_proc::Execute::OutAndErr);
  output = program.Str();
  return program.Result() == 0;
}

std::string WithManyFiles(const std::string& command) {
  // If the large limit is refused, the soft limit is raised to the hard one. The semicolon runs
  // the command even when both attempts fail, and the exit status is then the command's own.
  return "ulimit -n 1048576 2>/dev/null || ulimit -n \"$(ulimit -Hn)\" 2>/dev/null; " + command;
}

std::string GetWordAfter(std::string text, const std::string& marker) {
  str::GetWord(text, marker);
  // Without the trim, the blank behind a marker such as "OpenSSL" would make the first word empty.
  return str::CGetWord(str::Trim(text));
}

void ApacheConfigTest(const std::string& file) {
  if (BulkChange::SparesApacheTest(file)) return;
  std::string output;
  if (!Passes("apache", axo_cf::GetPath("apachectl") + " configtest", file, output)) FailTest(file, output);
}

void NginxConfigTest(const std::string& file) {
  if (BulkChange::SparesNginxTest(file)) return;
  std::string output;
  if (Passes("nginx", axo_cf::GetPath("nginx-configtest"), file, output)) return;
  const std::string sizes = HashSizes(output);
  // FailTest doesn't return, so the next line is reached only when nginx named at least one size.
  if (sizes.empty()) FailTest(file, output);
  throw axo_err::Error("web", "nginx_cache_size", sizes);
}

std::string GetDefaultSSLProtocols() {
  std::string protocols = "TLSv1 TLSv1.1 TLSv1.2";
  const std::string openssl = ServersOpenSsl();
  AXO_DEBUG(logger, "OpenSSL version: '%s'", openssl.c_str());
  if (str::CompareVersion(openssl, "1.1.1") >= 0) protocols += " TLSv1.3";
  AXO_DEBUG(logger, "Default SSL protocols: '%s'", protocols.c_str());
  return protocols;
}

std::string GetSecureProtos() {
  auto protocols = str::Split<StringVector>(axo_cf::GetParam("SSLSecureProtocols"), " ");
  for (auto& protocol : protocols) protocol.insert(0, 1, '+');
  return str::Join(protocols, " ");
}

bool IsNginxProxyLocal(const Session& ses) {
  if (ses.Checked("nginx_proxy_local")) return true;
  auto sites = str::Split<StringSet>(ses.Param("nginx_proxy_local_domains"), ",");
  // An empty list or a stray comma can leave an empty word, which would match a new site that has
  // no `elid` yet.
  sites.erase("");
  return sites.contains(ses.Param("elid"));
}

std::string GetNginxListenFlags(const Session& ses) {
  return ses.Checked("foreground") && !IsNginxProxyLocal(ses) ? "default_server" : "";
}

std::string GetNginxSslListenFlags(const Session& ses) {
  // "ssl" comes first and the other words follow as they apply, up to "ssl default_server http2".
  // The global property turns HTTP/2 on even for a site that hasn't chosen it.
  const std::string flags = str::Append("ssl", GetNginxListenFlags(ses), " ");
  return ses.Checked("http2_on") || tvo_db::GetProp("http2_global") == "on" ? flags + " http2" : flags;
}

std::string DecorateIp(std::string ip) {
  return test::Ip6(ip) ? "[" + ip + "]" : ip;
}

std::string ListenList(std::string addresses, const std::string& port) {
  std::string list;
  while (!addresses.empty()) str::inpl::Append(list, DecorateIp(str::GetWord(addresses)) + ":" + port, " ");
  return list;
}

std::string RegularizeIPAddr(const std::string& list) {
  StringSet words;
  for (std::string rest = list; !rest.empty();) words.insert(str::GetWord(rest));
  return str::Join(words, " ");
}

std::string GetTemplate(const std::string& path) {
  const std::string name = axo_file::Name(path);
  if (!name.ends_with(".template")) return path;
  // Only the file's name counts, so one own template replaces those of the same name from
  // different folders.
  const std::string own = ConcatPath("etc/templates", name);
  const axo_file::Info info(own, axo_file::IgnoreMissed);
  if (info.IsMissed() || !info.IsFile()) return path;
  AXO_DEBUG(logger, "Template '%s' vs. '%s'", own.c_str(), name.c_str());
  return own;
}

void FillParserValues(const Session& ses, axo_template::ParserTemplate& parser) {
  const bool editing = ses.action.name() == "webdomain.edit";
  StringVector names;
  ses.BaseSession::GetParams(names);
  for (const auto& name : names) {
    if (IsSecret(name)) continue;
    // A site's sections are found by its names, which only its own form changes.
    const bool same = name == "aliases" ? !editing || ses.Checked("webreconfigure") : name == "name" && !editing;
    // With `same`, the old value equals the new one, so the template looks for what the
    // configuration already contains. When the form changes the aliases from "a.example" to
    // "b.example", the section is still found by "a.example".
    parser.SetValue(str::Upper(name), same ? ses.Param(name) : OldOrNull(ses, name), ses.Param(name));
    if (name == "cgi_ext") parser.SetValue("SCRIPT_ENDINGS", axo_template::NullValue(), ScriptEndings(ses.Param(name)));
    // The old command is rebuilt from the old address. If that was empty, the old value is the
    // sendmail line and not null, because PhpMailer never returns an empty text.
    if (name == "email")
      parser.SetValue("PHP_MAILER", PhpMailer(ses.OldValue(name)), PhpMailer(ses.Param(name)));
  }
}

axo_template::Value OldOrNull(const Session& ses, const std::string& name) {
  const std::string old = ses.OldValue(name);
  return old.empty() ? axo_template::Value(axo_template::NullValue()) : old;
}

std::string QuotePath(const std::string& path) {
  return '"' + SafeInQuotes(path) + '"';
}

std::string SafeInQuotes(const std::string& path) {
  // A double quote would end the quoted text, "$" can start a variable, a backslash an escape, and
  // a line break is a control character. Blanks and single quotes pass, as the command built by
  // PhpMailer contains both.
  const auto syntax = [](unsigned char c) { return c < ' ' || c == 127 || c == '"' || c == '$' || c == '\\'; };
  if (std::ranges::any_of(path, syntax)) throw axo_err::Error("web", "bad_path", path);
  return path;
}

// Neither age nor origin of an entry is looked at, so this must not run while a file job still
// needs what it has set aside.
void GarbageCollect(const std::string& folder) {
  AXO_DEBUG(logger, "Run garbage collector in '%s'", folder.c_str());
  RemoveSetAside(folder);
}

}  // namespace web
