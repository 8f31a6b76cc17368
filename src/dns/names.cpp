#include <dns/names.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <array>

namespace tvo_dns {

bool HasLastDot(const std::string& name) {
  return name.ends_with('.');
}

std::string AppendLastDot(const std::string& name) {
  return HasLastDot(name) ? name : name + '.';
}

std::string DropLastDot(const std::string& name) {
  return name.substr(0, name.size() - HasLastDot(name));
}

std::string toFQDN(const std::string& name, const std::string& zone) {
  if (name.empty() || name == "@") return AppendLastDot(zone);
  return HasLastDot(name) || IsSubDomainOf(name, zone) ? AppendLastDot(name) : name + '.' + AppendLastDot(zone);
}

bool IsSubDomainOf(const std::string& name, const std::string& zone) {
  return str::Lower('.' + AppendLastDot(name)).ends_with(str::Lower('.' + AppendLastDot(zone)));
}

bool IsProof(const std::string& name, const std::string& type, const std::string& data) {
  if (type == "TXT") {  // but for what is usual about mail, and for what services ask a domain's owner to add
    const std::string text = str::Lower(str::Trim(data));        // a mail domain's key begins with a blank
    if (text.find('@') < text.find_first_of(" ;")) return true;  // authorities write to such an address
    constexpr std::array Harmless = {
        "v=",    "k=rsa",         "google-site-verification=", "facebook-domain-verification=",
        "ms=ms", "apple-domain=", "zoho-verification=",        "brevo-code:"};
    return std::ranges::none_of(Harmless, [&](const char* start) { return text.starts_with(start); });
  }
  if (type == "CAA") return true;  // it can say whom they are to ask
  return (type == "CNAME" || type == "DNAME" || type == "NS") && (name.starts_with('_') || name.starts_with('*'));
}

std::string GetDefaultTTL() {
  const std::string ttl = axo_cf::GetParam("DomainTTL");
  return ttl.empty() ? "3600" : ttl;
}

std::string GetHostName() {
  const std::string name = axo_cf::GetParam("DnsHostname");
  return DropLastDot(name.empty() ? axo_net::GetHostName() : name);
}

}  // namespace tvo_dns
