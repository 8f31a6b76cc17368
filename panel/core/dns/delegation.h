#pragma once
#include <dns/dns.h>

#include <string>

/// The name server answers for a zone that lies below another of its zones. Resolvers that check signatures believe it
/// only when a signed zone above delegates that name. To whom doesn't matter: nobody is ever sent there. So the upper
/// zone names its own servers, which tells such names from those that it gives to other servers.
namespace tvopriv_action_dns {

/// Does nothing if the name is delegated already. An alias gives way: nobody saw it any more. The caller commits.
void Delegate(tvo_dns::Zone& zone, const std::string& name);

/// For a new zone.
void DelegateFromAbove(const std::string& name);
/// For a zone that is about to be signed, and those that it has below it.
void DelegateBelow(const std::string& name);
/// For a zone that is about to be deleted: the one above answers for its name again. What goes with DS records stays,
/// for their owner is told of them, and a zone that comes back with its keys needs them.
void EndDelegation(const std::string& name);
/// For a site or mail domain that gets its records in the zone above: what a zone of its name has left would hide them.
void TakeBack(const std::string& above, const std::string& name);

}  // namespace tvopriv_action_dns
