#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <algorithm>
#include <ctime>
#include <deque>
#include <future>
#include <map>
#include <mutex>
#include <sstream>

namespace axo_rpc {

namespace {

constexpr char FirstRegion[] = "us-east-1", Md5[] = "content-md5";
constexpr size_t PartSize = 5 << 20;   // bytes: the service takes none that is smaller, but for the last one
constexpr size_t Lanes = 3;            // parts on their way at a time
constexpr size_t MaxDeletions = 1000;  // keys in a request
constexpr size_t MaxAnswer = 8 << 20;  // bytes: a page of a listing is smaller, and a service may be anybody's
// As a document, elements and attributes of a few bytes take fifty times as much memory, and a customer has the panel
// ask his own service often at a time. Ten thousand buckets are 80,000 of these.
constexpr long MostMarks = 100'000;
constexpr int MaxPages = 100;        // of a listing
constexpr size_t LongestKey = 1024;  // bytes: no honest service has longer ones

struct Answer {
  int status;
  std::string text;
};

// What a process has learned of a bucket. Each storage object makes a client, and they can be thousands in a night.
struct Place {
  std::string region;
  std::string url;  // where the service has answered
};

struct Places {
  std::mutex lock;
  std::map<std::string, Place> by_address;
};

Places& Known() {
  static auto& places = *new Places;
  return places;
}

// Not every service gives its elements the protocol's name space.
std::string Element(const axo_xml::Xml& answer, const char* name) {
  const auto node = answer.GetNode("//*[local-name()='" + std::string(name) + "']");
  return node ? node.Str() : "";
}

std::string Element(const std::string& answer, const char* name) {
  if (answer.empty()) return "";
  try {
    return Element(axo_xml::XmlString(answer), name);
  } catch (const axo_err::Error&) {
    return "";  // a page that some gateway has made
  }
}

std::string FormatS3UTC(time_t time, const char* format) {
  char text[1024];
  tm parts{};
  gmtime_r(&time, &parts);
  return {text, strftime(text, sizeof text, format, &parts)};
}

std::string Sha256(const std::string& data) {
  return str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(data).Str());
}

std::string HMAC_Sha256(const std::string& key, const std::string& data) {
  return axo_hash::Hmac(axo_hash::htSha256, key, data);
}

// Everything but what the signature leaves as it is.
std::string Encode(const std::string& text) {
  return str::Replace(str::url::Encode(text), {{"%2D", "-"}, {"%2E", "."}, {"%5F", "_"}, {"%7E", "~"}});
}

// Where the host of an address stands.
std::pair<size_t, size_t> FindHostInUrl(const std::string& url) {
  const size_t scheme = url.find("://"), begin = scheme == std::string::npos ? 0 : scheme + 3;
  return {begin, std::min(url.find('/', begin), url.size()) - begin};
}

std::string GetHostFromUrl(const std::string& url) {
  const auto [begin, size] = FindHostInUrl(url);
  return url.substr(begin, size);
}

void ReplaceHostInUrl(std::string& url, const std::string& host) {
  const auto [begin, size] = FindHostInUrl(url);
  url.replace(begin, size, host);
}

void AddLastSlash(std::string& url) {
  str::inpl::Trim(url);
  if (!url.ends_with('/')) url += '/';
}

std::string AmazonHost() {
  return Setting("BackupS3Host", "s3.amazonaws.com");
}

std::string GetEtag(const HttpQuery& query) {
  const auto tag = query.Header("etag");
  return tag.size() > 1 && tag.starts_with('"') && tag.ends_with('"') ? tag.substr(1, tag.size() - 2) : tag;
}

// The query as it is signed: a parameter without a value has an empty one.
std::string CanonicalQuery(const std::string& query) {
  return query.empty() || query.find('=') != std::string::npos ? query : query + "=";
}

/// Gives requests so many seconds, as long as it lives.
class TimeLimit {
 public:
  TimeLimit(HttpQuery& query, size_t seconds) : query_(query.SetTimeout(seconds)) {}
  ~TimeLimit() { query_.SetTimeout(0); }
  TimeLimit(const TimeLimit&) = delete;
  TimeLimit& operator=(const TimeLimit&) = delete;

