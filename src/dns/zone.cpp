/*
 * Walks through the records of one zone and changes them by way of a draft. Opening a zone fetches
 * its working copy and stands at the first record; each move copies the record found there into a
 * new draft, which the setters change. Nothing of that reaches the zone before Post, which
 * normalizes the draft, checks it against the other records and stores it. Moving on without Post
 * drops what was set.
 */
#include <dns/change.h>
#include <dns/dns.h>
#include <libaxo/axostr.h>

namespace tvo_dns {
namespace {

/// The record that keeps another one out of the zone, and the word for why; no record when there is none.
std::pair<const Record*, const char*> Obstacle(const Records& records, const Record& record, std::uint64_t own_number) {
  // DNSSEC's own records may stand beside a CNAME, so they neither block nor are blocked: with a
  // CNAME at www, a new A for www is refused, an NSEC is not.
  const auto signs = [](const Record& one) { return one.type == "RRSIG" || one.type == "NSEC"; };
  for (const auto& [number, other] : records) {
    if (number == own_number || other.name != record.name || signs(other) || signs(record)) continue;
    if (other.Key() == record.Key()) return {&other, "dns_record"};
    if (other.type == "CNAME" || record.type == "CNAME") return {&other, "dns_cname_record"};
  }
  return {};
}

/// A new record without a TTL takes that of its set; any other gives the set its own.
void ShareTtl(Records& records, Record& record, bool is_new) {
  // With two A records at 300, a new one without a TTL becomes 300, and one with 600 raises both
  // to 600.
  for (auto& [number, other] : records) {
    if (other.name != record.name || other.type != record.type) continue;
    if (is_new && record.ttl.empty()) record.ttl = other.ttl;
    other.ttl = record.ttl;
  }
}

}  // namespace

std::string RecordSmartPtr::Key() const {
  return record_->Key();
}

std::string RecordSmartPtr::Name() const {
  return record_->name;
}

std::string RecordSmartPtr::Type() const {
  return record_->type;
}

std::string RecordSmartPtr::TTL() const {
  return record_->ttl;
}

std::string RecordSmartPtr::Addr() const {
  return record_->addr;
}

bool RecordSmartPtr::IsCustom() const {
  return record_->custom;
}

std::string RecordSmartPtr::GetValue(const std::string& field) const {
  if (field == "addr") return Addr();
  // A field that the record lacks reads as empty, and asking for it doesn't create it.
  const auto found = record_->values.find(field);
  return found == record_->values.end() ? "" : found->second;
}

RecordSmartPtr& RecordSmartPtr::SetName(const std::string& name) {
  record_->name = name;
  return *this;
}

RecordSmartPtr& RecordSmartPtr::SetTTL(const std::string& ttl) {
  record_->ttl = ttl;
  return *this;
}

RecordSmartPtr& RecordSmartPtr::SetAddr(const std::string& addr) {
  return SetValue("addr", addr);
}

RecordSmartPtr& RecordSmartPtr::SetValue(const std::string& field, const std::string& value) {
  (field == "addr" ? record_->addr : record_->values[field]) = value;
  return *this;
}

struct Zone::Data {
  std::shared_ptr<WorkingCopy> copy;
  std::uint64_t number = 0;       // of the current record; 0 for a new one
  std::shared_ptr<Record> draft;  // that record with what was set since; none at the end

  /// At the record with that number, or the first one behind it.
  void Stand(std::uint64_t from) {
    // Numbers may have gaps after deletions: from 4, with 3 and 7 left, this finds 7.
    const auto found = copy->records.lower_bound(from);
    const bool end = found == copy->records.end();
    number = end ? 0 : found->first;
    draft = end ? nullptr : std::make_shared<Record>(found->second);
  }

  Record& Draft() const {
    axo_err::Assert(draft, "the zone stands at no record");
    return *draft;
  }

  Records& Edit() const { return Change::Get().Edit(copy->id).records; }
};

Zone::Zone(const ZoneId& id) : data_(std::make_shared<Data>()) {
  data_->copy = Change::Open(id);
  First();
}

std::string Zone::Name() const {
  return AppendLastDot(data_->copy->id.name);
}

size_t Zone::Size() const {
  return data_->copy->records.size();
}

void Zone::First() {
  data_->Stand(0);
}

void Zone::Next() {
  // A new record has no successor, so from there it goes to the end; so it does when it already
  // stands there.
  data_->Stand(data_->number ? data_->number + 1 : UINT64_MAX);
}

bool Zone::Eof() const {
  return !data_->draft;
}

bool Zone::Find(const std::string& key) {
  const std::uint64_t number = data_->copy->Find(key);
  // Find gives 0 for an unknown key, and standing at 0 would mean the first record.
  data_->Stand(number ? number : UINT64_MAX);
  return !Eof();
}

void Zone::Assert(const std::string& key) {
  if (!Find(key)) throw axo_err::Missed("dns_record", key);
}

RecordSmartPtr Zone::Current() const {
  data_->Draft();
  return RecordSmartPtr(data_->draft);
}

StringMap Zone::GetCurentRecord() const {
  const Record& record = data_->Draft();
  StringMap fields = record.values;
  // What is inserted doesn't replace a field of the same name among the values.
  fields.insert({{"key", record.Key()},
                 {"name", record.name},
                 {"type", record.type},
                 {"ttl", record.ttl},
                 {"addr", record.addr}});
  return fields;
}

RecordSmartPtr Zone::New(const std::string& type) {
  data_->number = 0;
  data_->draft = std::make_shared<Record>(Record{.type = str::Upper(type)});
  return Current();
}

void Zone::Post() {
  Records& records = data_->Edit();
  // The record may be gone from the zone since the draft was taken.
  const auto stored = records.find(data_->number);
  const bool is_new = data_->number == 0;
  if (!is_new && stored == records.end()) throw axo_err::Missed("dns_record", data_->Draft().Key());

  Record record = Normalize(data_->Draft(), Name(), is_new ? nullptr : &stored->second);
  // This comes before the TTLs are shared, so a refused record leaves those of its set as they
  // were.
  if (const auto [other, why] = Obstacle(records, record, data_->number); other)
    throw axo_err::Exists(why, other->type == "SOA" ? other->name + " SOA" : other->Key());
  ShareTtl(records, record, is_new);
  if (is_new) data_->number = data_->copy->Add(record);
  // The draft takes the normalized form too, and with its number set, a second Post updates the
  // record instead of adding another.
  records[data_->number] = data_->Draft() = record;
}

void Zone::Delete() {
  if (data_->Draft().type == "SOA") throw Fail("del_soa", Name());
  // The number is kept after the erasure, so Next finds the record behind the gap. A loop that
  // deletes must not call Next again for it.
  data_->Edit().erase(data_->number);
  Next();
}

void Zone::Append(const std::string& name, const std::string& type, const std::string& addr) {
  Records& records = data_->Edit();
  Record record = Normalize({.name = name, .type = str::Upper(type), .addr = addr}, Name(), nullptr);
  // Unlike Post, this passes over a record that is already there or clashes with a CNAME, without
  // an error. The current record stays where it is.
  if (Obstacle(records, record, 0).first) return;
  ShareTtl(records, record, true);
  data_->copy->Add(record);
}

void Zone::Commit() {
  const WorkingCopy& copy = *data_->copy;
  // For any other copy this does nothing, and doesn't say so.
  if (copy.accepted || (copy.foreign && !copy.slave)) Change::Get().Accept(copy.id);
}

}  // namespace tvo_dns
