/*
 * Declares the Exim side of the panel's mail interface, with its methods spread over several
 * sources by subject. An instance holds the paths of its tables, fixed at construction, and one
 * cached index of the aliases file. Everything else is read from the files or the cache tables at
 * each call, so the two sides meet in the tables, not in this object.
 */
#pragma once
#include <email/backend.h>
#include <email/exim/tables.h>
#include <libaxo/axolog.h>

#include <map>

namespace tvopriv_mxmod_exim {

using email::Box;
using email::Domain;

inline axo_log::Module logger("email", "panvera");

class EximInterface : public email::MtaInterface {
 public:
  EximInterface();

  // domains.cpp
  void CacheDomains() override;
  void CreateDomain(const Domain& domain) override;
  void DeleteDomain(const Domain& domain) override;
  // Suspending and resuming rewrite just the `active` field; address, owner and default action
  // stay for the resumption.
  void SuspendDomain(const Domain& domain) override { MarkDomain(domain, false); }
  void ResumeDomain(const Domain& domain) override { MarkDomain(domain, true); }
  void UpdateDomain(const Domain& domain) override;
  void SetOwners() override;

  // boxes.cpp
  void CacheEmails() override;
  void CreateEmail(const Box& box) override;
  void DeleteEmail(const Box& box) override;
  void SuspendEmail(const Box& box) override { MarkEmail(box, false); }
  void ResumeEmail(const Box& box) override { MarkEmail(box, true); }
  void UpdateEmail(const Box& box) override;
  void CacheAliases(const Box& box) override;
  void SetAliases(const Box& box, const StringVector& dropped) override;
  void GetResponder(const email::Responder& responder) override;
  void SetResponder(const email::Responder& responder) override;

  // lists.cpp
  void AddToWhitelist(const std::string& entry) override;
  void DeleteFromWhitelist(const std::string& entry) override;
  void CacheWhitelist() override;
  void AddToBlacklist(const std::string& entry) override;
  void DeleteFromBlacklist(const std::string& entry) override;
  void CacheBlacklist() override;
  bool CanDNSBL() override;
  void AddDNSBL(const std::string& zone) override;
  void DeleteDNSBL(const std::string& zone) override;
  void GetDNSBLs(StringVector& zones) override;
  void SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) override;

 private:
  /// The aliases file by box, for a pass that asks about one after the other. The mail lock guards it.
  struct AliasIndex {
    // Held so that the buffer lives as long as the index: an equal pointer then means unchanged
    // content.
    std::shared_ptr<const void> content;
    // The first line of an address wins; the targets include the box itself and a responder's
    // action.
    std::map<std::string, StringVector> targets;  // by the address of a line
    std::map<std::string, StringVector> names;    // the aliases' addresses, by their target
  };

  /// The value of the field `active`.
  static std::string Mark(bool active) { return active ? "no" : "yes"; }

  void MarkDomain(const Domain& domain, bool active);
  void SetAddress(const Domain& domain);
  void SetOwner(const Domain& domain);
  void MarkEmail(const Box& box, bool active);
  // Returns a reference to index_, which the next call may replace when the file has changed, so
  // don't keep iterators into it across calls.
  AliasIndex& IndexOfAliases();
  // Throws if there is no block-list file to work on; the methods that read or edit it call this
  // first.
  void CheckDnsblFile();

  // Set once by the constructor. A path setting changed later isn't noticed by an existing object.
  const std::string passwd_, domains_, aliases_, domainips_, owners_, whitelist_, blacklist_, dnsbllist_;
  AliasIndex index_;
};

}  // namespace tvopriv_mxmod_exim
