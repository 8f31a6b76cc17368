/*
 * Adds and removes the NS records with which a zone hands a name to a zone below it. The parent
 * comes from the domain table or the caller, and ChangeZone opens it, runs the step and commits.
 * Delegate itself works on a zone that is already open and leaves the commit to its caller.
 */
#include "delegation.h"

#include <tvodb/tvodb.h>

#include <algorithm>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

/// The nearest one; empty when there is none, or another server's.
std::string ZoneAbove(std::string name) {
  const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  // The first label goes before the first lookup, so the name itself is never its own parent:
  // a.b.example.com tries b.example.com, then example.com, then com.
  for (str::GetWord(name, '.'); !name.empty(); str::GetWord(name, '.'))
    if (zone->FindByName(name)) return zone->IsSlave() ? "" : name;
  return {};
}

/// A fault that the zone has already keeps nobody from the zones below it.
template <class Step>
void ChangeZone(const std::string& name, Step step) try {
  auto zone = OpenView().GetZone(name);
  step(zone);
  zone.Commit();
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "'%s' keeps its records of names below it: %s", name.c_str(), error.what());
}

// Leaves the zone's cursor at the end, so callers must position it again.
StringSet Values(tvo_dns::Zone& zone, const std::string& name, const std::string& type) {
  StringSet values;
  for (zone.First(); !zone.Eof(); zone.Next())
    if (zone.Current().Name() == name && zone.Current().Type() == type) values.insert(zone.Current().Addr());
  return values;
}

void Undelegate(tvo_dns::Zone& zone, const std::string& name) {
  const std::string lower = tvo_dns::AppendLastDot(name);
  // With ns1 and ns2 above, a name with ns1 alone is taken back, but one with ns1 and ns9 stays
  // delegated.
  if (!std::ranges::includes(Values(zone, zone.Name(), "NS"), Values(zone, lower, "NS"))) return;
  for (zone.First(); !zone.Eof();) {
    const std::string type = zone.Current().Name() == lower ? zone.Current().Type() : "";
    type == "NS" || type == "DS" ? zone.Delete() : zone.Next();
  }
}

}  // namespace

void Delegate(tvo_dns::Zone& zone, const std::string& name) {
  const std::string lower = tvo_dns::AppendLastDot(name);
  if (!Values(zone, lower, "NS").empty()) return;
  // DNS allows no other records beside a CNAME, so it must go before the NS records come.
  for (const std::string& target : Values(zone, lower, "CNAME")) {
    AXO_LOG(logger, WARNING, "The zone '%s' takes the place of an alias of '%s'", name.c_str(), target.c_str());
    if (zone.Find(lower + " CNAME  " + target)) zone.Delete();
  }
  for (const std::string& server : Values(zone, zone.Name(), "NS")) zone.Append(lower, "NS", server);
}

void DelegateFromAbove(const std::string& name) {
  const std::string above = ZoneAbove(name);
  if (auto view = OpenView(); !above.empty() && view.SelectZone(above) && view.isUsingDnssec())
    ChangeZone(above, [&](tvo_dns::Zone& zone) { Delegate(zone, name); });
}

void DelegateBelow(const std::string& name) {
  ChangeZone(name, [&](tvo_dns::Zone& zone) {
    // The pattern matches at any depth; ZoneAbove leaves out names that have a nearer zone
    // between.
    for (auto rows = tvo_db::GetCache()->Query("SELECT name FROM domain WHERE name LIKE ?", "%." + name); !rows->Eof();
         rows->Next())
      if (ZoneAbove(rows->AsString(0)) == name) Delegate(zone, rows->AsString(0));
  });
}

void EndDelegation(const std::string& name) {
  const std::string above = ZoneAbove(name);
  if (above.empty()) return;
  ChangeZone(above, [&](tvo_dns::Zone& zone) {
    // While DS records remain, the delegation stays.
    if (Values(zone, tvo_dns::AppendLastDot(name), "DS").empty()) Undelegate(zone, name);
  });
}

void TakeBack(const std::string& above, const std::string& name) {
  if (!tvo_db::GetCache()->Get<dns_db::DomainTable>()->FindByName(name))
    ChangeZone(above, [&](tvo_dns::Zone& zone) { Undelegate(zone, name); });
}

}  // namespace tvopriv_action_dns
