#pragma once
#include <libaxo/axotypes.h>
#include <plugins/cloudflare/cloudflare_db.h>
#include <tvoapi/session.h>

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <set>
#include <string>

namespace Json {
class Value;  // json/json.h
}
namespace axo_rpc {
class HttpQuery;
}

/// What the plug-in asks of Cloudflare: the v4 API on behalf of a user's account, and the gateway for hosting partners.
///
/// A call waits for half a minute at most. What Cloudflare refuses is thrown as an error "cloudflare" with its own
/// words: ask first, and store afterwards, for nobody can save anything while a row waits for a distant server.
namespace cloudflare_common {

using cloudflare_db::CFDomainCur;
using cloudflare_db::CFFirewallCur;
using cloudflare_db::CFPageCur;
using cloudflare_db::CFRecordCur;
using cloudflare_db::CFUserCur;

/// The setting with the service's address, and its default.
inline constexpr char ApiParam[] = "CloudFlareApi";
inline constexpr char DefaultApi[] = "https://api.cloudflare.com";

// -- The partner key. Without one nothing of the plug-in is offered to users.

std::string GetHostApiKey();
bool HasHostApiKey();

// -- Calls of the v4 API.

/// The type of the errors that tell nothing of what Cloudflare would have said. The object says that it has answered,
/// but refuses whatever this account asks for the moment.
inline constexpr char Unreachable[] = "rpc", UnreachableNow[] = "cloudflare";
/// The object of the error "cloudflare" when a record that was to be changed isn't there any more.
inline constexpr char RecordGone[] = "record_gone";

void AddHeaders(const CFUserCur& user, axo_rpc::HttpQuery& query);
/// The address of a domain's zone, or of what belongs to it: "dns_records", "settings" ...
std::string GetZoneUrl(const CFDomainCur& domain, const std::string& what);
/// Adds the pairs to a query text.
void ParamsToQuery(const StringMap& params, std::string& query);

/// One call, with its parsed answer. Returns the status; whether Cloudflare agreed tells ThrowErrorOnResponse.
int SendCommand(const CFUserCur& user, const std::string& method, const std::string& url, const std::string& body,
                Json::Value& answer);
int SendZoneQuery(const CFUserCur& user, const std::string& url, std::stringstream& reply);
void ExecuteZoneCommand(const CFUserCur& user, const CFDomainCur& domain, const std::string& what,
                        std::stringstream& reply);

void ParseJsonWithThrow(Json::Value& value, const std::string& text);
/// `object` says what the call was about, and chooses the message.
void ThrowErrorOnResponse(const Json::Value& answer, const std::string& object);
/// One line.
std::string JsonToNonstyledString(const Json::Value& value);

/// All that a zone has of something, and all zones of an account, in the value's member "result".
void GetDataList(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply, Json::Value& value,
                 const std::string& what);
void GetZoneList(const CFUserCur& user, Json::Value& value);
/// Whether Cloudflare says that it has no such zone. One whose id isn't known yet is asked for by its name.
bool IsGone(const CFUserCur& user, const CFDomainCur& domain);

struct ZoneData {
  std::string id, name, status, type;
  StringSet name_servers, original_name_servers;
  StringVector permissions;
};
bool ParseCFZoneResponse(const std::string& reply, ZoneData& zone);

/// Adds the stored ids of a domain's "record", "page" or "rule" rows.
void GetIdSet(const CFDomainCur& domain, StringSet& ids, const std::string& kind);
/// Makes a domain's rows in the table of that kind the same as a list of Cloudflare's. `store` is called with the table
/// on the element's row, or on none when it is new.
void Mirror(const CFDomainCur& domain, axo_db::CustomTable& table, const std::string& kind, const Json::Value& list,
            const std::function<void(const Json::Value&)>& store);

// -- What users read of it.

/// A text of the set "cloudflare_msg" in the caller's language.
std::string GetlocalizedMsg(const tvo_api::Session& ses, const std::string& name);
/// Adds a row to the log: the outcome's "act", "result" and "msg".
void WriteCFLog(const std::string& owner, const std::string& domain, StringMap& outcome);
/// Tells the owner there that Cloudflare has refused a record of his zone for good.
void LogRefusedRecord(const CFDomainCur& domain, const std::string& rkey, const axo_err::Error& error);

// -- The partner gateway. An account must be created or authenticated before its zones can be set.

int SendPartnerQuery(const StringMap& params, std::stringstream& reply);
/// The answer's members; what is no JSON adds none.
void ParseCFResponse(const std::string& reply, StringMap& answer);
int CreateCFUser(const CFUserCur& user, std::stringstream& reply);
/// With the keys that come back, as GetCFUserData.
void AuthCFUser(const CFUserCur& user, std::stringstream& reply);
/// Stores the row with the keys of a good answer. Throws what the gateway refused.
void GetCFUserData(const CFUserCur& user, const std::stringstream& reply);
void SimpleZoneRequest(const CFUserCur& user, const CFDomainCur& domain, const std::string& act,
                       std::stringstream& reply);
void FullZoneSet(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply);
void ZoneSet(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply);
/// False when the gateway refuses; the log tells why.
bool DeleteZone(const CFUserCur& user, const CFDomainCur& domain);

// -- DNS records. A record is known by the key that it has in the panel's own list.

/// A record of the panel's own zone.
struct RecordData {
  std::string plid, name, value, rtype;
};

/// A domain name in ASCII form with its final dot; anything else as it is.
std::string ToValidRecordName(const std::string& name);
void AddInfo(const CFRecordCur& records, Json::Value& record);
/// `numbers` has the priority, weight and port, if any.
void AddRKey(const CFRecordCur& records, const Json::Value& numbers);
/// Stores a record of Cloudflare's in the current row, or in a new one. After a `command` only what it has given the
/// record.
void ParseDnsRecord(const CFDomainCur& domain, const CFRecordCur& records, Json::Value& record,
                    const std::string& command);
/// "create", "update" or "delete" the current row's record at Cloudflare. One that isn't there any more counts as
/// deleted. The row itself stays.
void DnsRecordsCommand(const CFUserCur& user, const CFDomainCur& domain, const CFRecordCur& records,
                       const std::string& command, const std::string& body);
void GetDnsRecords(const CFUserCur& user, const CFDomainCur& domain);
/// The first two labels of a name such as "_sip._tcp.example.com". False, with a warning, for any other.
bool ParseSRVRecordName(std::string name, std::string& service, std::string& proto);

/// The values with which the form "cloudflare.records.edit" takes a record of the panel's own zone. `former` is the key
/// under which Cloudflare may have it. False when its name can't be that of a service.
bool GetRecordForm(const tvo_api::Session& ses, const std::string& rkey, const std::string& domain,
                   const std::string& former, StringMap& params);
/// Has that form change the record that Cloudflare has under the key, if there is one.
void AddTwin(const std::string& rkey, StringMap& params);
/// Copies the records of the panel's own zone to Cloudflare. What it refuses is only logged; false when some have to
/// wait until it can be reached. What was changed before is committed, and each record when it is there, for nobody
/// else can save anything while a change waits for Cloudflare.
bool SendAllDomainRecords(const tvo_api::Session& ses, const CFDomainCur& domain);
/// One of them, by its key. False when its name can't be that of a service.
bool SendDomainRecord(const tvo_api::Session& ses, const std::string& rkey, const std::string& domain);
/// The keys of those that Cloudflare takes.
axo_xml::XPath GetRecordElems(const tvo_api::Session& ses, const std::string& domain);

/// Notes for Cloudflare what has become of a record, which `record` describes as GetRecordForm does. It is told after
/// the commit, in the background, until it answers. Without a key the record is gone.
void NoteChange(const CFDomainCur& domain, const std::string& key, const std::string& former, const StringMap& record);

// Records of the panel's own zone, changed as `user`. The type is that of the function.
void DNSRecord(const RecordData& data, const std::string& user, const std::string& func);
void CreateARecord(RecordData data, const std::string& user);
void CreateCnameRecord(RecordData data, const std::string& user);
void DeleteARecord(RecordData data, const std::string& user);
void DeleteCnameRecord(RecordData data, const std::string& user);

// -- Page rules.

/// "create", "update", "delete" or "info".
void ExecutePageCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                        const std::string& command, Json::Value& answer, const std::string& body);
/// For "info".
void PageRulesCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                      const std::string& command, Json::Value& answer);
/// For changes: all rules of the domain are read anew.
void PageRulesCommand(const CFUserCur& user, const CFDomainCur& domain, const CFPageCur& rule,
                      const std::string& command, const std::string& body);
