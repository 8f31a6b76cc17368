#pragma once
#include <tvoapi/session.h>

namespace tvo_api {

/// Whether an administrator answers for a request, and so for mail whose domain still leads elsewhere: his own one
/// does, and one of a restore, an import or a migration that he has started. These call as the customer, and then send
/// "for_admin=on", which counts from nobody else; for what a customer has started they leave it out. What is brought
/// back may be a customer's own archive: it gives no right to names of the server or of others.
bool AnswersForAdmin(const Session& ses);

}  // namespace tvo_api