 private:
  HttpQuery& query_;
};

}  // namespace

struct S3::Client {
  /// How the log and errors call it.
  struct Words {
    const char *log, *type, *value;
  };

  Client(Words words, const std::string& keys, const std::string& service, bool in_path);
  /// Gives it a connection of its own.
  void Connect();

  void SignRequest(const std::string& method, const std::string& target, const std::string& payload);
  std::string CanonicalRequest(const std::string& method, const std::string& target, const std::string& payload) const;
  std::string SignedHeaders() const;
  std::string Signature(const std::string& date, const std::string& text) const;
  /// A signed request. With a stream, a good answer's body goes there.
  Answer Once(const std::string& method, const std::string& target, const std::string& payload, std::ostream* out);
  /// The same, and again when the service names another region than we signed for.
  Answer Send(const std::string& method, const std::string& target, const std::string& payload = {},
              std::ostream* out = nullptr);
  void SetRegion(const std::string& name);

  std::string CheckName(const std::string& path) const;
  [[noreturn]] void DropS3Error(const char* step, const Answer& answer) const;
  Answer Must(const char* step, const Answer& answer) const {
    if (answer.status != 200) DropS3Error(step, answer);
    return answer;
  }
  std::string UploadPart(const std::string& target, const std::string& piece);
  /// A stream, whose first piece was read already. Returns what names its parts.
  std::string UploadParts(const std::string& object, const std::string& upload, std::string& first, std::istream& in);
  void DeleteKeys(std::vector<std::string>::const_iterator begin, std::vector<std::string>::const_iterator end);
  void DeleteObject(const std::string& url, const char* what);

  Words words;
  HttpQuery query;
  std::string access_key, secret_key, bucket;
  bool in_path;
  std::string service_url, url;  // both end with a slash
  std::string address;           // the bucket's, before the service sent us elsewhere
  std::string region = FirstRegion;
  std::map<std::string, std::string> headers;  // the signed ones
};

S3::Client::Client(Words words, const std::string& keys, const std::string& service, bool in_path)
    : words(words), in_path(in_path), service_url(service) {
  bucket = keys;
  access_key = str::GetWord(bucket, ':');
  secret_key = str::GetWord(bucket, ':');
  AddLastSlash(service_url);
  url = service_url;
  if (!bucket.empty() && in_path) url += bucket + "/";
  if (!bucket.empty() && !in_path) url.insert(FindHostInUrl(url).first, bucket + ".");
  address = url;
  Connect();
}

void S3::Client::Connect() {
  query = HttpQuery();
  query.AcceptAnyResponse().SetFollowRedirect(false);
  // What isn't signed is better not sent, and a service that waits for a second "go on" costs a second for each part.
  query.SetHeader("Content-Type", " ").SetHeader("Expect", " ");
}

// Signing.

std::string S3::Client::SignedHeaders() const {
  std::string names;
  for (const auto& [name, value] : headers) str::inpl::Append(names, name, ";");
  return names;
}

std::string S3::Client::CanonicalRequest(const std::string& method, const std::string& target,
                                         const std::string& payload) const {
  const auto [begin, size] = FindHostInUrl(target);
  std::string parameters = target.substr(begin + size);
  const auto path = str::GetWord(parameters, '?');
  std::string text = method + "\n" + path + "\n" + CanonicalQuery(parameters);
  for (const auto& [name, value] : headers) text += "\n" + name + ":" + value;
  return text + "\n\n" + SignedHeaders() + "\n" + payload;
}

std::string S3::Client::Signature(const std::string& date, const std::string& text) const {
  std::string key = "AWS4" + secret_key;
  for (const auto& part : {date, region, std::string("s3"), std::string("aws4_request")}) key = HMAC_Sha256(key, part);
  return str::hex::Encode(HMAC_Sha256(key, text));
}

