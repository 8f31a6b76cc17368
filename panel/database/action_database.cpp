#include <libaxo/axoclient.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/default_user.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/user_events.h>

#include "action_db.h"
#include "action_server.h"
#include "action_users.h"
#include "db_limits.h"
#include "fixes.h"
#include "parts.h"
#include "repair.h"

namespace tvopriv_action_database {

// Servers, databases and their users. The drivers are modules that depend on this one.
TVO_MODULE(database, "tvolimit") {
  RegisterTables();
  RegisterRepairs();
  axo_cf::AddParam("DBCacheMaxDelay", "21600");
  axo_cf::AddParam("DBCacheCheckInterval", "1");
  axo_client::ParamHide("passw_hash");
  axo_client::ParamHide("upass");
  AddSizeCache();
  DockerOptionFix();

  new ActionDbServer;
  new ActionDatabase;
  new ActionDbUsers;
  new tvo_api::EventHappyFilter("db", "owner", "id");
  new common_user_database_events::EventRemoveMyAdmin("menu", "event_remove_my_admin", tvo_api::Event::After, "");
  AddPassDb();
  AddBackup();
  AddEvents();
  new DatabaseLimit;
  new DbUsersLimit;
  tvo_api::GrantDefaultUser("db", {"limit_db", "limit_db_users"});
  new CheckDBName;
  new CheckDBAddr;

  tvo_api::AddFeature("db");
  if (axo_cf::FindOption("phpMyAdmin")) tvo_api::AddFeature("phpmyadmin");
  if (axo_cf::FindOption("phpPgAdmin")) tvo_api::AddFeature("phppgadmin");
  AddSignIn();

  ExtActionFix();
  MysqlExtDbFix();
  UserPasswordsFix();
  GrantingFix();
  HostsFix();
  axo_cf::SetPathDefault("phpmyadmin-redirect", "http://$site/phpmyadmin/index.php");
  axo_cf::SetPathDefault("phppgadmin-redirect", "http://$site/phppgadmin/redirect.php");
}

}  // namespace tvopriv_action_database
