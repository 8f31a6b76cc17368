#include <libaxo/axostr.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/searchindex.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/connection.h>
#include <tvoapi/stddb.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace core {
namespace {

using tvo_api::Session;

/// Finds records by their words: a record is a hit when one of its columns has, for each word of the text, one that
/// begins so. Other modules say what a hit is, and take away what the caller may not see.
class ActionGlobalIndex : public tvo_api::ListAction {
 public:
  ActionGlobalIndex() : ListAction("globalindex", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    std::set<std::string> words;
    axo_db::SplitIndexValues(str::Lower(ses.Param("elid")), words);
    using Hit = std::pair<std::pair<std::string, std::string>, std::string>;
    std::map<Hit, size_t> hits;
    auto* db = tvo_api::GetDb();
    for (const auto& word : words) {
      std::set<Hit> found;
      // The database knows more letters than English has. Words from before it did are as they were then.
      for (const auto& form : StringSet{word, db->Query("SELECT LOWER(?)", word)->Str()}) {
        // A range instead of LIKE: it uses the index, and nothing in the word has a meaning.
        const auto rows = db->Query(
            "SELECT table_name, table_field, record_id FROM global_index WHERE field_value >= ? AND field_value < ?",
            form, form + "\xF4\x8F\xBF\xBF");
        for (; !rows->Eof(); rows->Next()) found.insert({{rows->AsString(0), rows->AsString(1)}, rows->AsString(2)});
      }
      for (const auto& hit : found) ++hits[hit];
    }
    for (const auto& [hit, count] : hits) {
      if (count != words.size()) continue;
      ses.NewElem();
      ses.AddChildNode("id", hit.second);
      ses.AddChildNode("table", hit.first.first);
      ses.AddChildNode("field", hit.first.second);
    }
  }
};

/// The reports that the caller may open.
class ActionReportList : public tvo_api::ListAction {
 public:
  ActionReportList() : ListAction("reportlist", axo_access::AccessUser) {}

  void List(Session& ses) const override {
    const std::string prefix = "report.";
    for (const auto& action : tvo_api::InternalCall("actionlist").GetNodes("/doc/elem/action")) {
      const std::string func = action.Str(), id = func.substr(std::min(prefix.size(), func.size()));
      if (!str::StartsWith(func, prefix) || id.find('.') != std::string::npos) continue;
      if (!tvo_api::GetAction(func).Authorize(ses.auth)) continue;
      const std::string caption = tvo_api::Messages(ses.conn.lang(), func, true).Msg("title");
      ses.NewElem();
      ses.AddChildNode("id", id);
      ses.AddChildNode("report", caption.empty() ? id : caption);
    }
  }
};

TVO_MODULE(core_search, "") {
  new ActionGlobalIndex;
  new ActionReportList;
}

}  // namespace
}  // namespace core
