// The catalogue is a copy of an Atom feed of several pages. All of them are fetched before the first row is written.
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <tvoapi/action.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <web/aps/action_aps.h>
#include <web/aps/aps_settings.h>

#include <algorithm>

namespace tvopriv_action_aps {
namespace {

using axo_xml::XmlNode;
using tvo_db::GetCache;
using tvo_db::Sql;

const char Atom[] = "http://www.w3.org/2005/Atom";
const char Updated[] = "ApsRepositoryUpdated";

constexpr int Attempts = 5, PageSeconds = 120;
constexpr long MaxPages = 1000;
constexpr int64_t MaxPageSize = 32 << 20, MaxFeedSize = 512 << 20;

// ---- Fetching

/// The catalogue's own feed and a further one. Either may be empty, the first only along with the second.
std::pair<std::string, std::string> Addresses() {
  const std::string main = axo_cf::GetParam("ApsRepository"), extra = axo_cf::GetParam("ApsExtRepository");
  return main.empty() ? std::pair{extra, main} : std::pair{main, extra};
}

// A page that says "maintenance" parses too, and must not count as an empty catalogue.
bool IsFeed(const std::string& path) try {
  return bool(axo_xml::XmlFile(path).GetNode("/ns:feed", "ns", Atom));
} catch (const axo_err::Error&) {
  return false;
}

/// The documents of one refresh, as files.
class Feed {
 public:
  /// Throws an error of type "failed_fetch_aps" when not even the first one comes.
  explicit Feed(Session& ses) : folder_("tmp/aps.cache") {
    folder_.keep = axo_cf::FindOption("APSDebug");
    const auto [main, extra] = Addresses();
    const long count = !main.empty() && Fetch(main, 1) == 200 ? PageCount() : -1;
    if (count < 0 || count > MaxPages) {
      axo_file::RemoveFile(ProgressIdFile);
      throw axo_err::Error("failed_fetch_aps", "", main);
    }
    ses.ProgressSetComment("downloading");
    ses.ProgressAddSteps(2 * count + 1);
    for (long page = 1; page <= count; ++page) {
      const int status =
          Fetch(main + (main.find('?') == std::string::npos ? "?page=" : "&page=") + str::Str(page), Attempts);
      // Some servers count from 0, and don't have the page that "last" names.
      if (status != 200 && !(page == count && status / 100 == 4)) whole = false;
      ses.ProgressAddDone(1);
    }
    if (!extra.empty() && Fetch(extra, Attempts) != 200) whole = false;
  }

  StringVector pages;
  bool whole = true;

 private:
  int Fetch(const std::string& url, int attempts) {
    const std::string path = folder_.path + "/" + str::Str(std::ssize(pages) + 1);
    int status = 0;
    while (size_ < MaxFeedSize && status != 200 && status / 100 != 4 && attempts--)
      status = Download(url, path, MaxPageSize, PageSeconds);
    if (status != 200) return status;
    if (!IsFeed(path)) return 0;
    size_ += axo_file::Info(path).Size();
    pages.push_back(path);
    return status;
  }

  long PageCount() const {
    const auto last = axo_xml::XmlFile(pages.front()).GetNode("//ns:link[@rel='last']", "ns", Atom);
    return last ? std::max(0L, str::Int(str::CRGetWord(last.GetProp("href"), '='))) : 0;
  }

