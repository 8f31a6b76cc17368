// Mails about space that runs out. Other modules say before the function whose it is, in rows of its reply.
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/email_notify.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_email_notify {
namespace {

using tvo_api::Session;
using tvopriv_helpers::logger;
using namespace tvo_api::email_notify;

// Beyond naming the notification choice and the message texts, this word begins the kinds of row
// that GetContentForUser picks out, so a change here also changes which rows are read.
const std::string Key = "free_space";
const std::string Root = "root";

/// What a summary says of each user.
using Contents = StringMap;
using Rows = std::vector<axo_xml::XmlNode>;

// What users have called something must not become a part of the page.
std::string Html(const std::string& text) {
  // For example, `a<b & "c"` becomes `a&lt;b &amp; &quot;c&quot;`.
  return str::Replace(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}});
}

// An address that the mail server refuses must not keep all later readers from their mail, day after day.
void Send(const std::string& title, const std::string& content, const std::string& reader) {
  try {
    SendCustomHTMLMessage(GetTitleFromXMl(Key, title, reader), GetCustomMessageBody(content), reader, "");
  } catch (const axo_err::Error& error) {
    // Only a failed sending is passed over. Any other error ends the whole run, and whoever comes
    // later in it gets nothing.
    if (error.type() != "send_email") throw;
    AXO_LOG(logger, WARNING, "Failed to tell '%s' that space runs out: %s", reader.c_str(), error.what());
  }
}

// One run sorts the reply's rows by user and then goes through the users once. Each user's own
// mail leaves within that loop, while the texts for his reseller and for root are gathered, so
// that these get one summary each after the last user. Administrators come at the end, from the
// same rows.
class FreeSpaceNotify : public tvo_api::Action {
 public:
  FreeSpaceNotify() : Action("free_space_notify", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const bool tell_root = IsRootNotificationEnabled(Key);
    Contents for_root;
    std::map<std::string, Contents> for_resellers;
    std::map<std::string, Rows> by_user;
    // A user can have several rows, and they keep the order of the reply, which matters for
    // "enabled" below. Rows that name no user are left out.
    for (const auto& row : ses.xml.GetNodes("/doc/elem[user]")) by_user[row.Text("user")].push_back(row);
    const auto cache = tvo_db::GetCache();
    StringVector ids;
    for (auto rows = cache->Query("SELECT id FROM users"); !rows->Eof(); rows->Next()) ids.push_back(rows->AsString(0));
    for (const auto& id : ids) {
      // This adds an empty entry for a user without rows, so here and in TellAdministrators an
      // empty list means that there is nothing to tell.
      const Rows& rows = by_user[id];
      if (rows.empty()) continue;
      const auto user = cache->Get<tvo_db::User>(id);
      const std::string name = user->Name;
      // The text is made anew for each reader, as the templates are fetched for the one who will
      // read them.
      if (tell_root) for_root[name] = GetContentForUser(rows, Root);
      // The choice is looked up by the reseller's id, but his summary is filed under his name,
      // which is what Send takes.
      if (!user->Owner.IsNull() && IsNotifyEnabled(user->Owner.AsString(), Key)) {
        const std::string reseller = cache->Get<tvo_db::User>(user->Owner.AsString())->Name;
        for_resellers[reseller][name] = GetContentForUser(rows, reseller);
      }
      // The user's last row alone decides whether he is told himself: with "on" in the first of
      // two rows only, he gets no mail. Root and the reseller are told regardless.
      const auto enabled = rows.back().FindNode("enabled");
      if (enabled && enabled.Str() == "on") Send("user", GetContentForUser(rows, name), name);
    }
    for (const auto& [reseller, users] : for_resellers) SendSummary(reseller, users);
    if (!for_root.empty()) SendSummary(Root, for_root);
    TellAdministrators(by_user, tell_root);
  }

 private:
  static std::string GetContentForUser(const Rows& rows, const std::string& reader) {
    const std::string boxes = Key + ".email", disk = Key + ".disk";
    std::string table, info;
    for (const auto& row : rows) {
      StringMap params;
      GetParamMap(row, params);
      // Values are escaped before they enter a template. The finished table further down is HTML
      // already and must not go through this.
      for (auto& [name, value] : params) value = Html(value);
      const std::string kind = row.Text("key");
      if (kind == boxes) {
        // The header is put in with the first mailbox row, so a user with disk rows alone gets no
        // table.
        if (table.empty()) table = GetHTMLNode(boxes, "table_header", {}, reader);
        table += GetHTMLNode(boxes, "table_row", params, reader);
      } else if (kind == disk) {
        // A later disk row replaces an earlier one, whereas mailbox rows add up.
        info = GetHTMLNode(disk, "info", params, reader);
      }
    }
    if (!table.empty()) table = GetHTMLNode(boxes, "table", {{"__table__", table}}, reader);
    return str::Append(table, info, "<br>");
  }

  // Those besides "root", each of the users whom he sees. Super administrators have one choice together.
  static void TellAdministrators(std::map<std::string, Rows>& by_user, bool tell_super) {
    const auto cache = tvo_db::GetCache();
    const auto user = cache->Get<tvo_db::User>();
    for (const std::string& name :
         cache->Column("SELECT name FROM users WHERE level>=29 AND active='on' AND name<>?", Root)) {
      // This one cursor stands on the administrator first and is moved to his customers further
      // down, so his level and id have to be read before that loop.
      user->AssertByName(name);
      const bool wanted = user->Level >= axo_access::Super ? tell_super : IsNotifyEnabled(user->Id.AsString(), Key);
      if (!wanted || tvo_api::GetVerifiedEmail(name).empty()) continue;
      Contents seen;
      // The user list is called under his name, so that list settles whom he sees.
      for (const auto& customer : tvo_api::InternalCall("user", {{"su", name}}).GetNodes("/doc/elem/name"))
        if (user->Name.Lookup(customer.Str()))
          if (const Rows& rows = by_user[user->Id.AsString()]; !rows.empty())
            seen[customer.Str()] = GetContentForUser(rows, name);
      if (!seen.empty()) SendSummary(name, seen);
    }
  }

  static void SendSummary(const std::string& reader, const Contents& users) {
    std::string text = GetHTMLNode(Key, "root_caprion", {}, reader);
    for (const auto& [user, content] : users)
      text += GetHTMLNode(Key, "user_caprion", {{"__user__", user}}, reader) + content;
    Send("admin", text, reader);
  }
};

}  // namespace

void MakeFreeSpaceNotify() {
  axo_cf::AddParam("FreeSpaceNotifyPeriod", "1440");
  new FreeSpaceNotify;
  // The action's name must be the one given in the constructor, and the period's that of the
  // parameter added above.
  periodic::RegisterAction("free_space_notify", "", "FreeSpaceNotifyPeriod");
}

}  // namespace tvopriv_email_notify
