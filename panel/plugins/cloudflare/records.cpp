// DNS records: at Cloudflare, in the table that mirrors them, and on their way there from the panel's own zones.
#include <dns/names.h>
#include <dns/record.h>
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace cloudflare_common {
namespace {

// Carries DNS records between the panel's zones, Cloudflare and the table that mirrors
// Cloudflare's side. Inward, GetDnsRecords fetches the list, and ParseDnsRecord makes a row of
// each record with the help of AddInfo and AddRKey. Outward, SendAllDomainRecords refreshes that
// table and hands each key of a zone to SendDomainRecord, which reads the panel's form and submits
// it as an edit; DnsRecordsCommand makes the request itself. Both directions meet in the Rkey: it
// must be spelled just as the panel spells it, or a record isn't recognized as the one that is
// there already.
axo_log::Module logger("ddos_security", "panvera");

using axo_rpc::JsonMember;
using tvo_api::Session;

const std::string DnsRecords = "dns_records";

int Number(const Json::Value& object, const char* name) {
  return str::Int(JsonMember(object, name));
}

/// A copy of the member, which stays good when the object is replaced by it.
Json::Value Data(const Json::Value& object) {
  return object.isObject() ? object["data"] : Json::Value();
}

/// As the panel's own zones have it: without it the record's key would be another one, and the next change would add a
/// second record in place of changing this one.
std::string Content(const std::string& type, const std::string& name, const std::string& content) {
  static const StringSet hosts = {"CNAME", "MX", "NS", "PTR"};
  if (hosts.contains(type)) return tvo_dns::AppendLastDot(content);  // also where a label has a "_"
  // Addresses pass through this unchanged, since only domain names get the last dot.
  if (type != "TXT") return ToValidRecordName(content);
  if (!content.starts_with('"')) return content;
  // The parser takes a whole record, not a value alone, so a line is built around the quoted text.
  // If it can't be parsed, the content stays as it came.
  const auto record = tvo_dns::ParseRecord(name + " IN TXT " + content);
  return record ? record->addr : content;
}

/// Whether it is sent with the changes.
bool IsNoted(const CFDomainCur& domain, const std::string& rkey) {
  return tvo_db::GetCache()->Get<cloudflare_db::CFRecordChange>()->DbFind("webdomain=? AND rkey=?",
                                                                          domain->WebDomain.AsString(), rkey);
}

/// Whether Cloudflare has just this record. It has times of its own for those before which it stands.
bool IsThere(const std::string& rkey, const std::string& ttl) {
  // The key already holds name, type, numbers and value, so only the TTL is left to compare. A row
  // with 300 and a form with "3600" differ, and the record is sent again; if it is proxied, the
  // TTL doesn't count.
  const auto records = tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>();
  return records->FindByRkey(rkey) && (records->Proxied || records->Ttl.AsString() == ttl);
}

}  // namespace

// An address, or a name that test::Domain turns down, comes back as it was given.
std::string ToValidRecordName(const std::string& name) {
  std::string valid = name, ip = name;
  return test::Domain(valid) && !test::Ip(ip) ? tvo_dns::AppendLastDot(valid) : name;
}

// Has a second effect that AddRKey needs: an SRV record is replaced by its "data", where priority,
// weight and port stand. The info then reads like "priority=10 ; weight=5 ; port=443"; types other
// than MX and SRV get an empty one.
void AddInfo(const CFRecordCur& records, Json::Value& record) {
  if (records->Eof()) return;
  std::string info;
  if (records->Type == "MX") {
    info = "priority=" + str::Str(Number(record, "priority"));
  } else if (records->Type == "SRV") {
    record = Data(record);
    for (const char* name : {"priority", "weight", "port"})
      str::inpl::Append(info, std::string(name) + "=" + str::Str(Number(record, name)), " ; ");
    records->Value = tvo_dns::AppendLastDot(JsonMember(record, "target"));
  }
  records->Info = info;
}

void AddRKey(const CFRecordCur& records, const Json::Value& numbers) {
  std::string middle = records->Type;
  for (const char* name : {"priority", "weight", "port"})
    if (numbers.isObject() && numbers.isMember(name)) str::inpl::Append(middle, str::Str(Number(numbers, name)), " ");
  const std::string gap = records->Type == "MX" ? " " : "  ";
  const auto key = [&](const std::string& name, const std::string& value) {
    return str::Append(str::Append(name, middle, " "), value, gap);
  };
  const std::string name = records->Name, value = records->Value;
  records->Rkey = key(name, value);
  // The same key with its names decoded; a value that can't be decoded is taken as it is. Lookups
  // go by Rkey, so that one stays encoded.
  records->RkeyName = key(str::puny::Decode(name), str::puny::TryDecode(value).value_or(value));
}

// An empty command means a record from the list, of which every field is read. After "create" or
// "update" the row already has the caller's fields, and only the id and the proxied state are
// taken from the answer.
void ParseDnsRecord(const CFDomainCur& domain, const CFRecordCur& records, Json::Value& record,
                    const std::string& command) {
  // Without a current row a new one is begun; otherwise the row at hand is overwritten.
  if (records->Eof()) {
    records->New();
    records->WebDomain = domain->WebDomain;
    records->Account = domain->Account;
  }
  // The id has to be read first: further down the record may be replaced by its "data", which
  // doesn't have it.
  records->RecordId = JsonMember(record, "id");
  if (command.empty()) {
    const std::string type = JsonMember(record, "type");
    records->Name = str::puny::Encode(tvo_dns::AppendLastDot(ToValidRecordName(JsonMember(record, "name"))));
    records->Type = type;
    records->Ttl = Number(record, "ttl");
    // An SRV record gets its value in AddInfo, from the target.
    if (type != "SRV") records->Value = Content(type, records->Name, JsonMember(record, "content"));
    // AddInfo has to run before AddRKey, which needs the value and the numbers that it brings to
    // the top level.
    AddInfo(records, record);
    AddRKey(records, record);
  }
  if (record.isObject() && record.isMember("data")) record = Data(record);
  records->Proxied = JsonMember(record, "proxied") == "true";
  records->Post();
}

void DnsRecordsCommand(const CFUserCur& user, const CFDomainCur& domain, const CFRecordCur& records,
                       const std::string& command, const std::string& body) {
  static const StringMap verbs = {{"create", "POST"}, {"update", "PUT"}, {"delete", "DELETE"}};
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_DEBUG(logger, "%s dns record", command.c_str());
  std::string url = GetZoneUrl(domain, DnsRecords);
  // The id comes from the row, so for all but "create" the cursor must stand on the record that is
  // meant.
  if (command != "create") str::inpl::Append(url, records->RecordId, "/");
  const bool deletes = command == "delete";
  Json::Value answer;
  const int status = SendCommand(user, verbs.at(command), url, deletes ? "" : body, answer);
  // A record that is gone already counts as deleted, and the answer isn't looked at.
  if (deletes && status == 404) return;
  // This has an error of its own because the caller can mend it: SendChange refreshes the table
  // and submits the edit once more.
  if (command == "update" && status == 404) throw axo_err::Error("cloudflare", RecordGone);
  ThrowErrorOnResponse(answer, DnsRecords);
  // The answer to "create" brings the id, without which the new record could be neither changed
  // nor deleted later.
  if (!deletes) ParseDnsRecord(domain, records, answer["result"], command);
}

void GetDnsRecords(const CFUserCur& user, const CFDomainCur& domain) {
  std::stringstream reply;
  Json::Value answer, known(Json::arrayValue);
  GetDataList(user, domain, reply, answer, DnsRecords);
  // SPF and LOC records are left out before the comparison, so they get no rows.
  for (const auto& record : answer["result"])
    if (const auto type = JsonMember(record, "type"); type != "SPF" && type != "LOC") known.append(record);
  const auto records = tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>();
  // The lambda takes its record by value, since ParseDnsRecord changes it.
  Mirror(domain, *records, "record", known, [&](Json::Value record) { ParseDnsRecord(domain, records, record, ""); });
}

// Each GetWord cuts a label off the local copy of the name: "_sip._tcp.zone" gives "_sip" and
// "_tcp", with their underscores. On false, service and proto may be filled in part.
bool ParseSRVRecordName(std::string name, std::string& service, std::string& proto) {
  service = str::GetWord(name, '.');
  if (service.empty()) {
    AXO_LOG(logger, WARNING, "%s", "SRV for CF. invalid service name. Skip it.");
    return false;
  }
  if (!service.starts_with('_')) {
    AXO_LOG(logger, WARNING, "%s", "SRV for CF. invalid service name, it should start with '_'. Skip it.");
    return false;
  }
  proto = str::GetWord(name, '.');
  if (proto == "_tcp" || proto == "_udp" || proto == "_tls") return true;
  AXO_LOG(logger, WARNING, "%s", "SRV for CF. invalid protocol. tcp, udp and tls only. Skip it.");
  return false;
}

// Finds the keys of the records that go out when a whole zone is sent. NS records are left out
// here, although IsTaken lets single changes of them through.
axo_xml::XPath GetRecordElems(const Session& ses, const std::string& domain) {
  return tvo_api::InternalCall(ses, "domain.record", StringMap{{"elid", domain}})
      .GetNodes(
          "/doc/elem[not(custom) and rtype!='dname' and rtype!='caa' and rtype!='ptr' and rtype!='soa' and "
          "rtype!='ns']/rkey");
}

// False means that Cloudflare couldn't be reached and the rest is still to be sent. Any other
// error also ends the round but returns true, after it has been logged for the domain.
bool SendAllDomainRecords(const Session& ses, const CFDomainCur& domain) try {
  const std::string name = domain->Name;
  // So that the records that are there already are known by their keys.
  tvo_api::Submit(ses, "cloudflare.records.refresh", {{"plid", name}});
  AXO_DEBUG(logger, "send all dns records of domain '%s'", name.c_str());
  // The result isn't looked at: an SRV record with an unusable name is passed by, and the next one
  // follows.
  for (const auto& key : GetRecordElems(ses, name)) {
    tvo_db::GetCache()->Commit();  // others want to write while Cloudflare is asked
    SendDomainRecord(ses, key.Str(), name);
  }
  return true;
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "Not all DNS records were sent to Cloudflare: %s", error.what());
  if (error.type() == Unreachable) return false;
  // The key is empty because the error concerns the zone and not one record; refusals of single
  // records are dealt with in SendDomainRecord.
  LogRefusedRecord(domain, "", error);
  return true;
}

