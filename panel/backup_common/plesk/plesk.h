#pragma once
#include <backup_common/convert/converter.h>
#include <backup_common/convert/objects.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>
#include <vector>

/// A domain of the old panel, with all that belongs to it.
struct PleskDomain {
  axo_xml::XmlNode node;     // "domain" of the dump
  axo_xml::XmlNode account;  // the "client" or "reseller" whose it is, where the dump has him
  std::string folder;        // in the archive: the paths of its contents begin there
  std::string owner;
};

/// Makes a backup of this panel out of Plesk's. All chosen domains become one user's.
class PleskConv : public convert::Converter {
 public:
  using Converter::Converter;

  void Run();

 private:
  // Reading: the archive holds archives.
  std::string GetUserName();
  void Init();
  void JoinParts() const;
  void ReadDump();
  void ReadHeader(const std::string& name);
  void ReadInfo(const std::string& name);
  void ReadDomains(const axo_xml::XmlNode& root);
  axo_xml::Xml Load(const std::string& path) const;
  void Extract(const StringSet& members) const;
  std::string GetRelativeInfoPath(const std::string& path) const;
  std::string ContentPath(const axo_xml::XmlNode& cid) const;
  /// What the element "cid" stands for, unpacked into a folder below the work folder. Empty when it can't be had.
  std::string UnpackContent(const axo_xml::XmlNode& cid);

  // A domain at a time. `site` is the domain itself or another site of its subscription.
  void ConvertUser();
  void ReadSites();
  std::vector<axo_xml::XmlNode> Sites() const;
  static std::vector<axo_xml::XmlNode> Aliases(const axo_xml::XmlNode& site);
  /// Its own, or else the domain's that cover it: a site below can use them there. Each gets a copy, for renewals
  /// differ.
  std::vector<axo_xml::XmlNode> Certificates(const axo_xml::XmlNode& site) const;
  void ConvertDns(const axo_xml::XmlNode& site);
  void ConvertDB(const std::vector<axo_xml::XmlNode>& databases);
  void ConvertScheduler();
  void ConvertFtpUser();
  void ConvertSSL(const axo_xml::XmlNode& site);
  bool HasPhp(const axo_xml::XmlNode& site) const;
  void ConvertWebDomain(const axo_xml::XmlNode& site);
  void ConvertClosedFolders(const axo_xml::XmlNode& site, const axo_xml::XmlNode& made) const;
  void ConvertEmail(const axo_xml::XmlNode& site);
  /// Whether the customer has no other subscription, whose folders would lie among its own.
  bool IsOnly() const;
  void FileOperations();
  /// The subscription's files, unpacked below the work folder. Empty when the archive lacks them.
  std::string UserFiles();
  /// The site's folder below the old home, "/httpdocs".
  std::string RootOf(const axo_xml::XmlNode& site) const;
  /// Where a site's folder lies here, below the home.
  std::string PlaceOf(const std::string& root) const;
  convert::Moves PlanRest(const std::string& from, const std::string& domain);

  /// Whether the site or its mail is switched off by itself. What only rests with its customer wakes with him.
  bool IsSuspended(const axo_xml::XmlNode& node) const;
  std::string CertificateName(const axo_xml::XmlNode& site, const axo_xml::XmlNode& certificate) const;
  std::string OldHome() const;

  /// Empty when the dump has it in another form.
  std::string PlainText(const axo_xml::XmlNode& password) const;
  void AddPasswdParam(const axo_xml::XmlNode& elem, const std::string& name, const axo_xml::XmlNode& password) const;
  /// The same for forms that take a hash too, and learn from "hash" what they get.
  void AddPasswdOrHash(const axo_xml::XmlNode& elem, const axo_xml::XmlNode& password) const;
  bool Allows(const std::string& permission) const;
  std::string ArchiveName() const;

  axo_file::safe::File archive_;
  std::string prefix_;  // of all names in the archive
  axo_xml::Xml header_;
  std::string version_;
  bool unencrypted_dump_ = false;
  std::vector<PleskDomain> domains_;

  std::string user_name_;
  std::string home_;  // his files' new place
  bool name_cut_ = false;
  const PleskDomain* domain_ = nullptr;
  StringVector addresses_;
  StringSet old_addresses_;  // of all domains
  StringMap docroots_;       // of the domain's sites, and what else has moved: the folder that has the files now
  StringSet sites_;          // of the domain, by their names in ASCII
  bool one_stays_ = false;   // of the domain's sites, among its other files
  StringMap passwords_;      // of the domain's databases, where the dump lacks them
  StringMap contents_;       // what was unpacked, and where to
  convert::MailPolicies policies_;
  convert::Moves mail_moves_;
};

/// Elements by the names of those on the way to them.
std::vector<axo_xml::XmlNode> FindAll(const axo_xml::XmlNode& node, const std::string& path);
axo_xml::XmlNode Find(const axo_xml::XmlNode& node, const std::string& path);
/// Of the first one; empty when there is none.
std::string TextOf(const axo_xml::XmlNode& node, const std::string& path);
/// A password as crypt(3) hashes it; empty when the dump has it in another form.
std::string HashOf(const axo_xml::XmlNode& password);
/// Who has switched off the customer, the site or its mail.
StringSet SuspendedBy(const axo_xml::XmlNode& node);
