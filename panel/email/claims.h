#pragma once
#include <email/email.h>
#include <tvoapi/session.h>

#include <string>

namespace tvopriv_email {

/// Whether it is one of the large services at which anybody has his address. Who made it a mail domain here would read
/// what all sites and boxes write there, such as others' new passwords: no archive or other server is believed that it
/// is a customer's.
bool IsForEverybody(const std::string& domain);

/// Whoever has a mail domain gets all mail that this server sends to it. So only an administrator makes one whose mail
/// the world sends to other servers, or one above the server's own name. To be called before anything is locked: it can
/// take some seconds.
void RefuseMailOfOthers(const tvo_api::Session& ses, const std::string& name);

/// For a new domain that an import has brought past that: when its mail still goes elsewhere a week later, "Problems"
/// says so.
void NoteImport(const tvo_api::Session& ses, const email::Domain& domain);

}  // namespace tvopriv_email
