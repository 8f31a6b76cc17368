#include <dns/dns.h>
#include <dns/zonefile.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <chrono>
#include <sstream>

namespace tvo_dns {
namespace {

constexpr int Patience = 120;      // seconds
constexpr int MaxOfOneKind = 100;  // records of one name and type: BIND refuses a zone with more
constexpr char Head[] = "; The panel writes this file. Records that are added by hand stay, comments don't.\n";

/// Nothing when a line is more than a plain record.
std::optional<std::vector<Record>> ReadLines(const std::string& text) {
  std::vector<Record> records;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (line.empty() || line.starts_with(';') || (records.empty() && line.starts_with("$TTL "))) continue;
    auto record = ParseRecord(line);
    if (!record) return {};
    records.push_back(std::move(*record));
  }
  const auto soa = std::ranges::find(records, "SOA", &Record::type);
  if (soa == records.end()) return {};
  std::rotate(records.begin(), soa, soa + 1);
  return records;
}

/// The zone in plain records, by BIND's own reading. It is to be shown and mended also when it has faults.
std::string Compile(const std::string& zone, const std::string& path, const std::string& content) {
  const char* format = content.starts_with('\0') ? "raw" : "text";
  axo_proc::Execute compiler({"named-compilezone", "-q", "-j", "-i", "none", "-k", "ignore", "-n", "ignore", "-f",
                              format, "-s", "full", "-o", "-", zone, path},
                             axo_proc::Execute::OutPipe);
  const std::string text = compiler.SetTimeout(Patience).Str();
  return compiler.Result() == 0 ? text : "";
}

/// The line that says what is wrong, without the names of files. Warnings come before it, and a summary behind it.
std::string Reason(const std::string& output, const std::string& zone, const std::string& path) {
  std::string reason;
  std::istringstream lines(output);
  for (std::string line; std::getline(lines, line);)
    if (!line.ends_with("not loaded due to errors.") && line.find("loading from master file") == std::string::npos)
      reason = line;
  if (const size_t at = reason.find(path + ':'); at != std::string::npos) {
    reason.erase(0, at + path.size());
    str::GetWord(reason, ": ");
  }
  return str::Replace(reason, "zone " + zone + "/IN: ", "");
}

/// What the checker lets pass, though the server or the signer stumbles over it.
void CheckSets(const Records& records) {
  std::map<std::pair<std::string, std::string>, int> sets;
  for (const auto& [id, record] : records)
    if (++sets[{record.name, record.type}] > MaxOfOneKind)
      throw Fail("too_many_records", record.name).add_param("max", MaxOfOneKind);
  for (const auto& [set, count] : sets)
    if (set.second == "DS" && !sets.contains({set.first, "NS"})) throw Fail("ds_without_ns", set.first);
}

}  // namespace

std::vector<Record> ReadZone(const std::string& zone, const std::string& path, const std::string& content) {
  auto records = content.starts_with(Head) ? ReadLines(content) : std::nullopt;
  if (!records && !content.empty()) records = ReadLines(Compile(zone, path, content));
  if (!records) throw Fail("read_zone", zone);
  return std::move(*records);
}

std::string ZoneText(const Records& records) {
  std::string text = Head + ("$TTL " + GetDefaultTTL()) + '\n';
  for (const auto& [id, record] : records) text += record.Line() + '\n';
  return text;
}

// A server that is told to reload a zone says "queued", also of one that it then refuses; after its next start that
// zone is gone.
void CheckZone(const std::string& zone, const Records& records, const std::string& path) {
  CheckSets(records);
  axo_proc::Execute checker({"named-checkzone", "-k", "fail", "-i", "local", zone, path}, axo_proc::Execute::OutAndErr);
  const std::string output = checker.SetTimeout(Patience).Str();
  if (checker.Result() != 0) throw Fail("check_zone", Reason(output, zone, path));
}

std::uint32_t NextSerial(std::uint32_t serial) {
  using namespace std::chrono;
  const auto now = system_clock::now();
  const auto day = floor<days>(now);
  const year_month_day today(day);
  const std::uint32_t date = int(today.year()) * 10000 + unsigned(today.month()) * 100 + unsigned(today.day());
  // A zone that is lost and made anew must not begin below what its slaves already have of this day.
  const auto quarter = static_cast<std::uint32_t>((now - day) / minutes(15));
  return std::max(serial + 1, date * 100 + quarter);
}

std::string RaiseSerial(const std::string& zone, const std::string& path) {
  const std::string content = axo_file::Read(path);
  std::vector<Record> records = ReadZone(zone, path, content);
  Record& soa = records.front();
  soa.values["serial"] = str::Str(static_cast<long>(NextSerial(str::Int64(soa.values["serial"]))));
  soa.written.clear();

  // The tools don't know the panel's settings.
  std::string text = Head;
  if (const size_t ttl = content.find("\n$TTL "); ttl != std::string::npos)
    text += str::CGetWord(content.substr(ttl + 1), '\n') + '\n';
  for (const Record& record : records) text += record.Line() + '\n';
  const axo_file::Attrs attrs = axo_file::Info(path).GetAttrs();
  axo_file::Replace(path, text, &attrs);
  return text;
}

}  // namespace tvo_dns
