#pragma once
#include <memory>
#include <string>

#include "kit/server.h"

namespace testkit {

/// For a secluded program that needs the package vsftpd. Only "bob" may log in, with any password; his files lie in the
/// work folder's "ftp", and belong to "daemon".
void PrepareFtpd();

/// An FTP server, with these options besides.
std::unique_ptr<Server> StartFtpd(int port = 21, const std::string& options = "");

}  // namespace testkit
