/*
 * Tests the clients for Dropbox, Google Drive and three social networks against fakes in the test
 * process. A fake is a callable that turns a request into an answer; Service makes it reachable,
 * and the test writes its address into etc/panvera.conf, where the clients look for it. The fakes
 * hold files and counters in plain members, so a test can work through the client and then check
 * or change what the other side has. Access tokens are kept under var/tokens, which the tests
 * clear where they count logins or need a new one.
 */
#include <json/json.h>
#include <kit/caught.h>
#include <kit/service.h>
#include <kit/testkit.h>
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axorpc_googledrive.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axorpc_social.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream.h>

#include <filesystem>
#include <sstream>

using axo_rpc::Dropbox;
using axo_rpc::GoogleDrive;
using axo_rpc::JsonText;
using axo_rpc::ParseJson;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using testkit::Caught;
using testkit::Service;
using Names = std::vector<std::string>;

namespace {

template <class Storage>
Names List(Storage& storage, const std::string& path) {
  Names names;
  storage.List(path, names);
  return names;
}

template <class Storage>
std::string Get(Storage& storage, const std::string& path) {
  std::ostringstream out;
  try {
    storage.Get(path, out);
  } catch (const axo_err::Error& error) {
    EXPECT_EQ(out.str(), "") << "an error's text is no file";
    // Thrown on, so that Caught() in the test still sees it.
    throw;
  }
  return out.str();
}

template <class Storage>
int Put(Storage& storage, const std::string& path, const std::string& text) {
  std::istringstream in(text);
  return storage.Put(path, in);
}

template <class Storage>
std::string PutMissing(Storage& storage, const std::string& path) {
  // Made outside Caught(), so the error that a test expects has to come from Put() when it reads
  // the stream.
  axo_stream::InStream missing("missing");
  return Caught([&] { storage.Put(path, missing); });
}

// Looks in the form body and in the URL's query. The "&" put before each makes the first name look
// like the others, so "code" can't match the end of a longer name.
std::string Field(const Service::Request& request, const std::string& name) {
  const auto text =
      "&" + request.body + "&" + request.target.substr(std::min(request.target.size(), request.target.find('?') + 1));
  const size_t at = text.find("&" + name + "=");
  if (at == std::string::npos) return "";
  // Skips "&", the name and "=". In "&code=a%2Fb&x=1" the value runs to the next "&" and is
  // decoded to "a/b"; the last value runs to the end of the text.
  const size_t begin = at + name.size() + 2;
  return str::url::Decode(text.substr(begin, text.find('&', begin) - begin));
}

/// Two files to a page of a listing, and access tokens that are good for one upload.
class FakeDropbox {
 public:
  Service::Answer operator()(const Service::Request& request) {
    const auto& target = request.target;
    const auto refused = [](int status, const char* words) {
      return Service::Answer{std::string("{\"error_summary\":\"") + words + "\"}", status};
    };
    // Answered before the authorization is checked, since a client that asks for a token has none
    // to show.
    if (target == "/oauth2/token") {
      // Each renewal gives a new number, and the check below accepts only the latest, so an older
      // token is refused.
      if (Field(request, "grant_type") == "refresh_token" && Field(request, "refresh_token") == "lasting")
        return {"{\"access_token\":\"access" + std::to_string(++logins) + "\",\"expires_in\":14400}"};
      // The "/" and "&" arrive whole only if the client encodes the code in its form.
      if (Field(request, "code") == "a/b&c") return {R"({"access_token":"short","refresh_token":"lasting"})"};
      return refused(400, "invalid_grant");
    }
    if (request.headers.at("authorization") != "Bearer access" + std::to_string(logins)) return refused(401, "expired");
    // Where the body is the file itself, the arguments come as JSON in a header; the other calls
    // have them in the body.
    const bool with_file = request.headers.contains("dropbox-api-arg");
    const auto ask = ParseJson(with_file ? request.headers.at("dropbox-api-arg") : request.body);
    const auto path = ask["path"].asString();
    // The first call that carries a file is turned away once, so the client has to wait and repeat
    // it.
    if (is_busy && with_file) return is_busy = false, Service::Answer{"{}", 429, {{"Retry-After", "1"}}};
    if (target == "/2/files/upload") return Store(path, request.body);
    if (target == "/2/files/upload_session/start") {
      session = request.body;
      return {R"({"session_id":"s1"})"};
    }
    if (target.starts_with("/2/files/upload_session/")) {
      // Each further piece must say how many bytes came before it. A piece lost or sent twice
      // would show here.
      if (ask["cursor"]["offset"].asUInt64() != session.size()) return refused(409, "incorrect_offset");
      session += request.body;
      if (target.ends_with("append_v2")) return {"null"};
      // The name of the file comes with the last piece, so nothing is stored until then.
      return is_full ? refused(507, "full") : Store(ask["commit"]["path"].asString(), session);
    }
    if (target == "/2/files/list_folder" || target == "/2/files/list_folder/continue") {
      const auto cursor = ask["cursor"].asString();
      // A cursor such as "2/dir/" holds the number of entries already given and the folder. stoul
      // stops at the slash, and the rest is the folder.
      const auto folder = cursor.empty() ? path + "/" : cursor.substr(cursor.find('/'));
      size_t skip = cursor.empty() ? 0 : std::stoul(cursor);
      Json::Value page;
      page["entries"] = Json::arrayValue;
      page["has_more"] = false;
      for (const auto& [name, text] : files) {
        // Only names inside the folder count towards the skipped ones. With four files the first
        // page has two and the cursor "2/dir/"; the second has the other two and no more to come.
        if (!name.starts_with(folder) || (skip && skip--)) continue;
        if (page["entries"].size() == 2) {
          page["has_more"] = true;
          page["cursor"] = std::to_string(2 + (cursor.empty() ? 0 : std::stoul(cursor))) + folder;
          break;
        }
        Json::Value entry;
        entry["name"] = name.substr(folder.size());
        page["entries"].append(entry);
      }
      return {JsonText(page)};
    }
    // A path without a file counts as a folder, so this has to stand before the refusal of unknown
    // paths.
    if (target == "/2/files/get_metadata" && !files.contains(path)) return {R"({".tag":"folder"})"};
    if (!files.contains(path)) return refused(409, "path/not_found/.");
    if (target == "/2/files/download") return {files[path]};
    if (target == "/2/files/delete") return files.erase(path), Service::Answer{"{}"};
    return {R"({".tag":"file","path_display":"x","name":")" + path.substr(path.rfind('/') + 1) + "\"}"};
  }

