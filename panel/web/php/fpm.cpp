/*
 * Keeps each user's PHP-FPM pool file in one of two places, active or parked, and has the
 * version's service follow the moves. Activation takes the lock, finds or makes the file, tests
 * it, and only then moves it and queues a command. Those commands are lines of shell that
 * SetServiceCommands puts into the version's main values, and they run after the commit. Whether a
 * version has a pool decides between reload, start and stop, so the order of IsPoolConfigured and
 * a move matters.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <web/fpm_pool.h>
#include <web/php/cache.h>
#include <web/php/fpm.h>
#include <web/php/ini.h>
#include <web/php/interface.h>
#include <web/php/log.h>
#include <web/php/readers.h>
#include <web/php/reload_queue.h>
#include <web/php/report.h>
#include <web/php/user_env.h>
#include <web/web_misc.h>
#include <web/web_server.h>

namespace php {
namespace {

using axo_file::ConcatPath;

std::string PoolFolder(const std::string& version) {
  const CgiMainValues main = GetCgiMainValues(version);
  return version == Native ? axo_cf::GetPath("fpm-pool.d") : GetConfdPathByIni(main.server_ini, "php-fpm.d");
}

bool HasSystemd() {
  return axo_file::Exists("/run/systemd/system");
}

/// A service that runs is better left alone than told to read files that would end it. With systemd phpmasters.sh tests
/// them: customers' pools are no matter of the service there, such as that of an account which somebody has removed.
void QueueAfterTest(const std::string& version, const std::string& command) {
  const std::string program = HasSystemd() ? "" : GetFpmProgram(version);
  // Gives a line such as "php-fpm8.2 -t && { service php8.2-fpm restart; }". The braces make the
  // whole command depend on the test, however many parts it has. With systemd, or without a known
  // program, the command runs untested.
  const std::string test = program.empty() ? "" : axo_proc::Escape(program) + " -t && ";
  if (!command.empty()) new PhpReloadJob(test + "{ " + command + "; }");
}

}  // namespace

std::string NewPool(const UserCursor& user, const std::string& version) {
  std::string text = web::NewFpmPool(*user);
  StringSet open;
  GetRecommend(open);
  StringMap own = GetOwnDirectives(user, version);
  // What he hasn't chosen for this version is as in the one that he comes from, unless somebody has removed that.
  if (const std::string former = GetCurrentUserFPMVersion(user); cgi_modules->contains(former))
    own.merge(GetOwnDirectives(user, former));
  for (const auto& [name, value] : own) {
    if (!open.contains(name)) continue;
    try {
      // IniValue throws before anything is appended, so a refused value leaves no half line behind
      // and the loop goes on with the next.
      text += "php_value[" + name + "] = " + IniValue(name, value, false) + "\n";
    } catch (const axo_err::Error& error) {  // he can write anything into his file
      AXO_LOG(logger, WARNING, "The new pool of '%s' lacks a setting: %s", user->Name.AsString().c_str(), error.what());
    }
  }
  return text;
}

std::string GetFPMPath(const std::string& version) {
  const std::string folder = PoolFolder(version);
  const axo_file::Attrs roots(0700, 0, 0);
  if (version == Native && !axo_file::Exists(folder)) new axo_job::CreateDir(folder, &roots);
  return folder;
}

std::string GetActiveFPMPath(const std::string& user, const std::string& version) {
  return ConcatPath(PoolFolder(version), user + ".conf");
}

std::string GetParkedFPMPath(const UserCursor& user, const std::string& version) {
  // The file's name is the same for every version, so a folder for each keeps his parked pools
  // apart.
  return ConcatPath(user->GetAxoUserTmp(), version, user->Name.AsString() + ".conf");
}

std::string GetUserFPMPath(const UserCursor& user, const std::string& version) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  const std::string active = GetActiveFPMPath(user->Name, version), parked = GetParkedFPMPath(user, version);
  // Another request may be making the file, or moving it.
  if (!axo_file::Exists(active) && !axo_file::Exists(parked)) web::LockConfig();
  // Asked again after the lock, because whoever held it may have put the file there meanwhile. The
  // active file wins if both exist.
  if (axo_file::Exists(active)) return active;
  if (!axo_file::Exists(parked)) {
    axo_file::MkDir(axo_file::SplitPath(parked).first);
    new axo_job::CreateFile(parked, NewPool(user, version));
  }
  return parked;
}

void ActivateFpmPool(const UserCursor& user, const std::string& version) {
  web::LockConfig();
  // Mode 0711 lets other accounts pass through the folder to a path that they know, but not list
  // it.
  const axo_file::Attrs passable(0711);
  axo_file::MkDir(web::GetValidConfPath("fpm-sock.d"), &passable);
  const std::string pool = GetUserFPMPath(user, version), active = GetActiveFPMPath(user->Name, version);
  if (pool == active) return;
  // Throws for a pool that PHP-FPM refuses, before a command is queued and before the file reaches
  // the service's folder.
  TestPool(version, pool);
  // A restart would cut off the requests of those who are there.
  IsPoolConfigured(version) ? ReloadPhp(version) : ConfigureAndStartFpmPool(version);
  // The move comes after the question to IsPoolConfigured, which must not count this pool yet: a
  // version's first pool has to take the way that also sees to autorun.
  new axo_job::MoveFile(pool, active);
}

void ParkFpmPool(const UserCursor& user, const std::string& version) {
  web::LockConfig();
  const std::string active = GetActiveFPMPath(user->Name, version), parked = GetParkedFPMPath(user, version);
  if (!axo_file::Exists(active)) return;
  axo_file::MkDir(axo_file::SplitPath(parked).first);
  // Goes before the questions to IsPoolConfigured, here and in CheckDeconfigureOrReloadFpmPool:
  // both are about the pools that remain.
  new axo_job::MoveFile(active, parked);
  // Without systemd a reload would keep his socket from another version until all running requests are done.
  if (IsPoolConfigured(version) && !HasSystemd()) return RestartPhp(version);
  CheckDeconfigureOrReloadFpmPool(version);
}

bool IsPoolConfigured(const std::string& version) {
  for (axo_file::Dir dir(PoolFolder(version), axo_file::IgnoreMissed); dir.Read();) {
    // global.conf doesn't count as a pool. The shell line in StopPhp makes the same exception, and
    // the two must agree.
    if (!dir.HasExt(".conf") || dir.name() == "global.conf") continue;
    // A file may vanish between the listing and this look at it; it then counts as no pool.
    if (const auto info = dir.Info(axo_file::IgnoreMissed); !info.IsMissed() && info.IsFile()) return true;
  }
  return false;
}

std::string GetFpmProgram(const std::string& version) {
  const CgiMainValues main = GetCgiMainValues(version);
  if (main.fpm_service.empty()) return {};
  // Another version keeps its programs together, in PREFIX/bin and PREFIX/sbin.
  const std::string prefix = axo_file::SplitPath(axo_file::SplitPath(main.cgi_bin).first).first;
  // With cgi_bin at /opt/php82/bin/php-cgi the prefix is /opt/php82, and /opt/php82/sbin/php-fpm
  // is tried before /opt/php82/bin/php-fpm.
  for (const char* place : {"sbin/php-fpm", "bin/php-fpm"})
    if (version != Native && axo_file::Exists(ConcatPath(prefix, place))) return ConcatPath(prefix, place);
  return axo_file::GetFullPath(web::FpmProgram(main.fpm_service));
}

void TestPool(const std::string& version, const std::string& pool) {
  const std::string program = GetFpmProgram(version);
  // Without a known program the pool passes untested.
  if (program.empty()) return;
  // This pool alone: a test of all takes 0.6 seconds for each thousand.
  const axo_file::Tmp alone("tmp/pool");
  // The [global] section in front keeps the messages of this test out of the service's own log.
  axo_file::Write(alone.path, "[global]\nerror_log = /dev/null\n" + axo_file::Read(pool));
  // Here -n leaves php.ini out, -t only tests and -y names the file. The temporary path is
  // relative, so it is made absolute first.
  const Answer answer = RunPhp(RootOwner, {program, "-n", "-t", "-y", axo_file::RealPath(alone.path)});
  if (!answer.ok) throw axo_err::Error("php", "conf_check", str::CGetWord(str::Trim(answer.text), '\n'));
}

void ProcessFPMAdminConf(const std::string& version, const std::string& fpm_ini, StringMap& values) {
  Params& params = GetCachedParams(version, FpmOwner);
  // Worked out only while the cache's entry is empty. The reference leads to that entry, so the
  // loop below changes the cache itself.
  if (params.empty()) {
    const CgiMainValues main = GetCgiMainValues(version);
    GetCgiParams(version, FpmOwner, main.cgi_bin, main.server_ini);
    const bool own_file = !fpm_ini.empty() && axo_file::Exists(fpm_ini);
    const StringMap directives = own_file ? ReadDirectives(fpm_ini, main.confd_name) : StringMap();
    for (auto& [name, param] : params) ConfParseParam(directives, "cgi", name, param);
  }
  for (auto& [name, param] : params) values[name] = param.values["cgi"].value;
}

// ---- The service

void SetServiceCommands(CgiMainValues& values) {
  const std::string name = axo_proc::Escape(values.fpm_service);
  if (HasSystemd()) {
    // Unlike a plain reload, reload-or-restart also starts a unit that is down.
    values.reload_cmd = "systemctl reload-or-restart " + name;
    values.restart_cmd = "systemctl restart " + name;
    values.stop_cmd = "systemctl stop " + name;
    return;
  }
  const std::string service = "service " + name;
  values.reload_cmd = "if " + service + " status; then " + service + " reload; else " + service + " start; fi";
  values.restart_cmd = service + " restart";
  values.stop_cmd = service + " stop";
}

std::string FpmReloadCommand(const std::string& version) {
  return GetCgiMainValues(version).reload_cmd;
}

std::string FpmRestartCommand(const std::string& version) {
  return GetCgiMainValues(version).restart_cmd;
}

std::string FpmStopCommand(const std::string& version) {
  return GetCgiMainValues(version).stop_cmd;
}

void ReloadPhp(const std::string& version) {
  QueueAfterTest(version, FpmReloadCommand(version));
}

void RestartPhp(const std::string& version) {
  QueueAfterTest(version, FpmRestartCommand(version));
}

void StopPhp(const std::string& version) {
  // The shell line applies the rule of IsPoolConfigured when the job runs. If the folder holds
  // alice.conf, the last grep succeeds and nothing is stopped; with only global.conf, or without
  // the folder, the stop command runs.
  const std::string command = FpmStopCommand(version), pools = axo_proc::Escape(PoolFolder(version));
  // By then somebody may have brought his pool, and would be without PHP until it starts again.
  if (!command.empty())
    new PhpReloadJob("ls " + pools + " | grep -vx global.conf | grep -q '[.]conf$' || { " + command + "; }");
}

void FpmReloadCheck(const std::string& version) {
  IsPoolConfigured(version) ? ReloadPhp(version) : StopPhp(version);
}

void ConfigureAndStartFpmPool(const std::string& version) {
  // The autorun of Native is left as it is, here and in ConfigureAndStopFpmPool.
  if (version != Native) new axo_job::AddToAutorun(version);
  RestartPhp(version);
}

void ConfigureAndStopFpmPool(const std::string& version) {
  if (version != Native) new axo_job::RemoveFromAutorun(version);
  StopPhp(version);
}

void CheckDeconfigureOrReloadFpmPool(const std::string& version) {
  IsPoolConfigured(version) ? ReloadPhp(version) : ConfigureAndStopFpmPool(version);
}

}  // namespace php

namespace axo_job {

FpmAutorun::FpmAutorun(const std::string& version, bool add) : add_(add) {
  const php::CgiMainValues main = php::GetCgiMainValues(version);
  // Looked up now and not at the commit, so that an unknown version throws while the request can
  // still fail.
  service_ = main.fpm_service;
  command_ = add ? main.enable_cmd : main.disable_cmd;
}

void FpmAutorun::onCommit() {
  std::string reason;
  try {
    if (command_.empty()) {
      axo_client::Local("panvera", "fpm_pool_config")
          .Query(add_ ? "func=services.enable" : "func=services.disable", StringMap{{"elid", service_}});
      return;
    }
    axo_proc::Execute program(command_, axo_proc::Execute::OutAndErr);
    reason = program.Str();
    if (program.Result() == 0) return;
  } catch (const axo_err::Error& error) {
    reason = error.what();
  }
  // The transaction is committed by now, so a failure is reported and not thrown.
  AXO_LOG(php::logger, ERROR, "Failed to %s service '%s' %s autorun. Reason: %s", add_ ? "add" : "remove",
          service_.c_str(), add_ ? "to" : "from", reason.c_str());
}

}  // namespace axo_job
