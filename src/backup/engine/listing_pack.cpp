/*
 * Keeps a pack's files in a temporary folder, and turns them into Base64 text of a tar.gz and
 * back. The constructor unpacks a text into the folder, Append adds to it, and Str packs what lies
 * there at that moment. Copies share the folder, so an Append to one shows in the others.
 */
#include <backup/engine/error.h>
#include <backup/engine/listing_pack.h>
#include <backup/engine/tmpdir.h>
#include <backup/engine/unpacked.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>

namespace backup_engine {

namespace {

std::string InTmp(const char* name) {
  return axo_file::ConcatPath(GetBackupTmpDir(), name);
}

void Tar(const StringVector& argv, const char* fault) {
  axo_proc::Execute tar(argv, axo_proc::Execute::ErrPipe);
  // The error output is read before the result is asked for, and becomes the detail of the
  // exception.
  const std::string errors = tar.Str();
  if (tar.Result() != 0) throw EBackup(fault, errors);
}

}  // namespace

struct ListingPack::Implementation : axo_file::TmpDir {
  Implementation() : TmpDir(InTmp("pack")) {}
};

ListingPack::ListingPack() : files_(std::make_shared<Implementation>()) {}

ListingPack::ListingPack(const std::string& text) : ListingPack() {
  // An empty text gives an empty pack, not an error.
  if (text.empty()) return;
  const axo_file::Tmp archive(InTmp("archive"));
  axo_file::Write(archive.path, str::base64::Decode(text));
  Tar({"tar", "xzf", archive.path, "--no-same-owner", "--no-same-permissions", "-C", files_->path}, "extract_error");
  KeepPlain(files_->path, false);
}

std::string ListingPack::Str() const {
  const axo_file::Tmp archive(InTmp("archive"));
  // Packing "." from inside the folder stores relative names, so the files unpack straight into
  // whatever folder is given.
  Tar({"tar", "czf", archive.path, "-C", files_->path, "."}, "archive_error");
  return str::base64::Encode(axo_file::Read(archive.path));
}

void ListingPack::Append(const std::string& path) {
  axo_file::CopyFile(path, axo_file::ConcatPath(files_->path, axo_file::Name(path)));
}

void ListingPack::Append(const ListingPack& other) {
  axo_file::Copy(other.files_->path, files_->path);
}

// These paths lead into the temporary folder and hold only while some copy of the pack lives.
StringList ListingPack::GetListings() const {
  StringList paths;
  for (axo_file::Dir dir(files_->path); dir.Read();) paths.push_back(dir.FullName());
  return paths;
}

void ListingPack::Extract(const std::string& folder) const {
  axo_file::Copy(files_->path, folder);
}

}  // namespace backup_engine
