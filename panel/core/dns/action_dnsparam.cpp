// "DNS settings": what new zones get, and who may fetch zones.
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include "dns_common.h"

namespace tvopriv_action_dnsparam {
namespace {

using tvo_api::Session;
using tvopriv_action_dns::Fail;
using tvopriv_action_dns::Words;

bool IsHost(std::string& name) {
  if (tvo_dns::HasLastDot(name)) throw Fail("fqdn_subdom", name);
  if (name == "@") throw Fail("zone_subdom", name);
  // No name server takes an address record whose name has a "_".
  return name.find('_') == std::string::npos && test::DomainRecordName(name);
}

bool IsContact(std::string& email) {
  std::string domain = email;
  std::string any = str::GetWord(domain, '@') + "@example.com";  // this machine's name may have a single label
  return test::Email(any) && test::SubDomain(domain);
}

// A bad value here would keep everybody from making zones.
const struct {
  const char *field, *param;
  bool (*check)(std::string& word);
  bool is_list;
} settings[] = {{"subdom", "DefaultARecords", IsHost, true},
                {"email", "DomainContact", IsContact, false},
                {"ns", "NameServers", test::SubDomain, true},
                {"mx", "MailServers", test::SrvRecordTarget, true},
                {"nsips", "NsIps", test::Or<&test::Ip, &test::Net>, true},
                {"dnshostname", "DnsHostname", test::SubDomain, false},
                {"default_dmarc", "DefaultDMARC", test::AsciiPrintable, false},
                {"default_spf", "DefaultSPF", test::AsciiPrintable, false}};

void FixAllZones(const Session& ses) {
  StringVector zones;
  for (auto rows = tvo_db::GetCache()->Query("SELECT d.name FROM domain d WHERE d.dtype='master'"); !rows->Eof();
       rows->Next())
    zones.push_back(rows->AsString(0));
  if (zones.empty()) return;
  tvo_api::InternalCall(ses, "dnsparam.fixall",
                        {{"email", axo_cf::GetParam("DomainContact")},
                         {"ns", axo_cf::GetParam("NameServers")},
                         {"domains", str::Join(zones, ", ")},
                         {"dmarc", axo_cf::GetParam("DefaultDMARC")},
                         {"spf", axo_cf::GetParam("DefaultSPF")}});
}

class DnsParam : public tvo_api::FormAction {
 public:
  DnsParam() : FormAction("dnsparam", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    for (const auto& setting : settings) ses.NewNode(setting.field, axo_cf::GetParam(setting.param));
  }

  void Set(Session& ses, const std::string&) const override {
    for (const auto& setting : settings) {
      const std::string value = ses.Param(setting.field);
      if (!ses.Has(setting.field) || value == axo_cf::GetParam(setting.param)) continue;
      for (const std::string& word : setting.is_list ? Words(value) : StringVector{value})
        if (std::string copy = word; !word.empty() && !setting.check(copy)) throw axo_err::Value(setting.field, word);
      axo_cf::SetParam(setting.param, str::Trim(value));
    }
    if (!tvo_api::HasFeature("dns")) {
      if (ses.Checked("fixall")) throw axo_err::Error("dnsparam", "fixall_without_dns_module");
      return;
    }
    tvopriv_action_dns::AllowTransfers();
    if (ses.Checked("fixall")) FixAllZones(ses);
  }
};

TVO_MODULE(dnsparam, "dnsdomain") {
  const std::string host = axo_net::GetHostName();
  axo_cf::AddParam("NameServers", "ns1." + host + ". ns2." + host + ".");
  axo_cf::AddParam("MailServers", "mail mail");
  axo_cf::AddParam("DomainContact", "root@" + host);
  axo_cf::AddParam("DefaultARecords", "www ftp mail smtp pop");
  axo_cf::AddParam("DefaultDMARC", "v=DMARC1; p=none; aspf=r; sp=none");
  axo_cf::AddParam("DefaultSPF", "v=spf1 _ip_ a mx ~all");
  new DnsParam;
}

}  // namespace
}  // namespace tvopriv_action_dnsparam
