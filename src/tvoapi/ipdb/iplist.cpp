#include "iplist.h"

#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <tvoapi/error.h>
#include <tvoapi/stdconfig.h>

#include "pool.h"

namespace axo_ipdb {
namespace {

using ippool::logger;
using tvo_api::Session;

bool IsAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin;
}

void RequireAdmin(const Session& ses) {
  if (!IsAdmin(ses)) throw axo_err::Access("user", ses.auth.name());
}

void RequireOwnerOrAdmin(const Session& ses, const std::string& owner) {
  if (owner.empty() || owner != ses.auth.ext("id")) RequireAdmin(ses);
}

void StoreNetwork(IpAliasTable& row) {
  std::string netmask, gateway;
  NetworkInfo(row.Ip, netmask, gateway);
  row.Netmask = netmask;
  row.Gateway = gateway;
}

StringVector Keys(axo_db::Cache& cache, const std::string& condition) {
  StringVector keys;
  for (auto rows = cache.Query("select id from ip where " + condition); !rows->Eof(); rows->Next())
    keys.push_back(rows->AsString(0));
  return keys;
}

}  // namespace

std::string IpAliasTable::m_OwnerTable;

const std::string& IpAliasTable::OwnerTable() {
  axo_err::Assert(!m_OwnerTable.empty(), "Please call the method IpTable::SetOwnerTable before db->Register");
  return m_OwnerTable;
}

IpAliasTable::IpAliasTable()
    : IdTable("ip"),
      Ip(this, "ip", 64),
      Owner(this, "owner", OwnerTable()),
      Domain(this, "domain", 128),
      Gateway(this, "gateway", 64),
      Netmask(this, "netmask", 64) {
  Id.info().access_write = 0;
  for (const auto column : std::initializer_list<axo_db::Field*>{&Ip, &Owner, &Gateway, &Netmask})
    column->info().access_write = axo_access::AccessAdmin;
  Domain.info().access_write = axo_access::AccessAll;
}

aIpList::aIpList(const std::string& name, axo_access::AccessMask access, axo_db::Cache& cache,
                 const std::string& owner_list, const std::string& types)
    : TableIdListAction(name, access, cache), owner_list_(owner_list), types_(types) {}

void aIpList::List(Session& ses) const {
  if (const auto back = ses.xml.GetNode("//toolbtn[@name='back']")) back.SetProp("func", owner_list_);
  if (GetCurrentType() == 1 && axo_cf::FindOption("ExternalIpAllocation"))
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='new' or @name='delete']");
  const std::string columns = "select id, ip, domain, gateway, netmask", owner = ses.Param("elid");
  if (owner.empty() && IsAdmin(ses)) return tvo_api::DbList(ses, cache().Query(columns + ", owner from ip"));
  if (!owner.empty()) RequireOwnerOrAdmin(ses, owner);
  const auto name = cache().Query("select name from " + IpAliasTable::OwnerTable() + " where id=?", owner);
  ses.NewNode("plname", name->Eof() ? "" : name->AsString(0));
  ses.NewNode("plid", owner);
  tvo_api::DbList(ses, cache().Query(columns + " from ip where owner=?", owner));
}

bool aIpList::FindAndCheck(Session& ses, const Record& row, const std::string& elid) const {
  if (!Find(ses, row, elid)) return false;
  RequireOwnerOrAdmin(ses, row->Owner.AsString());
  return true;
}

void aIpList::TableFormTune(Session& ses, const Record&) const {
  if (!ses.Param("elid").empty()) {
    ses.xml.RemoveNodes("//field[@name='family']");
    return;
  }
  if (BuildFamilySelect(ses, types_, false, true) == 0) NoIp(!cache().Query("select 1 from ip limit 1")->Eof());
  ses.xml.RemoveProps("//field/input[@name='ip']", "readonly");
}

