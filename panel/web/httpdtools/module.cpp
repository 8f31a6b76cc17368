#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/private.h>
#include <web/web_misc.h>
#include <web/web_server.h>

namespace tvopriv_httpdtools {
namespace {

axo_log::Module logger("web", "panvera");

std::weak_ptr<ApacheInfo> apacheinfo;  // the module keeps it

}  // namespace

ApacheInfo::ApacheInfo() {
  axo_proc::Execute program(axo_cf::GetPath("apachectl") + " -v", axo_proc::Execute::OutPipe);
  const std::string output = program.Str();
  if (program.Result() != 0) {
    AXO_LOG(logger, ERROR, "Can't get apache version. WWW-domains will be inaccessible. Apachectl result: %s",
            output.c_str());
    throw axo_err::Missed("apachectl", "");
  }
  std::string version = str::CGetWord(output, '\n');  // "Server version: Apache/2.4.62 (Debian)"
  str::GetWord(version, '/');
  if (str::inpl::Trim(version).empty()) return;
  AXO_DEBUG(logger, "Apache version: '%s'", version.c_str());
  const long major = str::Int(str::GetWord(version, '.')), minor = str::Int(version);
  need_namevhost = std::pair(major, minor) < std::pair(2L, 4L);
  if (!need_namevhost) AXO_DEBUG(logger, "Do not use NameVirtualHost in this version of Apache");
}

void ApacheInfo::CheckAndDropNameVhost() const {
  if (need_namevhost || axo_cf::FindOption("NameVirtualHostDropped")) return;
  AXO_DEBUG(logger, "Drop all 'NameVirtualHost' directives from apache config");
  web::LockConfig();
  const auto conf = apache::Conf::Config(web::GetValidConfPath("apache.conf"), true);
  if (const auto names = conf.Get<apache::NameVirtualHost>(); names->First()) {
    names->DeleteAll();
    conf.Save();
  }
  axo_cf::SetOption("NameVirtualHostDropped", true);
}

const ApacheInfo& GetApacheInfo() {
  const auto info = apacheinfo.lock();
  axo_err::Assert(info != nullptr,
                  "Try to use apache info before it is initialized. Add httpdtools to your module dependencies");
  return *info;
}

TVO_MODULE(httpdtools, "apache") {
  const auto info = std::make_shared<ApacheInfo>();
  tvo_api::_RegisterComponent(info);
  apacheinfo = info;
  RegisterListenRepair();
}

}  // namespace tvopriv_httpdtools
