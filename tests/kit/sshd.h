#pragma once
#include <memory>
#include <string>

#include "kit/server.h"

namespace testkit {

/// For a secluded program that needs the package openssh-server: makes the servers' keys host_TYPE and the users' keys
/// user_TYPE (ed25519, rsa, ecdsa; user_locked has the passphrase "secret") in the work folder. Root may log in with
/// each of these and with the password "secret". His home is an empty folder.
void PrepareSshd();

/// An SSH server on all of loopback's addresses, with these options besides.
std::unique_ptr<Server> StartSshd(int port, const std::string& options = "-h $PWD/host_ed25519 -h $PWD/host_rsa");

}  // namespace testkit
