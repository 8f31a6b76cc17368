#pragma once
#include <tvoapi/session.h>

namespace tvo_api {

/// Whether an administrator answers for a request, and so for mail whose domain still leads elsewhere: his own one
/// does, and one of a restore, an import or a migration that he has started. These call as the customer, and then send
/// "for_admin=on", or "super" for a super administrator, which counts from nobody else; for what a customer has started
/// they leave it out. One who is shown only some of the customers counts as one of them, also while he acts as such: he
/// would take names and ports, and what is sent to them, from those whom he doesn't see.
bool AnswersForAdmin(const Session& ses);
/// The same for a super administrator.
bool AnswersForSuper(const Session& ses);

/// Whether the request may give away names of the server or below another customer's, or a port: an administrator's own
/// one may, and one that brings back what the panel has saved itself, with "given_names=on". A customer's own archive
/// has no right to them, whoever restores it.
bool MayGiveNames(const Session& ses);

/// Whether it may also let a site answer at the server's own name or addresses. Browsers send the panel's cookies
/// there, and with them a super administrator's login: only he gives them away. "given_names=others" is for backups
/// that somebody else could have changed.
bool MayGiveServersName(const Session& ses);

}  // namespace tvo_api
