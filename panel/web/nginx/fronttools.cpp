#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/nginx/fronttools.h>
#include <web/php/fpm.h>
#include <web/web_misc.h>

#include <optional>

namespace fronttools {
namespace {

using axo_file::ConcatPath;

const axo_file::Attrs Readable(0644);

/// The text with `line` in place of the first one that begins, after its indent, with `start`; an empty `line` removes
/// that one. Nothing when there is none.
std::optional<std::string> Replaced(std::string text, const std::string& start, const std::string& line) {
  for (size_t at = text.find(start); at != std::string::npos; at = text.find(start, at + 1)) {
    const size_t begin = text.rfind('\n', at) + 1;
    if (text.find_first_not_of(" \t", begin) != at) continue;
    const size_t end = std::min(text.find('\n', at), text.size());
    return line.empty() ? text.erase(begin, end + 1 - begin) : text.replace(at, end - at, line);
  }
  return std::nullopt;
}

/// The same for one of the panel's own files, which gets a line that it lacks, and goes with its last one.
void SetLine(const std::string& file, const std::string& start, const std::string& line) {
  web::LockConfig();
  const std::string old = axo_file::ReadAny(file);
  const std::string text = Replaced(old, start, line).value_or(line.empty() ? old : old + line + "\n");
  if (text == old) return;
  if (text.empty()) {
    new axo_job::RemoveFile(file);
  } else {
    new axo_job::CreateFile(file, text, &Readable);
  }
}

void SetHashSize(const std::string& directive, int size) {
  web::LockConfig();
  const std::string start = directive + " ", line = start + str::Str(size) + ";";
  // nginx refuses a second such line, so one in its main file is changed there.
  const std::string main = axo_file::RealPath(web::GetValidConfPath("nginx-conf"));
  if (const auto text = Replaced(axo_file::ReadAny(main), start, line)) {
    const auto attrs = axo_file::Info(main).GetAttrs();
    new axo_job::CreateFile(main, *text, &attrs);
  } else {
    SetLine(ConcatPath(web::GetValidConfPath("nginx-conf.d"), "tvohashsize.conf"), start, line);
  }
}

/// Doubles one of the sizes "MAX,BUCKET". Larger buckets slow every look-up, so they are the last resort.
void EnlargeHash(std::string sizes, bool lastResort) {
  const int max = static_cast<int>(str::Int(str::GetWord(sizes, ','))), bucket = static_cast<int>(str::Int(sizes));
  if (bucket > 0 && (lastResort || max <= 0)) {
    SetHashBucketSize(2 * bucket);
  } else if (max > 0) {
    SetHashMaxSize(2 * max);
  }
}

void Test(const std::string& file) {
  for (int attempt = 1;; ++attempt) {
    try {
      return web::NginxConfigTest(file);
    } catch (const axo_err::Error& error) {
      if (error.type() != "web" || error.object() != "nginx_cache_size") throw;
      if (attempt > 5)
        throw axo_err::Error("web", "configtest", file).add_param("res", error.what(), axo_access::AccessAdmin);
      EnlargeHash(error.value(), attempt > 3);
    }
  }
}

std::string ZoneStart(const std::string& site) {
  return "limit_req_zone $binary_remote_addr zone=" + site + ":";
}

/// With the lock, under which nobody changes his version of PHP.
php::UserCursor PoolOwner(const std::string& name) {
  web::LockConfig();
  return tvo_db::UserByName(name);
}

// What needs nginx's helpers depends on this name.
TVO_MODULE(fronttools, "nginx") {}

}  // namespace

const web::WebServer Nginx{.name = "nginx",
                           .syntax = "Nginx",
                           .extension = ".conf",
                           .suspend_template = "nginx-suspend.template",
                           .templates = "nginx-",
                           .test = Test};

std::string WriteTmpFile(const std::string& content, const std::string& site) {
  return Nginx.WriteTmpFile(content, site);
}

void FinishProcessNginx(const std::string& tmp, const std::string& target) {
  Nginx.Finish(tmp, target);
}

void SetupPhpFpm(const std::string& user) {
  const auto owner = PoolOwner(user);
  php::ActivateFpmPool(owner, php::GetCurrentUserFPMVersion(owner));
}

void DropPhpFpm(const std::string& user) {
  const auto owner = PoolOwner(user);
  const std::string version = php::GetCurrentUserFPMVersion(owner);
  if (php::GetPHPVersionKeys().contains(version)) php::ParkFpmPool(owner, version);  // else it went with its pools
}

bool SystemCtlEnabledPhpFpm() {
  return axo_proc::Execute({"systemctl", "is-enabled", axo_cf::GetPath("fpm-service")}, 0).Result() == 0;
}

std::string GetBlackConf() {
  return ConcatPath(web::GetValidConfPath("nginx-vhosts-includes"), "blacklist-nginx.conf");
}

void CheckBlackConf() {
  const std::string file = GetBlackConf();
  if (axo_file::Exists(file)) return;
  web::LockConfig();
  axo_file::MkDir(axo_file::SplitPath(file).first);
  const std::string text = axo_file::Read("etc/templates/default/blacklist-nginx.conf");
  new axo_job::CreateFile(file, str::Replace(text, "__LOCATION__", web::GetValidConfPath("nginx-blacklist")),
                          &Readable);
}

void SetHashMaxSize(int size) {
  SetHashSize("server_names_hash_max_size", size);
}

void SetHashBucketSize(int size) {
  SetHashSize("server_names_hash_bucket_size", size);
}

void AppendTVOLimitRequest(const std::string& site, int, const std::string& rate) {
  if (!test::Const<&test::Numeric>(rate) || str::Int(rate) <= 0) throw axo_err::Value("nginx_limitrequest", rate);
  SetLine(web::GetNginxLimitReq(), ZoneStart(site), ZoneStart(site) + "1m rate=" + rate + "r/s;");
}

void DeleteTVOLimitRequest(const std::string& site) {
  SetLine(web::GetNginxLimitReq(), ZoneStart(site), "");
}

void EraseTVOLimitRequest(const std::string& site) {
  DeleteTVOLimitRequest(site);
}

void ChangeSSLChainCertificate(tvo_api::Session& ses, const std::shared_ptr<tvo_db::User>& owner,
                               const std::string& file) {
  web::LockConfig();
  if (!axo_file::Exists(file)) return;
  const auto cert =
      tvo_api::InternalCall("sslcert.edit", StringMap{{"elid", owner->Name + "%#%" + ses.Param("ssl_cert")}});
  std::string path = str::Trim(cert.GetNode("/doc/ssl_crtbundle").Str());
  if (path.empty()) path = cert.GetNode("/doc/ssl_crt").Str();

  const std::string old = axo_file::Read(file);
  auto text = Replaced(old, "ssl_certificate ", "ssl_certificate " + web::QuotePath(path) + ";");
  const std::string key = "ssl_certificate_key ";  // certbot's may have ended, or gone
  if (text) text = Replaced(*text, key, key + web::QuotePath(cert.GetNode("/doc/ssl_key").Str()) + ";").value_or(*text);
  // No test: the certificate's other sites may still name a chain that is gone.
  if (text && *text != old) new axo_job::CreateFile(file, *text);
  Nginx.ReloadOnCommit();
}

}  // namespace fronttools
