#pragma once
#include <json/json.h>
#include <libaxo/axorpc.h>

#include <string>

/// What the providers' consent pages and tokens have in common. An application of the panel's maker is registered with
/// each of them; its id and secret are settings.
namespace axo_rpc::oauth {

/// A form's fields as a body, each value encoded.
std::string Form(std::initializer_list<std::pair<const char*, std::string>> fields);

/// A token that another program has left for a code in the folder tmp; it is taken away. Empty when there is none.
std::string HandedOver(const std::string& provider, const std::string& code);
/// Where the provider sends a user who has agreed.
std::string Redirect(const std::string& provider);
/// Sends a form to a provider's address for tokens. Null when it refuses.
Json::Value Ask(const std::string& url, const std::string& form, const std::string& authorization = {});

/// An access token lasts for hours, the one that it is made from for good. Access tokens are kept in a file, so that
/// the programs of a night ask for one together.
struct Source {
  std::string provider;  // names the file
  std::string refresh;   // the lasting token
  std::string url, client_id, client_secret;
};
/// Empty when the provider gives none.
std::string AccessToken(const Source& source);
void Forget(const std::string& provider, const std::string& refresh);

}  // namespace axo_rpc::oauth
