#include "ftpkit.h"

constexpr ftpkit::Server Tested{"proftpd", "proftpd-core proftpd-mod-crypto"};

#include "ftp_cases.h"
