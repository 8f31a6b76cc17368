#pragma once
#include <string>

/// Regular expressions for the web servers' files. They can stand between any quotes there.
namespace web {

/// Matches just that text.
std::string LiteralPattern(const std::string& text);

/// Matches the endings of a site's CGI scripts, such as "py|rb". Without those of pages and PHP, and without "cgi" and
/// "pl", which all sites have; empty when no other is left.
std::string ScriptEndings(const std::string& cgi_ext);

/// Matches the URL paths that reach the folder `path` by way of other folders, the first of which is captured.
std::string DetourPattern(const std::string& path);

/// Matches a site's name, its aliases and their subdomains. nginx takes no word above 4 KB, so of very many aliases
/// outside the site's domain the last are left out.
std::string OwnHostsPattern(const std::string& name, const std::string& aliases);

}  // namespace web
