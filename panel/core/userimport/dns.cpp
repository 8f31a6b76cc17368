// Zones, and then their records: those that this panel has put into the new zones are known only once these are made.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <storage/doubt.h>

#include <algorithm>
#include <list>
#include <optional>

#include "remote5.h"

namespace tvopriv_action_userimport {

using axo_xml::EscapePropValue;
using axo_xml::XmlNode;

namespace {

constexpr unsigned long Patience = 45;  // seconds for another panel

std::string WithoutDot(std::string name) {
  if (name.ends_with('.')) name.pop_back();
  return name;
}

/// How a version of the panel names a zone's parts.
struct Dialect {
  const char *type, *ns, *target;
};
constexpr Dialect Old = {"sdtype", "NS", "addr"}, Present = {"rtype", "ns", "domain"};

/// The name servers of its own that the zone has; nothing when they are the other server's usual ones.
std::optional<StringSet> OwnNameServers(const XmlNode& domain, const std::string& name, const Dialect& dialect,
                                        const StringSet& usual) {
  if (usual.empty()) {
    AXO_DEBUG(logger, "no standart NS records imported, using standart NS records as configured");
    return {};
  }
  AXO_DEBUG(logger, "scanning domain '%s' records", name.c_str());
  StringSet servers, usual_names;
  for (const std::string& server : usual) usual_names.insert(WithoutDot(server));
  for (auto record = domain.FirstChild(); record; record = record.Next()) {
    if (!record.IsNode() || record.Name() != "record" || record.Text(dialect.type) != dialect.ns ||
        record.Text("name") != name + ".")
      continue;
    servers.insert(record.Text(dialect.target));
    AXO_DEBUG(logger, "-- got NS record addr '%s'", record.Text(dialect.target).c_str());
  }
  StringSet names;
  for (const std::string& server : servers) names.insert(WithoutDot(server));
  if (names == usual_names) {
    AXO_DEBUG(logger, "NS recordset is typical, using NS records as configured");
    return {};
  }
  AXO_DEBUG(logger, "NS recordset will be imported");
  return servers;
}

StringMap NewZone(const std::string& owner, const XmlNode& domain, const std::string& addresses, const Dialect& dialect,
                  const StringSet& usual) {
  const std::string name = domain.Text("name");
  const auto servers = OwnNameServers(domain, name, dialect, usual);
  StringMap params = {{"owner", owner},     {"name", name},      {"ip", addresses},
                      {"ip_existing", ""},  {"ipsrc", "manual"}, {"maildomain", "off"},
                      {"webdomain", "off"}, {"sok", "ok"},       {"userns", str::OnOff(bool(servers))}};
  if (servers) params["ns"] = str::Join(*servers, " ");
  return params;
}

}  // namespace

std::string DnsKey(const std::string& type, const std::string& text, const std::string& name) {
  const std::string kind = str::Upper(type);
  if (kind != "TXT") return kind + name;
  std::string word = str::Lower(text);
  if (const size_t begin = word.find("v="); begin != std::string::npos) word = str::CGetWord(word.substr(begin), ' ');
  return kind + word + name;
}

std::string ReplaceIps(const std::string& text, const std::string& domain, const StringSet& source_addresses) {
  if (source_addresses.empty()) return text;
  for (const std::string& address : source_addresses) AXO_DEBUG(logger, "remoteserver ip %s", address.c_str());
  AXO_DEBUG(logger, "get ip for %s", domain.c_str());
  const std::string here = str::CGetWord(Panel().Query("func=domain.edit&elid=?&out=xml", domain).value("ip"), ' ');
  AXO_DEBUG(logger, "domain %s ips %s", domain.c_str(), here.c_str());
  AXO_DEBUG(logger, "replace ip in %s for %s", text.c_str(), domain.c_str());
  std::string result;
  for (std::string word : str::Split<StringVector>(text, " ")) {
    AXO_DEBUG(logger, "check ip %s", word.c_str());
    const size_t mark = std::min(word.find("ip4"), word.find("ip6"));
    if (!here.empty() && mark != std::string::npos && mark + 4 < word.size() &&
        source_addresses.contains(word.substr(mark + 4)))
      word.replace(mark, std::string::npos, (test::Const<test::Ip4>(here) ? "ip4:" : "ip6:") + here);
    result += word + " ";
  }
  return result;
}

// ---- Secondary name servers

namespace {

/// This panel's secondary name servers, and itself: it can be one of the old server's. One keeps the copy of a zone
/// that it has from there, and takes none from here until it has given that up. It gives up nothing else: no zone of
/// its own, no other master's copy.
class Secondaries {
 public:
  struct Secondary {
    std::unique_ptr<axo_client::Client> panel;
    std::string name;
  };

