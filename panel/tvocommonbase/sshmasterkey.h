#pragma once
#include <libaxo/axoerr.h>

#include <string>

/// The SSH key pair with which the panel logs in to other servers. It is made on first use, and never replaced.
namespace tvo_sshmk {

class Fail : public axo_err::Error {
 public:
  using Error::Error;
};

std::string PathPrivate();
std::string PathPublic();

/// Makes the pair when the private key is missing. Throws Fail with the words of ssh-keygen.
void CheckMasterKey();
/// The public key's file, for `authorized_keys`. Throws when only the private key is there.
std::string Public();

}  // namespace tvo_sshmk