  Service::Answer Store(const std::string& path, const std::string& text) {
    files[path] = text;
    // A size that is one too small lets a test see whether the client compares it with what it
    // sent.
    return {"{\"size\":" + std::to_string(text.size() - (loses_a_byte ? 1 : 0)) + "}"};
  }

  std::map<std::string, std::string> files;
  std::string session;
  int logins = 0;
  bool is_busy = true, is_full = false, loses_a_byte = false;
};

TEST(Dropbox, KeepsFilesWithALastingToken) {
  FakeDropbox fake;
  // By reference, so that the service works on this very object and sees the flags that the test
  // changes later.
  const Service service(std::ref(fake));
  testkit::WriteFile("etc/panvera.conf", "BackupDropboxApi " + service.Address() + "\nBackupDropboxContent \"" +
                                             service.Address() + "\"\n");
  EXPECT_EQ(Dropbox::GetToken("wrong", "id", "secret"), "");
  Dropbox storage(Dropbox::GetToken("a/b&c", "id", "secret"));
  // One file well beyond a single piece and one of exactly 4 MiB, where a mistake at the boundary
  // would show.
  const std::string large = std::string(10 << 20, 'x') + "end", exact(4 << 20, 'y');
  for (const auto& [name, text] :
       {std::pair("a", std::string("text")), {"ä b", ""}, {"exact", exact}, {"large", large}}) {
    // Stored with a leading slash and fetched without it: both must mean the same file. The names
    // and texts include a letter outside ASCII, a space and an empty file.
    EXPECT_EQ(Put(storage, std::string("/dir/") + name, text), 200);
    EXPECT_TRUE(Get(storage, std::string("dir/") + name) == text) << name;
  }
  EXPECT_EQ(fake.logins, 1) << "the access token is kept";
  std::filesystem::remove_all("var/tokens");
  EXPECT_EQ(Get(storage, "dir/a"), "text") << "and renewed when it is gone";

  EXPECT_THAT(List(storage, "dir"), UnorderedElementsAre("a", "exact", "large", "ä b"));
  EXPECT_THAT(List(storage, "dir/a"), ElementsAre("a"));
  storage.Delete("/dir/a");
  storage.RmDir("/");
  EXPECT_EQ(Caught([&] { Get(storage, "dir/a"); }), "dropbox_storage query");
  EXPECT_EQ(PutMissing(storage, "dir/new"), "rpc query");
  EXPECT_FALSE(fake.files.contains("/dir/new"));
  // The fake looks at this flag only at the end of an upload session, so the 507 also shows that
  // the large file goes in pieces.
  fake.is_full = true;
  EXPECT_EQ(Put(storage, "dir/large", large), 507);
  fake.is_full = false, fake.loses_a_byte = true;
  // Both ways of uploading are tried, in pieces and at once.
  EXPECT_EQ(Caught([&] { Put(storage, "dir/large", large); }), "dropbox put");
  EXPECT_EQ(Caught([&] { Put(storage, "dir/a", "text"); }), "dropbox put");

  // The fake would refuse this code, so the token can only come from the file named after it,
  // which is used once and removed.
  testkit::WriteFile("tmp/dropbox_code", "token");
  EXPECT_EQ(Dropbox::GetToken("code", "", ""), "token");
  EXPECT_FALSE(std::filesystem::exists("tmp/dropbox_code"));
}

