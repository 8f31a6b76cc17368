#pragma once
#include <email/backend.h>
#include <email/open_ended.h>
#include <libaxo/axolog.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread.h>

#include <map>

namespace tvopriv_mxmod_dovecot {

using email::Box;
using email::Domain;

inline axo_log::Module logger("email", "panvera");

/// A line of the password file: a box that may log in, and gets mail.
struct DovPasswd : email::OpenEndedDataSet {
  dd::Field name{this, "name"};
  dd::Field passwd{this, "passwd"};
  dd::Field uid{this, "uid", test::Trim<&test::Numeric>};
  dd::Field gid{this, "gid", test::Trim<&test::Numeric>};
  dd::Field info{this, "info"};
  dd::Field home{this, "home"};
  dd::Field shell{this, "shell"};
  dd::Field flags{this, "flags"};
  dd::Field maildir{this, "maildir"};  // with the rule of its quota
};

struct DovPasswdConfig : AxoCachedConfig<DovPasswdConfig> {
  DovPasswdConfig() : AxoCachedConfig(UnixConfParams()) { Add<DovPasswd>(); }
  /// Has Dovecot read it.
  void AfterSave(const ConfRef&, SaveReason reason) override;
};

class DovecotInterface : public email::Pop3Interface {
 public:
  class DovPwdInterface;

  /// With `store_registered` the mail module tells the store of passwords by itself, and the rows hold hashes.
  DovecotInterface(const std::string& passwd, const std::string& doveadm, bool store_registered,
                   std::shared_ptr<DovPwdInterface> store)
      : passwd_(passwd), doveadm_(doveadm), store_registered_(store_registered), store_(std::move(store)) {}

  void Measure() override;
  void Cache() override;
  void CacheSizes() override;
  void Create(const Box& box) override;
  void AddFolders(const Box& box) override;
  void Delete(const Box& box) override;
  void Update(const Box& box) override;
  void SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) override;
  void OnDeleteDomain(const Domain& domain) override;
  void OnUpdateDomain(const Domain& domain) override;
  void ReloadConfig() override;
  void EndSessions(const Domain& domain) override;
  void EndSessions(const Box& box) override;
  ResHandle HoldDeliveries(int uid) override;

 private:
  /// Sets the MiB that boxes take, by address. False when some or all are missing.
  bool CacheQuota(std::map<std::string, int>& used) const;

  const std::string passwd_, doveadm_;
  const bool store_registered_;
  const std::shared_ptr<DovPwdInterface> store_;
};

class DovecotInterface::DovPwdInterface : public email::PasswdInterface {
 public:
  /// Create and Update store a hash as it is.
  DovPwdInterface(const std::string& passwd, const std::string& doveadm);

  void CachePasswords() override;
  void Create(const std::string& address, const std::string& password) override { Update(address, password); }
  void Update(const std::string& address, const std::string& password) override;
  void Delete(const std::string& address) override;
  std::string Hash(const std::string& address, const std::string& password) override {
    return CryptPw(address, password);
  }

 private:
  /// Empty while Dovecot can't tell which schemes it knows, or knows none that would do.
  std::string Scheme();
  std::string CryptPw(const std::string& user, const std::string& password);

  const std::string passwd_, doveadm_;
  axo_thread::SafeLock lock_;  // guards the scheme
  std::string scheme_;
};

}  // namespace tvopriv_mxmod_dovecot
