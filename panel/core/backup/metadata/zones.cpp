#include <backup_common/kit/arrival.h>
#include <core/backup/metadata/kinds.h>
#include <core/dns/action_domain.h>
#include <core/dns/event_dns.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>

#include <algorithm>
#include <functional>
#include <map>

// What belongs to a zone: its records, and its keys.
namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

/// A mail domain's key or policy. These texts are never deleted but for another one at their name.
bool IsMailText(const std::string& key) {
  return key.find("v=DKIM1") != std::string::npos || key.find("v=DMARC1") != std::string::npos;
}

class DomainRecordSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    if (IsMailText(elid) && IsMadeByMail(Column("name"), elid)) return node;
    return BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
  }

 private:
  /// Whether the mail domain writes this record, and so makes it again. A policy can be the owner's own.
  bool IsMadeByMail(std::string name, const std::string& key) {
    if (name.ends_with('.')) name.pop_back();
    const bool policy = name.starts_with("_dmarc.");
    const std::string selector = str::GetWord(name, policy ? "_dmarc." : "._domainkey.");  // it may have dots
    const Xml domain = query.Call("emaildomain.edit", {{"elid", name}});
    return policy ? Text(domain, "/doc/dmarc") == "on" && key.ends_with("  " + axo_cf::GetParam("DefaultDMARC"))
                  : Text(domain, "/doc/dkim") == "on" &&
                        str::Lower(Text(domain, "/doc/dkim_selector")) == str::Lower(selector);
  }
};

