// What mail has to do with its owners, and with the rest of the server.
#include <core/feature/catalog/in_use.h>
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/default_user.h>
#include <tvocommonbase/objbusy.h>
#include <tvocommonbase/user_events.h>
#include <tvodb/limit_totals.h>
#include <tvodb/tvodb.h>

namespace tvopriv_email {
namespace {

using tvo_db::GetCache;
using tvo_db::Sql;

// The alias "d" is fixed by CountLimit, which groups by d.users. A box's row names only its
// domain, so its owner is reached through this join.
const std::string OwnedBoxes = "email e JOIN emaildomain d ON d.id=e.domain";

// One query serves both questions: grouped by owner for everybody at once, or narrowed to one user
// by a WHERE put before the GROUP BY. So `tables` must not bring a WHERE of its own.
class CountLimit : public tvo_limit::Limit, public tvo_limit::CountsAll {
 public:
  /// `amount` is made of all rows of a user's domains "d" in `tables`.
  CountLimit(const std::string& name, const std::string& amount, const std::string& tables)
      : Limit(name, 1u << axo_access::User), query_("SELECT d.users, " + amount + " FROM " + tables) {}
  std::string GetUsed(const UserCursor& user) const override {
    // A user without domains forms no group, so the result has no row for him.
    return str::Str(ByUser(query_ + " WHERE d.users=" + user->Id + " GROUP BY d.users")[user->Id]);
  }
  tvo_limit::UsedByUser GetUsedByAll() const override { return ByUser(query_ + " GROUP BY d.users"); }

 private:
  const std::string query_;
};

/// How large one box may be made.
struct SizeLimit : CountLimit {
  // The measure is the greatest box, not the sum: boxes of 500 and 2000 MiB count as 2000.
  // COALESCE makes a missing maximum 0.
  SizeLimit() : CountLimit("email_quota", "COALESCE(MAX(e.maxsize), 0)", OwnedBoxes) { SetIsResource(); }
  bool IsLess(const std::string& limit, const std::string& used) const override {
    // A limit of 0 stands for boxes of any size. Compared as a number it would be less than every
    // used size, and so refuse all.
    return limit != "0" && Limit::IsLess(limit, used);
  }
};

/// Calls a group function on those of a user's domains that meet a condition, and returns their names.
StringVector OnDomains(const std::string& func, const std::string& user, const std::string& condition) {
  // The user's name is bound, but `condition` becomes part of the SQL text: pass only constants,
  // and put brackets around an OR, since an AND stands before it. It may use "d" and "u".
  const StringVector names =
      Column("SELECT d.name FROM emaildomain d JOIN users u ON u.id=d.users WHERE u.name=? AND " + condition, user);
  std::string elid;
  for (const std::string& name : names) elid = axo_session::AppendElid(elid, name);
  // One call takes all the domains, and none is made for an empty list. The names were read before
  // it, so the caller gets them even if the call has made the condition false.
  if (!names.empty()) tvo_api::Submit(func, {{"elid", elid}});
  return names;
}

void HoldSentBy(const std::string& name) {
  const auto user = GetCache()->Get<tvo_db::User>();
  // The mail server knows what programs send by the system's uid, not by the panel's name. An
  // unknown user is passed over, and so is uid 0, which is root's.
  if (user->Name.Lookup(name) && int(user->Uid) > 0) email::Mta()->HoldSentBy(user->Uid);
}

// Runs before the action, as both steps look the user up by name and need his row. "1=1" takes
// suspended domains along too.
struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.ondelete", "email", After, "") {}
  void BeforeExecute(Session& ses) const override {
    OnDomains("emaildomain.delete", ses.Param("user"), "1=1");
    HoldSentBy(ses.Param("user"));
  }
};

// Marks with int_suspend the domains that were active until now. With "a.com" active and "b.com"
// suspended earlier, only "a.com" gets the mark, so resuming the user leaves "b.com" as it was.
struct EventUserSuspend : tvo_api::Event {
  EventUserSuspend() : Event("user.suspend.one", "email", After, "") {}
  void AfterExecute(Session& ses) const override {
    const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
    for (const std::string& name : OnDomains("emaildomain.suspend", ses.Param("elid"), "d.active='on'")) {
      // The row is read only after the group call, and a domain that can't be found by then is
      // left out.
      if (!domain->Name.Lookup(name)) continue;
      domain->IntSuspend = true;
      domain->Post();
    }
    // The call tells only whose mail it is, not whether to hold or release it; resuming makes the
    // same one.
    HoldSentBy(ses.Param("elid"));
  }
};

struct EventUserResume : tvo_api::Event {
  EventUserResume() : Event("user.resume.one", "email", After, "") {}
  void AfterExecute(Session& ses) const override {
    OnDomains("emaildomain.resume", ses.Param("elid"), "d.int_suspend='on'");
    HoldSentBy(ses.Param("elid"));
  }
};

/// The mail domains that send from an address, or have a name.
class EventBusy : public objbusy::BusyEvent {
 public:
  EventBusy() : BusyEvent("emaildomain") {}