void aIpList::Allocate(Session& ses, IpAliasTable& row) const {
  const std::string choice = ses.Param("family");
  std::string wanted, network;
  int family = choice == "ipv6" ? AF_INET6 : AF_INET;
  if (choice == "special") {
    const axo_net::Ip ip = ippool::ParseIp("ip", ses.Param("ip"));
    wanted = ip.Str();
    family = ip.Family();
    if (axo_cf::FindOption("CheckUniqueIP") && !Keys(cache(), cache().Sql("ip=?", wanted)).empty())
      throw axo_err::Exists("ip", wanted);
  } else if (choice != "ipv4" && choice != "ipv6") {
    family = axo_net::IpRange(choice).first.Family();
    network = choice;
  }
  row.Ip = Allocator(row.Domain, family)
               .SetType(ses.Param("iptype"))
               .SetPrefered(network)
               .SetExternalIpAllocation(ses.Checked("request_from_billing"))
               .Ip(wanted);
  StoreNetwork(row);
}

void aIpList::TableSet(Session& ses, const Record& row) const {
  if (!row->IsNew()) {
    if (row->Domain.AsString() != row->Domain.OldValue()) SetDomain(row->Ip, row->Domain);
    return;
  }
  RequireAdmin(ses);
  row->Owner = static_cast<int>(str::Int(ses.Param("plid")));
  Allocate(ses, *row);
  row->Post();
  ses.NewNode("ip", row->Ip);
  ses.NewNode("elid", row->Id.AsString());
}

void aIpList::TableBeforeDelete(Session& ses, const Record& row) const {
  RequireAdmin(ses);
  if (row->Owner.AsString() != ses.Param("plid")) throw axo_err::Value("plid", "");
  Deleter().SetExternalIpAllocation(ses.Checked("request_from_billing")).Free(row->Ip);
}

int aIpList::BuildFamilySelect(Session& ses, const std::string& types, bool several, bool depend) {
  const StringPairList networks = GetAvailableNetworks();
  StringVector wanted, offered;
  str::Split(types, " ", wanted);
  int count = 0;
  ses.NewSelect("family");
  for (const auto& type : wanted) {
    StringVector v4, v6;
    for (const auto& network : networks)
      if (network.second == type)
        (axo_net::IpRange(network.first).first.Family() == AF_INET ? v4 : v6).push_back(network.first);
    if (v4.empty() && v6.empty()) continue;
    const auto add = [&](const char* kind, const std::string& text) {
      ses.AddChildNode(kind, text);
      if (depend) ses.NodeProp("depend", type);
    };
    if (!v4.empty()) add("msg", "ipv4");
    if (!v6.empty()) add("msg", "ipv6");
    if (several) {
      const std::string only = v4.empty() ? "_v6" : v6.empty() ? "_v4" : "";
      add("msg", "several_auto" + only);
      add("msg", "several_special" + only);
    }
    for (const auto& network : v4) add("val", network);
    for (const auto& network : v6) add("val", network);
    count += static_cast<int>(v4.size() + v6.size());
    offered.push_back(type);
  }
  ses.AddChildNode("msg", "special");
  ses.NewSelect("iptype");
  for (const auto& type : offered) ses.AddChildNode("msg", type);
  if (offered.empty()) AXO_LOG(logger, TRACE, "%s No available IP addresses", "BuildFamilySelect");
  return count;
}

void aIpList::NoIp(bool has_rows) {
  if (GetCurrentType() == 1) throw axo_err::Error("ipdb", "numarel_no_ip").set_help("ipdb_numarel_no_ip");
  if (has_rows) tvo_api::NotConfigured("ipdb_local", "ipdb.edit", "");
  tvo_api::NotConfigured("ipdb", "ipdb.firstrun", "");
}

void aIpList::DeleteAllIpForOwner(axo_db::Cache& cache, int owner, const Deleter& deleter) {
  for (const auto& key : Keys(cache, "owner=" + str::Str(owner))) {
    const auto row = cache.Get<IpAliasTable>(key);
    deleter.Free(row->Ip);
    row->Delete();
  }
}

void aIpList::AddNetworkInfo(axo_db::Cache& cache) {
  for (const auto& key : Keys(cache, "gateway is null or netmask is null")) {
    const auto row = cache.Get<IpAliasTable>(key);
    StoreNetwork(*row);
    row->Post();
  }
}

}  // namespace axo_ipdb
