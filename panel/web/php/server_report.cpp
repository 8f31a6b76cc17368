#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <web/php/cache.h>
#include <web/php/cgi_modules.h>
#include <web/php/ini.h>
#include <web/php/report.h>
#include <web/php/server_report.h>

#include <mutex>

namespace php {
namespace {

struct Known {
  std::string sources;
  Params params;
};

std::mutex mutex;  // guards `known`
std::map<std::string, Known> known;

std::string Stamp(const std::string& path) {
  const axo_file::Info file(path, axo_file::IgnoreMissed);
  if (file.IsMissed()) return path + '\n';
  return str::Format("%s %lu %ld %ld\n", path.c_str(), static_cast<unsigned long>(file.Inode()),
                     static_cast<long>(file.Size()), static_cast<long>(file.Time()));
}

/// All that PHP reads at its start, as it is now. Empty when it isn't known where the libraries lie.
std::string Sources(const CgiMainValues& main) {
  if (main.ext_dir.empty()) return {};
  StringSet files{main.server_ini};
  GetIniFiles(GetConfdPathByIni(main.server_ini, main.confd_name), files);
  std::string all = Stamp(main.cgi_bin);
  for (const auto& file : files) all += Stamp(file) + axo_file::ReadE(file);
  StringSet libraries;
  for (axo_file::Dir dir(main.ext_dir, axo_file::IgnoreMissed); dir.Read();) libraries.insert(Stamp(dir.FullName()));
  return all + str::Join(libraries, "");
}

void Keep(const std::string& version, const CgiMainValues& main, const std::string& before, const Params& params) {
  // Somebody may have changed a file while PHP ran, and taken that back since.
  if (params.empty() || before.empty() || Sources(main) != before) return;
  const std::lock_guard lock(mutex);
  known[version] = {before, params};
}

}  // namespace

Params GetServerReport(const std::string& version) {
  const CgiMainValues main = GetCgiMainValues(version);
  const std::string sources = Sources(main);
  {
    const std::lock_guard lock(mutex);
    if (const auto found = known.find(version); found != known.end() && found->second.sources == sources)
      return found->second.params;
  }
  Params params;
  CGIParamParse(RootOwner, main.cgi_bin, main.server_ini, params);
  Keep(version, main, sources, params);
  return params;
}

void CheckServerConfig(const std::string& version, const std::string& ini) {
  const CgiMainValues main = GetCgiMainValues(version);
  const std::string sources = ini == main.server_ini ? Sources(main) : "";
  const std::string report = CheckPhpConfig(RootOwner, main.cgi_bin, ini);
  if (sources.empty()) return;
  Params params;
  ParseReport(report, params);
  Keep(version, main, sources, params);
}

}  // namespace php