void AddTwin(const std::string& rkey, StringMap& params) {
  // Clears what an earlier call has set: SendChange calls this again after a refresh, when the
  // record may be gone. Without an elid the edit adds a new record.
  for (const char* field : {"elid", "proxied"}) params.erase(field);
  const auto records = tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>();
  if (!records->FindByRkey(rkey)) return;
  params["elid"] = rkey;
  // The panel's form doesn't have it, and without it the server's own address would be shown to everybody.
  params["proxied"] = str::OnOff(records->Proxied);
}

// rkey is the record's key in the panel now, former the one under which Cloudflare may still have
// it; they differ after a change of name or value. The fields come from the panel's form, without
// the hidden ones. The result is false only for an SRV record whose name can't be split.
bool GetRecordForm(const Session& ses, const std::string& rkey, const std::string& domain, const std::string& former,
                   StringMap& params) {
  const auto form = tvo_api::InternalCall(ses, "domain.record.edit", StringMap{{"plid", domain}, {"elid", rkey}});
  axo_session::XmlFormInputEnumerator(form, [&params](axo_session::BaseSession& values, const std::string& name,
                                                      axo_xml::XmlNode&, bool hidden) {
    if (!hidden) params[name] = values.Param(name);
    return true;
  }).Run();
  params["sok"] = "ok";
  params["plid"] = domain;
  AddTwin(former, params);
  // Only SRV records get "service" and "proto". They are read from the part of the name before the
  // domain.
  return params["rtype"] != "srv" ||
         ParseSRVRecordName(str::CGetWord(params["name"], domain), params["service"], params["proto"]);
}

