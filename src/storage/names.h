#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// How the files of a backup are called. All programs find backups by these names alone: ../README.md shows them.
///
/// Functions that take a name apart want the file's name, not its path, unless they say otherwise.
namespace backup2 {

class BackupToken;

/// The name without the ending of an archive or of one of its pieces. Anything else is an assertion.
std::string StripSliceNumber(const std::string& name);
std::string DarStripSliceNumber(const std::string& name);

/// The date, or "custom".
std::string GetDate(const std::string& name);
/// Whose backup it is. Empty when the name doesn't tell.
std::string GetUserName(std::string name);
/// Whether it is a piece of an encrypted archive.
bool IsEncrypted(const std::string& name);

/// The name of a path, as a storage with this token has it: with or without ".aes".
std::string GetName(const BackupToken& token, const std::string& path);
/// Where a file lies in a storage: USER/DATE/NAME.
std::string GetPath(const std::string& name);
/// The ending of a backup's archives, by what its side file says.
std::string GetExtByInfo(const StringMap& info);

/// All pieces of an archive, from the first, by the path of its last one.
StringVector GetPieces(const std::string& last);

/// A local folder and the path in the storage, with "//" between them, from which the copy utility knows the second.
std::string ConcatPath(const std::string& a, const std::string& b);

/// In ".system", before the name of a database that couldn't be dumped: a file with the reason.
constexpr char Unsaved[] = "unsaved.";

/// The name that an account from elsewhere gets here: what stands before an "@", and at most 32 bytes of it.
std::string TruncateName(const std::string& name);

}  // namespace backup2
