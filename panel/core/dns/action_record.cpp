/*
 * Lists, shows, saves and deletes the records of a DNS zone; a table of record types decides which
 * fields the form has and where each value goes in a record. A save locks the zones, puts the
 * zone's cursor on the new or existing record, copies the sent fields into it, posts and commits.
 * Only then does it look for consequences worth a warning, so a warning stops no change. The
 * warnings walk the zone with the same cursor that marks the changed record, and their order
 * depends on where each one leaves it.
 */
#include "action_record.h"

#include <dns/tables.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <sstream>

#include "event_dns.h"
#include "reverse.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;
using tvo_dns::RecordSmartPtr;

// One type of record as the form knows it. Two fields may lead to the same value of the record, as
// both CAA values do to "addr"; whoever reads or writes these must leave out the one that
// UnusedCaaField() names.
struct Kind {
  std::string type;
  const char* priority;  // its place in the form's choice
  bool in_reverse_zones;
  StringMap fields;  // of the form, and what the record calls them
};

// The choices of "rtype", the conditions that hide fields, and the copying in both directions all
// come from this table, so a type added here takes part in all three.
const Kind kinds[] = {
    {"A", "10", false, {{"ip", "addr"}}},
    {"AAAA", "11", false, {{"ip", "addr"}}},
    {"NS", "20", true, {{"domain", "addr"}}},
    {"MX", "30", false, {{"domain", "addr"}, {"priority", "prio"}}},
    {"TXT", "40", false, {{"value", "addr"}}},
    {"SRV", "50", false, {{"srvdomain", "addr"}, {"priority", "prio"}, {"weight", "wght"}, {"port", "port"}}},
    {"CNAME", "60", false, {{"domain", "addr"}}},
    {"DNAME", "70", false, {{"domain", "addr"}}},
    {"PTR", "80", true, {{"domain", "addr"}}},
    {"SOA", "85", true, {{"email", "addr"}}},
    {"CAA",
     "90",
     false,
     {{"caa_flags", "caa_flags"}, {"caa_tag", "caa_tag"}, {"caa_value_email", "addr"}, {"caa_value_domain", "addr"}}},
    {"DS",
     "91",
     false,
     {{"ds_key_tag", "ds_key_tag"},
      {"ds_algorithm", "ds_algorithm"},
      {"ds_digest_type", "ds_digest_type"},
      {"ds_digest", "addr"}}}};

// Custom records and types outside the table have no fields here. For them a save changes no more
// than name and TTL, and the form gets no value.
StringMap FieldsOf(const RecordSmartPtr& record) {
  const auto kind = std::ranges::find(kinds, record.Type(), &Kind::type);
  return kind == std::end(kinds) || record.IsCustom() ? StringMap() : kind->fields;
}

/// A CAA record has its value in one of two fields.
std::string UnusedCaaField(const std::string& tag) {
  // This is the field to ignore, not the one to read: "iodef" has an email, the other tags a
  // domain. Records of other types end up here with an empty tag, which does no harm, since no
  // other type has either field.
  return tag == "iodef" ? "caa_value_domain" : "caa_value_email";
}

// A record without a TTL of its own is shown with the default one.
std::string TtlOf(const RecordSmartPtr& record) {
  return record.TTL().empty() ? tvo_dns::GetDefaultTTL() : record.TTL();
}

// The list.

std::string Info(const RecordSmartPtr& record) {
  // The first word of a pair is what the list shows, the second is the record's name for the
  // value: "flags" stands for "caa_flags".
  static const std::map<std::string, std::vector<std::pair<std::string, std::string>>> shown = {
      {"MX", {{"priority", "prio"}}},
      {"SRV", {{"priority", "prio"}, {"weight", "wght"}, {"port", "port"}}},
      {"SOA", {{"mname", "mname"}, {"serial", "serial"}}},
      {"CAA", {{"flags", "caa_flags"}, {"tag", "caa_tag"}}}};
  std::string info;
  if (const auto fields = shown.find(record.Type()); fields != shown.end())
    for (const auto& [word, field] : fields->second)
      str::inpl::Append(info, word + " = " + record.GetValue(field), "; ");
  return info;
}