/// Makes the zone's records those of the document, or adds those for which it has nothing.
class DomainRecordRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;

  void RestoreList(const std::string& elid, const std::string& plid, XmlNode list,
                   backup2::BackupReport& report) override {
    const Xml present = query.Call(func, {{"plid", plid}, {"elid", elid}, {"p_disable", "on"}});
    const std::string parent = Text(present, "/doc/plid");
    PointHere(list);
    const bool keeps = list.GetProp("onlymissing") == "yes";
    if (keeps) DropAnswered(present, list, report);
    const auto superfluous = keeps ? std::vector<XmlNode>() : Superfluous(present, list);

    Children now, later, last;
    for (auto record = list.FirstChild(); record; record = record.Next()) {
      if (!record.IsNode()) continue;
      Children& place = IsLate(record) || IsInTheWay(superfluous, record) ? later
                        : ParamText(record, "rtype") == "ds"              ? last  // behind its name servers
                                                                          : now;
      place.emplace_back(record, GetRestorer(query, record.GetProp("name")));
    }
    std::ranges::stable_sort(now, SortRecordType);
    const auto restore = [&](const Children& records) {
      for (const auto& [record, restorer] : records) {
        const std::string key = record.GetProp("elid");
        restorer->RestoreElem(key, parent, record, RestoreObjectExist(present, key), report);
      }
    };
    restore(now);
    for (const auto& row : superfluous)
      query.Call(func + ".delete", {{"elid", axo_session::AppendElid("", row.Text("rkey"))}, {"plid", parent}});
    restore(later);
    restore(last);
  }

 private:
  /// Converters mark what can't stand beside the records that the panel makes by itself.
  static bool IsLate(const XmlNode& record) { return record.GetProp("restoreafterdelete") == "yes"; }

  /// Rows that the document doesn't have. A zone from another panel comes without name servers, and keeps this one's.
  static std::vector<XmlNode> Superfluous(const Xml& present, const XmlNode& list) {
    StringSet keys, names, mail_names, served;
    for (auto record = list.FirstChild(); record; record = record.Next()) {
      if (!record.IsNode()) continue;
      keys.insert(record.GetProp("elid"));
      names.insert(ParamText(record, "name"));
      if (ParamText(record, "rtype") == "ns") served.insert(ParamText(record, "name"));
      if (IsMailText(record.GetProp("elid"))) mail_names.insert(ParamText(record, "name"));
    }
    std::vector<XmlNode> rows;
    for (const auto& row : present.GetNodes("/doc/elem")) {
      const std::string key = row.Text("rkey"), name = row.Text("name");
      if (keys.contains(key) || (IsMailText(key) && !mail_names.contains(name))) continue;
      if (!names.contains(name) && tvopriv_event_dns::HasAutoRecords(str::CGetWord(key))) continue;
      if (row.Text("rtype") != "ns" || served.contains(name)) rows.push_back(row);
    }
    return rows;
  }

  /// What a record is about. Texts at one name differ in that: "v=spf1 a", "v=DMARC1;p=none". And what is served at
  /// one kind of address needn't be at the other.
  static std::string Subject(const std::string& type, const std::string& text) {
    if (type == "txt") return type + " " + text.substr(0, text.find_first_of(" ;"));
    return type == "aaaa" ? "a" : type;
  }

  /// Takes out of the document what the zone has its own word for, and tells of mail that went to others.
  static void DropAnswered(const Xml& present, const XmlNode& list, backup2::BackupReport& report) {
    std::map<std::string, StringSet> here;  // subjects by name
    for (const auto& row : present.GetNodes("/doc/elem"))
      here[row.Text("name")].insert(Subject(row.Text("rtype"), row.Text("value")));
    for (auto record = list.FirstChild(), next = record; record; record = next) {
      next = record.Next();
      if (!record.IsNode()) continue;
      const std::string name = ParamText(record, "name"), type = ParamText(record, "rtype");
      const StringSet& known = here[name];
      const bool answered = known.contains(Subject(type, ParamText(record, "value"))) || known.contains("cname") ||
                            (backup2::TakesWholeName(type) && !known.empty());
      if (!answered && !type.empty()) continue;
      const std::string key = record.GetProp("elid");
      if (type == "mx" && !("." + ParamText(record, "domain")).ends_with("." + name) &&
          !RestoreObjectExist(present, key))
        AddError(report, key, "domain.record", "backup2_unread");
      record.Unlink();
    }
  }

  /// An alias stands alone at its name.
  static bool IsInTheWay(const std::vector<XmlNode>& rows, const XmlNode& record) {
    return std::ranges::any_of(rows, [&](const XmlNode& row) {
      return row.Text("name") == ParamText(record, "name") &&
             (row.Text("rtype") == "cname" || ParamText(record, "rtype") == "cname");
    });
  }

  /// What can take the place of an address; nothing when it stays.
  using Successors = std::function<StringVector(const std::string& address)>;

  /// Records with an address of the server that made the backup get that of this server which a site or a mail domain
  /// gets in its place. Without any they go: they would lead back there.
  static void PointHere(const XmlNode& list) {
    const XmlNode saved = list.Parent().Parent().Parent().FindNode("ipaddrs");
    if (!saved) return;
    StringSet gone;
    for (auto digest = saved.FirstChild(); digest; digest = digest.Next()) gone.insert(digest.Str());
    const StringSet present = GetHashedIps();
    if (present.empty()) return;
    for (const auto& digest : present) gone.erase(digest);

    const StringVector addresses = tvopriv_event_dns::ServerAddresses();
    const Successors successors = [&](const std::string& address) {
      const std::string now = tvo_api::PublicAddress(address);  // named since then
      if (now != address) return StringVector{now};
      return gone.contains(AddressDigest(address)) ? addresses : StringVector();
    };
    StringSet used;
    for (auto record = list.FirstChild(); record; record = record.Next())
      if (record.IsNode()) used.insert(record.GetProp("elid"));
    for (auto record = list.FirstChild(), next = record; record; record = next) {
      next = record.Next();
      if (!record.IsNode() || IsLate(record)) continue;
      const std::string type = ParamText(record, "rtype");
      if (type == "txt") PointSpfHere(record, successors);
      const auto ip = GetElemParam(record, "ip");
      if ((type != "a" && type != "aaaa") || !ip) continue;
      const StringVector places = successors(ip.Str());
      if (places.empty()) continue;
      const std::string key = record.GetProp("elid");
      const auto here = std::ranges::find_if(places, [&](const std::string& address) {
        return str::Lower(tvopriv_action_dns::AddressType(address)) == type && used.insert(KeyFor(key, address)).second;
      });
      if (here == places.end()) {
        record.Unlink();
      } else {
        record.SetProp("elid", KeyFor(key, *here));
        ip.SetContent(*here);
      }
    }
  }

  /// Whoever gets the old server's address next must not send mail for the domain.
  static void PointSpfHere(const XmlNode& record, const Successors& successors) {
    using tvopriv_action_dns::AddressType;
    const auto value = GetElemParam(record, "value");
    const std::string saved = value ? value.Str() : "", key = record.GetProp("elid");
    const std::string moved = tvopriv_action_dns::MoveSpf(saved, [&](const std::string& address) {
      const StringVector places = successors(address);
      if (places.empty()) return address;
      const auto here = std::ranges::find(places, AddressType(address), AddressType);
      return here == places.end() ? "" : *here;
    });
    if (moved == saved || !key.ends_with(saved)) return;
    value.SetContent(moved);
    record.SetProp("elid", key.substr(0, key.size() - saved.size()) + moved);
  }

  /// The key of an address record is "NAME TYPE  ADDRESS".
  static std::string KeyFor(const std::string& key, const std::string& address) {
    std::string rest = key;
    const std::string name = str::GetWord(rest), type = str::GetWord(rest);
    str::GetWord(rest);
    return rest.empty() ? name + " " + type + "  " + address : key;
  }
};