  /// The addresses are those at which this panel reaches the old server; without any, nobody is asked for anything.
  explicit Secondaries(const StringVector& old_server) : old_server_(str::Join(old_server, " ")) {
    if (old_server.empty()) return;
    secondaries_.push_back({std::make_unique<axo_client::Local>(Panel()), "this server"});
    const auto list = Panel().Query("func=slaveserver.byns");
    for (const auto& row : list.elems()) {
      auto panel = std::make_unique<axo_client::Remote>(row.Text("url"));
      panel->SetTimeout(Patience).UnavailableTimeout(Patience);
      panel->AddParam("authinfo", row.Text("username") + ":" + row.Text("password"));
      secondaries_.push_back({std::move(panel), row.Text("url")});
    }
  }

  /// Those that have given up their copy.
  std::vector<const Secondary*> Release(const std::string& zone) {
    std::vector<const Secondary*> released;
    secondaries_.remove_if([&](const Secondary& secondary) {
      try {
        secondary.panel->Query("func=domain.delete&tvodns_slave=on&elid=?&masterip=?", zone, old_server_);
        released.push_back(&secondary);
      } catch (const axo_err::Error& error) {
        if (error.type() == "missed") return false;
        AXO_LOG(logger, WARNING, "The copy of '%s' on %s stays: %s", zone.c_str(), secondary.name.c_str(),
                error.what());
        return error.type() == "client";  // it would hold up every other zone too
      }
      return false;
    });
    return released;
  }

  /// Has them copy the zone from the old server again.
  void GiveBack(const std::string& zone, const std::vector<const Secondary*>& released) const {
    for (const Secondary* secondary : released) {
      try {
        secondary->panel->Query("func=domain.edit&sok=ok&dtype=slave&name=?&masterip=?", zone,
                                str::CGetWord(old_server_));
      } catch (const axo_err::Error& error) {
        AXO_LOG(logger, WARNING, "The copy of '%s' on %s is gone: %s", zone.c_str(), secondary->name.c_str(),
                error.what());
      }
    }
  }

 private:
  const std::string old_server_;
  std::list<Secondary> secondaries_;
};

class MakeZone : public IAInternal {
 public:
  MakeZone(ImportCommonTools* owner, const std::shared_ptr<ImportStat>& stat, Session& ses, const StringMap& params,
           const std::string& name, const std::string& key, std::shared_ptr<Secondaries> secondaries)
      : IAInternal(owner, stat, ses, "domain.edit", params, "userimport",
                   params.contains("elid") ? "domain_delete" : "domain_create", name),
        key_(key),
        secondaries_(std::move(secondaries)) {}

 protected:
  void DoExecute() override {
    const auto released = secondaries_->Release(key_);
    try {
      IAInternal::DoExecute();
    } catch (const axo_err::Error&) {
      secondaries_->GiveBack(key_, released);
      throw;
    }
  }

 private:
  const std::string key_;
  const std::shared_ptr<Secondaries> secondaries_;
};

/// While the registrar vouches for the keys that a zone has on the other server, most resolvers take no answer from
/// here without them.
class TakeKeys : public IAInternal {
 public:
  TakeKeys(AbstractImporter* owner, Session& ses, const StringMap& zone, const std::string& name,
           std::function<axo_xml::Xml()> read)
      : IAInternal(owner, nullptr, ses, "dnssec.backup.resign", zone, "userimport", "domain_signed", name),
        read_(std::move(read)) {}

 protected:
  void DoExecute() override {
    const std::string zone = params_["domain"], param = "/doc/dnssec/list/elem/param",
                      known = param + "[@name='published' and .='on']";
    const auto here = Panel().Query("func=dnssec.backup.get&elid=?", zone).xml;
    const auto server = here.GetNode(param + "[@name='server']");
    if (!server) throw axo_err::Error("userimport", "dnssec_off");
    const auto there = read_();
    if (!there.GetNode("/doc/dnssec//elem[@elid='key']"))
      throw axo_err::Error("userimport", "key_missed", "dnssec.backup.get");
    // Those that it has here may do their work by now.
    if (here.GetNode(known) || (here.GetNode("/doc/dnssec[not(@notused)]") && !there.GetNode(known))) return;
    for (const auto& elem : there.GetNodes("/doc/dnssec//elem")) {
      StringMap piece = params_;
      piece["plid"] = zone;
      piece["elid"] = elem.GetProp("elid");
      for (auto field = elem.FirstChild(); field; field = field.Next())
        if (field.Name() == "param" && !backup2::NotFromBackups.contains(field.GetProp("name")))
          piece.emplace(field.GetProp("name"), field.Str());
      if (piece.contains("server")) piece["server"] = server.Str();  // each takes the other's keys
      Panel().Query("func=dnssec.backup.set", piece);
    }
    IAInternal::DoExecute();
  }

