// What all functions of the module do with a request.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_group.h>
#include <tvoapi/userrights.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

namespace tvopriv_email {
namespace {

using tvo_db::GetCache;
using tvo_db::Sql;

// Set while a LeaveUnfinished lives and read by Guard::AfterExecute, so both must run in the same
// thread. It is a flag and no count: when one of two nested objects ends, it is cleared for both.
thread_local bool left_unfinished = false;

// Asks the database whether the domain's owner is among the users that the condition from Managed
// lets through.
bool Manages(const Session& ses, const Domain& domain) {
  return !GetCache()->Query("SELECT 1 FROM users u WHERE u.id=" + domain->User + " AND " + Managed(ses))->Eof();
}

}  // namespace

bool Changes(const Session& ses) {
  return ses.action.IsModify(ses) && !ses.IsSetValues();
}

bool MayHaveMail(const tvo_api::Authen& who) {
  if (who.level() > axo_access::User || tvo_api::HasAllRights(who)) return true;
  const auto user = GetCache()->Get<tvo_db::User>();
  // The limit is compared as text: exactly "0" shuts the user out, and whatever else is stored
  // lets him in.
  return user->Name.Lookup(who.name()) && tvo_limit::GetLimit(user, "emaildomains") != "0";
}

// Gives a condition for a WHERE clause. The query around it must call the users table "u", as
// Manages does. A plain user gets only himself, a level between user and administrator those whose
// "users" field names its id.
std::string Managed(const Session& ses) {
  if (ses.auth.level() >= axo_access::Admin) return tvo_api::IsSeenUser(ses, "u.name");
  if (ses.auth.level() > axo_access::User) return Sql("u.users=?", ses.auth.ext("id"));
  return Sql("u.name=?", ses.auth.name());
}

UserCursor GetOwner(const Domain& domain) {
  return GetCache()->Get<tvo_db::User>(domain->User.AsString());
}

// A domain that doesn't exist and one of somebody else end in the same error, which names the
// domain as it was asked for.
Domain VisibleDomain(const Session& ses, const std::string& name) {
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  std::string stored = name;
  IsDomain(stored);
  if (!domain->Name.Lookup(stored) || !Manages(ses, domain)) throw axo_err::Missed("emaildomain", name);
  return domain;
}

Box VisibleBox(const Session& ses, const std::string& address) {
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = GetCache()->Get<tvo_db::EmailTable>();
  std::string stored = address.find('@') == std::string::npos ? address + "@" + ses.Param("plid") : address;
  IsAddress(stored);  // one that was written into the server's files by hand may be none by our rules
  if (!email::FindByEmailName(stored, box, domain) || !Manages(ses, domain)) throw axo_err::Missed("email", address);
  return box;
}

// A field that was sent empty counts as sent, so it clears the stored value; only an absent one
// keeps it.
std::string Sent(const Session& ses, const std::string& field, const std::string& stored) {
  return ses.Has(field) ? ses.Param(field) : stored;
}

// A user would keep boxes that nobody sees or counts.
bool OnlyRows(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin && ses.Has("just_clear_db") && ses.Param("just_clear_db") != "off";
}

void OwnerFilter::FormTune(Session& ses) const {
  if (ses.auth.level() > axo_access::User) tvo_api::GetUsersSelectForFilter(ses, "owner", false);
}

void RemoveField(Session& ses, const std::string& name) {
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='" + name + "']");
}

void LockField(Session& ses, const std::string& name) {
  // The name is that of the control inside the field, not that of the field around it.
  for (const auto& control : ses.xml.GetNodes("/doc/metadata/form//field/*[@name='" + name + "']"))
    control.SetProp("readonly", "yes");
}

Options ReadOptions(const std::string& table, const std::string& column, const StringSet& announced) {
  Options options;
  if (announced.empty()) return options;
  for (const auto row = GetCache()->Query("SELECT o." + column + ", o.option FROM " + table + " o"); !row->Eof();
       row->Next()) {
    // Options that nobody announced may still have rows; they are left out of the result.
    if (announced.contains(row->AsString(1))) options[row->AsString(0)].push_back(row->AsString(1));
  }
  return options;
}

// Fills in the stored state of each announced option that the request lacks, so that a request
// naming one option doesn't switch off the others.
void KeepOptions(Session& ses, tvo_db::OptionsTable& table, const std::string& id, const StringSet& announced) {
  for (const std::string& option : announced)
    if (!ses.Has(option)) ses.SetParam(option, str::OnOff(table.Find(id, option)));
}

Guard::Guard(const std::string& func, Prepare prepare)
    : Event(func, "email.guard", Before, "#10000"), prepare_(std::move(prepare)) {}

// The preparation also runs for requests that only show something. It comes before BeginChange, so
// when it throws, no change has been begun.
void Guard::BeforeExecute(Session& ses) const {
  if (prepare_) prepare_(ses);
  if (Changes(ses)) BeginChange();
}

void Guard::AfterExecute(Session& ses) const {
  if (Changes(ses) && !left_unfinished) email::Mta()->Flush();
}

LeaveUnfinished::LeaveUnfinished() {
  left_unfinished = true;
}

LeaveUnfinished::~LeaveUnfinished() {
  left_unfinished = false;
}

// Before a group operation, each element is replaced by its stored name and repetitions are
// dropped: two spellings of one name are handled once. When "stored" throws for one element,
// "elid" stays as it was and the operation has touched none of them.
void GuardGroups(const std::string& list, std::string (*stored)(const Session&, const std::string&)) {
  for (const char* operation : {".delete", ".suspend", ".resume"}) {
    new Guard(list + operation, [stored](Session& ses) {
      StringVector given;
      axo_session::SplitElid(ses.Param("elid"), given);
      StringSet seen;
      std::string names;
      for (const std::string& element : given) {
        const std::string name = stored(ses, element);
        if (seen.insert(name).second) names = axo_session::AppendElid(names, name);
      }
      ses.SetParam("elid", names);
    });
  }
}

}  // namespace tvopriv_email
