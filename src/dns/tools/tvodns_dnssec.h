#pragma once
#include <dns/dnssec.h>
#include <dns/tools/keys.h>
#include <libaxo/axoargs.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/db/connection.h>

#include <array>
#include <functional>
#include <memory>
#include <optional>

// What the programs that sign zones share. They read the panel's tables, and change them only through its functions.

extern axo_log::Module dns_logger;
#define DNS_TRACE() AXO_LOG(dns_logger, TRACE, "%s", __PRETTY_FUNCTION__)

/// A row of core_dnssec_domain.
struct DnssecDomainInfo {
  std::string id, user, domain, view, type, status;
  bool has_default_view = false, has_nsec3 = false, published = false;
  int maxttl = 0;
  std::string original_file, signed_file;
  bool rollback = false;
};

/// A signed zone, for one piece of work. While the object lives no other program has one for that zone: a status
/// "queue" that it finds is nobody's work.
///
/// Changes of the name server are jobs of the thread; only Sign and unsign end them.
class DnssecDomain {
 public:
  /// Throws "no_dnssec_domain_found_in_db".
  DnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view);
  virtual ~DnssecDomain() = default;

  /// Signs it with two new KSKs and a ZSK. Throws "fail_to_sign_zone"; it isn't signed then.
  virtual void Sign(const tvo_dns::DnssecParam& param) = 0;
  /// Drops all keys, and returns the parameters of those that were active.
  virtual tvo_dns::DnssecParam unsign();
  // A new key takes these three steps.
  virtual void CreateKey(DnssecKey& key) = 0;
  virtual void UpdateSignature() = 0;
  virtual void KeyCommit(DnssecKey& key) = 0;
  /// The pending key of that type takes the place of the active one.
  virtual void ChangeActiveKeys(const std::string& type) = 0;
  virtual void DeleteKey(const std::string& identifier, const std::string& key_tag) = 0;

  const DnssecDomainInfo& info() const { return info_; }
  /// Whether it has an active key of each type.
  bool HasKeys();
  bool IsActiveKskPublished();

  void AddDnssecBanner(const std::string& banner);
  void DelDnssecBanner(const std::string& banner);
  /// Returns the former one.
  std::string SetDnssecStatus(const std::string& status);
  void SetPublishedStatus(bool published);
  void SetUpdateTime(const axo_date::DateTime& time);
  /// Ends the work: the panel has the name server serve what came of it.
  void DnssecDomainUpdate(const std::string& status, bool has_error);
  /// The same, as "protected" or "signed".
  void MarkSignedStatus();
  void SetPublishedStatusForKey(const std::string& key_tag, bool published);
  void SetFlagNextKey(const std::string& type);
  /// A failure is only logged.
  void SendEmail(const std::string& message_type, const std::string& tag_first, const std::string& tag_second,
                 const std::string& update_time);
  /// Has the change of a record undone that the signer's options describe.
  void Rollback(axo_args::Args& args);

  /// Records of which keys the parent zone has DS records. False, and nothing changes, when that can't be learnt.
  bool CheckPublished();

 protected:
  /// What both back-ends' Sign does; `finish` runs when the keys are made and not yet recorded.
  void SignWithNewKeys(const tvo_dns::DnssecParam& param, const std::function<void()>& finish);
  /// Tells the panel of each flipped key, after `flip` had its identifier and its new state.
  void FlipKeys(const std::string& type, const std::function<void(const std::string&, bool)>& flip);
  void ForgetKey(const std::string& key_tag);

  DnssecDomainInfo info_;
  std::shared_ptr<axo_db::Connection> db_;
  axo_client::Local& client_;

 private:
  void Call(const std::string& function, StringMap params);
  axo_file::Lock lock_;
};

/// BIND serves a file that dnssec-signzone has made. Nothing here tells it to read that.
class NamedDnssecDomain : public DnssecDomain {
 public:
  NamedDnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view);

  void Sign(const tvo_dns::DnssecParam& param) override;
  tvo_dns::DnssecParam unsign() override;
  void CreateKey(DnssecKey& key) override;
  void UpdateSignature() override;
  void KeyCommit(DnssecKey& key) override;
  void ChangeActiveKeys(const std::string& type) override;
  void DeleteKey(const std::string& identifier, const std::string& key_tag) override;

  /// YYYYMMDDHHMMSS, in UTC.
  static std::string TimeToString(const axo_date::DateTime& time);

 private:
  std::string Beside(const std::string& name) const { return zone_key_dir + '/' + name; }

  std::string named_user;
  std::string zone_key_dir;
};

/// PowerDNS keeps the keys itself, and signs what it answers.
class PdnsDnssecDomain : public DnssecDomain {
 public:
  PdnsDnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view);

  void Sign(const tvo_dns::DnssecParam& param) override;
  tvo_dns::DnssecParam unsign() override;
  void CreateKey(DnssecKey& key) override;
  void UpdateSignature() override {}
  void KeyCommit(DnssecKey& key) override;
  void ChangeActiveKeys(const std::string& type) override;
  void DeleteKey(const std::string& identifier, const std::string& key_tag) override;
  virtual void SetNsec3(bool on);

  /// A view is a configuration of its own.
  void AddPdnsConfigName(StringVector& args) const;

 private:
  StringVector Command(const std::string& word, const StringVector& more = {}) const;
  /// Returns what the tool said. When it fails, that is logged behind the complaint, and the error is thrown.
  std::string Must(const StringVector& command, const char* complaint, const char* error) const;

  std::string pdns_version;
  std::string pdns_tool;
};

/// The driver is "named" or "pdns"; throws "wrong_driver_name".
std::unique_ptr<DnssecDomain> GetDnssecDomain(axo_client::Local& client, const std::string& domain,
                                              const std::string& view, const std::string& driver);

/// The program's one connection to the panel's database.
std::shared_ptr<axo_db::Connection> PanelDatabase(axo_client::Local& client);

/// The system user as whom BIND runs; empty when there is none.
std::string NamedUser();
/// A failure is only logged.
void ReloadNamed();

/// The DS records that the world sees of a zone, each as "tag algorithm type digest" in lower case; nothing when the
/// resolver can't tell. Throws "fail_to_find_dig".
std::optional<StringSet> LookUpDs(const std::string& resolver, const std::string& zone);

/// Whether a program has succeeded, and what it printed.
struct ToolResult {
  bool ok;
  std::string output;
};
ToolResult RunTool(const StringVector& argv, bool with_errors = true);
/// The path of a program; throws an error of that type when there is none.
std::string FindTool(const std::string& name, const char* error);
/// Runs the step if the thread's jobs are rolled back.
void OnRollback(std::function<void()> step);