 private:
  const std::function<axo_xml::Xml()> read_;
};

}  // namespace

// ---- Zones

std::string ZoneId(const XmlNode& domain) {
  const std::string id = domain.Text("elid");
  return id.empty() ? InAscii(userimport::KeyOf(domain, "name")) : id;
}

void ImportAxo4Tools::PrepareDNS(Session& ses, axo_xml::XPath& domains, const StringSet& name_servers) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (domains.empty()) return;
  PlanZones(
      ses, domains, [&](const XmlNode& domain) { return InAscii(domain.Text("name")); },
      [&](const XmlNode& domain) {
        return NewZone(user_, domain, GetIpList(domain.Text("ip"), " "), Old, name_servers);
      });
}

void ImportAxo5Remote::PrepareDNS5(Session& ses, axo_xml::XPath& domains, const StringSet& name_servers) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  PlanZones(ses, domains, ZoneId, [&](const XmlNode& domain) {
    return NewZone(user_, domain, GetIpList(domain.Text("ip"), " "), Present, name_servers);
  });
}

void ImportCommonTools::PlanZones(Session& ses, const axo_xml::XPath& domains,
                                  const std::function<std::string(const XmlNode&)>& key_of,
                                  const std::function<StringMap(const XmlNode&)>& params_of) {
  const StringMap& known = GetLocalList("domain", "name", "user");
  const StringVector old_server = OldServer(ses);
  const auto secondaries = std::make_shared<Secondaries>(old_server);
  GetStatPtr("stat_20domain");
  kept_zones_.clear();
  signed_zones_.clear();
  // The upper ones first: nobody here takes a zone below one that is still the old server's.
  std::vector<XmlNode> ordered(domains.begin(), domains.end());
  std::ranges::stable_sort(ordered, {}, [&](const XmlNode& domain) { return std::ranges::count(key_of(domain), '.'); });
  for (const auto& domain : ordered) {
    const std::string key = key_of(domain), name = domain.Text("name");
    const auto here = known.find(key);
    const bool is_copy = here != known.end() && here->second.empty() && !old_server.empty() &&
                         Panel().Query("func=domain.edit&elid=?", key).value("dtype") == "slave";
    const bool is_kept = here != known.end() && here->second != user_ &&
                         Panel().Query("func=domain.edit&elid=?", key).value("kept") == "on";
    if (here != known.end() && !is_copy && !is_kept && here->second != user_) {
      PushError(axo_err::Error("userimport", "domain_alien", name));
      continue;
    }
    const bool is_own = here != known.end() && !is_copy && !is_kept;
    // Also of one that stays: its keys may have been left behind because this server didn't sign.
    if (const std::string status = domain.Text("dnssecstatus"); !status.empty() && status != "off")
      signed_zones_[key] = name;
    if (is_own && !replace_) {
      AXO_LOG(logger, WARNING, "domain '%s' already exists, skipping", name.c_str());
      ++GetStatPtr("stat_20domain")->skipped;
      kept_zones_.insert(key);
      continue;
    }
    StringMap params = params_of(domain);
    if (is_own) params["elid"] = key;
    params["su"] = user_;
    Plan(std::make_shared<MakeZone>(this, GetStatPtr("stat_20domain"), ses, params, name, key, secondaries));
  }
}

// ---- Records

void ImportCommonTools::GetLocalDNSKeyMap(std::map<std::string, StringSet>& keys) const {
  for (const auto& [name, owner] : GetLocalList("domain", "name", "user")) {
    if (owner != user_) continue;
    for (const auto& record : Panel().Query("func=domain.record&filter=off&elid=?", name).elems()) {
      const std::string key =
          DnsKey(record.Text("rtype_hidden"), record.Text("value"), userimport::KeyOf(record, "name"));
      AXO_DEBUG(logger, "added domain record key '%s'", key.c_str());
      keys[name].insert(key);
    }
  }
}

namespace {

/// A zone of this server while records for it are planned.
class Zone {
 public:
  explicit Zone(const std::string& name)
      : records_(Panel().Query("func=domain.record&filter=off&out=xml&elid=?", name).xml),
        addresses_(Panel().Query("func=domain.edit&out=xml&elid=?", name).xml.GetNode("/doc/ip")) {}