void S3::Client::SignRequest(const std::string& method, const std::string& target, const std::string& payload) {
  const time_t now = time(nullptr);
  const auto date = FormatS3UTC(now, "%Y%m%d"), timestamp = FormatS3UTC(now, "%Y%m%dT%H%M%SZ");
  const auto digest = Sha256(payload), scope = date + "/" + region + "/s3/aws4_request";
  headers.erase(Md5);
  query.DropHeader(Md5);
  // A bucket that lets nobody delete anything for a while takes no file without it, and some services no deletion.
  if (method == "PUT" || !payload.empty())
    headers[Md5] = str::base64::Encode(axo_hash::Hash(axo_hash::htMd5).Update(payload).Str());
  headers["host"] = GetHostFromUrl(target);
  headers["x-amz-content-sha256"] = digest;
  headers["x-amz-date"] = timestamp;
  const auto text =
      "AWS4-HMAC-SHA256\n" + timestamp + "\n" + scope + "\n" + Sha256(CanonicalRequest(method, target, digest));
  for (const auto& [name, value] : headers) query.SetHeader(name, value);
  query.SetHeader("Authorization", "AWS4-HMAC-SHA256 Credential=" + access_key + "/" + scope +
                                       ", SignedHeaders=" + SignedHeaders() + ", Signature=" + Signature(date, text));
}

// Requests.

Answer S3::Client::Once(const std::string& method, const std::string& target, const std::string& payload,
                        std::ostream* out) {
  SignRequest(method, target, payload);
  query.SetMaxSize(out ? 0 : MaxAnswer);
  if (out) {
    const auto error = Download(query, target, *out);
    return {query.Status(), error};
  }
  std::ostringstream text;
  query.Send(method, target, payload, text);
  if (std::ranges::count_if(text.view(), [](char c) { return c == '<' || c == '=' || c == '&'; }) > MostMarks)
    throw Fail("query", "the answer has too many parts");
  return {query.Status(), text.str()};
}

Answer S3::Client::Send(const std::string& method, const std::string& target, const std::string& payload,
                        std::ostream* out) {
  const auto answer = Once(method, target, payload, out);
  if (answer.status / 100 == 2) return answer;
  const auto right = Element(answer.text, "Region");
  if (right.empty() || right == region) return answer;
  SetRegion(right);
  return Once(method, target, payload, out);
}

void S3::Client::SetRegion(const std::string& name) {
  if (name.size() > LongestKey) throw axo_err::Error("amazon", "region");
  region = name.empty() ? FirstRegion : name == "EU" ? "eu-west-1" : name;
  const std::lock_guard lock(Known().lock);
  Known().by_address[address].region = region;
}

std::string S3::Client::CheckName(const std::string& path) const {
  const auto name = Relative(path);
  if (name.empty()) throw axo_err::Error(words.type, "name");
  return str::Replace(Encode(name), "%2F", "/");
}

void S3::Client::DropS3Error(const char* step, const Answer& answer) const {
  auto code = Element(answer.text, "Code");
  const auto message = Element(answer.text, "Message");
  if (code.empty()) code = "status_" + str::Str(answer.status);
  AXO_LOG(logger, ERROR, "%s: STEP - %s, CODE - %s, MESSAGE - %s", words.log, step, code.c_str(), message.c_str());
  throw axo_err::Error("amazon", code, message);
}

S3::S3(std::unique_ptr<Client> client) : client_(std::move(client)) {
  if (client_->bucket.empty()) return;
  // This process remembers them all, and a customer can type any.
  if (client_->address.size() > LongestKey) throw axo_err::Value("url", "");
  {
    const std::lock_guard lock(Known().lock);
    client_->region = Known().by_address[client_->address].region;
  }
  if (client_->region.empty()) {
    client_->region = FirstRegion;
    BucketLocation();
  }
  AXO_LOG(logger, EXTINFO, "Bucket location: %s", client_->region.c_str());
}

