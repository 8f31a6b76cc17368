// What a .htaccess says in Apache.
#include <dlfcn.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <sstream>
#include <string>

#include "apache.h"

namespace {

/// Without PHP's module Apache would answer with an error for the sake of a setting. Where one switches PHP off, as for
/// what visitors send, scripts are refused: it would tell that module alone, which needn't be what runs the site's.
void FitPhpSetting(char* line, size_t room, const char* engine) {
  if (!strcasestr(engine, "on") && !std::strchr(engine, '1'))
    std::snprintf(line, room, "RedirectMatch 403 [.]ph(p[0-9]*|tml|ar)(/|$)\n");
  else if (!dlsym(RTLD_DEFAULT, "php_request_startup"))  // whichever version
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

/// A file that came along, and stood at `path` on the former server: somewhere below the folder of its .htaccess, or of
/// one above it that is the same customer's. Empty when there is none, or it is here as it was there.
std::string PlaceHere(const std::string& path, const std::string& htaccess) {
  const auto owner = [](const std::string& folder) {
    struct stat info = {};
    return stat(folder.c_str(), &info) ? 0 : info.st_uid;
  };
  const std::string own = htaccess.substr(0, htaccess.rfind('/'));
  const uid_t user = owner(own);
  std::string found;
  if (path[0] != '/' || !access(path.c_str(), F_OK) || errno != ENOENT || !user) return found;
  const std::string there = path.substr(0, path.rfind('/')), its_folder = there.substr(there.rfind('/') + 1);
  // "/home/acct" and Plesk's ".../example.com" held the site's own folder.
  const bool was_in_site = std::ranges::count(path, '/') > 3 && its_folder.find('.') == its_folder.npos;
  // The longer the part of the path that is here, too, the surer it is that file.
  size_t at = path.size();
  for (int parts = 0; parts < 9 && at; ++parts) {
    at = path.rfind('/', at - 1);
    int places = 0;
    for (std::string folder = own; owner(folder) == user; folder.erase(folder.rfind('/'))) {
      const std::string place = folder + path.substr(at);
      if (!access(place.c_str(), F_OK)) found = places++ ? "" : place;  // either may be that of other people
      // It stood here, not above.
      if (!parts && was_in_site && folder.ends_with("/" + its_folder)) break;
    }
  }
  return found;
}

/// The rest of the line is a path, with quotes or without.
void FitPath(char* line, int begin, size_t room, const std::string& htaccess) {
  const char* const around = "\"' \t\r\n";
  std::string path = line + begin;
  path.erase(path.find_last_not_of(around) + 1);
  path.erase(0, path.find_first_not_of(around));
  const std::string here = path.empty() ? "" : PlaceHere(path, htaccess);
  if (!here.empty() && begin + here.size() + 5 < room)
    std::snprintf(line + begin, room - begin, " \"%s\"\n", here.c_str());
}

/// Makes of a line that a site has brought from elsewhere what Apache understands here. It may take `room` bytes, with
/// the zero at its end. `file` is where it stands.
void FitSetting(char* line, size_t room, const char* file) {
  if (!std::strchr("AaPpSs", line[std::strspn(line, " \t")])) return;  // some have thousands of redirects
  char word[16] = "";
  int begin = 0, end = 0;
  std::sscanf(line, " %15s %n%*s%n", word, &begin, &end);
  const auto is = [&word](const char* other) { return !strcasecmp(word, other); };
  // Lists of users are read here too, and one may be called "php_dev".
  const bool sets = is("SetHandler"), is_whole = std::strlen(line) + 1 < room;
  if (is("php_value") || is("php_flag")) {
    // Without that file PHP answers no request.
    const std::string name(line + begin, line + std::max(begin, end));
    if (is_whole && (name == "auto_prepend_file" || name == "auto_append_file")) FitPath(line, end, room, file);
    return FitPhpSetting(line, room, name == "engine" ? line + end : "on");
  }
  if (end && is_whole && (is("AuthUserFile") || is("AuthGroupFile"))) return FitPath(line, begin, room, file);
  if (!end || !is_whole || !(sets || is("AddHandler") || is("AddType"))) return;
  const std::string files = sets ? "\n" : line + end;
  const std::string own = HandlerHere({line + begin, line + end}, sets, files), text = own + files;
  if (!own.empty() && static_cast<size_t>(begin) + text.size() < room) std::strcpy(line + begin, text.c_str());
}

}  // namespace

using homeguard::takes_visitors;

extern "C" {

/// Apache reads its settings line by line here; once it takes visitors, those of a .htaccess.
int apr_file_gets(char* line, int room, void* file) {
  static const auto get = reinterpret_cast<int (*)(char*, int, void*)>(dlsym(RTLD_NEXT, "apr_file_gets"));
  const int error = get(line, room, file);
  if (!error && takes_visitors) {
    static const auto name = reinterpret_cast<int (*)(const char**, void*)>(dlsym(RTLD_DEFAULT, "apr_file_name_get"));
    const char* path = nullptr;
    name(&path, file);
    FitSetting(line, static_cast<size_t>(room), path ? path : "");
  }
  return error;
}

/// By "exec:" a .htaccess names a program that tells a password, as for a log-in by LDAP. It would run as the server's
/// own account, which reads all sites. Others start here too: the hooks of an administrator's Subversion, and what
/// mod_md tells of its certificates.
int apr_proc_create(void* process, const char* program, const char* const* arguments, const char* const* environment,
                    void* attributes, void* pool) {
  static const auto create = reinterpret_cast<decltype(apr_proc_create)*>(dlsym(RTLD_NEXT, "apr_proc_create"));
  Dl_info caller{};
  if (takes_visitors && dladdr(__builtin_return_address(0), &caller) && caller.dli_sname &&
      !std::strcmp(caller.dli_sname, "ap_get_exec_line"))
    return EACCES;
  return create(process, program, arguments, environment, attributes, pool);
}

}  // extern "C"
