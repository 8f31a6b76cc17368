#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/misc_cf.h>
#include <web/php/cache.h>
#include <web/php/cgi_modules.h>
#include <web/php/extensions.h>
#include <web/php/fpm.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/readers.h>
#include <web/php/report.h>
#include <web/php/server_report.h>

namespace php {
namespace {

/// The web servers give each site its own.
constexpr char PerSite[] = "sendmail_path";

ParamDesc Find(const Params& params, const std::string& name) {
  const auto found = params.find(name);
  if (found == params.end()) throw axo_err::Missed("phpvar", name);
  return found->second;
}

void Forget(const std::string& version, const std::string& owner) {
  GetCachedParams(version, owner).clear();
  GetCachedExtensions(version, owner).clear();
}

/// The directives of a pool's lines KIND[NAME].
StringMap PoolValues(const StringMap& pool, const std::string& kind) {
  StringMap values;
  for (const auto& [key, value] : pool) {
    if (!key.starts_with(kind + "[")) continue;
    const std::string name = str::CGetWord(key.substr(kind.size() + 1), ']');
    if (name.empty()) continue;
    AXO_DEBUG(logger, "FPM param found '%s', isadmin - %s", name.c_str(), kind == "php_value" ? "false" : "true");
    values[name] = value;
  }
  return values;
}

/// The lines of his pool. None is made for a look at it: that takes the lock, and his PHP may have to run yet.
StringMap ReadPool(const UserCursor& user, const std::string& version) {
  for (const auto& pool : {GetActiveFPMPath(user->Name, version), GetParkedFPMPath(user, version)})
    if (axo_file::Exists(pool)) return ReadDirectives(misc_cf::INIFile::Config(pool, false));
  const axo_file::Tmp fresh("tmp/pool");
  axo_file::Write(fresh.path, NewPool(user, version));
  return ReadDirectives(misc_cf::INIFile::Config(fresh.path, false));
}

void ParsePool(const UserCursor& user, const std::string& version, const std::string& fpm_conf, Params& params) {
  const StringMap pool = ReadPool(user, version);
  const StringMap fixed = PoolValues(pool, "php_admin_value"), own = PoolValues(pool, "php_value");
  StringMap server;
  ProcessFPMAdminConf(version, fpm_conf, server);
  for (auto& [name, param] : params) {
    ParamVal& value = param.values["fpm"];
    if (name == PerSite) {
      value.SetDomainValue();
    } else if (fixed.contains(name)) {
      value.SetAdminValue(fixed.at(name));
    } else if (own.contains(name)) {
      value.SetValue(own.at(name));
    } else {
      value = server.contains(name) ? ParamVal{server.at(name)} : param.values["cgi"];
    }
  }
}

}  // namespace

void ConfParseParam(const StringMap& directives, const std::string& mode, const std::string& name, ParamDesc& param) {
  if (const auto found = directives.find(name); found != directives.end()) {
    param.values[mode].SetValue(found->second);
  } else if (mode != "cgi") {
    param.values[mode] = param.values["cgi"];
  }
}

void ParseDotIni(const PHPEnvParams& env, Params& params, const StringSet& modes) {
  if (!modes.contains("cgi")) {
    for (auto& [name, param] : params) param.values.erase("cgi");
    return;
  }
  const auto line = GetUserDotIni(env).Get<misc_cf::MultiOption>();
  for (line->First(); !line->Eof(); line->Next())
    if (const auto found = params.find(line->name.Str()); found != params.end())
      found->second.values["cgi"].SetValue(line->value.Str());
}

Params& GetCgiParams(const std::string& version, const std::string& owner, const std::string& binary,
                     const std::string& ini) {
  Params& params = GetCachedParams(version, owner);
  if (!params.empty()) return params;
  if (owner == RootOwner || owner == FpmOwner) {
    params = GetServerReport(version);
  } else {
    CGIParamParse(owner, binary, ini, params);
  }
  return params;
}

Params& CheckAndFillRootParams(const std::string& version, const StringMap& modes) {
  if (Params& known = GetCachedParams(version, RootOwner); !known.empty()) return known;
  const CgiMainValues main = GetCgiMainValues(version);
  Params& params = GetCgiParams(version, RootOwner, main.cgi_bin, main.server_ini);
  const auto read = [&](const std::string& mode) {
    const StringMap directives = ReadDirectives(modes.at(mode), main.confd_name);
    for (auto& [name, param] : params) {
      if (name == PerSite && mode != "cgi") {
        param.values[mode].SetDomainValue();
      } else {
        ConfParseParam(directives, mode, name, param);
      }
    }
  };
  // "cgi" comes last: the others take from it what PHP has reported.
  for (const auto& [mode, ini] : modes)
    if (mode != "cgi") read(mode);
  if (modes.contains("cgi")) read("cgi");
  return params;
}

Params& CheckAndFillUserParams(const UserCursor& user, const std::string& version, const StringSet& modes,
                               const std::string& fpm_conf) {
  if (Params& known = GetCachedParams(version, user->Name); !known.empty()) return known;
  const PHPEnvParams env = ObtainPhpCGIEnv(user, version, obtain);
  Params& params = GetCgiParams(version, user->Name, env.check_binary, env.ini);
  if (modes.contains("fpm")) ParsePool(user, version, fpm_conf, params);
  ParseDotIni(env, params, modes);
  return params;
}

// ---- The server

void CgiBasedRootReader::ListParams(Params& params) {
  params = CheckAndFillRootParams(version_, modes_);
}

ParamDesc CgiBasedRootReader::GetParam(const std::string& name) {
  return Find(CheckAndFillRootParams(version_, modes_), name);
}

void CgiBasedRootReader::CheckParams() {
  CheckServerConfig(version_, GetCgiMainValues(version_).server_ini);
}

void CgiBasedRootReader::ListExtensions(Extensions& extensions) {
  CheckAndFillRootExts(version_, modes_);
  extensions = GetCachedExtensions(version_, RootOwner);
}

void CgiBasedRootReader::DropCache() {
  for (const char* owner : {RootOwner, FpmOwner}) Forget(version_, owner);
}

void CgiBasedRootReader::GetModes(StringSet& modes) {
  for (const auto& [mode, ini] : modes_) modes.insert(mode);
}

// ---- A user

CgiBasedUserReader::CgiBasedUserReader(const std::string& version, const StringSet& modes, const UserCursor& user,
                                       const std::string& fpm_conf)
    : version_(version), user_(user), modes_(modes), fpm_conf_(fpm_conf) {
  modes_.erase("apache");
  if (!UserHasFpmRights(user)) modes_.erase("fpm");
  if (!UserHasCgiRights(user)) modes_.erase("cgi");
}

void CgiBasedUserReader::ListParams(Params& params) {
  params = CheckAndFillUserParams(user_, version_, modes_, fpm_conf_);
}

ParamDesc CgiBasedUserReader::GetParam(const std::string& name) {
  return Find(CheckAndFillUserParams(user_, version_, modes_, fpm_conf_), name);
}

void CgiBasedUserReader::CheckParams() {
  const PHPEnvParams env = ObtainPhpCGIEnv(user_, version_, obtain);
  CheckPhpConfig(user_->Name, env.check_binary, env.ini);
}

void CgiBasedUserReader::ListExtensions(Extensions& extensions) {
  CheckAndFillUserExts(user_, version_);
  extensions = GetCachedExtensions(version_, user_->Name);
}

void CgiBasedUserReader::DropCache() {
  Forget(version_, user_->Name);
}

}  // namespace php
