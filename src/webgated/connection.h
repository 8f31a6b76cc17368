#pragma once
#include <microhttpd.h>

#include <functional>
#include <memory>

#include "service.h"

/// What belongs to one request of a connection.
struct ConnectionData {
  std::shared_ptr<Service> service;
  bool reattached = false;             // the client has come back for the answer to an earlier request
  std::function<MHD_Result()> answer;  // gives the answer that needs no service

  /// The library calls it when the request has ended, however it did.
  static void Free(void*, MHD_Connection*, void** context, MHD_RequestTerminationCode code);
};