// "rtype" is in lower case, as the form's choices are; "rtype_hidden" keeps the type as the record
// has it.
void AddRow(Session& ses, const RecordSmartPtr& record) {
  ses.NewElem();
  ses.AddChildNode("rkey", record.Key());
  ses.AddChildNode("rkey_name", Readable(record.Key()));
  ses.AddChildNode("name", record.Name());
  ses.AddChildNode("ttl", TtlOf(record));
  ses.AddChildNode("rtype", str::Lower(record.Type()));
  ses.AddChildNode("rtype_hidden", record.Type());
  // A DS record keeps three numbers apart from its digest, so they are put before it again: tag
  // 12345, algorithm 8 and digest type 2 give "12345 8 2" and then the digest.
  const StringVector value = {record.GetValue("ds_key_tag"), record.GetValue("ds_algorithm"),
                              record.GetValue("ds_digest_type"), record.Addr()};
  ses.AddChildNode("value", str::Join(value, " "));
  if (const std::string info = Info(record); !info.empty()) ses.AddChildNode("info", info);
  if (record.IsCustom()) ses.AddChildNode("custom", "on");
}

// FindZone() has to come first: it puts the table on the zone whose Id the second lookup takes,
// and where it finds none, that lookup isn't made.
bool HasResignError(const tvo_dns::View& view, const std::string& name) {
  const auto zone = tvo_db::GetCache()->Get<tvo_dns::DnssecDomainTable>();
  return zone->FindZone(view.Name(), name) &&
         tvo_db::GetCache()->Get<tvo_dns::DnssecBannerTable>()->DbFind(
             "core_dnssec_domain=? AND banner='dnssec_banner_resign_error'", zone->Id);
}

// The form.

void AddChoice(Session& ses, const std::string& word, const std::string& priority) {
  ses.AddChildNode("msg", word);
  ses.NodeProp("priority", priority);
}

void AddChoices(Session& ses, const std::string& field, const StringVector& numbers) {
  ses.NewSelect(field);
  for (const auto& number : numbers) {
    ses.AddChildNode("val", number);
    ses.NodeProp("priority", number);
  }
}

/// `present` is the type of the record that is shown, which is among the choices whatever it is.
void OfferTypes(Session& ses, bool reverse, const std::string& present) {
  ses.NewSelect("rtype");
  // A new record has no type to look for, so it counts as seen and nothing is added after the
  // loop.
  bool seen = present.empty();
  for (const Kind& kind : kinds) {
    if (reverse && !kind.in_reverse_zones) continue;
    // SOA is a choice only for a record that exists, as Set() refuses a new one. DS needs the
    // DNSSEC option.
    if ((kind.type == "SOA" && present.empty()) || (kind.type == "DS" && !axo_cf::FindOption("DNSSEC"))) continue;
    AddChoice(ses, str::Lower(kind.type), kind.priority);
    seen = seen || kind.type == present;
  }
  // The loop may have left out the type of the record shown, such as an A record in a reverse zone
  // or a type that the table doesn't have. Without this the form would hold a value that its
  // select doesn't offer.
  if (!seen) AddChoice(ses, str::Lower(present), "99");
}

/// Each type shows its own fields only.
void HideOtherFields(Session& ses) {
  // The conditions hang on the select that OfferTypes() makes, so that must have run before.
  const auto select = ses.xml.GetNode("/doc/metadata/form//select[@name='rtype']");
  if (!select) return;
  StringMap all;
  // Types share field names, and the map keeps each once. What the field is called in a record
  // doesn't matter here.
  for (const Kind& kind : kinds) all.insert(kind.fields.begin(), kind.fields.end());
  Session::Field rtype(select.Parent(), select);
  for (const auto& [field, unused] : all) {
    // One condition for each type that lacks the field: "priority" belongs to MX and SRV, so the
    // other ten of the twelve types get one.
    for (const Kind& kind : kinds)
      if (!kind.fields.contains(field)) rtype.NewIf(str::Lower(kind.type), field);
    rtype.NewElse(field);
  }
}

void MakeReadOnly(Session& ses, const std::string& field) {
  if (const auto input = ses.xml.GetNode("/doc/metadata/form//field/*[@name='" + field + "']"))
    input.SetProp("readonly", "yes");
}

