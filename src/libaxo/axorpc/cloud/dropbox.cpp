/*
 * Files at Dropbox are listed, fetched, stored and deleted over two connections: api_ carries JSON
 * calls, and content_ carries file bodies, with their arguments as JSON in a header. Both get a
 * new Authorization header for each operation, because a lasting token has to be exchanged for
 * short-lived ones. A stream is uploaded either in one request or in a session of start, appends
 * and finish, where each offset must equal the bytes sent before. At the end the size that the
 * service reports is compared with the size sent.
 */
#include <libaxo/axofile.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/cloud/oauth.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axostr.h>

#include <sstream>

namespace axo_rpc {

namespace {

constexpr size_t PieceSize = 4 << 20;        // bytes
constexpr size_t MaxData = (150 << 20) - 1;  // of one request
constexpr int MaxPages = 1000;               // of a listing
constexpr std::chrono::minutes MaxWait(10);  // while it is busy
constexpr char Lasting[] = "refresh:";       // before a token that only buys others

// The account's root is an empty text.
std::string CheckName(const std::string& path, bool allow_empty) {
  // Both "a/b" and "//a/b" end up as "/a/b", while a path of slashes alone counts as the root.
  const auto name = Relative(path);
  if (name.empty() && !allow_empty) throw axo_err::Error("dropbox", "name");
  return name.empty() ? "" : "/" + name;
}

Json::Value At(const std::string& path) {
  Json::Value arguments;
  arguments["path"] = CheckName(path, true);
  return arguments;
}

// Used by the single upload and by the end of a session, so both replace a file of that name
// instead of storing a renamed copy beside it.
Json::Value Commit(const std::string& path) {
  Json::Value arguments;
  arguments["autorename"] = false;
  arguments["mode"] = "overwrite";
  arguments["mute"] = true;
  arguments["path"] = CheckName(path, false);
  return arguments;
}

Json::Value Cursor(const std::string& session, std::uint64_t offset) {
  Json::Value cursor;
  cursor["offset"] = Json::UInt64{offset};
  cursor["session_id"] = session;
  return cursor;
}

std::string ApiAddress() {
  return Setting("BackupDropboxApi", "https://api.dropboxapi.com");
}

std::string ContentAddress() {
  return Setting("BackupDropboxContent", "https://content.dropboxapi.com") + "/2/files/";
}

// Half a file must not pass for a whole one.
void CheckSize(const Json::Value& stored, std::uint64_t size) {
  // The sizes are compared as text. Put() with a string doesn't look at the status, so this
  // comparison is what notices a refused upload there.
  if (JsonMember(stored, "size") != std::to_string(size)) throw axo_err::Error("dropbox", "put");
}

}  // namespace

Dropbox::Dropbox(const std::string& token) : api_(ApiAddress()), token_(token) {
  content_.AcceptAnyResponse().SetFollowRedirect(false).SetHeader("Expect", " ");
}

std::string Dropbox::GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret) {
  // A token that was left for this code is returned as it is, and the provider isn't asked.
  if (const auto token = oauth::HandedOver("dropbox", code); !token.empty()) return token;
  const auto answer =
      oauth::Ask(ApiAddress() + "/oauth2/token", oauth::Form({{"grant_type", "authorization_code"},
                                                              {"code", code},
                                                              {"redirect_uri", oauth::Redirect("dropbox")},
                                                              {"client_id", client_id},
                                                              {"client_secret", client_secret}}));
  // An access token alone is good for four hours.
  const auto lasting = JsonMember(answer, "refresh_token");
  // The prefix becomes part of the token that the caller stores. Authorization() and DropToken()
  // tell by it which kind they have.
  return lasting.empty() ? JsonMember(answer, "access_token") : Lasting + lasting;
}

