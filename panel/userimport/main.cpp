// userimport FILE: the long task with which an import ends. The panel has written into the file what is to be copied.
#include <launcher/tvomain.h>
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <userimport/transport/bin_params.h>

#include <iostream>

#include "importer.h"
#include "shellswitch.h"

namespace userimport_bin {
namespace {

axo_log::Module logger("userimport", "panvera");

constexpr int MostRuns = 10;  // that are killed, one after the other

template <class Base, class Object>
std::unique_ptr<Base> Make(const StringMap& params, const std::string& path) {
  return std::make_unique<Object>(params, path);
}

const struct Source {
  const char* remote_type;
  std::unique_ptr<RemoteShellSwitch> (*shell)(const StringMap&, const std::string&);
  std::unique_ptr<ImportAbstract> (*importer)(const StringMap&, const std::string&);
} Sources[] = {{"panvera4", Make<RemoteShellSwitch, RemoteShellSwitch4>, Make<ImportAbstract, Import4>},
               {"panvera5mintu", Make<RemoteShellSwitch, RemoteShellSwitch5>, Make<ImportAbstract, Import5Mintu>},
               {"panvera5drelm", Make<RemoteShellSwitch, RemoteShellSwitch5>, Make<ImportAbstract, Import5Drelm>}};

/// The importer comes first and goes last: whatever happens, it wakes the user again.
int Import(const Source& source, const StringMap& params, const std::string& path) {
  const auto importer = source.importer(params, path);
  AXO_LOG(logger, INFO, "Start import procedure for user '%s'", importer->username().c_str());
  if (Param(params, OnlyWakes) == "on") return 0;
  std::unique_ptr<RemoteShellSwitch> shell;
  try {
    shell = source.shell(params, path);
  } catch (const axo_err::Error& e) {
    importer->TellBroken(e);
    return 1;
  }
  if (str::Int(Param(params, "tries")) < MostRuns) return importer->Run();
  importer->TellKilled();
  return 1;
}

}  // namespace
}  // namespace userimport_bin

extern "C" int tvomain(int argc, char** argv) {
  using namespace userimport_bin;
  axo_log::Init("userimport", axo_log::DEBUG);
  if (argc != 2) {
    std::cout << "Usage: userimport filename\n\twhere 'filename' - path to userimport parameters file" << std::endl;
    return 1;
  }
  StringMap params;
  userimport::BinParams("", "userimport_params").Get(argv[1], params);
  axo_client::DefaultLang(params["lang"]);
  for (const Source& source : Sources)
    if (params["remote_type"] == source.remote_type) return Import(source, params, argv[1]);
  AXO_LOG(logger, ERROR, "unknown param value 'remote_type'='%s'", params["remote_type"].c_str());
  return 1;
}
