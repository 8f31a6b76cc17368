/*
 * Keeps the table classes of one database, lends out their objects and brings the database in line
 * with their descriptions. Register stores a factory in a pool, borrows a first object to read its
 * description, checks that, notes names and references, and has FixTable create or alter the
 * table. Get takes an idle object from the pool or has the factory build one, which passes through
 * InitTable for its extra columns; Put returns it. The maps of pools and tables are read without a
 * lock, so registration must be over before other threads look up tables.
 */
#include <libaxo/axoaccess.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/cache_impl.h>
#include <libaxo/db/history.h>
#include <libaxo/db/money.h>

#include <algorithm>
#include <utility>

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

// What history needs: one key, in front, and something else beside it.
void CheckDeclaration(const TableDesc& desc) {
  const auto primary = [](const TableDesc::Field* field) { return field->primary; };
  const auto saved = [](const TableDesc::Field* field) { return field->save_history; };
  const auto& fields = desc.fields;
  const auto keys = std::count_if(fields.begin(), fields.end(), primary);
  const bool history = std::any_of(fields.begin(), fields.end(), saved);
  if (std::any_of(fields.begin(), fields.end(), [&](auto field) { return primary(field) && saved(field); })) {
    axo_err::Fault("Try to save history for primary field");
  }
  if (keys == 0) axo_err::Fault("Try to register table without primary key");
  // A key of several columns is fine as long as no field saves history; the rules below are for
  // history alone.
  if (!history) return;
  if (keys > 1) axo_err::Fault("Try to save history for table with complex key");
  // Exactly one key was counted by now, so there is a first field to look at.
  if (!fields[0]->primary) axo_err::Fault("Primary key should be first field");
}

// A column from its file; null for a kind that there isn't.
std::shared_ptr<Field> MakeAddon(CustomTable* table, const std::string& name, StringMap params) {
  // The parameters are a copy because operator[] adds missing keys; an absent one then reads as
  // empty text.
  const std::string kind = str::Lower(str::Trim(params["type"]));
  const auto number = [&](const char* key) { return int(str::Int(params[key])); };
  if (kind.empty() || kind == "string") {
    return std::make_shared<StringField>(table, name, params["size"].empty() ? 255 : number("size"));
  }
  if (kind == "int") return std::make_shared<IntField>(table, name);
  if (kind == "decimal") return std::make_shared<DecimalField>(table, name, number("length"), number("precision"));
  if (kind == "money") return std::make_shared<MoneyField>(table, name);
  if (kind == "bool") return std::make_shared<BoolField>(table, name);
  if (kind == "text") return std::make_shared<TextField>(table, name);
  if (kind == "idn") return std::make_shared<IDNField>(table, name);
  if (kind == "date") return std::make_shared<DateField>(table, name);
  if (kind == "long") return std::make_shared<LongField>(table, name);
  if (kind == "datetime") return std::make_shared<DateTimeField>(table, name);
  AXO_LOG(logger, WARNING, "Unknown type: '%s'", kind.c_str());
  return nullptr;
}

// Each file describes one column: its name is the column's name, its lines are the parameters. A
// missing directory means no extra columns.
Addons ReadAddons(const std::string& directory) {
  Addons columns;
  if (!axo_file::Info(directory, axo_file::IgnoreMissed).IsDir()) return columns;
  for (axo_file::Dir dir(directory); dir.Read();) {
    if (!dir.Info(axo_file::IgnoreMissed).IsFile()) continue;
    str::Split(axo_file::ReadE(dir.FullName()), "\n", columns[dir.name()]);
  }
  return columns;
}