void Dropbox::DropToken() {
  // The array's size includes its closing zero, so 9 - 1 = 8 characters are cut, the length of
  // "refresh:". A token without the prefix never had an access token kept for it.
  if (token_.starts_with(Lasting)) oauth::Forget("dropbox", token_.substr(sizeof Lasting - 1));
}

// Of this moment: a large file takes longer than a token lasts.
std::string Dropbox::Authorization() const {
  // Without the prefix the token is an access token itself. With it, oauth::AccessToken() answers
  // from its file while the kept one is valid, so calling this before each operation seldom costs
  // a request.
  if (!token_.starts_with(Lasting)) return "Bearer " + token_;
  return "Bearer " + oauth::AccessToken({.provider = "dropbox",
                                         .refresh = token_.substr(sizeof Lasting - 1),
                                         .url = ApiAddress() + "/oauth2/token",
                                         .client_id = Setting("BackupDropboxAppKey"),
                                         .client_secret = Setting("BackupDropboxAppSecret")});
}

Json::Value Dropbox::Ask(const std::string& what, const Json::Value& arguments) {
  api_.Query().SetHeader("Authorization", Authorization());
  return api_.Call("POST", "2/" + what, arguments);
}

Json::Value Dropbox::Send(const std::string& what, const Json::Value& arguments, const std::string& piece) {
  content_.SetHeader("Authorization", Authorization()).SetHeader("Content-Type", "application/octet-stream");
  content_.SetHeader("Dropbox-API-Arg", JsonText(arguments));
  // It takes one write of an account after the other, and lets the rest come back.
  const auto end = std::chrono::steady_clock::now() + MaxWait;
  std::string answer;
  // Each round posts the same piece into a new stream, so the text of a refused try doesn't mix
  // with the final answer. The deadline was set before the loop and holds for all tries together.
  // Callers that need the status read it from content_ afterwards, where it is that of the last
  // try.
  do {
    std::ostringstream out;
    content_.Post(ContentAddress() + what, piece, out);
    answer = out.str();
  } while (WaitedAsTold(content_, end));
  return ParseJson(answer);
}

void Dropbox::Info(std::map<std::string, std::string>& info) {
  const auto account = Ask("users/get_current_account", {});
  // Nested values are left out, since JsonCpp's asString() throws for objects and arrays.
  for (const auto& name : account.getMemberNames())
    if (!account[name].isObject() && !account[name].isArray()) info[name] = account[name].asString();
}

void Dropbox::List(const std::string& path, std::vector<std::string>& names) {
  auto arguments = At(path);
  // The root goes straight to the listing. Any other path is looked up first, because a path that
  // is a file is listed as its own name alone.
  if (arguments["path"] != "") {
    const auto entry = Ask("files/get_metadata", arguments);
    if (JsonMember(entry, ".tag") == "file") {
      if (!entry.isMember("path_display")) throw axo_err::Error("dropbox", "list");
      if (JsonMember(entry, "is_deleted") == "true") throw axo_err::Error("dropbox", "nothing to list");
      names.push_back(JsonMember(entry, "name"));
      return;
    }
  }
  int pages = 0;
  for (auto page = Ask("files/list_folder", arguments);; page = Ask("files/list_folder/continue", arguments)) {
    if (!page.isObject() || !page["entries"].isArray()) throw axo_err::Error("dropbox", "list");
    const auto& entries = page["entries"];
    // The index is unsigned, so it is tested before it is lowered: three entries are visited as 2,
    // 1, 0, and an empty page not at all.
    for (auto entry = entries.size(); entry-- > 0;) names.push_back(JsonMember(entries[entry], "name"));
    if (JsonMember(page, "has_more") != "true") return;
    // This comes after the test for more pages, so a listing that ends on page 1000 still
    // succeeds, while one that would need page 1001 throws.
    if (names.size() > MostNames || ++pages == MaxPages) throw axo_err::Error("dropbox", "list");
    // The cursor stands for the whole question, so the path must not go along with it.
    arguments = {};
    arguments["cursor"] = JsonMember(page, "cursor");
  }
}

