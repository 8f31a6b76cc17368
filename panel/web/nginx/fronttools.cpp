#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/fpm_pool.h>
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
  const std::string old = axo_file::Exists(file) ? axo_file::Read(file) : "";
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
  if (const auto text = Replaced(axo_file::ReadE(main), start, line)) {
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

/// The places of a user's pool, and the way between them.
class Pool {
 public:
  explicit Pool(const std::string& name) : user_(tvo_db::GetCache()->Get<tvo_db::User>()) {
    user_->AssertByName(name);
    version_ = php::GetCurrentUserFPMVersion(user_);
    active_ = ConcatPath(web::GetValidConfPath("fpm-pool.d"), name + ".conf");
    parked_ = ConcatPath(user_->GetAxoUserTmp(), "native", name + ".conf");
    web::LockConfig();
  }

  void Activate() const {
    const axo_file::Attrs passable(0711);
    axo_file::MkDir(web::GetValidConfPath("fpm-sock.d"), &passable);
    if (version_ != php::Native) return php::ActivateFpmPool(user_, version_);
    if (axo_file::Exists(active_)) return;
    if (axo_file::Exists(parked_)) {
      new axo_job::MoveFile(parked_, active_);
    } else {
      new axo_job::CreateFile(active_, web::NewFpmPool(*user_));
    }
    new axo_job::CallOnCommit("nginx.fpm.restart", "");
  }

  void Park() const {
    if (version_ != php::Native && php::GetPHPVersionKeys().contains(version_))
      return php::ParkFpmPool(user_, version_);
    if (!axo_file::Exists(active_)) return;
    axo_file::MkDir(axo_file::SplitPath(parked_).first);
    new axo_job::MoveFile(active_, parked_);
    new axo_job::CallOnCommit("nginx.fpm.restart", "");
  }

 private:
  std::shared_ptr<tvo_db::User> user_;
  std::string version_;
  std::string active_;  // these two are those of the system's PHP
  std::string parked_;
};

TVO_MODULE(fronttools, "nginx") {
  const std::string service = axo_cf::GetPath("fpm-service"), control = "service " + axo_proc::Escape(service);
  // PHP-FPM ends when it is told to read a bad pool, and the command that told it succeeds.
  const std::string test = axo_proc::Escape(web::FpmProgram(service)) + " -t";
  new web::WebRestart("nginx.fpm", "nginx.fpm.restart", test + " && " + control + " reload", control + " restart",
                      test);
}

}  // namespace

const web::WebServer Nginx{.name = "nginx",
                           .syntax = "Nginx",
                           .extension = ".conf",
                           .suspend_template = "nginx-suspend.template",
                           .test = Test};

std::string WriteTmpFile(const std::string& content, const std::string& site) {
  return Nginx.WriteTmpFile(content, site);
}

void FinishProcessNginx(const std::string& tmp, const std::string& target) {
  Nginx.Finish(tmp, target);
}

void SetupPhpFpm(const std::string& user) {
  Pool(user).Activate();
}

void DropPhpFpm(const std::string& user) {
  Pool(user).Park();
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
      tvo_api::InternalCall("sslcert.edit", StringMap{{"su", owner->Name}, {"elid", ses.Param("ssl_cert")}});
  std::string path = str::Trim(cert.GetNode("/doc/ssl_crtbundle").Str());
  if (path.empty()) path = cert.GetNode("/doc/ssl_crt").Str();

  const std::string old = axo_file::Read(file);
  const auto text = Replaced(old, "ssl_certificate ", "ssl_certificate " + web::QuotePath(path) + ";");
  // No test: the certificate's other sites may still name a chain that is gone.
  if (text && *text != old) new axo_job::CreateFile(file, *text);
  Nginx.ReloadOnCommit();
}

}  // namespace fronttools
