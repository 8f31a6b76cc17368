/*
 * Lets a caller impose a list filter on another user or a group, and tells in words which filter
 * is stored. Get and Set turn the subject into a real user and run the list's own ".filter" form
 * as that user, naming the subject in "internal_filter_user". The events on filter forms see that
 * parameter and keep the answer for the subject.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/userrights/store.h>

namespace tvo_api::userrights {

axo_xml::Xml CallFilterForm(SessionConnection& connection, Authen who, const std::string& form,
                            const std::string& subject) {
  who.set_ext("ext_internal", "on");  // it has to hold from the day on which he may open the list
  connection.set_param("internal_filter_user", subject);
  connection.del_param("elid");
  return InternalCall(connection, who, GetAction(form));
}

// A plain name is its own answer. For "#name" the group's default user serves while he still has
// the group's level and belongs to the caller; otherwise the first user of that level is taken and
// stored as the new default, so even opening a form can change the group.
std::string UserRightsAction::UserFilter::GetEffectiveUser(const Session& ses, const std::string& subject) {
  if (!subject.starts_with('#')) return subject;
  const auto group = axo_cf::Main().Get<axo_cf::Group>();
  group->Assert(subject.substr(1));
  const std::string user = group->DefaultUser.Str(), level = group->Level.Str();
  if (!user.empty() && GetLevel(user) == str::Int(level) && IsOwner(ses.auth, user)) return user;
  const auto first = InternalCall(ses, "userrights.user", "level=" + level).GetNode("/doc/elem/name");
  if (!first) throw axo_err::Error("nouser");
  group->DefaultUser.Set(first.Str());
  group->Post();
  return first.Str();
}

void UserRightsAction::UserFilter::Get(Session& ses, const std::string& list) const {
  const std::string subject = SubjectOf(ses), form = list + ".filter", user = GetEffectiveUser(ses, subject);
  AXO_LOG(logger, TRACE, "%s action = '%s', user = '%s'", "Get", form.c_str(), user.c_str());
  SessionConnection connection(ses);
  const Authen who = AuthenByName(connection, user);
  if (who.level() <= 1) return;
  ses.xml = CallFilterForm(connection, who, form, subject);
  // The form's reply has replaced the whole page, so its root is renamed for the submission to
  // come back here.
  ses.xml.GetRoot().SetProp("func", "userrights.filter");
}

void UserRightsAction::UserFilter::Set(Session& ses, const std::string& list) const {
  const std::string subject = SubjectOf(ses);
  SessionConnection connection(ses);
  CallFilterForm(connection, AuthenByName(connection, GetEffectiveUser(ses, subject)), list + ".filter", subject);
  CheckConflict(subject, ses.conn.lang());
}

namespace {

/// The filter in words; empty when there are none.
std::string GetFilterMessage(const Session& ses, user_cf::HardTableFilter& filter, const std::string& subject,
                             const std::string& lang) {
  if (filter.human.Find(lang)) return filter.human.value.Str();
  const std::string name = filter.name.Str(), form = name + ".filter";
  if (!HasAction(form)) return {};
  // Storing the filter as it is writes it down in the language of the request.
  SessionConnection connection(ses);
  connection.set_param("sok", "ok");
  // With this flag the stored conditions are put into the form and only the words are saved;
  // without it the filter would be deleted and made anew.
  connection.set_param("internal_filter_again", "on");
  connection.set_param("internal_filter_user", subject);
  InternalCall(connection, ses.auth, GetAction(form));
  // The words were stored through another cursor, so this one has to look them up again.
  return filter.Find(name) && filter.human.Find(lang) ? filter.human.value.Str() : std::string();
}

}  // namespace

bool ShowFilter(Session& ses, const char* field, const std::string& subject, const std::string& list) {
  const auto filters = user_cf::UserConf::ByUser(subject).Get<user_cf::HardTableFilter>();
  if (!filters->Find(list)) return false;
  ses.AddChildNode(field, GetFilterMessage(ses, *filters, subject, ses.conn.lang()));
  return true;
}

}  // namespace tvo_api::userrights
