#pragma once
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <iosfwd>
#include <string>

/// The server from which users move in: its panel's functions, and its shell. What it answers is hostile until checked.
namespace userimport {

/// How an administrator gets into it.
struct Login {
  std::string type;  // "panvera4_remote" or "panvera5_remote": which version of the panel it has
  std::string url;   // of its panel
  std::string host;  // for SSH
  int ssh_port = 22;
  std::string user;
  std::string password;
  std::string key;  // path of a private key; it goes before the password
};

/// The address of the panel that somebody means: a plain name is enough where it answers as it does by itself.
std::string PanelAt(const std::string& typed);

/// The host in an address, without the brackets of IPv6. Empty when there is none.
std::string HostOf(std::string url);

/// Its shell, not connected yet. Whoever answers there later with another key than at the first time is refused.
axo_rpc::SSH Shell(const Login& login);

/// Starts a line there. What root's .bashrc says first, such as a greeting, is no part of its output.
axo_rpc::SSH& Run(axo_rpc::SSH& ssh, const std::string& command);

/// A line for root's shell there, by which one of its users runs this. He can read his programs' environment, so they
/// have nothing of root's.
std::string AsUser(const std::string& user, const std::string& command);

/// Opens an administrator's session and returns its id. Throws Error("userimport", "server_connect", url) for whatever
/// fails of it, but axo_client::Fail("peer_key") for a panel that isn't the known one, and Error("userimport",
/// "second_factor", user) when that panel wants a code too. A session ends after an hour without use: when a query is
/// refused with "access" or "func_access", log in anew.
std::string OpenSession(const Login& login);

/// Opens a session as one of its users, through an administrator's, and tells whether he himself would need a code.
/// Throws "second_factor" as above where the administrator can't do without it either.
std::string GetAuthID(const std::string& url, const std::string& admin_auth_id, const std::string& user,
                      bool* has_code = nullptr);

/// Calls a function of its panel. Errors are thrown as the panel tells them; a refusal of old panels becomes
/// Error("userimport", "func_access", function). A panel that doesn't answer is asked again for some minutes, since a
/// line can be cut for a while.
axo_xml::Xml RemoteQuery(const std::string& url, const std::string& auth_id, const std::string& query);

/// Writes the file with which the function answers, however long it takes. An error answer is thrown, and any other
/// that is no file; nothing has been written then. One of more than `limit` bytes (0: any number) is cut, and leaves a
/// failed stream.
void RemoteDownload(const std::string& url, const std::string& auth_id, const std::string& query, std::ostream& file,
                    size_t limit = 0);

/// Counts a form that stays in memory with others of its list. Throws axo_client::Fail "bad_response" when a hostile
/// panel would fill the memory with them.
void Keep(const axo_xml::Xml& form, size_t& kept);

/// Completes each listed element by its form: what the form says counts, and several choices stay several children.
/// `form_func` is a function, with parameters if need be. Throws Error("userimport", "key_missed", ...) for an element
/// without its key.
void Detalize(const std::string& url, const std::string& auth_id, const std::string& form_func,
              const std::string& key_field, const axo_xml::XPath& elems);

/// The key by which its panel knows a listed element: the attribute `orig` of that child, else its text.
std::string KeyOf(const axo_xml::XmlNode& elem, const std::string& key_field);

/// Copies what children hold into parameters of a local call: not the empty ones, those of the comma-separated list,
/// and never one that says who calls what. Of children with one name the last one counts, or all with `append`, joined
/// by commas.
void FillParamsMap(const axo_xml::XmlNode& element, StringMap& params, const std::string& excluded, bool append);

/// A database login's rights and addresses, from a form or an archive of the previous version.
StringMap OldLoginRights(const axo_xml::XmlNode& login);
/// Whether MySQL made it before version 4.1. No program can log in by such a one any more.
bool IsOldSqlHash(const std::string& hash);

/// Twelve hexadecimal digits, for accounts whose password doesn't come along.
std::string NewPassword();

}  // namespace userimport
