#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axotypes.h>
#include <userimport/transport/bin_params.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "sourcepanel.h"

namespace userimport {
class SyncUserFiles;
}

/// Brings a user's databases, files and free certificates from another server, once the panel has made his account and
/// all that belongs to it.
namespace userimport_bin {

using userimport::OnlyWakes;

/// A database of this server.
struct DBInfo {
  std::string pair;  // its key
  std::string owner;
  std::string server;
  StringSet users;  // told of the imported user's own
};

/// What ends every import, and how it tells of trouble. The panel has suspended the user for the time of the copying:
/// when the object goes he is active again, unless he was suspended before, and the parameter file is removed. It stays
/// while he can't be woken, as on a full disk, and the panel has the next run try again.
class ImportAbstract {
 public:
  ImportAbstract(const StringMap& params, const std::string& path);
  virtual ~ImportAbstract();
  ImportAbstract(const ImportAbstract&) = delete;

  /// Returns the program's exit status. What fails becomes a problem of the panel's list.
  virtual int Run() = 0;
  /// Tells that the import was broken off, and why.
  void TellBroken(const axo_err::Error& error) const;
  /// Tells that it was killed again and again.
  void TellKilled() const;
  /// The user's earlier problems are over.
  void EndFormerProblems() const;
  const std::string& username() const { return username_; }

 protected:
  std::string Param(const std::string& name) const { return userimport_bin::Param(params_, name); }
  bool Checked(const std::string& name) const { return Param(name) == "on"; }

  /// An error's text for a problem.
  std::string GetError(const axo_err::Error& error) const;
  /// Tells the administrator. A panel that can't be told is no error.
  void RegisterProblem(const std::string& id, const std::string& msg_object, const StringMap& params,
                       const std::string& info) const;
  void Tell(const std::string& msg_object, const StringMap& params, const std::string& info) const;
  /// All databases of this server by their keys, and by server the accounts of the user's own.
  void GetLocalDBInfo(std::map<std::string, DBInfo>& databases, std::map<std::string, StringSet>& server_users) const;

  /// Wakes him. False when it has to be tried again.
  bool Wake() const;

  const StringMap params_;
  const std::string path_;
  const std::string username_;
  const bool user_disabled_;  // at the source: there he was enabled for the time of the copying

 private:
  mutable int problems_ = 0;
};

/// From a server with the panel's previous major version.
class Import4 : public ImportAbstract {
 public:
  Import4(const StringMap& params, const std::string& path);
  ~Import4() override;
  int Run() override;

 protected:
  /// The program of the source that gives a database's dump.
  virtual std::string GetDBDownloadUrl(const std::string& url) const;
  virtual void LoadRemoteDatabases();
  /// What a run that was killed has left in his home: a database's dump can be as large as all the rest.
  void RemoveLeft() const;
  /// False if what is missing comes by the next import.
  virtual bool CopyRemoteFiles();
  /// A line that is cut in the middle may be back in a minute, and what has come by then stays. If it stays away he
  /// goes on with that, and the folders in it that were closed have to be so here. `words` get what went wrong.
  int CopyPatiently(userimport::SyncUserFiles& files, std::string& words) const;
  /// Files that protect folders name their password files by the source's paths.
  void FixDirAccess(const std::string& fpm_sites);
  /// The previous version has none.
  virtual std::string SitesOnFpm() { return {}; }
  /// Boxes have accounts of their own there, and the user can't read them.
  virtual void FixRemoteEmailFileAccess(std::shared_ptr<axo_rpc::SSH> ssh);
  /// It may keep letters in files that no mail server here reads.
  virtual void ConvertMail();
  virtual void LetsencryptImport() {}

  std::string ConvertDBType(const std::string& type) const { return type == "pgsql" ? "postgresql" : type; }

  /// What is here already. Grows with what the run makes.
  struct Local {
    std::map<std::string, DBInfo> databases;
    std::map<std::string, StringSet> server_users;
    StringSet imported;  // databases' keys
    StringSet tried;     // the same
    std::vector<std::pair<std::string, std::function<void()>>> again;
  };
  /// A database of the source.
  struct Database {
    std::string name;
    std::string type;       // of its server
    std::string url, dump;  // where its dump comes from, and the query for it
    std::string charset;    // of new tables; empty when the source doesn't tell
  };
  /// Its logins, each with the fields of this panel's form.
  using Logins = std::vector<std::pair<std::string, StringMap>>;

  /// Tells that a database of the source doesn't come.
  void TellLeft(const std::string& database, const std::string& why) const;
  /// Does what there is to do for one of them. One that the source has lost doesn't keep the others away.
  void ForDatabase(const std::string& name, const std::function<void()>& work) const;
  /// Loads a database and makes its logins. One that is here stays as it is, unless it is the user's own and to be
  /// overwritten. What fails is told of.
  void ImportDatabase(Local& local, const Database& database, Logins logins);
  /// With those that couldn't be loaded: a view can lead into a database that came after its own.
  void TryAgain(const Local& local) const;

  SourcePanel source_;
};

/// From a server with this version.
class Import5Mintu : public Import4 {
 public:
  using Import4::Import4;

 protected:
  void LoadRemoteDatabases() override;
  void ConvertMail() override {}
  std::string SitesOnFpm() override;
  void LetsencryptImport() override;

 private:
  /// Whether this server has taken that certificate over before. It may have another key by now.
  bool IsRenewedHere(const std::string& certificate) const;
  /// Of the database with that key, which is encoded already.
  Logins ReadLogins(const std::string& key);
};

class Import5Drelm : public Import5Mintu {
 public:
  using Import5Mintu::Import5Mintu;
};

}  // namespace userimport_bin
