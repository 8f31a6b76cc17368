// How much of what they may have users have: of one user, of all, and of all users one limit.
#include <core/system/units.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/sort.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit_totals.h>
#include <tvodb/tvodb.h>

namespace tvopriv_action_usage_resources {
namespace {

using tvo_api::Session;
using tvo_limit::Usages;
using tvo_limit::UserCursor;
using tvo_limit::UserUsages;

UserUsages UsagesOf(const UserCursor& user) {
  UserUsages usages;
  tvo_limit::UserOptions options;
  tvo_limit::GetLimits(user, usages, options);
  return usages;
}

// Without counting all that he has.
Usages UsageOf(const UserCursor& user, const std::string& limit) {
  const std::string prefix = "limit_";
  if (!str::StartsWith(limit, prefix)) return {};
  const std::string name = limit.substr(prefix.size());
  std::string granted = tvo_limit::GetLimit(user, name);
  if (granted == "0" || !test::Numeric(granted)) return {};
  return {str::Int64(tvo_limit::GetUsed(user, name)), str::Int64(granted)};
}

/// The ids of the hosting users whom no filter hides from the caller, by their names.
std::map<std::string, int> VisibleUsers(const Session& ses) {
  std::map<std::string, int> all, shown;
  const auto row =
      tvo_db::GetCache()->Query("SELECT name, id FROM users WHERE level=" + str::Str(int(axo_access::User)));
  for (; !row->Eof(); row->Next()) all[row->AsString(0)] = row->AsInt(1);
  if (!tvo_api::userrights::HasFilters(ses.auth.name(), ses.auth.level())) return all;
  const auto users = InternalCall(ses, "user", "");
  for (const auto& name : users.GetNodes("/doc/elem/name")) shown.insert(all.extract(name.Str()));
  return shown;
}

void AddUsage(Session& ses, const Usages& usage) {
  ses.NewIndicator("usages", usage.used, usage.limit);
}

void AddLimit(Session& ses, const std::string& name, const Usages& usage) {
  ses.AddChildNode("name", name);
  AddUsage(ses, usage);
  ses.AddChildNode("units", system_pages::Unit(name, false));
}

void AddToTitle(const Session& ses, const std::string& text) {
  if (const auto title = ses.xml.GetNode("/doc/messages/msg[@name='title']")) title.SetContent(title.Str() + text);
}

class ActionUserStat : public tvo_api::StdListAction {
 public:
  ActionUserStat() : StdListAction("userstat", axo_access::AccessUser) {}

  void List(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (ses.auth.level() == axo_access::User) {
      user->Assert(ses.auth.ext("id"));
    } else {
      Choose(ses, *user);
      AddToTitle(ses, " - \"" + user->Name.AsString() + "\"");
    }
    for (const auto& [name, usage] : UsagesOf(user)) {
      ses.NewElem();
      AddLimit(ses, name, usage);
    }
  }

 private:
  // Nobody must learn which names users have who are none of his, or hidden from him.
  static void Choose(const Session& ses, tvo_db::User& user) {
    if (!ses.Has("elid")) throw axo_err::Missed("elid", "");
    const std::string name = ses.Param("elid");
    const auto may_see = [&] {
      if (ses.auth.level() >= axo_access::Admin) return tvo_api::IsOwner(ses.auth, name);
      return user.Owner.AsString() == ses.auth.ext("id");
    };
    if (!user.Name.Lookup(name) || !may_see()) throw axo_err::Missed(user.name(), name);
  }
};

class ActionAdminStat : public tvo_api::StdListAction {
 public:
  ActionAdminStat() : StdListAction("adminstat", axo_access::AccessAdmin), details_(this) {}

  void List(Session& ses) const override {
    std::set<int> users;
    for (const auto& [name, id] : VisibleUsers(ses)) users.insert(id);
    for (const auto& [name, usage] : tvo_limit::GetTotals(users)) {
      ses.NewElem();
      ses.AddChildNode("key", name);
      AddLimit(ses, name, usage);
    }
  }

 private:
  class ActionUserStatDetails : public StdListAction {
   public:
    explicit ActionUserStatDetails(const Action* parent) : StdListAction("details", axo_access::AccessAdmin, parent) {}

    void List(Session& ses) const override {
      if (!ses.Has("elid")) throw axo_err::Missed("elid", "");
      const std::string limit = ses.Param("elid");
      const std::string name = tvo_api::Messages(ses.conn.lang(), "adminstat", true).Msg("name_" + limit);
      AddToTitle(ses, " \"" + name + "\"");
      ses.NewNode("plname", name);
      auto users = VisibleUsers(ses);
      if (!users.empty() && page::GetColumn(ses) == "uname") KeepPage(ses, users);
      const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
      const auto hold = tvo_db::GetCache()->GetConnection()->HoldReads();
      for (const auto& [name, id] : users) {
        if (!user->Find(str::Str(id))) continue;
        ses.NewElem();
        ses.AddChildNode("uname", user->Name);
        AddUsage(ses, UsageOf(user, limit));
      }
    }

   private:
    static void KeepPage(Session& ses, std::map<std::string, int>& users) {
      StringVector ids;
      for (const auto& [name, id] : users) ids.push_back(str::Str(id));
      const auto rows = tvo_db::GetCache()->Query("SELECT name, name FROM users WHERE id IN (" + str::Join(ids, ",") +
                                                  ") ORDER BY name");
      std::map<std::string, int> shown;
      for (const auto& name : page::Choose(ses, *rows)) shown.insert(users.extract(name));
      users.swap(shown);
    }
  };

  ActionUserStatDetails details_;
};

TVO_MODULE(usage_resources, "tvodb tvolimit") {
  new ActionUserStat;
  new ActionAdminStat;
}

}  // namespace
}  // namespace tvopriv_action_usage_resources