  std::string plid() const { return records_.GetRoot().Text("plid"); }
  bool Has(const std::string& which) const { return bool(records_.GetNode("/doc/elem[" + which + "]")); }
  /// Nobody takes these from now on. False if there are none.
  bool Keep(const std::string& which) const {
    for (const auto& record : records_.GetNodes("/doc/elem[" + which + "]")) record.SetProp("stays", "yes");
    return Has(which);
  }
  /// The keys of those that have not been taken before.
  StringVector Take(const std::string& which) const {
    StringVector keys;
    for (const auto& record : records_.GetNodes("/doc/elem[not(@stays) and (" + which + ")]")) {
      keys.push_back(record.Text("rkey"));
      record.Unlink();
    }
    return keys;
  }
  /// The address that takes the place of the other server's: nothing when this domain has none of that kind, and the
  /// same again when it doesn't tell any.
  std::string Address(const std::string& source, bool (*kind)(std::string&)) const {
    if (!addresses_) return source;
    for (std::string address : str::Split<StringVector>(addresses_.Str(), " "))
      if (kind(address)) return address;
    return {};
  }

 private:
  axo_xml::Xml records_;
  XmlNode addresses_;
};

/// The records of this panel that make way for one of the source.
std::string Replaced(const std::string& type, const XmlNode& record) {
  // An alias stands alone under its name. And where an address leads elsewhere, visitors and letters would come here by
  // one of the other kind.
  const std::string types = type == "a" || type == "aaaa" || type == "cname"
                                ? "(rtype='a' or rtype='aaaa' or rtype='cname')"
                                : "rtype=" + EscapePropValue(type);
  return types + " and name=" + EscapePropValue(record.Text("name"));
}

/// The one that is the same.
std::string Same(const std::string& type, const XmlNode& record) {
  const std::string target = record.Text(type == "a" || type == "aaaa" ? "ip" : type == "txt" ? "value" : "domain");
  const std::string key = record.Text("name") + " " + str::Upper(type) + " " + record.Text("priority") + " " + target;
  const std::string ttl = record.Text("ttl");
  return "rkey=" + EscapePropValue(key) + (ttl.empty() ? "" : " and ttl=" + EscapePropValue(ttl));
}

}  // namespace

void ImportCommonTools::PlanRecords(Session& ses, const axo_xml::XPath& records, const StringSet& source_addresses) {
  std::map<std::string, StringSet> keys;
  GetLocalDNSKeyMap(keys);
  std::map<std::string, Zone> zones;
  for (const auto& record : records) {
    if (!record.Parent().FindNode("name")) {
      AXO_LOG(logger, WARNING, "no domain name found for dns record");
      continue;
    }
    const std::string domain = InAscii(userimport::KeyOf(record.Parent(), "name")), type = record.Text("rtype");
    const std::string name = userimport::KeyOf(record, "name"), key = DnsKey(type, record.Text("value"), name);
    AXO_DEBUG(logger, "checking imported record, key '%s'", key.c_str());
    const auto known = keys.find(domain);
    if (known == keys.end()) {
      AXO_LOG(logger, WARNING, "local domain '%s' not found", domain.c_str());
      continue;
    }
    const Zone& zone = zones.try_emplace(domain, domain).first->second;

    // An address of the other server means this one now.
    const bool ip4 = type == "a";
    const auto address = record.FindNode("ip");
    if (address && (ip4 || type == "aaaa") && source_addresses.contains(address.Str())) {
      // Where a zone was here before, its names can lead elsewhere by now.
      const std::string same = "rtype=" + EscapePropValue(type) + " and name=" + EscapePropValue(record.Text("name"));
      if (kept_zones_.contains(domain) ? zone.Has(Replaced(type, record)) : zone.Keep(same)) continue;
      const std::string here = zone.Address(address.Str(), ip4 ? test::Ip4 : test::Ip6);
      if (here.empty()) continue;
      address.SetContent(here);
    }
    if (const auto value = record.FindNode("value"); type == "txt" && value)
      value.SetContent(str::Trim(ReplaceIps(value.Str(), domain, source_addresses)));

    // The mail domain's key is here, and signs by now.
    if (type == "txt" && name.find("._domainkey.") != std::string::npos && zone.Has(Replaced(type, record))) continue;

    // What stood in the user's zone before this import stays, also an alias, which stands alone under its name.
    const std::string same_name = "name=" + EscapePropValue(record.Text("name"));
    const bool takes_all = backup2::TakesWholeName(type);
    if (kept_zones_.contains(domain) && zone.Has(takes_all ? same_name : same_name + " and rtype='cname'")) continue;
    if (exclude_records_.contains(type) && !kept_zones_.contains(domain)) {
      if (!zone.Take(Same(type, record)).empty()) continue;
      AXO_DEBUG(logger, "find exclude record type %s", type.c_str());
      const std::string which =
          takes_all ? same_name : Replaced(type, record) + " or " + same_name + " and rtype='cname'";
      AXO_DEBUG(logger, "xpath ready %s", which.c_str());
      for (const std::string& rkey : zone.Take(which)) {
        AXO_DEBUG(logger, "record found");
        Call(ses, nullptr, "domain.record.delete", {{"sok", "ok"}, {"elid", rkey}, {"plid", zone.plid()}},
             "domainrecord_delete", rkey);
      }
      known->second.erase(key);
    }
    if (known->second.contains(key)) {
      AXO_DEBUG(logger, "-- imported record intersects with existing '%s', skipping", key.c_str());
      continue;
    }
    AXO_DEBUG(logger, "-- imported record suitable, ip : %s", record.Text("ip").c_str());
    StringMap params;  // newer types have fields of their own
    userimport::FillParamsMap(record, params, "id,elid,plid,plname,title,rkey", false);
    for (const char* field : {"name", "ip", "domain", "priority", "srvdomain", "weight", "port", "value"})
      params[field] = record.Text(field);
    params["sok"] = "ok";
    params["plid"] = domain;
    params["rtype"] = type;
    Call(ses, nullptr, "domain.record.edit", params, "domainrecord_create", name + " " + type + " " + name);
  }
}

