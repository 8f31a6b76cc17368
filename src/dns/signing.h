#pragma once
#include <dns/server.h>
#include <dns/tables.h>
#include <libaxo/axotask.h>

#include <memory>
#include <vector>

/// The panel's side of signing. Keys are made and zones are signed by the programs of tools/, which report back.
namespace tvo_dns {

using SignedZone = std::shared_ptr<DnssecDomainTable>;

/// Registers the parameters, and puts right the daily job.
void InitDnssec();
/// The functions "dnssec.*" through which the tools change the tables.
void AddDnssecFunctions();

/// The zone's row; it stands at the end when there is none.
SignedZone FindSigned(const ZoneId& id);
/// The same, made if need be, and posted with that owner and status.
SignedZone StoreSigned(const ZoneId& id, const std::string& owner, const std::string& status);

/// Whether changes of the zone are served only after the signer has run.
bool NeedsSigner(const ZoneId& id);
/// The upkeep signs the zone if the signer doesn't come to its end.
void ExpectSigner(const ZoneId& id);
/// Starts it, with axo_task::Now or AtCommit. An empty record has nothing undone.
void StartResign(const ZoneId& id, const StringMap& record, axo_task::StartMode when);

/// Zones whose signing another name server had, before the present one took its place, or took it again. They are
/// served unsigned until it has their keys and signs them, though their parents vouch for those.
std::vector<SignedZone> SignedElsewhere();
/// Gives such a zone's keys to the present name server, and has it signed; where that has them, the upkeep signs it.
void TakeSigningOver(const SignedZone& zone);

/// PowerDNS doesn't sign a zone that it has once fetched, as a slave, with its master's signatures.
void ForgetSlaveSignatures(const ZoneId& id);

/// Takes the zone's keys out of the tables and, with the commit, from the name server.
void DropKeys(const ZoneId& id, const SignedZone& zone);
/// The same, and the zone is served without signatures. Its row stays.
void Unsign(const ZoneId& id, const SignedZone& zone);

}  // namespace tvo_dns
