/*
 * Copies networks and then IP addresses from another panel's database into this one. Networks go
 * first because each address names its network as the parent. An address with a pool is normally
 * allocated through the module's checking interface and then completed; with force, or without a
 * pool, it is written directly. Failures are printed and the remaining rows still get their turn.
 */
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <iostream>

#include "import.h"

namespace numarel2_import {
namespace {

void ImportNetworks(axo_client::Local& core, axo_db::Connection& source) {
  StringSet known = GetSet(core, "func=numarel2.net");
  for (const auto row = source.Query("SELECT name, gateway, note FROM net"); !row->Eof(); row->Next()) {
    const std::string name = row->AsString("name");
    // insert fails for a name that is already in the panel and also for one that came earlier in
    // the same table, so both are reported as existing.
    if (!known.insert(name).second) {
      std::cout << "Network " << name << " exists\n";
      continue;
    }
    try {
      core.Query("func=numarel2.net.edit&sok=ok&name=?&gateway=?&note=?", name, row->AsString("gateway"),
                 row->AsString("note"));
      std::cout << "Add network " << name << "\n";
    } catch (const std::exception& e) {
      std::cout << "\tfailed to create net " << name << ". " << e.what() << "\n";
    }
  }
}

/// The module's interface for other programs, which checks what it allocates.
axo_client::Local Api(axo_client::Local& core, const std::string& manager) {
  // The token is stored in base64. Without one the module's name is sent with an empty token.
  const auto token = core.Query("func=paramlist&elid=NumarelToken").xml.GetNode("/doc/elem/NumarelToken");
  axo_client::Local api(manager, "numarel2_import");
  api.AddParam("authinfo", "#numarel2:" + (token ? str::base64::Decode(token.Str()) : ""));
  api.AddParam("func", "numarel2.api");
  return api;
}

class Addresses {
 public:
  Addresses(axo_client::Local& core, axo_client::Local& api, StringSet& pools, bool force)
      : core_(core), api_(api), pools_(pools), force_(force) {}

  void Import(axo_db::Query& row) {
    const std::string name = row["name"];
    try {
      Make(row, name);
    } catch (const axo_err::Error& e) {
      // Silent only when the panel says 'exists' and the address there matches the row, which is
      // what a repeated import meets.
      if (e.type() != "exists" || !IsSame(row, name))
        std::cout << "\tfailed to create ip " << name << ". " << e.what() << "\n";
    }
  }

 private:
  void Make(axo_db::Query& row, const std::string& name) {
    const axo_net::Ip address(name);
    std::string domain = row["domain"];
    // A name in the reverse zone is replaced by the one that belongs to this very address.
    if (domain.ends_with(".in-addr.arpa.")) domain = address.PtrName();
    const std::string pool = row["type"];
    if (!pool.empty() && !force_) {
      // The interface picks the record and returns its id; note, status and network are then set
      // through that id.
      const std::string key = api_.Query("action=add&pool=?&ip=?&name=?", pool, name, domain).value("ip");
      core_.Query("func=numarel2.net.ip.edit&sok=ok&elid=?&note=?&status=?&plid=?", key, row["note"], row["status"],
                  row["net"]);
      return;
    }
    // The set is shared with the caller. insert succeeds once for each pool, so a pool with many
    // addresses is created at the first of them.
    if (!pool.empty() && pools_.insert(pool).second) {
      std::cout << "New pool '" << pool << "'. Note: " << row["pool_note"] << "\n";
      core_.Query("func=numarel2.edit&sok=ok&name=?&note=?", pool, row["pool_note"]);
    }
    core_.Query("func=numarel2.net.ip.edit&sok=ok&name=?&domain=?&note=?&status=?&plid=?&pool=?", name, domain,
                row["note"], row["status"], row["net"], pool);
  }

  /// Whether the address that is here came from that row.
  bool IsSame(axo_db::Query& row, const std::string& name) {
    const std::string here = core_.Query("func=numarel2.net.ip.edit&elid=?&plid=?", name, row["net"]).value("status");
    const std::string there = row["status"];
    // Status 3 in the source may appear as 8 here. The reverse, 3 here and 8 there, counts as
    // different.
    return here == there || (here == "8" && there == "3");
  }

  axo_client::Local &core_, &api_;
  StringSet& pools_;
  bool force_;
};

}  // namespace

void ImportAddresses(axo_client::Local& core, const std::string& manager, axo_db::Connection& source, StringSet& pools,
                     bool force) {
  axo_client::Local api = Api(core, manager);
  ImportNetworks(core, source);
  Addresses addresses(core, api, pools, force);
  // The left joins keep addresses that have no type or no network; those fields are then empty,
  // and an empty type means no pool.
  const auto row = source.Query(
      "SELECT ip.id, ip.name, t.name AS `type`, n.name AS `net`, ip.domain, ip.note, status, t.note AS `pool_note` "
      "FROM ip LEFT JOIN iptype t ON t.id=ip.iptype LEFT JOIN net n ON n.id=ip.net");
  for (; !row->Eof(); row->Next())
    if (row->AsString("status") != "1") addresses.Import(*row);  // not in use
}

}  // namespace numarel2_import
