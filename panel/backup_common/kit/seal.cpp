/*
 * Makes and checks the keyed digests that tie a piece's content to its path in the storage. SealOf
 * hashes the file before encryption and runs path and hash through an HMAC under the archive
 * password. CheckSeal repeats that for a fetched file and looks the result up among the backup's
 * space-separated seals.
 */
#include <backup_common/kit/seal.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/names.h>
#include <storage/token.h>
#include <unistd.h>

#include <stdexcept>

namespace backup2 {
namespace {

std::string Digest(const std::string& path) {
  const axo_file::raw::Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw axo_file::raw::Failed("open", path);
  axo_hash::Hash digest(axo_hash::htSha256);
  std::string block(1 << 17, '\0');
  ssize_t size;
  while ((size = read(file.get(), block.data(), block.size())) > 0)
    digest.Update(block.data(), static_cast<size_t>(size));
  // Zero and a negative size both end the loop; without this test a file read by half would get a
  // digest too.
  if (size < 0) throw axo_file::raw::Failed("read", path);
  return digest;
}

/// USER/DATE/NAME, whatever folder it lies in.
std::string PathOf(const std::string& piece) {
  return GetPath(GetName(BackupToken(""), piece));
}

}  // namespace

std::string SealOf(const BackupToken& token, const std::string& piece, const std::string& file) {
  if (!token.IsEncrypted()) return {};
  const std::string password = str::base64::Decode(token.GetParam("arch_password"));
  return str::hex::Encode(axo_hash::Hmac(axo_hash::htSha256, password, PathOf(piece) + "\n" + Digest(file)));
}

void CheckSeal(const BackupToken& token, const std::string& seals, const std::string& backup, const std::string& piece,
               const std::string& file) {
  if (seals.empty()) return;
  const std::string seal = SealOf(token, piece, file);
  const auto known = str::Split<StringSet>(seals, " ");
  // The seal is empty when the backup has seals but the token isn't encrypted. The folder is
  // compared as well: a piece USER/DATE/NAME must give USER/DATE.
  if (seal.empty() || !known.contains(seal) || axo_file::SplitPath(PathOf(piece)).first != backup)
    throw std::runtime_error("The storage has something else in the place of '" + axo_file::Name(piece) +
                             "', or it is damaged");
}

}  // namespace backup2
