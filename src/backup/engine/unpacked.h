#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <functional>
#include <string>

namespace backup_engine {

/// For a folder into which somebody's archive was unpacked: removes devices, pipes, sockets and, if wanted, links, and
/// takes the rights away that a file gives beyond those of its user.
void KeepPlain(const std::string& folder, bool links);

/// Makes a customer the owner of all links in such a folder. An archive can hold some that its listing doesn't name, and
/// where only links of a file's owner lead on, the web server would follow those that stay root's.
void GiveLinks(const std::string& folder, const std::string& owner);

/// A folder below such a one. Empty when it is missing, or lies behind a link: whoever made the archive chose where
/// that leads.
axo_file::safe::Folder FolderBelow(const axo_file::safe::Folder& top, const std::string& path);

/// What stands between the slashes.
StringList PathNames(const std::string& path);

/// A folder anywhere on the server. Customers' homes are among them, so of all links on the way only root's own lead
/// on: another one throws axo_err::Access. What is missing comes from `make`, which knows how many names follow;
/// without it there is no such folder, and the result is empty.
axo_file::safe::Folder OpenAnywhere(
    const std::string& path,
    const std::function<axo_file::safe::Folder(const axo_file::safe::Folder& at, const std::string& name,
                                               std::size_t left)>& make = {});

/// Moves a file, link or folder to where something else may stand, which goes once the new one is whole there. False
/// when nobody can replace that: an administrator has locked it against changes, the server swaps to it, or something
/// is mounted there.
bool MoveInto(const axo_file::safe::Folder& from, const std::string& name, const axo_file::safe::Folder& to,
              const std::string& newname);

/// Moves all that is in a folder into another one. Folders fill up those that are there and give them their rights,
/// anything else replaces what is in the way; no link is followed. `path` is where the folder lay in the archive: those
/// in `unlisted` give no rights. What nobody can replace joins `standing`.
void MoveOver(const axo_file::safe::Folder& from, const axo_file::safe::Folder& to, StringList& standing,
              const StringSet& unlisted = {}, const std::string& path = {});

}  // namespace backup_engine
