// sbin/tvodns_zonesigner signs one zone: for the first time, or again after a change of its records.
#include <dns/tools/tvodns_dnssec.h>
#include <launcher/tvomain.h>
#include <libaxo/axojob.h>

namespace {

struct Option {
  const char* name;
  char letter;
  const char* help;
};

// The two commands share the group "command", and tvomain chooses by its value. Their suboptions
// may reuse letters: "p" is the key period under dosign and the priority of a record under
// doresign.
void Describe(axo_args::Args& args) {
  for (const Option& option : {Option{"driver", 'd', "DNS driver name for signing. [named|pdns]"},
                               {"manager", 'm', "manager name"},
                               {"zone", 'z', "zone name"},
                               {"view", 'v', "name of zone's view"}})
    args.AddOption(option.name, option.letter, option.help).SetRequired();

  auto& sign = args.AddOption("dosign", 's', "Sign zone").SetGroup("command").SetRequired();
  for (const Option& option : {Option{"algorithm", 'a', "cryptographic algorithm for singing keys"},
                               {"zsksize", 'l', "the number of bits in the zone-singing key"},
                               {"zskperiod", 'p', "rollover period of zone-singing key"},
                               {"ksksize", 'L', "the number of bits in the key-singing key"},
                               {"kskperiod", 'P', "rollover period of key-singing key"}})
    sign.AddSuboption(option.name, option.letter, option.help).SetRequired();

  auto& resign = args.AddOption("doresign", 'r', "Resign zone. Only for named").SetGroup("command").SetRequired();
  // These and the fields below describe the change of a record that led to the new signing.
  // Signing doesn't need them; they are there so that Rollback can undo that change.
  for (const Option& option : {Option{"action", 'c', "action [new|edit|del]"},
                               {"key", 'k', "new key of record"},
                               {"type", 't', "type of record"}})
    resign.AddSuboption(option.name, option.letter, option.help).SetRequired();
  resign.AddSuboption("name", 'N', "name of domain").SetParam();
  // All optional, because each type of record has only some of them.
  const std::pair<std::string, char> fields[] = {
      {"ttl", 'T'},     {"addr", 'A'},      {"prio", 'p'},       {"wght", 'w'},         {"port", 'o'},
      {"caa_tag", 'g'}, {"caa_flags", 'f'}, {"ds_key_tag", 'G'}, {"ds_algorithm", 'a'}, {"ds_digest_type", 'i'}};
  for (const auto& [name, letter] : fields) resign.AddSuboption(name, letter, name + " of record").SetParam();
}

// These say whether the name server has something new to read.

bool Sign(axo_client::Local& client, axo_args::Args& args) {
  // The object keeps other programs off the zone until this function returns, so what HasKeys says
  // still holds when Sign runs.
  const auto zone = GetDnssecDomain(client, args["zone"], args["view"], args["driver"]);
  if (zone->HasKeys()) return false;  // the daily run was quicker, or a backup
  // An error from here leaves the program before it could reload the name server.
  zone->Sign({.algorithm = args["algorithm"],
              .ksk_size = args["ksksize"],
              .ksk_period = args["kskperiod"],
              .zsk_size = args["zsksize"],
              .zsk_period = args["zskperiod"]});
  return true;
}

bool Resign(axo_client::Local& client, axo_args::Args& args) {
  // Having the zone to itself, it can take a status "queue" with keys present as work left behind
  // by another program, and does it; without keys there is nothing to sign with.
  NamedDnssecDomain zone(client, args["zone"], args["view"]);
  // Its first signing has failed, or its keys are yet to come.
  if (zone.info().status == "off" || (zone.info().status == "queue" && !zone.HasKeys())) return false;
  try {
    zone.UpdateSignature();
    zone.MarkSignedStatus();
    // Comes last, so that a failure of either step above still finds the jobs open to be rolled
    // back.
    axo_job::Commit();
    return true;
  } catch (const std::exception&) {
    // First the jobs of this thread are undone, then the panel is asked to take back the record.
    // The false that follows spares the name server a reload.
    axo_job::Rollback();
    zone.Rollback(args);
    return false;
  }
}

}  // namespace

int tvomain(int argc, char** argv) {
  axo_args::Args args("Programm for Domain Name System Security Extensions.\nIt can be used to sign zone.");
  Describe(args);
  if (args.Parse(argc, argv) > 0) args.Usage("");
  axo_log::Init("zonesigner", axo_log::INFO);
  axo_client::Local client(args["manager"], "zonesigner");
  AXO_LOG(dns_logger, INFO, "Start zone signing");
  // Both functions have the same signature, so one is picked and called in place. The zone object
  // is gone by the time the reload follows.
  const bool changed = (args["command"] == "dosign" ? Sign : Resign)(client, args);
  if (changed && args["driver"] == "named") ReloadNamed();
  return 0;
}
