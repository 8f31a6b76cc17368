/*
 * Keeps the descriptions of the log analyzers, and the password on a site's reports. Descriptions
 * are records in the settings files: the edit and delete functions change the main file alone,
 * while lookups read it first and then the others, so its record wins when a name occurs twice.
 * MakeAnalyzerFunctions registers the record type before it creates the functions and events that
 * use it. When the form of a site has been submitted, an event compares it with the stored
 * protection of /webstat and calls the webdomain.diraccess functions to add, renew or remove it.
 */
#include <core/feature/catalog/in_use.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig_file.h>
#include <tvodb/tvodb.h>
#include <web/logs/web_logrotate.h>
#include <web/webdomain/action_webdomain.h>

namespace tvopriv_web_logrotate {
namespace {

namespace sites = tvopriv_action_webdomain;

constexpr axo_access::AccessMask SuperAndSystem = 0xC0000000;
const std::string Statistics = "/webstat";

// ---- Descriptions

void TeachSettingsFile() {
  // A local static is initialized once, so further calls don't add the type again. The comma gives
  // it a value whatever Add returns.
  [[maybe_unused]] static const bool once = (axo_cf::AxoConf::Instance().Add<Analyzer>(), true);
}

std::vector<ConfRef> SettingsFiles() {
  auto files = axo_cf::Others();
  // The main file has to stand in front, because both lookups prefer the first record of a name.
  files.insert(files.begin(), axo_cf::Main());
  return files;
}

// The check gets a copy that it may alter, and the altered text is what is returned. The error
// names the text as it was sent.
std::string CheckedParam(const Session& ses, const std::string& name, bool (*check)(std::string&)) {
  std::string value = ses.Param(name);
  if (value.empty() || !check(value)) throw axo_err::Value(name, ses.Param(name));
  return value;
}

struct ActionWAEdit : tvo_api::Action {
  ActionWAEdit() : Action("webanalyzer.edit", SuperAndSystem) {}

  void Execute(Session& ses) const override {
    const std::string name = CheckedParam(ses, "name", test::NotEmpty);
    const std::string program = CheckedParam(ses, "binpath", test::Path);
    const std::string config = CheckedParam(ses, "confpath", test::Path);
    const auto langs = str::Split<StringVector>(CheckedParam(ses, "langlist", test::NotEmpty), ", ");

    const auto analyzer = axo_cf::Main().Get<Analyzer>();
    // An edit replaces the whole record. The parameters were checked above, so a bad one leaves
    // the old record alone. A name that only another file has gets a record here, which from then
    // on hides the other.
    if (analyzer->Find(name)) analyzer->Delete();
    analyzer->Create(name);
    analyzer->BinPath.Set(program);
    analyzer->ConfPath.Set(config);
    analyzer->Post();
    for (const auto& lang : langs)
      if (analyzer->langs.Create(lang)) analyzer->langs.Post();
    ses.Ok();
  }
};

struct ActionWADelete : tvo_api::Action {
  ActionWADelete() : Action("webanalyzer.delete", SuperAndSystem) {}

  void Execute(Session& ses) const override {
    const auto analyzer = axo_cf::Main().Get<Analyzer>();
    if (!analyzer->Find(CheckedParam(ses, "elid", test::NotEmpty))) return;
    analyzer->Delete();
    ses.Ok();
  }
};

struct EventWebList : tvo_api::Event {
  EventWebList() : Event("webdomain", "rotate", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (AnalyzerNames().empty()) ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='stat']");
  }
};

StringVector SitesWith(const std::string& analyzer) {
  StringVector names;
  const auto site =
      tvo_db::GetCache()->Query("SELECT name_idn FROM webdomain WHERE analyzer = ? ORDER BY name", analyzer);
  for (; !site->Eof(); site->Next()) names.push_back(site->AsString(0));
  return names;
}

// ---- The password

/// Runs when the web servers have finished the site, whose files it changes again.
class EventDomainSecure : public tvo_api::Event {
 public:
  EventDomainSecure() : Event("webdomain.edit", "secure", After, "#9") {}

