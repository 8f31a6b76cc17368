/*
 * Runs the common cases against vsftpd with its PAM password file.
 */
#include "ftpkit.h"

constexpr ftpkit::Server Tested{"vsftpd", "vsftpd libpam-pwdfile"};

#include "ftp_cases.h"