std::string Title(const RecordSmartPtr& record) {
  // For these two the name, type and address would leave out the flags, tag or numbers, so the key
  // serves as title.
  if (record.Type() == "CAA" || record.Type() == "DS") return Readable(record.Key());
  const StringVector words = {record.Name(),           record.Type(),           record.Addr(),
                              record.GetValue("prio"), record.GetValue("wght"), record.GetValue("port")};
  return Readable(str::Join(words, " "));
}

std::string ToEmail(const std::string& mailbox) {
  std::string domain = tvo_dns::DropLastDot(mailbox);
  const std::string user = str::GetWord(domain, '.');
  return user + '@' + domain;
}

void Show(Session& ses, const RecordSmartPtr& record) {
  MakeReadOnly(ses, "rtype");
  if (record.Type() == "SOA") MakeReadOnly(ses, "name");
  ses.NewNode("name", record.Name());
  ses.NewNode("rtype", str::Lower(record.Type()));
  for (const auto& [field, source] : FieldsOf(record)) {
    // Both CAA values are read from "addr". Without this the one that doesn't fit the tag would
    // show the same text.
    const std::string value = field == UnusedCaaField(record.GetValue("caa_tag")) ? "" : record.GetValue(source);
    ses.NewNode(field, field == "email" ? ToEmail(value) : value);
  }
  ses.NewNode("ttl", TtlOf(record));
  ses.NewNode("title", Title(record));
}

/// Authorities show such a record as one line: 0 issue "letsencrypt.org". As the name of one, it shuts out them all.
void SplitCaaLine(RecordSmartPtr& record) {
  // Works on what TakeFields() has just stored, and where the line is complete its flags and tag
  // replace those chosen in the form. From 'example.com. IN CAA 0 issue "ca.example"' come flags
  // "0", tag "issue" and the value with its quotes.
  const std::string typed = record.Addr();
  const size_t type = typed.find("CAA");  // of a line with the name before it
  std::istringstream line(type == std::string::npos ? typed : typed.substr(type + 3));
  std::string flags, tag, value;
  std::getline(line >> flags >> tag, value);
  // A plain value such as "ca.example" has no second word, so the tag stays empty and the record
  // keeps what the form's fields gave it. Tags are compared in lower case only.
  if ((tag != "issue" && tag != "issuewild" && tag != "iodef") || str::inpl::Trim(value).empty()) return;
  record.SetValue("caa_flags", flags);
  record.SetValue("caa_tag", tag);
  record.SetValue("addr", value);
}

/// Mail servers and providers show such a record as a line of their zone: key._domainkey IN TXT ( "v=DKIM1; " "p=..." )
/// Or its text alone, as it stands there: v=DKIM1\; p=...
void TakeTextOfLine(RecordSmartPtr& record) {
  const std::string typed = record.Addr();
  const size_t text = typed.find('"');
  // Without quotes there is no line to take apart, only the escaped semicolons of one: "v=DKIM1\;
  // p=abc" becomes "v=DKIM1; p=abc".
  if (text == std::string::npos) {
    record.SetValue("addr", str::Replace(typed, "\\;", ";"));
    return;
  }
  std::istringstream before(typed.substr(0, text));
  std::string type;
  // Keeps the last word before the first quote, leaving out the bracket that opens a text of
  // several lines. For 'key._domainkey IN TXT (' that is "TXT".
  for (std::string word; before >> word;)
    if (word != "(") type = word;
  // From the first quote to the last, both included, so several quoted parts stay together and the
  // closing bracket goes. A text that merely has quotes in it, such as 'a="b"', has another word
  // before them and stays as typed.
  if (type == "TXT") record.SetValue("addr", typed.substr(text, typed.rfind('"') + 1 - text));
}

