#pragma once
#include <libaxo/axoproc.h>

#include <string>

/// Encrypted pieces of archives are what `openssl enc -aes-256-cbc` writes, so that they can be read without this
/// panel.
namespace backup2 {

/// An openssl that isn't started yet. An empty path stands for its standard input or output, which the caller
/// redirects or gives a pipe by the flags. It has worked only when its status is 0, and a wrong password may pass.
axo_proc::Execute Encryption(const std::string& password, const std::string& from, const std::string& to,
                             int flags = 0);
axo_proc::Execute Decryption(const std::string& password, const std::string& from, const std::string& to,
                             int flags = 0);

}  // namespace backup2
