#include "pool.h"

#include <libaxo/axostr.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include "pages.h"

namespace ippool {

axo_log::Module logger("core_module", "core");

namespace {

axo_db::JobCache* cache = nullptr;
IPDBAccessor* accessor = nullptr;

constexpr size_t CachedRecords = 256;

}  // namespace

RangeTable::RangeTable()
    : IdTable("ranges"),
      Name(this, "name", 80),
      Gateway(this, "gateway", 64),
      Netmask(this, "netmask", 64),
      Family(this, "family"),
      Type(this, "type", 64) {
  AddIndex(axo_db::IndexType::Unique, Name);
}

IpTable::IpTable()
    : IdTable("ips"),
      Name(this, "name", 64),
      Range(this, "ranges", "ranges", axo_db::ReferenceType::Cascade),
      Domain(this, "domain", 255),
      Special(this, "type"),
      Persistent(this, "persistent") {
  AddIndex(axo_db::IndexType::Unique, Name);
  AddIndex(axo_db::IndexType::Plain, Domain);
  Domain.info().has_default = true;
}

axo_db::JobCache* GetCache() {
  return cache;
}

IPDBAccessor& IPDBAccessor::Get() {
  axo_err::Assert(accessor, "Use axo_ipdb::Init() before calling functions");
  return *accessor;
}

}  // namespace ippool

void axo_ipdb::Init(const std::string& types, int flags) {
  using namespace ippool;
  AXO_LOG(logger, TRACE, "%s", "Init");
  ip_bind::Init();
  StringVector names;
  str::Split(types, " ", names);
  axo_err::Assert(!names.empty(), "It's necessary to specify at least 1 type of IP address");

  axo_db::ConnectionParams connection;
  connection.type = "sqlite";
  connection.db = "etc/" + tvo_api::GetAxoName() + "_ipdb.db";
  const auto database = std::make_shared<axo_db::JobCache>(connection, CachedRecords);
  tvo_api::_RegisterComponent(database);
  cache = database.get();
  cache->Register<RangeTable>();
  cache->Register<IpTable>();

  const auto holder = std::make_shared<IPDBAccessor>(MakeLocal(flags & AnyAddress), names);
  tvo_api::_RegisterComponent(holder);
  accessor = holder.get();

  const auto empty = cache->Query(
      "SELECT ranges.id, ranges.name FROM ranges LEFT JOIN ips ON ranges.id=ips.ranges AND ips.domain='' WHERE "
      "ips.name "
      "IS NULL");
  for (; !empty->Eof(); empty->Next())
    accessor->With([&](IpDb& source) { source.IncreaseIPCount(empty->AsString(0), empty->AsString(1)); });
  MakePages();
  tvo_api::AddFeature("ipdb");
}
