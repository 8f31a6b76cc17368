// The page "Firewall".
#include <core/firewall/netstat.h>
#include <core/firewall/rules.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stddb.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/network.h>

#include <algorithm>

namespace tvopriv_action_firewall {
namespace {

axo_log::Module logger("firewall", "panvera");

using firewall::Rules;
using tvo_api::GetDb;
using tvo_api::Session;

/// Rules act in the order of their keys.
class RuleTable : public axo_db::IdTable {
 public:
  RuleTable()
      : IdTable("firewall"),
        Action(this, "action", 8),
        Proto(this, "proto", 8),
        Port(this, "port", 16),
        Source(this, "src_ip", 64) {}

  axo_db::StringField Action;
  axo_db::StringField Proto;
  axo_db::StringField Port;
  axo_db::StringField Source;
};

constexpr char Stranger[] = "198.51.100.1";
constexpr char AllRules[] = "SELECT id, action, proto, port, src_ip FROM firewall ORDER BY id";

/// All but those that go. Other changes wait from here until the request ends.
Rules RulesForUpdate(const StringVector& going = {}) {
  Rules rules;
  for (auto row = GetDb()->Query(GetDb()->ForUpdate(AllRules)); !row->Eof(); row->Next()) {
    if (std::ranges::count(going, row->AsString("id"))) continue;
    rules.push_back({row->AsString("action"), row->AsString("proto"), row->AsString("port"), row->AsString("src_ip")});
  }
  return rules;
}

void RefuseLockout(const Session& ses, const Rules& before, const Rules& after) {
  std::string address = ses.Has("_coretest") ? ses.Param("_local_ip") : ses.conn.env("REMOTE_ADDR");
  if (address.starts_with("::ffff:") && address.find('.') != std::string::npos) address.erase(0, 7);
  if (!test::Ip(address)) return;
  const axo_net::Ip caller(address);
  const long asked = str::Int(ses.conn.env("SERVER_PORT"));  // none for a request that came another way
  for (const long port : asked ? std::set<long>{asked} : tvo_api::PanelPorts())
    if (LetsIn(before, caller, port) && !LetsIn(after, caller, port))
      throw axo_err::Error("firewall", "lockout", address);
}

/// Puts the table's rules in force after a change of it.
void Enforce(const Session& ses, const Rules& before, const StringVector& going = {}) {
  const Rules after = RulesForUpdate(going);
  RefuseLockout(ses, before, after);
  tvo_api::NoteUnfinished(firewall::NoteKind, "rules");
  firewall::Apply(after);
}

/// Whoever denies the rest forgets a port easily, and hears of it when letters have gone back for days.
void TellClosed(Session& ses, const Rules& before, const Rules& after) {
  static const std::set<long> known = {21, 22, 25, 53, 80, 110, 143, 443, 465, 587, 993, 995};
  const axo_net::Ip stranger(Stranger);
  tvo_netstat::NetSrv servers;
  servers.GetSrv();
  std::map<long, std::string> closed;
  for (const auto& [program, params] : servers.GetParam())
    for (std::string address : str::Words(params.at("ip"))) {
      const long port = str::Int(str::RGetWord(address, ':'));
      if ((known.contains(port) || program == "sshd") && !address.starts_with("127.") && address != "::1" &&
          LetsIn(before, stranger, port) && !LetsIn(after, stranger, port))
        closed[port] = program;
    }
  std::string ports;
  for (const auto& [port, program] : closed) str::inpl::Append(ports, str::Str(port) + " (" + program + ")", ", ");
  if (!ports.empty()) ses.NewBanner("firewall_closed", Session::Banner::Warning).SetParam("ports", ports);
}

/// A new rule stands behind all others, and mostly the last one denies the rest.
void TellUseless(Session& ses, const firewall::Rule& rule, const Rules& rules) {
  const axo_net::Ip client = axo_net::IpRange(rule.src_ip.empty() ? Stranger : rule.src_ip).first;
  if (rule.action == "allow" && (rule.proto == "tcp" || rule.proto == "any") &&
      !LetsIn(rules, client, std::max(1l, str::Int(rule.port))))
    ses.NewBanner("firewall_useless", Session::Banner::Warning);
}

class ActionFirewall : public tvo_api::StdListAction {
 public:
  ActionFirewall() : StdListAction("firewall", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    for (auto row = GetDb()->Query(AllRules); !row->Eof(); row->Next()) {
      ses.NewElem();
      for (const char* column : {"id", "action", "proto", "port", "src_ip"})
        ses.AddChildNode(column, row->AsString(std::string(column)));
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    ses.NewSelect("action");
    for (const char* action : {"deny", "allow"}) ses.AddChildNode("msg", action);
    ses.NewSelect("proto");
    for (const char* proto : {"any", "tcp", "udp", "icmp"}) ses.AddChildNode("msg", proto);
    if (elid.empty()) return;
    const auto row = GetDb()->Get<RuleTable>(elid);
    ses.NewNode("action", row->Action);
    ses.NewNode("proto", row->Proto);
    ses.NewNode("port", row->Port);
    ses.NewNode("src_ip", row->Source);
  }

  void New(Session& ses) const override { Set(ses, ""); }

  void Set(Session& ses, const std::string& elid) const override {
    // To pass over these would make another rule than the caller meant.
    for (const char* param : {"src_net", "deny_ips", "allow_ips", "ip", "src", "source", "address"})
      if (!ses.Param(param).empty()) throw axo_err::Value(param, ses.Param(param));
    const Rules before = RulesForUpdate();
    const auto row = GetDb()->Get<RuleTable>();
    elid.empty() ? row->New() : row->AssertForUpdate(elid);
    const auto value = [&](const axo_db::Field& field) {
      return ses.Has(field.info().name) ? ses.Param(field.info().name) : field.AsString();
    };
    const auto rule = firewall::Checked({value(row->Action), value(row->Proto), value(row->Port), value(row->Source)});
    // A script that means one address would shut out everybody, by SSH too, when its variable is empty.
    if (rule.port.empty() && !ses.Has("port") && ses.Has("src_ip") && str::Trim(ses.Param("src_ip")).empty())
      throw axo_err::Value("src_ip", "");
    row->Action = rule.action;
    row->Proto = rule.proto;
    row->Port = rule.port;
    row->Source = rule.src_ip;
    row->Post();
    Enforce(ses, before);
    if (rule.action == "deny" && rule.port.empty() && rule.src_ip.empty()) TellClosed(ses, before, RulesForUpdate());
    TellUseless(ses, rule, RulesForUpdate());
    if (elid.empty()) ses.NewNode("id", row->Id.AsString());
  }

  void Del(Session& ses, const std::string& elid) const override {
    const Rules before = RulesForUpdate();
    const auto row = GetDb()->Get<RuleTable>();
    if (!row->FindForUpdate(elid)) return;
    row->Delete();
    // Of several that go together, one may let the caller in whom the next shuts out.
    StringVector going;
    axo_session::SplitElid(ses.Param("elids"), going);
    Enforce(ses, before, going);
  }
};

TVO_MODULE(firewall, "tvodb") {
  GetDb()->Register<RuleTable>();
  new ActionFirewall;
  tvo_api::OnUnfinished(firewall::NoteKind, [](const std::string&, StringMap) { firewall::Apply(RulesForUpdate()); });

  // A new version can write them otherwise, and without systemd nobody else loads them after a boot.
  if (GetDb()->Query(AllRules)->Eof()) return;
  try {
    firewall::Apply(RulesForUpdate());
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "The firewall's rules are not in force: %s", error.what());
  }
}

}  // namespace
}  // namespace tvopriv_action_firewall
