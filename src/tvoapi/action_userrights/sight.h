#pragma once
#include <libaxo/db/table.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace tvo_api {
class ListAction;
}

/// What a caller sees from whom filters hide records.
namespace tvo_api::userrights {

/// All filters that are imposed on the caller in a list, and on whoever acts as him.
std::vector<Subject::Filter> FiltersOf(const Session& ses, const std::string& list);
/// The keys of what he sees in a list, below an element of another one or below none.
StringSet KeysIn(const Session& ses, const std::string& list, const std::string& plid);

/// Holds a request from outside to what its sender sees, whatever function it calls and by whatever parameter: a record
/// of a database that the request names, by a name or an id, is missing for him unless he sees it and its owner. What
/// the request itself has stored stays open to it. For all others it does nothing.
class Sight : axo_db::Watcher {
 public:
  explicit Sight(const Session& ses);
  ~Sight() override;
  Sight(const Sight&) = delete;

 private:
  void Found(axo_db::CustomTable& record) override;
  void Stored(axo_db::CustomTable& record) override;
  /// By what the request names the record; empty when it doesn't.
  std::string NameInRequest(axo_db::CustomTable& record) const;
  bool HasId(axo_db::CustomTable& record) const;
  bool IsHidden(axo_db::CustomTable& record);

  const Session& ses_;
  StringSet lists_;                        // that have filters
  std::string words_;                      // of the request
  std::string ids_, users_ids_;            // what can be ids of any record, and of users
  std::vector<const ListAction*> tables_;  // to whose records ids lead; none for all
  HiddenUsers users_;
  std::map<std::string, StringSet> keys_;  // by list
  std::set<std::pair<std::string, std::string>> stored_;
  axo_db::Watcher* before_ = nullptr;
};

}  // namespace tvo_api::userrights
