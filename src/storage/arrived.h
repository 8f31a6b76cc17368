#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <map>
#include <string>

/// What has to be minded when a customer's files come back.
namespace backup2 {

/// Lets a whole home's files be replaced also where their owner has closed a folder to himself, as Drupal does with
/// that of its settings. tar gives it its mode again.
void OpenFolders(const std::string& user, const std::string& home);
/// Only these, by their paths in the folder.
void OpenFolders(const std::string& user, const std::string& folder, const StringSet& closed);

/// Removes files that have come only in part, as their owner: the next time they would pass for his own. The paths are
/// relative to the folder.
void RemoveCut(const std::string& user, const std::string& folder, const StringSet& files);

/// Whether the panel makes such a link for a site with automatic subdomains: by it Apache finds that under another of
/// its names. Where a folder comes, tar would unpack it into the site's own.
bool IsNameOfSite(const std::string& link, const std::string& target);

/// Removes those that are folders without files of his, as their owner. The panel makes one for each site, and tar
/// would leave it where a link comes that leads to the site's present version. Those of mailboxes stay: who has moved
/// them to another disk has a link there that may lead nowhere now.
void MakeWay(const std::string& user, const std::string& folder, const StringSet& links);

/// The same for Dovecot's lists of letters that have come out of a backup: new letters get higher numbers than any that
/// came since that was made. Mail programs know those, and would show the old letter in the place of a new one.
void SkipNumbers(const std::string& user, const std::string& folder, const StringSet& lists);
/// Those lists below a folder, as that user finds them; none when somebody has made a million.
StringSet LetterLists(const std::string& user, const std::string& folder, const std::string& name = "dovecot-uidlist");

/// Mail programs show the folders again that have come back with these lists, after their owner had deleted them.
void ShowFolders(const std::string& user, const std::string& folder, const StringSet& lists);

/// PHP forgets the scripts of his that it has compiled. It knows them only by their dates, which intruders set back:
/// what they had written would run on. Nothing where no panel runs sites.
void RenewScripts(const std::string& user);

/// What such a list is called while more comes. Dovecot would give its numbers to letters meanwhile; SkipNumbers puts
/// it in place.
constexpr char WaitingList[] = "dovecot-uidlist.came";

/// The mailboxes in a home. Letters' files get another name when they are read, answered or marked, and what brings
/// them again under the old one would double them.
class Letters {
 public:
  explicit Letters(const std::string& home) : home_(home) {}

  /// Whether that path in the home is a letter's, and it is here by whatever name. Quick for paths of one mailbox after
  /// the other.
  bool Has(const std::string& path);
  /// Whether a backup's file must not come to that path. It is a letter that is here by another name, or of the scripts
  /// that sort a box's letters. These follow the rules in the panel: one that was deleted since would go on unseen, and
  /// perhaps throw new letters away. Or Dovecot has it for a mailbox in use: with older lists it would hide letters
  /// from whoever is reading. It has one answer for each box, whatever comes meanwhile.
  bool Refuse(const std::string& path);

 private:
  bool Stays(const std::string& path);
  /// Its path in the mailbox; empty when it isn't here. If it comes now, it is from then on.
  std::string Find(const std::string& path, bool comes);

  const axo_file::safe::Folder home_;
  std::string box_;
  StringMap names_;                   // of its letters, by what comes before the colon, with their folder
  std::map<std::string, bool> kept_;  // boxes and their folders, and whether what is about their letters stays
};

}  // namespace backup2
