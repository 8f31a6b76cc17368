#pragma once
#include <microhttpd.h>

#include <memory>

#include "service.h"

/// What belongs to one request of a connection.
struct ConnectionData {
  std::shared_ptr<Service> service;
  bool routed = false;
  bool reattached = false;  // the client has come back for the answer to an earlier request

  /// The library calls it when the request has ended, however it did.
  static void Free(void*, MHD_Connection*, void** context, MHD_RequestTerminationCode code);
};
