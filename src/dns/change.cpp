#include <dns/change.h>
#include <dns/dns.h>
#include <dns/signing.h>
#include <dns/statements.h>
#include <dns/tables.h>
#include <dns/way.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <tvoapi/module.h>
#include <tvoapi/unfinished.h>

#include <algorithm>
#include <list>

namespace tvo_dns {
namespace {

axo_log::Module logger("dns", "core");

constexpr char NoteKind[] = "zone";

thread_local Change* current = nullptr;
std::list<std::function<void(const ZoneEvent&)>> listeners;

/// For steps behind the commit: one that fails must not keep the others from being done.
template <class Step>
void Attempt(const std::string& what, Step step) {
  try {
    step();
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Can't %s: %s", what.c_str(), error.what());
  }
}

std::string Digest(const std::string& text) {
  axo_hash::Hash hash(axo_hash::htSha256);
  hash.Update(text);
  return hash.Str();
}

void Note(const ZoneId& id, StringMap facts = {}) {
  facts["view"] = id.view;
  tvo_api::NoteUnfinished(NoteKind, id.name, facts);
}

void RemoveFiles(const ZoneId& id) {
  for (const auto& path : {id.MasterFile(), id.SignedFile()}) axo_file::RemoveFile(path);
}

void RemoveSlaveFiles(const ZoneId& id) {
  for (const auto& path : {id.SlaveFile(), id.SlaveFile() + ".jnl"}) axo_file::RemoveFile(path);
}

/// The highest serial number that a zone had when it was deleted. Made anew on the same day, it must not begin below
/// what its slaves have.
constexpr char LastSerial[] = "var/dns.serial";

std::uint32_t KeptSerial() {
  return static_cast<std::uint32_t>(str::Int64(axo_file::ReadE(LastSerial)));
}

void KeepSerial(std::uint32_t serial) {
  constexpr std::uint32_t Most = 1000;  // changes in a day; numbers of another kind don't become everybody's
  serial += 2;                          // which PowerDNS may have added
  if (serial > KeptSerial() && serial - NextSerial(0) < Most)
    axo_file::Replace(LastSerial, str::Str(static_cast<long>(serial)));
}

/// Turns a statement that names one of the zone's own two files; false when there was nothing to do.
bool PointStatement(const ZoneId& id, bool is_signed) {
  const auto statement = FindStatement(id);
  if (statement->Eof() || statement->file.Str() != (is_signed ? id.MasterFile() : id.SignedFile())) return false;
  statement->file.Set(is_signed ? id.SignedFile() : id.MasterFile());
  statement->Post();
  return true;
}

/// The facts are "created", "deleted" and "slave", and "statement" with what stood there before.
void Repair(const ZoneId& id, bool kept, StringMap facts) {
  axo_file::Lock lock;
  lock.DoLock(ZonesLock, true);

  if (axo_file::Exists(id.WaitingFile())) {
    const auto text = Database().Get<ZoneTextTable>();
    if (text->Name.Lookup(id.Key()) && text->Digest == Digest(axo_file::Read(id.WaitingFile())))
      axo_file::Move(id.WaitingFile(), id.MasterFile());
    axo_file::RemoveFile(id.WaitingFile());
  }

  const auto statement = FindStatement(id);
  const bool gone = !kept && (facts.contains("created") || facts.contains("deleted"));
  const bool empty =
      !statement->Eof() && statement->file.Str() == id.MasterFile() && !axo_file::Exists(id.MasterFile());
  const bool restore = !gone && facts.contains("statement") && (statement->Eof() || empty);
  if ((gone || restore) && !statement->Eof()) statement->Delete();
  if (restore) statement->InsertRaw(facts["statement"]);
  if (gone) facts.contains("slave") ? RemoveSlaveFiles(id) : RemoveFiles(id);

  const bool is_signed = NeedsSigner(id);
  PointStatement(id, is_signed && axo_file::Exists(id.SignedFile()));
  if (is_signed) StartResign(id, {}, axo_task::AtCommit);

  // A server that doesn't run reads everything when it starts.
  Attempt("tell the name server of '" + id.name + "'", [&] {
    id.server->Reconfigure();
    if (const auto now = FindStatement(id); !now->Eof() && now->IsMaster()) id.server->Reload(id);
  });
}

}  // namespace

Change::Change() {
  Database().Query(Database().ForUpdate("SELECT id FROM core_dns_zone WHERE id=0"));
  lock_.DoLock(ZonesLock, true);
  former_ways_ = PresentWays();
  current = this;
}

Change::~Change() {
  End();
}

Change& Change::Get() {
  if (current) return *current;
  Database().GetRevision();  // the database's job must be the older one: it ends first at a commit, and last otherwise
  return *new Change;
}

std::shared_ptr<WorkingCopy> Change::Open(const ZoneId& id) {
  if (current)
    if (const auto entry = current->zones_.find(id.Key()); entry != current->zones_.end() && entry->second.copy)
      return entry->second.copy;
  const auto copy = WorkingCopy::Of(id);
  copy->Read();
  return copy;
}

std::vector<ZoneId> Change::Unchecked(const std::string& view) {
  std::vector<ZoneId> ids;
  if (!current) return ids;
  for (const auto& [key, entry] : current->zones_)
    if (entry.id.view == view && entry.copy && entry.copy->accepted) ids.push_back(entry.id);
  return ids;
}

const Ways* Change::FormerWays() {
  return current ? &current->former_ways_ : nullptr;
}

Change::Entry& Change::Touch(const ZoneId& id) {
  return zones_.try_emplace(id.Key(), Entry{.id = id}).first->second;
}

// Records.

WorkingCopy& Change::Edit(const ZoneId& id) {
  const auto copy = Open(id);  // others may have changed it before the lock was ours
  if (copy->slave) throw Fail("edit_slave", id.name);
  Touch(id).copy = copy;
  if (!copy->accepted) copy->accepted = copy->records;
  return *copy;
}

void Change::Accept(const ZoneId& id) {
  WorkingCopy& copy = Edit(id);
  Records before = *std::exchange(copy.accepted, {});
  if (copy.records == before && !copy.foreign && !Touch(id).renewed) return;
  try {
    Stage(Touch(id));
  } catch (...) {
    copy.records = std::move(before);
    throw;
  }
}

void Change::Stage(Entry& entry) {
  const ZoneId& id = entry.id;
  WorkingCopy& copy = *entry.copy;
  if (copy.records.empty()) throw Fail("read_zone", id.name);
  // PowerDNS adds up to 2 to the serial number of a signed zone. It may not be signed any more, or be BIND's now.
  copy.SetSerial(NextSerial(copy.serial) + (entry.renewed ? 2 : 0));
  const std::string text = ZoneText(copy.records);
  // Nobody else can save anything while all of it is read, checked and written, and the name server has it in memory.
  constexpr std::int64_t largest = 32 << 20;  // some 500,000 records
  const std::int64_t before = axo_file::Info(id.MasterFile(), axo_file::IgnoreMissed).Size();
  if (std::ssize(text) > std::max(largest, before)) throw Fail("zone_size", id.name);
  const axo_file::Tmp trial("tmp/zone");
  axo_file::Write(trial.path, text);
  CheckZone(id.name, copy.records, trial.path);

  Note(id);
  const auto folder = id.server->FolderAttrs(), file = id.server->FileAttrs();
  axo_file::MkDir(axo_file::SplitPath(id.WaitingFile()).first, &folder);
  axo_file::Replace(id.WaitingFile(), text, &file);
  entry.waiting = true;
  if (NeedsSigner(id)) {
    ExpectSigner(id);
    if (!entry.resign) entry.resign.emplace();
  }

  const auto row = Database().Get<ZoneTextTable>();
  if (!row->DbFind("name=?", id.Key())) {
    row->New();
    row->Name = id.Key();
  }
  row->Digest = Digest(text);
  row->Post();

  if (!copy.foreign) return;
  // Other zones may be served from that file too.
  const auto statement = FindStatement(id);
  Note(id, {{"statement", statement->RawRead()}});
  statement->file.Set(id.MasterFile());
  statement->Post();
  entry.restated = true;
  copy.foreign = false;
}

// Statements.

Change::Entry& Change::AddStatement(const ZoneId& id, const StringVector& masters) {
  // When BIND starts, it looks for a zone's latest changes in a file with such an ending, and doesn't serve the zone
  // when it finds another one's text there.
  for (const char* ending : {".jnl", ".jbk", ".jnw"})
    if (str::Lower(id.name).ends_with(ending)) throw Fail("zone_name", id.name);
  const bool slave = !masters.empty();
  const auto statement = FindStatement(id);
  if (!statement->Eof()) throw axo_err::Exists("name", id.name);
  Note(id, {{"created", "on"}});
  if (slave) Note(id, {{"slave", "on"}});
  statement->New();
  statement->name.Set(id.name);
  statement->type.Set(slave ? "slave" : "master");
  statement->file.Set(slave ? id.SlaveFile() : id.MasterFile());
  if (slave) statement->masters.Set(AddressList(masters));
  statement->Post();

  // With one bad statement the server would take no further change of any zone, and would not start again.
  if (const std::string fault = id.server->CheckConfig(); !fault.empty()) {
    statement->Delete();
    if (str::Lower(fault).find("'" + id.name) != std::string::npos && fault.find("already exists") != std::string::npos)
      throw axo_err::Exists("name", id.name);
    throw axo_err::Error("dns", "check_config").add_param("reason", fault, axo_access::AccessAdmin);
  }
  Entry& entry = Touch(id);
  entry.created = entry.restated = true;
  entry.slave = slave;
  return entry;
}

void Change::CreateMaster(const ZoneId& id, const Record& soa) {
  WorkingCopy& copy = *(AddStatement(id, {}).copy = WorkingCopy::Of(id));
  copy.records.clear();
  copy.accepted.emplace();
  copy.slave = copy.foreign = false;
  copy.serial = KeptSerial();
  copy.Add(soa);
}

void Change::CreateSlave(const ZoneId& id, const StringVector& masters) {
  AddStatement(id, masters);
}

void Change::SetMasters(const ZoneId& id, const StringVector& masters) {
  const auto statement = FindStatement(id);
  if (statement->Eof() || !statement->IsSlave()) throw Fail("not_slave", id.name);
  if (statement->masters.Str() == AddressList(masters)) return;
  Note(id);
  statement->masters.Set(AddressList(masters));
  statement->Post();
  Entry& entry = Touch(id);
  entry.restated = entry.slave = true;
}

void Change::Delete(const ZoneId& id) {
  const auto statement = FindStatement(id);
  if (statement->Eof()) throw axo_err::Missed("dns_zone", id.name);
  Entry& entry = Touch(id);
  if (!entry.created) {
    entry.deleted_slave = statement->IsSlave();
    Note(id, {{"deleted", "on"}, {"statement", statement->RawRead()}});
    if (statement->IsSlave()) Note(id, {{"slave", "on"}});
  }
  if (statement->IsMaster())
    Attempt("read the serial number of '" + id.name + "'", [&] { KeepSerial(Open(id)->serial); });
  statement->Delete();
  Database().Get<ZoneTextTable>()->DbDelete("name=?", id.Key());
  axo_file::RemoveFile(id.WaitingFile());
  if (entry.copy) entry.copy->content.clear();
  entry = {.id = id, .restated = true, .deleted_slave = entry.deleted_slave};
}

void Change::WriteTransfers(const Server& server, const std::string& text) {
  const auto attrs = server.FileAttrs();
  new axo_job::CreateFile(server.transfers, text, &attrs);
  new_transfers_ = &server;
}

// Signatures.

void Change::Renew(const ZoneId& id) {
  Touch(id).renewed = true;
  Accept(id);
}

void Change::ServeSigned(const ZoneId& id, bool is_signed) {
  if (id.server->SignsItself()) return;
  Note(id);
  Entry& entry = Touch(id);
  if (PointStatement(id, is_signed)) entry.restated = true;
  if (!is_signed) entry.resign.reset();
}

void Change::Resign(const ZoneId& id, const StringMap& record) {
  Touch(id).resign = record;
}

void Change::AtCommit(const std::string& what, std::function<void()> step) {
  steps_.emplace_back(what, std::move(step));
}

// The end.

void Change::PutInPlace(Entry& entry) {
  if (entry.deleted_slave) *entry.deleted_slave ? RemoveSlaveFiles(entry.id) : RemoveFiles(entry.id);
  if (entry.waiting) {
    constexpr int Reading = 10;  // seconds
    entry.hasty = axo_file::Info(entry.id.MasterFile(), axo_file::IgnoreMissed).Time() > time(nullptr) - Reading;
    return axo_file::Move(entry.id.WaitingFile(), entry.id.MasterFile());
  }
  if (!entry.created || entry.slave) return;
  entry.created = false;  // no text of it was ever accepted
  FindStatement(entry.id)->Delete();
}

void Change::TellServer() {
  if (new_transfers_) Attempt("tell the name server who may fetch zones", [&] { new_transfers_->ReadTransfers(); });
  const auto restated = std::ranges::find_if(zones_, [](const auto& zone) { return zone.second.restated; });
  if (restated != zones_.end())
    Attempt("tell the name server of new or deleted zones", [&] { restated->second.id.server->Reconfigure(); });

  for (const auto& zone : zones_) {
    const Entry& entry = zone.second;
    const bool just_read = entry.created && !entry.deleted_slave;
    Attempt("tell the name server of '" + entry.id.name + "'", [&] {
      if (entry.slave) entry.id.server->Fetch(entry.id);
      if (!entry.waiting) return;
      if (just_read) return entry.id.server->Announce(entry.id);
      entry.id.server->Reload(entry.id);
      // BIND drops the order, and doesn't say so, while it still reads the text before. Signed zones have another file.
      for (int tries = 50; entry.hasty && !entry.resign && tries > 0; --tries) {
        if (entry.id.server->HasRead(entry.id, entry.copy->records.begin()->second.values.at("serial"))) break;
        axo_proc::Sleep(100);
        entry.id.server->Reload(entry.id);
      }
    });
  }
}

void Change::onCommit() {
  std::vector<ZoneEvent> events;
  for (auto& zone : zones_) {
    Entry& entry = zone.second;
    const ZoneId& id = entry.id;
    Attempt("put the files of '" + id.name + "' in place", [&] { PutInPlace(entry); });
    if (entry.deleted_slave) events.push_back({ZoneEvent::Deleted, id.view, id.name, *entry.deleted_slave});
    if (entry.waiting || entry.slave)
      events.push_back({entry.created ? ZoneEvent::Created : ZoneEvent::Changed, id.view, id.name, entry.slave});
  }
  for (const auto& [what, step] : steps_) Attempt(what, step);
  TellServer();
  for (const auto& zone : zones_) {
    const Entry& entry = zone.second;
    if (entry.resign)
      Attempt("have '" + entry.id.name + "' signed", [&] { StartResign(entry.id, *entry.resign, axo_task::Now); });
  }
  End();
  for (const auto& event : events)
    for (const auto& listener : listeners)
      Attempt("follow the change of '" + event.name + "'", [&] { listener(event); });
}

void Change::onRollback() {
  for (const auto& [key, entry] : zones_)
    if (entry.waiting) axo_file::RemoveFile(entry.id.WaitingFile());
}

void Change::End() {
  // Handles that outlive it read their zones anew.
  for (const auto& [key, entry] : std::exchange(zones_, {})) {
    if (!entry.copy) continue;
    entry.copy->content.clear();
    entry.copy->accepted.reset();
  }
  if (current == this) current = nullptr;
  lock_.Release();
}

void LockZones() {
  Change::Get();
}

void OnZoneEvent(std::function<void(const ZoneEvent&)> listener) {
  const auto place = listeners.insert(listeners.end(), std::move(listener));
  tvo_api::_RegisterComponent(std::shared_ptr<void>(nullptr, [place](void*) { listeners.erase(place); }));
}

void RepairZonesAtStart(std::function<bool(const std::string&)> is_kept) {
  tvo_api::OnUnfinished(NoteKind, [is_kept](const std::string& name, StringMap facts) {
    Repair({&CurrentServer(), facts["view"], name}, is_kept(name), facts);
  });
}

}  // namespace tvo_dns
