/*
 * Manages the keys of zones in PowerDNS through its command line tool. The server signs by itself,
 * so no signed file is made here: a key is added, looked up in the output of "show-zone" and
 * recorded in the panel with its DNSKEY and DS records. The constructor picks the tool's name by
 * the server's version, and each later command is built by Command. Steps that must succeed go
 * through Must, which logs the tool's output and throws.
 */
#include <dns/tools/tvodns_dnssec.h>
#include <libaxo/axotest.h>

#include <algorithm>

namespace {

/// A key as "show-zone" has it:
///
///   ID = 1 (KSK), flags = 257, tag = 4711, algo = 13, bits = 256<TAB>  Active<TAB> Published  ( ECDSAP256SHA256 )
///   KSK DNSKEY = example.com. IN DNSKEY 257 3 13 ... ; ( ECDSAP256SHA256 )
///   DS = example.com. IN DS 4711 13 2 ... ; ( SHA256 digest )
struct ListedKey {
  std::string id, tag, type;
  bool active = false;
  StringVector records;  // the DNSKEY, then the DS records; none of a ZSK
};

ListedKey ReadKeyLine(std::string line) {
  ListedKey key;
  // Takes the part before the first tab and leaves the key's state in the line for later.
  const auto attributes = str::Split<StringVector>(str::GetWord(line, '\t'), ",");
  for (std::string rest : attributes) {
    const std::string name = str::Trim(str::GetWord(rest, '='));
    const std::string value = str::GetWord(str::inpl::Trim(rest));
    if (name == "tag") key.tag = value;
    if (name != "ID") continue;
    key.id = value;
    // From "ID = 1 (KSK)" the value is "1" and the rest "(KSK)", which becomes "ksk", as DnssecKey
    // spells it.
    key.type = str::Lower(str::Replace(rest, {{"(", ""}, {")", ""}}));
  }
  if (key.type != "ksk" && key.type != "zsk" && key.type != "csk")
    throw axo_err::Error("unknown_dnskey_record_type", key.type);
  // Before version 4 it is "Active: 1".
  const std::string state = str::GetWord(str::inpl::Trim(line));
  key.active = state == "Active" || (state == "Active:" && line.starts_with('1'));
  return key;
}

// Nothing counts before the line "keys:". After it an ID line opens a key and an empty line closes
// it; other lines outside a key are ignored.
std::vector<ListedKey> ReadListing(std::string listing) {
  std::vector<ListedKey> keys;
  bool in_keys = false, in_key = false;
  while (!listing.empty()) {
    std::string line = str::Trim(str::GetWord(listing, '\n'));
    if (!in_keys || line.empty()) {
      in_keys = in_keys || line == "keys:";
      in_key = false;
    } else if (line.starts_with("ID")) {
      keys.push_back(ReadKeyLine(line));
      in_key = true;
    } else if (in_key) {
      // Drops the label, "KSK DNSKEY" or "DS", up to the first equals sign. Those that pad the
      // key's data come later and stay.
      str::GetWord(line, '=');
      keys.back().records.push_back(line);
    }
  }
  return keys;
}

/// A key that is alone of its kind is listed as serving for both.
std::string Role(const ListedKey& listed, const DnssecKey& key) {
  if (listed.type != "csk") return listed.type;
  // Flags 257 mark a key signing key and 256 a zone signing one. Without a record the flags are
  // empty, which is an error as well.
  const std::string flags = listed.records.empty() ? "" : DnssecRecord::Parse(key, "DNSKEY", listed.records[0]).flags;
  if (flags != "257" && flags != "256") throw axo_err::Error("unknown_dnskey_record_with_flags", flags);
  return flags == "257" ? "ksk" : "zsk";
}

/// With blanks at which a page can break the line.
DnssecRecord Grouped(DnssecRecord record) {
  // The step is 37 because each blank inserted takes a place: a digest of 64 characters becomes
  // groups of 36 and 28, and one of 36 stays whole.
  for (size_t at = 36; at < record.data.size(); at += 37) record.data.insert(at, 1, ' ');
  return record;
}

}  // namespace

PdnsDnssecDomain::PdnsDnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view)
    : DnssecDomain(client, domain, view) {
  StringVector argv{FindTool("pdns_control", "Fail_to_find_pdns_control")};
  AddPdnsConfigName(argv);
  argv.push_back("version");
  if (const auto version = RunTool(argv, false); version.ok) pdns_version = str::Trim(version.output);
  // A server that is restarting tells no version.
  const bool old =
      pdns_version.empty() ? axo_file::GetFullPath("pdnsutil").empty() : str::CompareVersion(pdns_version, "4.0.0") < 0;
  // Version "3.4.1" leads to pdnssec, "4.0.0" and later to pdnsutil. With no version known, an
  // installed pdnsutil decides.
  pdns_tool = FindTool(old ? "pdnssec" : "pdnsutil", "fail_to_find_pdnssec");
}

void PdnsDnssecDomain::AddPdnsConfigName(StringVector& args) const {
  // A view other than the default has a server configuration of its own, named after it with dots
  // turned into underscores: "a.b" gives "a_b".
  if (!info_.has_default_view && !info_.view.empty())
    args.insert(args.end(), {"--config-name", str::Replace(info_.view, ".", "_")});
}

