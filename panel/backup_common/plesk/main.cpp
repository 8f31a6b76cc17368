// sbin/backup2_from_plesk: makes a backup of this panel out of one of Plesk.
#include <libaxo/axolog.h>

#include "plesk.h"

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("backup2_from_plesk", axo_log::INFO);
  PleskConv(convert::ReadOrder("Plesk", argc, argv)).Run();
  return 0;
}
