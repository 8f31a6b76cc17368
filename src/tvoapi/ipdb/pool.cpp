/*
 * Sets up the pool's database, tables and pages, and holds the one source that addresses come
 * from. Init has to run before the cache or the accessor is used: it declares the parameters,
 * opens the cache, creates the accessor, which picks its source by the settings, and then makes
 * the pages. Calls enter the source through IPDBAccessor::With under a read lock; FollowSettings
 * replaces it under the write lock when the settings change.
 */
#include "pool.h"

#include <libaxo/axojob.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include "pages.h"
#include "remote.h"

namespace ippool {

axo_log::Module logger("core_module", "core");

namespace {

// Not owned: Init gives the object to _RegisterComponent and keeps this pointer.
axo_db::JobCache* cache = nullptr;
IPDBAccessor* accessor = nullptr;

constexpr size_t CachedRecords = 256;

/// Forms fill every column that a request names, but for these.
void CloseToRequests(std::initializer_list<axo_db::Field*> columns) {
  for (const auto column : columns) column->info().access_write = 0;
}

}  // namespace

RangeTable::RangeTable()
    : IdTable("ranges"),
      Name(this, "name", 80),
      Gateway(this, "gateway", 64),
      Netmask(this, "netmask", 64),
      Family(this, "family"),
      Type(this, "type", 64) {
  AddIndex(axo_db::IndexType::Unique, Name);
  // Gateway and Netmask stay open to the form, and SettleNetwork checks them before a range is
  // posted.
  CloseToRequests({&Id, &Name, &Family, &Type});
}

// Deleting a range deletes its addresses, which aRanges::Del relies on after it has made sure that
// none is in use.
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
  CloseToRequests({&Id, &Name, &Range, &Special, &Persistent});
}

// Special has to go as well: a row that kept it would not count as InUse() once it was given out
// again.
void IpTable::Free() {
  Domain = "";
  Special = false;
  Post();
}

axo_db::JobCache* GetCache() {
  return cache;
}

std::string GetStringMask(int family, int prefix) {
  return family == AF_INET ? axo_net::Ip("255.255.255.255").SetMask(prefix).Str() : str::Str(prefix);
}

int StrMaskToIntMask(const std::string& mask) {
  const axo_net::Ip bits(mask), ones("255.255.255.255");
  int prefix = 0;
  while (prefix < 32 && bits.Compare(ones, prefix + 1)) ++prefix;
  return prefix;
}

std::string AppendLastDot(const std::string& text) {
  return text.ends_with('.') ? text : text + ".";
}

std::string Canonical(std::string address) {
  // The test may rewrite its argument, so a copy is tested, and the text itself comes back when it
  // is no address.
  std::string normal = address;
  return test::Ip(normal) ? normal : address;
}

axo_net::Ip ParseIp(const std::string& object, std::string text) {
  if (!test::Ip(text)) throw axo_err::Value(object, text);
  return axo_net::Ip(text);
}

IPDBAccessor& IPDBAccessor::Get() {
  axo_err::Assert(accessor, "Use axo_ipdb::Init() before calling functions");
  return *accessor;
}

// The source has to be the last member, for MakeSource reads any_address_.
IPDBAccessor::IPDBAccessor(bool any_address, std::vector<std::string> types)
    : any_address_(any_address), types_(std::move(types)), source_(MakeSource()) {}

std::unique_ptr<IpDb> IPDBAccessor::MakeSource() const {
  const Numarel account = Numarel::Configured();
  return account.url.empty() ? MakeLocal(any_address_) : MakeRemote(account);
}

// Waits until no With is running, so a call from inside With would never return. The caller is
// left with the former source.
void IPDBAccessor::Exchange(std::unique_ptr<IpDb>& source) {
  const axo_thread::LockWrite guard(lock_);
  source_.swap(source);
}

