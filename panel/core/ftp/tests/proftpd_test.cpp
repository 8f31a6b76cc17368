#include "ftpkit.h"

constexpr ftpkit::Server Tested{"proftpd", "proftpd-core"};

#include "ftp_cases.h"
