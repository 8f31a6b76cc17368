#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <string>
#include <utility>
#include <vector>

/// A daily picture of how the panel is set up and used: one JSON file, to which every module adds a section of its own.
///
///   struct UserStat : specstat::EventSpecStat {
///     UserStat() : EventSpecStat("users") {}
///     void Collect(specstat::StatRawData& data) const override { FillFromQuery(data, "SELECT name FROM users",
///     {"name"}); }
///   };
namespace specstat {

/// A section in the making: a list of records.
class StatRawData {
 public:
  /// Only a later section has one before it to be separated from.
  void BeginModuleStat(const std::string& name, bool first);
  void AddData(const std::vector<std::pair<std::string, std::string>>& values);
  void EndModuleStat();
  const std::string& GetStatStr() const { return text_; }

 private:
  bool has_records_ = false;
  std::string text_;
};

/// The text as a JSON string with its quotes.
std::string JsonEscape(const std::string& text);

class EventSpecStat : public tvo_api::Event {
 public:
  explicit EventSpecStat(const std::string& name);
  void BeforeExecute(tvo_api::Session& ses) const override;

  /// Adds the section's records. What it throws is logged, and the section ends there.
  virtual void Collect(StatRawData& data) const = 0;

 protected:
  /// One record for each row of the panel's database. Of the columns named only digests leave the server.
  void FillFromQuery(StatRawData& data, const std::string& sql, const StringSet& depersonalized) const;
  std::string Depersonalize(const std::string& value) const;

 private:
  std::string name_;
};

/// The sections about the panel itself.
void MakeCollectors();

}  // namespace specstat
