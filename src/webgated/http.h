#pragma once
#include <libaxo/axonet_host.h>
#include <microhttpd.h>

#include <atomic>
#include <memory>
#include <string>

#include "binding.h"

// What the front server asks of a request, and the answers that it gives by itself.

/// Set when the process is to serve its connections to their end and go: every answer closes its connection then.
extern std::atomic<bool> Finish;

using Response = std::unique_ptr<MHD_Response, decltype(&MHD_destroy_response)>;
/// A copy of the text; null when there is no room.
Response MakeResponse(const std::string& text);
void AddHeader(const Response& response, const char* name, const std::string& value);

/// A header, or an argument behind the question mark. Empty when there is none.
std::string Header(MHD_Connection* connection, const char* name);
std::string Argument(MHD_Connection* connection, const char* name);
bool HasHeader(MHD_Connection* connection, const char* name);
/// The client's cookies as the panel's programs read them, who take the last one of a name. Behind all others come those
/// that browsers take from the panel alone, without the "__Host-" that says so.
std::string PanelCookies(const std::string& header);
/// Whether the client asks for JSON.
bool WantsJson(MHD_Connection* connection);
/// Address and port as the client knows them.
std::string Host(MHD_Connection* connection, const Binding& binding);
const sockaddr* ClientAddress(MHD_Connection* connection);
/// The one that the client has called, also where we listen on all.
axo_net::SockAddr OwnAddress(MHD_Connection* connection);

/// Writes a path so that it arrives as it is, and can't break out of its header line.
std::string EscapePath(const std::string& path);
/// Sends the client to another address.
MHD_Result Redirect(MHD_Connection* connection, const std::string& location);

/// Answers with an error: the page of that name in the user's language, or a line of JSON.
MHD_Result QueueError(MHD_Connection* connection, bool close, int status, const std::string& word);
std::string GetLocalizedError(MHD_Connection* connection, const std::string& word);

/// Lets pages of the allowed origins read the answer.
void AddCorsHeader(MHD_Connection* connection, const Response& response, const Binding& binding);

/// Whether a path is the rule's or lies below it.
bool IsChildUrlpath(const std::string& url, const std::string& rule);
/// Whether the rules let this client reach the path.
bool CheckIpAccess(const Binding& binding, const std::string& path, MHD_Connection* connection);