// The file of fingerprints may tell of another database than the one that lies there now: a new or an older one.
bool Stands(Connection* connection, const TableDesc& desc) {
  std::string columns;
  for (const auto field : desc.fields) str::inpl::Append(columns, field->name, ", ");
  try {
    // The condition is false for every row, so nothing is fetched, yet the statement fails if the
    // table or one of the columns is missing.
    connection->Query("SELECT " + columns + " FROM " + desc.name + " WHERE 1=0");
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

}  // namespace

Cache::Cache(const ConnectionParams& params, size_t limit) : impl_(std::make_unique<Impl>(params, limit)) {}

ConnectionParams& Cache::params() {
  return impl_->connections.params();
}

void Cache::Register(const std::string& name, Fabric fabric) {
  auto& pools = impl_->pools;
  if (pools.contains(name)) axo_err::Fault("Register for table '" + name + "' called twice");
  // Taken before the pool is inserted, so numbers start at 0 and follow the order of registration.
  const size_t number = pools.size();
  auto& pool = pools[name];
  pool.number = number;
  pool.fabric = fabric;

  // Get needs the pool with its factory in place. The object goes back when this pointer ends and
  // is the first idle one.
  const CustomTablePtr table(Get(name), &Deleter);
  const auto& desc = table->desc();
  CheckDeclaration(desc);
  impl_->tables[desc.name] = name;
  for (const auto field : desc.fields) {
    if (field->ref_table.empty()) continue;
    // Filed under the table referred to, so that a change there leads to the tables and columns
    // that depend on it.
    impl_->references.emplace(field->ref_table,
                              RevReference{desc.name, field->name, field->primary, field->on_update, field->on_delete});
  }

  const auto has = [&](bool TableDesc::Field::*flag) {
    return std::any_of(desc.fields.begin(), desc.fields.end(), [&](auto field) { return field->*flag; });
  };
  const bool searched = has(&TableDesc::Field::global_search);
  // Tried once, for the first table with a searched field. Later tables use the remembered answer
  // to tell whether the index is new in this run.
  if (searched && impl_->global_index == Impl::NotTried) {
    impl_->global_index = ConnectionForFix(GetConnection())->CreateGlobalSearchIndex() ? Impl::Created : Impl::Existed;
  }
  // A start that failed before its first commit has left an empty table behind.
  const auto is_empty = [&] { return GetConnection()->Query("SELECT 1 FROM " + desc.name + " LIMIT 1")->Eof(); };
  // Has to be asked before FixTable, which may enter the fingerprint itself.
  const bool known = WithFingerprints([&](auto& all) { return all.Knows(desc.name); });
  // A table gets its first rows when it was just created, or when no fingerprint was recorded for
  // it and it is still empty. The order of the conditions matters: the query for rows needs the
  // table that FixTable has made.
  if (FixTable(GetConnection(), desc) || (!known && is_empty())) table->OnCreateTable();
  if (searched && impl_->global_index == Impl::Created && !is_empty()) {
    // What the table held before there was an index is still to be entered.
    const axo_thread::SafeSection section(impl_->commit);
    impl_->rebuild.push_back(desc.name);
  }
  if (has(&TableDesc::Field::save_history)) {
    // The history table has a description of its own, derived from this one, and so a fingerprint
    // of its own too.
    const HistoryTable history(desc);
    FixTable(GetConnection(), history.desc());
  }
}

// Some databases change tables only outside a transaction; the thread's connection may be another one afterwards.
Connection* Cache::ConnectionForFix(Connection* connection) {
  if (!connection->NeedCommitBeforeFix()) return connection;
  // Must be compared before the Commit, after which GetConnection may answer with another one. A
  // connection that isn't the thread's own is returned as it came.
  const bool own = connection == GetConnection();
  Commit();
  return own ? GetConnection() : connection;
}

bool Cache::FixTable(Connection* connection, const TableDesc& desc) {
  const std::string fingerprint = Fingerprints::Of(desc);
  const bool known = WithFingerprints([&](auto& all) { return all.Knows(desc.name, fingerprint); });
  // A matching fingerprint spares the work only if the database really has these columns;
  // otherwise the table is fixed again.
  if (known && Stands(connection, desc)) return false;
  connection = ConnectionForFix(connection);
  const bool created = connection->FixTable(desc);
  // What was made is known when the thread's transaction has brought its first rows, or the table itself.
  if (created || connection->TransactionCount() != 0) {
    // The revision belongs to the thread's transaction, so the fingerprint waits there. If the
    // start breaks off earlier, the next one finds the table unknown and Register can call
    // OnCreateTable again.
    GetRevision()->tables_made[desc.name] = fingerprint;
  } else {
    // An existing table was altered with no transaction open, so there is nothing to wait for.
    WithFingerprints([&](auto& all) { all.Set(desc.name, fingerprint); });
  }
  return created;
}

CustomTable* Cache::Get(const std::string& name) {
  const auto found = impl_->pools.find(name);
  if (found == impl_->pools.end()) throw axo_err::Missed("db_table", name);
  auto& pool = found->second;
  // Each pool has its own lock, so threads that use different tables don't wait for each other
  // here.
  const axo_thread::SafeSection section(pool.lock);
  std::unique_ptr<CustomTable> table;
  if (pool.idle.empty()) {
    table.reset(pool.fabric(this, pool.number));
  } else {
    // The object returned last is lent first.
    table = std::move(pool.idle.back());
    pool.idle.pop_back();
  }
  // Tells Put where the object belongs, since Put is static and gets nothing but the table.
  table->pool_ = &pool;
  // From here the caller owns the object and must hand it to Put, as the Deleter does.
  return table.release();
}

void Cache::Put(CustomTable* table) {
  auto& pool = *table->pool_;
  // Owned from the start, so the object is freed if the pool can't grow.
  std::unique_ptr<CustomTable> idle(table);
  // Lets go of the record before the lock is taken: an idle object holds none, and the next
  // borrower starts without one.
  idle->record_.reset();
  const axo_thread::SafeSection section(pool.lock);
  pool.idle.push_back(std::move(idle));
}

Cache::CustomTablePtr Cache::TableByName(const std::string& name) {
  const auto found = impl_->tables.find(name);
  if (found == impl_->tables.end()) axo_err::Fault("Unknown table " + name);
  // Two steps: the database's name leads to the registered class name, and that to the pool.
  return CustomTablePtr(Get(found->second), &Deleter);
}

void Cache::GetTableList(std::vector<std::string>& names) const {
  for (const auto& table : impl_->tables) names.push_back(table.first);
}

CustomTable* Cache::InitTable(CustomTable* table, size_t number, void* self) {
  table->cache_ = this;
  table->number_ = number;
  table->self_ = self;
  const std::string file = table->name() + ".addon";
  // Both directories count, the labelled one first. With label "test" and table "users" these are
  // test.users.addon and users.addon.
  if (!params().label.empty()) AddonFields(table, axo_file::ConcatPath("etc", "sql", params().label + "." + file));
  AddonFields(table, axo_file::ConcatPath("etc", "sql", file));
  return table;
}

void Cache::AddonFields(CustomTable* table, const std::string& directory) {
  const axo_thread::SafeSection section(impl_->addons_lock);
  // Read once: all objects of a table must have the same columns, also when files change meanwhile.
  auto [known, added] = impl_->addons.try_emplace(directory);
  // Later objects of the table find the entry and don't touch the disk.
  if (added) known->second = ReadAddons(directory);
  for (const auto& [name, params] : known->second) {
    const auto field = MakeAddon(table, name, params);
    if (!field) continue;
    auto& info = field->info();
    // Calls the action just for parameters that the file contains, so the others keep what the
    // field's constructor has set.
    const auto given = [&params = params](const char* key, auto use) {
      if (const auto found = params.find(key); found != params.end()) use(found->second);
    };
    given("access_read", [&](const auto& value) { info.access_read = axo_access::GetAccessByName(value); });
    given("access_write", [&](const auto& value) { info.access_write = axo_access::GetAccessByName(value); });
    // Stands after the two single rights and overrides them: a file with access_read and access
    // ends up with the value of access for both.
    given("access",
          [&](const auto& value) { info.access_read = info.access_write = axo_access::GetAccessByName(value); });
    // The presence of the key decides, so an empty value is a default too. A column with a default
    // no longer accepts null.
    given("default", [&](const auto& value) {
      info.has_default = true;
      info.default_value = value;
      info.nullable = false;
    });
    // The local pointer ends with this turn of the loop; addons_ keeps the field alive.
    table->addons_.push_back(field);
  }
}

// All callers that ask for the same table and column share one counter, made at the first request.
// The lock covers finding and making it, not its later use.
std::shared_ptr<IncCounter> Cache::GetCounterPtr(const std::string& table, const std::string& column) {
  const axo_thread::SafeSection section(impl_->counters_lock);
  auto& counter = impl_->counters[table + "*" + column];
  if (!counter) counter = std::make_shared<IncCounter>();
  return counter;
}

void Cache::RebuildGlobalIndex() {
  // The pointer is a temporary, so each table object is back in its pool before the next one is
  // borrowed.
  for (const auto& table : impl_->tables) TableByName(table.first)->RebuildGlobalIndex();
}

}  // namespace axo_db
