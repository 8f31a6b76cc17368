#pragma once
#include <libaxo/db/table.h>

#include <string>

/// What the panel knows of web sites. A site is named everywhere by its domain in ASCII form. Other modules read these
/// tables with SQL: names and meanings of the columns stay.
namespace tvopriv_action_webdomain {

/// The table "webdomain": the sites. What belongs to a site in the other tables goes with its row.
class Domain : public axo_db::IdTable {
 public:
  Domain();
  /// Administrators reach every site, a hosting user his own, a reseller none.
  bool CheckAccess(int level, const std::string& user_id) override;

  axo_db::IDNField Name;
  axo_db::StringField DocRoot;  // absolute, inside the owner's home
  axo_db::StringField Email;
  axo_db::StringField Charset;
  axo_db::StringField DirIndex;
  axo_db::BoolField Secure;
  axo_db::IntField SslPort;
  axo_db::StringField SslCert;        // the name of one of the owner's certificates
  axo_db::StringField AutoSubdomain;  // "off", "autosubdomain_dir" or "autosubdomain_subdir"
  axo_db::BoolField Php;
  axo_db::StringField PhpMode;
  axo_db::BoolField Cgi;
  axo_db::StringField CgiExt;
  axo_db::BoolField Active;
  axo_db::BoolField IntSuspend;  // suspended by the panel, with its owner: only then it is resumed with him
  axo_db::ReferenceField User;
  axo_db::BoolField DroppedDown;  // taken out of the web servers by a reconfiguration, and not put back yet
  axo_db::BoolField LogAccess;
  axo_db::BoolField LogError;
  axo_db::StringField RotationPeriod;
  axo_db::IntField RotationSize;
  axo_db::IntField RotationCount;
  axo_db::StringField Analyzer;
  axo_db::StringField AnalyzerPeriod;
  axo_db::StringField AnalyzerLang;
  axo_db::BoolField Foreground;  // answers for unknown names on its addresses
  axo_db::BoolField RedirectHttp;
  axo_db::StringField PhpCgiVersion;
  axo_db::BoolField Hsts;
  axo_db::BoolField Ssi;
  axo_db::BoolField SrvGzip;
  axo_db::IntField GzipLevel;
  axo_db::BoolField SrvCache;
  axo_db::IntField ExpirePeriod;
  axo_db::StringField ExpireTimes;  // the unit of the period
  axo_db::BoolField DdosShield;
  axo_db::IntField NginxLimitRequest;
  axo_db::IntField NginxBurstRequest;
  axo_db::BoolField ApacheUsed;
  axo_db::BoolField BaseDir;
};

/// "webdomain_ipaddr": the addresses on which a site answers.
class IPAddr : public axo_db::IdTable {
 public:
  IPAddr();
  /// Finds the address of any site.
  bool FindByIp(const std::string& ip);

  axo_db::StringField Value;
  axo_db::ReferenceField WebDomain;
};

/// "webdomain_alias": the names of a site, its own among them.
class Alias : public axo_db::IdTable {
 public:
  Alias();
  void New() override;

  axo_db::IDNField Name;
  axo_db::ReferenceField WebDomain;
};

/// "webdomain_error": the page that a site shows for a status code.
class Error : public axo_db::IdTable {
 public:
  Error();

  axo_db::IntField Code;
  axo_db::StringField Uri;
  axo_db::ReferenceField WebDomain;
};

/// "webdomain_redirect".
class Redirect : public axo_db::IdTable {
 public:
  Redirect();

  axo_db::IntField Status;
  axo_db::StringField Path;
  axo_db::StringField Url;
  axo_db::ReferenceField WebDomain;
};

/// "webdomain_access_dir": the folders of a site that ask for a password.
class AccessDir : public axo_db::IdTable {
 public:
  AccessDir();

  axo_db::StringField Path;
  axo_db::ReferenceField WebDomain;
};

/// "webdomain_access_users": who may enter such a folder.
class AccessUsers : public axo_db::IdTable {
 public:
  AccessUsers();

  axo_db::StringField Name;
  axo_db::ReferenceField Dir;
  axo_db::StringField Passwd;  // always NULL: only the hash is kept
  axo_db::StringField PwHash;
  axo_db::BoolField Active;
};

/// Makes the seven tables known to the panel's database.
void RegisterTables();

}  // namespace tvopriv_action_webdomain
