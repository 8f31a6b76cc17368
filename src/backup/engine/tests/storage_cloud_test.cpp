/*
 * Plays the provider of a cloud storage and watches what the engine makes of its answers. The
 * fixture starts a small HTTP service and writes its address into the configuration, so that
 * requests for tokens and for files both arrive in Serve. Serve keeps uploads in files, which the
 * tests look into afterwards, and refuses everything but token requests while withdrawn is set.
 */
#include "engine.h"

#include <backup/engine/storage.h>
#include <kit/service.h>
#include <libaxo/axostr_codec.h>

#include <map>

using namespace backup_engine;
using testkit::Caught;
using testkit::ReadFile;
using testkit::Service;
using testkit::WriteFile;

namespace {

// A provider with one folder, that takes the code "good".
class CloudStorage : public Engine {
 protected:
  // All members exist before this body runs, so the service already has an address to write down.
  CloudStorage() {
    WriteFile("etc/panvera.conf",
              "BackupYandexDisk " + provider_.Address() + "\nBackupYandexOAuth " + provider_.Address() + "\n");
    storage.set("type", "yandex");
  }

  Service::Answer Serve(const Service::Request& request) {
    // This comes before the check of the key, which a client doesn't have until it is answered
    // here.
    if (request.target == "/token")
      return request.body.ends_with("code=good") ? Service::Answer{R"({"access_token":"key"})"}
                                                 : Service::Answer{"{}", 400};
    if (withdrawn || request.headers.at("authorization") != "OAuth key") return {"", 401};
    if (request.method == "PUT") {
      files[request.target] = request.body;
      return {"", 201};
    }
    // A second deletion of the same file is answered with 404.
    if (request.method == "DELETE") return {"", files.erase(request.target) ? 204 : 404};
    if (request.method == "GET") return {files[request.target]};
    std::string names;
    // What is left is a request for a listing, answered with the files whose path begins with the
    // target.
    for (const auto& [name, text] : files)
      if (name.starts_with(request.target))
        names += "<d:response><d:href>" + name + "</d:href><d:propstat><d:prop><d:displayname>" +
                 str::url::Decode(name.substr(1)) + "</d:displayname><d:getcontentlength>" +
                 std::to_string(text.size()) + "</d:getcontentlength></d:prop></d:propstat></d:response>";
    return {"<d:multistatus xmlns:d='DAV:'>" + names + "</d:multistatus>", 207};
  }

  std::map<std::string, std::string> files;
  bool withdrawn = false;
  Storage storage;

 private:
  // Declared last, so it is destroyed first, while the files its handler uses still exist.
  Service provider_{[this](const auto& request) { return Serve(request); }};
};

TEST_F(CloudStorage, TurnsACodeIntoATokenOnce) {
  storage.set_settings({{"code", "bad"}});
  EXPECT_EQ(Caught([&] { storage.IsGood("0"); }), "value code");
  // A refused code stays in the settings as it was.
  EXPECT_EQ(storage.settings(), (StringMap{{"code", "bad"}}));
  storage.set_settings({{"code", ""}});
  EXPECT_EQ(Caught([&] { storage.IsGood("0"); }), "value code");
  // The provider would refuse the code "used"; its token can come from this file alone.
  WriteFile("tmp/yandex_used", "key");
  for (const char* code : {"used", "good"}) {
    storage.set_settings({{"code", code}});
    storage.IsGood("0");
    EXPECT_EQ(storage.settings(), (StringMap{{"token", "key"}})) << code;
  }
  EXPECT_FALSE(std::filesystem::exists("tmp/yandex_used"));
  // Checking a storage leaves nothing behind at the provider.
  EXPECT_TRUE(files.empty());
}

TEST_F(CloudStorage, CallsNothingKeptThatTheProviderRefused) {
  storage.set_settings({{"token", "key"}});
  storage.Save();
  const Storage loaded(storage.id());
  WriteFile("a.tgz", "archive");
  EXPECT_EQ(loaded.Upload("a.tgz", "/"), "a.tgz");
  EXPECT_EQ(loaded.Fetch("a.tgz", "tmp/"), "tmp/a.tgz");
  EXPECT_EQ(ReadFile("tmp/a.tgz"), "archive");
  withdrawn = true;
  EXPECT_EQ(Caught([&] { loaded.Upload("a.tgz", "b.tgz"); }), "unauthorized storage");
  // Any error will do, as long as the refusal isn't passed over in silence.
  EXPECT_NE(Caught([&] { loaded.Remove("a.tgz"); }), "nothing");
  withdrawn = false;
  loaded.Remove("a.tgz");
  // The file is already gone, and the 404 counts as done.
  loaded.Remove("a.tgz");
  EXPECT_TRUE(files.empty());
}

}  // namespace
