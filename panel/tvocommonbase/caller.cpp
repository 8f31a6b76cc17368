#include <libaxo/axostr.h>
#include <tvocommonbase/caller.h>

namespace tvo_api {

bool AnswersForAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin ||
         (ses.Checked("for_admin") && str::Int(ses.auth.real("level")) >= axo_access::Admin);
}

bool MayGiveNames(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin || (!ses.Param("given_names").empty() && AnswersForAdmin(ses));
}

bool MayGiveServersName(const Session& ses) {
  return MayGiveNames(ses) && ses.Param("given_names") != "others" &&
         (ses.auth.level() >= axo_access::Super || str::Int(ses.auth.real("level")) >= axo_access::Super);
}

}  // namespace tvo_api
