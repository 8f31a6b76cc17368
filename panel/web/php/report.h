#pragma once
#include <web/php/config.h>

#include <string>

/// Asking PHP itself. A user's files can make it run his own code, so it runs as him, with an empty environment, and is
/// ended after 20 seconds. No lock may be held while it runs for a user: he would keep everybody waiting. The user is
/// root when his name is "root" or empty.
namespace php {

struct Answer {
  bool ok;
  std::string text;  // errors too; what is past 4 MiB is lost
};
/// It can read the input as /dev/stdin.
Answer RunPhp(const std::string& user, const StringVector& command, const std::string& input = "");

/// "8.2.7"; `asker` is for the log. Throws the error "execute" when the program fails.
std::string AskVersion(const std::string& program, const char* asker);

/// What has PHP print its settings; a missing php.ini is not named.
StringVector GetConfigReadCommand(const std::string& binary, const std::string& ini);

/// Sets the entry of each directive in such a report, with a value for the mode "cgi".
void ParseReport(const std::string& html, Params& params);
/// Both. When PHP fails that is logged, and the map stays as it is.
void CGIParamParse(const std::string& user, const std::string& binary, const std::string& ini, Params& params);

/// Throws the error "php", "conf_check" with PHP's words when it can't start with that php.ini, or reads only a part.
/// Returns the report. The second takes a php.ini that isn't written yet.
std::string CheckPhpConfig(const std::string& user, const std::string& binary, const std::string& ini);
void CheckNewPhpConfig(const std::string& user, const std::string& binary, const std::string& text);

}  // namespace php