// Fields that weren't sent leave the record as it is, except the name of a new one, which is set
// even if empty. `sent` is a copy because operator[] may insert into it. The record is a handle to
// the zone's current one: callers post the zone afterwards without getting anything back.
void TakeFields(StringMap sent, RecordSmartPtr record, const std::string& zone, bool is_new) {
  if (is_new || sent.contains("name")) {
    std::string name = str::Trim(sent["name"]);
    if (record.Type() == "PTR" && IsArpa(zone)) ValidateReversePTR(name, zone);
    record.SetName(name);
  }
  if (sent.contains("ttl")) record.SetTTL(sent["ttl"]);
  // The tag that is being sent decides, and only without one the tag that the record has already.
  const std::string unused = UnusedCaaField(sent.contains("caa_tag") ? sent["caa_tag"] : record.GetValue("caa_tag"));
  // The unused CAA field is skipped even when it was sent, because it has the same target: its
  // empty text could overwrite the value from the other.
  for (const auto& [field, target] : FieldsOf(record))
    if (sent.contains(field) && field != unused)
      record.SetValue(target, field == "email" ? ToMailbox(sent[field]) : sent[field]);
  // These two read the stored "addr", so they have to follow the loop.
  if (record.Type() == "CAA") SplitCaaLine(record);
  if (record.Type() == "TXT") TakeTextOfLine(record);
}

// Changes.

/// The server's name as it was typed, for a record that leads to one.
std::string TypedTarget(const Session& ses, const RecordSmartPtr& record) {
  // Looks at the type's own fields, so the zone must already be on the record. Types that lead to
  // no server give an empty text, which also keeps WarnOfNowhere() silent.
  for (const auto& [field, unused] : FieldsOf(record))
    if (field == "domain" || field == "srvdomain") return str::Trim(ses.Param(field));
  return "";
}

/// Name servers take an address for a name inside the zone, which then leads nowhere.
void RefuseAddress(const std::string& typed) {
  // The last dot goes first, so that "192.0.2.1." is recognised as well.
  std::string address = tvo_dns::DropLastDot(typed);
  if (test::Ip(address)) throw Fail("record_host", typed);
}

/// What providers' instructions say has no last dot, and becomes a name inside the zone.
void WarnOfNowhere(Session& ses, tvo_dns::Zone& zone, const std::string& typed) {
  // A single word such as "www" is taken as meant for inside the zone, and a last dot makes a name
  // complete.
  if (typed.find('.') == std::string::npos || tvo_dns::HasLastDot(typed)) return;
  if (tvo_dns::IsSubDomainOf(typed, zone.Name())) return;
  // Needs the cursor on the changed record, and the loop below moves it away. In the zone
  // example.com, "mx.provider.net" has become "mx.provider.net.example.com."; that name or
  // "*.provider.net.example.com." in the zone means that it leads somewhere after all.
  const std::string target = zone.Current().Addr();
  const std::string wildcard = "*" + target.substr(target.find('.'));
  for (zone.First(); !zone.Eof(); zone.Next())
    if (const std::string name = zone.Current().Name(); name == target || name == wildcard) return;
  ses.NewBanner("record_leads_nowhere", Session::Banner::Warning)
      .SetParam("value", Readable(target))
      .SetParam("typed", typed);
}

/// "v=spf1" or "v=dmarc1" of a text that says what others are to think of the name's letters.
std::string MailPolicy(const RecordSmartPtr& record) {
  // Case and surrounding space don't count, and the version ends at the first space or semicolon:
  // "v=DMARC1; p=none" gives "v=dmarc1". Texts with any other beginning, and other types, give an
  // empty one.
  const std::string text = record.Type() == "TXT" ? str::Lower(str::Trim(record.Addr())) : "";
  const std::string version = text.substr(0, text.find_first_of(" ;"));
  return version == "v=spf1" || version == "v=dmarc1" ? version : "";
}

/// Every domain has an SPF record from the beginning, and providers' instructions say to add theirs. Two are void.
void WarnOfSecondPolicy(Session& ses, tvo_dns::Zone& zone) {
  // Name and policy are taken before the loop moves the cursor, which doesn't come back.
  const std::string name = zone.Current().Name(), policy = MailPolicy(zone.Current());
  if (policy.empty()) return;
  int count = 0;
  for (zone.First(); !zone.Eof(); zone.Next())
    count += zone.Current().Name() == name && MailPolicy(zone.Current()) == policy;
  // The changed record is counted too, so one is normal. An SPF and a DMARC text at the same name
  // are different policies and don't add up.
  if (count > 1)
    ses.NewBanner("record_is_second", Session::Banner::Warning)
        .SetParam("value", Readable(name))
        .SetParam("policy", policy);
}

