#include "delegation.h"

#include <tvodb/tvodb.h>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

/// The nearest one; empty when there is none, or another server's.
std::string ZoneAbove(std::string name) {
  const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  for (str::GetWord(name, '.'); !name.empty(); str::GetWord(name, '.'))
    if (zone->FindByName(name)) return zone->IsSlave() ? "" : name;
  return {};
}

/// Changes the records that the parent has for the child's name. That can't be done where a CNAME stands there, or the
/// parent has a fault; the child is none the worse for most resolvers.
template <class Step>
void ChangeParent(const std::string& parent_name, const std::string& child_name, Step step) try {
  auto view = OpenView();
  auto parent = view.GetZone(parent_name), child = view.GetZone(child_name);
  step(parent, child);
  parent.Commit();
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "'%s' keeps its records for '%s': %s", parent_name.c_str(), child_name.c_str(),
          error.what());
}

}  // namespace

void Delegate(tvo_dns::Zone& parent, tvo_dns::Zone& child) {
  for (parent.First(); !parent.Eof(); parent.Next())
    if (parent.Current().Type() == "NS" && parent.Current().Name() == child.Name()) return;
  const auto copy = [&](const tvo_dns::RecordSmartPtr& record) {
    if (parent.Find(record.Key())) return;
    parent.New(record.Type()).SetName(record.Name()).SetTTL(record.TTL()).SetAddr(record.Addr());
    parent.Post();
  };
  StringSet servers;
  for (child.First(); !child.Eof(); child.Next()) {
    if (child.Current().Type() != "NS" || child.Current().Name() != child.Name()) continue;
    copy(child.Current());
    servers.insert(child.Current().Addr());
  }
  // Those that lie in the child can only be found by the addresses that the parent has of them.
  for (child.First(); !child.Eof(); child.Next())
    if (const auto record = child.Current(); servers.contains(record.Name()) && IsAddress(record)) copy(record);
}

void DelegateFromAbove(const std::string& name) {
  const std::string above = ZoneAbove(name);
  if (auto view = OpenView(); !above.empty() && view.SelectZone(above) && view.isUsingDnssec())
    ChangeParent(above, name, Delegate);
}

void DelegateBelow(const std::string& name) {
  for (auto rows =
           tvo_db::GetCache()->Query("SELECT name FROM domain WHERE dtype='master' AND name LIKE ?", "%." + name);
       !rows->Eof(); rows->Next())
    if (ZoneAbove(rows->AsString(0)) == name) ChangeParent(name, rows->AsString(0), Delegate);
}

void EndDelegation(const std::string& name) {
  const std::string above = ZoneAbove(name);
  if (above.empty()) return;
  ChangeParent(above, name, [](tvo_dns::Zone& parent, tvo_dns::Zone& child) {
    // With DS records it is the owner's own: he is told of them, and a zone that comes back with its keys needs them.
    for (parent.First(); !parent.Eof(); parent.Next())
      if (parent.Current().Type() == "DS" && parent.Current().Name() == child.Name()) return;
    for (child.First(); !child.Eof(); child.Next())
      if (const auto record = child.Current(); record.Type() == "NS" && record.Name() == child.Name())
        if (parent.Find(record.Key())) parent.Delete();
  });
}

}  // namespace tvopriv_action_dns
