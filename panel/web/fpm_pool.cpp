/*
 * Gives the text of a user's PHP-FPM pool, its socket and the name of the FPM program. The pool
 * text takes its socket from GetFpmSocket, so whoever connects to the pool has to ask there too.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvodb/user.h>
#include <web/fpm_pool.h>
#include <web/web_misc.h>

namespace web {

std::string NewFpmPool(const tvo_db::User& user) {
  const int uid = user.Uid, gid = user.Gid;
  const auto home = user.GetHome();
  // A folder that exists keeps its mode and owner.
  if (home.Info("bin-tmp").IsMissed()) new axo_job::safe::CreateDir(home, "bin-tmp", axo_file::Attrs(0700, uid, gid));
  return str::Replace(axo_file::ReadE("etc/templates/fpm.conf"), {{"__name__", user.Name},
                                                                  {"__group__", axo_user::GroupByGid(gid)},
                                                                  {"__home__", SafeInQuotes(user.Home)},
                                                                  {"__socket__", GetFpmSocket(user.Name)},
                                                                  {"__webgroup__", GetValidConfParam("WebGroup")}});
}

std::string GetFpmSocket(const std::string& user) {
  return axo_file::ConcatPath(GetValidConfPath("fpm-sock.d"), user + ".sock");
}

std::string FpmProgram(const std::string& service) {
  const bool versioned = service.starts_with("php") && service.ends_with("-fpm");
  if (!versioned || !axo_file::GetFullPath(service).empty()) return service;
  // The 7 characters are those of "php" and "-fpm". "php8.2-fpm" has 10, so 3 are taken from
  // position 3, "8.2", which gives "php-fpm8.2".
  return "php-fpm" + service.substr(3, service.size() - 7);
}

}  // namespace web
