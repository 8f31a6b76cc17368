// The v4 API: how a call is made, and how its answer is judged.
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <sstream>

namespace cloudflare_common {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;
using tvo_db::GetCache;

constexpr size_t Patience = 30;          // seconds; somebody may be waiting
constexpr int MostPages = 1000;          // of a list
constexpr size_t MostElements = 10'000;  // nobody can save anything while they are stored

std::string ZonesUrl() {
  return axo_cf::GetParam(ApiParam) + "/client/v4/zones";
}

/// What an answer of any kind has under that name; null when it has none.
const Json::Value& Member(const Json::Value& object, const char* name) {
  // The test comes first because jsoncpp doesn't allow a lookup by name in an array, a string or a
  // number. Such values read as null here, so calls can be nested, as AddPage does for
  // "result_info" and its "total_pages".
  return object.isObject() ? object[name] : Json::Value::nullSingleton();
}

std::string Messages(const Json::Value& list) {
  std::string text;
  if (list.isArray())
    for (const auto& item : list) str::inpl::Append(text, JsonMember(item, "message"), ", ");
  return text;
}

/// Cloudflare's own words.
std::string Reason(const Json::Value& answer) {
  // An error "A" whose chain holds "B" and "C", followed by a message "M", reads "A: B, C; M".
  // Members that aren't lists add nothing.
  std::string text;
  if (const auto& errors = Member(answer, "errors"); errors.isArray())
    for (const auto& error : errors)
      str::inpl::Append(text, str::Append(JsonMember(error, "message"), Messages(Member(error, "error_chain")), ": "),
                        "; ");
  return str::Append(text, Messages(Member(answer, "messages")), "; ");
}

/// Reads an answer. One that is about the moment, or about the account's key, counts as none: later the same call may
/// succeed.
void Read(int status, const std::string& text, Json::Value& answer) {
  // The codes are compared as text, which is how JsonMember returns them.
  static const StringSet about_key = {"6003", "9103", "9106", "10000"};
  const auto later = [](const std::string& reason) { return axo_err::Error(Unreachable, UnreachableNow, reason); };
  try {
    ParseJsonWithThrow(answer, text);
  } catch (const axo_err::Error&) {
    // The parser's own error is dropped. A body that is no JSON says nothing about the request, so
    // only the status is passed on.
    throw later("HTTP " + str::Str(status));
  }
  // Other refusals, such as 403 or 404, pass through: IsGone needs the 404, and
  // ThrowErrorOnResponse judges the rest. One listed code is enough to throw, whatever the status.
  bool refused = status == 401 || status == 429 || status >= 500;
  if (const auto& errors = Member(answer, "errors"); errors.isArray())
    for (const auto& error : errors) refused |= about_key.contains(JsonMember(error, "code"));
  if (refused) throw later(str::Append("HTTP " + str::Str(status), Reason(answer), ": "));
}

/// Reads one page and adds its elements. Returns how many pages there are. All pages together have `room` for values.
int AddPage(const CFUserCur& user, const std::string& url, const std::string& object, Json::Value& all, size_t& room,
            std::stringstream& reply, Json::Value& page) {
  SendZoneQuery(user, url, reply);
  const size_t values = axo_rpc::CountValues(reply.str());
  // The comparison must come before the subtraction, since an unsigned `room` would wrap below
  // zero. The size is that of the earlier pages: with 9,990 elements a page of 50 is still taken,
  // and the page after it throws.
  if (values > room || all.size() > MostElements) throw axo_err::Error("cloudflare", object, "too long");
  room -= values;
  ParseJsonWithThrow(page, reply.str());
  ThrowErrorOnResponse(page, object);
  const auto& elements = Member(page, "result");
  if (elements.isArray())
    for (const auto& element : elements) all.append(element);
  // The count is Cloudflare's own claim, so the loops of the callers need a bound: 5,000 becomes
  // 1,000.
  return std::min<long>(str::Int(JsonMember(Member(page, "result_info"), "total_pages")), MostPages);
}

}  // namespace

std::string GetHostApiKey() {
  return cloudflare_db::GetSettingsValue("host_api_key");
}

bool HasHostApiKey() {
  // Only the row counts here, so a key stored as an empty text is also "had".
  return !GetCache()->Query("SELECT 1 FROM cloudflare_settings WHERE name='host_api_key'")->Eof();
}

void AddHeaders(const CFUserCur& user, axo_rpc::HttpQuery& query) {
  query.AddHeader("X-Auth-Email", user->Email).AddHeader("X-Auth-Key", user->UserApiKey);
  // Refusals must come back with their status and body, because Read and IsGone decide by them.
  query.AddHeader("Content-Type: application/json").AcceptAnyResponse();
  // The key is for this service alone.
  query.SetTimeout(Patience).SetFollowRedirect(false);
}

std::string GetZoneUrl(const CFDomainCur& domain, const std::string& what) {
  // An empty `what` gives the address of the zone itself, and "settings" gives
  // ".../zones/<id>/settings". The id must be known already, which is why IsGone tests it before
  // it calls this.
  return str::Append(ZonesUrl() + "/" + domain->ZoneId, what, "/");
}