/// Every domain has records that lead here from the beginning. Whoever adds one that leads elsewhere means it alone,
/// and who changes an address forgets that half of the visitors come by the other family's.
void WarnOfShared(Session& ses, tvo_dns::Zone& zone, bool is_new) {
  const RecordSmartPtr changed = zone.Current();
  const bool is_mail = changed.Type() == "MX";
  if (!is_mail && !IsAddress(changed)) return;
  const StringVector server = tvopriv_event_dns::ServerAddresses();
  // Mail leads here when its server's name is inside the zone, an address when it is one of this
  // server's.
  const auto leads_here = [&](const RecordSmartPtr& record) {
    return is_mail ? tvo_dns::IsSubDomainOf(record.Addr(), zone.Name()) : std::ranges::count(server, record.Addr()) > 0;
  };
  bool shared = false;
  for (zone.First(); !zone.Eof(); zone.Next()) {
    const auto other = zone.Current();
    // Only the neighbours at the same name matter, and the record isn't its own neighbour.
    if (other.Name() != changed.Name() || other.Key() == changed.Key()) continue;
    // Of the same type, only a new record can share. A second address does so wherever it leads; a
    // second MX only if it leads away while the other leads here.
    if (other.Type() == changed.Type())
      shared |= is_new && (!is_mail || (leads_here(other) && !leads_here(changed)));
    else if (!is_mail && IsAddress(other))
      shared |= leads_here(other) != leads_here(changed);
  }
  // Puts the cursor back on the changed record, which the warnings after this one expect.
  zone.Assert(changed.Key());
  if (shared) ses.NewBanner("record_shares", Session::Banner::Warning).SetParam("value", Readable(changed.Name()));
}

/// Once a domain's mail has moved, nobody reads what this server's own sites still write to its mailboxes here.
void WarnOfLeftMailboxes(Session& ses, tvo_dns::Zone& zone, const std::string& name) {
  // The query further down reads the table "emaildomain", so nothing is asked where that action
  // doesn't exist.
  if (ses.conn.isInternal() || !tvo_api::HasAction("emaildomain")) return;
  StringVector exchangers;
  // Runs after the commit, so these are the mail servers that remain. The name comes from the
  // caller, because the cursor may be anywhere by now, or its record deleted.
  for (zone.First(); !zone.Eof(); zone.Next())
    if (const auto record = zone.Current(); record.Type() == "MX" && record.Name() == name)
      exchangers.push_back(record.Addr());
  const std::string domain = tvo_dns::DropLastDot(name);
  if (tvopriv_event_dns::LeadElsewhere(exchangers, zone.Name()) &&
      !tvo_db::GetCache()->Query("SELECT 1 FROM emaildomain WHERE name=?", domain)->Eof())
    ses.NewBanner("mailboxes_left", Session::Banner::Warning).SetParam("value", Readable(domain));
}

/// A site answers only at its own addresses, and who sets the record may not come by this one himself.
void WarnOfUnanswered(Session& ses, const RecordSmartPtr& record) {
  if (ses.conn.isInternal() || !tvo_api::HasAction("webdomain")) return;
  // Compares public addresses, since records hold those while the server may know its own by an
  // internal one.
  const auto is_target = [&](const std::string& ip) { return tvo_api::PublicAddress(ip) == record.Addr(); };
  const StringVector answered = tvo_db::GetCache()->Column(
      "SELECT i.value FROM webdomain_alias n JOIN webdomain_ipaddr i ON i.webdomain=n.webdomain WHERE n.name=?",
      tvo_dns::DropLastDot(record.Name()));
  // Silent if no site has the name, or if one of the site's addresses is the record's.
  if (answered.empty() || std::ranges::any_of(answered, is_target)) return;
  StringVector server;
  tvo_api::GetIpAddrList(server);
  // Warns only of an address that is this server's but not the site's. One that leads to another
  // server is no matter for this warning, and a record that holds no address matches none.
  if (std::ranges::any_of(server, is_target))
    ses.NewBanner("record_unanswered", Session::Banner::Warning)
        .SetParam("value", Readable(record.Name()))
        .SetParam("ip", record.Addr());
}

