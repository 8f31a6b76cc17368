#pragma once
#include <tvoapi/action_kinds.h>

#include "dns_common.h"

namespace tvopriv_action_dns {

/// "domain.record": the records of the zone "elid". Its form and its deletion get the zone as "plid", and records by
/// their keys. Other modules read and change records through these too, so the fields of a row are an interface.
class DomainRecordManagement : public tvo_api::StdListAction {
 public:
  DomainRecordManagement() : StdListAction("domain.record", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }
  void List(tvo_api::Session& ses) const override;
  void Get(tvo_api::Session& ses, const std::string& key) const override;
  /// Without a key the record is new. One that exists keeps its type, and every field that isn't sent.
  void Set(tvo_api::Session& ses, const std::string& key) const override;
  void Del(tvo_api::Session& ses, const std::string& key) const override;
};

/// Posts a new record with these fields of the form, to the zone of that name. The caller commits.
void AddRecord(tvo_dns::Zone& zone, const std::string& name, const std::string& type, const StringMap& fields);

}  // namespace tvopriv_action_dns
