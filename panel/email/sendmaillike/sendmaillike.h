#pragma once
#include <email/backend.h>
#include <email/sendmaillike/tables.h>

#include <map>
#include <vector>

namespace email {

/// What Postfix and Sendmail have in common. For a box L@D with an alias A, and for its domain, the tables hold:
///
///   virtual users   L@D   the box's target, or the disabled one
///                   A@D   L@D
///                   @D    the default action, or the disabled target
///   aliases         L+D:  forwards and responder
///   host names      D
///   access          L@D or D   550 Account disabled, while it is suspended
///                   SENDER     OK or REJECT, for the white and the black list
///   owners          D     the number of its owner's account on the server
class SendmailLikeInterface : public MtaInterface {
 public:
  /// The tables are at the paths PREFIX-virtusertable, -localhostnames, -accessdb, -aliases and -owners.
  SendmailLikeInterface(const std::string& prefix, const std::string& no_user, const std::string& disabled);
  /// Gives those paths their defaults in /etc/mail. It comes before the constructor.
  static void SetPathDefaults(const std::string& prefix);

  // boxes.cpp
  void CacheEmails() override;
  void CreateEmail(const Box& box) override;
  void DeleteEmail(const Box& box) override;
  void SuspendEmail(const Box& box) override;
  void ResumeEmail(const Box& box) override;
  void UpdateEmail(const Box&) override {}
  void GetResponder(const Responder& responder) override;
  void SetResponder(const Responder& responder) override;

  // domains.cpp
  void CacheDomains() override;
  void CreateDomain(const Domain& domain) override;
  void DeleteDomain(const Domain& domain) override;
  void SuspendDomain(const Domain& domain) override;
  void ResumeDomain(const Domain& domain) override;
  void UpdateDomain(const Domain& domain) override;
  void SetOwners() override;

  // access.cpp
  void AddToWhitelist(const std::string& entry) override;
  void DeleteFromWhitelist(const std::string& entry) override { DeleteListed(entry); }
  void CacheWhitelist() override;
  void AddToBlacklist(const std::string& entry) override;
  void DeleteFromBlacklist(const std::string& entry) override { DeleteListed(entry); }
  void CacheBlacklist() override;

  // sendmaillike.cpp
  void Flush() override;

 protected:
  /// The alias that throws mail away.
  static inline const std::string DevNull = "devnull";

  /// Reads back what else the server keeps of a domain. The caller stores the row.
  virtual void CacheOne(const Domain& domain) = 0;
  /// Between the row and the target of the domain's line. The caller stores them.
  virtual void SetDefAction(const Cursor<VirtualDomains>& line, const Domain& domain) = 0;
  virtual void GetDefAction(const Cursor<VirtualDomains>& line, const Domain& domain) = 0;
  virtual std::string GetVirtuserTarget(const Box& box, const Domain& domain) = 0;
  /// Between an entry of a list and its key in the access table.
  virtual std::string ToListVal(const std::string& value) = 0;
  virtual std::string FromListVal(const std::string& key) = 0;
  /// Writes an entry of the aliases file, where no list may be empty.
  virtual void SetTargets(const std::string& name, const StringVector& targets) = 0;

  /// A file that is about to be changed. Flush saves it if it was, and a rollback then saves the old text again.
  static ConfRef Watched(const ConfRef& file);

  // The tables, to be changed.
  Cursor<VirtualEmails> AddressLines() const;
  Cursor<VirtualDomains> DomainLines() const;
  Cursor<Aliases> AliasLines() const;
  Cursor<SourceTarget> AccessLines() const;
  Cursor<SourceTarget> OwnerLines() const;
  virtual Cursor<HostNames> HostLines() const;

  /// Both servers' default actions differ only in what stands before the domain of "redir_domain".
  void WriteDefAction(VirtualDomains& line, const Domain& domain, const std::string& same_user) const;
  void ReadDefAction(const VirtualDomains& line, const Domain& domain, const std::string& same_user) const;

  /// L+D.
  static std::string EntryName(const Box& box);
  /// Adds an alias of the server's own, unless it is there.
  void EnsureAlias(const std::string& name, const std::string& target) const;
  /// Adds the lines of the box's aliases, and deletes those of the dropped ones.
  void SetAliasLines(const Box& box, const StringVector& dropped) const;
  /// Calls SetResponder for a box that has a responder's row.
  void RestoreResponder(const Box& box);

  // For passes over all boxes: these read their table once, until it changes.

  /// What the box's entry lists; null when it has none.
  const StringVector* FindTargets(const Box& box);
  /// Stores the box's aliases as its lines have them.
  void CacheAliasLines(const Box& box);

  const std::string virtusertable_, localhostnames_, accessdb_, aliases_, owners_, no_user_, disabled_;

 private:
  /// The mail lock guards it.
  struct Index {
    std::shared_ptr<const void> content;
    std::map<std::string, StringVector> lists;
  };

  void SetOwner(const Domain& domain) const;
  void MarkSuspended(const std::string& key) const;
  void UnmarkSuspended(const std::string& key) const;
  StringSet Suspended() const;
  bool FindListed(SourceTarget& line, const std::string& entry);
  void AddListed(const std::string& entry, const std::string& verdict);
  void DeleteListed(const std::string& entry);
  StringVector Listed(const std::string& verdict);

  Index targets_;  // by the name of an entry
  Index sources_;  // the addresses that lead to a target
};

}  // namespace email
