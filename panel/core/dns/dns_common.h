#pragma once
#include <dns/dns.h>
#include <libaxo/axolog.h>
#include <tvoapi/session.h>

#include <functional>

#include "dnsdb.h"

/// What all DNS pages share.
namespace tvopriv_action_dns {

extern axo_log::Module logger;

using Domain = std::shared_ptr<dns_db::DomainTable>;

/// An error of type "dns".
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object);
  Fail(const std::string& object, const std::string& value);
};

/// Whether the caller may use the DNS pages at all: a user whose limit is 0 may not.
bool ActionCheckAccess(const tvo_api::Authen& who);

/// Throws axo_err::Access("domain") unless the zone of that owner is the caller's or, for a reseller, one of his
/// users'.
void CheckUserAccess(const tvo_api::Session& ses, const std::string& owner, bool ownerless, const std::string& name);
void CheckUserAccess(const tvo_api::Session& ses, const Domain& domain);

/// The row of a zone that the caller may touch. Throws axo_err::Missed("domain"), and as CheckUserAccess.
Domain OwnDomain(const tvo_api::Session& ses, const std::string& name);

/// For who takes a zone or its keys: throws Fail("own_domain") if it holds a name of the panel, unless a super
/// administrator asks. What changes in a zone is looked at when the request ends.
void CheckPanelsZone(const tvo_api::Session& ses, const std::string& name);

/// Throws as OwnDomain does.
void CheckDnssecAccess(const tvo_api::Session& ses, const std::string& name);

/// The name of a zone's owner; "root" when it has none.
std::string GetDomainOwner(const Domain& domain);

/// Stores the row with the user of that id as its owner, or with none. Notices about the zone's keys go to him too.
void StoreOwner(const Domain& domain, const std::string& user_id);

/// The view in which the panel keeps its zones.
tvo_dns::View OpenView();

/// For who changes zones. Throws axo_err::Conflict while "Software" replaces the name server: the next one may have
/// taken the zones over already.
void LockZones();

/// Throws axo_err::Conflict while the view's zone waits to be signed, unless the panel itself asks.
void RefuseWhileSigning(const tvo_api::Session& ses, const tvo_dns::View& view, const std::string& name);

/// The addresses from which slaves fetch zones, with blanks between them. Throws Fail("no_default_ip").
std::string GetMasterIp();

/// Lets the slave name servers and those in the parameter NsIps fetch zones, and nobody else.
void AllowTransfers();

/// All parameters of the request.
StringMap SentFields(const tvo_api::Session& ses);

/// An A or AAAA record.
bool IsAddress(const tvo_dns::RecordSmartPtr& record);
/// "A" or "AAAA".
std::string AddressType(const std::string& address);
/// Those of a host. The second finds the zone, and nothing where another server has that. For a neighbour's records
/// only the administrators' zones and those of its owner count: anybody may have added the domain.
StringVector AddressesIn(tvo_dns::Zone& zone, const std::string& host);
StringVector AddressesHere(const std::string& host, const std::string& neighbour = {});

/// Each word as people read it, if it is an international name.
std::string Readable(const std::string& words);

/// "root@example.com" as a zone's SOA has it.
std::string ToMailbox(const std::string& email);

/// A name server as people enter it: one with a dot inside is a complete name, whether it ends with one or not.
std::string ToNameServer(const std::string& name);

/// Refuses more addresses or name servers than a zone can have, before each is compared with all others: a customer's
/// request with some thousands would hold up all changes of zones for hours.
void RefuseMany(const std::string& zone, const StringVector& targets);

/// An SPF record's text with what `place` returns for each of its addresses, without those for which that is empty.
/// Other texts stay as they are.
std::string MoveSpf(const std::string& text, const std::function<std::string(const std::string&)>& place);

}  // namespace tvopriv_action_dns

namespace dns_common {

/// "ip4:192.0.2.1 ip6:2001:db8::/64": who sends this server's mail. Those of the parameter SPFRelayIP, else the server
/// itself.
std::string GetSPFIpString();

}  // namespace dns_common
