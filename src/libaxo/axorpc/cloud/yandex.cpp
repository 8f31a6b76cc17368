#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/cloud/oauth.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axorpc_yandex.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream.h>
#include <libaxo/axoxml.h>

#include <sstream>

namespace axo_rpc {

namespace {

constexpr int Retries = 3;                   // of an upload
constexpr unsigned long RetryWait = 10'000;  // milliseconds
constexpr int Checks = 3;                    // whether an accepted deletion is done
constexpr unsigned long CheckWait = 2'000;   // milliseconds

std::string CheckName(const std::string& path, bool allow_empty) {
  const auto name = Relative(path);
  if (name.empty() && !allow_empty) throw axo_err::Error("yandex", "name");
  return str::Replace(str::url::Encode(name), "%2F", "/");
}

std::string Url(const std::string& path, bool allow_empty = false) {
  return Setting("BackupYandexDisk", "https://webdav.yandex.com") + "/" + CheckName(path, allow_empty);
}

std::string Propfind(HttpQuery& query, const std::string& path) {
  std::ostringstream out;
  query.SetHeader("Depth", "1").SetHeader("Content-Type", " ").Propfind(Url(path, true), "", out);
  return out.str();
}

}  // namespace

Yandex::Yandex(const std::string& token) : token_(token) {
  query_ = Query();
}

// One whose headers and status belong to a single operation.
HttpQuery Yandex::Query() const {
  HttpQuery query;
  query.AcceptAnyResponse().SetFollowRedirect(false).AddHeader("Authorization", "OAuth " + token_);
  return query;
}

std::string Yandex::GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret) {
  const auto answer = oauth::Ask(Setting("BackupYandexOAuth", "https://oauth.yandex.com") + "/token",
                                 oauth::Form({{"grant_type", "authorization_code"}, {"code", code}}),
                                 "Basic " + str::base64::Encode(client_id + ":" + client_secret));
  return JsonMember(answer, "access_token");
}

void Yandex::Get(const std::string& path, std::ostream& out) {
  const auto url = Url(path);
  const auto error = Download(query_, url, out);
  const int status = query_.Status();
  if (status / 100 == 2) return;
  if (status == 401) throw axo_err::Error("unauthorized", "query", "Authorization error");
  if (status == 404) throw axo_err::Error("yandex_storage", "query", "Remote file not found");
  throw Refusal(status, "status " + str::Str(status), url);
}

int Yandex::Put(const std::string& path, std::istream& in, const std::string&) {
  const auto url = Url(path);
  const axo_file::Tmp copy(axo_file::ConcatPath("tmp", "yandex"));  // the provider wants its digests first
  StreamToFile(in, copy.path);
  std::string md5, sha256;
  axo_stream::InStream digested(copy.path);
  axo_hash::md5sha256stream(digested, md5, sha256);

  auto query = Query();
  query.AddHeader("Expect", "100-continue").AddHeader("Etag", str::hex::Encode(md5));
  query.AddHeader("Sha256", str::hex::Encode(sha256)).AddHeader("Transfer-Encoding", "chunked");
  const bool is_empty = axo_file::Info(copy.path).Size() == 0;
  for (int retry = 1;; ++retry) {
    axo_stream::InStream file(copy.path);
    std::ostringstream answer;
    query.Put(url, file, answer);
    // The check makes missing folders, which the next attempt needs.
    const bool in_vain = query.Status() == 401 || (is_empty && query.Status() == 201);
    if (in_vain || CheckFile(path)) break;
    if (retry > Retries) {
      if (query.Status() == 201) throw axo_err::Error("yandex", "put", path);  // "created", but nothing is there
      break;
    }
    AXO_LOG(logger, WARNING, "File is empty. Send retry %d of %d. Wait %lu seconds", retry, Retries, RetryWait / 1000);
    axo_proc::Sleep(RetryWait);
  }
  if (query.Status() == 201) return 200;
  return query.Status() == 500 ? 507 : query.Status();
}

void Yandex::List(const std::string& path, std::vector<std::string>& names) {
  const auto answer = Propfind(query_, path);
  if (query_.Status() != 207) throw axo_err::Error("yandex", "list");
  const axo_xml::XmlString document(answer);
  const auto folder = Relative(axo_file::GoodPath(path));
  std::string own;  // the folder's entry, as the server writes it: it needn't encode what we do
  for (const auto& href : document.GetNodes("//d:href", "d", "DAV:")) {
    const auto entry = str::url::Decode(str::Replace(href.Str(), "+", "%2B"));
    if (entry.ends_with('/') && Relative(axo_file::GoodPath(entry)) == folder) own = href.Str();
  }
  for (const auto& name : document.GetNodes("//d:href[text() != " + axo_xml::EscapePropValue(own) +
                                                "]/parent::d:response/d:propstat/d:prop/d:displayname",
                                            "d", "DAV:"))
    names.push_back(name.Str());
}

void Yandex::MkPath(const std::string& path) {
  auto query = Query();
  std::string folder;
  for (auto rest = Relative(axo_file::GoodPath(path)); !rest.empty();) {
    folder = axo_file::ConcatPath(folder, str::GetWord(rest, '/'));
    std::ostringstream answer;
    query.Mkcol(Url(folder), "", answer);
    if (query.Status() != 201 && query.Status() != 405)
      AXO_LOG(logger, WARNING, "MkDir end with error = %d", query.Status());
  }
}

bool Yandex::CheckFile(const std::string& path) {
  try {
    auto query = Query();
    const auto answer = Propfind(query, path);
    if (query.Status() == 404) MkPath(axo_file::SplitPath(path).first);
    if (query.Status() != 207) return false;
    const auto length = axo_xml::XmlString(answer).GetNode("//d:getcontentlength", "d", "DAV:");
    return length && str::Int64(length.Str()) != 0;
  } catch (const std::exception&) {
    return false;
  }
}

void Yandex::Delete(const std::string& path) {
  std::ostringstream answer;
  query_.Delete(Url(path), answer);
  int checks = 0;
  if (query_.Status() == 202) {  // it is done when the provider finds the time
    for (; checks < Checks && CheckFile(path); ++checks) axo_proc::Sleep(CheckWait);
    AXO_DEBUG(logger, "It was taken %d counts to check.", checks);
  }
  if (query_.Status() > 204 || checks == Checks) AXO_LOG(logger, WARNING, "Not deleted");
}

void Yandex::RmDir(const std::string& path) {
  if (!Relative(path).empty()) Delete(path);
}

}  // namespace axo_rpc
