// "DNS settings": what new zones get, who may fetch zones, and with what keys they are signed.
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <mutex>

#include "dns_common.h"

namespace tvopriv_action_dnsparam {
namespace {

using tvo_api::Session;
using tvopriv_action_dns::Fail;

/// No name server takes a "_" in the name of a host, and all take an address for a name, which then leads nowhere.
template <bool (*check)(std::string&)>
bool OfHost(std::string& name) {
  return name.find('_') == std::string::npos && !test::Const<&test::Ip>(tvo_dns::DropLastDot(name)) && check(name);
}

bool IsOwnHost(std::string& name) {
  if (tvo_dns::HasLastDot(name)) throw Fail("fqdn_subdom", name);
  if (name == "@") throw Fail("zone_subdom", name);
  return OfHost<&test::DomainRecordName>(name);
}

bool IsContact(std::string& email) {
  std::string domain = email;
  std::string any = str::GetWord(domain, '@') + "@example.com";  // this machine's name may have a single label
  return test::Email(any) && OfHost<&test::SubDomain>(domain);
}

// A bad value here would keep everybody from making zones.
const struct {
  const char *field, *param;
  bool (*check)(std::string& word);
  bool is_list;
  bool proves = false;       // by it an authority could take somebody for the owner of a new domain
  bool can_be_none = false;  // where it is emptied new domains have no such records; of the others each needs some
} settings[] = {{"subdom", "DefaultARecords", IsOwnHost, true, false, true},
                {"email", "DomainContact", IsContact, false, true},
                {"ns", "NameServers", OfHost<&test::SubDomain>, true, true},
                {"mx", "MailServers", OfHost<&test::SrvRecordTarget>, true, true},
                {"nsips", "NsIps", test::Or<&test::Ip, &test::Net>, true},
                {"dnshostname", "DnsHostname", OfHost<&test::SubDomain>, false},
                {"default_dmarc", "DefaultDMARC", test::AsciiPrintable, false, false, true},
                {"default_spf", "DefaultSPF", test::AsciiPrintable, false, true, true}};

/// The owners' own records for mail stay where no new text is given: who only adds a name server would take away the
/// senders that they have allowed.
void FixAllZones(const Session& ses, const StringSet& changed) {
  const auto text = [&](const char* param) { return changed.contains(param) ? axo_cf::GetParam(param) : ""; };
  StringVector zones;
  for (auto rows = tvo_db::GetCache()->Query("SELECT d.name FROM domain d WHERE d.dtype='master'"); !rows->Eof();
       rows->Next())
    zones.push_back(rows->AsString(0));
  if (zones.empty()) return;
  tvo_api::Submit(ses, "dnsparam.fixall",
                  {{"email", axo_cf::GetParam("DomainContact")},
                   {"ns", axo_cf::GetParam("NameServers")},
                   {"domains", str::Join(zones, ", ")},
                   {"dmarc", text("DefaultDMARC")},
                   {"spf", text("DefaultSPF")}});
}

// DNSSEC.

void ShowKey(Session& ses, const std::string& type, const std::string& algorithm, const std::string& size,
             const std::string& period, const char* usual_size) {
  ses.NewSelect(type + "_algorithm");
  for (const auto& choice : tvo_dns::Connect("").SigningAlgorithms()) {
    ses.AddChildNode("msg", choice);
    ses.NodeProp("priority", choice);
  }
  ses.NewNode(type + "_algorithm", algorithm);
  ses.NewNode(type + "_key_size", str::Int(size) > 511 ? size : usual_size);
  ses.NewNode(type + "_rsasha512_size", str::Int(size) > 1023 ? size : usual_size);
  ses.NewNode(type + "_period", period);
}

void ShowDnssec(Session& ses) {
  const bool has_server = tvo_api::HasFeature("dns");
  const auto param = has_server ? tvo_dns::Connect("").GetDnssecParam() : tvo_dns::DnssecParam();
  if (has_server) ses.NewNode("dnssec_available", param.usable ? "true" : "false");
  if (!param.usable) {
    ses.xml.RemoveNodes("/doc/metadata/form/page[@name='dnssec' or @name='ksk' or @name='zsk']");
    return;
  }
  if (axo_cf::FindOption("DNSSEC")) {
    ses.NewNode("usednssec", "on");
    ses.NewNode("dnssec_warning_show", "show");
  }
  ShowKey(ses, "ksk", param.algorithm, param.ksk_size, param.ksk_period, "2048");
  ShowKey(ses, "zsk", param.algorithm, param.zsk_size, param.zsk_period, "1024");
}

tvo_dns::DnssecParam SentKeys(const Session& ses) {
  auto param = tvo_dns::Connect("").GetDnssecParam();
  const auto take = [&](const std::string& field, std::string& value) {
    if (!ses.Has(field)) return;
    value = ses.Param(field);
    if (!test::Const<&test::Numeric>(value)) throw axo_err::Value(field, value);
  };
  if (ses.Has("zsk_algorithm") && ses.Param("zsk_algorithm") != ses.Param("ksk_algorithm"))
    AXO_LOG(tvopriv_action_dns::logger, WARNING, "Algorithms of keys are not equal");
  take("ksk_algorithm", param.algorithm);
  take("ksk_period", param.ksk_period);
  take("zsk_period", param.zsk_period);
  if (param.ksk_size == "0") param.ksk_size = "2048";
  if (param.zsk_size == "0") param.zsk_size = "1024";
  const std::string size = param.algorithm == "10" ? "_rsasha512_size" : "_key_size";
  take("ksk" + size, param.ksk_size);
  take("zsk" + size, param.zsk_size);
  return param;
}

void RefreshSlaveZones() {
  auto view = tvopriv_action_dns::OpenView();
  for (auto rows = tvo_db::GetCache()->Query("SELECT name FROM domain WHERE dtype = 'slave'"); !rows->Eof();
       rows->Next())
    if (view.SelectZone(rows->AsString(0))) view.RefreshSlave();
}

void SetDnssec(const Session& ses) {
  const auto server = tvo_dns::Connect("");
  const bool was_on = axo_cf::FindOption("DNSSEC");
  if (ses.Has("usednssec") ? ses.Checked("usednssec") : was_on) {
    server.EnableDnssec(SentKeys(ses));
    if (!was_on) RefreshSlaveZones();
  } else if (was_on) {
    server.DisableDnssec();
  }
}

class DnsParam : public tvo_api::FormAction {
 public:
  DnsParam() : FormAction("dnsparam", axo_access::AccessAdmin) {}

