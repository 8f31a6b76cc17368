// Customers can add any domain. A name server that also answers this server's own programs misleads them by such zones:
// their mail to that domain would go where the customer wants.
#include <libaxo/axoproc.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

constexpr char OwnResolver[] = "dns_resolver", DeadServers[] = "dns_dead_servers", Period[] = "ResolverCheckPeriod";

/// Asks as all programs do.
std::string Ask(const std::string& name, const char* type) {
  axo_proc::Execute dig({"dig", "-q", name, "-t", type, "+time=2", "+tries=1", "+noall", "+comments", "+answer"},
                        axo_proc::Execute::OutPipe);
  return dig.Str();
}

/// The domain's name servers that don't exist, if the world's `answer` about its SOA comes from here.
std::string MissingServers(const std::string& domain, const std::string& answer) {
  std::string missing;
  auto zone = OpenView().GetZone(domain);
  // The server may have got its name after the zone.
  if (answer.find("\tSOA\t" + zone.Current().GetValue("mname") + ' ') == answer.npos) return missing;
  for (; !zone.Eof(); zone.Next())
    if (const auto record = zone.Current(); record.Type() == "NS" && record.Name() == zone.Name() &&
                                            Ask(record.Addr(), "A").find("status: NXDOMAIN") != std::string::npos)
      str::inpl::Append(missing, tvo_dns::DropLastDot(record.Addr()), ", ");
  return missing;
}

struct CheckResolver : tvo_api::Action {
  CheckResolver() : Action("dnsparam.resolver", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session&) const override {
    const auto zone = tvo_db::GetCache()->Query("SELECT name FROM domain WHERE dtype='master' ORDER BY id DESC LIMIT 5");
    if (zone->Eof()) return;
    std::string answer = Ask(zone->AsString(0), "SOA");
    // Other resolvers answer without authority.
    if (answer.find("flags: qr aa") != answer.npos) {
      tvo_api::RegisterProblem(OwnResolver, "own", tvo_api::ProblemError, 60).Post();
    } else if (answer.find("flags: qr") != answer.npos) {
      tvo_api::DeleteProblem(OwnResolver, "own");
    }

    // A registrar may have other names of this server. But whoever has asked here once looks for those in the domain.
    std::string missing;
    for (; missing.empty() && !zone->Eof(); zone->Next()) {
      answer = Ask(zone->AsString(0), "SOA");
      missing = MissingServers(zone->AsString(0), answer);
    }
    if (!missing.empty()) {
      tvo_api::RegisterProblem(DeadServers, "own", tvo_api::ProblemError, 60).add_param("names", missing).Post();
    } else if (answer.find("flags: qr") != answer.npos) {
      tvo_api::DeleteProblem(DeadServers, "own");
    }
  }
};

TVO_MODULE(dnsresolver, "dnsdomain periodic problems") {
  if (!tvo_api::HasFeature("dns")) return;
  axo_cf::AddParam(Period, "60");
  new CheckResolver;
  periodic::RegisterAction("dnsparam.resolver", "", Period);
}

}  // namespace
}  // namespace tvopriv_action_dns
