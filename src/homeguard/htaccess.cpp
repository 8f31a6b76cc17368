#include "htaccess.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <sstream>
#include <string>

namespace {

/// Without PHP's module Apache would answer with an error for the sake of a setting. Where one switches PHP off, as for
/// what visitors send, scripts are refused.
void FitPhpSetting(char* line, size_t room) {
  const bool has_module = dlsym(RTLD_DEFAULT, "php_request_startup");  // whichever version
  const char* const engine = strcasestr(line, "engine");
  const bool stops = engine && !strcasestr(engine, "on") && !std::strchr(engine, '1');
  // Without ITK the module is for phpMyAdmin alone.
  if (stops && !(has_module && dlsym(RTLD_DEFAULT, "mpm_itk_module")))
    std::snprintf(line, room, "RedirectMatch 403 [.]ph(p[0-9]*|tml|ar)(/|$)\n");
  else if (!has_module)
    *line = '#';
}

bool AreAllPhp(const std::string& files) {
  std::istringstream endings(files);
  return std::all_of(std::istream_iterator<std::string>(endings), std::istream_iterator<std::string>(),
                     [](const auto& ending) { return strcasestr(ending.c_str(), "ph"); });
}

/// A site from elsewhere names its former hoster's PHP, as by "SetHandler application/x-httpd-php81" or the socket of
/// his PHP-FPM. Apache knows none of that name, and would show everybody the text of the scripts, with their passwords:
/// it reads the name of this server's, also for files such as ".inc". What keeps scripts from running names something
/// else, such as "no-php", and what only adds the name to ".php" does no harm: nothing then.
std::string HandlerHere(const std::string& name, bool sets, const std::string& files) {
  // Any program can be run so.
  if ((name == "fcgid-script" || name == "fastcgi-script") && !dlsym(RTLD_DEFAULT, "fcgid_module")) return "cgi-script";
  const auto has = [&name](const char* part) { return strcasestr(name.c_str(), part) != nullptr; };
  const auto others = {"no", "off", "dis", "source", "text"};
  const bool is_php = has("proxy:") ? has("fcgi:") : has("php") && std::ranges::none_of(others, has);
  return is_php && (sets || !AreAllPhp(files)) ? "application/x-httpd-php" : "";
}

}  // namespace

void FitSetting(char* line, size_t room) {
  if (!std::strchr("AaPpSs", line[std::strspn(line, " \t")])) return;  // some have thousands of redirects
  char word[16] = "";
  int begin = 0, end = 0;
  std::sscanf(line, " %15s %n%*s%n", word, &begin, &end);
  const auto is = [&word](const char* other) { return !strcasecmp(word, other); };
  // Lists of users are read here too, and one may be called "php_dev".
  if (is("php_value") || is("php_flag")) return FitPhpSetting(line, room);
  const bool sets = is("SetHandler"), is_whole = std::strlen(line) + 1 < room;
  if (!end || !is_whole || !(sets || is("AddHandler") || is("AddType"))) return;
  const std::string files = sets ? "\n" : line + end;
  const std::string own = HandlerHere({line + begin, line + end}, sets, files), text = own + files;
  if (!own.empty() && static_cast<size_t>(begin) + text.size() < room) std::strcpy(line + begin, text.c_str());
}
