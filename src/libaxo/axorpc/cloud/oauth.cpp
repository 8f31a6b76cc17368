/*
 * Tokens are fetched from the providers' OAuth addresses, and access tokens are kept on disk.
 * AccessToken() looks for a valid kept one first and posts a form only when there is none, then
 * stores the result for later calls and other processes. Reading, writing and forgetting find the
 * file by the same provider and refresh token.
 */
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/cloud/oauth.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <sstream>

namespace axo_rpc::oauth {

namespace {

constexpr char Folder[] = "var/tokens";
constexpr char Separator[] = "\n\n";

std::string Record(const std::string& provider, const std::string& refresh) {
  // The digest in hex fits a file name whatever the token contains, and gives each account a file
  // of its own.
  const auto digest = axo_hash::Hash(axo_hash::htMd5).Update(refresh).Str();
  return axo_file::ConcatPath(Folder, provider + "." + str::hex::Encode(digest));
}

// Empty when it is missing, too old or for another token.
std::string Kept(const Source& source) {
  // The fields are taken off the front in the order in which AccessToken() writes them: access
  // token, expiry, refresh token. The last is what remains in text, so these reads can't change
  // places.
  auto text = axo_file::ReadE(Record(source.provider, source.refresh));
  const auto access = str::base64::Decode(str::GetWord(text, Separator));
  const auto expiry = str::GetWord(text, Separator);
  if (expiry.empty() || str::base64::Decode(text) != source.refresh) return "";
  try {
    return axo_date::DateTime(expiry) > axo_date::DateTime() ? access : "";
  } catch (const axo_err::Error&) {
    return "";  // somebody has edited it
  }
}

}  // namespace

std::string Form(std::initializer_list<std::pair<const char*, std::string>> fields) {
  std::string form;
  // The fields a = "x/y" and b = "3" give "a=x%2Fy&b=3". Names are not encoded.
  for (const auto& [name, value] : fields) str::inpl::Append(form, name + ("=" + str::url::Encode(value)), "&");
  return form;
}

std::string HandedOver(const std::string& provider, const std::string& code) {
  const auto path = axo_file::ConcatPath("tmp", provider + "_" + code);
  // The code becomes part of a file name, so one with a slash, which would point into another
  // folder, counts as not handed over.
  if (code.find('/') != std::string::npos || !axo_file::Exists(path)) return "";
  const auto token = axo_file::Read(path);
  axo_file::RemoveFile(path);
  return token;
}

std::string Redirect(const std::string& provider) {
  const auto page = Setting("BackupOAuthRedirect");
  return page + (page.ends_with('/') ? "" : "/") + provider;
}

Json::Value Ask(const std::string& url, const std::string& form, const std::string& authorization) {
  HttpQuery query;
  query.AcceptAnyResponse().SetFollowRedirect(false).SetTimeout(60);
  if (!authorization.empty()) query.AddHeader("Authorization", authorization);
  std::ostringstream out;
  query.Post(url, form, out);
  const auto answer = ParseJson(out.str());
  // Any other answer is logged and becomes null, so callers notice a refusal by the missing token.
  if (query.Status() == 200 && answer.isObject()) return answer;
  AXO_LOG(logger, WARNING, "Error-code: %d - %s", query.Status(), JsonWords(answer).c_str());
  return {};
}

std::string AccessToken(const Source& source) {
  if (const auto kept = Kept(source); !kept.empty()) return kept;
  const auto answer = Ask(source.url, Form({{"client_id", source.client_id},
                                            {"client_secret", source.client_secret},
                                            {"refresh_token", source.refresh},
                                            {"grant_type", "refresh_token"}}));
  const auto access = JsonMember(answer, "access_token");
  // Nothing is stored after a refusal, so the next call asks again.
  if (access.empty()) return "";
  const auto expiry = axo_date::DateTime() + static_cast<int>(str::Int(JsonMember(answer, "expires_in")));
  AXO_DEBUG(logger, "Next time token '%s'", expiry.AsDateTime().c_str());
  axo_file::MkDir(Folder);
  axo_file::Replace(
      Record(source.provider, source.refresh),
      str::base64::Encode(access) + Separator + expiry.AsDateTime() + Separator + str::base64::Encode(source.refresh));
  return access;
}

void Forget(const std::string& provider, const std::string& refresh) {
  axo_file::RemoveFile(Record(provider, refresh));
}

}  // namespace axo_rpc::oauth
