#pragma once
#include <web/php/config.h>

#include <string>

/// What PHP reports for the whole server. Its start takes longer than all the rest of a page, so it isn't asked again
/// before something has changed that it reads: its program, its libraries or its .ini files.
namespace php {

/// The directives of a version's server_ini, with values for the mode "cgi". Empty when PHP fails.
Params GetServerReport(const std::string& version);
/// CheckPhpConfig for a php.ini of the server. The next report costs nothing then.
void CheckServerConfig(const std::string& version, const std::string& ini);

}  // namespace php
