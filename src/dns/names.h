#pragma once
#include <string>

/// Domain names as zones write them. None of this needs a name server.
namespace tvo_dns {

bool HasLastDot(const std::string& name);
/// Adds the dot only where it is missing.
std::string AppendLastDot(const std::string& name);
std::string DropLastDot(const std::string& name);

/// The name with its final dot: "@" and an empty one are the zone itself, one without the dot lies in the zone. So does
/// one that ends with the zone's own name, as other providers' instructions have it; that isn't added twice.
std::string toFQDN(const std::string& name, const std::string& zone);

/// Whether the name is the zone or lies below it. Whole labels count; the final dot and the case of letters don't.
bool IsSubDomainOf(const std::string& name, const std::string& zone);

/// Whether such a record in a zone can bring a certificate for its names. Authorities look for a word of theirs at the
/// name, above it or right below, there mostly after "_", and follow aliases and wildcards. `type` is in upper case,
/// `data` the main value.
bool IsProof(const std::string& name, const std::string& type, const std::string& data);

/// How many seconds others may keep a record that doesn't say so itself: the parameter DomainTTL.
std::string GetDefaultTTL();

/// The name under which this server answers for its zones, without a final dot: the parameter DnsHostname, else the
/// machine's name.
std::string GetHostName();

}  // namespace tvo_dns