void ParamsToQuery(const StringMap& params, std::string& query) {
  // Both halves are encoded so that a "&" or "=" inside a value can't split the pair. Pairs
  // "page", "2" and "per_page", "50" give "page=2&per_page=50".
  for (const auto& [name, value] : params)
    str::inpl::Append(query, str::url::Encode(name) + "=" + str::url::Encode(value), "&");
}

int SendCommand(const CFUserCur& user, const std::string& method, const std::string& url, const std::string& body,
                Json::Value& answer) {
  axo_rpc::HttpQuery query;
  AddHeaders(user, query);
  AXO_DEBUG(logger, "CF %s query. url '%s'", method.c_str(), url.c_str());
  std::stringstream reply;
  query.Send(method, url, body, reply);
  AXO_DEBUG(logger, "CF query. return code '%d'\n response '%s'", query.Status(), reply.str().c_str());
  // After this the status can't be 401, 429 or 500 and above, since Read throws for those.
  Read(query.Status(), reply.str(), answer);
  return query.Status();
}

int SendZoneQuery(const CFUserCur& user, const std::string& url, std::stringstream& reply) {
  axo_rpc::HttpQuery query;
  AddHeaders(user, query);
  AXO_DEBUG(logger, "CF send Get url '%s'", url.c_str());
  query.Get(url, reply);
  AXO_DEBUG(logger, "CF return code '%d'\n response '%s'", query.Status(), reply.str().c_str());
  // Parsed only so that Read can throw when the call may succeed later. A plain refusal returns
  // normally, so whoever uses `reply` has to parse it again and call ThrowErrorOnResponse, as
  // AddPage does.
  Json::Value answer;
  Read(query.Status(), reply.str(), answer);
  return query.Status();
}

int SendZoneQuery(const CFUserCur& user, const StringMap& params, std::stringstream& reply) {
  std::string query;
  ParamsToQuery(params, query);
  return SendZoneQuery(user, query.empty() ? ZonesUrl() : ZonesUrl() + "?" + query, reply);
}

void ExecuteZoneCommand(const CFUserCur& user, const CFDomainCur& domain, const std::string& what,
                        std::stringstream& reply) {
  SendZoneQuery(user, GetZoneUrl(domain, what), reply);
}

void ParseJsonWithThrow(Json::Value& value, const std::string& text) {
  value = axo_rpc::ParseJson(text);
  // Null stands for failure, so a body that is the literal null is refused too. The error quotes
  // 200 characters at most, as the body may be a whole page of HTML.
  if (value.isNull()) throw axo_err::Error("cloudflare", "json", str::CGetWord(text, '\n').substr(0, 200));
}

void ThrowErrorOnResponse(const Json::Value& answer, const std::string& object) {
  // Nothing but a boolean true counts as success: a missing member, the number 1 or the text
  // "true" all throw. The HTTP status plays no part.
  if (const auto& success = Member(answer, "success"); success.isBool() && success.asBool()) return;
  throw axo_err::Error("cloudflare", object, Reason(answer));
}

std::string JsonToNonstyledString(const Json::Value& value) {
  return axo_rpc::JsonText(value);
}

void GetDataList(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply, Json::Value& value,
                 const std::string& what) {
  const std::string url = GetZoneUrl(domain, what);
  Json::Value all(Json::arrayValue);
  size_t room = axo_rpc::MostValues;
  // The first page goes into the caller's `reply` and `value`, and its count fixes how many
  // follow: with 3 pages the calls are the bare address, "?page=2" and "?page=3". `what` must
  // therefore have no query of its own.
  const int pages = AddPage(user, url, what, all, room, reply, value);
  for (int page = 2; page <= pages; ++page) {
    std::stringstream more;
    Json::Value answer;
    AddPage(user, url + "?page=" + str::Str(page), what, all, room, more, answer);
  }
  // Replaces the first page's elements by those of all pages, while its other members, such as
  // "success", stay. When a later page throws, this line isn't reached.
  value["result"] = all;
}

void GetZoneList(const CFUserCur& user, Json::Value& value) {
  // A reference into the caller's value: elements that "result" already has are kept, and count
  // towards the limit.
  auto& all = value["result"];
  size_t room = axo_rpc::MostValues;
  int pages = 1;
  for (int page = 1; page <= pages; ++page) {
    std::stringstream reply;
    Json::Value answer;
    // Each answer sets the count anew, so a list that grows meanwhile is read to its new end. 120
    // zones take three calls.
    pages = AddPage(user, ZonesUrl() + "?per_page=50&page=" + str::Str(page), "zone", all, room, reply, answer);
  }
}

