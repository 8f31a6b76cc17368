#pragma once
#include <tvoapi/dbaction.h>
#include <tvocommonbase/datapass/redirect.h>

#include "dns_common.h"

namespace tvopriv_action_dns {

/// What the list has in the place of the owner of an administrators' zone.
inline constexpr char NoOwner[] = "owner*admins";

/// The list "domain" with its form and operations.
class DomainManagement : public tvo_api::TableNameListAction<dns_db::DomainTable> {
 public:
  using Session = tvo_api::Session;

  DomainManagement();

  // The list: action_domain.cpp.
  bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }
  bool FindAndCheck(Session& ses, const Domain& domain, const std::string& name) const override;
  bool FindToChange(Session& ses, const Domain& domain, const std::string& name) const override;
  void List(Session& ses) const override;
  void Del(Session& ses, const std::string& name) const override;

  /// What the owners of the caller's zones have to know of their signing: action_dnssecinfo.cpp.
  static void AddDnssecBanner(Session& ses);

  // The form: action_domain_edit.cpp.
  void TableDefaults(Session& ses) const override;
  void TableGet(Session& ses, const Domain& domain) const override;
  void TableFormTune(Session& ses, const Domain& domain) const override;
  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override;
  void TableSet(Session& ses, const Domain& domain) const override;

  // A zone's addresses, with blanks between them: addresses.cpp.

  /// Those to which the zone's own name points.
  static std::string GetMasterDomainIpList(const std::string& name);
  /// Brings the A and AAAA records from the old addresses to the new ones. Where one takes the place of another of its
  /// family, all records follow. Those of an address that is gone are deleted, and a further address gets records for
  /// the zone itself, for the hosts, and for the name servers that lie in the zone. What the names of `staying` have
  /// is left alone. The caller commits.
  static void CreateARecords(tvo_dns::Zone& zone, const std::string& apex, const std::string& new_ips,
                             const std::string& old_ips, const std::string& hosts, const std::string& name_servers,
                             const StringSet& staying = {});

 private:
  class Filter;
  class DomainDelConfirm;
  class DomainRefresh;
  class HappyFilter;

  /// Writes the zone "name" into a file in the folder "backuptmpdir", which can be any: backup.cpp.
  struct Dump : Action {
    explicit Dump(const Action* list) : Action("dump", axo_access::AccessSuper, list) {}
    void Execute(Session& ses) const override;
  };

  // neighbours.cpp.

  /// Only checks that the zone is the caller's; its hook in event_dns.cpp does the work.
  struct AutoRecords : Action {
    explicit AutoRecords(const Action* list) : Action("autorecords", axo_access::AccessUser, list) {}
    bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }
    void Execute(Session& ses) const override;
  };

  struct PassRedirect : datapass::PassDomainRedirect {
    explicit PassRedirect(const Action* list) : PassDomainRedirect(list, "passdomain") {}
    void GetNameAndOwner(Session& ses, std::string& name, std::string& owner) const override;
  };
};

/// A domain can be deleted and made again while its registrar still vouches for its keys: with others, or none, nobody
/// would find it. These keep such keys of a zone that is about to go, and sign its owner's next one of that name with
/// them; somebody else's makes an end of them. Both: backup.cpp.
void KeepKeys(const Domain& domain);
bool TakeKeptKeys(const Domain& domain, tvo_dns::View& view);

/// A reverse zone's network behind the words for it, with that between them; any other zone's name as people read it.
std::string ZoneTitle(const tvo_api::Session& ses, const std::string& name, const std::string& gap);

}  // namespace tvopriv_action_dns
