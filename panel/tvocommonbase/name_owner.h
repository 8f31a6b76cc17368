#pragma once
#include <tvoapi/session.h>
#include <tvodb/limit.h>

#include <string>

namespace tvo_api {

/// Whose a name is: that of who has a DNS zone, a site or a mail domain at it or, if nobody has, nearest above it; at
/// the name itself the zone's owner comes first. Zones without an owner are the administrators', as are the names of
/// the server and of those that serve its domains and mail.
///
/// What its visitors send there and what its records lead here is meant for him, so only an administrator who is shown
/// all customers gives such a name to somebody else; and who was given one has all below it, as has the one who had it
/// before. An administrator's restore gives it again (see MayGiveNames), but for what lies in the domains that the
/// request names as "gone_names": those have gone to somebody else since the backup.
///
/// Returns the domain by which the request may not give the name to that user, or nothing. `name` is in lower-case
/// ASCII form, and can begin with "*."; a null user stands for the administrators.
std::string StrangersDomain(const Session& ses, const std::string& name, const tvo_limit::UserCursor& user);
/// The same for a request that may give nothing away: what the user couldn't take himself. `with_below` also refuses a
/// free domain below which somebody else has names, and one that stays for these (see dns_db::DomainTable::Kept).
std::string StrangersDomain(const std::string& name, const tvo_limit::UserCursor& user, bool with_below = false);
/// Names below a domain that other customers have. They stay theirs when the domain comes here later: whoever has taken
/// "mail" below it would get its mail. `with_itself` also looks at the domain's own name.
StringSet StrangersBelow(const std::string& domain, const std::string& user_id, bool with_itself = false);

}  // namespace tvo_api
