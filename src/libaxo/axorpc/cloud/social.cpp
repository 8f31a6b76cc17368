#include <json/json.h>
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/cloud/oauth.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axorpc_social.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <sstream>

namespace axo_rpc {

namespace {

std::string Checked(const std::string& token) {
  if (token.empty()) throw axo_err::Error("socnetwork", "notoken");
  return token;
}

// These two networks get the code as they gave it: its caller may have it from an address, encoded.
std::string Form(const std::string& code, const std::string& client_id, const std::string& client_secret,
                 const std::string& redirect) {
  return "code=" + code + "&client_id=" + client_id + "&client_secret=" + client_secret +
         "&redirect_uri=" + str::url::Encode(redirect);
}

// Empty unless the network has agreed.
std::string Exchange(HttpQuery& query, const std::string& url, const std::string& form) {
  std::ostringstream out;
  query.AcceptAnyResponse().SetFollowRedirect(false).Post(url, form, out);
  return query.Status() == 200 ? out.str() : "";
}

std::string Ask(HttpQuery& query, const std::string& url, const char* network) {
  std::ostringstream out;
  query.Get(url, out);
  if (query.Status() != 200) throw axo_err::Error("socnetwork", "noinfo", network);
  return out.str();
}

void Fill(std::map<std::string, std::string>& info, const std::string& answer) {
  const auto user = ParseJson(answer);
  for (const char* name : {"id", "email", "name"}) info[name] = JsonMember(user, name);
}

}  // namespace

Facebook::Facebook(const std::string& code, const std::string& client_id, const std::string& client_secret,
                   const std::string& redirect)
    : token_(Checked(GetToken(code, client_id, client_secret, redirect))) {}

std::string Facebook::GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                               const std::string& redirect) {
  auto answer = Exchange(
      query_, Setting("SocialFacebookApi", "https://graph.facebook.com") + "/oauth/access_token",
      oauth::Form(
          {{"client_id", client_id}, {"client_secret", client_secret}, {"code", code}, {"redirect_uri", redirect}}));
  if (const auto token = JsonMember(ParseJson(answer), "access_token"); !token.empty()) return token;
  str::GetWord(answer, '=');  // the older form: access_token=TOKEN&expires=SECONDS
  return str::GetWord(answer, '&');
}

void Facebook::Info(std::map<std::string, std::string>& info) {
  Fill(info, Ask(query_, Setting("SocialFacebookApi", "https://graph.facebook.com") + "/me?access_token=" + token_,
                 "facebook"));
}

Google::Google(const std::string& code, const std::string& client_id, const std::string& client_secret,
               const std::string& redirect)
    : token_(Checked(GetToken(code, client_id, client_secret, redirect))) {}

std::string Google::GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                             const std::string& redirect) {
  const auto answer =
      Exchange(query_, Setting("SocialGoogleAccounts", "https://accounts.google.com") + "/o/oauth2/token",
               Form(code, client_id, client_secret, redirect) + "&grant_type=authorization_code");
  return JsonMember(ParseJson(answer), "access_token");
}

void Google::Info(std::map<std::string, std::string>& info) {
  Fill(info,
       Ask(query_,
           Setting("SocialGoogleApi", "https://www.googleapis.com") + "/oauth2/v1/userinfo?access_token=" + token_,
           "google"));
}

Vkontakte::Vkontakte(const std::string& code, const std::string& client_id, const std::string& client_secret,
                     const std::string& redirect) {
  token_ = Checked(GetToken(code, client_id, client_secret, redirect));
}

std::string Vkontakte::GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                                const std::string& redirect) {
  const auto answer =
      ParseJson(Exchange(query_, Setting("SocialVkontakteLogin", "https://oauth.vk.com") + "/access_token",
                         Form(code, client_id, client_secret, redirect)));
  if (query_.Status() != 200) throw axo_err::Error("socnetwork", "notoken");
  id_ = JsonMember(answer, "user_id");
  if (id_.empty()) id_ = "0";
  email_ = JsonMember(answer, "email");
  return JsonMember(answer, "access_token");
}

void Vkontakte::Info(std::map<std::string, std::string>& info) {
  const auto answer = Ask(
      query_, Setting("SocialVkontakteApi", "https://api.vk.com") + "/method/users.get?user_id=" + id_, "vkontakte");
  info["id"] = id_;
  info["email"] = email_;
  const auto users = ParseJson(answer);
  if (!users.isObject() || !users["response"].isArray()) throw axo_err::Error("socnet", "vkontakte", answer);
  const auto& user = users["response"][0];
  info["name"] = JsonMember(user, "first_name") + " " + JsonMember(user, "last_name");
}

}  // namespace axo_rpc