  axo_file::TmpDir folder_;
  int64_t size_ = 0;
};

// ---- Recording

/// The values of a version, by name and language.
using Items = std::map<std::pair<std::string, std::string>, std::multiset<std::string>>;

// It becomes part of an element's name in backups.
std::string Language(const XmlNode& item) {
  const std::string lang = item.GetProp("xml:lang").substr(0, APSEntry::LangSize);
  return lang.empty() ? lang : EscapeApsField(lang);
}

/// False for a package that is of no use here.
bool ReadEntry(const XmlNode& entry, std::string& title, Items& items) {
  static const StringSet texts = {"repository", "name", "version", "release", "summary", "description"};
  for (const auto& child : Children(entry)) {
    const std::string name = str::CRGetWord(child.Name(), ':'), text = child.Str();
    if (name == "name") title = text;
    if (name == "name" && (str::Lower(text).find("plesk") != std::string::npos || text.size() > MaxText)) return false;
    if (name == "repository" && !APSInfo::repos.contains(str::Trim(text))) {
      AXO_DEBUG(logger, "Skip unsupported APS repository '%s'", str::Trim(text).c_str());
      return false;
    }
    if (texts.contains(name)) items[{name, Language(child)}].insert(text);
    if (name == "link" && child.GetProp("a:type") == "aps" && !items.contains({"file", ""})) {
      items[{"file", ""}] = {child.GetProp("href")};
      items[{"size", ""}] = {child.GetProp("length")};
    }
    if (name == "categories")
      for (const auto& category : Children(child, "a:category")) items[{"category", ""}].insert(category.Str());
  }
  return true;
}

/// Rows that are right stay, and so do those of names and languages that the feed is silent about.
void StoreItems(const APS& version, Items items) {
  StringVector stale;
  for (auto row = GetCache()->Query("SELECT id, name, lang, value FROM aps_entry WHERE aps = " + version.Id);
       !row->Eof(); row->Next()) {
    const auto wanted = items.find({row->AsString(1), row->AsString(2)});
    if (wanted != items.end() && wanted->second.extract(row->AsString(3)).empty()) stale.push_back(row->AsString(0));
  }
  const auto entry = GetCache()->Get<APSEntry>();
  if (!stale.empty()) entry->DbDelete("id IN (" + str::Join(stale, ",") + ")");
  for (const auto& [key, values] : items)
    for (const auto& value : values) entry->Add(version, key.first, key.second, value);
}

const std::string NotInstalled = " AND id NOT IN (SELECT DISTINCT aps FROM aps_assign)";

void RecordEntry(const XmlNode& entry, const std::string& stamp) {
  const std::string id = str::url::Decode(entry.Text("id"));
  if (!IsGoodCatalogId(id)) {
    AXO_LOG(logger, WARNING, "Skip APS package with bad id '%s'", str::url::Encode(id.substr(0, MaxText)).c_str());
    return;
  }
  const auto version = GetCache()->Get<APS>();
  const bool known = version->DbFind("catalog_id = ?", id);
  std::string title;
  Items items;
  if (!ReadEntry(entry, title, items)) {
    if (known) version->DbDelete("catalog_id = ?" + NotInstalled, id);
    return;
  }
  if (!known) {
    version->New();
    version->CatalogId = id;
  }
  if (!title.empty()) version->Name = title;
  version->Timestamp.Set(stamp);
  version->Post();
  StoreItems(*version, std::move(items));
}

void RecordPage(const std::string& path, const std::string& stamp) {
  const auto os = axo_env::GetOsType();
  const std::string platform = os == axo_env::FreeBSD ? "FreeBSD" : os == axo_env::Windows ? "Windows" : "Linux";
  // By the prefix: "a" is whichever name space the feed binds to it.
  const std::string entries =
      "//ns:entry[*[name()='a:platforms']/*[name()='a:platform'][@name='unspecified' or @name='" + platform + "']]";
  for (const auto& entry : axo_xml::XmlFile(path).GetNodes(entries, "ns", Atom)) RecordEntry(entry, stamp);
}

/// The newest stamp marks what is in the catalogue. So a whole feed gets a newer one, whatever the clock says, and a
/// part of one joins what is there.
std::string ChooseStamp(bool whole) {
  const std::string last = GetCache()->Query("SELECT MAX(timestamp) FROM aps")->Str(), now = axo_date::DateTime();
  if (last.empty() || (whole && now > last)) return now;
  return whole ? axo_date::DateTime(time_t(axo_date::DateTime(last)) + 1).AsDateTime() : last;
}

/// What has left the feed goes. What is installed somewhere stays, but can't be chosen any more.
void Retire(const std::string& stamp) {
  const std::string left = Sql("(timestamp IS NULL OR timestamp <> ?)", stamp);
  const auto version = GetCache()->Get<APS>();
  version->DbDelete(left + NotInstalled);
  GetCache()->Query("UPDATE aps SET userusable='off', userdefault='off' WHERE " + left);
  version->ClearCache(false);
}

// ---- The administrator's rules

/// The versions that a rule enables, in the order in which it takes them.
StringVector Choose(const UpdRuleDesc& rule, const StringMap& versions) {
  StringVector chosen;
  for (const auto& [version, id] : versions)
    if (rule.kind != RuleKind::Definite || version == rule.version) chosen.push_back(version);
  if (rule.kind == RuleKind::Newest) std::ranges::reverse(chosen);
  chosen.resize(std::min<size_t>(chosen.size(), rule.quantity));
  return chosen;
}

void SetFlags(const std::string& id, bool usable, bool is_default) {
  const auto version = VersionById(id);
  version->UserUsable = usable;
  version->UserDefault = is_default;
  version->Post();
}

void ApplyRule(const std::string& name, const UpdRuleDesc& rule, const VerRuleDesc& preferred) {
  const auto list = ListVersions(name);
  StringMap usable, all;
  GetApsMapByXpath(list, "/doc/elem[userusable='on']", usable);
  GetApsMapByXpath(list, "/doc/elem", all);
  if (!usable.empty() && !rule.forced) return;
  for (const auto& [version, id] : usable) SetFlags(id, false, false);

  const StringVector chosen = Choose(rule, all);
  if (chosen.empty()) return;
  const bool definite = preferred.kind == RuleKind::Definite;
  std::string first = (definite ? RuleKind::Newest : preferred.kind) == rule.kind ? chosen.front() : chosen.back();
  if (definite && std::ranges::count(chosen, preferred.version)) first = preferred.version;
  for (const auto& version : chosen) SetFlags(all[version], true, version == first);
}

struct ActionAPSCache : tvo_api::Action {
  ActionAPSCache() : Action("aps.cache", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    if (ses.Checked("auto") && axo_cf::FindOption(Updated)) return;
    if (!ses.Param("progressid").empty()) axo_file::Write(ProgressIdFile, ses.Param("progressid"));
    const Feed feed(ses);

    ses.ProgressSetComment("caching");
    const std::string stamp = ChooseStamp(feed.whole);
    for (const auto& page : feed.pages) {
      RecordPage(page, stamp);
      ses.ProgressAddDone(1);
    }
    if (feed.whole) {
      Retire(stamp);
      ApsSettings settings;
      settings.CacheRules();
      for (const auto& [name, rule] : settings.rules) ApplyRule(name, rule, settings.GetVerRule(name));
      axo_cf::SetOption(Updated, true);
    } else {
      ses.NewBanner("aps_incomplete", Session::Banner::Warning);
    }
    // By its name a browser would not find the way back to the list.
    ses.conn.format().IsHtml() ? ses.Ok(Session::OkList, "aps.catalog") : ses.Ok();
  }
};

}  // namespace

void AddRefresh() {
  new ActionAPSCache;
}

void AutoupApsRepo() {
  if (axo_cf::FindOption(Updated) || Addresses().first.empty()) return;
  AXO_DEBUG(logger, "APS repository is not up to date. We should update it");
  try {
    axo_task::LongTask("sbin/axoctl", "apsupdate", "apstasks")
        .SetParams({"-m", "panvera", "aps.cache", "auto=on"})
        .Start(axo_task::AtCommit | axo_task::Reenter);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to create APS update task: %s", error.what());
  }
}

}  // namespace tvopriv_action_aps
