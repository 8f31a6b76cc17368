#include <backup/runner/runner.h>
#include <backup/runner/selection.h>
#include <launcher/tvomain.h>

extern "C" int tvomain(int argc, char** argv) {
  return backup_runner::Main({"backuprun", backup_runner::Select}, argc, argv);
}