/// The caller has locked the zones before he asked whose this one is: while he waited it could become another's.
tvo_dns::Zone OpenForChange(const Session& ses, const Domain& domain) {
  // Refuses a slave zone before anything is opened; the view has to be on the domain before its
  // signing is looked at.
  if (domain->IsSlave()) throw Fail("edit_slave");
  auto view = OpenView();
  view.Assert(domain->Name);
  RefuseWhileSigning(ses, view, domain->Name);
  return view.GetZone(domain->Name);
}

/// A change writes and checks the whole zone, while everybody else's wait.
void RefuseFullZone(const Domain& domain, const tvo_dns::Zone& zone) {
  // Asked before the record is added, hence ">=": with a limit of 500, a zone of 500 takes no
  // more. Domains without an owner have no limit.
  const std::string most = axo_cf::GetParam("ZoneRecords");
  if (!domain->Owner.IsNull() && zone.Size() >= static_cast<size_t>(str::Int(most)))
    throw Fail("full_zone", Readable(domain->Name)).add_param("max", most);
}

/// The library's errors name records in ASCII.
template <class Step>
void WithReadableErrors(Step step) {
  try {
    step();
  } catch (axo_err::Error& error) {
    // The error is caught by reference, so this parameter is still there when "throw;" passes it
    // on below.
    if (error.object() == "record_mailbox") error.add_param("input", "email");  // its value isn't what was typed
    const std::string value = Readable(error.value());
    // Passes the error on with its own class if there is nothing to translate, or if its type is
    // neither of these two.
    if (value == error.value() || (error.type() != "exists" && error.type() != "dns")) throw;
    // The new error is a plain axo_err::Error, whatever class was caught, and takes over only the
    // parameters "max" and "input".
    axo_err::Error readable(error.type(), error.object(), value);
    for (const auto& param : error.xml().GetNodes("//param[@name='max' or @name='input']"))
      readable.add_param(param.GetProp("name"), param.Str());
    throw readable;
  }
}

}  // namespace

// `name` is the zone's; the record's own is among the fields as "name". Neither locks the zones
// nor looks at the limit of records, which Set() does for itself.
void AddRecord(tvo_dns::Zone& zone, const std::string& name, const std::string& type, const StringMap& fields) {
  TakeFields(fields, zone.New(type), name, true);
  WithReadableErrors([&] { zone.Post(); });
}

void DomainRecordManagement::List(Session& ses) const {
  const Domain domain = OwnDomain(ses, ses.Param("elid"));
  const std::string name = domain->Name;
  ses.NewNode("plname", Readable(name));
  ses.NewNode("plid", name);
  // A slave zone can be looked at but not changed, so its buttons go.
  if (domain->IsSlave()) ses.xml.RemoveNodes("//toolbtn[@name='new' or @name='edit' or @name='delete']|//toolsep");

  auto view = OpenView();
  view.Assert(name);
  try {
    for (auto zone = view.GetZone(name); !zone.Eof(); zone.Next())
      if (const auto record = zone.Current(); record.Type() != "DNSKEY" && record.Type() != "RRSIG")
        AddRow(ses, record);
  } catch (const tvo_dns::Fail&) {
    // A master zone that seemed empty would be backed up so.
    if (!domain->IsSlave()) throw;
    ses.NewBanner("no_slave_data", Session::Banner::Error);
  }
  if (view.GetDnssecStatus() == "queue") ses.NewBanner("while_status_queue_banner", Session::Banner::Warning);
  if (view.isUsingDnssec() && HasResignError(view, name))
    ses.NewBanner("dnssec_banner_resign_error", Session::Banner::Error).SetParam("value", name);
}

