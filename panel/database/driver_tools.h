#pragma once
#include <conf/config.h>
#include <database/interface.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>

#include <chrono>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>

/// What the drivers share among themselves.
namespace tvopriv_dbms {

extern axo_log::Module logger;

/// The path setting of that name. Throws "dbms" with "no_path" for an empty one.
std::string GetValidCfPath(const std::string& name);

/// A setting that holds several arguments, cut at the blanks outside quotes.
StringVector SplitArguments(const std::string& line);

/// The command of a client program: its path setting, or where it lies. MariaDB 11 has no "mysqldump" any more, only
/// "mariadb-dump", and so with the others. Empty when it isn't installed.
StringVector ClientProgram(const std::string& tool);

/// Throws a bad value for an empty name or password: a server would take them for "anybody" and "none needed".
void CheckLogin(const std::string& name, const std::string& password);

/// The first column of a result.
StringSet Column(const axo_db::QueryPtr& rows);

/// For a driver's module: enters its factory, and the repair of a change of settings that a killed panel left.
void RegisterDriver(const std::string& type, std::shared_ptr<dbms::Provider::Base> factory);

/// A driver's change. When its end fails, as with a server that was restarted meanwhile, it is made up for later.
class ServerJob : public axo_job::SafeJob {
 public:
  void Commit() noexcept override;
  void Rollback() noexcept override;
};

/// One change of a server's settings file, and the restart that brings it into effect.
class SettingJob : public axo_job::SafeJob {
 protected:
  SettingJob(std::string type, std::string container) : type_(std::move(type)), container_(std::move(container)) {}

  /// Throws a bad value for what could end the line or be read as something else.
  static void Check(const std::string& name, const std::string& value);
  /// `edit` answers whether it has changed the file. If the server doesn't start with it, the file is put back, the
  /// server started again, and "restart_settings" or "restart_settings_badrollback" thrown.
  void Change(const ConfRef& file, const std::function<bool()>& edit);

 private:
  void onRollback() override;

  std::string type_;
  std::string container_;
  bool restart_ = false;
};

/// A failure of a client program; only administrators see what it printed.
axo_err::Error ClientFailure(const std::string& object, const std::string& output);
/// With a reason of our own, which customers read too.
axo_err::Error RestoreRefused(const std::string& reason);

/// How long a dump waits for tables that its owner's sites have locked, for the backups of all others wait behind it:
/// ten minutes. Once his dumps have waited for half an hour within half a day, it is a moment.
class LockPatience {
 public:
  explicit LockPatience(std::string owner);
  ~LockPatience();
  LockPatience(const LockPatience&) = delete;
  LockPatience& operator=(const LockPatience&) = delete;
  /// For the next table.
  std::string Seconds() const;

 private:
  const std::string owner_;
  const std::chrono::steady_clock::time_point began_ = std::chrono::steady_clock::now();
};

/// Runs a dump program with its output in the file. Throws "dump_error", also when nothing comes for ten minutes, or
/// when the file gets far larger than the database is; not for errors that `forgives`. `size_on_disk` tells
/// what the database takes there, in MiB, and without delay: the dump goes on growing.
void WriteDump(axo_proc::Execute program, const ResHandle& file, const std::function<double()>& size_on_disk,
               const std::function<bool(const std::string& errors)>& forgives = {});

/// Throws "restore_error" for a dump that is empty, or that has one of the headings of a dump program and lacks its
/// last words. A client would load such a one without complaint.
void CheckDumpIsWhole(const ResHandle& dump, const StringVector& headings, const std::string& last_words);

/// Rewrites a dump on its way to the client.
class DumpFilter {
 public:
  /// So many bytes behind the limit are at hand, unless the dump ends there.
  static constexpr std::size_t Lookahead = 2048;

  virtual ~DumpFilter() = default;
  /// Reads the text at least up to the limit, adds to `out` what becomes of it, and answers how far it has read.
  virtual std::size_t Pass(std::string_view text, std::size_t limit, std::string& out) = 0;
};

/// Lets a client run as that user, in an environment of its own that has only these variables.
void RunAs(axo_proc::Execute& client, const std::string& user, StringMap environment);

/// Feeds a client that was made with InPipe. Throws "restore_error" when it fails, or when there is a `complaint` in
/// what it has printed to its standard error, or when the disk of the server's `data_folder` gets full. That is empty
/// for one on another machine.
void LoadDump(axo_proc::Execute& client, const ResHandle& dump, DumpFilter& filter, const std::string& data_folder,
              const std::function<std::string(std::istream& errors)>& complaint);

}  // namespace tvopriv_dbms