std::unique_ptr<S3::Client> S3::MakeClient(std::string token) {
  const auto access = str::GetWord(token, ':'), secret = str::GetWord(token, ':'), bucket = str::GetWord(token, ':');
  const bool in_path = str::GetWord(token, ':') == "urlpath";
  return std::make_unique<Client>(Client::Words{"S3 Storage", "amazon", "S3"}, access + ":" + secret + ":" + bucket,
                                  str::Trim(token).empty() ? "https://" + AmazonHost() : token, in_path);
}

S3::S3(const std::string& token) : S3(MakeClient(token)) {}

Amazon::Amazon(const std::string& token)
    : S3(std::make_unique<Client>(Client::Words{"AmazonStorage", "Amazon", "Amazon"}, token, "https://" + AmazonHost(),
                                  false)) {}

S3::~S3() = default;
S3::S3(S3&&) noexcept = default;

std::string S3::GetToken(const std::string& access_key, const std::string& secret_key, const std::string& bucket,
                         const std::string& model, const std::string& service) {
  return access_key + ":" + secret_key + ":" + bucket + ":" + model + ":" + service;
}

std::string S3::Address(const std::string& token) {
  return MakeClient(token)->address;
}

std::string Amazon::GetToken(const std::string& access_key, const std::string& secret_key, const std::string& bucket) {
  return access_key + ":" + secret_key + ":" + bucket;
}

std::string S3::token() const {
  return Amazon::GetToken(client_->access_key, client_->secret_key, client_->bucket);
}

// Buckets.

std::string S3::BucketLocation() {
  try {
    const auto answer = client_->Send("GET", client_->url + "?location");
    const axo_xml::XmlString document(answer.text);
    auto node = document.GetNode("//*[local-name()='LocationConstraint']");
    if (!node) node = document.GetNode("//Region");
    if (node) {
      client_->SetRegion(node.Str());
      return node.Str();
    }
    AXO_LOG(logger, WARNING, "Bucket location is empty");
    AXO_DEBUG(logger, "Bucket location xml: %s", document.Str(true).c_str());
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Error get location: %s", e.what());
  }
  return "";
}

std::string S3::GetBucketsList(std::vector<std::string>& names) {
  if (client_->access_key.empty() || client_->secret_key.empty()) return "";
  // A page waits for it, also when the service is down.
  const TimeLimit limit(client_->query, 15);
  const auto answer = client_->Send("GET", client_->service_url);
  if (answer.status != 200) return Element(answer.text, "Code") + ":" + Element(answer.text, "Message");
  for (const auto& node : axo_xml::XmlString(answer.text).GetNodes("//*[local-name()='Bucket']/*[local-name()='Name']"))
    if (names.emplace_back(node.Str()).size() > LongestKey) throw axo_err::Error("amazon", "list");
  return "";
}

std::string S3::CreateBucket() {
  if (client_->bucket.empty() || client_->access_key.empty() || client_->secret_key.empty()) return "";
  auto answer = client_->Send("PUT", client_->url);
  // A region's own address makes buckets only for who names the region.
  if (Element(answer.text, "Code") == "IllegalLocationConstraintException")
    answer = client_->Send("PUT", client_->url,
                           "<CreateBucketConfiguration><LocationConstraint>" + client_->region +
                               "</LocationConstraint></CreateBucketConfiguration>");
  return answer.status == 200 ? "" : Element(answer.text, "Code") + ":" + Element(answer.text, "Message");
}

void S3::SetRedirect() {
  if (client_->in_path || client_->bucket.empty()) return;
  {
    const std::lock_guard lock(Known().lock);
    const auto& place = Known().by_address[client_->address];
    if (!place.url.empty()) {
      client_->url = place.url;
      return;
    }
  }
  const auto answer = client_->Send("GET", client_->url + "?max-keys=0");
  const auto endpoint = answer.status == 307 ? Element(answer.text, "Endpoint") : "";
  if (answer.status == 307 && (endpoint.empty() || endpoint.size() > LongestKey)) return;
  if (!endpoint.empty()) ReplaceHostInUrl(client_->url, endpoint);
  const std::lock_guard lock(Known().lock);
  Known().by_address[client_->address].url = client_->url;
}

