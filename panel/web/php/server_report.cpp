#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>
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

/// Settings can name what PHP calls for its answer, an output_handler say: nothing that root may do.
constexpr char Asker[] = "nobody";

std::mutex mutex;  // guards `known`
std::map<std::string, Known> known;

/// All that PHP reads at its start, as it is now. Settings count by their text, for they are asked for right after a
/// change. Empty when it isn't known where the libraries lie, or when those have just changed.
std::string Sources(const CgiMainValues& main) {
  if (main.ext_dir.empty()) return {};
  StringSet files{main.server_ini};
  GetIniFiles(GetConfdPathByIni(main.server_ini, main.confd_name), files);
  std::string all = axo_file::Stamp({main.cgi_bin, main.ext_dir});
  if (all.empty()) return {};
  for (const auto& file : files) all += file + "\n" + axo_file::ReadE(file);
  return all;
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
  CGIParamParse(Asker, main.cgi_bin, main.server_ini, params);
  Keep(version, main, sources, params);
  return params;
}

void CheckServerConfig(const std::string& version, const std::string& ini) {
  const CgiMainValues main = GetCgiMainValues(version);
  const std::string sources = ini == main.server_ini ? Sources(main) : "";
  const std::string report = CheckPhpConfig(Asker, main.cgi_bin, ini);
  if (sources.empty()) return;
  Params params;
  ParseReport(report, params);
  Keep(version, main, sources, params);
}

}  // namespace php
