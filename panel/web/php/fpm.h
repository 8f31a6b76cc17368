#pragma once
#include <libaxo/axojob.h>
#include <web/php/cgi_modules.h>
#include <web/php/php.h>

#include <string>

/// The pools and the service of each version's PHP-FPM. A user's pool is *active* while its file lies in the version's
/// folder of pools; otherwise the file is *parked* in the panel's folder for him, and keeps his settings.
///
/// Who changes a file that PHP-FPM reads calls web::LockConfig first. An unknown version throws axo_err::Missed.
namespace php {

/// What a user's pool begins with: also what he has set while he had PHP only as CGI.
std::string NewPool(const UserCursor& user, const std::string& version);
/// The user's active pool, or else his parked one, which is made if it is missing, as a job.
std::string GetUserFPMPath(const UserCursor& user, const std::string& version);
/// The two places, whether a file is there or not.
std::string GetActiveFPMPath(const std::string& user, const std::string& version);
std::string GetParkedFPMPath(const UserCursor& user, const std::string& version);
/// Move his pool between them, as jobs, and have the service take that up. One that is there already stays as it is.
void ActivateFpmPool(const UserCursor& user, const std::string& version);
void ParkFpmPool(const UserCursor& user, const std::string& version);
/// Whether the version has any active pool.
bool IsPoolConfigured(const std::string& version);

/// The program of the version's service, for a test of its files: "php-fpm8.2". Empty when it isn't known.
std::string GetFpmProgram(const std::string& version);
/// Has it test one pool. Throws the error "php", "conf_check": told to read such a file, it would end for everybody.
void TestPool(const std::string& version, const std::string& pool);

// -- The service's commands, as lines of the shell.

std::string FpmReloadCommand(const std::string& version);
std::string FpmRestartCommand(const std::string& version);
std::string FpmStopCommand(const std::string& version);

/// Makes those three for `fpm_service`, as this system wants them. Its reload also starts a service that is down.
void SetServiceCommands(CgiMainValues& values);

// -- These run when the transaction has been committed: one after the other, and equal ones that wait together once.
// Failures are only logged.

void ReloadPhp(const std::string& version);
void RestartPhp(const std::string& version);
void StopPhp(const std::string& version);
/// Reloads; or stops a service that has no pool, for it can't run then.
void FpmReloadCheck(const std::string& version);
/// Restart and stop, and for other versions than the system's also from its next start on.
void ConfigureAndStartFpmPool(const std::string& version);
void ConfigureAndStopFpmPool(const std::string& version);
/// Reloads, or stops for good without a pool.
void CheckDeconfigureOrReloadFpmPool(const std::string& version);

/// Sets the entry of each directive to the value that the server gives all pools: PHP's own, or that of `fpm_ini`.
void ProcessFPMAdminConf(const std::string& version, const std::string& fpm_ini, StringMap& values);

// For modules outside: nothing in this repository calls these.

/// The folder of pools. That of the system's PHP is made if it is missing, as a job.
std::string GetFPMPath(const std::string& version);

}  // namespace php

namespace axo_job {

/// At the commit, has a version's PHP-FPM start with the system, or no longer. A failure is only logged.
class FpmAutorun : public SafeJob {
 protected:
  FpmAutorun(const std::string& version, bool add);
  void onCommit() override;

 private:
  bool add_;
  std::string service_;
  std::string command_;
};

struct AddToAutorun : FpmAutorun {
  explicit AddToAutorun(const std::string& version) : FpmAutorun(version, true) {}
};

struct RemoveFromAutorun : FpmAutorun {
  explicit RemoveFromAutorun(const std::string& version) : FpmAutorun(version, false) {}
};

}  // namespace axo_job
