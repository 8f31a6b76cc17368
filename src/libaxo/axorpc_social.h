#pragma once
#include <libaxo/axorpc.h>

#include <map>
#include <string>

/// Signing a user in with his account of a social network. Each client turns the code that the network's consent page
/// has handed back into a token at once; without one it throws an axo_err::Error of type "socnetwork". One thread at a
/// time.
namespace axo_rpc {

class Facebook {
 public:
  Facebook(const std::string& code, const std::string& client_id, const std::string& client_secret,
           const std::string& redirect);
  /// Empty when the network refuses.
  std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                       const std::string& redirect);
  /// Sets "id", "email" and "name".
  void Info(std::map<std::string, std::string>& info);

 private:
  HttpQuery query_;
  std::string token_;
};

class Google {
 public:
  Google(const std::string& code, const std::string& client_id, const std::string& client_secret,
         const std::string& redirect);
  std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                       const std::string& redirect);
  void Info(std::map<std::string, std::string>& info);

 private:
  HttpQuery query_;
  std::string token_;
};

class Vkontakte {
 public:
  Vkontakte(const std::string& code, const std::string& client_id, const std::string& client_secret,
            const std::string& redirect);
  /// Throws when the network refuses.
  std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret,
                       const std::string& redirect);
  void Info(std::map<std::string, std::string>& info);

 private:
  HttpQuery query_;
  std::string token_;
  std::string email_, id_;
};

}  // namespace axo_rpc
