#pragma once
#include <libaxo/axotypes.h>

#include <optional>
#include <string>

/// A record in memory, and as a line of a zone's file.
namespace tvo_dns {

struct Record {
  std::string name, type, ttl, addr;
  StringMap values;  // the other fields of its type
  bool custom = false;
  /// The data as they were read, for as long as nobody changes them: where a text is cut into strings can matter.
  std::string written;

  std::string Key() const;
  /// "NAME [TTL] IN TYPE DATA", without a line end.
  std::string Line() const;
  bool operator==(const Record&) const = default;
};

/// Reads such a line. Nothing when it needs more of its file to be understood: a relative name, a second line.
std::optional<Record> ParseRecord(const std::string& line);

/// The record as its zone keeps it; `stored` is what it was before, if it isn't new. Throws Fail("record_...") with the
/// value that no name server would take, or that would mean something else in a file.
Record Normalize(Record record, const std::string& zone, const Record* stored);

}  // namespace tvo_dns
