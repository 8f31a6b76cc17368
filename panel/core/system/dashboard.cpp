// Blocks of the start page.
#include <core/system/disk_stat.h>
#include <core/system/units.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_action_dashboard {
namespace {

using tvo_api::Session;

/// The page's texts; replies for programs don't bring them along.
class Words {
 public:
  explicit Words(const Session& ses) : messages_(ses.conn.lang(), ses.action.name(), true) {}
  // A text that is missing gives the second argument, which is empty unless the caller passes one.
  std::string operator()(const std::string& name, const std::string& otherwise = {}) const {
    return messages_.Has(name) ? messages_.Msg(name) : otherwise;
  }

 private:
  tvo_api::Messages messages_;
};

// No limit is told by 0 and gets black before any share is computed. Of a limit of 100, a use of
// 50 is green, 80 yellow and 95 red; exactly 70 is still green and exactly 90 still yellow.
std::string SetColor(std::int64_t limit, std::int64_t used) {
  const auto total = static_cast<double>(limit), now = static_cast<double>(used);
  if (limit == 0) return "black";
  if (now <= 0.7 * total) return "green";
  return now <= 0.9 * total ? "yellow" : "red";
}

// Takes rows out of the page's description that the reply doesn't fill.
void DropEmptyRows(const Session& ses) {
  // A row stays if at least one element of the reply has a child of its name. This must therefore
  // run after the elements have been added.
  for (const auto& row : ses.xml.GetNodes("/doc/metadata/rowdata/rowgroup/row"))
    if (!ses.xml.GetNode("/doc/elem/*[name()=" + axo_xml::EscapePropValue(row.GetProp("name")) + "]")) row.Unlink();
}

/// What the user may have, and what he has.
class DashboardLimit : public tvo_api::StdListAction {
 public:
  DashboardLimit() : StdListAction("dashboard.limit", 0x10000) {}

  void List(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    // Places the cached table on the caller's row, which GetLimits then reads.
    user->Assert(ses.auth.ext("id"));
    tvo_limit::UserUsages usages;
    tvo_limit::UserOptions options;
    tvo_limit::GetLimits(user, usages, options);

    const Words words(ses);
    for (const auto& [name, usage] : usages) {
      // A limit of 0 means unlimited. With 3 used of 10 the text becomes "3 / 10" and the unit in
      // brackets; a resource shows its limit alone and is blue, since no use is compared with it.
      std::string text = usage.limit ? str::Str(static_cast<long>(usage.limit)) : words("unlimited");
      if (!usage.resource) text = str::Str(static_cast<long>(usage.used)) + " / " + text;
      ses.NewElem();
      ses.AddChildNode(name, text + " (" + words(system_pages::Unit(name, true)) + ")");
      ses.NodeProp("color", usage.resource ? "blue" : SetColor(usage.limit, usage.used));
      // Names that Lists doesn't know get no link.
      if (const auto list = Lists().find(name); list != Lists().end()) ses.NodeProp("func", list->second);
    }
    // The order matters: a group counts as empty only once its unfilled rows are gone.
    DropEmptyRows(ses);
    ses.xml.RemoveNodes("/doc/metadata/rowdata/rowgroup[not(row)]");
  }

 private:
  /// Where the counted objects are shown.
  static const StringMap& Lists() {
    // The keys are the names under which GetLimits reports the usages. Several of them may lead to
    // the same list, as the three for databases do.
    static const StringMap lists = {
        {"limit_quota", "file"},
        {"limit_db", "db"},
        {"limit_dbsize", "db"},
        {"limit_db_users", "db"},
        {"limit_emaildomains", "emaildomain"},
        {"limit_emails", "email"},
        {"limit_webdomains", "webdomain"},
        {"limit_ftp_users", "ftp.user"},
        {"limit_domains", "domain"},
    };
    return lists;
  }
};

class DashboardSoftware : public tvo_api::StdListAction {
 public:
  DashboardSoftware() : StdListAction("dashboard.software", axo_access::AccessUser) {}

  void List(Session& ses) const override {
    StringMap versions;
    common_functions::GetVersions(versions);
    for (const auto& [name, version] : versions) {
      // A program without a known version gets no element, so DropEmptyRows takes its row out as
      // well.
      if (version.empty()) continue;
      ses.NewElem();
      ses.AddChildNode(name, version);
    }
    DropEmptyRows(ses);
  }
};

/// What the user's disk space is spent on.
class DashboardDisk : public tvo_api::ReportAction {
 public:
  DashboardDisk() : ReportAction("user_disk_report", 0x10000) {}

  void ReportExecute(Session& ses) const override {
    disk_stat::StatDisk::Usage usage;
    // This may come from a snapshot up to a quarter of an hour old. If all sizes are 0, or there
    // are none, the map is replaced by a single share; its 100 is only there to fill the chart and
    // isn't a size.
    disk_stat::StatDisk().GetStatDisk(usage, ses);
    // An empty chart is drawn as one free space.
    if (std::all_of(usage.begin(), usage.end(), [](const auto& item) { return item.second == 0; }))
      usage = {{"free", 100}};
    const Words words(ses);
    const auto chart = ses.NewNode("reportdata").AppendChild("disk_stat");
    for (const auto& [name, size] : usage) {
      const auto elem = chart.AppendChild("elem").SetProp("key", name);
      // The key above stays untranslated for programs to go by. A kind without a text of its own
      // is shown under its key.
      elem.AppendChild("name", words(name, name));
      elem.AppendChild("value", str::Str(static_cast<long>(size)));
    }
  }
};

/// Looks the versions up before somebody opens the start page.
class FirstLook : public axo_thread::SafeThread {
  void Process() override {
    // The map is thrown away: the call is made for its side effect alone.
    StringMap versions;
    common_functions::GetVersions(versions);
  }
};

TVO_MODULE(dashboard, "periodic") {
  // The lookup gets a thread of its own, so loading the module doesn't wait for it.
  axo_thread::GetAutoThreadList().Start("", FirstLook());
  new DashboardDisk;
  new DashboardLimit;
  new DashboardSoftware;
}

}  // namespace
}  // namespace tvopriv_action_dashboard
