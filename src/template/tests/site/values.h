/*
 * Draws random but repeatable settings for a site. SiteChoices lists the possible values of each
 * variable, and SomeSite picks one for each of them with the caller's generator, so that
 * successive calls give a series of different sites and the same seed gives the same series.
 */
#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <random>
#include <vector>

/// What each variable of the templates in this folder may be.
inline std::map<std::string, std::vector<std::string>> SiteChoices() {
  // Many entries pair a plain value with an awkward one: a "#" inside a path or an address, one
  // listen address against two, or the empty text, which is set and not null.
  std::map<std::string, std::vector<std::string>> choices = {
      {"NAME", {"example.com", "example.org"}},
      {"ALIASES", {"", "www.example.com", "a.example.com *.b.example.com"}},
      {"EMAIL", {"a@example.com", "a#b@example.com"}},
      {"DOCROOT", {"/var/www", "/var/www/a #b"}},
      {"DIRINDEX", {"index.html", "index.php index.html"}},
      {"CHARSET", {"off", "utf-8"}},
      {"OWNER", {"www-data"}},
      {"OWNER_GROUP", {"www-data"}},
      {"LISTEN_ON", {"127.0.0.1:8080", "127.0.0.2:8080 [::1]:8080"}},
      {"LISTEN_ON_SSL", {"127.0.0.1:8443", "127.0.0.2:8444 [::1]:8444"}},
      {"NGINX_LISTEN_ON", {"127.0.0.1:8080", "127.0.0.2:8080 127.0.0.1:8080"}},
      {"NGINX_SSL_LISTEN_ON", {"127.0.0.1:8443", "127.0.0.2:8444 127.0.0.3:8444"}},
      {"LISTEN_FLAGS", {"", "default_server"}},
      {"LISTEN_SSL_FLAGS", {"ssl", "ssl http2"}},
      {"SSL_PORT", {"8443", "8444"}},
      {"SSL_CRT", {"site.crt"}},
      {"SSL_CRT_BUNDLE_PATH", {"site.crt", "./site.crt"}},
      {"SSL_KEY", {"site.key"}},
      {"SSL_KEY_PATH", {"site.key", "./site.key"}},
      {"SSL_BUNDLE", {"", "site.crt"}},
      {"SSL_SECURE_PROTOCOLS", {"TLSv1.2", "TLSv1.3"}},
      {"SSL_SECURE_CHIPHERS", {"HIGH", "HIGH:!aNULL"}},
      {"NGINX_VHOST_INCLUDES", {"includes/*.conf"}},
      {"INCLUDE_RESOURCE_PATH", {"resources/a/*.conf", "resources/b/*.conf"}},
      {"ACCESS_LOG_PATH", {"a.access.log", "b.access.log"}},
      {"ERROR_LOG_PATH", {"a.error.log", "b.error.log"}},
      {"GZIP_LEVEL", {"1", "5"}},
      {"GZIP_TYPES", {"text/css"}},
      {"EXPIRES_VALUE", {"7d", "max"}},
      {"BACKEND_BIND_URI", {"http://127.0.0.1:8081"}},
      {"PHPFPM_USER_SOCKET_PATH", {"unix:/run/a.sock"}},
      {"PHP_HANDLER", {"application/x-httpd-php", "fcgid-script"}},
      {"PHP_MODE", {"php_mode_mod", "php_mode_cgi"}},
      {"BASEDIR_PATH", {"none", "/var/www:."}},
      {"VIRTUAL_DOCROOT_PATH", {"/var/www/%0", "/var/www/%1"}},
      {"CGI_EXT_PATH", {"/var/www/cgi-bin/"}},
      {"CREATE_DIRECTORY", {""}},
      {"LOCATION_PATH", {"/var/www", "/var/www/a #b"}},
      {"CREATE_ACCESS_LOCATION", {"on"}},
      {"LOCATION", {"/closed/", "\"/a #b/\""}},
      {"AUTH_FILE", {"a.passwd", "b.passwd"}},
  };
  // Both are texts, so a switch that is off is still a variable with a value.
  for (const char* name :
       {"SSL", "SSI", "CGI", "PHP", "HSTS", "ACCESS", "REDIRECT_HTTP", "LOG_ACCESS", "LOG_ERROR", "SRV_GZIP",
        "SRV_CACHE", "REDIRECT_TO_APACHE", "REDIRECT_TO_PHPFPM", "APACHEITK", "VIRTUAL_DOCROOT", "FILES_MATCH"})
    choices[name] = {"off", "on"};
  return choices;
}

inline StringMap SomeSite(std::mt19937& random) {
  StringMap site;
  // Each name takes one draw, even if it has a single value, and names come in the map's sorted
  // order. A new name or value therefore changes the sites that a seed gives. The plain remainder
  // keeps draws equal on each platform, which the standard distributions don't promise: a draw of
  // 7 among two values takes index 1. No list may be empty, as that would divide by zero.
  for (const auto& [name, values] : SiteChoices()) site[name] = values[random() % values.size()];
  return site;
}