void IPDBAccessor::FollowSettings() {
  struct ExchangeJob : axo_job::SafeJob {
    explicit ExchangeJob(std::unique_ptr<IpDb> source) : other(std::move(source)) { Get().Exchange(other); }
    void onRollback() override { Get().Exchange(other); }
    std::unique_ptr<IpDb> other;
  };
  // The new source is made first, so if that throws nothing has changed. The job then keeps the
  // former one for a rollback.
  new ExchangeJob(MakeSource());
}

void IPDBAccessor::AddSpecialAddress(const std::string& address, const std::string& word, int range) {
  const axo_thread::LockRead guard(lock_);
  const auto row = cache->Get<IpTable>();
  if (!row->DbFindForUpdate("name=?", address)) {
    row->New();
    row->Name = address;
    row->Range = range;
  }
  if (row->InUse()) return;
  row->Special = true;
  // A free or already reserved address takes the new word: with the default domain, gw gives
  // "gw.internal.invalid.".
  row->Domain = word + "." + axo_cf::GetParam("InternalDomain");
  row->Post();
}

}  // namespace ippool

void axo_ipdb::Init(const std::string& types, int flags) {
  using namespace ippool;
  for (const char* name : {"NumarelURL", "NumarelLogin", "NumarelPassword"}) axo_cf::AddParam(name, "");
  axo_cf::AddParam("InternalDomain", "internal.invalid.");
  AXO_LOG(logger, TRACE, "%s", "Init");
  ip_bind::Init();
  const auto names = str::Split<StringVector>(types, " ");
  // DefaultType() takes the first type, so the list must not be empty.
  axo_err::Assert(!names.empty(), "It's necessary to specify at least 1 type of IP address");

  axo_db::ConnectionParams connection;
  connection.type = "sqlite";
  connection.db = "etc/" + tvo_api::GetAxoName() + "_ipdb.db";
  const auto database = std::make_shared<axo_db::JobCache>(connection, CachedRecords);
  tvo_api::_RegisterComponent(database);
  // Set before the accessor and the pages, which work through GetCache().
  cache = database.get();
  cache->Register<RangeTable>();
  cache->Register<IpTable>();

  const auto holder = std::make_shared<IPDBAccessor>(flags & AnyAddress, names);
  tvo_api::_RegisterComponent(holder);
  accessor = holder.get();

  // The join matches free addresses only, so a range that has none left shows a null name and is
  // asked to get more.
  const auto empty = cache->Query(
      "SELECT ranges.id, ranges.name FROM ranges LEFT JOIN ips ON ranges.id=ips.ranges AND ips.domain='' WHERE "
      "ips.name IS NULL");
  for (; !empty->Eof(); empty->Next())
    accessor->With([&](IpDb& source) { source.IncreaseIPCount(empty->AsString(0), empty->AsString(1)); });
  MakeRangePages(flags & HasGateways);
  MakeAddressPages();
  MakeGatewayPage();
  MakeNumarelPages();
  tvo_api::AddFeature("ipdb");
}

void axo_ipdb::RegisterLocal(const std::string& type) {
  using namespace ippool;
  AXO_LOG(logger, TRACE, "%s iptype = %s", "RegisterLocal", type.c_str());
  // Called only for its assertion that Init has run.
  IPDBAccessor::Get();
  std::list<std::string> ips;
  axo_net::GetIpList(ips);
  const auto range = cache->Get<RangeTable>();
  const auto row = cache->Get<IpTable>();
  for (const auto& ip : ips) {
    // Each address gets a range of its own, posted first so that the row can refer to it. No
    // domain is set, so the address starts out free.
    range->New();
    range->Name = ip;
    range->Family = axo_net::Ip(ip).Family();
    range->Type = type;
    range->Post();
    row->New();
    row->Range = range->Id;
    row->Name = ip;
    row->Persistent = true;
    row->Post();
  }
}

int axo_ipdb::GetCurrentType() {
  return axo_cf::GetParam("NumarelURL").empty() ? 0 : 1;
}
