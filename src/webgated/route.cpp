// The way of a request: who answers it, and what happens until he does.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include "connection.h"
#include "daemon.h"
#include "http.h"
#include "pages.h"
#include "tls.h"

namespace {

axo_log::Module logger("main", "core");

MHD_Result AnswerOptions(MHD_Connection* connection, const Binding& binding) {
  const Response response = MakeResponse("");
  if (!response) return MHD_NO;
  AddCorsHeader(connection, response, binding);
  return MHD_queue_response(connection, MHD_HTTP_OK, response.get());
}

bool HasBody(MHD_Connection* connection) {
  return HasHeader(connection, "Transfer-Encoding") || str::Int64(Header(connection, "Content-Length"));
}

/// Files that are served whatever else is installed.
struct Folder {
  std::string prefix;
  std::string root;
};
const Folder kFolders[] = {
    {"manimg/", "skins"},
    {".well-known/acme-challenge/", "www/letsencrypt/.well-known/acme-challenge"},
};

/// Back ends, and the name of the page for requests that they don't know. The prefix is cut off, but for the API's.
struct Route {
  std::string prefix;
  std::string word;
  decltype(&ManagerPage) page;
  bool whole = false;
};
const Route kRoutes[] = {
    {"ipmi/", "ipmi", &IpmiPage},  {"shell/", "shell", &ShellPage},
    {"mancgi/", "cgi", &CgiPage},  {"api2/", "manager", &ManagerApi2Page, true},
    {"", "manager", &ManagerPage},
};

}  // namespace

void ConnectionData::Free(void*, MHD_Connection* connection, void** context, MHD_RequestTerminationCode code) {
  Release(connection);
  const void* request = *context;
  delete static_cast<ConnectionData*>(*context);
  *context = nullptr;
  switch (code) {
    case MHD_REQUEST_TERMINATED_COMPLETED_OK:
      break;
    case MHD_REQUEST_TERMINATED_WITH_ERROR:
    case MHD_REQUEST_TERMINATED_READ_ERROR:
      AXO_LOG(logger, WARNING, "Connection %p closed with error", request);
      break;
    case MHD_REQUEST_TERMINATED_TIMEOUT_REACHED:
      AXO_LOG(logger, WARNING, "Connection %p closed by timeout", request);
      break;
    case MHD_REQUEST_TERMINATED_DAEMON_SHUTDOWN:
      AXO_LOG(logger, WARNING, "Shutdown connection %p", request);
      break;
    case MHD_REQUEST_TERMINATED_CLIENT_ABORT:
      AXO_LOG(logger, WARNING, "Client aborted connection %p", request);
      break;
    default:
      AXO_LOG(logger, WARNING, "Connection closed %p. Unknown reason", request);
  }
}

MHD_Result Daemon::Run(MHD_Connection* connection, const char* url, const char* method, const char* version,
                       const char* upload, size_t* upload_size, void** context) {
  try {
    const bool first = !*context;
    if (first) *context = new ConnectionData;
    ConnectionData& request = *static_cast<ConnectionData*>(*context);
    if (!request.routed) {
      // The library closes the connection of a request that is answered before its end. One without a body ends with
      // the next call.
      const bool body = HasBody(connection);
      if (first && !body) return MHD_YES;
      request.routed = true;
      const MHD_Result result = Route(connection, url, method, version, request);
      if (!request.service || body) return result;
    }

    Service& service = *request.service;
    if (!*upload_size) {
      if (service.error()) throw HttpError(service.error());
      return service.RequestComplete(*this, connection);
    }
    if (service.error() || request.reattached) {
      *upload_size = 0;
      return MHD_YES;
    }
    *upload_size -= service.Write(upload, *upload_size);
    if (*upload_size) service.Suspend(connection);
    return MHD_YES;
  } catch (const HttpError& error) {
    if (!*upload_size) return QueueError(connection, binding_.nochunked, error.code(), error);
    AXO_LOG(logger, WARNING, "Got error: '%s'. But upload data still present", error.what());
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Error: %s. Drop connection", e.what());
  }
  return MHD_NO;
}

MHD_Result Daemon::Route(MHD_Connection* connection, const std::string& url, const std::string& method,
                         const std::string& version, ConnectionData& request) {
  if (method == "OPTIONS") return AnswerOptions(connection, binding_);
  const gnutls_session_t session = TlsSession(connection);
  if (binding_.sslauth_require && session) {
    if (const unsigned status = VerifyClient(session)) {
      AXO_LOG(logger, WARNING, "Bad cert status %x", status);
      throw HttpError("sslauth", MHD_HTTP_INTERNAL_SERVER_ERROR);
    }
  }
  AXO_LOG(logger, INFO, "Request: %s %s %s", url.c_str(), method.c_str(), version.c_str());
  if (!url.starts_with('/')) return MHD_NO;
  const std::string path = url.substr(1);
  if (!CheckIpAccess(binding_, path, connection)) return QueueError(connection, true, MHD_HTTP_FORBIDDEN, "forbidden");

  if (path.starts_with("long/")) return PickUp(connection, path.substr(5), request);
  if (path == "robots.txt") {
    const char* file = axo_file::Exists("skins/robots.txt") ? "robots.txt" : "robots-default.txt";
    return StaticPage(connection, binding_.nochunked, "skins", file);
  }
  for (const auto& folder : kFolders)
    if (path.starts_with(folder.prefix))
      return StaticPage(connection, binding_.nochunked, folder.root, path.substr(folder.prefix.size()));

  for (const auto& route : kRoutes) {
    if (!path.starts_with(route.prefix)) continue;
    request.service =
        route.page(connection, route.whole ? path : path.substr(route.prefix.size()), method, version, binding_);
    if (request.service) {
      request.service->Init(request.service);
      services_.push_back(request.service);
      return MHD_YES;
    }
    if (route.prefix.empty() && !binding_.static_path.empty())
      return StaticPage(connection, binding_.nochunked, binding_.static_path, path);
    throw HttpError(route.word, MHD_HTTP_NOT_FOUND);
  }
  return MHD_NO;
}

// The client has come back for the answer to a long request. If it is gone, he is sent to the panel's start.
MHD_Result Daemon::PickUp(MHD_Connection* connection, const std::string& key, ConnectionData& request) {
  if (const auto parked = long_queries_.extract(key)) {
    request.service = parked.mapped().service;
    request.reattached = true;
    return MHD_YES;
  }
  const std::string manager = Argument(connection, "manager");
  if (manager.empty() || manager.find('?') != std::string::npos) throw HttpError("long", MHD_HTTP_NOT_FOUND);
  const bool secure = tls_ || Header(connection, "X-Forwarded-Proto") == "https";
  return Redirect(connection,
                  (secure ? "https://" : "http://") + Host(connection, binding_) + "/" + EscapePath(manager));
}