void GetPageRules(const CFUserCur& user, const CFDomainCur& domain);
void ParsePageRule(const CFDomainCur& domain, const Json::Value& rule);

// -- Access rules: whom a zone lets in, by address or country.

/// "create" one, or delete the current row's. One that isn't there any more counts as deleted; its row stays.
void FirewallCommand(const CFUserCur& user, const CFDomainCur& domain, const CFFirewallCur& rule,
                     const std::string& command, const std::string& body);
void GetFirewallRules(const CFUserCur& user, const CFDomainCur& domain);
/// Stores a rule of Cloudflare's in the current row, or in a new one.
void ParseFirewallRecord(const CFDomainCur& domain, const CFFirewallCur& rules, const Json::Value& rule);

// -- The cache, and the figures of a zone's traffic.

void ClearCache(const CFUserCur& user, const CFDomainCur& domain, const std::string& body);
/// Takes the query's parameters, and replaces them by "request_count", "cached_traffic" and "threats".
void GetZoneStat(const CFUserCur& user, const CFDomainCur& domain, StringMap& values);

// -- A zone's settings. One that Cloudflare doesn't tell is empty.

struct ZoneSettings {
  std::string security_level, development_mode, email_obfuscation, hotlink_protection, server_side_exclude,
      automatic_https_rewrites, ipv6, ssl, always_online, tls_1_3;
  std::int32_t challenge_ttl = 0;
  StringMap minify, mobile_redirect;
  bool hsts_enabled = false;
  std::int32_t hsts_max_age = 0;
  bool hsts_include_subdomains = false, hsts_nosniff = false;
};

void GetZoneSettings(const CFUserCur& user, const CFDomainCur& domain, ZoneSettings& settings);
/// One refused item refuses them all.
void SetZoneSettings(const CFUserCur& user, const CFDomainCur& domain, const std::string& body);
void FillSettingsMap(const Json::Value& value, StringMap& map);

// -- Visitors' true addresses.

enum class ConfigAct : int { AddApache = 1, RemoveApache = 2, AddNginx = 4, RemoveNginx = 8 };
/// Has a web server take the visitor's address from what Cloudflare's proxies tell, or no longer. When the server
/// refuses that configuration, the former one stays, and the administrators get a notice. It can wait for other changes
/// of the servers, so call it before the first row is written.
void ConfigRemoteIp(ConfigAct act);

// For modules outside: nothing in this repository calls these.

int SendZoneQuery(const CFUserCur& user, const StringMap& params, std::stringstream& reply);
void ZoneLookup(const CFUserCur& user, const CFDomainCur& domain, std::stringstream& reply);

}  // namespace cloudflare_common
