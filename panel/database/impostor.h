#pragma once
#include <libaxo/db/connection.h>

namespace tvopriv_dbms {

/// To be called before the password is sent. A server on this machine that is down leaves its port to any program of a
/// customer, which could ask for it in clear. Throws axo_db::Fail("connect") when such a one listens there, or nobody.
void RefuseImpostors(const axo_db::ConnectionParams& server);

}  // namespace tvopriv_dbms
