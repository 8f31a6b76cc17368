/*
 * Turns a list of rules into an nftables script, loads that into the kernel and keeps it in a file
 * for the next boot. Line pastes the fields into the script as they are, so rules have to pass
 * Checked before they come to Apply. Apply sets up its rollback first, then loads the script, and
 * last sees to the systemd units. LetsIn doesn't ask the kernel: it walks the same list in the
 * same order, and has to change along with Line.
 */
#include <core/firewall/rules.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>

namespace firewall {
namespace {

constexpr char RulesFile[] = "etc/panvera_firewall.nft";
constexpr char Unit[] = "panvera-firewall.service";
const std::string UnitFolder = "/etc/systemd/system/";

// "1000-2000" gives {1000, 2000} and "22" gives {22, 22}, so callers treat a single port as a
// range of one.
std::pair<long, long> PortRange(const std::string& text) {
  return {str::Int(text), str::Int(str::CRGetWord(text, '-'))};
}

std::string CheckedPort(const std::string& given) {
  const std::string text = str::Replace(given, ":", "-");
  const auto [first, last] = PortRange(text);
  const std::string range = str::Str(first) + "-" + str::Str(last);
  // The numbers are written out again and compared with the text, so "1 accept" fails instead of
  // reaching the script. "80:90" has become "80-90" by now, and "22-22" ends as "22".
  if ((text != str::Str(first) && text != range) || first < 1 || last < first || last > 65535)
    throw axo_err::Value("port", given);
  return first == last ? str::Str(first) : range;
}

// What is returned is printed from the parsed address or network, not copied from the input.
std::string CheckedSource(const std::string& given) {
  std::string text = given;
  if (test::Ip(text)) return axo_net::Ip(text).Str();
  if (!test::Net(text)) throw axo_err::Value("src_ip", given);
  const axo_net::IpRange network(text);
  return network.first.Str() + "/" + str::Str(network.prefix);
}

/// FTP moves files over ports of its own, which the set-ups of its servers name.
bool LetsFtpIn(const Rule& rule) {
  // A range counts as well: "20-30" covers 21, and "any" includes tcp.
  const auto [first, last] = PortRange(rule.port);
  return rule.action == "allow" && rule.proto != "udp" && first <= 21 && 21 <= last;
}

std::string Line(const Rule& rule, const std::string& port_field) {
  std::string line = "    ";
  if (!rule.src_ip.empty())
    line += (rule.src_ip.find(':') == std::string::npos ? "ip saddr " : "ip6 saddr ") + rule.src_ip + " ";
  if (rule.proto == "icmp") {
    line += "meta l4proto { 1, 58 } ";  // of both families; the names would need /etc/protocols
  } else if (rule.proto != "any") {
    line += "meta l4proto " + rule.proto + " ";
  } else if (!rule.port.empty()) {
    // With a port, "any" means tcp and udp. Without one no protocol is named, and the rule holds
    // for ICMP and the rest too.
    line += "meta l4proto { tcp, udp } ";
  }
  if (!rule.port.empty()) line += port_field + " " + rule.port + " ";
  return line + (rule.action == "allow" ? "accept\n" : "drop\n");
}

std::string FromTemplate(const std::string& name, const StringMap& values) {
  return str::Replace(axo_file::Read("etc/templates/firewall/" + name), values);
}

std::string Script(const Rules& rules) {
  std::string own, published;
  for (const auto& rule : rules) {
    own += Line(rule, "th dport");
    // Directly behind its rule and with the same source, so that an earlier deny still wins. It
    // isn't added to the published ports: a container there may use one from this range.
    if (LetsFtpIn(rule)) own += Line({"allow", "tcp", "49152-65534", rule.src_ip}, "th dport");
    // Address translation has already replaced the port in the packet, so this compares the one
    // the client asked for.
    published += Line(rule, "ct original proto-dst");
  }
  return FromTemplate("rules.nft", {{"@RULES@\n", own}, {"@PUBLISHED@\n", published}});
}

void Run(const StringVector& argv, const std::string& input = {}) {
  axo_proc::Execute tool(argv, axo_proc::Execute::InPipe | axo_proc::Execute::OutAndErr);
  tool.In() << input;
  // The end of the input is what tells "nft -f -" that the script is complete; without it both
  // sides would wait.
  tool.CloseIn();
  const std::string words = tool.Str();
  if (tool.Result() != 0) throw axo_err::Error("firewall", "refused", str::Trim(words));
}

std::string Nft() {
  const std::string path = axo_file::GetFullPath("nft");
  if (path.empty()) throw axo_err::Error("firewall", "nonft");
  return path;
}

/// The kernel takes all of a script or nothing, and needs no room on the disk for it. The file follows by renaming: a
/// boot never finds half of it.
void Load(const std::string& script) {
  // A script that nft refuses throws here, before the file is touched.
  Run({Nft(), "-f", "-"}, script);
  axo_file::Replace(RulesFile, script);
}

class RestoreRules : public axo_job::SafeJob {
 public:
  explicit RestoreRules(std::string former) : former_(std::move(former)) {}

