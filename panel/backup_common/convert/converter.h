#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

/// What the converters of other panels' backups share: how they are called, and how a backup of this panel comes out.
/// A reader fills ".system" and "data" in the work folder, and the document that tells what the account has.
namespace convert {

/// What the command line asks for. Paths are absolute.
struct Order {
  std::string archive;
  std::string folder;  // for the new archive: that of the old one unless another was given
  std::string user;    // who gets the backup here
  std::string node, slice, size;  // of a piece, and of the new archive at most
  std::string isolated, info;  // where the listing is expected, and a folder that gets a copy of it
  bool get_username = false, put = false;
  bool same_domain = false;            // not for one who is here and has none of the backup's domains
  bool single = false, admin = false;  // only for Plesk
  std::string as;                      // his name here, where it can't be made of that
};

/// `panel` is "Plesk" or "cPanel". Throws axo_args::Args::UsageError.
Order ReadOrder(const std::string& panel, int argc, const char* const* argv);

/// Files to be moved, from and to a path below the work folder.
using Moves = std::vector<std::pair<std::string, std::string>>;

class Converter {
 public:
  explicit Converter(Order order);

  /// Moves a file, link or folder inside the work folder; what is missing above the new place is made. Throws when a
  /// link would lead out of the work folder, and when a full folder is in the way. Attributes are for the folder alone.
  void SafeMove(const std::string& from, const std::string& to, const axo_file::Attrs* attrs = nullptr) const;
  /// One that fails is missing in the backup, and the next one follows. `kind` is for the log.
  void MoveFiles(const Moves& moves, const std::string& kind, const axo_file::Attrs* attrs = nullptr) const;
  /// The same for mailboxes. Mail programs find their folders by the names that they had there.
  void MoveMail(const Moves& boxes) const;

 protected:
  std::string InWork(const std::string& path) const { return axo_file::ConcatPath(tmp_dir_.path, path); }

  /// Begins the document, and makes the folder ".system". The caller adds to the returned element what he knows of the
  /// panel that made the backup.
  axo_xml::XmlNode BeginMetadata(const std::string& panel);
  /// The document's list of that name, which is made when it isn't there.
  axo_xml::XmlNode List(const std::string& name) const;
  /// Adds an address of the old server. The restore puts one of this server in its place wherever it stands.
  void AddAddress(const std::string& ip) const;
  /// What the account has it may have here: some doesn't count there, or is older than a smaller plan. To be called
  /// when all files are in "data".
  void SaveMetadata() const;
  /// The restore's report will name it. `kind` is that of the panel's list, or "file".
  void Missing(const std::string& kind, const std::string& name) const;

  /// The old server's home, and its files below the work folder.
  struct OldFiles {
    std::string name, place;
  };
  /// Whether a site stays where it is, as its scripts call for files beside its folder: those of Laravel and Symfony
  /// do. Web servers get in there then. `home` holds the files below the work folder, and `root` is the site's own
  /// folder in it.
  bool StaysThere(const std::string& home, const std::string& root);
  /// Protects the site's folders that a ".htaccess" has closed, with those who may enter, and marks a site whose own
  /// one has PHP run in ".html" pages. To be called before the files move. `root` is the site's own folder below the
  /// home, and `roots` are those of all sites that move.
  void CloseFolders(const axo_xml::XmlNode& site, const OldFiles& home, const std::string& root,
                    const StringMap& roots);

  /// Passwords of those database accounts, which the archive has in no form that helps: the programs that log in by
  /// them name them in their settings. `roots` are the sites' folders below the home.
  StringMap FindPasswords(const std::string& home, const StringSet& roots, const StringSet& accounts) const;
  /// Those of the names that stand in the settings of the program in that folder.
  StringSet NamedBy(const std::string& root, const StringSet& names) const;

  /// What links, and the files that Apache and PHP read as settings, say of paths is true afterwards. To be called
  /// after those above, and once. `folders` are the old places of what has moved, with the new ones.
  void MovePaths(const std::string& home, const StringMap& folders) const;

  /// Leads from where the sites' folders stood in the home to where they are: FTP programs go on sending there, and
  /// scripts beside the sites look there for them. What stands there in the user's `home` stays: another account's
  /// site may have come to him before. To be called when all files are in "data".
  void LinkFormerPlaces(const StringMap& folders, const std::string& home) const;

  /// Where the files of a user of this panel lie.
  static std::string HomeOf(const std::string& user);

  /// Packs ".system" and "data" into one archive, or with "--put" stores it as the custom backup of the user `name`.
  void CreateArchive(const std::string& name) const;

  const Order order_;
  const axo_file::TmpDir tmp_dir_;  // the work folder, beside the archive
  const axo_file::safe::Folder work_;
  axo_xml::Xml metadata_;
  axo_xml::XmlNode meta_root_;

 private:
  /// What a ".htaccess" says of those who may enter.
  struct Rules {
    bool closed = false;             // the whole folder, but for a log-in
    bool denied = false;             // the whole folder, to everybody
    bool opens = false;              // to others than the folder above
    bool stops_scripts = false;      // which visitors may have sent
    bool turns_php_off = false;      // for them
    bool for_some_requests = false;  // only, some of them
    std::string passwords;           // a path of the old server
    StringSet allowed;               // names, or "valid-user"
  };
  Rules TakeRules(const std::string& folder);
  /// What stands in a site's folder, whose files begin at `place`.
  struct Closed {
    std::vector<std::pair<std::string, Rules>> folders;  // by their paths below it
    bool whole = false;                                  // else a link in there leads elsewhere
    bool has_cgi = false;                                // programs
  };
  void FindRules(const OldFiles& home, const std::string& root, const StringMap& roots, Closed& found);
  void Close(const axo_xml::XmlNode& site, const OldFiles& home, const std::string& path, const Rules& rules);

  void Pack(const std::string& archive, const StringVector& options, const std::string& trouble) const;
  void Put(const std::string& name, const std::string& date) const;

  bool ReachesOut(const std::string& folder) const;
  /// Scripts that begin with "<?" alone go on running, as on the old server. Else visitors would read them here, with
  /// the passwords that stand in them.
  void KeepShortTags(const std::string& root) const;

  std::map<std::string, bool> stays_;    // by the site's folder, which thousands can share
  std::map<std::string, Rules> rules_;   // that were taken, by folder
  std::map<std::string, Closed> found_;  // by the site's folder
};

}  // namespace convert