void DomainRecordManagement::Get(Session& ses, const std::string& key) const {
  const Domain domain = OwnDomain(ses, ses.Param("plid"));
  if (domain->IsSlave()) throw Fail("edit_slave");
  auto zone = OpenView().GetZone(domain->Name);
  // From here on an empty key means a new record, and the cursor is on no particular one.
  if (!key.empty()) zone.Assert(key);

  OfferTypes(ses, IsArpa(domain->Name), key.empty() ? "" : zone.Current().Type());
  HideOtherFields(ses);
  AddChoices(ses, "caa_flags", {"0", "128"});
  ses.NewSelect("caa_tag");
  for (const char* tag : {"issue", "issuewild", "iodef"}) ses.AddChildNode("msg", tag);
  AddChoices(ses, "ds_algorithm", tvo_dns::Connect("").AllDnssecAlgorithms());
  AddChoices(ses, "ds_digest_type", tvo_dns::Connect("").AllDsDigestAlgorithms());
  // A record that exists brings its own values, so the defaults below are for new ones.
  if (!key.empty()) return Show(ses, zone.Current());

  const StringMap defaults = {{"caa_flags", "0"},
                              {"caa_tag", "issue"},
                              {"ds_algorithm", "8"},
                              {"ds_digest_type", "1"},
                              {"ttl", tvo_dns::GetDefaultTTL()},
                              {"title", ""}};
  for (const auto& [field, value] : defaults) ses.NewNode(field, value);
  // Both are among the choices that OfferTypes() has made: a reverse zone has no "a", but it has
  // "ptr".
  ses.NewNode("rtype", IsArpa(domain->Name) ? "ptr" : "a");
}

void DomainRecordManagement::Set(Session& ses, const std::string& key) const {
  // The lock comes before the question of ownership, as OpenForChange() requires.
  LockZones();
  const Domain domain = OwnDomain(ses, ses.Param("plid"));
  auto zone = OpenForChange(ses, domain);
  const std::string type = str::Upper(ses.Param("rtype"));
  if (key.empty()) {
    if (type == "SOA") throw Fail("new_soa");
    if (type == "DNSKEY") throw Fail("new_dnskey");
    RefuseFullZone(domain, zone);
    zone.New(type);
  } else {
    // A sent type of DNSKEY is refused without looking for the record; the "||" below then keeps
    // Current() from being read before the cursor is set. Otherwise the sent type has no effect on
    // a record that exists.
    if (type != "DNSKEY") zone.Assert(key);
    if (type == "DNSKEY" || zone.Current().Type() == "DNSKEY") throw Fail("edit_dnskey");
  }
  // The type must be known by now, so this follows New() or Assert(). An address is refused before
  // any field is taken over.
  const std::string target = TypedTarget(ses, zone.Current());
  RefuseAddress(target);
  TakeFields(SentFields(ses), zone.Current(), domain->Name, key.empty());
  WithReadableErrors([&] {
    zone.Post();
    zone.Commit();
  });
  // Read after the commit, since the changed fields may have given the record another key.
  ses.NewNode("id", zone.Current().Key());
  // Both are kept for the last warning, as WarnOfNowhere() may leave the cursor elsewhere.
  const bool is_mail = zone.Current().Type() == "MX";
  const std::string name = zone.Current().Name();
  // The order matters. WarnOfShared() returns to the changed record, and WarnOfUnanswered()
  // doesn't move. WarnOfSecondPolicy() moves only for a TXT record, which has no target, so
  // WarnOfNowhere() then stops before it reads the cursor.
  WarnOfShared(ses, zone, key.empty());
  WarnOfUnanswered(ses, zone.Current());
  WarnOfSecondPolicy(ses, zone);
  WarnOfNowhere(ses, zone, target);
  if (is_mail) WarnOfLeftMailboxes(ses, zone, name);
}

void DomainRecordManagement::Del(Session& ses, const std::string& key) const {
  LockZones();
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  // A zone that is gone already is skipped, not reported as an error, and so is a record below.
  // Access is checked once the domain is found.
  if (!domain->FindByName(ses.Param("plid"))) tvo_api::SkipOne();
  CheckUserAccess(ses, domain);
  auto zone = OpenForChange(ses, domain);
  if (!zone.Find(key)) tvo_api::SkipOne();
  if (zone.Current().Type() == "SOA") throw Fail("del_soa");
  if (zone.Current().Type() == "DNSKEY") throw Fail("del_dnskey");
  // After Delete() the cursor no longer stands on this record, so what the warning needs is kept
  // first.
  const bool is_mail = zone.Current().Type() == "MX";
  const std::string name = zone.Current().Name();
  zone.Delete();
  WithReadableErrors([&] { zone.Commit(); });
  if (is_mail) WarnOfLeftMailboxes(ses, zone, name);
}

}  // namespace tvopriv_action_dns
