/*
 * Defines how Apache's files are parsed, which directives can be worked on as records, and what
 * follows when one is saved.
 */
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/httpdtools.h>
#include <web/web_misc.h>

namespace tvopriv_apache_conf {

bool ApacheITK = false;

TVO_MODULE(apache_config, "") {
  ApacheITK = axo_cf::FindOption("ApacheITK");
}

}  // namespace tvopriv_apache_conf

namespace apache {

const str::Enum ApacheTop("User", "Group", nullptr);

void RunConfigtest(const std::string& path) {
  web::ApacheConfigTest(path);
}

Conf::Conf()
    : AxoCachedConfig({.marks = ">",
                       .comments = {{"#", "\n", ConfComment::AtLine}},
                       .joined_lines = true,
                       .any_case = true,
                       .sections = {"<", "</"}}) {
  Add<Host>();
  Add<Directory>();
  Add<LoadModule>();
  Add<NameVirtualHost>();
  Add<Listen>();
  Add<TopDataSet<ApacheTop>>();
  Add<Alias>();
  Add<Include>();
  Add<IncludeOptional>();
  Add<DavLock>();
  Add<ExternalAuth>();
  Add<ExternalAuthMethod>();
}

void Conf::AfterSave(const ConfRef& file, SaveReason reason) {
  // A save for another reason ends here, without a test or a reload. The test comes before the
  // reload is queued: when it throws, Apache is not told to read a configuration that it would
  // refuse.
  if (reason != SaveReason::Asked) return;
  RunConfigtest(file.FileName());
  httpdtools::Apache.ReloadOnCommit();
}

}  // namespace apache