// Objects.

void S3::List(const std::string& path, std::vector<std::string>& names) {
  SetRedirect();
  auto prefix = Relative(axo_file::GoodPath(path));
  if (!prefix.empty()) prefix += "/";
  std::string token;
  size_t size = 0;
  for (int page = 0; page < MaxPages && names.size() <= MostNames; ++page) {
    const auto answer = client_->Must(
        "GetList",
        client_->Send("GET", client_->url + "?" + (token.empty() ? "" : "continuation-token=" + Encode(token) + "&") +
                                 "delimiter=%2F&list-type=2" + (prefix.empty() ? "" : "&prefix=" + Encode(prefix))));
    const axo_xml::XmlString document(answer.text);
    // One set: two would be compared element by element, which takes a lying service's answer minutes.
    for (const auto& node :
         document.GetNodes("//*[local-name()='Key' or (local-name()='Prefix' and local-name(..)='CommonPrefixes')]")) {
      const auto key = node.Str();
      if (key == prefix) continue;  // the folder itself is no entry
      const auto name = axo_file::Name(axo_file::GoodPath(key));
      if (key.size() > LongestKey || (size += name.size()) > LongestListing)
        throw axo_err::Error("amazon", "list", path);
      names.push_back(name);
    }
    if (Element(document, "IsTruncated") != "true") return;
    token = Element(document, "NextContinuationToken");
    if (token.empty()) break;
  }
  // Half a listing must not pass for all of it: whatever it lacks would be taken for deleted.
  throw axo_err::Error("amazon", "list", path);
}

void S3::Get(const std::string& path, std::ostream& out) {
  SetRedirect();
  client_->Must("Get", client_->Send("GET", client_->url + client_->CheckName(path), "", &out));
}

void S3::Put(const std::string& path, const std::string& data, const std::string&) {
  SetRedirect();
  client_->Must("UploadFile", client_->Send("PUT", client_->url + client_->CheckName(path), data));
}

std::string S3::Client::UploadPart(const std::string& target, const std::string& piece) {
  auto answer = Send("PUT", target, piece);
  if (answer.status != 200) answer = Send("PUT", target, piece);
  if (answer.status != 200) {
    AXO_LOG(logger, ERROR, "%s: STEP - %s, MESSAGE - %s", words.log, "UploadPart", answer.text.c_str());
    throw axo_err::Error("amazon", "storage_error", words.value);
  }
  return GetEtag(query);
}

std::string S3::Client::UploadParts(const std::string& object, const std::string& upload, std::string& first,
                                    std::istream& in) {
  struct Lane {
    Client client;
    std::string piece = {};
    std::future<std::string> tag = {};
  };
  std::string parts;
  int done = 0;
  const auto finish = [&](Lane& lane) {
    if (lane.tag.valid())
      parts += "<Part><PartNumber>" + str::Str(++done) + "</PartNumber><ETag>" + lane.tag.get() + "</ETag></Part>";
  };
  // A service takes its time for each part, whatever its size. What throws waits for the parts that are on their way.
  std::deque<Lane> lanes;
  for (int number = 1;; ++number) {
    if (lanes.size() < Lanes) {
      lanes.push_back({*this});
      if (number > 1) lanes.back().client.Connect();
    }
    Lane& lane = lanes[(number - 1) % Lanes];
    finish(lane);
    if (number == 1)
      lane.piece.swap(first);
    else
      ReadPiece(in, PartSize, lane.piece);
    if (lane.piece.empty()) {
      for (size_t next = 0; next < lanes.size(); ++next) finish(lanes[(number + next) % lanes.size()]);
      return parts;
    }
    lane.tag = std::async(std::launch::async,
                          [&lane, target = object + "?partNumber=" + str::Str(number) + "&uploadId=" + upload] {
                            return lane.client.UploadPart(target, lane.piece);
                          });
  }
}

