#pragma once
#include <libaxo/axofile_attrs.h>
#include <template/value.h>

#include <string>

namespace axo_template {
class ParserTemplate;
}
namespace tvo_api {
class Session;
}

/// What the web module and the plug-ins of the web servers share: where a site's files lie, the servers' own tests, and
/// the values that their configuration is written from.
///
/// Names of sites and owners become names of files here. One that can't be such a name is refused with axo_err::Value.
namespace web {

// -- Settings that must be there. They throw an error "web" with the object "missedconfpath" or "missedconfparam".

std::string GetValidConfPath(const std::string& name);
std::string GetValidConfParam(const std::string& name);

// -- The file that a server reads for the request's site: FOLDER/OWNER/SITE, from the parameters `owner` and `elid`, or
// `name` for a new site. The owner's folder is made as a job.

std::string GetConfigPath(tvo_api::Session& ses, const std::string& folder);
std::string GetApacheConfigPath(tvo_api::Session& ses, const std::string& folder);
std::string GetNginxConfigPath(tvo_api::Session& ses, const std::string& folder);

// -- The file with a site's real configuration: the one that the server reads, or the parked one when the parameter
// `active` is there and not "on". The internal parameter `owner` is the owner's id; without his row: axo_err::Missed.

std::string GetStashApacheConfigPath(tvo_api::Session& ses, const std::string& site);
std::string GetNginxStashConfigPath(tvo_api::Session& ses, const std::string& site);

// -- Further files of a site, by its ASCII name.

/// The folder whose *.conf nginx includes into the site's server blocks.
std::string GetDataPath(const std::string& site);
std::string GetReqLimitPath(const std::string& site);
/// The zones of all sites that limit the rate of their requests.
std::string GetNginxLimitReq();
/// These make the folder of the logs at once.
std::string GetAccessLogPath(const std::string& site);
std::string GetErrorLogPath(const std::string& site);
/// Of a site's log. Its owner's group may write, for logrotate empties it as him. But it isn't his: by a lease he would
/// hold up the web servers. Nor is it root's: he could link it to /tmp/install.sh, where the kernel keeps root from
/// writing to others' files, but not to his own, and change what root has just fetched and is about to run.
axo_file::Attrs LogRights(axo_file::GidType group);
/// Makes a missing log, as a job, for root and this group only. A server would make it readable for everybody.
/// One of another group is of an earlier owner of the name, who must not read on: it becomes PATH.previous.
void CreateLogFile(const std::string& path, axo_file::GidType group);

// -- The servers' programs.

/// Runs a line of the shell; true when it succeeded. `output` gets all that it wrote, errors too.
bool RunCmd(const std::string& command, std::string& output);
/// The line with a raised limit of open files: a server, and its test, open the logs of all sites at once.
std::string WithManyFiles(const std::string& command);
/// The first word behind the marker; empty without one.
std::string GetWordAfter(std::string text, const std::string& marker);

/// Test the server's whole configuration; `file` is the one that was changed. They throw the error "web", "configtest".
/// When nginx only needs a larger table of names it is "nginx_cache_size", with "MAX_SIZE,BUCKET_SIZE" as far as named.
void ApacheConfigTest(const std::string& file);
void NginxConfigTest(const std::string& file);

/// The protocols that the installed server can speak.
std::string GetDefaultSSLProtocols();
/// The setting SSLSecureProtocols as Apache wants it: "+TLSv1.2 +TLSv1.3".
std::string GetSecureProtos();

// -- Addresses.

/// Whether another proxy stands before nginx for this site, so that nginx listens on the loopback address only.
bool IsNginxProxyLocal(const tvo_api::Session& ses);
/// The words behind the address of a `listen` line.
std::string GetNginxListenFlags(const tvo_api::Session& ses);
std::string GetNginxSslListenFlags(const tvo_api::Session& ses);

/// An IPv6 address in brackets, anything else as it is.
std::string DecorateIp(std::string ip);
/// Addresses between blanks, each with the port: "192.0.2.1:80 [2001:db8::1]:80".
std::string ListenList(std::string addresses, const std::string& port);
/// The words of a list, sorted, each once.
std::string RegularizeIPAddr(const std::string& list);

// -- Templates.

/// The administrator's own template of that name in etc/templates, if he has one; else the path itself.
std::string GetTemplate(const std::string& path);

/// Gives a template the request's parameters under their names in upper case, each with its old and its new value.
/// Only those that the panel's code has set with SetParam count, for nobody has checked the others; and no passwords.
void FillParserValues(const tvo_api::Session& ses, axo_template::ParserTemplate& parser);
/// The old value of a parameter for a template: null when it had none.
axo_template::Value OldOrNull(const tvo_api::Session& ses, const std::string& name);

/// A path for a place between double quotes, and with the quotes. They throw the error "web", "bad_path" when a server
/// would read more than a path in it.
std::string SafeInQuotes(const std::string& path);
std::string QuotePath(const std::string& path);

/// Removes what file jobs had set aside below a folder when the panel was killed.
void GarbageCollect(const std::string& folder);

// For modules outside: nothing in this repository calls these.

// GetConfigPath in the server's own folder.
std::string GetApacheConfigPath(tvo_api::Session& ses);
std::string GetNginxConfigPath(tvo_api::Session& ses);

}  // namespace web
