#include <libaxo/axostr.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>

#include <algorithm>

namespace tvo_api {

bool AnswersForAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin ||
         (ses.Checked("for_admin") && str::Int(ses.auth.real("level")) >= axo_access::Admin);
}

bool MayGiveNames(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin || (ses.Checked("given_names") && AnswersForAdmin(ses));
}

bool MayGiveNamesOfOthers(const Session& ses) {
  if (ses.auth.level() < axo_access::Admin) return MayGiveNames(ses);
  const char* const lists[] = {"user", "domain", "webdomain", "emaildomain"};
  return std::ranges::none_of(lists, [&](const char* list) { return HasImposedFilter(ses, list); });
}

}  // namespace tvo_api