int S3::Put(const std::string& path, std::istream& in, const std::string&) {
  std::string piece;
  ReadPiece(in, PartSize, piece);
  if (piece.empty()) {  // no upload in parts may be without any
    Put(path, piece);
    return 200;
  }
  SetRedirect();
  const auto object = client_->url + client_->CheckName(path);
  const auto start = client_->Must("StartMultiUpload", client_->Send("POST", object + "?uploads"));
  const auto id = Element(start.text, "UploadId"), upload = Encode(id);
  if (id.empty()) client_->DropS3Error("NO_UploadId", start);
  try {
    const auto parts = client_->UploadParts(object, upload, piece, in);
    const auto end = client_->Send("POST", object + "?uploadId=" + upload,
                                   "<CompleteMultipartUpload>" + parts + "</CompleteMultipartUpload>");
    // The status is sent before the work is done, so its failure comes with a good one.
    if (end.status != 200 || !Element(end.text, "Code").empty()) {
      AXO_LOG(logger, ERROR, "%s: FinishMultiUpload ended with status - %d", client_->words.log, end.status);
      client_->DropS3Error("FinishMultiUpload", end);
    }
  } catch (...) {
    AbortUpload(path, id);
    throw;
  }
  return 200;
}

void S3::AbortUpload(const std::string& path, const std::string& upload) {
  try {
    // A service that has fallen silent was waited for already.
    const TimeLimit limit(client_->query, 30);
    const auto answer =
        client_->Send("DELETE", client_->url + client_->CheckName(path) + "?uploadId=" + Encode(upload));
    if (answer.status == 204) return;
  } catch (const axo_err::Error&) {
    // It is logged, and the service is no better for a second error.
  }
  AXO_LOG(logger, WARNING, "Not aborted multiupload");
}

void S3::Client::DeleteObject(const std::string& target, const char* what) {
  if (Send("DELETE", target).status != 204)
    AXO_LOG(logger, WARNING, "%s. %s not deleted from storage", words.log, what);
}

void S3::Delete(const std::string& path) {
  SetRedirect();
  client_->DeleteObject(client_->url + client_->CheckName(path), "File");
}

void S3::Client::DeleteKeys(std::vector<std::string>::const_iterator begin,
                            std::vector<std::string>::const_iterator end) {
  axo_xml::Xml document;
  const auto root = document.SetRoot("Delete");
  for (; begin != end; ++begin) root.AppendChild("Object").AppendChild("Key", *begin);
  const auto answer = Send("POST", url + "?delete", document.Str(true));
  // Keys that it couldn't delete stand in a good answer.
  if (answer.status != 200 || !Element(answer.text, "Error").empty())
    AXO_LOG(logger, WARNING, "Error delete files '%s'", answer.text.c_str());
}

void S3::RmDir(const std::string& path) {
  const auto folder = Relative(axo_file::GoodPath(path));
  if (folder.empty()) return;
  std::vector<std::string> keys;
  List(folder, keys);
  std::erase(keys, "");
  for (auto& key : keys) key = folder + "/" + key;
  for (size_t done = 0; done < keys.size(); done += MaxDeletions)
    client_->DeleteKeys(keys.begin() + done, keys.begin() + std::min(keys.size(), done + MaxDeletions));
  // With and without the slash: MkPath has made the one, and it would be listed for ever.
  for (const auto& object : {folder, folder + "/"})
    client_->DeleteObject(client_->url + client_->CheckName(object), "Directory");
}

void S3::MkPath(const std::string& path) {
  auto rest = Relative(axo_file::GoodPath(path));
  if (rest.empty() || client_->bucket.empty()) return;
  SetRedirect();
  for (std::string folder; !rest.empty();) {
    folder += str::GetWord(rest, '/') + "/";
    const auto answer = client_->Send("PUT", client_->url + client_->CheckName(folder));
    if (answer.status != 200)
      throw axo_err::Error("amazon", Element(answer.text, "Code") + ":" + Element(answer.text, "Message"));
  }
}

}  // namespace axo_rpc
