#include "moved.h"

#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_userimport {
namespace {

class ActionOrigin : public tvo_api::Action {
 public:
  ActionOrigin() : Action("userimport.origin", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session& ses) const override {
    if (!ses.conn.isAdmin()) throw axo_err::Access("function", name());
    if (ses.Has("elid")) {
      const auto user = tvo_db::UserByName(ses.Param("elid"));
      user->MovedFrom = ses.Param("origin");
      user->Post();
      return ses.Ok();
    }
    const auto rows = tvo_db::GetCache()->Query("SELECT name, moved_from FROM users WHERE moved_from<>''");
    for (; !rows->Eof(); rows->Next()) {
      ses.NewElem();
      ses.AddChildNode("name", rows->AsString(0));
      ses.AddChildNode("origin", rows->AsString(1));
    }
  }
};

class ActionArrived : public tvo_api::Action {
 public:
  ActionArrived() : Action("userimport.arrived", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session& ses) const override {
    EndProblems(ses.Param("elid"));
    ses.Ok();
  }
};

}  // namespace

std::string Origin(const std::string& user, const std::string& url) {
  const size_t scheme = url.find("://");
  return user + "@" + str::Lower(str::CGetWord(scheme == std::string::npos ? url : url.substr(scheme + 3), '/'));
}

void EndProblems(const std::string& user) {
  StringSet problems;
  tvo_api::GetProblems("import", problems);
  for (const std::string& id : problems)
    if (str::CGetWord(id, ' ') == user) tvo_api::DeleteProblem("import", id);
}

void MakeMemory() {
  new ActionOrigin;
  new ActionArrived;
}

}  // namespace tvopriv_action_userimport
