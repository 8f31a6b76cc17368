#pragma once
#include <email/sendmaillike/sendmaillike.h>

namespace email {

/// The services of master.cf that send mail, where they are written with tabs as the panel does it.
struct IpRouters : HeadDataSet {
  dd::Field transport{this, "transport"};
  dd::Field rout{this, "rout"};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__transport__\t__rout__\n"; }
  std::string RsName() const override { return "master.cf"; }
};

struct MasterCf : AxoCachedConfig<MasterCf> {
  MasterCf() : AxoCachedConfig({.blanks = "\t"}) { Add<IpRouters>(); }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

/// Patterns of senders, and the transports that their mail takes.
struct DomainIpsDb : AxoCachedConfig<DomainIpsDb> {
  DomainIpsDb() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) { Add<SourceTarget>(); }
};

}  // namespace email

namespace tvopriv_mxmod_postfix {

using email::Box;
using email::Domain;

/// A box's line leads to the box itself, and to its entry in the aliases file while it has forwards or a responder. In
/// the maps that Postfix gets, these ways have been followed; see etc/features/postfix/follow.awk.
class PostfixInterface : public email::SendmailLikeInterface {
 public:
  PostfixInterface();

  // postfix.cpp
  void UpdateEmail(const Box& box) override;
  void CacheAliases(const Box& box) override;
  void SetAliases(const Box& box, const StringVector& dropped) override;
  void SetResponder(const email::Responder& responder) override;
  void SetSSLCertForDomain(const std::string& name, const std::string& cert, const std::string& key) override;

  // transports.cpp
  void CreateDomain(const Domain& domain) override;
  void DeleteDomain(const Domain& domain) override;
  void UpdateDomain(const Domain& domain) override;
  void HoldSent(const Domain& domain) override;
  void HoldSentBy(int uid) override;

 private:
  void CacheOne(const Domain& domain) override;
  void SetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) override;
  void GetDefAction(const Cursor<email::VirtualDomains>& line, const Domain& domain) override;
  std::string GetVirtuserTarget(const Box& box, const Domain& domain) override;
  std::string ToListVal(const std::string& value) override;
  std::string FromListVal(const std::string& key) override;
  void SetTargets(const std::string& name, const StringVector& targets) override;

  /// Puts the box's entry on its line, or takes it off.
  void LinkEntry(const Box& box, bool linked);

  /// Once the work is committed, and with it Dovecot's links: those of all domains at once.
  static void ShowCertificates();

  Cursor<email::SourceTarget> Senders() const;
  Cursor<email::IpRouters> Transports() const;
  void BindDomainToIP(const std::string& domain, const std::string& ip);
  void Unbind(const std::string& domain);

  const std::string domainips_, master_;
};

}  // namespace tvopriv_mxmod_postfix
