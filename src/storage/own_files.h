#pragma once
#include <functional>
#include <set>
#include <string>

/// Of the server's own files, those that a restore of all, or of a folder around them, leaves as they are: they only
/// come back when they themselves are chosen. Some are folders. The paths have no slash before them.
namespace backup2 {

using OwnFiles = std::set<std::string, std::less<>>;

/// The administrators' DNS zones, as the panel has them. Chosen like a file, they come back without any.
inline const std::string OwnZones = "zones.xml";

/// Those of another day or machine would take the numbers of its programs and the accounts of newer customers, and the
/// panel makes none whose name is there: nobody else could be restored. So it is with certificates, which come with
/// their owners.
inline const OwnFiles AccountFiles = {"etc/passwd", "etc/shadow", "etc/group", "etc/gshadow", "var/www/httpd-cert"};

/// In the panel's own folder `etc`: the key to the secrets in its databases, which stay, and the list of older backups.
/// While one of those is made it is in there as unfinished, and the next run would delete it. And which services there
/// are, and where: with those of another server or day customers would get what doesn't run here. And who has had which
/// number: the files of those who are gone would be the next one's. And what belongs to its programs: an earlier
/// version's pages and templates don't fit them, and an update would take these for edited ones and leave them.
inline const OwnFiles PanelFiles = {".panvera-backup",
                                    "axolist.conf",
                                    "defaults",
                                    "dist",
                                    "features",
                                    "gid.cache",
                                    "init.d",
                                    "panvera.conf.d",
                                    "panvera.pem",
                                    "templates/default",
                                    "templates/firewall",
                                    "uid.cache",
                                    "xml"};

/// Where the services look for customers' log-ins, sites, jobs, mail domains and zones. Nothing else has the passwords
/// of mailboxes, and newer customers would lose theirs. What names a site or an account that this server doesn't have
/// keeps its service from starting. Zones of another day would lead to addresses that are lost, and with another key
/// the name server takes no orders. Letters that waited then have been delivered since. After the loss of a server
/// another one has other disks and addresses, and wouldn't start again. Nor would programs of an older system run with
/// a newer one's, nor PHP-FPM as an earlier panel started it, and apt has to know which packages are here. With an
/// earlier panel's settings Apache would send the text of the present sites' scripts, and Postfix tell customers where
/// the others' mail is forwarded. What programs keep below /var they go on with: an earlier state costs letters and log
/// lines, PowerDNS its newer keys, and lets in whom a customer has shut out. Nor do the settings come back that name
/// the place of databases, which can have been moved since. What is missing here comes back. A "*" stands for each name
/// that is here.
inline const OwnFiles ServiceTables = {"bin",
                                       "boot",
                                       "dev",
                                       "etc/NetworkManager/system-connections",
                                       "etc/alternatives",
                                       "etc/apache2/conf-available/panvera.conf",
                                       "etc/apache2/conf-enabled/cloudflare_remoteip.conf",
                                       "etc/apache2/ports.conf",
                                       "etc/apache2/vhosts",
                                       "etc/apache2/vhosts-default",
                                       "etc/apache2/webdav",
                                       "etc/apt",
                                       "etc/bind/named.conf.local",
                                       "etc/bind/rndc.key",
                                       "etc/bind/zones",
                                       "etc/clamav/unchecked-domains",
                                       "etc/clamav/unchecked-patterns",
                                       "etc/crypttab",
                                       "etc/default/grub",
                                       "etc/default/grub.d",
                                       "etc/docker",
                                       "etc/dovecot/certs",
                                       "etc/dovecot/dovecot.passwd",
                                       "etc/dovecot/ssl",
                                       "etc/exim4/aliases",
                                       "etc/exim4/domainips",
                                       "etc/exim4/domains",
                                       "etc/exim4/owners",
                                       "etc/exim4/passwd",
                                       "etc/exim4/ssl",
                                       "etc/fstab",
                                       "etc/logrotate.d/web",
                                       "etc/mail/access",
                                       "etc/mail/access.db",
                                       "etc/mail/aliases",
                                       "etc/mail/aliases.db",
                                       "etc/mail/local-host-names",
                                       "etc/mail/owners",
                                       "etc/mail/owners.db",
                                       "etc/mail/senders",
                                       "etc/mail/senders.db",
                                       "etc/mail/virtusertable",
                                       "etc/mail/virtusertable.db",
                                       "etc/my.cnf",
                                       "etc/mysql",
                                       "etc/netplan",
                                       "etc/network/interfaces",
                                       "etc/network/interfaces.d",
                                       "etc/nginx/conf.d/cloudflare.conf",
                                       "etc/nginx/conf.d/panel-host.conf",
                                       "etc/nginx/conf.d/tvolimitreq.conf",
                                       "etc/nginx/vhosts",
                                       "etc/nginx/vhosts-resources",
                                       "etc/opendkim/KeyTable",
                                       "etc/opendkim/SigningTable",
                                       "etc/opendkim/keys",
                                       "etc/php/8.2/fpm/pool.d",
                                       "etc/postfix/domainips",
                                       "etc/postfix/main.cf",
                                       "etc/postfix/master.cf",
                                       "etc/postgresql",
                                       "etc/postgrey/whitelist_recipients",
                                       "etc/powerdns/named.conf",
                                       "etc/powerdns/zones",
                                       "etc/proftpd/ftpd.passwd",
                                       "etc/pure-ftpd/pureftpd.passwd",
                                       "etc/pure-ftpd/pureftpd.pdb",
                                       "etc/resolv.conf",
                                       "etc/systemd/network",
                                       "etc/systemd/system/php8.2-fpm.service.d",
                                       "etc/vsftpd/passwd",
                                       "etc/vsftpd/users",
                                       "etc/webanalyzer.conf.d",
                                       "etc/webanalyzer.d",
                                       "lib",
                                       "lib32",
                                       "lib64",
                                       "libx32",
                                       "proc",
                                       "run",
                                       "sbin",
                                       "sys",
                                       "usr/bin",
                                       "usr/include",
                                       "usr/lib",
                                       "usr/lib32",
                                       "usr/lib64",
                                       "usr/libexec",
                                       "usr/libx32",
                                       "usr/sbin",
                                       "usr/share",
                                       "var/cache/*",
                                       "var/lib/*",
                                       "var/log/*",
                                       "var/mail",
                                       "var/spool",
                                       "var/www/httpd-logs",
                                       "var/www/passwd.dav",
                                       "var/www/php-bin*",
                                       "var/www/php-fpm"};

}  // namespace backup2
