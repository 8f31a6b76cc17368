#include "ftpkit.h"

constexpr ftpkit::Server Tested{"pureftpd", "pure-ftpd"};

#include "ftp_cases.h"
