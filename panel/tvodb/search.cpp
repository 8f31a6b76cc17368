/*
 * Turns the raw hits of the global search into links for administrators, and offers the search on
 * their desktop. eGlobalIndex first adds mailboxes that match a typed address, then walks the
 * hits. One that is hidden from the caller, repeats a list already offered or leads to an account
 * out of his reach is unlinked; others get a description, a function and a filter. Function and
 * filter are mapped from the table's name, because a table and the list that shows it can be named
 * differently.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>

namespace tvopriv_tvodb {
namespace {

/// Makes links of what the global search has found: what it is, the list where it stands, and the filter that shows it.
class eGlobalIndex : public tvo_api::Event {
 public:
  eGlobalIndex() : Event("globalindex", "event_globalindex", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.auth.level() < axo_access::Admin) return;
    const long limit = str::Int(axo_cf::GetParam("MAX_RECORD_LIST"));
    const std::string text = str::Trim(ses.Param("elid"));
    tvo_api::Messages messages(ses.conn.lang(), "globalindex", false);
    StringSet shown;  // tables whose filtered list is offered already, or such an address
    tvo_api::HiddenUsers hidden(ses);
    long count = 0;
    // Adds its hits to the document before the loop, which then treats them like the search's own.
    FindMailboxes(ses, str::Lower(text), limit);
    for (const auto& hit : ses.xml.GetNodes("/doc/elem")) {
      const std::string table = Child(hit, "table");
      std::string field = Child(hit, "field");
      if (field == "name_idn") field = "name";
      const bool once = table == "emaildomain" || table == "users";
      // Tested first, so that a hidden hit doesn't mark its list as offered and a later visible
      // one still gets its link.
      if (IsHidden(ses, hidden, table, Child(hit, "id"))) {
        hit.Unlink();
      } else if (table == "email") {
        AddMailbox(messages, hit, field, text);
      } else if (table == "webdomain_ipaddr") {
        const std::string address = GetAddress(Child(hit, "id"), text);
        // insert gives false for an address that is there already: two sites with one address make
        // one link.
        if (!shown.insert(address).second)
          hit.Unlink();
        else
          Add(hit, GetDescription(messages, table, field, address), GetFunc(table), "ipaddr=" + address);
      } else if (shown.contains(table)) {
        hit.Unlink();
      } else if (table == "users" ? AddUser(messages, hit, field, text, ses.auth.level())
                                  : Add(hit, GetDescription(messages, table, field, text), GetFunc(table),
                                        GetFilter(table, field, text))) {
        // Marked after a link was really made: when AddUser refuses an administrator, a plain user
        // further down can still open the list.
        if (once) shown.insert(table);
      } else {
        hit.Unlink();
      }
      if (++count > limit) break;
    }
  }

 private:
  // An address is in no column: a mailbox has what stands before the "@", and its domain the rest.
  static void FindMailboxes(tvo_api::Session& ses, std::string text, long limit) {
    // GetWord cuts the part before the "@" off text: "ann@exa" leaves box "ann" and text "exa".
    // Without an "@" nothing is left and the query is skipped.
    const std::string box = str::GetWord(text, '@');
    if (text.empty() || !tvo_api::HasAction("email")) return;
    // A prefix search written as a range: the bytes added are U+10FFFF, the highest code point, so
    // "exa" takes in "example" and not "exb". Unlike LIKE, it gives "%" and "_" no special
    // meaning.
    const auto rows = tvo_db::GetCache()->Query(
        "SELECT e.id FROM email e JOIN emaildomain d ON e.domain=d.id WHERE e.name=? AND d.name_idn>=? AND "
        "d.name_idn<? ORDER BY d.name_idn LIMIT " +
            str::Str(limit),
        box, text, text + "\xF4\x8F\xBF\xBF");
    for (; !rows->Eof(); rows->Next()) {
      ses.NewElem();
      ses.AddChildNode("id", rows->AsString(0));
      ses.AddChildNode("table", "email");
      ses.AddChildNode("field", "name");
    }
  }

  static std::string Child(const axo_xml::XmlNode& hit, const char* name) {
    const auto node = hit.FindNode(name);
    return node ? node.Str() : std::string();
  }

  static bool IsHidden(const tvo_api::Session& ses, tvo_api::HiddenUsers& hidden, const std::string& table,
                       const std::string& id) {
    // With nobody hidden from the caller, the checks below and their queries are spared.
    if (!hidden.Any()) return false;
    // Only a list itself knows which of its records a filter lets through, and its table goes with it.
    const std::string func = GetFunc(table);
    if (table != "users" && (!tvo_api::HasAction(func) || tvo_api::HasImposedFilter(ses, func))) return true;
    return hidden.HasRecord(*tvo_db::GetCache()->TableByName(table), id);
  }

  static bool Add(const axo_xml::XmlNode& hit, const std::string& description, const std::string& func,
                  const std::string& filter) {
    hit.AppendChild("description", description);
    hit.AppendChild("func", func);
    hit.AppendChild("filter", filter);
    return true;
  }

  // Nobody is led to accounts of his own level or above.
  static bool AddUser(const tvo_api::Messages& messages, const axo_xml::XmlNode& hit, const std::string& field,
                      const std::string& text, int caller) {
    const int level = tvo_db::GetCache()->Query("SELECT level FROM users WHERE id=?", Child(hit, "id"))->Int();
    if (level >= caller) return false;
    // The word is the function and also the key of the title, except that plain users have their
    // titles under the table's name, "users".
    const std::string word = level == axo_access::Reseller ? "reseller" : level >= axo_access::Admin ? "admin" : "user";
    return Add(hit, GetDescription(messages, word == "user" ? "users" : word, field, text), word, field + "=" + text);
  }

  /// The whole one: the search finds its beginning too, the list's filter doesn't.
  static std::string GetAddress(const std::string& id, const std::string& text) {
    const auto address = tvo_db::GetCache()->Query("SELECT value FROM webdomain_ipaddr WHERE id=?", id);
    // The record may have gone since the search; the typed text is used then.
    return address->Eof() ? text : address->Str();
  }

  static void AddMailbox(const tvo_api::Messages& messages, const axo_xml::XmlNode& hit, const std::string& field,
                         const std::string& text) {
    const auto address =
        tvo_db::GetCache()->Query("SELECT " + tvo_db::GetCache()->ConcatValues("e.name", "d.name_idn", "@") +
                                      " FROM email e JOIN emaildomain d ON e.domain=d.id WHERE e.id=?",
                                  Child(hit, "id"));
    if (!address->Eof())
      Add(hit, GetDescription(messages, "email", field, address->Str()), "email", field + "=" + text);
  }

  static std::string GetDescription(const tvo_api::Messages& messages, const std::string& table,
                                    const std::string& field, const std::string& value) {
    const std::string title = messages.Msg(table + ".title"), column = messages.Msg(table + "." + field);
    // An empty message falls back to the raw name: with neither, table "ssl", field "key" and
    // value "x" give "ssl, key: x".
    const std::string name = str::Append(title.empty() ? table : title, column.empty() ? field : column, ", ");
    return str::Append(name, value, ": ");
  }

  static std::string GetFunc(const std::string& table) {
    // Tables whose records are shown by a function of another name; a table that isn't here is its
    // own function.
    static const StringMap lists = {{"webdomain_alias", "webdomain"},
                                    {"webdomain_ipaddr", "webdomain"},
                                    {"ftp_users", "ftp.user"},
                                    {"ssl", "sslcert"},
                                    {"db_assign", "db"}};
    const auto list = lists.find(table);
    return list == lists.end() ? table : list->second;
  }

  static std::string GetFilter(const std::string& table, const std::string& field, const std::string& value) {
    // These tables have one filter whatever the field was: a hit in webdomain_alias for "shop"
    // gives "alias=shop".
    static const StringMap fields = {{"webdomain_alias", "alias"}, {"domain", "displayname"}, {"ssl", "name"}};
    const auto known = fields.find(table);
    if (known != fields.end()) return known->second + "=" + value;
    return (table == "emaildomain" && field == "ip" ? "ipaddr" : field) + "=" + value;
  }
};

/// Offers the search to those who may use it.
class EventDesktopGlobalIndex : public tvo_api::Event {
 public:
  EventDesktopGlobalIndex() : Event("desktop", "globalindex", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.auth.level() >= axo_access::Admin) ses.xml.GetRoot().SetProp("globalindex", "yes");
  }
};

}  // namespace

void MakeGlobalSearch() {
  new EventDesktopGlobalIndex;
  new eGlobalIndex;
}

}  // namespace tvopriv_tvodb
