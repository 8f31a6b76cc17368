/*
 * Gives access to the zones of a name server by view, and passes changes on to Change. A View
 * remembers one selected zone: SelectZone and the two create methods set it, Delete clears it, and
 * methods that work on a zone without naming it fail when none is selected. Connection hands out
 * the views, and also works out the listening addresses and who may transfer zones.
 */
#include <dns/change.h>
#include <dns/dns.h>
#include <dns/statements.h>
#include <libaxo/axonet.h>
#include <libaxo/axotest.h>

namespace tvo_dns {
namespace {

// Takes addresses separated by spaces. One bad entry rejects the whole list, and so does an empty
// list, so callers never pass Change a slave zone without a master.
StringVector Masters(const std::string& list) {
  auto masters = str::Split<StringVector>(list, " ");
  for (std::string& master : masters)
    if (!test::Ip(master)) throw Fail("master", master);
  if (masters.empty()) throw Fail("master", list);
  return masters;
}

// Slaves look for news every hour, after a failure every 15 minutes, and give up after two weeks.
Record NewSoa(const std::string& zone, const std::string& contact) {
  const Record soa{.type = "SOA",
                   .addr = contact,
                   .values = {{"mname", AppendLastDot(GetHostName())},
                              {"serial", "0"},
                              {"refresh", "3600"},
                              {"retry", "900"},
                              {"expire", "1209600"},
                              {"minimum", "3600"}}};
  return Normalize(soa, zone, nullptr);
}

}  // namespace

View::View(const Server& server, const std::string& name)
    : zone_(std::make_shared<ZoneId>(ZoneId{&server, name, ""})) {}

// An empty name means that no zone is selected; the check stops a change from being made with a
// nameless zone.
const ZoneId& View::Selected() const {
  axo_err::Assert(!zone_->name.empty(), "the view stands at no zone");
  return *zone_;
}

// Only builds the id, with the name in its normal form. Neither the selection nor the existence of
// the zone is looked at.
ZoneId View::Named(const std::string& name) const {
  return {zone_->server, zone_->view, ZoneName(name)};
}

std::string View::Name() const {
  return zone_->view;
}

bool View::SelectZone(const std::string& name) {
  // Cleared before any check, so after a failure no zone is selected, rather than the former one.
  zone_->name.clear();
  if (name == "@" || !test::Const<&test::SubDomain>(name)) return false;
  const ZoneId id = Named(name);
  const auto statement = FindStatement(id);
  // Root hints and forwarders are written like zones.
  if (statement->Eof() || !(statement->IsMaster() || statement->IsSlave())) return false;
  *zone_ = id;
  return true;
}

void View::Assert(const std::string& name) {
  if (!SelectZone(name)) throw axo_err::Missed("dns_zone", name);
}

Zone View::GetZone(const std::string& name) {
  Assert(name);
  return Zone(Selected());
}

Zone View::CreateMaster(const std::string& name, const std::string& contact) {
  const ZoneId id = Named(name);
  const Record soa = NewSoa(id.name, contact);
  // The selection moves only after this has succeeded; if it throws, the former zone stays
  // selected.
  Change::Get().CreateMaster(id, soa);
  *zone_ = id;
  DeleteDnssecDomain();  // notices to who had such a zone before
  return Zone(id);
}

void View::CreateSlave(const std::string& name, const std::string& master) {
  const ZoneId id = Named(name);
  Change::Get().CreateSlave(id, Masters(master));
  *zone_ = id;
}

std::string View::ZoneType() const {
  return FindStatement(Selected())->IsSlave() ? "slave" : "master";
}

StringVector View::GetMasterIP() const {
  StringVector masters;
  // The configuration separates the addresses with ";", while SetMasterIP expects them with
  // spaces.
  str::Split(FindStatement(Selected())->masters.Str(), ";", masters);
  return masters;
}

void View::SetMasterIP(const std::string& master) {
  Change::Get().SetMasters(Selected(), Masters(master));
}

void View::RefreshSlave() {
  if (ZoneType() != "slave") throw Fail("not_slave", Selected().name);
  zone_->server->Fetch(Selected());
}

void View::Delete() {
  Change::Get().Delete(Selected());
  DeleteDnssecDomain();
  // Last, because both calls above still need to know the zone.
  zone_->name.clear();
}

void View::Commit() {
  // Accepts every change of this view that still awaits its check, whichever zone is selected.
  for (const ZoneId& id : Change::Unchecked(Name())) Change::Get().Accept(id);
}

Connection Connect(const std::string&) {
  return Connection(CurrentServer());
}

View Connection::GetView(const std::string& name) const {
  // A server without views has just the default one, so the name asked for doesn't matter.
  if (!server_->HasViews()) return DefaultView();
  FindStatement({server_, name, ""});
  return View(*server_, name);
}

View Connection::DefaultView() const {
  return View(*server_, DefaultViewName);
}

std::string Connection::ListenAddress() const {
  std::string addresses;
  for (std::string element : server_->ListenAddresses()) {
    // A server that listens everywhere makes the single addresses pointless, so those collected so
    // far are dropped. The same answer is given when only local ones or names are found.
    if (element == "any" || element == "0.0.0.0") return "0.0.0.0";
    if (test::Ip(element) && !axo_net::Ip(element).IsLocal()) str::inpl::Append(addresses, element, " ");
  }
  return addresses.empty() ? "0.0.0.0" : addresses;
}

void Connection::AllowTransfer(const StringVector& peers) const {
  StringSet normal;
  for (std::string peer : peers) {
    if (!test::Ip(peer) && !test::Net(peer)) throw Fail("peer", peer);
    // BIND refuses a network that is written with the address of one of its hosts.
    if (peer.find('/') != std::string::npos) {
      const axo_net::IpRange network(peer);
      // The first address of the range replaces the host's, and the prefix stays. Two hosts of one
      // network thus become the same text, and the set keeps it once.
      peer = network.first.Str() + '/' + str::Str(network.prefix);
    }
    normal.insert(peer);
  }
  const std::string text = server_->TransfersText({normal.begin(), normal.end()});
  // The set is sorted, so the same peers in another order give the same text, and no change is
  // made for them.
  if (text != axo_file::ReadE(server_->transfers)) Change::Get().WriteTransfers(*server_, text);
}

}  // namespace tvo_dns
