#pragma once
#include <microhttpd.h>

#include <memory>
#include <string>

#include "binding.h"
#include "events.h"
#include "service.h"

// Who answers a request. The url is what follows the part by which the request was routed. Those that bring a back end
// return null when the request is not theirs, and throw HttpError when it fails.

using Page = std::shared_ptr<Service>;

/// A request to a manager's core process, which is started when it doesn't run.
Page ManagerPage(MHD_Connection* connection, const std::string& url, const std::string& method,
                 const std::string& version, const Binding& binding);
/// The same for "api2/MANAGER/...".
Page ManagerApi2Page(MHD_Connection* connection, const std::string& url, const std::string& method,
                     const std::string& version, const Binding& binding);

/// Runs a program of the binding's folder.
Page CgiPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string& version,
             const Binding& binding);
/// Programs whose requests are over are told to end, and looked after in the loop until they have.
void CgiGetEvents(Events& events);
void CgiProcess();
/// Waits for the last of them.
void CgiFinish();

/// A terminal in the browser.
Page ShellPage(MHD_Connection* connection, const std::string& url, const std::string& method,
               const std::string& version, const Binding& binding);
void ShellGetEvents(Events& events);
void ShellProcess(const Events& events);
/// Ends all terminals.
void ShellFinish();

/// The web interface of a server's own management board.
Page IpmiPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string& version,
              const Binding& binding);
void IpmiGetEvents(Events& events);
void IpmiProcess(const Events& events);

/// Answers with a file below the folder, or with the page "file".
MHD_Result StaticPage(MHD_Connection* connection, bool nochunked, const std::string& root, const std::string& path);
