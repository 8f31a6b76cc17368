#pragma once
#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <string>

namespace Json {
class Value;  // json/json.h
}

/// What a scan leaves: an archive STAMP.tar.gz with a folder of that stamp. In it are "stats.json" with the counters,
/// "scan.json" with the threats, and below "files" the infected files as they were.
///
/// "scan.json" is a list of records, each a list itself. The customer may have written it: nothing in it is certain,
/// not even its size, so it is read one record at a time.
namespace tvopriv_virusdie {

/// The archive's stamp, or an empty text for a name that isn't an archive's.
std::string GetRepIdentByFilename(const std::string& path);

/// The values of a record.
enum RecordPart : unsigned {
  RecordFile,
  RecordThreatId,
  RecordThreatName,
  RecordIncurable,
  RecordDoubt,
  RecordState,
  RecordCode,
  RecordSize
};

/// What has become of a threat.
enum class CureCode : int32_t { Error = -1, NonCurable = 0, Cured = 1, Deleted = 2, Unknown = 1000 };
CureCode CureCodeToEnum(int code);
std::string CureCodeToString(int code);

struct ThreatDesc {
  std::string threat_id, code;
  CureCode state = CureCode::Unknown;
};
void FillThreatDescByValue(ThreatDesc& threat, const Json::Value& record);

// Values of whatever type, or nothing: 0 and an empty text stand for what is missing.
uint64_t GetUIntVal(const Json::Value& object, const std::string& key);
std::string AsStringVal(const Json::Value& list, unsigned position);
int AsIntVal(const Json::Value& list, unsigned position);

/// The text without what a page can't hold: names of files, and code, can be any bytes.
std::string Shown(std::string text);

/// So much of a list is read; what follows would only take up room.
inline constexpr int64_t LongestList = 64 << 20;

/// Reads threats one after another. What follows the first 50,000, or the first 64 MiB of text, is left out: nobody
/// works through so many, and they would keep the panel busy.
class Records {
 public:
  explicit Records(std::istream& file);

  /// Steps to the next record that can be used; false at the end.
  bool Next();
  /// Its place in the list, in which the others count too.
  unsigned position() const { return position_; }
  const Json::Value& record() const { return *record_; }

 private:
  bool Cut(std::string& text);

  std::streambuf* file_;
  bool more_ = false;
  unsigned position_ = 0, next_ = 0;
  size_t size_ = 0;
  std::shared_ptr<Json::Value> record_;
};

/// Adds the other threats of the same file, by their positions: those that stand right before and behind it.
void FindRecordsBySameFilename(std::istream& file, const std::string& path, unsigned position,
                               std::map<unsigned, ThreatDesc>& threats);

}  // namespace tvopriv_virusdie
