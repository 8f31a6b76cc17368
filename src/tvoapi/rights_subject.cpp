/*
 * Answers "userrights.user" for one kind of users by calling the function that lists them and
 * reading its rows. Depending on the parameters, BeforeExecute finds one user's name, tells its
 * level or lists its users. The action at the end is the fallback for a user whom no callback has
 * recognised.
 */
#include <libaxo/axostr.h>
#include <tvoapi/rights_subject.h>

namespace tvo_api {

RightsCallback::RightsCallback(int level, const std::string& list, const std::string& key, const std::string& name,
                               const std::string& rows)
    : Event("userrights.user", list, After, ""),
      level_(level),
      list_(list),
      key_(key),
      name_column_(name.empty() ? key : name),
      rows_(rows) {}

void RightsCallback::BeforeExecute(Session& ses) const {
  const int level = ses.auth.level();
  // Callers below 29 get answers only about levels up to their own: level 16 may ask about 16,
  // level 10 may not.
  if (level < 29 && level < level_) return;
  if (ses.Has("user")) {
    const std::string name = GetNameById(ses, ses.Param("user"));
    // Leaves the question to others; a match ends the function with SkipAll instead, so the
    // fallback can't add a second name.
    if (name.empty()) return;
    ses.NewNode("name", name);
    ses.NewNode("action", list_);
    SkipAll();
  }
  if (!ses.Has("level")) {
    // Doesn't end the function, so several callbacks can each add their level to one reply.
    GetLevels(ses);
  } else if (str::Int(ses.Param("level")) == level_) {
    GetList(ses);
  }
}

void RightsCallback::AfterExecute(Session&) const {}

void RightsCallback::GetLevels(Session& ses) const {
  ses.NewElem();
  ses.AddChildNode("level", str::Str(level_));
}

void RightsCallback::GetList(Session& ses) const {
  ses.NewNode("action", list_);
  const auto users = InternalCall(ses, list_);
  for (const auto& name : users.GetNodes(rows_ + key_)) {
    ses.NewElem();
    ses.AddChildNode("name", name.Str());
  }
}

std::string RightsCallback::GetNameById(Session& ses, const std::string& id) const {
  const std::string value = "=" + axo_xml::EscapePropValue(id);
  // With key "name" and name column "id", asking for 5 finds the row whose id or name is 5 and
  // returns its name.
  const auto user =
      InternalCall(ses, list_)
          .GetNode("/doc/elem[string(" + name_column_ + ")" + value + " or string(" + key_ + ")" + value + "]/" + key_);
  return user ? user.Str() : std::string();
}

namespace {

class ActionRightsCallback : public Action {
 public:
  ActionRightsCallback() : Action("userrights.user", axo_access::AccessAll & ~1u) {}
  bool IsModify(const Session&) const override { return false; }
  void Execute(Session& ses) const override {
    if (ses.Has("user")) ses.NewNode("name", ses.Param("user"));
  }
};

TVO_MODULE(rights, "") {
  new ActionRightsCallback;
}

}  // namespace
}  // namespace tvo_api
