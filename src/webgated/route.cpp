// The way of a request: who answers it, and what happens until he does.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "connection.h"
#include "crowd.h"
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

/// The address without what opens a terminal or a management board.
std::string Masked(const std::string& url) {
  const int before = url.starts_with("/shell/") ? 4 : url.starts_with("/ipmi/") ? 2 : 0;
  if (!before) return url;
  size_t begin = 0;
  for (int slashes = 0; slashes < before; ++slashes)
    if (!(begin = url.find('/', begin) + 1)) return url;
  return url.substr(0, begin) + "*" + url.substr(std::min(url.find('/', begin), url.size()));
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
struct Back {
  std::string prefix;
  std::string word;
  decltype(&ManagerPage) page;
  bool whole = false;
};
const Back kRoutes[] = {
    {"ipmi/", "ipmi", &IpmiPage},  {"shell/", "shell", &ShellPage},
    {"mancgi/", "cgi", &CgiPage},  {"api2/", "manager", &ManagerApi2Page, true},
    {"", "manager", &ManagerPage},
};

}  // namespace

void ConnectionData::Free(void*, MHD_Connection* connection, void** context, MHD_RequestTerminationCode code) {
  Release(connection);
  crowd::SetServed(connection, false);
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
  const auto refuse = [this, connection](const HttpError& error) {
    return QueueError(connection, binding_.nochunked, error.code(), error);
  };
  try {
    if (!*context) {
      auto& request = *new ConnectionData;
      *context = &request;
      try {
        Route(connection, url, method, version, request);
      } catch (const HttpError& error) {
        request.answer = [refuse, error] { return refuse(error); };
      }
      // Who is answered while he still sends doesn't hear it. One that asks before he sends need not do it at all.
      return request.answer && HasHeader(connection, "Expect") ? request.answer() : MHD_YES;
    }

    const ConnectionData& request = *static_cast<ConnectionData*>(*context);
    if (!*upload_size) {
      if (request.answer) return request.answer();
      if (request.service->error()) return refuse(request.service->error());
      crowd::SetServed(connection, true);
      return request.service->RequestComplete(*this, connection);
    }
    if (request.answer || request.reattached || request.service->error()) {
      *upload_size = 0;  // nobody wants it
      return MHD_YES;
    }
    *upload_size -= request.service->Write(upload, *upload_size);
    if (*upload_size) request.service->Suspend(connection);
    return MHD_YES;
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Error: %s. Drop connection", e.what());
  }
  return MHD_NO;
}

void Daemon::Route(MHD_Connection* connection, const std::string& url, const std::string& method,
                   const std::string& version, ConnectionData& request) {
  if (method == "OPTIONS") {
    request.answer = [this, connection] { return AnswerOptions(connection, binding_); };
    return;
  }
  const gnutls_session_t session = TlsSession(connection);
  if (binding_.sslauth_require && session) {
    if (const unsigned status = VerifyClient(session)) {
      AXO_LOG(logger, WARNING, "Bad cert status %x", status);
      throw HttpError("sslauth", MHD_HTTP_INTERNAL_SERVER_ERROR);
    }
  }
  // Escaped again: a line feed in it would begin a line of the client's own in the log. Nor may he fill that.
  AXO_LOG(logger, INFO, "Request: %s %s %s", EscapePath(Masked(url).substr(0, 1024)).c_str(), method.c_str(),
          version.c_str());
  if (!url.starts_with('/')) throw std::runtime_error("Bad address");
  const std::string path = url.substr(1);
  if (!CheckIpAccess(binding_, path, connection)) {
    request.answer = [connection] { return QueueError(connection, true, MHD_HTTP_FORBIDDEN, "forbidden"); };
    return;
  }

  const auto send_file = [&](const std::string& root, const std::string& file) {
    request.answer = [=, this] { return StaticPage(connection, binding_.nochunked, root, file); };
  };
  if (path.starts_with("long/")) return PickUp(connection, path.substr(5), request);
  if (path == "robots.txt")
    return send_file("skins", axo_file::Exists("skins/robots.txt") ? "robots.txt" : "robots-default.txt");
  for (const auto& folder : kFolders)
    if (path.starts_with(folder.prefix)) return send_file(folder.root, path.substr(folder.prefix.size()));

  const Back& route = *std::find_if(std::begin(kRoutes), std::end(kRoutes),
                                    [&path](const Back& known) { return path.starts_with(known.prefix); });
  request.service =
      route.page(connection, route.whole ? path : path.substr(route.prefix.size()), method, version, binding_);
  if (request.service) {
    request.service->Init(request.service);
    services_.push_back(request.service);
  } else if (route.prefix.empty() && !binding_.static_path.empty()) {
    send_file(binding_.static_path, path);
  } else {
    throw HttpError(route.word, MHD_HTTP_NOT_FOUND);
  }
}

// The client has come back for the answer to a long request. If it is gone, he is sent to the panel's start.
void Daemon::PickUp(MHD_Connection* connection, const std::string& key, ConnectionData& request) {
  if (const auto parked = long_queries_.extract(key)) {
    request.service = parked.mapped().service;
    request.reattached = true;
    return;
  }
  const std::string manager = Argument(connection, "manager");
  if (manager.empty() || manager.find('?') != std::string::npos) throw HttpError("long", MHD_HTTP_NOT_FOUND);
  const std::string scheme = tls_ || Header(connection, "X-Forwarded-Proto") == "https" ? "https://" : "http://";
  request.answer = [connection, url = scheme + Host(connection, binding_) + "/" + EscapePath(manager)] {
    return Redirect(connection, url);
  };
}
