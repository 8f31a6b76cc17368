// The module "backup2_list": the pages on which backups are seen, restored and deleted.
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

#include "pieces.h"

namespace tvopriv_action_backup2 {
namespace {

TVO_MODULE(backup2_list, "") {
  // Where the documentation is, in Russian and in all other languages.
  for (const char* host : {"BackupDocHostRu", "BackupDocHost"}) axo_cf::AddParam(host, "");
  AddOwnLists();
  AddDownloads();
  AddAdminLists();
  AddServerFiles();
  AddUserRestores();
  AddUsage();
  AddImports();
}

}  // namespace
}  // namespace tvopriv_action_backup2
