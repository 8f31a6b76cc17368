/*
 * Runs a whole import against a small HTTPS server that plays the other panel. OtherPanel answers
 * by target and parameters and writes each request into `asked`, so the test can compare the order
 * of the calls as well as the file. Changing its public fields makes it an old panel or one that
 * fails.
 */
#include <backup_common/kit/import.h>
#include <kit/caught.h>
#include <kit/server.h>
#include <kit/service.h>
#include <libaxo/axostr.h>

using testkit::Caught;
using testkit::Service;

namespace {

/// Another panel with a certificate of its own. It gives bob a new session each time, and keeps what was asked.
class OtherPanel {
 public:
  std::string Url() const { return service_.Address() + "/panvera?x"; }

  std::string prepared = "<doc><status>ok</status></doc>";
  std::string archive = "\x1f\x8b...";
  int download = 200;
  std::string asked;

 private:
  Service::Answer Answer(const Service::Request& request) {
    std::string query = request.body;
    // The key is random, so its 36 characters, "key=" and 32 hex digits, are replaced by a fixed
    // text that can be compared.
    if (const size_t key = query.find("key="); key != std::string::npos) query.replace(key, 36, "key=KEY");
    asked += request.target + " " + query + "\n";
    const auto has = [&](const char* text) { return query.find(text) != std::string::npos; };
    // Only the preparing request has exactly this target; the download has "?auth=" behind it and
    // goes on to the next line.
    if (request.target == "/mancgi/backup2_fetch") return {prepared};
    if (request.method == "GET") return {archive, download};
    if (has("password=secret")) return {"<doc><auth id=\"admin1\"/></doc>"};
    // This must be asked before "key=KEY", which the same request has too.
    if (has("func=session.newkey")) return {has("username=bob") ? "<doc><ok/></doc>" : "<doc/>"};
    if (has("key=KEY")) return {"<doc><auth id=\"bob" + std::to_string(++sessions_) + "\"/></doc>"};
    return {"<doc><auth/></doc>"};
  }

  // Numbers the user's sessions: bob1 prepares and bob2 downloads, which proves the second log-in.
  int sessions_ = 0;
  // Declared last, so the fields that Answer uses exist before the server starts and outlive it.
  const Service service_{[this](const auto& request) { return Answer(request); },
                         {.certificate = testkit::Certificate("localhost")}};
};

TEST(OtherPanels, GiveAUsersBackup) {
  testkit::Shell("mkdir etc");
  OtherPanel panel;
  EXPECT_TRUE(backup2::FetchRemoteManager(panel.Url(), "root", "secret", "bob", "got"));
  EXPECT_EQ(testkit::ReadFile("got"), panel.archive);
  const std::string login =
      "/panvera?x func=auth&password=secret&username=root&out=xml\n"
      "/panvera?x func=session.newkey&auth=admin1&key=KEY&username=bob&out=xml\n"
      "/panvera?x func=auth&auth=admin1&checkcookie=no&key=KEY&username=bob&out=xml\n";
  EXPECT_EQ(panel.asked,
            login + "/mancgi/backup2_fetch nodownload=on&auth=bob1\n" + login + "/mancgi/backup2_fetch?auth=bob2 \n");

  // An old one says nothing that can be understood beforehand.
  panel.prepared = "<html><br>";
  EXPECT_TRUE(backup2::FetchRemoteManager(panel.Url(), "root", "secret", "bob", "got"));
  // A gzip archive with status 500, then an error text with status 200: both must fail alike.
  for (const auto& [archive, status] : {std::pair(panel.archive, 500), {"ERR no such backup", 200}}) {
    panel.archive = archive;
    panel.download = status;
    EXPECT_EQ(Caught([&] { backup2::FetchRemoteManager(panel.Url(), "root", "secret", "bob", "none"); }),
              "backup2_admin_load fetch_failed");
  }
  EXPECT_EQ(testkit::Shell("ls | grep none").text, "");
  EXPECT_FALSE(backup2::FetchRemoteManager(panel.Url(), "root", "wrong", "bob", "none"));
  // The administrator gets in, but session.newkey has no "ok" for ann.
  EXPECT_FALSE(backup2::FetchRemoteManager(panel.Url(), "root", "secret", "ann", "none"));
}

}  // namespace
