/*
 * Checks that logins kept in a MySQL database outlive the process that made them. A forked child
 * starts a panel and logs in; the parent then starts its own on the same database and finds the
 * sessions by the ids left in a file.
 */
#include <kit/dbserver.h>
#include <sys/wait.h>
#include <tvoapi/stddb.h>
#include <unistd.h>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using testkit::Caught;

namespace {

TVO_MODULE(logins, "") {
  MakeFunctions();
}

void StartPanel(const axo_db::ConnectionParams& database) {
  // SetDb asserts that no database is in use yet, so it has to come before the framework starts.
  SetDb(new axo_db::JobCache(database, 256));
  panelkit::StartFramework();
}

/// A first panel's work: ann logs in, and acts as cid. Leaves the ids of the two sessions in a file.
void LogInOnce(const axo_db::ConnectionParams& database) {
  StartPanel(database);
  Authen ann = Who("ann"), cid = Who("cid");
  ann.id();
  cid.set_parent(ann);
  testkit::WriteFile("ids", ann.id() + " " + cid.id());
  panelkit::Commit();
  DeinitCoreModules();
}

TEST(LoginsOnADatabaseServer, OutliveThePanel) {
  const auto& server = testkit::DbServer::Get("mysql");
  axo_db::ConnectionParams database;
  database.type = "mysql";
  database.user = server.User();
  database.socket = server.Socket();
  axo_db::Connect(database)->Query("CREATE DATABASE panel");
  database.db = "panel";

  const pid_t first = fork();
  // The child exits with 0 when nothing was raised, and by _exit, so that it doesn't run exit
  // handlers inherited from the parent.
  if (first == 0) _exit(Caught([&] { LogInOnce(database); }) != "nothing");
  int status = -1;
  ASSERT_EQ(waitpid(first, &status, 0), first);
  ASSERT_EQ(status, 0);

  StartPanel(database);
  std::string cid = testkit::ReadFile("ids");
  // Takes ann's id off the front of the text and leaves cid's in it.
  const std::string ann = str::GetWord(cid);
  EXPECT_EQ(AuthenById(cid).name() + " " + AuthenById(cid).real("name"), "cid ann");
  AuthenById(ann).Drop();
  EXPECT_EQ(Caught([&] { AuthenById(cid); }), "auth badid");
  EXPECT_EQ(GetDb()->Query("SELECT count(*) FROM core_session_ext")->Int(), 0);
}

}  // namespace
