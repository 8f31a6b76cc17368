#pragma once
#include <libaxo/db/connection.h>

#include <memory>

namespace tvopriv_dbms {

/// Connects to a customers' server; nobody else may send its password. One on this machine that is down, if only for a
/// restart in the middle of a request, leaves its port to any program of a customer, which could ask for that in clear.
/// Throws axo_db::Fail("connect") when such a one listens there, or nobody. Who takes the port after that look can't
/// answer from it: see bound_guests in etc/features/common.sh.
///
/// Where somebody keeps all of PostgreSQL's locks, and so all others out, everybody's connections end.
std::shared_ptr<axo_db::Connection> Reach(const axo_db::ConnectionParams& server);

}  // namespace tvopriv_dbms
