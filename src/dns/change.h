#pragma once
#include <dns/copy.h>
#include <dns/way.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>

#include <functional>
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
  /// Where names led before the thread's changes; nothing without any.
  static const Ways* FormerWays();

  /// The copy of a master zone, to be changed.
  WorkingCopy& Edit(const ZoneId& id);
  /// Checks the copy and lets its text wait for the commit. After a failure the copy is as it was accepted last.
  void Accept(const ZoneId& id);

  void CreateMaster(const ZoneId& id, const Record& soa);
  void CreateSlave(const ZoneId& id, const StringVector& masters);
  void SetMasters(const ZoneId& id, const StringVector& masters);
  void Delete(const ZoneId& id);
  void WriteTransfers(const Server& server, const std::string& text);

  /// Accepts the zone under a new serial number, also if no record is different: slaves are to fetch it.
  void Renew(const ZoneId& id);
  /// Has BIND serve the zone's signed file, or the plain one again.
  void ServeSigned(const ZoneId& id, bool is_signed);
  /// Has the signer run after the commit, once. It asks for that change of a record to be undone if it fails.
  void Resign(const ZoneId& id, const StringMap& record);
  /// A step for the commit, just before the name server is told.
  void AtCommit(const std::string& what, std::function<void()> step);

  ~Change() override;

 protected:
  void onCommit() override;
  void onRollback() override;

 private:
  struct Entry {
    ZoneId id;
    std::shared_ptr<WorkingCopy> copy;  // only while it is being changed
    bool waiting = false;               // its next text is on disk
    bool hasty = false;                 // the name server may still be reading the text before
    bool restated = false;              // its statement has come, gone or changed
    bool created = false;
    bool slave = false;
    bool renewed = false;
    std::optional<StringMap> resign;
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
  Ways former_ways_;
  std::map<std::string, Entry> zones_;
  std::vector<std::pair<std::string, std::function<void()>>> steps_;
  const Server* new_transfers_ = nullptr;
};

}  // namespace tvo_dns
