// Whether blacklists warn visitors of a user's sites.
#include <json/json.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotask.h>
#include <plugins/virusdie/api.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <ranges>

namespace plugin_virusdie {

using tvo_db::GetCache;

// Starts the action VDBLRequest below as a task of its own; su makes it run for this user, whose
// id also names the task.
void ScanBlacklistForUser(const std::string& user) {
  axo_task::LongTask("sbin/axoctl", user + "_blacklist", "blacklist_queue")
      .SetParams({"-m", "panvera", "virusdie.blacklist.request", "su=" + user})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

// Name and owner both have to match, so a site that has passed to another user gives an empty id,
// just like one that is gone.
std::string GetWebdomainIdByName(const std::string& site, const std::string& user_id) {
  const auto row = GetCache()->Query("SELECT id FROM webdomain WHERE name=? AND users=?", site, user_id);
  return row->Eof() ? "" : row->AsString(0);
}

// Sql puts each name in as a quoted value. An empty set gives an empty text, which SQL doesn't
// take between the brackets of NOT IN, so the caller has to leave that clause out.
std::string EscapeDbSet(const StringSet& names) {
  std::string list;
  for (const auto& name : names) str::inpl::Append(list, GetCache()->Sql("?", name), ", ");
  return list;
}

// Deletes the rows of one blacklist entry whose database isn't among the names. With no names the
// condition is the entry alone, and all of its rows go.
void VDBlacklistDatabases::DeleteNotExisting(const StringSet& names, const std::string& blacklist_id) {
  const std::string others = names.empty() ? "" : " AND blacklist_database NOT IN (" + EscapeDbSet(names) + ")";
  DbDelete(GetCache()->Sql("vd_webdomain_blacklist = ?", blacklist_id) + others);
}

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using tvo_api::Session;
using tvo_db::GetCache;

namespace {

// Nobody can save anything while they are stored.
constexpr int MostDatabases = 200, MostPages = 1000;

/// What the vendor knows of a site.
struct Verdict {
  Json::Value english, russian;  // the second only for its instructions

  /// False when he refuses to tell.
  bool Ask(const std::string& site) {
    virusdie_api::VDApiRequestData request;
    request.method = "lookup";
    request.path = {str::puny::Encode(site)};
    request.params = {{"bldetails", "1"}, {"lang", "en"}};
    // Both answers are needed: if either is refused, Execute skips the site and what is stored for
    // it stays as it was.
    if (virusdie_api::SendBlacklistQuery(request, english) != 0) return false;
    request.params["lang"] = "ru";
    return virusdie_api::SendBlacklistQuery(request, russian) == 0;
  }
};

/// A member that is a map. PHP writes an empty one as a list.
Json::Value Map(const Json::Value& object, const std::string& name) {
  // jsoncpp's get fails on a list, hence the check of the type before it. Whatever isn't a map
  // comes back as an empty object, which callers can walk or search without another check.
  const Json::Value value = object.isObject() ? object.get(name, Json::Value()) : Json::Value();
  return value.isObject() ? value : Json::Value(Json::objectValue);
}

/// As much of the vendor's text as the field can hold.
void Fill(axo_db::StringField& field, const std::string& text) {
  // The limit is 255 bytes, not characters. If a letter of two bytes sits at 254 and 255,
  // text[255] is a continuation byte of UTF-8, so the length goes down to 254 and the letter is
  // left out as a whole.
  size_t length = std::min<size_t>(text.size(), 255);
  while (length < text.size() && length > 0 && (text[length] & 0xC0) == 0x80) --length;  // no half character
  field = text.substr(0, length);
}

/// An address that is cut off leads elsewhere.
void FillAddress(axo_db::StringField& field, const std::string& text) {
  field = text.size() <= 255 ? text : "";
}

// Updates or adds a row for each listed name, then deletes the others. The English answer decides
// what is listed. `site` is the id of the row in vd_webdomain_blacklist, not that of the web
// domain.
void StoreDatabases(const Verdict& verdict, const std::string& site) {
  const Json::Value listed = Map(verdict.english, "blacklisted"), russian = Map(verdict.russian, "blacklisted");
  const auto row = GetCache()->Get<plugin_virusdie::VDBlacklistDatabases>();
  StringSet names;
  for (const auto& name : listed.getMemberNames() | std::views::take(MostDatabases)) {
    // The name is the key by which the next run finds the row, so one that is too long is left
    // out, not cut.
    if (name.size() > 255) continue;
    names.insert(name);
    if (!row->FindByDatabase(name, site)) {
      row->New();
      row->Blacklist.Set(site);
      row->Database = name;
    }
    const Json::Value entry = Map(listed, name);
    Fill(row->Result, axo_rpc::JsonMember(entry, "result"));
    Fill(row->Detail, axo_rpc::JsonMember(entry, "detail"));
    FillAddress(row->UnblockUrl, axo_rpc::JsonMember(entry, "unblock_url"));
    FillAddress(row->UnblockEmail, axo_rpc::JsonMember(entry, "unblock_email"));
    row->UnblockInstructionsEn = axo_rpc::JsonMember(entry, "unblock_instructions");
    row->UnblockInstructionsRu = axo_rpc::JsonMember(Map(russian, name), "unblock_instructions");
    row->Post();
  }
  // Only after the loop does `names` hold all that is to stay. Names beyond the first 200 aren't
  // in it, so rows they have from earlier go too.
  row->DeleteNotExisting(names, site);
}

// An answer without pages says nothing about those that are known.
void StorePages(const Json::Value& pages, const std::string& site) {
  if (!pages.isArray() || pages.empty()) return;
  const auto row = GetCache()->Get<plugin_virusdie::VDInfectedPages>();
  // The new list replaces the old one. FindByUrl below can therefore only meet rows of this same
  // run: an address that is listed twice updates its first row.
  row->DbDelete("vd_webdomain_blacklist=?", site);
  // The places of the values in the array that describes a page.
  enum { Url, ThreatId, ThreatName, Suspicious, CodeFragment };
  for (const auto& page : pages | std::views::take(MostPages)) {
    const std::string url = AsStringVal(page, Url);
    if (url.empty() || url.size() > 255) continue;  // its page couldn't be found by a part of its address
    if (!row->FindByUrl(url, site)) {
      row->New();
      row->Blacklist.Set(site);
      row->Url = url;
    }
    // The array may be shorter than five values. With three of them, the threat's id and name are
    // set, and the last two fields aren't touched.
    const unsigned known = page.isArray() ? page.size() : 0;
    if (known > ThreatId) row->ThreatId = AsIntVal(page, ThreatId);
    if (known > ThreatName) Fill(row->ThreatName, AsStringVal(page, ThreatName));
    if (known > Suspicious) row->Suspicious = AsIntVal(page, Suspicious) != 0;
    if (known > CodeFragment) row->CodeFragment = AsStringVal(page, CodeFragment);
    row->Post();
  }
}

void Store(const Verdict& verdict, const std::string& user, const std::string& webdomain) {
  const auto row = GetCache()->Get<plugin_virusdie::VDDomainBlacklist>();
  const bool known = row->FindByWebdomainId(webdomain);
  const int status = static_cast<int>(str::Int(axo_rpc::JsonMember(verdict.english, "status")));
  // A status of 0 isn't enough to drop the entry: as long as a blacklist is named, it is stored
  // with that status.
  if (status == 0 && Map(verdict.english, "blacklisted").empty()) {
    if (known) row->Delete();
    return;
  }
  if (!known) row->New();
  row->User.Set(user);
  row->Webdomain.Set(webdomain);
  row->Status = status;
  row->ScannedTime = axo_date::DateTime(static_cast<time_t>(GetUIntVal(verdict.english, "datescanned")));
  row->Post();
  // Has to follow Post, since databases and pages are stored under the id of this row.
  StoreDatabases(verdict, row->Id);
  StorePages(verdict.english["results"], row->Id);
}

/// Asks about all sites of the caller. The vendor may take his time: only the storing of his answer holds up others.
struct VDBLRequest : tvo_api::ConstAction {
  VDBLRequest() : ConstAction("virusdie.blacklist.request", 1u << axo_access::User) {}

  void Execute(Session& ses) const override {
    if (!tvo_api::HasFeature("web")) return;
    const std::string user = Subject(ses)->Id;
    for (const auto& site : GetCache()->Column("SELECT name FROM webdomain WHERE users=? ORDER BY id", user)) {
      Verdict verdict;
      if (!verdict.Ask(site)) continue;
      plugin_virusdie::RunApart([&] {
        // Looked up only now, because the site may have been deleted or given to another user
        // while the vendor was asked.
        const std::string id = plugin_virusdie::GetWebdomainIdByName(site, user);
        if (!id.empty()) Store(verdict, user, id);
      });
    }
  }
};

}  // namespace

void MakeBlacklistCheck() {
  new VDBLRequest;
}

}  // namespace tvopriv_virusdie