bool IsGone(const CFUserCur& user, const CFDomainCur& domain) {
  Json::Value answer;
  // Any other status, even a refusal, means "not gone". When Cloudflare can't be asked, Read
  // throws, so an outage is never taken for a deleted zone.
  if (domain->ZoneId != "") return SendCommand(user, "GET", GetZoneUrl(domain, ""), "", answer) == 404;
  SendCommand(user, "GET", ZonesUrl() + "?name=" + str::url::Encode(domain->Name), "", answer);
  // A search that finds nothing is a success with an empty list, so a refusal has to be ruled out
  // before emptiness proves anything.
  ThrowErrorOnResponse(answer, "zone");
  const auto& zones = Member(answer, "result");
  return zones.isArray() && zones.empty();
}

bool ParseCFZoneResponse(const std::string& reply, ZoneData& zone) {
  // The reply may be several objects with nothing between them: {"a":1}{"b":2} becomes
  // [{"a":1},{"b":2}], which parses as one array.
  const auto answers = axo_rpc::ParseJson("[" + str::Replace(reply, "}{", "},{") + "]");
  for (const auto& answer : answers) {
    const auto& result = Member(answer, "result");
    // The first answer with a non-empty list decides, and only its first zone is read. When there
    // is none, `zone` stays as it was.
    if (!result.isArray() || result.empty()) continue;
    const auto& found = result[0];
    zone.id = JsonMember(found, "id");
    zone.name = JsonMember(found, "name");
    zone.status = JsonMember(found, "status");
    zone.type = JsonMember(found, "type");
    const auto texts = [&found](const char* name, auto add) {
      if (const auto& list = Member(found, name); list.isArray())
        for (const auto& text : list)
          if (text.isString()) add(text.asString());
    };
    // These three add to what the zone already holds, so a reused ZoneData would mix the servers
    // of two zones.
    texts("name_servers", [&](const std::string& name) { zone.name_servers.insert(name); });
    texts("original_name_servers", [&](const std::string& name) { zone.original_name_servers.insert(name); });
    texts("permissions", [&](const std::string& name) { zone.permissions.push_back(name); });
    AXO_DEBUG(logger, "zone '%s' has the id '%s' and the status '%s'", zone.name.c_str(), zone.id.c_str(),
              zone.status.c_str());
    return true;
  }
  return false;
}

void GetIdSet(const CFDomainCur& domain, StringSet& ids, const std::string& kind) {
  static const StringMap tables = {
      {"page", "cloudflare_page_rule"}, {"record", "cloudflare_domain_record"}, {"rule", "cloudflare_firewall_rule"}};
  // `kind` becomes part of the SQL text, as names of columns and tables can't be bound. For a kind
  // outside the map at() throws before the query is made.
  const auto stored = GetCache()->Column<StringSet>(
      "SELECT " + kind + "_id FROM " + tables.at(kind) + " WHERE webdomain=?", domain->WebDomain.AsString());
  ids.insert(stored.begin(), stored.end());
}

void Mirror(const CFDomainCur& domain, axo_db::CustomTable& table, const std::string& kind, const Json::Value& list,
            const std::function<void(const Json::Value&)>& store) {
  // Besides its answer, this puts the table on the row found, which Delete and `store` then work
  // on.
  const auto find = [&](const std::string& id) {
    return table.DbFind(kind + "_id=? AND webdomain=?", id, domain->WebDomain.AsString());
  };
  StringSet gone;
  // Starts with all stored ids and strikes out those in the list. With 1, 2, 3 stored and 2, 3, 4
  // listed, row 1 is deleted, 2 and 3 are updated, and 4 is stored as new. An empty list deletes
  // every row of the domain, so pass only a list that was read completely.
  GetIdSet(domain, gone, kind);
  for (const auto& element : list) gone.erase(JsonMember(element, "id"));
  // First of all: one that was made anew has the same name as before.
  for (const auto& id : gone)
    if (find(id)) table.Delete();
  for (const auto& element : list) {
    // The result is ignored on purpose: `store` itself sees whether the table is on a row.
    find(JsonMember(element, "id"));
    store(element);
  }
}

std::string GetlocalizedMsg(const tvo_api::Session& ses, const std::string& name) {
  return tvo_api::Messages(ses.conn.lang(), "cloudflare_msg", false).Msg(name);
}

void WriteCFLog(const std::string& owner, const std::string& domain, StringMap& outcome) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto log = GetCache()->Get<cloudflare_db::CFLog>();
  log->New();
  log->DateTime = axo_date::DateTime();
  log->User = str::Int(owner);
  log->WebDomain = domain;
  // Looking up a missing key adds it with an empty text, so the map can't be const.
  log->Event = outcome["act"];
  log->Result = outcome["result"];
  log->Details = outcome["msg"];
  log->Post();
}

void LogRefusedRecord(const CFDomainCur& domain, const std::string& rkey, const axo_err::Error& error) {
  // A named variable, because WriteCFLog takes the map by non-const reference.
  StringMap outcome = {{"act", "dns_record"}, {"result", "error"}, {"msg", str::Append(rkey, error.value(), ": ")}};
  WriteCFLog(domain->User.AsString(), domain->Name, outcome);
}

}  // namespace cloudflare_common
