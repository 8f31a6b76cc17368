#include <core/feature/catalog/in_use.h>
#include <tvoapi/module.h>
#include <tvodb/tvodb.h>

// "Software" doesn't take PHP away from under a site.
namespace php {
namespace {

StringVector SitesWithPhp(const std::string& condition) {
  StringVector names;
  const auto site =
      tvo_db::GetCache()->Query("SELECT name_idn FROM webdomain WHERE php = 'on'" + condition + " ORDER BY name");
  for (; !site->Eof(); site->Next()) names.push_back(site->AsString(0));
  return names;
}

TVO_MODULE(php_software, "webdomain") {
  tvo_features::KeepWhileInUse({"php"}, [] { return SitesWithPhp(""); });
  tvo_features::KeepWhileInUse({"phpfpm"}, [] { return SitesWithPhp(" AND php_mode = 'php_mode_fcgi_nginxfpm'"); });
}

}  // namespace
}  // namespace php