/// A signed zone's keys. The panel gives them as a list of its own.
class DomainDnssecSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string&, XmlNode node) override {
    Attempt([&] {
      const Xml reply = query.Read("dnssec.backup.get", {{"elid", elid}});
      const XmlNode list = reply.GetNode("/doc/dnssec[not(@notused='yes')]/list[elem]");
      if (!list) return;
      AddParam(list.AppendChild("elem").SetProp("name", "dnssec.backup.resign").SetProp("elid", elid), "domain", elid);
      node.AppendChild(list);
    });
  }
};

/// Keys come back only where zones are signed the same way, and not in place of others that do their work.
class DomainDnssecRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;

  void RestoreList(const std::string& elid, const std::string&, XmlNode list, backup2::BackupReport& report) override {
    BaseRestorer::RestoreList(elid, list.Parent().GetProp("plid"), list, report);
  }

  bool RestoreElem(const std::string& elid, const std::string&, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    const std::string zone = elem.Parent().GetProp("plid");
    if (elid == "settings") return false;
    if (elid == "params") {
      const Xml present = query.Call("dnssec.backup.get", {{"elid", zone}});
      if (IsSigned(present, elem) || !FitsHere(present, zone, elem, report)) return false;
    }
    return BaseRestorer::RestoreElem(elid, zone, elem, true, report);
  }

 private:
  /// Whether the zone has keys that can stay: the registrar doesn't know the saved ones, or knows these.
  static bool IsSigned(const Xml& present, const XmlNode& saved) {
    return present.GetNode("/doc/dnssec[not(@notused='yes')]") &&
           (ParamText(saved, "published") != "on" ||
            Text(present, std::string(Params) + "[@name='published']") == "on");
  }

  static bool FitsHere(const Xml& present, const std::string& zone, const XmlNode& saved,
                       backup2::BackupReport& report) {
    const auto refuse = [&](const std::string& reason, const StringMap& params) {
      if (!params.empty()) AddError(report, zone, "dnssec", "backup2_dnssec_" + reason, params);
      return params.empty();
    };
    if (Text(Query().Call("dnsparam"), "/doc/usednssec") != "on") return refuse("disabled", Settings(saved));

    const std::string params = Params, server = Text(present, params + "[@name='server']"),
                      old = ParamText(saved, "server");
    if (server != old) return refuse("mismatch_server", {{"curserver", server}, {"oldserver", old}});
    for (const auto& setting : present.GetNodes(params + "[starts-with(@name, 'settings_')]"))
      if (setting.Str() != ParamText(saved, setting.GetProp("name"))) return refuse("mismatch_param", Settings(saved));
    return true;
  }

  static constexpr char Params[] = "/doc/dnssec/list/elem[@elid='params']/param";

  static StringMap Settings(const XmlNode& saved) {
    const std::string prefix = "settings_";
    StringMap settings;
    for (auto param = saved.FirstChild(); param; param = param.Next())
      if (const std::string name = param.IsNode() ? param.GetProp("name") : ""; name.starts_with(prefix))
        settings[name.substr(prefix.size())] = param.Str();
    return settings;
  }
};

class OwnerlessZonesSaver : public BaseSaver {
 public:
  explicit OwnerlessZonesSaver(Query& run) : BaseSaver(run, "domain") {
    which = std::string("[user='") + tvopriv_action_dns::NoOwner + "' and dtype='master']";
  }
};

}  // namespace

void SaveOwnerlessZones(Query& query, const XmlNode& root) {
  OwnerlessZonesSaver(query).SaveList("", "", root);
}

void AddZones(Kinds& kinds) {
  kinds.savers["domain.record"] = Make<DomainRecordSaver, DummySaver>;
  kinds.savers["domain.dnssecinfo"] = Make<DomainDnssecSaver, DummySaver>;
  kinds.restorers["domain.record"] = Make<DomainRecordRestorer, DummyRestorer>;
  kinds.restorers["dnssec.backup.set"] = Make<DomainDnssecRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
