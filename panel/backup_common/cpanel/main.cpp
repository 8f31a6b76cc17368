// sbin/backup2_from_cpanel: makes a backup of this panel out of that of a cPanel account.
#include <libaxo/axolog.h>

#include "cpanel.h"

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("backup2_from_cpanel", axo_log::INFO);
  CpanelConv backup(convert::ReadOrder("cPanel", argc, argv));
  if (!backup.Init()) return 0;
  backup.ConvertUser();
  backup.ConvertDns();
  backup.ConvertDB();
  backup.ConvertScheduler();
  backup.ConvertFtpUser();
  backup.ConvertSSL();
  backup.ConvertWebDomain();
  backup.ConvertEmail();
  backup.Finish();
  return 0;
}