  void Validate(Session& ses) const override { tvo_api::RequireAllSeen(ses); }

  void Get(Session& ses, const std::string&) const override {
    for (const auto& setting : settings) ses.NewNode(setting.field, axo_cf::GetParam(setting.param));
    ShowDnssec(ses);
  }

  /// One algorithm serves both keys.
  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field == "ksk_algorithm") ses.NewNode("zsk_algorithm", value);
    if (field == "zsk_algorithm") ses.NewNode("ksk_algorithm", value);
  }

  void Set(Session& ses, const std::string&) const override {
    StringSet changed;
    for (const auto& setting : settings) {
      std::string value = ses.Param(setting.field);
      if (setting.is_list) value = str::Join(str::Listed(value), " ");
      if (!ses.Has(setting.field) || value == axo_cf::GetParam(setting.param)) continue;
      // A domain that holds the panel's name may be made later, by a super administrator.
      if (setting.proves && ses.auth.level() < axo_access::Super)
        throw Fail("new_domains").add_param("input", setting.field);
      for (const std::string& word : setting.is_list ? str::Words(value) : StringVector{value})
        if (std::string copy = word; !word.empty() && !setting.check(copy)) throw axo_err::Value(setting.field, word);
      // Mail domains have records of the old ones, which go with them.
      if (setting.param == std::string("MailServers")) {
        for (const std::string& server : str::Words(value))
          if (server.find('.') != server.npos && !tvo_dns::HasLastDot(server))
            ses.NewBanner("mx_in_domain", Session::Banner::Warning).SetParam("server", server);
        const auto former = str::Words(axo_cf::GetParam("FormerMailServers") + ' ' + axo_cf::GetParam(setting.param));
        axo_cf::SetParam("FormerMailServers", str::Join(StringSet(former.begin(), former.end()), " "));
      }
      changed.insert(setting.param);
      value = str::Trim(value);
      value.empty() && setting.can_be_none ? axo_cf::ClearParam(setting.param) : axo_cf::SetParam(setting.param, value);
    }
    if (!tvo_api::HasFeature("dns")) {
      if (ses.Checked("fixall")) throw axo_err::Error("dnsparam", "fixall_without_dns_module");
      return;
    }
    tvopriv_action_dns::AllowTransfers();
    if (ses.Checked("fixall")) FixAllZones(ses, changed);
    SetDnssec(ses);
  }
};

/// Where nothing else is set, new domains get names of the server's own. Many give it its full name only when the panel,
/// which runs by then, asks for one.
class FollowHostName : public tvo_api::GlobalEvent {
 public:
  FollowHostName() : GlobalEvent("dnsparam.host", Before, "") { Follow(); }

  void BeforeAction(Session&) const override { Follow(); }

 private:
  void Follow() const {
    const std::string host = axo_net::GetHostName();
    const std::lock_guard lock(mutex_);
    if (host == host_) return;
    host_ = host;
    axo_cf::AddParam("NameServers", "ns1." + host + ". ns2." + host + ".");
    axo_cf::AddParam("DomainContact", "root@" + host);
  }

  mutable std::mutex mutex_;
  mutable std::string host_;
};

TVO_MODULE(dnsparam, "dnsdomain") {
  axo_cf::AddParam("MailServers", "mail mail");
  axo_cf::AddParam("FormerMailServers", "");
  axo_cf::AddParam("DefaultARecords", "www ftp mail smtp pop");
  axo_cf::AddParam("DefaultDMARC", "v=DMARC1; p=none; aspf=r; sp=none");
  axo_cf::AddParam("DefaultSPF", "v=spf1 _ip_ a mx ~all");
  new DnsParam;
  new FollowHostName;
}

}  // namespace
}  // namespace tvopriv_action_dnsparam
