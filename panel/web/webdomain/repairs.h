#pragma once
#include <web/webdomain/action_webdomain.h>

/// Functions that fit sites to what others have written into files, or are about to.
namespace tvopriv_action_webdomain {

/// "recache.webdomain": adds the names, addresses, error pages, redirects and protected folders that its hooks have
/// found in Apache's files, and that the sites' tables lack. No row is changed or deleted. What a save would refuse is
/// left out: it would fail every later save of its site.
struct ActionRecacheWebdomain : tvo_api::Action {
  ActionRecacheWebdomain() : Action("recache.webdomain", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override;
};

/// "webdomain.diraccess.repair", after an import: each ".htaccess" in the sites of `user` that asks for a password
/// becomes a protected folder with the users of its password file. The file keeps its other rules, and its old text
/// stays beside it. Where nginx serves a site alone, which reads no such file, folders that one closes to everybody are
/// closed to it, too, and without PHP a folder into which one leads all visitors becomes the site's own.
/// `remotehomedir` is where the homes lay on the other server; with `overwrite` users who exist get the file's
/// passwords, and with `unread` sites on Apache stay as they are. But those of `fpm_sites`, which had PHP-FPM where the
/// files come from, keep their readable addresses. With `site` it is only about that one, and with `asked` only about
/// passwords that files ask for since this version of the panel.
struct ActionDirAccessRepair : tvo_api::Action {
  ActionDirAccessRepair();
  void Execute(Session& ses) const override;
};

/// Has that done for a site that isn't on Apache, once the request is through.
void RepairDirAccess(const std::string& site, const UserCursor& owner, bool only_asked = false);

/// Where nginx serves a site alone, it hands out pages and pictures, and without PHP all else, whatever the ".htaccess"
/// says by which a wiki, a shop or a cloud closes its folders to everybody. So no web server gets into them any more;
/// its scripts do. Those that ask for a password become protected folders. With many `sites` it looks at each less
/// often.
void CloseFolders(const std::string& site, const std::string& path, const UserCursor& owner, size_t sites);

/// With PHP-FPM nginx sends readable addresses to the site's index.php, or to that of the folder in which they lie.
/// Apache does so by rules in the root, and an application that was set up on nginx, such as WordPress, has written
/// none: a site that leaves PHP-FPM gets them, also behind others that its owner has written there.
void KeepReadableAddresses(const axo_file::safe::Folder& root, const UserCursor& owner);

/// Replaces a file in a site's folder. Without an undo: such a file does no harm when the request fails, and each
/// change that can be taken back keeps its folder open.
void PutAtOnce(const axo_file::safe::Folder& folder, const std::string& name, const std::string& text,
               const UserCursor& owner, int mode = 0644);

/// "webdomain.firstpage.drop", before files come that replace nothing: they take the place of the first page of a site
/// with which nobody has done anything yet. It then lies in `home`, as a new one would.
struct ActionDropFirstPage : tvo_api::Action {
  ActionDropFirstPage() : Action("webdomain.firstpage.drop", axo_access::AccessUser) {}
  void Execute(Session& ses) const override;
};

/// "webdomain.wake", when all files and databases of `user` have come: from now on his sites answer that were made with
/// `awaits_files`. Half a program would let any visitor set it up anew, and make himself its administrator. Those of
/// one who is suspended wake with him.
struct ActionWake : tvo_api::Action {
  ActionWake() : Action("webdomain.wake", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override;
};

}  // namespace tvopriv_action_webdomain
