#pragma once
#include <backup_common/convert/converter.h>
#include <backup_common/convert/objects.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <map>
#include <string>
#include <utility>

/// A site as its file in "userdata" tells it.
struct CpanelSite {
  /// An added domain's site stands there as a subdomain of the main one.
  std::string name;
  StringMap settings;
  /// Where its files lie below the home: "/public_html". Empty when they lie elsewhere.
  std::string docroot;
  /// Where they lie here, below the home. Several can share one.
  std::string folder;
};

/// Who may use which databases. Users are known by name and host.
struct DBUserData {
  struct User {
    std::string password;  // a hash as MySQL has them; empty when it is of another kind
    std::map<std::string, StringMap> databases;
  };

  /// Reads a line of "mysql.sql".
  void Read(std::string line);
  /// Begins a grant: the known privileges are off.
  void Init();

  std::map<std::pair<std::string, std::string>, User> users;
  StringMap privileges;  // of the grant that is being read, as the panel's form names them
};

/// Makes a backup of this panel out of a cPanel account's. The steps run in this order, and the files move last.
class CpanelConv : public convert::Converter {
 public:
  using Converter::Converter;

  /// Unpacks the archive and reads what all steps need. With "--get-username" it prints the account's name instead, and
  /// returns false.
  bool Init();
  void ConvertUser();
  void ConvertDns();
  void ConvertDB();
  void ConvertScheduler();
  void ConvertFtpUser();
  void ConvertSSL();
  void ConvertWebDomain();
  void ConvertEmail();
  void Finish();

 private:
  void Extract();
  void ReadAccount();
  void ReadHome();
  void ReadGrants();
  void ReadSites();
  StringMap ReadSettings(const std::string& name) const;
  /// The folder itself where links lead to a site's own one: many lead "public_html" to their program's.
  std::string BehindLinks(const std::string& home, const std::string& docroot) const;
  /// Folders of the home `from` by all their names, with their places in the home `to`.
  StringMap Moved(const std::string& from, const std::string& to) const;
  /// By the subdomains that have their sites.
  StringMap AddedDomains() const;
  std::string Text(const std::string& path) const;
  /// The name that the account has here.
  std::string User() const { return order_.user.empty() ? cp_user_ : order_.user; }
  /// Mail goes by more than its boxes. The report names what has no place here.
  void ReadMailRules();
  void KeepPop3Names() const;
  void AddMailKey(const axo_xml::XmlNode& domain) const;
  void AddZone(const axo_xml::XmlNode& list, const std::string& zone);
  void SortByNeed();

  std::string root_;               // the backup's own folder, below the work folder
  axo_file::safe::Folder backup_;  // the same, opened
  std::string home_;               // the account's files, below the work folder; empty when the backup has none
  StringMap cp_;                   // the account's settings
  std::string cp_user_, old_home_, new_home_;
  bool has_www_ = false;  // as another name of "public_html"
  std::map<std::string, CpanelSite> sites_;
  StringMap docroots_;  // where the files were of a site that moves: the folder that has them now
  DBUserData db_users_;
  StringMap certificates_;  // by their names
  StringMap forwards_;      // by address: those that get its mail too
  StringMap others_;        // by domain: the address, or the domain, that gets its mail to unknown names
  StringSet mail_away_;     // domains whose mail is with a company of its own
  convert::MailPolicies policies_;
  convert::Moves mail_moves_;
};

/// Without blanks around it, and without one pair of quotes.
std::string RemoveQuotes(const std::string& value);
