/*
 * Keeps backups in a cloud service by passing the storage calls on to the client T, as a rule with
 * root_ before the path. Uploads are judged by the HTTP status that the client returns. Deletions
 * of files and folders both go through Remove, which asks IsGone for the outcome instead of
 * relying on the client. The templates are defined here, so the list of instantiations at the end
 * decides which clients can be used.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axorpc_googledrive.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axorpc_yandex.h>
#include <storage/network/cloud.h>
#include <storage/network/gone.h>

#include <algorithm>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

// What the services answer to an upload.
constexpr int Unauthorized = 401, Full = 507;

template <class T>
StringVector Names(T& client, const std::string& folder) {
  StringVector names;
  client.List(axo_file::ConcatPath("/", folder), names);
  return names;
}

/// Some services take it for an error that there is nothing to delete, and some clients only log a refusal. Whoever
/// believed it would forget files that stay for ever.
template <class T>
void Remove(T& client, void (T::*remove)(const std::string&), const std::string& path) {
  const auto is_gone = [&] {
    return IsGone([&](const std::string& folder) { return Names(client, folder); }, axo_file::GoodPath(path));
  };
  try {
    (client.*remove)(path);
  } catch (const std::exception&) {
    // IsGone deals with the exceptions of its own listings, so this passes on the client's error
    // from the deletion.
    if (!is_gone()) throw;
    return;
  }
  if (!is_gone()) throw axo_err::Error("storage", "delete", path);
}

}  // namespace

template <class T>
StorageTemplate<T>::StorageTemplate(const BackupToken& token)
    : Storage(token), client_(token.GetParam("token")), root_(token.GetParam("path")) {}

template <class T>
void StorageTemplate<T>::DropToken() {
  client_.DropToken();
}

template <class T>
void StorageTemplate<T>::GetArch(const std::string& name, std::ostream& out) {
  client_.Get(axo_file::ConcatPath(root_, name), out);
}

// False means only that the storage is full, so that a caller can tell this from a failure. 201
// gives true, 507 false, and 401 and 404 throw.
template <class T>
bool StorageTemplate<T>::PutArch(const std::string& name, std::istream& in) {
  const int status = client_.Put(axo_file::ConcatPath(root_, name), in, "");
  if (status == Unauthorized) throw axo_err::Error("unauthorized", "storage", "Authorization error");
  // A client gives back what it doesn't know.
  if (status != Full && status / 100 != 2) throw axo_err::Error("storage", "put", std::to_string(status));
  return status != Full;
}

template <class T>
void StorageTemplate<T>::Delete(const std::string& name) {
  Remove(client_, &T::Delete, axo_file::ConcatPath(root_, name));
}

// Adds to the list without emptying it first.
template <class T>
void StorageTemplate<T>::List(StringList& list, const std::string& dir) {
  const StringVector names = Names(client_, axo_file::ConcatPath(root_, dir));
  std::copy_if(names.begin(), names.end(), std::back_inserter(list), IsSafeName);
}

// The path goes to the client as it is, without root_.
template <class T>
void StorageTemplate<T>::RealMkDir(const std::string& path) {
  client_.MkPath(path);
}

// Deletes the folder, then the one above if that is empty now. A path for which FolderAbove gives
// nothing is left alone.
template <class T>
void StorageTemplate<T>::RmDir(const std::string& path) {
  const auto parent = FolderAbove(path);
  if (!parent) return;
  const std::string folder = axo_file::ConcatPath(root_, path);
  Remove(client_, &T::RmDir, folder + "/");
  const std::string above = axo_file::ConcatPath(root_, *parent);
  // The folder asked for is gone by now, so a failure from here on is only logged. The listing
  // comes first because services such as Dropbox delete a folder with all that is in it.
  try {
    // Also names that List leaves out keep it.
    if (Names(client_, above).empty()) client_.RmDir(above + "/");
  } catch (const std::exception& e) {
    AXO_DEBUG(logger, "'%s' stays: %s", above.c_str(), e.what());
  }
}

// Other sources see only the declarations in the header: a client without a line here has no code
// to link with.
template class StorageTemplate<axo_rpc::Dropbox>;
template class StorageTemplate<axo_rpc::Yandex>;
template class StorageTemplate<axo_rpc::GoogleDrive>;
template class StorageTemplate<axo_rpc::S3>;

}  // namespace backup2
