/*
 * Keeps one copy of each zone per thread and brings it up to date from the zone's file. Of hands
 * out the shared object, at first without records, and Read fills it by way of the zone's
 * statement. Records stand under rising numbers, which outlast a new Read as long as the record's
 * key does.
 */
#include <dns/copy.h>
#include <dns/statements.h>
#include <libaxo/axofile.h>

namespace tvo_dns {

std::shared_ptr<WorkingCopy> WorkingCopy::Of(const ZoneId& id) {
  thread_local std::map<std::string, std::weak_ptr<WorkingCopy>> copies;
  if (auto copy = copies[id.Key()].lock()) return copy;
  std::erase_if(copies, [](const auto& entry) { return entry.second.expired(); });
  const auto copy = std::make_shared<WorkingCopy>();
  copy->id = id;
  copies[id.Key()] = copy;
  return copy;
}

void WorkingCopy::Read() {
  const auto statement = FindStatement(id);
  if (statement->Eof()) throw axo_err::Missed("dns_zone", id.name);
  std::string path = statement->file.Str();
  if (path == id.SignedFile()) path = id.MasterFile();
  if (!path.starts_with('/')) path = axo_file::ConcatPath(id.server->slaves, path);  // the server works there
  slave = !statement->IsMaster();
  foreign = path != id.MasterFile();

  std::string now = axo_file::ReadE(path);
  if (!now.empty() && now == content) return;
  // Parsed before content, serial and records are touched, so a failure here leaves those as they
  // were.
  std::vector<Record> read = ReadZone(id.name, path, now);
  content = std::move(now);
  serial = static_cast<std::uint32_t>(str::Int64(read.front().values["serial"]));

  std::map<std::string, std::uint64_t> numbers;
  for (const auto& [number, record] : records) numbers.emplace(record.Key(), number);
  records.clear();
  for (Record& record : read) {
    // Extracting uses a number up, so a second record with the same key gets a new one. If 2 of 1,
    // 2 and 3 has gone from the file, a new record becomes 4.
    if (const auto known = numbers.extract(record.Key())) {
      records.emplace(known.mapped(), std::move(record));
    } else {
      Add(std::move(record));
    }
  }
}

std::uint64_t WorkingCopy::Add(Record record) {
  records.emplace(++last_number_, std::move(record));
  return last_number_;
}

std::uint64_t WorkingCopy::Find(const std::string& key) const {
  for (const auto& [number, record] : records)
    if (record.Key() == key) return number;
  return 0;
}

void WorkingCopy::SetSerial(std::uint32_t next) {
  // The SOA has the lowest number. There must be records already, so Read comes first.
  Record& soa = records.begin()->second;
  soa.values["serial"] = str::Str(static_cast<long>(next));
  soa.written.clear();
}

}  // namespace tvo_dns
