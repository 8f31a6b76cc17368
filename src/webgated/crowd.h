#pragma once
#include <microhttpd.h>

#include "events.h"

/// The connections of this process, so that those who only hold a place can lose it. One stalls when it waits for no
/// back end, and moves less than a slow modem would.
namespace crowd {

void Add(int socket);
void Remove(int socket);
/// The same, as the library tells it.
void Notify(void*, MHD_Connection* connection, void**, MHD_ConnectionNotificationCode code);
/// Its request is complete and a back end works on it; or it is over.
void SetServed(MHD_Connection* connection, bool served);

/// Ends so many that stall, or that one address has beyond eight: each time the oldest of the address that has the
/// most.
void MakeRoom(int places);
/// Once a second: leaves each address 64 that stall. A process that is `leaving` waits a minute for them.
void Thin(Events& events, bool leaving);

}  // namespace crowd
