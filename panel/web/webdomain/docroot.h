#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <web/webdomain/action_webdomain.h>

#include <string>

/// A site's folder in its owner's home. Every change is a job, and none replaces anything of the owner's.
namespace tvopriv_action_webdomain {

/// For a file of that user and his group.
axo_file::Attrs OwnedBy(const UserCursor& owner, int mode = -1);

/// The name itself, or one with some letters behind it that nothing has.
std::string FreeName(const axo_file::safe::Folder& folder, const std::string& wanted);

/// The absolute path for a new site. `home` is relative to the owner's home, and empty for "www/NAME". Throws
/// axo_err::Access when it leads out of there, axo_err::Value when a web server would misread it.
std::string ChooseDocRoot(const UserCursor& owner, const std::string& site, const std::string& home);

/// Opens the site's folder. A missing one is made, with the first page unless `empty`. Throws axo_err::Access when
/// something else stands in its place.
axo_file::safe::Folder ObtainDocRoot(const SiteCursor& site, const UserCursor& owner, bool empty);

/// Removes the first page of a site with which its owner has done nothing yet: it can lie elsewhere then. False for
/// another one, which stays as it is.
bool DropFirstPage(const SiteCursor& site, const UserCursor& owner);

/// Tells the hooks where the statistics lie. When the site gets another analyzer, the reports of the old one are set
/// aside, and come back with it.
void PrepareStatistics(Session& ses, const SiteCursor& site, const UserCursor& owner,
                       const axo_file::safe::Folder& docroot);

/// The folder in which a site's folder lies; empty when there is none.
axo_file::safe::Folder OpenParent(const UserCursor& owner, const std::string& docroot);
/// The links in there that lead to the site's name, such as the one with its name in Unicode.
StringVector NameLinks(const axo_file::safe::Folder& parent, const std::string& site);

/// Removes the site's folder with all in it, and those links.
void RemoveDocRoot(const SiteCursor& site, const UserCursor& owner);

/// After a crash, for a site without a row: removes the folder that ObtainDocRoot had made, unless it holds anything
/// else than the first page. So what RemoveDocRoot was to remove can stay.
void DropUnfinishedDocRoot(const std::string& site, StringMap facts);

}  // namespace tvopriv_action_webdomain
