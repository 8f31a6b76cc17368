#pragma once
#include <libaxo/db/cache.h>

namespace tvo_api {

/// The database in which the framework and the panel keep their tables.
axo_db::JobCache* GetDb();
/// Installs it, before anybody has asked for it.
void SetDb(axo_db::JobCache* db);

}  // namespace tvo_api