// The order is the tool, its options, the command word, the zone and then the command's own
// arguments.
StringVector PdnsDnssecDomain::Command(const std::string& word, const StringVector& more) const {
  StringVector argv{pdns_tool};
  AddPdnsConfigName(argv);
  argv.insert(argv.end(), {word, info_.domain});
  argv.insert(argv.end(), more.begin(), more.end());
  return argv;
}

std::string PdnsDnssecDomain::Must(const StringVector& command, const char* complaint, const char* error) const {
  const auto [ok, output] = RunTool(command);
  if (ok) return output;
  AXO_LOG(dns_logger, WARNING, "%s:\n'%s'", complaint, output.c_str());
  throw axo_err::Error(error, info_.domain);
}

void PdnsDnssecDomain::Sign(const tvo_dns::DnssecParam& param) {
  DNS_TRACE();
  // Registered before any key is made, so that a failure halfway takes the zone back to unsigned.
  // The command is built now and captured by value, so the rollback doesn't need this object.
  OnRollback([command = Command("disable-dnssec")] {
    if (const auto tool = RunTool(command); !tool.ok) AXO_LOG(dns_logger, WARNING, "%s", tool.output.c_str());
  });
  SignWithNewKeys(param, [this] {
    if (info_.has_nsec3) SetNsec3(true);
  });
}

tvo_dns::DnssecParam PdnsDnssecDomain::unsign() {
  DNS_TRACE();
  const auto param = DnssecDomain::unsign();
  // The base class has done its part by now, so a failure here is only logged and the caller still
  // gets the parameters.
  if (!RunTool(Command("disable-dnssec")).ok)
    AXO_LOG(dns_logger, ERROR, "Fail to unsign zone '%s'", info_.domain.c_str());
  AddDnssecBanner("dnssec_banner_resign_rollover");
  return param;
}

void PdnsDnssecDomain::CreateKey(DnssecKey& key) {
  DNS_TRACE();
  StringVector words{key.type};
  if (tvo_dns::HaveAlgorithmSize(key.algorithm)) words.push_back(key.size);
  words.insert(words.end(), {key.active ? "active" : "inactive", tvo_dns::GetAlgorithmName("pdns", key.algorithm)});
  const std::string output = Must(Command("add-zone-key", words), "Fail to create key", "fail_to_add_key_to_zone");

  // The key's number has a line of its own, the last one; old versions don't print it.
  std::string number = str::CRGetWord(str::Trim(output), '\n');
  // The identifier then stays empty, which tells KeyCommit to find the key by its role and state.
  if (number.empty() || !test::Numeric(number)) return;
  key.identifier = number;
  OnRollback([command = Command("remove-zone-key", {number})] { RunTool(command); });
}

void PdnsDnssecDomain::KeyCommit(DnssecKey& key) {
  const auto listing = RunTool(Command("show-zone"), false);
  const auto keys = listing.ok ? ReadListing(listing.output) : std::vector<ListedKey>();
  const auto listed = std::ranges::find_if(keys, [&](const ListedKey& one) {
    // With a number the match is exact. Without one the first key of the same role and active
    // state is taken.
    return key.identifier.empty() ? Role(one, key) == key.type && one.active == key.active : one.id == key.identifier;
  });
  if (listed == keys.end()) {
    AXO_LOG(dns_logger, WARNING, "%s", listing.output.c_str());
    throw axo_err::Error("fail_to_add_key_to_zone", info_.domain);
  }
  // Both must be set before the key is sent and its records are parsed, since they are copied from
  // it.
  key.identifier = listed->id;
  key.key_tag = listed->tag;

  StringVector records = listed->records;
  // The listing has no records of a ZSK, so its DNSKEY is exported separately; no DS records go
  // with it.
  if (key.type == "zsk")
    records = {str::CGetWord(str::Trim(RunTool(Command("export-zone-dnskey", {key.identifier}), false).output), '\n')};
  if (records.empty() || records.front().empty()) throw axo_err::Error("fail_to_add_key_to_zone", info_.domain);
  key.Send(client_);
  // The first record is the DNSKEY and those after it are DS, in the order of the listing.
  for (size_t i = 0; i < records.size(); ++i)
    Grouped(DnssecRecord::Parse(key, i == 0 ? "DNSKEY" : "DS", records[i])).Send(client_);
}

void PdnsDnssecDomain::ChangeActiveKeys(const std::string& type) {
  DNS_TRACE();
  FlipKeys(type, [this](const std::string& identifier, bool active) {
    // The flag is the state that the key is to get. If the tool fails, Must throws and the switch
    // stops there.
    Must(Command(active ? "activate-zone-key" : "deactivate-zone-key", {identifier}),
         "Fail to change active status key", "pdns_fail_to_change_active_status_key");
  });
}

void PdnsDnssecDomain::DeleteKey(const std::string& identifier, const std::string& key_tag) {
  DNS_TRACE();
  // The row goes last: without it nobody would try again.
  Must(Command("remove-zone-key", {identifier}), "Fail to remove zone key", "pdns_fail_to_remove_zone_key");
  ForgetKey(key_tag);
}

void PdnsDnssecDomain::SetNsec3(bool on) {
  DNS_TRACE();
  Must(on ? Command("set-nsec3", {tvo_dns::Nsec3Params()}) : Command("unset-nsec3"), "Fail to set nsec3 for zone",
       "pdns_fail_to_set_nsec3_for_zone");
  // The order data that PowerDNS stores with the records differs between NSEC and NSEC3, so it is
  // computed anew after a change either way.
  Must(Command("rectify-zone"), "Fail to rectify zone", "pdns_fail_to_rectify_zone");
}
