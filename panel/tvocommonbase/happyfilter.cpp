#include <tvocommonbase/happyfilter.h>
#include <tvodb/tvodb.h>

namespace tvo_api {
namespace {

bool IsStranger(const Session& ses, const tvo_db::User& user) {
  return ses.auth.level() == axo_access::Reseller && user.Owner.AsString() != ses.auth.ext("id");
}

}  // namespace

HappyFilterAction::HappyFilterAction(const Action* list) : Action("happyfilter", axo_access::AccessReseller, list) {}

void HappyFilterAction::Execute(Session& ses) const {
  ses.Ok(Session::OkForm, parent()->name());
  const std::string elid = ses.Param("elid");
  if (elid.empty()) return;
  const auto owner = GetOwnerByElid(ses, elid);
  if (!owner || owner->Eof()) return;
  if (IsStranger(ses, *owner)) throw axo_err::Access("user", "");
  InternalCall(ses, "user.happyfilter", {{"sok", "ok"}, {"happy_owner", owner->Id.AsString()}});
}

EventHappyFilter::EventHappyFilter(const std::string& list, const std::string& filter_field,
                                   const std::string& user_column)
    : Event("user.happyfilter", "event_happyfilter", After, ""),
      list_(list),
      filter_field_(filter_field),
      user_column_(user_column) {}

void EventHappyFilter::AfterExecute(Session& ses) const {
  const std::string id = ses.Param("happy_owner");
  if (id.empty()) return;
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(id);
  // The id may come from the request, and the filter would show a reseller the name that goes with it.
  if (IsStranger(ses, *owner)) throw axo_err::Missed(owner->name(), id);
  const auto column = owner->FieldByName(user_column_);
  if (!column) return;
  InternalCall(ses, list_ + ".filter", "sok=ok&drop=on");
  try {
    InternalCall(ses, list_ + ".filter", {{"sok", "ok"}, {filter_field_, column->AsString()}});
  } catch (const axo_err::Value&) {
    // This list has no such choice and stays unfiltered; the other lists still get their turn.
  }
}

}  // namespace tvo_api