  void AfterExecute(Session& ses) const override {
    // Old reports must not become public because a call leaves the box out, or because their analyzer is gone.
    if (!ses.IsSubmitted() || !ses.Has("analyzer_secure") || ses.IHas(AnalyzerMissed)) return;
    const std::string site = ses.Param("name");
    const auto folder = tvo_db::GetCache()->Get<sites::AccessDir>();
    const bool is_protected = folder->DbFind("path = ? AND webdomain = ?", Statistics, sites::GetDomain(ses, site)->Id);

    if (!ses.Checked("analyzer_secure")) {
      if (is_protected && !ses.Checked("webreconfigure"))
        tvo_api::Submit(ses, "webdomain.diraccess.delete",
                        {{"elid", Statistics}, {"plid", site}, {"analyzer_secure", "off"}});
      return;
    }
    // Without an analyzer the form shows the box ticked all the same, for the one that may come.
    if (ses.Param("analyzer") == "off" || (is_protected && ses.OldValue("analyzer") != "off")) return;
    // Two cases get past the test above: the folder has no protection yet, or it has kept one
    // while the analyzer was "off" and has now been switched on. Both need a password.
    if (ses.Param("analyzer_passwd").empty()) {
      AXO_LOG(logger, WARNING, "%s", "there is no analyzer password in session");
      return;
    }
    // An empty id tells Protect that the folder must be added first.
    Protect(ses, site, is_protected ? folder->Id.AsString() : "");
  }

 private:
  /// The folder has an id when its protection has outlasted an earlier analyzer.
  static void Protect(const Session& ses, const std::string& site, const std::string& folder_id) {
    const std::string owner = ses.Param("owner"), password = ses.Param("analyzer_passwd");
    // The confirmation counts only if the call sends it, so a caller that leaves the field out is
    // not refused.
    if (ses.Has("analyzer_confirm") && ses.Param("analyzer_confirm") != password)
      throw axo_err::Value("analyzer_confirm", "");

    StringMap params = {{"plid", site}, {"name", owner}, {"passwd", password}};
    std::string function = "webdomain.diraccess.user.edit";
    if (folder_id.empty()) {
      function = "webdomain.diraccess.add";
      params["path"] = Statistics;
    } else {
      // Here the parent is the folder and not the site: "example.com" becomes
      // "example.com/webstat".
      params["plid"] += Statistics;
      const auto user = tvo_db::GetCache()->Get<sites::AccessUsers>();
      // "elid" is sent only when the owner is already listed for this folder, so that his entry is
      // the one changed.
      if (user->DbFind("name = ? AND webdomain_access_dir = ?", owner, folder_id)) params["elid"] = owner;
    }
    try {
      tvo_api::Submit(ses, function, params);
    } catch (axo_err::Error& error) {
      // The error is caught by reference, so the bare throw passes on the same object with the
      // parameter added.
      if (error.object() == "passwd") error.add_param("input", "analyzer_passwd");  // that is its name in this form
      throw;
    }
  }
};

}  // namespace

StringVector AnalyzerNames() {
  StringVector names;
  StringSet seen;
  for (const auto& file : SettingsFiles()) {
    const auto analyzer = file.Get<Analyzer>();
    for (analyzer->First(); !analyzer->Eof(); analyzer->Next()) {
      const std::string name = analyzer->name.Str();
      // The set finds duplicates, while the vector keeps the order of the files.
      if (seen.insert(name).second) {
        names.push_back(name);
      } else {
        AXO_LOG(logger, WARNING, "Ignore duplicate value '%s' in file '%s'", name.c_str(), file.FileName().c_str());
      }
    }
  }
  return names;
}

std::optional<Description> FindAnalyzer(const std::string& name) {
  for (const auto& file : SettingsFiles()) {
    const auto analyzer = file.Get<Analyzer>();
    // The first file that has the name decides, which is the same record that AnalyzerNames keeps.
    if (!analyzer->Find(name)) continue;
    Description found{analyzer->ConfPath.Str(), analyzer->BinPath.Str(), {}};
    auto& langs = analyzer->langs;
    for (langs.First(); !langs.Eof(); langs.Next()) found.langs.push_back(langs.name.Str());
    return found;
  }
  return {};
}

void MakeAnalyzerFunctions() {
  TeachSettingsFile();
  new EventWebList;
  new ActionWAEdit;
  new ActionWADelete;
  new EventDomainSecure;
  // The lambda takes a copy of `name`, since the variable ends with each turn of the loop while
  // the lambda may be called later.
  for (const std::string name : {"awstats", "webalizer"})
    tvo_features::KeepWhileInUse({name}, [name] { return SitesWith(name); });
}

}  // namespace tvopriv_web_logrotate
