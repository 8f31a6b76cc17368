/*
 * Starts the backup runner with this build's own choice of items.
 */
#include <backup/runner/runner.h>
#include <cavortobackup/runner/selection.h>
#include <launcher/tvomain.h>

extern "C" int tvomain(int argc, char** argv) {
  return backup_runner::Main({"cavortobackuprun", cavorto_backup::Select, true}, argc, argv);
}
