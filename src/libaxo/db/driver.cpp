/*
 * Gives database drivers their common ground: results held in memory, transactions that reach the
 * database late, and helpers for indexes, names and hosts. Enter sends the levels that were begun
 * but not yet opened, counting them in open_; DoCommit and DoRollback send something only for
 * levels that were opened. MakeRows hands each result a store, and takes the last one again once
 * no result holds it.
 */
#include "libaxo/db/driver.h"

#include <algorithm>
#include <cstdlib>

#include "libaxo/axohash.h"
#include "libaxo/axostr_codec.h"

namespace axo_db {
namespace {

const char* Action(ReferenceType type) {
  if (type == ReferenceType::SetNull) return "SET NULL";
  return type == ReferenceType::Cascade ? "CASCADE" : "NO ACTION";
}

}  // namespace

Rows::Rows(Connection* connection, std::shared_ptr<Store> store, Names names, std::int64_t affected)
    : Query(connection), store_(std::move(store)), names_(std::move(names)), affected_(affected) {}

Rows::~Rows() {
  constexpr std::size_t WorthKeeping = 4 << 20;
  // The next result may reuse this store, so buffers of up to 4 MiB stay allocated and larger ones
  // are dropped.
  if (store_->text.capacity() + store_->cells.capacity() * sizeof(std::size_t) > WorthKeeping) *store_ = {};
}

// A cell is the offset just past its closing zero: "ab" and "c" give cells 3 and 5. The zero also
// ends the text for strtoll and strtod, which read it in place.
void Rows::Add(std::string_view value) {
  store_->text.append(value);
  store_->text.push_back('\0');
  store_->cells.push_back(store_->text.size());
}

std::size_t Rows::Cell(int column) const {
  axo_err::Assert(column >= 0 && column < static_cast<int>(names_->size()), "No such column in the result");
  axo_err::Assert(row_ < store_->cells.size(), "No row is left in the result");
  // row_ is the index of the row's first cell, not a row number: with 3 columns the second row
  // starts at 3.
  return row_ + column;
}

std::string Rows::AsString(int column) {
  const auto cell = Cell(column);
  if (store_->cells[cell] & Null) return {};
  const auto begin = store_->Begin(cell);
  return store_->text.substr(begin, store_->cells[cell] - begin - 1);
}

std::int64_t Rows::AsLong(int column) {
  return IsNull(column) ? 0 : std::strtoll(store_->text.c_str() + store_->Begin(Cell(column)), nullptr, 10);
}

double Rows::AsDouble(int column) {
  return IsNull(column) ? 0 : std::strtod(store_->text.c_str() + store_->Begin(Cell(column)), nullptr);
}

std::string Rows::ColName(int column) {
  axo_err::Assert(column >= 0 && column < static_cast<int>(names_->size()), "No such column in the result");
  return (*names_)[column];
}

void LateConnection::Enter(bool belongs) {
  if (gave_up_) throw Fail("transaction_lost", "", "The database gave the transaction up");
  // Two levels without a statement so far send BeginStatement, then "SAVEPOINT level1". open_
  // rises only after Control returns, so a level that failed to open isn't counted.
  for (; belongs && open_ < TransactionCount(); ++open_)
    Control(open_ == 0 ? std::string(BeginStatement()) : "SAVEPOINT level" + std::to_string(open_));
}

void LateConnection::DoCommit() {
  const auto left = TransactionCount();
  if (gave_up_) {
    // The mark stays until the outermost level ends, so commits of inner levels fail as well.
    gave_up_ = left != 0;
    open_ = std::min(open_, left);
    throw Fail("transaction_lost", "", "The database gave the transaction up");
  }
  if (open_ <= left) return;
  // Lowered before anything is sent: the level counts as closed even when Control throws.
  open_ = left;
  if (left != 0) return Control("RELEASE SAVEPOINT level" + std::to_string(left));
  try {
    Control("COMMIT");
  } catch (...) {
    // Some databases keep the transaction open then. One that doesn't refuses this.
    try {
      Control("ROLLBACK");
    } catch (const std::exception&) {
    }
    throw;
  }
}

void LateConnection::DoRollback() {
  const auto left = TransactionCount();
  // Must be worked out before the next two lines change open_ and gave_up_.
  const bool open = open_ > left && !gave_up_;
  open_ = std::min(open_, left);
  gave_up_ = gave_up_ && left != 0;
  if (!open) return;
  if (left == 0) return Control("ROLLBACK");
  Control("ROLLBACK TO SAVEPOINT level" + std::to_string(left));
  // ROLLBACK TO undoes the changes but keeps the savepoint itself, so it has to be released too.
  Control("RELEASE SAVEPOINT level" + std::to_string(left));
}

std::shared_ptr<Rows> LateConnection::MakeRows(Rows::Names names, std::int64_t affected) {
  if (!store_ || store_.use_count() > 1) store_ = std::make_shared<Rows::Store>();  // an earlier result still reads it
  store_->text.clear();
  store_->cells.clear();
  return std::make_shared<Rows>(this, store_, std::move(names), affected);
}

std::string PrimaryKey(const TableDesc& table) {
  std::string key;
  for (const auto* field : table.fields)
    if (field->primary) str::inpl::Append(key, field->name, ",");
  return key;
}

std::map<std::string, bool> AllIndexes(const TableDesc& table) {
  auto indexes = table.indexes;
  const std::string key = PrimaryKey(table);
  for (const auto* field : table.fields) {
    if (field->ref_table.empty()) continue;
    // An index serves a reference only if the column comes first in it. The added commas compare
    // whole names: "user,name" serves "user", but "username" doesn't.
    const auto serves = [&](const std::string& columns) { return str::StartsWith(columns + ",", field->name + ","); };
    if (serves(key) || std::any_of(indexes.begin(), indexes.end(), [&](const auto& i) { return serves(i.first); }))
      continue;
    indexes[field->name] = false;
  }
  return indexes;
}

std::string ReferenceActions(const TableDesc::Field& field) {
  return std::string(" ON DELETE ") + Action(field.on_delete) + " ON UPDATE " + Action(field.on_update);
}

bool IsNumber(FieldType type) {
  switch (type) {
    case FieldType::Int:
    case FieldType::Reference:
    case FieldType::Money:
    case FieldType::Long:
    case FieldType::Float:
    case FieldType::Double:
    case FieldType::Decimal:
      return true;
    default:
      return false;
  }
}

std::string FillValue(const TableDesc::Field& field) {
  // An empty default counts as none here, so a number still gets "0".
  if (field.has_default && !field.default_value.empty()) return field.default_value;
  if (field.type == FieldType::Date) return "1970-01-01";
  if (field.type == FieldType::DateTime) return "1970-01-01 00:00:00";
  return IsNumber(field.type) ? "0" : "";
}

std::string RulePrefix(const std::string& table) {
  return str::Lower(table.substr(0, 30)) + ":";
}

std::string RuleName(const std::string& table, const std::string& columns) {
  const std::string name = str::Lower(table + ":" + columns);
  if (table.size() <= 30 && name.size() <= 63) return name;
  // At most 30 + 1 + 32 = 63 bytes. The hash covers the full name, so tables that share their
  // first 30 bytes still get different rules.
  return RulePrefix(table) + str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(name).Str());
}

std::string QuoteName(const std::string& name, char quote) {
  const std::string mark(1, quote);
  return mark + str::Replace(name, mark, mark + mark) + mark;
}

std::string QuoteNames(const std::string& names, char quote) {
  const std::string mark(1, quote);
  // The commas are replaced after quoting: with a backtick, a,b becomes `a`,`b`.
  return str::Replace(QuoteName(names, quote), ",", mark + "," + mark);
}

HostPort SplitHost(const std::string& host) {
  const auto colon = host.rfind(':');
  const bool brackets = str::StartsWith(host, "[") && host.find(']') != std::string::npos;
  const auto end = brackets ? host.find(']') : colon;
  HostPort result{brackets ? host.substr(1, end - 1) : host, 0};
  // Port 0 means that none was given. "db:3307" gives "db" and 3307, "[::1]:3307" gives "::1" and
  // 3307; a bare "::1" has more than one colon and stays whole.
  if (colon == std::string::npos || colon < end || (!brackets && host.find(':') != colon)) return result;
  if (!brackets) result.host = host.substr(0, colon);
  result.port = static_cast<int>(str::Int(host.substr(colon + 1)));
  return result;
}

}  // namespace axo_db
