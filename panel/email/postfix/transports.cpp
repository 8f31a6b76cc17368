// A domain that sends from an address of its own has a transport in master.cf, and a line that leads its senders there.
#include <email/email.h>
#include <email/postfix/postfix.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>

bool email::IpRouters::Parse(Cf& cf) const {
  if (!cf.AtLineStart() || (cf.token() != "smtp" && !cf.token().starts_with("smtp_"))) return false;
  cf.CacheField(transport);
  cf.Rest();
  cf.CacheField(rout);
  // Indented lines go on with the service: no other one may come between.
  for (cf.SkipLine(); cf.Next(); cf.SkipLine()) {
    if (!cf.AtLineStart() || cf.token().starts_with(' ')) continue;
    cf.BackToken();
    break;
  }
  return true;
}

namespace tvopriv_mxmod_postfix {
namespace {

// It is the name of a socket too, and Postfix dies of one that is too long.
std::string TransportName(const std::string& domain) {
  constexpr size_t Longest = 90;
  const std::string name = "smtp_" + str::Replace(domain, ".", "_");
  if (name.size() <= Longest) return name;
  const std::string hash = str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(domain).Str()).substr(0, 32);
  return name.substr(0, Longest - hash.size()) + hash;
}

std::string DomIpsName(const std::string& domain) {
  std::string pattern = "/@";
  for (const char c : domain) {
    if (std::string_view("()[]\\.?*|$^+{}").find(c) != std::string_view::npos) pattern += '\\';
    pattern += c;
  }
  return pattern + "$/";
}

std::string MasterCfIpRout(const std::string& ip) {
  const bool six = test::Const<&test::Ip6>(ip);
  return "unix - - n - - smtp -o syslog_name=postfix-" + str::Replace(ip, six ? ":" : ".", "_") +
         (six ? " -o smtp_address_preference=ipv6 -o smtp_bind_address6=" : " -o smtp_bind_address=") + ip;
}

std::string BoundAddress(const email::IpRouters& transport) {
  const std::string rout = transport.rout.Str(), ip = rout.substr(rout.rfind('=') + 1);
  return test::Const<&test::Ip>(ip) ? ip : "";
}

}  // namespace

Cursor<email::SourceTarget> PostfixInterface::Senders() const {
  return email::DomainIpsDb::Get<email::SourceTarget>(domainips_, true);
}

Cursor<email::IpRouters> PostfixInterface::Transports() const {
  return Watched(email::MasterCf::Config(master_, true)).Get<email::IpRouters>();
}

void PostfixInterface::BindDomainToIP(const std::string& domain, const std::string& ip) {
  const auto transport = Transports();  // first: a rollback restores both files before its reload
  transport->Create(TransportName(domain));
  transport->rout.Set(MasterCfIpRout(ip));
  transport->Post();
  const auto sender = Senders();
  sender->Create(DomIpsName(domain));
  sender->target.Set(TransportName(domain));
  sender->Post();
}

void PostfixInterface::Unbind(const std::string& domain) {
  const auto sender = Senders();
  const bool bound = sender->Find(DomIpsName(domain));
  // A kill may have left the transport alone.
  const auto transport = Transports();
  if (transport->Find(bound ? sender->target.Str() : TransportName(domain))) transport->Delete();
  if (bound) sender->Delete();
}

void PostfixInterface::CreateDomain(const Domain& domain) {
  SendmailLikeInterface::CreateDomain(domain);
  // Most domains have the main one. It needs no transport, and Postfix can't keep thousands open.
  if (domain->IpSrc != "" && !email::IsMainAddress(domain->IpSrc)) BindDomainToIP(domain->Name, domain->IpSrc);
}

void PostfixInterface::UpdateDomain(const Domain& domain) {
  SendmailLikeInterface::UpdateDomain(domain);
  ShowCertificates();
  if (email::IsMainAddress(domain->IpSrc)) return Unbind(domain->Name);
  const auto sender = Senders();
  if (!sender->Find(DomIpsName(domain->Name))) {
    if (domain->IpSrc != "") BindDomainToIP(domain->Name, domain->IpSrc);
    return;
  }
  const auto transport = Transports();
  transport->Assert(sender->target.Str());
  if (domain->IpSrc == BoundAddress(*transport)) return;
  transport->rout.Set(MasterCfIpRout(domain->IpSrc));
  transport->Post();
}

void PostfixInterface::DeleteDomain(const Domain& domain) {
  SendmailLikeInterface::DeleteDomain(domain);
  ShowCertificates();
  Unbind(domain->Name);
}

void PostfixInterface::CacheOne(const Domain& domain) {
  const auto sender = Senders();
  if (!sender->Find(DomIpsName(domain->Name))) return;
  const auto transport = Transports();
  transport->Assert(sender->target.Str());
  domain->IpSrc = BoundAddress(*transport);
}

}  // namespace tvopriv_mxmod_postfix
