#pragma once
#include <dns/server.h>
#include <dns/zonefile.h>

#include <memory>
#include <optional>

namespace tvo_dns {

/// A zone in memory. All handles of a thread share one.
struct WorkingCopy {
  /// The thread's, as it is; without records when nobody had it.
  static std::shared_ptr<WorkingCopy> Of(const ZoneId& id);

  /// Makes it what the zone's file holds now. Records that are still there keep their numbers, so that handles stay
  /// where they stand. Throws axo_err::Missed("dns_zone"), Fail("read_zone").
  void Read();

  std::uint64_t Add(Record record);
  /// The number of the record with that key; 0 when there is none.
  std::uint64_t Find(const std::string& key) const;
  void SetSerial(std::uint32_t serial);

  ZoneId id;
  Records records;
  std::optional<Records> accepted;  // what they were before the changes that no Commit has checked yet

  // What was read.
  std::string content;
  std::uint32_t serial = 0;
  bool slave = false;
  bool foreign = false;  // the file isn't one of ours

 private:
  std::uint64_t last_number_ = 0;
};

}  // namespace tvo_dns
