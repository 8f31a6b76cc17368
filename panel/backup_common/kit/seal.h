#pragma once
#include <string>

/// A piece of an encrypted archive has a seal in its backup's side file: it is what this panel has stored under that
/// name. Encryption alone doesn't tell that: who can write where backups are kept can put another archive of the same
/// password in its place, such as one that he has imported, or change parts of it.
namespace backup2 {

class BackupToken;

/// The seal of a piece as it is before it is encrypted, which nobody can make without the archive password. Empty when
/// the token has none. Of the piece's path only the name matters, with ".aes" or without.
std::string SealOf(const BackupToken& token, const std::string& piece, const std::string& file);

/// Throws std::runtime_error unless the decrypted file is that piece, by its path in the storage, and belongs to the
/// backup USER/DATE. `seals` are those of the backup; older backups have none, and nothing can be told of them.
void CheckSeal(const BackupToken& token, const std::string& seals, const std::string& backup, const std::string& piece,
               const std::string& file);

}  // namespace backup2
