#pragma once
#include <libaxo/axoproc.h>

#include <cstdint>
#include <string>

namespace backup2 {

/// An openssl that encrypts or decrypts a piece of an archive:
///
///   backup2::Cipher(backup2::Cipher::Encrypt, password, piece, "piece.aes").Finish();
///
/// Encrypted pieces are what `openssl enc -aes-256-cbc` writes, so they can be read without this panel.
class Cipher {
 public:
  enum Way { Encrypt, Decrypt };

  /// An empty path leaves that end to the caller, who redirects it or asks for a pipe with the flags of
  /// axo_proc::Execute. A file to write must be there already, as a temporary one is.
  Cipher(Way way, const std::string& password, const std::string& from, const std::string& to, int flags = 0);

  axo_proc::Execute process;

  /// How many bytes Encrypt makes of so many.
  static std::int64_t Size(std::int64_t plain) { return plain / 16 * 16 + 32; }

  /// Waits for the end. Throws std::runtime_error "Fail to encode" or "Fail to decode" unless all was read and written.
  /// A wrong password may pass: about one in a hundred.
  void Finish();

 private:
  Way way_;
  ResHandle source_;
};

}  // namespace backup2
