/*
 * Reads the list of threats that a scan leaves, one record at a time, and turns loose JSON values
 * into typed ones. Records takes raw text from the stream's buffer: Cut separates one element, and
 * Next parses just that piece and keeps it with its position. FindRecordsBySameFilename runs
 * through the list this way to gather a record's neighbours. Records holds only a pointer to the
 * buffer, so the stream has to outlive it.
 */
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axoxml.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>

#include <cctype>

namespace tvopriv_virusdie {
namespace {

constexpr unsigned MostRecords = 50'000;
constexpr size_t LongestRecord = 1 << 20;  // as text; a longer one only counts

}  // namespace

std::string GetRepIdentByFilename(const std::string& path) {
  const std::string name = axo_file::SplitPath(path).second;
  const auto end = name.rfind(".tar.gz");
  return end == std::string::npos ? "" : name.substr(0, end);
}

CureCode CureCodeToEnum(int code) {
  // The enumerators from -1 to 2 have no gap, so the range check is enough for the cast; 7 ends as
  // Unknown.
  return code >= -1 && code <= 2 ? static_cast<CureCode>(code) : CureCode::Unknown;
}

std::string CureCodeToString(int code) {
  switch (CureCodeToEnum(code)) {
    case CureCode::Error:
      return "error";
    case CureCode::NonCurable:
      return "noncurable";
    case CureCode::Cured:
      return "viruscured";
    case CureCode::Deleted:
      return "filedeleted";
    case CureCode::Unknown:
      break;
  }
  return "unknown";
}

void FillThreatDescByValue(ThreatDesc& threat, const Json::Value& record) {
  threat.threat_id = AsStringVal(record, RecordThreatId);
  threat.code = AsStringVal(record, RecordCode);
  threat.state = CureCodeToEnum(AsIntVal(record, RecordState));
}

uint64_t GetUIntVal(const Json::Value& object, const std::string& key) {
  if (!object.isObject() || !object.isMember(key)) return 0;
  const Json::Value& value = object[key];
  return value.isConvertibleTo(Json::uintValue) ? value.asUInt64() : 0;
}

std::string AsStringVal(const Json::Value& list, unsigned position) {
  if (!list.isArray() || position >= list.size()) return {};
  const Json::Value& value = list[position];
  // A number comes as its digits and null as an empty text; asString would throw on a list or an
  // object.
  return value.isConvertibleTo(Json::stringValue) ? value.asString() : "";
}

int AsIntVal(const Json::Value& list, unsigned position) {
  if (!list.isArray() || position >= list.size()) return 0;
  const Json::Value& value = list[position];
  return value.isConvertibleTo(Json::intValue) ? value.asInt() : 0;
}

std::string Shown(std::string text) {
  size_t kept = 0;
  int sequence = 0, expected = 0;
  axo_xml::RemoveBadChars(text.data(), text.size(), kept, sequence, expected);
  text.resize(kept);
  return text;
}

Records::Records(std::istream& file) : file_(file.rdbuf()), record_(std::make_shared<Json::Value>()) {
  int c = file_->sbumpc();
  while (c != EOF && std::isspace(c)) c = file_->sbumpc();
  more_ = c == '[';
}

// The text up to the next comma of the list itself. One behind the last bracket would be no record.
bool Records::Cut(std::string& text) {
  text.clear();
  int depth = 0;
  for (bool quoted = false, escaped = false; more_;) {
    const int c = file_->sbumpc();
    if (c == EOF || ++size_ > static_cast<size_t>(LongestList)) {
      more_ = false;
      return false;  // the list ends in the middle of this record
    }
    if (!quoted && depth == 0 && (c == ',' || c == ']')) {
      more_ = c == ',';
      // Behind a comma even an empty piece is returned and takes a position; before the closing
      // bracket a blank one isn't, so "[]" has no records.
      return more_ || text.find_first_not_of(" \t\r\n") != std::string::npos;
    }
    if (quoted) {
      quoted = escaped || c != '"';
      escaped = !escaped && c == '\\';
    } else if (c == '"') {
      quoted = true;
    } else if (c == '[' || c == '{') {
      ++depth;
    } else if (c == ']' || c == '}') {
      --depth;
    }
    // Grows to one character above the limit at most. By that Next knows the record as too long,
    // while the loop still looks for its end.
    if (text.size() <= LongestRecord) text += static_cast<char>(c);
  }
  return false;
}

bool Records::Next() {
  for (std::string text; next_ < MostRecords && Cut(text);) {
    // Counted before the check, so a skipped record still uses up its position.
    position_ = next_++;
    *record_ = text.size() > LongestRecord ? Json::Value() : axo_rpc::ParseJson(text);
    if (record_->isArray() && record_->size() >= RecordSize) return true;
    AXO_DEBUG(logger, "Skip record due to size (less than %d elements)", static_cast<int>(RecordSize));
  }
  return false;
}

void FindRecordsBySameFilename(std::istream& file, const std::string& path, unsigned position,
                               std::map<unsigned, ThreatDesc>& threats) {
  std::map<unsigned, ThreatDesc> run;
  unsigned expected = 0;
  for (Records records(file); records.Next(); expected = records.position() + 1) {
    const bool same = AsStringVal(records.record(), RecordFile) == path;
    if (!same || records.position() != expected) {
      // A run of neighbours ends here. If it got past the wanted position it was the right one,
      // otherwise it is dropped. With files a, a, b, a and position 1, record 2 finds expected at
      // 2 and stops the search, with record 0 left in the run.
      if (expected > position) break;
      run.clear();
    }
    if (same && records.position() != position) FillThreatDescByValue(run[records.position()], records.record());
  }
  threats.merge(run);
}

}  // namespace tvopriv_virusdie