void Dropbox::Get(const std::string& path, std::ostream& out) {
  // Send() leaves the content type of an upload on this same connection, so a download has to
  // replace it.
  content_.SetHeader("Authorization", Authorization()).SetHeader("Content-Type", " ");
  content_.SetHeader("Dropbox-API-Arg", JsonText(At(path)));
  const auto url = ContentAddress() + "download";
  const auto error = Download(content_, url, out);
  const int status = content_.Status();
  if (status / 100 == 2) return;
  // Dropbox reports a missing path as 409 with the reason in the body. Other conflicts share that
  // status, so they go on to the refusal below.
  if (status == 404 || (status == 409 && error.find("not_found") != std::string::npos))
    throw axo_err::Error("dropbox_storage", "query", "Remote file not found");
  throw Refusal(status, JsonWords(ParseJson(error)), url);
}

void Dropbox::Put(const std::string& path, const std::string& data, const std::string&) {
  // The limit is 150 MiB less one byte, 157,286,399 bytes.
  axo_err::Assert(data.size() <= MaxData, "Too large data. Use Put with stream");
  CheckSize(Send("upload", Commit(path), data), data.size());
}

// A file of 10 MiB makes three requests: a start with 4 MiB, an append of 4 MiB at offset
// 4,194,304 and a finish with 2 MiB at offset 8,388,608. A file of exactly 4 MiB is started and
// then finished with an empty piece. Anything shorter, an empty file included, goes through the
// plain upload.
int Dropbox::Put(const std::string& path, std::istream& in, const std::string&) {
  // In a session the path is sent only with the last request, so a bad name would otherwise show
  // up after all the data has gone out.
  CheckName(path, false);
  std::string piece, session;
  std::uint64_t sent = 0;
  for (;;) {
    ReadPiece(in, PieceSize, piece);
    const bool last = piece.size() < PieceSize;
    if (last && !sent) {
      Put(path, piece);
      return 200;
    }
    if (last) return FinishUpload(path, piece, session, sent);
    if (sent)
      AppendData(piece, session, sent);
    else
      session = StartUpload(piece);
    sent += piece.size();
  }
}

std::string Dropbox::StartUpload(const std::string& piece) {
  Json::Value arguments;
  arguments["close"] = false;
  const auto session = JsonMember(Send("upload_session/start", arguments, piece), "session_id");
  if (session.empty()) throw axo_err::Error("dropbox", "put");
  return session;
}

void Dropbox::AppendData(const std::string& piece, const std::string& session, std::uint64_t offset) {
  Json::Value arguments;
  arguments["close"] = false;
  arguments["cursor"] = Cursor(session, offset);
  Send("upload_session/append_v2", arguments, piece);
  // Only the status is checked here. Whether all the bytes arrived is seen by FinishUpload(),
  // which compares the total.
  if (content_.Status() / 100 != 2) throw axo_err::Error("dropbox", "put");
}

int Dropbox::FinishUpload(const std::string& path, const std::string& piece, const std::string& session,
                          std::uint64_t offset) {
  Json::Value arguments;
  arguments["commit"] = Commit(path);
  arguments["cursor"] = Cursor(session, offset);
  const auto stored = Send("upload_session/finish", arguments, piece);
  // Insufficient storage is handed to the caller as a return value, so it must be caught before
  // the test below turns it into an exception.
  if (content_.Status() == 507) return 507;
  if (content_.Status() != 200) throw axo_err::Error("dropbox", "put");
  CheckSize(stored, offset + piece.size());
  return 200;
}

void Dropbox::Delete(const std::string& path) {
  Ask("files/delete", At(path));
}

void Dropbox::RmDir(const std::string& path) {
  // A path of nothing but slashes means the whole account and is left alone.
  if (!Relative(path).empty()) Delete(axo_file::GoodPath(path));
}

}  // namespace axo_rpc
