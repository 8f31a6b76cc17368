/*
 * Ties Apache to the panel's events. When the module starts, ApacheInfo asks apachectl for the
 * version, and the rest of the plug-in gets the answer through GetApacheInfo. The events
 * registered then free and restore Apache's ports when the web servers change, run the test on
 * request, and start the reading of values from the sites' files. Changes to the main file are
 * made under web::LockConfig, while stops and restarts wait for the commit.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/private.h>
#include <web/httpdtools/readback.h>
#include <web/web_misc.h>
#include <web/web_server.h>

namespace tvopriv_httpdtools {
namespace {

axo_log::Module logger("web", "panvera");

// Being weak, it doesn't prolong the object's life: once the module has let go, GetApacheInfo
// fails its assertion instead of returning old data.
std::weak_ptr<ApacheInfo> apacheinfo;  // the module keeps it

using tvo_api::Event;
using tvo_api::Session;

// ---- A change of the web servers: all sites are dropped, and saved anew afterwards.

/// A request that fails leaves Apache running.
struct StopOnCommit : axo_job::SafeJob {
  void onCommit() override {
    AXO_LOG(logger, TRACE, "%s Stopping Apache", "AfterExecute");
    // Neither the output nor the result is looked at, so a stop that fails doesn't trouble a
    // request that is already committed.
    std::string ignored;
    web::RunCmd(axo_cf::GetPath("apachectl") + " stop", ignored);
  }
};

/// Frees Apache's ports for whoever comes next.
struct EventApacheReconfigureInitialize : Event {
  EventApacheReconfigureInitialize()
      : Event("webreconfigure.initialize", "apache.webreconfigure.initialize", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!ses.Checked("shutdown")) return;
    const std::string path = axo_cf::GetPath("apache.conf");
    // A missing file is only worth a warning; the change of servers goes on without this step.
    if (!axo_file::Exists(path)) {
      AXO_LOG(logger, WARNING, "Failed to initialize apache reconfigure, conf '%s' does not exists", path.c_str());
      return;
    }
    // The lines are gone from the file at once. Save would have Apache reloaded, which starts it again.
    web::LockConfig();
    const auto conf = apache::Conf::Config(path, true);
    conf.Get<apache::NameVirtualHost>()->DeleteAll();
    // At other ports than the sites' an administrator has sites of his own, which go on.
    auto ports = tvo_db::GetCache()->Column<StringSet>("SELECT DISTINCT ssl_port FROM webdomain");
    // These are the ports the panel itself uses: the TLS ports of all sites, the two usual ones,
    // and that of BackendBind, such as 8080 from ADDRESS:8080.
    ports.insert({"80", "443", str::CRGetWord(axo_cf::GetParam("BackendBind"), ':')});
    const auto listens = conf.Get<apache::Listen>();
    // The lines are collected first and deleted afterwards, so that the walk doesn't lose its
    // place. A Listen line may name a protocol after the port: of "ADDRESS:443 https" the first
    // word is taken, and 443 is compared.
    StringVector going;
    for (listens->First(); !listens->Eof(); listens->Next())
      if (const std::string bind = listens->bind.Str(); ports.contains(str::CRGetWord(str::CGetWord(bind), ':')))
        going.push_back(bind);
    for (const auto& bind : going)
      if (listens->Find(bind)) listens->Delete();
    new StopOnCommit;
  }
};

/// Gives it one again, without which it doesn't start. Behind nginx that can't be the port 80.
struct EventApacheReconfigureFinalize : Event {
  EventApacheReconfigureFinalize()
      : Event("webreconfigure.webserver", "apache.webreconfigure.restore", After, "#200") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string path = web::GetValidConfPath("apache.conf");
    // Apache gets port 80 only if it is to take the default port and the panel has no nginx. In
    // every other case it listens on BackendBind.
    const bool front = ses.Checked("listen_default") && !tvo_api::HasFeature("nginx");
    ses.DelParam("listen_default");
    web::LockConfig();
    const auto conf = apache::Conf::Config(path, true);
    const auto listen = conf.Get<apache::Listen>();
    // Create tells whether the line is new. One that was there already needs no save and no test,
    // and the restart is then asked for with "hard=off".
    const bool fresh = listen->Create(front ? "80" : axo_cf::GetParam("BackendBind"));
    if (fresh) {
      listen->Post();
      conf.Save();
    }
    new axo_job::CallOnCommit("apache.restart", "hard=" + str::OnOff(fresh));
  }
};

struct ApacheConfigtestEvent : Event {
  ApacheConfigtestEvent() : Event("web.configtest", "apache.configtest", After, "") {}
  void AfterExecute(Session& ses) const override {
    // Without a server's name the test is meant for all of them. The path is empty because no
    // single file is to blame.
    if (const std::string server = ses.Param("server"); server.empty() || server == "apache") apache::RunConfigtest("");
  }
};

// ---- Reading back. The first two come after the plug-in's hooks, which name the file.

struct EventWebFillDbValuesOnGet : Event {
  EventWebFillDbValuesOnGet()
      : Event("webdomain.edit", "webdomain.edit.fill_apache_to_ses", After, "webdomain.edit.fill_db_to_ses#900") {}
  void BeforeExecute(Session& ses) const override {
    // Applies only when the form of an existing site is opened, after the values of the database
    // have been filled in. A submitted form is left as the user sent it.
    if (ses.IsGet() && ses.Has("elid") && ses.IHas("dbvalue_filled")) ReadFormValues(ses);
  }
};

struct EventGetWebdomainConfigValues : Event {
  EventGetWebdomainConfigValues()
      : Event("webdomain.get_conf_values", "webdomain.get_conf_values.exec", After, "#800") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ReadConfigValues(ses);
  }
};

struct EventRecacheWebdomainApache : Event {
  EventRecacheWebdomainApache() : Event("recache.webdomain", "recache.webdomain.apache", After, "#90") {}
  void BeforeExecute(Session& ses) const override {
    // The internal parameter lets a caller recache the sites without having Apache's files read.
    if (ses.IParam("skip_apache") != "on") DescribeAllSites(ses);
  }
};

}  // namespace

ApacheInfo::ApacheInfo() {
  axo_proc::Execute program(axo_cf::GetPath("apachectl") + " -v", axo_proc::Execute::OutPipe);
  const std::string output = program.Str();
  // The exception leaves the constructor, so there is never an ApacheInfo without a working
  // apachectl.
  if (program.Result() != 0) {
    AXO_LOG(logger, ERROR, "Can't get apache version. WWW-domains will be inaccessible. Apachectl result: %s",
            output.c_str());
    throw axo_err::Missed("apachectl", "");
  }
  std::string version = str::CGetWord(output, '\n');  // "Server version: Apache/2.4.62 (Debian)"
  // Cuts off everything up to the slash, which leaves "2.4.62 (Debian)". Without a slash or a
  // number after it nothing remains, and need_namevhost keeps its initial value.
  str::GetWord(version, '/');
  if (str::inpl::Trim(version).empty()) return;
  AXO_DEBUG(logger, "Apache version: '%s'", version.c_str());
  // The order matters: the first part takes "2" off the text, and the second reads the 4 from what
  // is left.
  const long major = str::Int(str::GetWord(version, '.')), minor = str::Int(version);
  // Pairs compare the major number first: 2.2 is below 2.4 and needs the directive, 2.4 and 3.0
  // don't.
  need_namevhost = std::pair(major, minor) < std::pair(2L, 4L);
  if (!need_namevhost) AXO_DEBUG(logger, "Do not use NameVirtualHost in this version of Apache");
}

void ApacheInfo::CheckAndDropNameVhost() const {
  if (need_namevhost || axo_cf::FindOption("NameVirtualHostDropped")) return;
  AXO_DEBUG(logger, "Drop all 'NameVirtualHost' directives from apache config");
  web::LockConfig();
  const auto conf = apache::Conf::Config(web::GetValidConfPath("apache.conf"), true);
  // The file is saved, and so tested, only if there was such a line.
  if (const auto names = conf.Get<apache::NameVirtualHost>(); names->First()) {
    names->DeleteAll();
    conf.Save();
  }
  // Set last: if the save throws, the option stays off and the next call tries again.
  axo_cf::SetOption("NameVirtualHostDropped", true);
}

// The reference is valid as long as the module keeps the object, so callers should ask anew
// instead of storing it.
const ApacheInfo& GetApacheInfo() {
  const auto info = apacheinfo.lock();
  axo_err::Assert(info != nullptr,
                  "Try to use apache info before it is initialized. Add httpdtools to your module dependencies");
  return *info;
}

// ApacheInfo comes first. If its constructor throws, no event is registered, and the events can
// rely on GetApacheInfo.
TVO_MODULE(httpdtools, "apache") {
  const auto info = std::make_shared<ApacheInfo>();
  tvo_api::_RegisterComponent(info);
  apacheinfo = info;
  RegisterListenRepair();
  new EventApacheReconfigureInitialize;
  new EventApacheReconfigureFinalize;
  new EventWebFillDbValuesOnGet;
  new ApacheConfigtestEvent;
  new EventGetWebdomainConfigValues;
  new EventRecacheWebdomainApache;
}

}  // namespace tvopriv_httpdtools
