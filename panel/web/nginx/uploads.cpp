// How much a visitor may send to a site with PHP-FPM: as much as its PHP takes. PHP doesn't read a larger request, and
// nginx would wait for that until its time is up, with one of the few processes of the pool.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <web/nginx/fronttools.h>
#include <web/php/fpm.h>
#include <web/web_misc.h>

#include <algorithm>

namespace fronttools {
namespace {

using tvo_api::Session;

constexpr char FileName[] = "uploads.conf";

/// As nginx writes it. Empty where the pool leaves it to the server: the two have the same limit then.
std::string LimitOf(const php::UserCursor& owner) {
  const std::string version = php::GetCurrentUserFPMVersion(owner);
  std::string pool = axo_file::ReadE(php::GetActiveFPMPath(owner->Name, version));
  if (pool.empty()) pool = axo_file::ReadE(php::GetParkedFPMPath(owner, version));
  std::string limit;
  for (std::string& line : str::Split<StringVector>(pool, "\n"))
    if (str::Trim(str::GetWord(line, '=')) == "php_value[post_max_size]")
      limit = str::Trim(str::Replace(line, "\"", ""));
  if (str::StartsWith(limit, "-")) return "0";  // none, for both
  // PHP takes anything for a number, nginx doesn't start with what is none.
  const size_t digits = std::min(limit.find_first_not_of("0123456789"), limit.size());
  const std::string unit = str::Lower(limit.substr(digits));
  const bool known = digits > 0 && digits < 10 && (unit.empty() || unit == "k" || unit == "m" || unit == "g");
  return known ? limit : "";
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
    const auto owner = tvo_db::UserByName(ses.auth.name());
    if (owner->Eof() || (ses.action.type() == "form" && !ses.IsSubmitted())) return;
    bool changed = false;
    for (auto site = tvo_db::GetCache()->Query("SELECT name FROM webdomain WHERE users=?", owner->Id); !site->Eof();
         site->Next())
      changed |= FollowUploads(site->AsString(0));
    if (changed) Nginx.test("");
  }
};

TVO_MODULE(nginx_uploads, "nginx php") {
  for (const char* function : {"phpconf.settings", "phpconf.edit", "phpconf.default.one"})
    new EventPhpSettings(function);
}

}  // namespace

bool FollowUploads(const std::string& site) {
  const auto row = tvo_db::GetCache()->Query("SELECT users FROM webdomain WHERE name=? AND php_mode=?", site,
                                             "php_mode_fcgi_nginxfpm");
  std::string limit;
  if (!row->Eof()) {
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(row->AsString(0));
    if (!HasLimit(site, owner->Name)) limit = LimitOf(owner);
  }
  const std::string path = axo_file::ConcatPath(web::GetDataPath(site), FileName);
  const std::string text = limit.empty() ? "" : "client_max_body_size " + limit + ";\n";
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
