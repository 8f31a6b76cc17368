#include <core/system/units.h>
#include <libaxo/axotypes.h>

std::string system_pages::Unit(const std::string& limit, bool containers) {
  static const StringMap units = {
      {"limit_quota", "mib"},
      {"limit_dbsize", "mib"},
      {"limit_memory", "mib"},
      {"limit_email_quota", "mib"},
      {"limit_traff", "mib_per_month"},
      {"limit_cpu", "nondim_units"},
      {"limit_nginxlimitconn", "from_ip"},
      {"limit_maxclientsvhost", "per_user_webdom"},
      {"limit_mysql_maxuserconn", "per_mysql_user"},
      {"limit_mysql_maxconn", "mysql_user_per_hour"},
      {"limit_mysql_query", "mysql_user_per_hour"},
      {"limit_mysql_update", "mysql_user_per_hour"},
      {"limit_mailrate", "emails_per_hour"},
  };
  static const StringMap container_units = {
      {"limit_cl_pmem", "mib"}, {"limit_cl_cpu", "percent"}, {"limit_cl_io", "kbs"}};
  if (const auto unit = units.find(limit); unit != units.end()) return unit->second;
  if (containers)
    if (const auto unit = container_units.find(limit); unit != container_units.end()) return unit->second;
  return "unit";
}
