#pragma once
#include <email/email.h>
#include <tvoapi/session.h>

#include <string>

namespace tvopriv_email {

/// Whoever has a mail domain gets all mail that this server sends to it, such as others' new passwords and root's
/// letters. So only an administrator who is shown all customers makes one whose mail the world sends to other servers.
/// Only a super administrator makes one at which anybody has his address, or one that holds a name at which people log
/// in to the panel: an authority gives a certificate for that to whoever reads its letter. To be called before anything
/// is locked: it can take some seconds.
void RefuseMailOfOthers(const tvo_api::Session& ses, const std::string& name);

/// Whether it is one of the large services. No archive or other server is believed that such a domain is a customer's.
bool IsForEverybody(const std::string& domain);

/// For a new domain. When its mail goes elsewhere a week later, or in any week from then on, "Problems" says so.
void NoteNew(const email::Domain& domain);

}  // namespace tvopriv_email
