#pragma once
#include <libaxo/axotypes.h>

#include <set>
#include <string>

/// The server as the network sees it.
namespace tvo_api {

/// The records of a name, one a line as in a zone file; empty when there is no answer. `servers` are addresses between
/// blanks, tried in turn; without any the system's resolvers are asked.
std::string Dig(const std::string& name, const std::string& type, const std::string& servers);

/// The name servers of a domain, each with its last dot and ", " between them, as the resolvers in the setting
/// PublicResolvers know them.
std::string GetNsForDomain(const std::string& domain);

/// Whether the name, which can begin with "*.", answers for the server itself: for its own name or an address. Under
/// those everybody reaches phpMyAdmin, so only an administrator gives them away. `name` is in lower-case ASCII form.
bool IsServersName(const std::string& name);

/// The same for all names by which people reach the panel: browsers send its cookies to every port of a host. Among them
/// are those under which a super administrator has opened it, but for what a customer has.
bool IsPanelsName(const std::string& name);

/// Whether one lies below that domain. Those under which it was only opened don't count: the domain may be a customer's.
bool IsAbovePanelsName(const std::string& domain);

/// Whether a zone holds one, its own name included.
bool HoldsPanelsName(const std::string& zone);

/// The name for mail programs that a mail domain gets with its first certificate: "mail." and the domain. Many servers
/// are called so themselves, and no customer gets one for that. There it is the domain, which every certificate and
/// every name server has.
std::string MailProgramsName(const std::string& domain);

/// Where the front server listens, by its file.
std::set<long> PanelPorts();

/// The panel's certificate with its key, for servers that want both in one file; empty before the front server has run,
/// and while they wouldn't start with it.
std::string PanelCertificate();

/// The names by which everybody finds the server's domains and mail: its own, and those of the name servers and mail
/// servers of all domains. In the same form.
StringVector GetServersNames();

/// Whether people get names right below it, as below "co.uk", "*.ck" or "192.in-addr.arpa". Whoever had a site, a zone
/// or the mail of it here would keep all other users from theirs, so only an administrator gives it away. `name` is in
/// the same form.
bool IsPublicSuffix(const std::string& name);

/// Appends the panel's addresses.
void GetIpAddrList(StringList& list);
void GetIpAddrList(StringVector& list);

/// Whether no stranger can reach that address.
bool IsPrivate(const std::string& ip);
/// What names have in place of an address of this server: the public one that leads to it, as behind a router, or just
/// that address where nobody has named one. Anything else is returned as it is.
std::string PublicAddress(const std::string& address);
/// Without a public one the address stands for itself again. Records that there are don't follow by themselves.
void SetPublicAddress(const std::string& address, const std::string& public_address);

}  // namespace tvo_api