  void FillOccupyTypes(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override {
    const auto count = Find("COUNT(*)", type, name);
    // Without a match no type is added at all, rather than one with a count of 0.
    if (count->Int()) AddOccupyType(ses, "emaildomain", "", count->Str());
  }

  void FillOccupyObjects(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override {
    for (const auto row = Find("id, name, users", type, name); !row->Eof(); row->Next())
      AddOccupyObject(ses, {"emaildomain", row->AsString(0), row->AsString(1), "", row->AsString(2)});
  }

 private:
  static axo_db::QueryPtr Find(const std::string& columns, objbusy::BusyObjectType type, const std::string& name) {
    // For "example.com" this finds "example.com" and "mail.example.com", but not "myexample.com",
    // because the pattern starts with a dot. Other types get a condition that is never true, so
    // both callers still have a query to read: COUNT(*) then gives 0, and the list is empty.
    const std::string condition = type == objbusy::ipaddr       ? Sql("ipsrc=?", name)
                                  : type == objbusy::domainname ? Sql("name=? OR name LIKE ?", name, "%." + name)
                                                                : "1=0";
    return GetCache()->Query("SELECT " + columns + " FROM emaildomain WHERE " + condition);
  }
};

/// The file manager deletes a folder without knowing what it is for. So its question tells where the mail lies.
struct EventFileList : tvo_api::Event {
  EventFileList() : Event("file", "email", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto word = [&ses](const char* name) {
      return ses.xml.GetNode("/doc/messages/msg[@name='" + std::string(name) + "']");
    };
    const auto question = word("msg_confirm_delete"), hint = word("holds_mail"), listed = ses.xml.GetNode("/doc/plid");
    if (!question || !hint || !listed) return;
    const bool own = ses.auth.level() == axo_access::User;  // his paths begin at his home
    const std::string homes = "SELECT DISTINCT u.home FROM users u JOIN emaildomain d ON d.users=u.id";
    // A user is asked about his own home alone, and has no row if he has no mail domain. For
    // others, every home with mail is tried.
    for (const auto& home : own ? Column(homes + " WHERE u.name=?", ses.auth.name()) : Column(homes)) {
      const std::string top = own ? "/" : axo_file::GoodPath(home), mail = axo_cf::GetPath("MailHomeDir");
      // Matches the folder that holds the mail folder, the mail folder itself and all below it. If
      // the setting is "mail", "/home/ann", "/home/ann/mail" and "/home/ann/mail/x" match. The
      // slash added on both sides keeps "/home/ann/mailing" out.
      if (listed.Str() != top && !(listed.Str() + "/").starts_with(axo_file::ConcatPath(top, mail) + "/")) continue;
      question.SetContent(question.Str() + " " + str::Replace(hint.Str(), "__value__", mail));
      // One match is enough: going on could add the hint to the question twice.
      return;
    }
  }
};

StringVector DomainNames() {
  return Column("SELECT name_idn FROM emaildomain ORDER BY name_idn");
}

}  // namespace

void MakeAccountHooks() {
  new CountLimit("emaildomains", "COUNT(*)", "emaildomain d");
  new CountLimit("emails", "COUNT(*)", OwnedBoxes);
  new SizeLimit;
  tvo_api::GrantDefaultUser("email", {"limit_emaildomains", "limit_emails"});
  new EventUserDelete;
  new EventUserSuspend;
  new EventUserResume;
  new EventBusy;
  new EventFileList;
  new common_user_space_events::EventEmailBoxFreeSpaceNotify("free_space_notify", "free_space_notify.email",
                                                             tvo_api::Event::After, "");
  // The function is handed over, not a list made at start-up, when later domains would be missing.
  tvo_features::KeepWhileInUse({"exim", "postfix", "sendmail"}, DomainNames);
  tvo_features::KeepWhileInUse({"dovecot"}, DomainNames);
}

}  // namespace tvopriv_email
