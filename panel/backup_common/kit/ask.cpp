/*
 * Puts a question to a local panel and repeats it when the answer breaks off.
 */
#include <backup_common/kit/ask.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

}  // namespace

axo_client::Result Ask(const std::string& manager, const std::string& query, const StringMap& params) {
  // Counts 3, 2, 1, 0, so there are four tries at most, each with a new connection. Other errors
  // leave at once.
  for (int tries = 3;; --tries) try {
      axo_client::Local panel(manager, "backup2");
      panel.WaitLocked(true);
      return panel.Query(query, params);
    } catch (const axo_err::Error& error) {
      if (error.type() != "xml" || error.object() != "read" || !tries) throw;
      AXO_LOG(logger, WARNING, "The panel has ended without an answer to '%s'", query.c_str());
    }
}

}  // namespace backup2
