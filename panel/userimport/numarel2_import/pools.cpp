#include <iostream>

#include "import.h"

namespace numarel2_import {

StringSet GetSet(axo_client::Local& core, const std::string& query) {
  StringSet names;
  for (const auto& name : core.Query(query).xml.GetNodes("/doc/elem/name")) names.insert(name.Str());
  return names;
}

void ImportDnsbl(axo_client::Local& core, axo_db::Connection& source) {
  const StringSet known = GetSet(core, "func=numarel2.dnsbl");
  for (const auto row = source.Query("SELECT name FROM dnsbl"); !row->Eof(); row->Next()) {
    try {
      const std::string name = row->AsString(0);
      if (known.contains(name)) continue;
      std::cout << "New DNS BL " << name << "\n";
      core.Query("func=numarel2.dnsbl.edit&sok=ok&name=?", name);
    } catch (const std::exception& e) {
      std::cout << "\tfailed to create. " << e.what() << "\n";
    }
  }
}

StringSet ImportPools(axo_client::Local& core, axo_db::Connection& source, const std::string& user_id) {
  StringSet pools = GetSet(core, "func=numarel2");
  std::string told;
  const auto row = source.Query(
      "SELECT p.iprange, u.name AS `user`, t.name AS `type`, t.note FROM perm p LEFT JOIN axouser u ON u.id=p.axouser "
      "LEFT JOIN iptype t ON t.id=p.iptype WHERE axouser=? ORDER BY 3",
      user_id);
  for (; !row->Eof(); row->Next()) {
    const std::string pool = row->AsString("type"), range = row->AsString("iprange");
    if (pools.insert(pool).second) {
      const std::string note = row->AsString("note");
      std::cout << "New pool '" << pool << "'. Note: " << note << "\n";
      core.Query("func=numarel2.edit&sok=ok&name=?&note=?", pool, note);
    } else if (pool != told) {
      told = pool;
      std::cout << "Pool '" << pool << "' exists\n";
    }
    try {
      core.Query("func=numarel2.ranges.edit&sok=ok&name=?&plid=?", range, pool);
      std::cout << "\tadd range: " << range << "\n";
    } catch (const std::exception& e) {
      std::cout << "\tfailed to create range " << range << " in IP pool " << pool << ". " << e.what() << "\n";
    }
  }
  return pools;
}

}  // namespace numarel2_import
