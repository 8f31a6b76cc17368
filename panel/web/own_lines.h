#pragma once
#include <web/web_server.h>

#include <string>

namespace web {

/// Whether somebody has written into a site's file by hand: it has a line that none of the templates has in such a
/// section whose names begin so.
bool HasOwnLines(const std::string& text, const std::string& templates);

/// The file of a site that gets HTTPS, into which the templates are merged. If it has such lines, so has the host for
/// TLS, which begins with `start`: what they close would be open there. But not those that lead visitors to HTTPS.
std::string WithTlsHost(const std::string& text, const WebServer& server, const std::string& site,
                        const std::string& start);

}  // namespace web
