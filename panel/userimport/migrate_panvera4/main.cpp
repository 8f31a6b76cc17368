// migrate_panvera4: takes a server over from the panel's previous major version, in four steps.
#include <launcher/tvomain.h>
#include <libaxo/axolog.h>

#include "messages.h"
#include "oldpanel.h"
#include "phases.h"

namespace migrate {
namespace {

void Usage() {
  OutMsg(
      "\nUsage: migrate_panvera4 <command> [options]\n"
      "where <command> is one of the following and must be applied in order as described:\n"
      "\tcollect\t- collects all required data from Panvera 4 and saves it in var/panvera4data/\n"
      "\t\t--no-apache-conf - disables copying of virtual hosts of Apache to the new splitted Apache config. Virtual "
      "hosts will be recreated."
      "\tprepare\t- prepares software configuration files for Panvera 5 installation. WARNING: Panvera 4 configuration "
      "data will be lost.\n"
      "\timport\t- configures Panvera 5 with data collected with command 'collect'\n"
      "\tfinish\t- executes some final steps. Panvera 4 will be disabled");
}

int Run(const std::string& command, const StringSet& options) {
  CheckAxo4();
  if (command == "collect") {
    OutMsg("Collecting Panvera 4 data");
    PrepareImport(options);
  } else if (command == "prepare") {
    OutMsg("Preparing server for import");
    PrepareServer();
  } else if (command == "import") {
    OutMsg("Configuring Panvera 5 with collected data");
    DoImport();
  } else if (command == "finish") {
    OutMsg("Finishing migration");
    FinishAxo4();
  } else {
    Usage();
    return 1;
  }
  return 0;
}

}  // namespace
}  // namespace migrate

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("migrate", axo_log::DEBUG);
  if (argc < 2) {
    migrate::Usage();
    return 0;
  }
  StringSet options;
  for (int i = 2; i < argc; ++i) {
    const std::string option = argv[i];
    if (!option.starts_with("--")) {
      migrate::OutMsg("bad option " + option);
      return 1;
    }
    options.insert(option.substr(2));
  }
  try {
    return migrate::Run(argv[1], options);
  } catch (const std::exception& error) {
    migrate::OutError(std::string("An unexpected error occured: ") + error.what());
    return 1;
  }
}