/// Things with ids that may share a name, and a trash.
class FakeDrive {
 public:
  struct Item {
    std::string name, parent, text;
    bool is_folder = false, is_trashed = false;
  };

  Service::Answer operator()(const Service::Request& request) {
    const auto path = request.target.substr(0, request.target.find('?'));
    if (path == "/oauth2/v4/token") {
      // Counts refused requests as well, which is why the test sets it back to 0 before it counts.
      ++logins;
      if (Field(request, "refresh_token") == "lasting") return {R"({"access_token":"access","expires_in":3600})"};
      if (Field(request, "code") == "code") return {R"({"refresh_token":"lasting"})"};
      return {R"({"error":"invalid_grant"})", 400};
    }
    // Each refusal uses up one of `busy`. The reason in the text tells this 403 from a lasting
    // one.
    if (busy > 0 && busy--) return {R"({"error":{"errors":[{"reason":"userRateLimitExceeded"}]}})", 403};
    if (request.headers.at("authorization") != "Bearer access")
      return {R"({"error":{"errors":[{"message":"who are you"}]}})", 401};
    if (path == "/upload/drive/v3/files") return Upload(request);
    if (path == "/drive/v3/files") return request.method == "POST" ? Make(ParseJson(request.body)) : Find(request);
    const auto id = path.substr(path.rfind('/') + 1);
    // The root has no item of its own, yet it must be found.
    if (id != "root" && !items.contains(id)) return {"{}", 404};
    if (request.method == "DELETE") return items.erase(id), Service::Answer{"", 204};
    if (request.target.ends_with("alt=media")) return {items[id].text};
    return {id == "root" || items[id].is_folder
                ? R"({"id":"root","kind":"drive#file","mimeType":"application/vnd.google-apps.folder"})"
                : R"({"kind":"drive#file","mimeType":"x"})"};
  }

  // Serves new folders and finished uploads alike; a type in the request makes it a folder. A name
  // that is taken gets a second item, so replacing a file is up to the client.
  Service::Answer Make(const Json::Value& item) {
    const auto id = "id" + std::to_string(++last);
    const auto parent = item.isMember("parents") ? item["parents"][0].asString() : "root";
    items[id] = {item["name"].asString(), parent, "", item.isMember("mimeType")};
    return {"{\"id\":\"" + id + "\"}"};
  }

  Service::Answer Find(const Service::Request& request) {
    const auto query = Field(request, "q");
    Json::Value answer;
    answer["files"] = Json::arrayValue;
    size_t skip = request.target.find("pageToken=") == std::string::npos ? 0 : Number(Field(request, "pageToken"));
    // `skip` is counted down to 0 in the loop, so the start is kept for the next token: with five
    // matches the pages start at 0, 2 and 4.
    const size_t begin = skip;
    for (const auto& [id, item] : items) {
      std::string escaped = item.name;
      // The query has to have the quote escaped, as in bob\'s; a client that sends it bare finds
      // nothing.
      if (const size_t at = escaped.find('\''); at != std::string::npos) escaped.insert(at, "\\");
      // Trashed items are left out only if the query asks for that, as a client that forgets it
      // would find out.
      if (item.is_trashed && query.ends_with(" and trashed = false")) continue;
      if (query.find("parents in '" + item.parent + "'") == std::string::npos) continue;
      if (query.starts_with("name") && !query.starts_with("name = '" + escaped + "' and")) continue;
      // Comes after the filters, so that only matching items are counted as skipped.
      if (skip && skip--) continue;
      if (answer["files"].size() == 2) {
        answer["nextPageToken"] = std::to_string(begin + 2);
        break;
      }
      Json::Value file;
      file["id"] = id;
      file["name"] = item.name;
      answer["files"].append(file);
    }
    return {JsonText(answer)};
  }
  static size_t Number(const std::string& text) { return text.empty() ? 0 : std::stoul(text); }

  Service::Answer Upload(const Service::Request& request) {
    // The POST opens the upload: it brings the name and the full size, and the answer's header has
    // the id that the pieces must carry.
    if (request.method == "POST") {
      coming = ParseJson(request.body);
      size = std::stoul(request.headers.at("x-upload-content-length"));
      session.clear();
      return {"", 200, {{"X-GUploader-UploadID", "u/1"}}};
    }
    EXPECT_EQ(Field(request, "upload_id"), "u/1");
    const auto end = session.size() + request.body.size();
    // With 4 bytes here and 6 coming of 10, the range is "bytes 4-9/10". An empty file has no
    // range to name, so the header must be absent.
    EXPECT_EQ(
        request.headers.contains("content-range") ? request.headers.at("content-range") : "",
        size ? "bytes " + std::to_string(session.size()) + "-" + std::to_string(end - 1) + "/" + std::to_string(size)
             : "");
    session += request.body;
    // 308 asks for more. With `forgets` it is said even after the last byte, and no file is made.
    if (session.size() < size || forgets) return {"", 308};
    const auto answer = Make(coming);
    items["id" + std::to_string(last)].text = session;
    return answer;
  }

  std::map<std::string, Item> items;
  Json::Value coming;
  std::string session;
  size_t size = 0;
  int last = 0, logins = 0, busy = 0;
  bool forgets = false;
};

TEST(GoogleDrive, KeepsFilesByPath) {
  // A token left there by another test would spoil the count of logins.
  std::filesystem::remove_all("var/tokens");
  FakeDrive fake;
  const Service service(std::ref(fake));
  testkit::WriteFile("etc/panvera.conf", "BackupGoogleApi " + service.Address() + "\n");
  EXPECT_EQ(GoogleDrive::GetToken("wrong", "id", "secret"), "");
  const auto token = GoogleDrive::GetToken("code", "id", "secret");
  EXPECT_EQ(token, "lasting");
  fake.logins = 0;
  GoogleDrive storage(token);
  const std::string large = std::string(20 << 20, 'x') + "end", exact(16 << 20, 'y');
  storage.MkPath("/bob's/2026/");
  fake.busy = 1;
  // "a" is stored twice; the second text must replace the first, and the listing below must show
  // the name once.
  for (const auto& [name, text] :
       {std::pair("a", std::string("old")), {"a", "text"}, {"empty", ""}, {"exact", exact}, {"large", large}}) {
    EXPECT_EQ(Put(storage, std::string("/bob's/2026/") + name, text), 200);
    EXPECT_TRUE(Get(storage, std::string("bob's/2026/") + name) == text) << name;
  }
  EXPECT_EQ(Put(storage, "new/file", "text"), 200);
  EXPECT_EQ(Get(storage, "new/file"), "text") << "the folder comes with its file";
  // A new object has to find the file by its path, and takes the access token that the first one
  // left on disk.
  GoogleDrive second(token);
  EXPECT_EQ(Get(second, "new/file"), "text");
  EXPECT_EQ(fake.logins, 1) << "the access token is kept";

  EXPECT_THAT(List(storage, "bob's/2026"), UnorderedElementsAre("a", "empty", "exact", "large")) << "one of each name";
  EXPECT_THAT(List(storage, ""), UnorderedElementsAre("bob's", "new"));
  EXPECT_THAT(List(storage, "new/file"), ElementsAre("file"));
  // A folder that doesn't exist is an error and not an empty list.
  EXPECT_EQ(Caught([&] { List(storage, "bob's/2025"); }), "googledrive list");
  // Only the folder "new" goes to the trash; its id is still there, so the lookup itself has to
  // pass it over.
  for (auto& [id, item] : fake.items) item.is_trashed = item.name == "new";
  EXPECT_EQ(storage.GetID("new"), "") << "it is in the trash";

  fake.forgets = true;
  EXPECT_EQ(Caught([&] { Put(storage, "bob's/2026/a", "newer"); }), "googledrive put");
  EXPECT_EQ(PutMissing(storage, "bob's/2026/a"), "rpc query");
  // Neither the unfinished upload nor the unreadable stream may cost the file that was there
  // before.
  EXPECT_EQ(Get(storage, "bob's/2026/a"), "text") << "the old one stays";
  // The file must outlive this call on the root, or the Delete after it would throw "not_found" as
  // the second one does.
  storage.RmDir("/");
  storage.Delete("/bob's/2026/a");
  EXPECT_EQ(Caught([&] { Get(storage, "bob's/2026/a"); }), "googledrive_storage query");
  EXPECT_EQ(Caught([&] { storage.Delete("bob's/2026/a"); }), "googledrive_storage not_found");
  storage.DropToken();
  EXPECT_TRUE(std::filesystem::is_empty("var/tokens"));
}

TEST(SocialNetworks, TellWhoSomebodyIs) {
  // Captured by reference below, so the test can change the form of the answer between logins.
  std::string token;
  const Service service([&](const Service::Request& request) -> Service::Answer {
    const auto has = [&](const char* word) { return request.target.find(word) != std::string::npos; };
    if (request.method == "POST") {
      if (Field(request, "code") != "a/b") return {"{}", 400};
      return {token};
    }
    // Vkontakte gives the name in a call of its own, in two parts that the client has to join. It
    // is tested first, because this request may carry the access token too.
    if (has("users.get?user_id=42")) return {R"({"response":[{"first_name":"Ann","last_name":"Lee"}]})"};
    return {has("access_token=T") ? R"({"id":"42","email":"ann@example","name":"Ann Lee"})" : "{}"};
  });
  std::string settings;
  for (const char* name : {"FacebookApi", "GoogleAccounts", "GoogleApi", "VkontakteLogin", "VkontakteApi"})
    settings += std::string("Social") + name + " " + service.Address() + "\n";
  testkit::WriteFile("etc/panvera.conf", settings);

  const auto who = [](auto client) {
    std::map<std::string, std::string> info;
    // A value that the client didn't fill in reads as empty and shows up as a gap in the
    // comparison.
    client.Info(info);
    return info["id"] + " " + info["email"] + " " + info["name"];
  };
  // The id is a number in one answer and a string in the other; both must end as "42".
  const std::string ann = "42 ann@example Ann Lee", json = R"({"access_token":"T","user_id":42,"email":"ann@example"})";
  // Facebook's token is understood as a form and as JSON. JSON comes last and so stays in `token`
  // for the two networks after the loop.
  for (const auto& form : {std::string("access_token=T&expires=3600"), json}) {
    token = form;
    EXPECT_EQ(who(axo_rpc::Facebook("a/b", "id", "secret", "https://panel/x")), ann);
  }
  EXPECT_EQ(who(axo_rpc::Google("a/b", "id", "secret", "https://panel/x")), ann);
  EXPECT_EQ(who(axo_rpc::Vkontakte("a/b", "id", "secret", "https://panel/x")), ann);
  // The code is exchanged in the constructor, so a refused one already throws there.
  EXPECT_EQ(Caught([] { axo_rpc::Facebook("x", "", "", ""); }), "socnetwork notoken");
  EXPECT_EQ(Caught([] { axo_rpc::Google("x", "", "", ""); }), "socnetwork notoken");
  EXPECT_EQ(Caught([] { axo_rpc::Vkontakte("x", "", "", ""); }), "socnetwork notoken");
}

}  // namespace
