/*
 * Four questions about a request that build on AnswersForAdmin: where it says no, the other three
 * say no as well.
 */
#include <libaxo/axostr.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>

#include <algorithm>

namespace tvo_api {

bool AnswersForAdmin(const Session& ses) {
  const char* const lists[] = {"user", "domain", "webdomain", "emaildomain"};
  // The parameter alone proves nothing: the level under "real" must be an administrator's too, so
  // a customer who sends it gains nothing.
  const bool by_admin =
      ses.auth.level() >= axo_access::Admin || ((ses.Checked("for_admin") || ses.Param("for_admin") == "super") &&
                                                str::Int(ses.auth.real("level")) >= axo_access::Admin);
  return by_admin && std::ranges::none_of(lists, [&](const char* list) { return HasImposedFilter(ses, list); });
}

bool AnswersForSuper(const Session& ses) {
  // With "for_admin=on" the answer is no even when the real level is high enough.
  return AnswersForAdmin(ses) && !ses.Checked("for_admin") && str::Int(ses.auth.real("level")) >= axo_access::Super;
}

bool MayGiveNames(const Session& ses) {
  return AnswersForAdmin(ses) && (ses.auth.level() >= axo_access::Admin || !ses.Param("given_names").empty());
}

bool MayGiveServersName(const Session& ses) {
  return MayGiveNames(ses) && ses.Param("given_names") != "others" &&
         (ses.auth.level() >= axo_access::Super || str::Int(ses.auth.real("level")) >= axo_access::Super);
}

}  // namespace tvo_api
