#pragma once
#include <dns/copy.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>

#include <map>
#include <memory>

namespace tvo_dns {

/// Whoever writes a zone's file or statement holds this lock, in the panel and in its tools. The database's own lock
/// comes first, and nobody calls the panel meanwhile.
inline constexpr char ZonesLock[] = "var/dns.lock";

/// All that one transaction does to zones; it holds the lock until it ends.
///
/// Statements change at once and are taken back with the request. A zone's next text waits beside its file. The name
/// server reads neither until the commit tells it to, once for everything.
class Change : public axo_job::SafeJob {
 public:
  /// The thread's, which is begun if there is none.
  static Change& Get();
  /// The thread's copy of a zone: as the change has made it, or else as its file is now.
  static std::shared_ptr<WorkingCopy> Open(const ZoneId& id);
  /// The zones of a view in which the thread has changes that wait for Accept.
  static std::vector<ZoneId> Unchecked(const std::string& view);

  /// The copy of a master zone, to be changed.
  WorkingCopy& Edit(const ZoneId& id);
  /// Checks the copy and lets its text wait for the commit. After a failure the copy is as it was accepted last.
  void Accept(const ZoneId& id);

  void CreateMaster(const ZoneId& id, const Record& soa);
  void CreateSlave(const ZoneId& id, const StringVector& masters);
  void SetMasters(const ZoneId& id, const StringVector& masters);
  void Delete(const ZoneId& id);
  void WriteTransfers(const Server& server, const std::string& text);

  ~Change() override;

 protected:
  void onCommit() override;
  void onRollback() override;

 private:
  struct Entry {
    ZoneId id;
    std::shared_ptr<WorkingCopy> copy;  // only while it is being changed
    bool waiting = false;               // its next text is on disk
    bool restated = false;              // its statement has come, gone or changed
    bool created = false;
    bool slave = false;
    std::optional<bool> deleted_slave;  // set when the zone that stood before was deleted: whether it was a slave
  };

  Change();
  Entry& Touch(const ZoneId& id);
  Entry& AddStatement(const ZoneId& id, const StringVector& masters);
  void Stage(Entry& entry);
  static void PutInPlace(Entry& entry);
  void TellServer();
  void End();

  axo_file::Lock lock_;
  std::map<std::string, Entry> zones_;
  const Server* new_transfers_ = nullptr;
};

}  // namespace tvo_dns
