#pragma once
#include "answer.h"

#include <libaxo/axotypes.h>

#include <string>

namespace core {

class Upload;

/// The three ways in. Only root reaches the last two.
enum class Door { Public, Admin, Internal };

/// Who is at the other end of the socket. The front server tells for whom it asks; another user of this machine asks
/// for himself, whatever he says.
enum class Sender { Trusted, Local };

/// How many requests are served at once: one for each thread.
long MostRequests();

/// Serves one request as one unit of work: reads it, finds out who asks, runs the function, and commits all that it
/// changed, or takes it back. Returns the whole answer. The body is in the request, unless it was uploaded. A customer
/// who has as many threads already as are left is told that the panel is busy.
Answer Serve(Door door, Sender sender, std::string request, const Upload* upload);

/// The threads that serve a request now, without the caller's.
StringVector OtherThreads();

/// Stops the requests that have run for so many seconds: they take back what they did.
void Abort(int seconds);

/// The answer to a request that isn't served at all.
const std::string& Busy(Door door);

}  // namespace core
