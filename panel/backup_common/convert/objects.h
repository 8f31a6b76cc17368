#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// The elements of a backup's document, in the words of this panel's forms. ../../core/backup/metadata/ sends them to
/// the forms again.
namespace convert {

/// The text as a document can hold it. What isn't in UTF-8 is taken for Latin-1. All functions below do it themselves.
std::string CleanText(const std::string& text);

axo_xml::XmlNode AddParam(const axo_xml::XmlNode& elem, const std::string& name, const std::string& value);
/// Null when the element has none of that name.
axo_xml::XmlNode FindParam(const axo_xml::XmlNode& elem, const std::string& name);
axo_xml::XmlNode AddElem(const axo_xml::XmlNode& list, const std::string& name, const std::string& elid);
axo_xml::XmlNode AddList(const axo_xml::XmlNode& parent, const std::string& name);

/// Puts new folders in place of the old ones wherever a text names them. Of one inside another the inner one counts.
void UpdateDocrootPath(const StringMap& docroots, std::string& text);
/// The same for all of a home. The sites' folders are named below it.
StringMap MovedFolders(const std::string& from, const std::string& to, const StringMap& docroots);
/// The same for commands, which begin in the home: "php public_html/cron.php". Only for what lies in that folder.
StringMap MovedBelow(const std::string& top, const StringMap& docroots);

/// Does so in all of a user's home: in links, and in the files that Apache, PHP and programs read as settings. Without
/// a user these are another panel's, in a closed folder, and get what this server's web servers need, too.
void MovePaths(const axo_file::safe::Folder& home, const StringMap& folders, const std::string& user);
/// Where the files of a backup's user lay; empty for another panel's, whose converter has seen to all that names them.
std::string FormerHome(const axo_xml::Xml& document);

/// Where a path below the home is when those folders in it have moved.
std::string NewPlace(const StringMap& folders, const std::string& path);
/// Whether nobody honest has a folder so deep. Each look into one takes long, and a stranger can pack thousands.
bool IsTooDeep(const std::string& path);

/// Whether a site written for that PHP, such as "ea-php74", may not run with today's.
bool IsOldPhp(const std::string& version);

/// Digits and letters.
std::string GenPasswd(int length);
/// A password that the backup doesn't have. The restore tells the customer to change it.
axo_xml::XmlNode AddGenerated(const axo_xml::XmlNode& elem, const std::string& name, int length);

/// What the account may have. An empty number is no limit.
struct Rights {
  std::string databases, boxes, ftp_users, sites;
  std::string quota;  // MiB
  bool shell = false, ssl = false, cgi = false, php = false;
};
/// The caller adds the password: "passwd", or its hash as "safepasswd".
axo_xml::XmlNode AddUser(const axo_xml::XmlNode& root, const std::string& name, const Rights& rights);

struct Site {
  std::string name;
  std::string aliases, addresses;  // between blanks
  std::string email;
  std::string certificate;  // none: the site has no HTTPS
  bool only_https = false;  // visitors who come without it are sent on
  std::string ssl_port = "443";
  std::string home;  // below the user's home; "www/NAME" when empty
  std::string start_pages = "index.html index.php index.htm index.shtml";
  bool php = false, cgi = false;
};
axo_xml::XmlNode AddSite(const axo_xml::XmlNode& list, const Site& site);

/// A folder of the site, "/PATH" below its own one, that asks for a login. Returns the list for its users; without any
/// it is closed to all. The caller adds to each the password: "passwd", and whether it is a "hash".
axo_xml::XmlNode AddClosedFolder(const axo_xml::XmlNode& site, const std::string& path);
axo_xml::XmlNode AddFolderUser(const axo_xml::XmlNode& users, const std::string& name);

/// With a signing request it is one that waits for its certificate.
struct Certificate {
  std::string name, key, certificate, chain, request;
};
/// `lists` are "sslcert" and "sslcert.csr".
void AddCertificate(const axo_xml::XmlNode& certificates, const axo_xml::XmlNode& requests, const Certificate& given);

/// Has the site's certificate renewed here if it is a free one, which are valid for 90 days at most. The site goes on
/// with the old one until then. `certificates` is the list that it stands in.
void AddRenewal(const axo_xml::XmlNode& certificates, const Site& site, const std::string& certificate);

/// A record as it stands in the old zone. Names may be relative to it, and "@" is the zone.
struct Record {
  std::string name, ttl;
  std::string type;    // upper case
  std::string before;  // the numbers in front of the target, between blanks: priority, weight, port
  std::string target;  // address, name or text
};
/// Zones whose mail is signed. Those records are the panel's own affair.
struct MailPolicies {
  StringSet dkim, dmarc;
};
/// The zone's own record: who answers for it, and how long its records may be kept.
void AddSoa(const axo_xml::XmlNode& list, const std::string& email, const std::string& ttl);
/// Adds the record to the list of its zone, whose element has the domain's "ip" already; not when the panel makes it by
/// itself or doesn't know its type. What only a mail domain makes by itself is marked with the zone's name, "policy".
void AddRecord(const axo_xml::XmlNode& list, const std::string& zone, const Record& record, MailPolicies& policies);

/// Returns the list for its boxes. Mail to unknown names goes to the address `others`, or to the same names of that
/// domain; without one it is refused.
axo_xml::XmlNode AddMailDomain(const axo_xml::XmlNode& list, const std::string& domain, const std::string& address,
                               const MailPolicies& policies, const std::string& others);

struct Mailbox {
  std::string name, domain;
  std::string aliases, forward;  // between blanks
  std::string quota;             // MiB; empty is no limit
  std::string note;
  bool keeps = true;  // else it only forwards
};
/// The caller adds the password: "passwd".
axo_xml::XmlNode AddMailbox(const axo_xml::XmlNode& list, const Mailbox& box);

/// Returns the list for its users.
axo_xml::XmlNode AddDatabase(const axo_xml::XmlNode& list, const std::string& name, const std::string& charset = {});
/// Each privilege that the form has, with that value.
StringMap AllPrivileges(const std::string& granted);
/// `privileges` are "on" or "off" by their names in the form. The caller adds "password".
axo_xml::XmlNode AddDatabaseUser(const axo_xml::XmlNode& users, const std::string& name, const StringMap& privileges,
                                 bool hash);

/// `time` has five fields, or is a word such as "@daily". An empty address: what the job prints is sent to nobody else.
/// Of a `silent` one nobody gets it.
void AddJob(const axo_xml::XmlNode& list, const std::string& time, const std::string& command,
            const std::string& mailto, bool silent = false);

}  // namespace convert
