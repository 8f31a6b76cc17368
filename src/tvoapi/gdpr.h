#pragma once
#include <libaxo/db/connection.h>

#include <string>

namespace tvo_api::gdpr {

/// The agreement documents that a user still has to see after he has logged in.
axo_db::QueryPtr GetNewGdprDocs(const std::string& user);

}  // namespace tvo_api::gdpr
