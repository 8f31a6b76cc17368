#pragma once

/// A browser sends the panel's cookies to every port of the server's name and addresses, so no customer's site may answer
/// there by chance. Each web server has a host of the panel's own before the sites, on each of their addresses and ports:
/// it gets the server's name, bare addresses, and names that no site has. phpMyAdmin, the WebDAV disk and the proofs for
/// free certificates are there; all else is missing.
///
/// A "Default site" gets bare addresses and unknown names in its place, and a site can be given the server's name too:
/// both by super administrators only.
namespace web {

struct WebServer;

/// Has that server keep such a host, from the start of the panel on. For the constructor of its module.
void KeepPanelHost(const WebServer& server);

/// Writes the host anew if the sites have changed it; true then. To be followed by a test and a reload. While dropped
/// sites come back it has whoever asks for one come again, until `all_are_back` that can.
bool PutPanelHost(const WebServer& server, bool all_are_back = false);

/// Leaves nginx, which has to free its ports but that for HTTP, a host that only says that the sites will be back.
void ClosePanelHost(const WebServer& server);

}  // namespace web
