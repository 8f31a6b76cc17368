#include <libaxo/axobignum.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>

#include <iostream>

#include "import.h"

namespace numarel2_import {
namespace {

axo_log::Module logger("main", "core");

constexpr size_t Margin = 128;  // of what the server takes in one piece

const std::string DeleteHead = "DELETE FROM history_core_ip WHERE ip IN (",
                  DeleteTail = ") AND request_action LIKE 'numarel2.%'",
                  InsertHead =
                      "INSERT INTO history_core_ip (ip, bin_first, bin_last, id, username, request_ip, request_action, "
                      "changedate, changedfields, status, status_new, domain, domain_new) VALUES ";

/// As the module sorts addresses: those of IPv6 behind all others, by a number of one length.
std::string Number(const std::string& address) {
  const axo_net::Ip ip(address);
  const std::string digits = ip.Bin().Str();
  if (ip.Family() != AF_INET6) return digits;
  constexpr size_t Longest = 39;
  return "2" + std::string(Longest - digits.size(), '0') + digits;
}

/// Writes in statements as long as the server takes them.
class Writer {
 public:
  Writer(axo_db::Connection& core, size_t limit) : core_(core), limit_(limit) {
    addresses_.reserve(limit);
    rows_.reserve(limit);
  }

  /// What the module has noted of the address goes before its first row comes.
  void Clear(const std::string& address) {
    if (!addresses_.empty() && DeleteHead.size() + addresses_.size() + 1 + address.size() + DeleteTail.size() > limit_)
      SendDelete();
    str::inpl::Append(addresses_, address, ",");
  }

  void Add(const std::string& row) {
    if (!rows_.empty() && InsertHead.size() + rows_.size() + 1 + row.size() > limit_) {
      AXO_LOG(logger, WARNING, "Query size = %d /max %d", static_cast<int>(InsertHead.size() + rows_.size()),
              static_cast<int>(limit_));
      SendInsert();
      std::cout << "." << std::flush;
    }
    str::inpl::Append(rows_, row, ",");
  }

  void Finish() {
    SendDelete();
    if (!rows_.empty()) SendInsert();
  }

 private:
  void SendDelete() {
    if (!addresses_.empty()) core_.Query(DeleteHead + addresses_ + DeleteTail);
    addresses_.clear();
  }

  /// A later deletion would take converted rows with it.
  void SendInsert() {
    SendDelete();
    core_.Query(InsertHead + rows_);
    rows_.clear();
  }

  axo_db::Connection& core_;
  const size_t limit_;
  std::string addresses_, rows_;
};

}  // namespace

void ImportHistory(axo_db::Connection& core, axo_db::Connection& source) {
  std::cout << "Converting IP history log\n";
  std::int64_t id = core.Query("SELECT MAX(id) FROM history_core_ip")->AsLong(0);
  const auto row = source.Query(
      "SELECT history_ip.*, ip.name FROM history_ip LEFT JOIN ip ON ip.id=history_ip.reference ORDER BY ip.id");
  Writer writer(core, core.Query("SHOW VARIABLES LIKE 'max_allowed_packet'")->AsLong("Value") - Margin);

  const auto value = [&](const char* column) {
    return "," + (row->IsNull(column) ? "NULL" : core.Sql("?", row->AsString(column)));
  };
  std::string address, prefix;
  for (; !row->Eof(); row->Next()) {
    const std::string name = row->AsString("name");
    if (name.empty()) continue;  // its address was deleted
    if (name != address) {
      const std::string quoted = core.Sql("?", name), number = Number(name);
      writer.Clear(quoted);
      prefix = "(" + quoted + "," + number + "," + number + ",";
      address = name;
    }
    std::string line = prefix + std::to_string(++id);
    for (const char* column : {"username", "request_ip", "request_action", "changedate"})
      line += "," + core.Sql("?", row->AsString(column));
    line += "," + core.Sql("?", str::Replace(row->AsString("changedfields"), "domain_idn", "domain"));
    for (const char* column : {"status", "status_new", "domain_idn", "domain_idn_new"}) line += value(column);
    writer.Add(line + ")");
  }
  writer.Finish();
  std::cout << ".\n";
}

}  // namespace numarel2_import
