#include <backup/runner/runner.h>
#include <launcher/tvomain.h>

extern "C" int tvomain(int argc, char** argv) {
  return backup_runner::Main({"backuprun", false}, argc, argv);
}
