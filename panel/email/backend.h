#pragma once
#include <email/tables.h>
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>
#include <libaxo/reshandle.h>
#include <tvocommonbase/reloader.h>

#include <memory>
#include <string>

/// What the mail module asks of the servers. A back-end is the library mxmod_NAME, loaded when the setting MTA or POP3
/// names it; its module depends on "email_interface" and registers one object.
///
/// Every operation runs in the caller's transaction with the mail lock held, and its changes go with a rollback. Rows
/// come checked, and stored with their new values. The Cache operations go the other way: from the server's files to
/// the rows.
namespace email {

/// An error of type "email".
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value) : Error("email", object, value) { set_report(); }
};

/// The server that takes mail in and sends it out.
class MtaInterface {
 public:
  virtual ~MtaInterface() = default;

  virtual void CacheEmails() = 0;
  /// SetAliases follows it, and follows UpdateEmail.
  virtual void CreateEmail(const Box& box) = 0;
  /// Also the box's aliases and forwards, lines and rows. What isn't there is no error.
  virtual void DeleteEmail(const Box& box) = 0;
  virtual void SuspendEmail(const Box& box) = 0;
  virtual void ResumeEmail(const Box& box) = 0;
  virtual void UpdateEmail(const Box& box) = 0;

  virtual void CacheDomains() = 0;
  virtual void CreateDomain(const Domain& domain) = 0;
  /// Only the domain's own lines. What isn't there is no error.
  virtual void DeleteDomain(const Domain& domain) = 0;
  virtual void SuspendDomain(const Domain& domain) = 0;
  virtual void ResumeDomain(const Domain& domain) = 0;
  virtual void UpdateDomain(const Domain& domain) = 0;
  /// Writes the owners of all domains anew. Where their table is missing, the server's set-up has all written.
  virtual void SetOwners() = 0;
  /// The domain or one of its boxes was suspended or resumed, or a box has come or gone. What one that is suspended or
  /// deleted has sent and still waits stays here, unless the server looks that up by itself.
  virtual void HoldSent(const Domain& /*domain*/) {}
  /// The same for what a user's programs have sent, when he was suspended, resumed or deleted.
  virtual void HoldSentBy(int /*uid*/) {}

  /// Called for one box after the other: it must not walk a whole file each time.
  virtual void CacheAliases(const Box& box) = 0;
  /// Writes aliases, forwards and responder. `dropped` names the aliases that the box no longer has, without "@".
  virtual void SetAliases(const Box& box, const StringVector& dropped) = 0;
  virtual void GetResponder(const Responder& responder) = 0;
  virtual void SetResponder(const Responder& responder) = 0;

  virtual void AddToWhitelist(const std::string& entry) = 0;
  virtual void DeleteFromWhitelist(const std::string& entry) = 0;
  virtual void CacheWhitelist() = 0;
  virtual void AddToBlacklist(const std::string& entry) = 0;
  virtual void DeleteFromBlacklist(const std::string& entry) = 0;
  virtual void CacheBlacklist() = 0;

  /// Whether a domain's mail can go out from an address of its own.
  virtual bool CanBindToIp() { return true; }
  virtual bool CanDNSBL() { return false; }
  virtual void AddDNSBL(const std::string& /*zone*/) {}
  virtual void DeleteDNSBL(const std::string& /*zone*/) {}
  virtual void GetDNSBLs(StringVector& /*zones*/) {}

  /// `name` is a domain's secure alias; the others are paths.
  virtual void SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) = 0;

  /// The last call of every function that has changed something: the place to rebuild maps, once, while an error can
  /// still fail the request.
  virtual void Flush() {}
};

/// The server that keeps the boxes and hands their mail out.
class Pop3Interface {
 public:
  /// Asks the server what the boxes take, for this thread's next Cache or CacheSizes. That is slow, and comes before
  /// the mail lock.
  virtual void Measure() = 0;
  virtual void Cache() = 0;
  /// Only what the boxes take. It runs by itself: a line that is missing just now says nothing about its box.
  virtual void CacheSizes() = 0;
  virtual void Create(const Box& box) = 0;
  /// Makes the folders in which mail programs keep what is sent, deleted and so on, once the work is committed.
  virtual void AddFolders(const Box& box) = 0;
  virtual void Delete(const Box& box) = 0;
  virtual void Update(const Box& box) = 0;
  virtual void SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) = 0;
  virtual void OnDeleteDomain(const Domain& domain) = 0;
  virtual void OnUpdateDomain(const Domain& domain) = 0;
  virtual void ReloadConfig() = 0;
  /// Ends the sessions of the domain's boxes. They log in again by themselves.
  virtual void EndSessions(const Domain& domain) = 0;
  /// Ends those of one box, once the thread's work is committed.
  virtual void EndSessions(const Box& box) = 0;
  /// Waits until no delivery to a user's boxes runs, for up to ten seconds: he can hold up his own. While the handle
  /// lives none begins, and the mail server tries them again.
  virtual ResHandle HoldDeliveries(int uid) = 0;
  virtual ~Pop3Interface() = default;
};

/// Where the passwords of boxes are kept. While one is registered the rows hold only hashes, and it gets only those.
class PasswdInterface {
 public:
  virtual ~PasswdInterface() = default;

  virtual void CachePasswords() = 0;
  /// An empty password changes nothing.
  virtual void Create(const std::string& address, const std::string& password) = 0;
  virtual void Update(const std::string& address, const std::string& password) = 0;
  virtual void Delete(const std::string& address) = 0;
  /// "{SCHEME}...". It runs a program, and so belongs before the mail lock.
  virtual std::string Hash(const std::string& address, const std::string& password) = 0;
};

/// Whether it begins with "{SCHEME}". The rows may hold hashes and passwords side by side, once the setting EmailAuth
/// has changed; so no password of that shape is ever stored in the clear.
bool LooksHashed(const std::string& secret);

// For a module's constructor. The object goes with the module.
void RegisterMta(std::shared_ptr<MtaInterface> mta);
void RegisterPop3(std::shared_ptr<Pop3Interface> pop3);
void RegisterPwdInterface(std::shared_ptr<PasswdInterface> store);

// Null where there is none.
MtaInterface* Mta();
Pop3Interface* Pop3();
PasswdInterface* PwdInterface();

/// A server's delayed reload: ("email.reload", "exim.reload", "EmailReloadDelay", soft, hard).
class EmailReload : public reloader::Reloader {
 public:
  using Reloader::Reloader;
};

}  // namespace email
