#pragma once
#include <libaxo/axoerr.h>

#include <string>

/// The SSH key pairs with which the panel logs in to other servers, one for the address of each server's panel. An
/// import gets the rights of that login and gives them to whatever answers at the address: with a key that opens others
/// too, a stranger's server could lead it into these. A pair is made on first use, and never replaced.
namespace tvo_sshmk {

class Fail : public axo_err::Error {
 public:
  using Error::Error;
};

std::string PathPrivate(const std::string& url);
std::string PathPublic(const std::string& url);

/// Makes the pair when the private key is missing. Throws Fail with the words of ssh-keygen.
void CheckMasterKey(const std::string& url);
/// The public key's file, for `authorized_keys`. Throws when only the private key is there.
std::string Public(const std::string& url);

}  // namespace tvo_sshmk
