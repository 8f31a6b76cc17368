/*
 * Turns the type in a token into a storage, by looking it up in a table of functions that each
 * make one kind.
 */
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axorpc_googledrive.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axorpc_yandex.h>
#include <storage/network/cloud.h>
#include <storage/network/ftp.h>

namespace backup2 {
namespace {

// Gives all kinds the same signature, so that the table can hold plain function pointers.
template <class Kind>
StoragePtr Make(const BackupToken& token) {
  return std::make_shared<Kind>(token);
}

// "s3" and "amazon" make the same kind. A new cloud client also needs its instantiation in
// cloud.cpp.
const std::map<std::string, StoragePtr (*)(const BackupToken&)> kinds = {
    {"ftp", &Make<FtpStorage>},
    {"dropbox", &Make<StorageTemplate<axo_rpc::Dropbox>>},
    {"yandex", &Make<StorageTemplate<axo_rpc::Yandex>>},
    {"googledrive", &Make<StorageTemplate<axo_rpc::GoogleDrive>>},
    {"s3", &Make<StorageTemplate<axo_rpc::S3>>},
    {"amazon", &Make<StorageTemplate<axo_rpc::S3>>},
};

}  // namespace

/// For GetStorage. Sets nothing for a kind that isn't here.
extern "C" void MakeNetworkStorage(const BackupToken& token, StoragePtr& storage) {
  if (const auto kind = kinds.find(token.Type()); kind != kinds.end()) storage = kind->second(token);
}

}  // namespace backup2