// False means only that the form can't be used. True also covers a record that is there already,
// one that is noted, and one that Cloudflare has refused; if Cloudflare can't be reached, the
// error is thrown on and ends the round.
bool SendDomainRecord(const Session& ses, const std::string& rkey, const std::string& domain) {
  AXO_DEBUG(logger, "record key '%s'", rkey.c_str());
  StringMap params;
  if (!GetRecordForm(ses, rkey, domain, rkey, params)) return false;
  // A zone whose records were sent in part goes on where it was.
  if (params.contains("elid") && IsThere(rkey, params["ttl"])) return true;
  const auto row = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>();
  const bool known = row->FindByName(domain);
  // A noted change goes out through TellNext, so sending the record here as well would do it
  // twice.
  if (known && IsNoted(row, rkey)) return true;
  // The edit runs in the name of the domain's user: a caller above that level names him in
  // "owner", a user is taken by his own name.
  params["su"] = ses.auth.level() > axo_access::User ? ses.Param("owner") : ses.auth.name();
  try {
    tvo_api::Submit(ses, "cloudflare.records.edit", params);
  } catch (const axo_err::Error& error) {
    if (error.type() == Unreachable) {
      // It may stumble over just this record: the next round passes that by.
      if (known && error.object() == UnreachableNow) NoteChange(row, rkey, rkey, params);
      throw;  // nor would it take the next one
    }
    AXO_LOG(logger, WARNING, "Cloudflare doesn't take the record '%s': %s", rkey.c_str(), error.what());
    // A refusal concerns this record alone, so it is logged and the round goes on.
    if (known) LogRefusedRecord(row, rkey, error);
  }
  return true;
}

}  // namespace cloudflare_common
