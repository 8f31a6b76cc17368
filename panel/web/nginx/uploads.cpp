// How much a visitor may send to a site: as much as its PHP takes. PHP-FPM doesn't read a larger request, and nginx
// would wait for that until its time is up, with one of the few processes of the pool.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <web/nginx/fronttools.h>
#include <web/php/cgi_modules.h>
#include <web/php/fpm.h>
#include <web/php/ini.h>
#include <web/php/user_env.h>
#include <web/web_misc.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace fronttools {
namespace {

using tvo_api::Session;

constexpr char FileName[] = "uploads.conf", Size[] = "post_max_size";
/// What the file of that name for all sites says.
constexpr long long ForAll = 128 << 20;

/// As PHP does, which takes anything for a number. 0 is no limit, for nginx too.
long long Bytes(const std::string& value) {
  const size_t unit = value.empty() ? 0 : std::string(" kmg").find(str::Lower(value).back());
  const size_t shift = unit == std::string::npos ? 0 : 10 * unit;
  const long long number = std::max(std::strtoll(value.c_str(), nullptr, 10), 0LL);
  return std::min(number, std::numeric_limits<long long>::max() >> shift) << shift;
}

std::string ServerSize(const std::string& version, const std::string& mode) {
  const php::CgiMainValues main = php::GetCgiMainValues(version);
  const std::string ini = version == php::Native ? axo_cf::GetPath("php_" + mode + "_ini") : main.server_ini;
  const std::string size = php::ReadDirectives(ini, main.confd_name)[Size];
  return size.empty() ? "8M" : size;
}

/// In bytes: the owner's own limit for the way in which the site runs PHP, or else the server's.
long long LimitOf(const php::UserCursor& owner, const std::string& php_mode, const std::string& cgi_version) try {
  const std::string mode = php_mode == "php_mode_fcgi_nginxfpm" ? "fpm" : php_mode == "php_mode_mod" ? "apache" : "cgi";
  std::string version = cgi_version.empty() ? php::Native : cgi_version, size;
  if (mode == "fpm") {
    version = php::GetCurrentUserFPMVersion(owner);
    for (const auto& pool : {php::GetActiveFPMPath(owner->Name, version), php::GetParkedFPMPath(owner, version)})
      if (size.empty() && axo_file::Exists(pool))
        size = php::ReadDirectives(misc_cf::INIFile::Config(pool, false))["php_value[post_max_size]"];
  } else if (mode == "apache") {
    version = php::GetApacheVersion();
  } else {
    size = php::ReadDirectives(php::GetUserDotIni(php::ObtainPhpCGIEnv(owner, version, php::obtain)))[Size];
  }
  const long long limit = Bytes(php::Dequote(size.empty() ? ServerSize(version, mode) : size));
  return mode == "fpm" || limit == 0 ? limit : std::max(limit, ForAll);  // Apache's sites have other programs, too
} catch (const axo_err::Error&) {  // the version has gone, or he has put a link in the place of his settings
  return ForAll;
}

bool NamesLimit(const std::string& file) {
  auto lines = str::Split<StringVector>(axo_file::ReadE(file), "\n");
  return std::ranges::any_of(lines,
                             [](std::string& line) { return str::Trim(line).starts_with("client_max_body_size"); });
}

/// Whether an administrator has written one by hand: nginx refuses a second.
bool HasLimit(const std::string& site, const std::string& owner) {
  if (NamesLimit(axo_file::ConcatPath(web::GetValidConfPath("nginx-vhosts"), owner, site + Nginx.extension)))
    return true;
  for (const std::string& folder : {web::GetValidConfPath("nginx-vhosts-includes"), web::GetDataPath(site)})
    for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
      if (dir.HasExt(".conf") && dir.name() != FileName && NamesLimit(dir.FullName())) return true;
  return false;
}

struct EventPhpSettings : tvo_api::Event {
  explicit EventPhpSettings(const std::string& function) : Event(function, "nginx.uploads", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.action.type() == "form" && !ses.IsSubmitted()) return;
    // The server's values are those of who has none of his own.
    const bool all = ses.auth.level() >= axo_access::Admin;
    const std::string whose = all ? "" : tvo_db::Sql(" WHERE users=?", tvo_db::UserByName(ses.auth.name())->Id);
    bool changed = false;
    for (auto site = tvo_db::GetCache()->Query("SELECT name FROM webdomain" + whose); !site->Eof(); site->Next())
      changed |= FollowUploads(site->AsString(0));
    if (changed) Nginx.test("");
  }
};

TVO_MODULE(nginx_uploads, "nginx php") {
  for (const char* function :
       {"phpconf.settings", "phpconf.edit", "phpconf.set_param", "phpconf.default.one", "setuserfpm", "setapache"})
    new EventPhpSettings(function);
}

}  // namespace

bool FollowUploads(const std::string& site) {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT users, php_mode, php_cgi_version FROM webdomain WHERE name=? AND php='on'", site);
  long long limit = ForAll;
  if (!row->Eof()) {
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(row->AsString(0));
    if (!HasLimit(site, owner->Name)) limit = LimitOf(owner, row->AsString(1), row->AsString(2));
  }
  const std::string path = axo_file::ConcatPath(web::GetDataPath(site), FileName);
  const std::string text = limit == ForAll ? "" : "client_max_body_size " + str::Str(limit) + ";\n";
  if (axo_file::ReadE(path) == text) return false;
  web::LockConfig();
  if (text.empty()) {
    new axo_job::RemoveFile(path);
  } else {
    new axo_job::CreateFile(path, text);
  }
  Nginx.ReloadOnCommit();
  return true;
}

}  // namespace fronttools
