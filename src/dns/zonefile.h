#pragma once
#include <dns/record.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

/// The file of a zone.
namespace tvo_dns {

/// By numbers that give their order, and that stay while others come and go. The SOA is the first.
using Records = std::map<std::uint64_t, Record>;

/// The records in that file, whose content is given; the SOA comes first. Any file that a name server reads or writes
/// will do. Throws Fail("read_zone").
std::vector<Record> ReadZone(const std::string& zone, const std::string& path, const std::string& content);

/// One record a line, each with its full name.
std::string ZoneText(const Records& records);

/// Throws Fail with the reason when a name server would not serve these records, which that file holds.
void CheckZone(const std::string& zone, const Records& records, const std::string& path);

/// The number that follows a serial number: one more, and at least today's YYYYMMDD00.
std::uint32_t NextSerial(std::uint32_t serial);

/// Gives the zone in that file its next serial number, and returns its new text. The caller holds the zones' lock.
std::string RaiseSerial(const std::string& zone, const std::string& path);

}  // namespace tvo_dns
