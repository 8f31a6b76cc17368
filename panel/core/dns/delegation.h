#pragma once
#include <dns/dns.h>

#include <string>

/// The name server answers for a zone that lies below another of its zones. Resolvers that check signatures believe it
/// only when a signed zone above has NS records for that name.
namespace tvopriv_action_dns {

/// Copies the child's name servers into the parent, unless that has some for the name. The caller commits.
void Delegate(tvo_dns::Zone& parent, tvo_dns::Zone& child);

/// For a new master zone.
void DelegateFromAbove(const std::string& name);
/// For a zone that is about to be signed, and those that it has below it.
void DelegateBelow(const std::string& name);
/// For a zone that is about to be deleted: the one above answers for its name again.
void EndDelegation(const std::string& name);

}  // namespace tvopriv_action_dns
