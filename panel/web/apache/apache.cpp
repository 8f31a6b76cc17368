/*
 * Connects the panel's sites to Apache. At start it asks apachectl which modules are loaded, turns
 * them into features for the rest of the panel, and registers the events that follow a site from
 * edit to deletion. Edits and deletions go to a VHost, while plain text, suspending and resuming
 * go to the shared Apache object. A suspension is staged by one event and completed by a later
 * one. The two globals are filled during the start and read whenever a site's PHP settings are
 * built.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/notloaded.h>
#include <web/apache/vhost.h>
#include <web/httpdtools/httpdtools.h>
#include <web/web.h>
#include <web/web_misc.h>

// Apache as the web server of all sites, or behind nginx for those with scripts.
namespace tvopriv_template_apache {

// True only if fcgid_module itself is loaded and ITK is off. The feature "fcgi" is no substitute,
// as fastcgi_module sets it too.
bool fcgid_loaded = false;
std::string php_module = "php_module";

namespace {

using httpdtools::Apache;
using tvo_api::AddFeature;
using tvo_api::HasFeature;
using tvo_api::Session;

struct EventApache : web::EventWeb {
  EventApache() : EventWeb("apache", "#200") {}

  void Edit(Session& ses, StringSet& features) const override { VHost(ses, false).Create(features); }
  void Delete(Session& ses) const override { VHost(ses, true).Delete(); }

  // With "own_lines" checked it returns just those lines, even for a submitted form. A submitted
  // text is saved only over a file that exists. Otherwise the file is shown, and a missing or
  // blank one removes the page from the form.
  void Plain(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string file = Apache.RealFile(ses);
    AXO_DEBUG(logger, "apache config path: '%s'", file.c_str());
    if (ses.Checked("own_lines")) return (void)ses.NewNode("apache_data", Apache.OwnText(ses));
    if (ses.IsSubmitted()) {
      if (axo_file::Exists(file)) return Apache.SavePlain(ses);
      AXO_DEBUG(logger, "%s", "apache config does not exists, ignoring plain edit");
    } else if (const std::string text = str::Trim(axo_file::ReadE(file)); !text.empty()) {
      ses.NewNode("apache_data", text);
    } else {
      ses.xml.RemoveNodes("/doc/metadata/form/page[@name='apache_template']");
    }
  }

  void Suspend(Session& ses) const override {
    if (ses.IHas("suspend_ignore") || httpdtools::CheckPhpFpm(ses)) return;
    auto values = Apache.Parser("");
    FillSiteValues(ses, values);
    Apache.StageSuspend(ses, values);
  }

  void Resume(Session& ses) const override {
    if (ses.IHas("resume_ignore") || httpdtools::CheckPhpFpm(ses)) return;
    // A site that nginx serves by itself has got no stand-in here, and needs no new save.
    if (HasFeature("nginx") && !axo_file::Exists(Apache.LiveFile(ses))) return;
    Apache.Resume(ses);
  }
};

struct FinishEditDomain : tvo_api::Event {
  FinishEditDomain() : Event("webdomain.edit", "apachefin_edit", After, "#10") {}
  void AfterExecute(Session& ses) const override { Apache.FinishEdit(ses); }
};

struct FinishSuspendDomain : tvo_api::Event {
  FinishSuspendDomain() : Event("webdomain.suspend.one", "apachefin_suspend", After, "#10") {}
  void AfterExecute(Session& ses) const override {
    // The same flag made Suspend return before it staged anything, so there is nothing to finish.
    if (!ses.IHas("suspend_ignore")) Apache.FinishSuspend(ses);
  }
};

std::string Control(const char* command) {
  return axo_cf::GetPath("apachectl") + " " + command;
}

/// The words of Apache's list of its modules. While Apache can't read its configuration they are those of before: it runs
/// on with them, and the sites are there. Throws axo_err::Missed when it never could.
StringSet LoadedModules() {
  std::string output, refusal;
  try {
    // The refusal is kept outside the lambda because LastGood may answer with an earlier list
    // instead of throwing. A filled refusal is then the one sign that this list is old.
    output = tvo_api::LastGood("apache_modules", [&refusal] {
      axo_proc::Execute program(Control("-M"), axo_proc::Execute::OutPipe);
      std::string said = program.Str();
      // A failed first run gets a second try through web::RunCmd. Only when both fail does the
      // refusal count.
      if (program.Result() == 0 || web::RunCmd(Control("-M"), said)) return said;
      AXO_LOG(logger, ERROR, "'apachectl -M' returned: %s", said.c_str());
      refusal = said;
      throw axo_err::Missed("apachectl", "");
    });
  } catch (const axo_err::Error&) {
    tvo_api::AddNotLoaded("webdomain", "apachectl", refusal);
    throw;
  }
  if (!refusal.empty()) reloader::ReportRefusal("apache.restart", false, refusal);
  // Splits at every word, so a line such as "fcgid_module (shared)" also leaves "(shared)" in the
  // set. That does no harm, since the set is only asked for whole module names.
  StringSet words;
  while (!output.empty()) words.insert(str::GetWord(output));
  return words;
}

void AnnounceModules(const StringSet& loaded) {
  // Without ITK the PHP module would run every site as the web server's user, who may enter every home.
  const bool itk = axo_cf::FindOption("ApacheITK");
  // Several modules may lead to one feature. With ITK, a server that has fcgid_module and
  // php7_module gets "php_mod" alone; without ITK it gets "fcgi" alone.
  const struct {
    const char *module, *feature;
    bool usable = true;
  } modules[] = {{"cgi_module", "cgi"},           {"cgid_module", "cgi"},         {"fastcgi_module", "fcgi", !itk},
                 {"fcgid_module", "fcgi", !itk},  {"rpaf_module", "rpaf"},        {"php5_module", "php_mod", itk},
                 {"php7_module", "php_mod", itk}, {"php_module", "php_mod", itk}, {"lsapi_module", "lsapi_mod"}};
  for (const auto& [module, feature, usable] : modules) {
    if (!usable || !loaded.contains(module)) continue;
    AddFeature(feature);
    // The last loaded PHP module in the table wins, and with none the default name stays.
    if (std::string_view(feature) == "php_mod") php_module = module;
  }
  fcgid_loaded = !itk && loaded.contains("fcgid_module");

  if (!HasFeature("fcgi")) return;
  if (axo_file::Exists(axo_cf::GetPath("php-cgi"))) AddFeature("php_fcgi_apache");
  if (axo_env::GetOsType() == axo_env::CloudLinux && HasFeature("lsapi_mod")) AddFeature("php_lsapi_load");
}

/// On Red Hat's systems the settings for the homes must be read after those of other packages.
void ReadHomeConfLast() {
  const std::string folder = axo_cf::GetPath("apache-conf.d"), file = axo_file::ConcatPath(folder, "home.conf");
  if (!axo_env::IsRedHatFamily(axo_env::GetOsType()) || folder.empty() || !axo_file::Exists(file)) return;
  // Apache reads a wildcard include in alphabetical order, hence the "zzz-". Once the file has
  // moved, the check above ends this function at the next start, so the restart happens once.
  axo_file::Move(file, axo_file::ConcatPath(folder, "zzz-home.conf"));
  std::string ignored;
  web::RunCmd(Control("restart"), ignored);
}

// The default for apachectl must be set before LoadedModules, which builds its command from it. If
// LoadedModules throws, none of the events below are registered and the feature "apache" is not
// announced.
TVO_MODULE(apache, "reloader") {
  axo_cf::SetPathDefault("apachectl", "apachectl");
  apistat::ConfOptionCheck("ApacheITK");
  web::GarbageCollect(web::GetValidConfPath("apacheroot"));
  AnnounceModules(LoadedModules());
  axo_cf::AddParam("ApacheWidePorts", "80 443");

  Apache.Register();
  RegisterLinkRepair();
  new EventApache;
  new web::WebRestart("web.restart", "apache.restart", Control("graceful"), Control("restart"), Control("configtest"));
  new FinishEditDomain;
  new FinishSuspendDomain;
  RegisterChildEvents();

  AddFeature("apache");
  AddFeature("https_redirect");
  apistat::ModuleInterface("web", "apache_template");
  ReadHomeConfLast();
}

}  // namespace
}  // namespace tvopriv_template_apache