 private:
  // Loading the former script can fail too. Then a note is kept, unless a repair is already
  // running, and the error is passed on.
  void onRollback() override try { Load(former_); } catch (const axo_err::Error&) {
    // On a full disk the next boot would load what no page shows.
    if (!tvo_api::IsRepairing()) tvo_api::KeepUnfinished({NoteKind});
    throw;
  }

  const std::string former_;
};

void LoadAtBoot() {
  // This folder exists only where systemd runs the system; elsewhere there is no unit to set up.
  if (!axo_file::Exists("/run/systemd/system")) return;
  // RulesFile is relative to the panel's folder, and a unit needs the full path.
  const StringMap values = {{"@NFT@", Nft()}, {"@FILE@", axo_file::ConcatPath(axo_file::GetCurrentDir(), RulesFile)}};
  const std::string unit = FromTemplate(Unit, values), flush = FromTemplate("nftables.conf", values);
  const std::string flush_file = UnitFolder + "nftables.service.d/panvera.conf";
  // Only if both files and the link of the enabled unit are in place is there nothing to do. A
  // change in a template or another path of nft writes them anew.
  if (axo_file::ReadE(UnitFolder + Unit) == unit && axo_file::ReadE(flush_file) == flush &&
      axo_file::Exists(UnitFolder + "multi-user.target.wants/" + Unit))
    return;
  // These stay after a rollback: they load whatever rules hold then.
  const axo_file::Attrs file(0644), folder(0755);
  axo_file::MkDir(UnitFolder + "nftables.service.d", &folder);
  axo_file::Replace(flush_file, flush, &file);
  axo_file::Replace(UnitFolder + Unit, unit, &file);
  // Comes last, because systemctl needs the unit's file to enable it.
  Run({"systemctl", "enable", Unit});
}

}  // namespace

Rule Checked(Rule rule) {
  for (auto* field : {&rule.action, &rule.proto, &rule.port, &rule.src_ip}) str::inpl::Trim(*field);
  if (rule.action != "allow" && rule.action != "deny") throw axo_err::Value("action", rule.action);
  if (!StringSet{"tcp", "udp", "icmp", "any"}.contains(rule.proto)) throw axo_err::Value("proto", rule.proto);
  if (!rule.port.empty()) {
    if (rule.proto == "icmp") throw axo_err::Value("port", rule.port);
    rule.port = CheckedPort(rule.port);
  }
  // "any" and an empty source both become "", which Line and LetsIn take for everybody.
  rule.src_ip = rule.src_ip.empty() || rule.src_ip == "any" ? "" : CheckedSource(rule.src_ip);
  return rule;
}

bool LetsIn(const Rules& rules, const axo_net::Ip& client, long port) {
  if (axo_net::IpRange("127.0.0.0/8").Has(client) || client == axo_net::Ip("::1")) return true;
  for (const auto& rule : rules) {
    const auto [first, last] = PortRange(rule.port);
    // Rules for udp and icmp are passed over, since the question is about TCP. An empty port is
    // tested before the numbers, which mean nothing then.
    if ((rule.proto == "tcp" || rule.proto == "any") && (rule.port.empty() || (first <= port && port <= last)) &&
        (rule.src_ip.empty() || axo_net::IpRange(rule.src_ip).Has(client)))
      return rule.action == "allow";
  }
  return true;
}

void Apply(const Rules& rules) {
  // Before the first change there is no file, and the script without rules stands for the former
  // state.
  const std::string former = axo_file::Exists(RulesFile) ? axo_file::Read(RulesFile) : Script({});
  // Has to come before Load: a failure after the kernel took the new script must find the way back
  // prepared.
  new RestoreRules(former);
  Load(Script(rules));
  LoadAtBoot();
}

}  // namespace firewall
