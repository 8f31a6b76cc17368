#include <core/feature/catalog/in_use.h>
#include <tvoapi/module.h>
#include <tvodb/tvodb.h>

// "Software" doesn't take away from under a site what runs its scripts: it would be down until somebody saves it anew.
namespace php {
namespace {

const struct {
  StringSet packages;
  std::string sites;
} Uses[] = {{{"php"}, "php = 'on'"},
            {{"phpfpm"}, "php = 'on' AND php_mode = 'php_mode_fcgi_nginxfpm'"},
            {{"httpd-itk"}, "php = 'on' AND php_mode = 'php_mode_mod'"},
            {{"httpd"}, "php = 'on' AND php_mode = 'php_mode_fcgi_apache'"},
            {{"httpd", "httpd-itk"}, "cgi = 'on' OR (php = 'on' AND php_mode = 'php_mode_cgi')"}};

TVO_MODULE(php_software, "webdomain") {
  for (const auto& use : Uses)
    tvo_features::KeepWhileInUse(use.packages, [&use] {
      StringVector names;
      const auto site =
          tvo_db::GetCache()->Query("SELECT name_idn FROM webdomain WHERE " + use.sites + " ORDER BY name");
      for (; !site->Eof(); site->Next()) names.push_back(site->AsString(0));
      return names;
    });
}

}  // namespace
}  // namespace php
