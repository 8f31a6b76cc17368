/*
 * Files at Google Drive are reached by id, not by path, so a path is first walked from the root
 * down with a search for each part, and the id found is used for the actual work. Names needn't be
 * unique there, which is why Put() removes the older files of a name itself. JSON calls and
 * uploads go through GDRequest(), which repeats them when the service is overloaded and throws for
 * errors; downloads handle their status themselves. Requests on query_ need the header that
 * LogIn() sets, and methods that don't call it rely on the search before them.
 */
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/cloud/oauth.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_googledrive.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostream.h>

#include <sstream>

namespace axo_rpc {

namespace {

constexpr char FolderType[] = "application/vnd.google-apps.folder";
// 16 MiB is 64 times 256 KiB, so a full chunk meets that rule. A change has to keep to such
// multiples.
constexpr size_t ChunkSize = 16 << 20;  // bytes; the provider wants a multiple of 256 KiB
constexpr int MaxPages = 1000;          // of a listing
constexpr int LastAttempt = 7;

std::string Api() {
  return Setting("BackupGoogleApi", "https://www.googleapis.com") + "/";
}

const std::string Files = "drive/v3/files";

struct GDResponse {
  int status;
  std::string text;
  Json::Value json;
};

// What the first of an answer's errors tells: its "reason" or its "message".
std::string FirstError(const Json::Value& answer, const char* name) {
  // Each level is checked before it is indexed, because JsonCpp throws when a member is asked of a
  // text or a number. An answer whose "error" is a plain text therefore gives an empty result.
  if (!answer.isObject() || !answer["error"].isObject() || !answer["error"]["errors"].isArray()) return "";
  const auto& errors = answer["error"]["errors"];
  return errors.empty() ? "" : JsonMember(errors[0], name);
}

// Each wait is twice as long as the last one, and none as long as another program's.
void ExponentialWait(const char* reason, int attempt) {
  // Attempt 0 waits 1000 to 1999 milliseconds and attempt 6, the last that waits, 64,000 to
  // 64,999. All seven waits together come to a little over two minutes.
  const unsigned long wait = (1000UL << attempt) + str::Random<std::uint32_t>() % 1000;
  AXO_LOG(logger, INFO, "%s. Exponential wait %lu milliseconds", reason, wait);
  axo_proc::Sleep(wait);
}

bool NeedRetryGDRequest(const GDResponse& response, int attempt) {
  // Attempts count from 0, so a request is sent at most eight times. After the last one
  // GDRequest() goes on to CheckGDErrors(), which throws.
  if (attempt >= LastAttempt) return false;
  static const str::Enum limits("rateLimitExceeded", "userRateLimitExceeded", "quotaExceeded", nullptr);
  const bool broken = response.status >= 500;
  // A limit is recognised by the reason in the body and not by the status, so a 403 for lack of
  // rights isn't repeated.
  if (!broken && !limits.Has(FirstError(response.json, "reason"))) return false;
  ExponentialWait(broken ? "Server error" : "Limit exceeded", attempt);
  return true;
}

void CheckGDErrors(int status, const Json::Value& answer) {
  // Everything below 400 passes, also the 308 with which the service asks for the next chunk of an
  // upload.
  if (status < 400) return;
  const std::map<int, const char*> objects = {{400, "query"},     {401, "authorization"},    {403, "forbidden"},
                                              {404, "not_found"}, {429, "too_many_request"}, {500, "backend_error"}};
  const auto object = objects.find(status);
  throw axo_err::Error("googledrive_storage", object == objects.end() ? "unknown_error" : object->second,
                       FirstError(answer, "message"));
}

// Returns only answers with a status below 400. The headers of the query stay as they are between
// attempts, so a repeated request carries the same token and the same range.
GDResponse GDRequest(HttpQuery& query, const std::string& method, const std::string& url,
                     const std::string& body = {}) {
  for (int attempt = 0;; ++attempt) {
    std::ostringstream out;
    query.Send(method, url, body, out);
    GDResponse response{query.Status(), out.str(), ParseJson(out.str())};
    AXO_DEBUG(logger, "Google Drive response: '%s'", response.text.c_str());
    if (NeedRetryGDRequest(response, attempt)) continue;
    CheckGDErrors(response.status, response.json);
    return response;
  }
}

// A new file's or folder's description.
Json::Value Item(const std::string& name, const std::string& parent) {
  Json::Value item;
  item["name"] = name;
  // Without a parent the member is left out, and Drive then puts the item into the root.
  if (!parent.empty()) item["parents"].append(parent);
  return item;
}

[[noreturn]] void Missed() {
  throw axo_err::Error("googledrive_storage", "query", "Remote file not found");
}

}  // namespace

GoogleDrive::GoogleDrive(const std::string& token) : token_(token) {
  query_.AcceptAnyResponse().SetFollowRedirect(false);
  // The JSON type stays on query_ for all its requests, so Upload() sends file bodies through a
  // query of its own.
  query_.SetHeader("Expect", " ").SetHeader("Content-Type", "application/json; charset=UTF-8");
}

std::string GoogleDrive::RefreshToken(const std::string& token) {
  return oauth::AccessToken({.provider = "googledrive",
                             .refresh = token,
                             .url = Api() + "oauth2/v4/token",
                             .client_id = Setting("BackupGoogleClientId"),
                             .client_secret = Setting("BackupGoogleClientSecret")});
}

std::string GoogleDrive::GetToken(const std::string& code, const std::string& client_id,
                                  const std::string& client_secret) {
  if (const auto token = oauth::HandedOver("googledrive", code); !token.empty()) return token;
  const auto answer =
      oauth::Ask(Api() + "oauth2/v4/token", oauth::Form({{"code", code},
                                                         {"redirect_uri", oauth::Redirect("googledrive")},
                                                         {"client_id", client_id},
                                                         {"client_secret", client_secret},
                                                         {"grant_type", "authorization_code"}}));
  // Only the lasting token is handed out. RefreshToken() gets access tokens from it when they are
  // needed.
  return JsonMember(answer, "refresh_token");
}

void GoogleDrive::DropToken() {
  oauth::Forget("googledrive", token_);
}

// With a token of this moment: a large file takes longer than one lasts.
void GoogleDrive::LogIn() {
  query_.SetHeader("Authorization", "Bearer " + RefreshToken(token_));
}

void GoogleDrive::Info(std::map<std::string, std::string>& info) {
  LogIn();
  const auto answer = GDRequest(query_, "POST", Api() + "auth/drive", " ").json;
  // Another kind of answer leaves the map as it was. In an object nested values are skipped, since
  // asString() throws for them.
  if (!answer.isObject()) return;
  for (const auto& name : answer.getMemberNames())
    if (!answer[name].isObject() && !answer[name].isArray()) info[name] = answer[name].asString();
}

// Paths.

std::string GoogleDrive::ValidPath(const std::string& path) {
  return Relative(str::Trim(axo_file::GoodPath(path)));
}

std::vector<std::string> GoogleDrive::Find(const std::string& name, const std::string& parent) {
  LogIn();
  // The name stands between single quotes, so quotes and backslashes in it get a backslash: it's
  // becomes it\'s. An empty parent means the root, and files in the trash, which Drive still
  // finds, are left out.
  const auto query = "name = '" + str::badchars::Escape(name, "'\\", '\\') + "' and parents in '" +
                     (parent.empty() ? "root" : parent) + "' and trashed = false";
  const auto answer = GDRequest(query_, "GET",
                                Api() + Files + "?corpora=user&q=" + str::url::Encode(query) +
                                    "&fields=" + str::url::Encode("files(id,name,parents,mimeType)"))
                          .json;
  std::vector<std::string> ids;
  if (answer.isObject() && answer["files"].isArray())
    for (const auto& file : answer["files"]) ids.push_back(JsonMember(file, "id"));
  return ids;
}

std::string GoogleDrive::GetName(const std::string& name, const std::string& parent) {
  // GetID() comes here for the root itself: an empty path makes one round with neither a name nor
  // a parent.
  if (name.empty() && parent.empty()) {
    LogIn();
    return JsonMember(GDRequest(query_, "GET", Api() + Files + "/root").json, "id");
  }
  // Several items of a folder can share a name. The first one that the provider lists stands for
  // it.
  const auto ids = Find(name, parent);
  return ids.empty() ? "" : ids[0];
}

std::string GoogleDrive::GetID(const std::string& path) {
  auto rest = Relative(axo_file::GoodPath(path));
  std::string id;
  // For "a/b" this looks for "a" in the root and then for "b" in the id of "a". It has to stop at
  // the first part that is missing, because an empty id would make the next search start at the
  // root again.
  do {
    id = GetName(str::GetWord(rest, '/'), id);
  } while (!rest.empty() && !id.empty());
  return id;
}

// Doesn't log in, so call it after GetID(), which does. Whatever isn't a folder counts as a file.
bool GoogleDrive::IsFile(const std::string& id) {
  const auto answer = GDRequest(query_, "GET", Api() + Files + "/" + id).json;
  return JsonMember(answer, "kind") != "drive#fileList" && JsonMember(answer, "mimeType") != FolderType;
}

// Files.

void GoogleDrive::List(const std::string& path, std::vector<std::string>& names) {
  const auto id = GetID(path);
  if (id.empty()) throw axo_err::Error("googledrive", "list");
  if (IsFile(id)) {
    names.push_back(axo_file::Name(axo_file::GoodPath(path)));
    return;
  }
  // Drive returns only the fields that are named here. Without nextPageToken in the list, the
  // first 100 names would look like the whole folder.
  const auto question = Api() + Files + "?corpora=user&pageSize=100&q=" +
                        str::url::Encode("(parents in '" + id + "') and trashed = false") +
                        "&fields=" + str::url::Encode("files(id,name,parents,mimeType),nextPageToken");
  std::string page;
  for (int count = 0; count < MaxPages && names.size() <= MostNames; ++count) {
    const auto answer = GDRequest(query_, "GET", question + "&pageToken=" + str::url::Encode(page)).json;
    // A page may come without files and still name a next one, so null is accepted and adds
    // nothing. Any other kind of answer leads to the error below the loop, and only a page that
    // names no next one ends the listing well.
    if (!answer.isObject() || !(answer["files"].isArray() || answer["files"].isNull())) break;
    for (const auto& file : answer["files"]) names.push_back(JsonMember(file, "name"));
    page = JsonMember(answer, "nextPageToken");
    if (page.empty()) return;
  }
  // Half a listing must not pass for all of it: whatever it lacks would be taken for deleted.
  throw axo_err::Error("googledrive", "list");
}

void GoogleDrive::Get(const std::string& path, std::ostream& out) {
  const auto id = GetID(path);
  if (id.empty()) Missed();
  // This goes around GDRequest(), so nothing is repeated, and the status has to be sorted out
  // below.
  const auto error = Download(query_, Api() + Files + "/" + id + "?alt=media", out);
  if (query_.Status() / 100 == 2) return;
  if (query_.Status() == 404) Missed();
  CheckGDErrors(query_.Status(), ParseJson(error));
  // CheckGDErrors() has thrown for 400 and above. What is left is a status such as a redirect,
  // which this query doesn't follow.
  throw Refusal(query_.Status(), "status " + str::Str(query_.Status()), Api());
}

void GoogleDrive::Delete(const std::string& path) {
  if (ValidPath(path).empty()) return;  // it would be the whole drive
  const auto id = GetID(path);
  if (id.empty()) throw axo_err::Error("googledrive_storage", "not_found", path);
  GDRequest(query_, "DELETE", Api() + Files + "/" + id);
}

void GoogleDrive::RmDir(const std::string& path) {
  Delete(path);
}

// Finds each folder of the path or makes it. If only "a" of "a/b/c" exists, "b" is made in "a" and
// "c" in the new "b". Returns the id of the last one, or an empty text for the root.
std::string GoogleDrive::Folder(const std::string& path) {
  std::string parent;
  for (auto rest = ValidPath(path); !rest.empty();) {
    const auto name = str::GetWord(rest, '/');
    auto id = GetName(name, parent);
    if (id.empty()) {
      auto folder = Item(name, parent);
      folder["mimeType"] = FolderType;
      id = JsonMember(GDRequest(query_, "POST", Api() + Files, JsonText(folder)).json, "id");
      // With an empty id as the parent, the remaining folders would be made below the root.
      if (id.empty()) throw axo_err::Error("googledrive", "mkpath", path);
    }
    parent = id;
  }
  return parent;
}

void GoogleDrive::MkPath(const std::string& path) {
  Folder(path);
}

int GoogleDrive::Put(const std::string& path, std::istream& in, const std::string&) {
  const auto [folder, name] = axo_file::SplitPath(ValidPath(path));
  if (name.empty()) throw axo_err::Error("googledrive", "name");
  const axo_file::Tmp copy(axo_file::ConcatPath("tmp", "googledrive"));  // the provider asks for its size first
  StreamToFile(in, copy.path);
  const auto parent = Folder(folder);
  // The old ids must be collected before the upload. A search after it would find the new file
  // too, and the loop below would delete it.
  const auto old = Find(name, parent);
  // Throws when anything goes wrong, so the old files are deleted only after the new one has been
  // taken.
  Upload(name, parent, copy.path);
  // The new one is a second file of that name.
  for (const auto& id : old) GDRequest(query_, "DELETE", Api() + Files + "/" + id);
  return 200;
}

// Opens an upload and then sends the file in chunks. For 40 MiB the ranges are 0-16777215,
// 16777216-33554431 and 33554432-41943039, each followed by /41943040. The first two must be
// answered with 308 and the last one must not.
void GoogleDrive::Upload(const std::string& name, const std::string& parent, const std::string& file) {
  const auto size = axo_file::Info(file).Size();
  const auto address = Api() + "upload/drive/v3/files?uploadType=resumable";
  query_.SetHeader("X-Upload-Content-Length", std::to_string(size));
  GDRequest(query_, "POST", address, JsonText(Item(name, parent)));
  // The header describes only the request that opens an upload, but query_ is used for others
  // afterwards.
  query_.DropHeader("X-Upload-Content-Length");
  // The id of the upload comes in a header of the answer, so it has to be read before query_ sends
  // anything else.
  const auto upload = query_.Header("X-GUploader-UploadID");
  if (upload.empty()) throw axo_err::Error("googledrive", "put", name);

  HttpQuery query;
  query.AcceptAnyResponse().SetFollowRedirect(false).SetHeader("Expect", " ").SetHeader("Content-Type", " ");
  axo_stream::InStream in(file);
  std::string chunk;
  std::int64_t sent = 0;
  do {
    ReadPiece(in, ChunkSize, chunk);
    const auto end = sent + static_cast<std::int64_t>(chunk.size());
    // An empty file has no last byte, and its range would read "0--1/0". The header is left out,
    // and the loop sends one empty chunk.
    if (size)
      query.SetHeader("Content-Range", str::Format("bytes %lld-%lld/%lld", static_cast<long long>(sent),
                                                   static_cast<long long>(end - 1), static_cast<long long>(size)));
    // LogIn() sets the header on query_ alone, so this query needs its own, renewed for each
    // chunk.
    query.SetHeader("Authorization", "Bearer " + RefreshToken(token_));
    const int status = GDRequest(query, "PUT", address + "&upload_id=" + str::url::Encode(upload), chunk).status;
    // 308 says that more is to come. Before the end any other answer means that something is lost, and so does it
    // there.
    if ((status == 308) != (end < size)) throw axo_err::Error("googledrive", "put", name);
    sent = end;
  } while (sent < size);
}

}  // namespace axo_rpc