void ImportAxo5Remote::ImportDNSRecords5(Session& ses, axo_xml::XPath& records, const StringSet& source_addresses) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  PlanRecords(ses, records, source_addresses);
  for (const auto& [zone, name] : signed_zones_)
    Plan(std::make_shared<TakeKeys>(this, ses, StringMap{{"domain", zone}, {"su", user_}}, name, [this, zone] {
      return userimport::RemoteQuery(url_, user_auth_id_, "func=dnssec.backup.get&elid=" + str::url::Encode(zone));
    }));
}

namespace {

/// For each type of record: how this version's form calls what the previous one has in `addr`, and which of the other
/// fields there are.
struct OldRecord {
  const char* target;
  StringMap fields = {};  // by their old names
};
const std::map<std::string, OldRecord> OldRecords = {
    {"a", {"ip"}},
    {"aaaa", {"ip"}},
    {"ns", {"domain"}},
    {"ptr", {"domain"}},
    {"dname", {"domain"}},
    {"cname", {"domain"}},
    {"mx", {"domain", {{"prio", "priority"}}}},
    {"srv", {"srvdomain", {{"prio", "priority"}, {"wght", "weight"}, {"port", "port"}}}},
    {"txt", {"value"}},
};

/// Appends the record as this version writes it.
void Translate(const XmlNode& record, const XmlNode& zone) {
  const std::string type = str::Lower(record.Text("sdtype")), domain = zone.Text("name");
  std::string name = record.Text("name");
  const auto known = OldRecords.find(type);
  if (type.empty() || name.empty() || known == OldRecords.end()) {
    if (type.empty())
      AXO_LOG(logger, WARNING, "empty record type, domain '%s'", domain.c_str());
    else if (name.empty())
      AXO_LOG(logger, WARNING, "empty record name, domain '%s'", domain.c_str());
    else
      AXO_LOG(logger, WARNING, "unknown record type '%s', skipping", type.c_str());
    return;
  }
  if (name == "@")
    name = domain + ".";
  else if (!name.ends_with('.'))
    name += "." + domain + ".";
  const auto translated = zone.AppendChild("record");
  translated.AppendChild("name", InAscii(name));  // as this server lists its own
  translated.AppendChild("rtype", type);
  translated.AppendChild(known->second.target, record.Text("addr"));
  for (const auto& [old_name, field] : known->second.fields) translated.AppendChild(field, record.Text(old_name));
}

}  // namespace

void ImportAxo4Tools::ImportDNSRecords(Session& ses, axo_xml::XPath& records, const std::string& source_addresses) {
  AXO_DEBUG(logger, "domain_ips %s", source_addresses.c_str());
  const axo_xml::Xml translated;
  XmlNode source, zone;
  for (const auto& record : records) {
    if (!source || !(source == record.Parent())) {
      source = record.Parent();
      zone = translated.GetRoot().AppendChild("elem");
      zone.AppendChild("name", source.Text("name"));
    }
    Translate(record, zone);
  }
  PlanRecords(ses, translated.GetNodes("/doc/elem/record"), str::Split<StringSet>(source_addresses, " "));
}

}  // namespace tvopriv_action_userimport
