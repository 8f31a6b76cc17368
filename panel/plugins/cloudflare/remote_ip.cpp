// Behind Cloudflare a web server takes its proxies for the visitors, unless it is told to ask them who came.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/safethread.h>
#include <web/web_misc.h>
#include <web/web_server.h>

namespace cloudflare_common {
namespace {

axo_log::Module logger("ddos_security", "panvera");

using axo_file::ConcatPath;
using cloudflare_db::GetSettingsValue;
using cloudflare_db::SetSettingsValue;

const std::string Refused = "cloudflare_remoteip";  // the problem

struct Server {
  const char *name, *folder, *file, *source;
  void (*test)(const std::string& file);
};
const Server Apache = {"apache", "apache-conf.d", "cloudflare_remoteip.conf",
                       "etc/templates/default/apache2_cf_remoteip.template", web::ApacheConfigTest};
const Server Nginx = {"nginx", "nginx-conf.d", "cloudflare.conf", "etc/templates/default/nginx_cf_remoteip.template",
                      web::NginxConfigTest};

/// Where the file is, or is to be: once found, the place stays for as long as its folder does.
std::string Place(const Server& server) {
  const std::string known = GetSettingsValue(server.source), folder = axo_cf::GetPath(server.folder);
  if (!known.empty() && axo_file::Exists(axo_file::SplitPath(known).first)) return known;
  return folder.empty() ? "" : ConcatPath(folder, server.file);
}

void RestartOnCommit(const Server& server) {
  new axo_job::CallOnCommit(std::string(server.name) + ".restart", "");
}

/// False when the server refuses it. Then all is as it was.
bool Replace(const Server& server, const std::string& file, const std::string& text) {
  const bool is_new = !axo_file::Exists(file);
  const std::string former = is_new ? "" : axo_file::Read(file);
  const axo_file::Attrs attrs(0644);
  new axo_job::CreateFile(file, text, &attrs);
  try {
    server.test(file);
    return true;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "%s refuses '%s': %s", server.name, file.c_str(), error.what());
  }
  // The rest of the request goes on, so this can't wait for a rollback.
  if (is_new) {
    new axo_job::RemoveFile(file);
  } else {
    new axo_job::CreateFile(file, former, &attrs);
  }
  return false;
}

void Add(const Server& server) {
  const std::string file = Place(server), text = axo_file::ReadE(web::GetTemplate(server.source));
  if (file.empty() || text.empty()) {
    AXO_LOG(logger, WARNING, "%s can't be told of Cloudflare: '%s' or the setting '%s' is missing", server.name,
            server.source, server.folder);
    return;
  }
  const std::string present = axo_file::ReadE(file);
  if (present == text || present.starts_with("# Off:")) return;  // sbin/nginxtest.sh has found an administrator's own
  web::LockConfig();
  if (!Replace(server, file, text)) {
    tvo_api::RegisterProblem(Refused, server.name, tvo_api::ProblemWarning, 60).add_param("file", file).Post();
    return;
  }
  AXO_DEBUG(logger, "Config add - %s", server.name);
  tvo_api::DeleteProblem(Refused, server.name);
  SetSettingsValue(server.source, file);
  SetSettingsValue(std::string(server.name) + "_path", file);
  RestartOnCommit(server);
}

void Remove(const Server& server) {
  const std::string file = Place(server);
  if (file.empty() || !axo_file::Exists(file)) return;
  web::LockConfig();
  new axo_job::RemoveFile(file);
  AXO_DEBUG(logger, "Config delete - %s", server.name);
  RestartOnCommit(server);
}

/// The plug-in's package is about to go.
struct EventCloudflareDelete : tvo_api::Event {
  EventCloudflareDelete() : Event("plugin", "plugin.delete_cloudflare", Before, "") {}

  void BeforeExecute(tvo_api::Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("clicked_button") != "delete" ||
        !ses.Param("name").starts_with("panvera-plugin-cloudflare"))
      return;
    ConfigRemoteIp(ConfigAct::RemoveApache);
    ConfigRemoteIp(ConfigAct::RemoveNginx);
    SetSettingsValue("Uninstall", "on");  // or the next round would write them again
  }
};

}  // namespace

void ConfigRemoteIp(ConfigAct act) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  switch (act) {
    case ConfigAct::AddApache:
      return Add(Apache);
    case ConfigAct::RemoveApache:
      return Remove(Apache);
    case ConfigAct::AddNginx:
      return Add(Nginx);
    case ConfigAct::RemoveNginx:
      return Remove(Nginx);
  }
}

}  // namespace cloudflare_common

void tvopriv_cloudflare::MakeRemoval() {
  new cloudflare_common::EventCloudflareDelete;
}
