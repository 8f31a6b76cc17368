#pragma once
#include <libaxo/axoxml.h>

#include <string>
#include <utility>
#include <vector>

#include "oldpanel.h"

/// The stages of collecting: each reads one kind of objects from the old panel and appends them to the store. The order
/// in which collect.cpp calls them is that of the import: owners before what they own.
namespace migrate {

/// Calls of the old panel.
using OldCalls = std::vector<std::pair<std::string, StringMap>>;

/// Adds the rights that the store doesn't have yet. Returns the calls that lift them all in the old panel: as long as
/// they stand there, it refuses to answer for a user what he may not see.
OldCalls UserRights(const axo_xml::Xml& store);

/// Presets, and users with their limits. A user without an account on the server is left out.
void PresetsAndUsers(const axo_xml::Xml& store);
/// Mail domains, boxes with their passwords and filters, lists of senders and the spam filter. Needs the users.
void EmailStore(const axo_xml::Xml& store, const OldPanel& old);

void AdminStore(const axo_xml::Xml& store);

/// Also gives root's database client the old panel's password of a local MySQL server, unless it has one.
void DatabaseServers(const axo_xml::Xml& store);
void Databases(const axo_xml::Xml& store);

/// Each keeps its password when the server knows its hash, and gets a random one otherwise.
void FtpUsers(const axo_xml::Xml& store);

/// Web domains with all that is theirs, and the call that sets the new web servers up for them.
void Sites(const axo_xml::Xml& store);
/// Copies the old Apache's configuration, and cuts it into a file for each site.
void ApacheHosts(const OldPanel& old, const StringSet& options);

void DnsDomains(const axo_xml::Xml& store);
void SlaveNameServers(const axo_xml::Xml& store);
void DnsSettings(const axo_xml::Xml& store);

/// Adds the expert rules that the store doesn't have yet. They stay in the old panel until DeleteFirewallRules.
void FirewallRules(const axo_xml::Xml& store);
/// Takes them away from there, so that two panels don't guard one server.
void DeleteFirewallRules();

void BrandStore(const axo_xml::Xml& store);
void BackupPlans(const axo_xml::Xml& store);

// For modules outside: nothing in this repository calls these.

/// Whether a row of that name is among the nodes; the second asks for an active one.
bool UserExists(const axo_xml::XPath& nodes, const std::string& name);
bool AdminExists(const axo_xml::XPath& nodes, const std::string& name);

}  // namespace migrate
