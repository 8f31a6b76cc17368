/*
 * Keeps archives in a Dropbox or Yandex account, on top of the transfers that ServerStorage does.
 * Init trades the consent code for a token and writes it into the settings. Connect and MakeServer
 * build their clients from that token, held in token_ after such a trade and otherwise taken from
 * params_. Provider gathers what differs: setting names, the size for empty files and the way to a
 * token fetched earlier.
 */
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/storage_cloud.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <storage/network/cloud.h>

#include <algorithm>

namespace backup_engine::storage {

namespace {

const axo_log::Module logger("backup", "backup");

// What the providers differ in.
template <class Client>
struct Provider;

template <>
struct Provider<axo_rpc::Dropbox> {
  static constexpr const char *id = "BackupDropboxAppKey", *secret = "BackupDropboxAppSecret";
  static constexpr std::size_t empty_size = 0;
  static std::string HandedOver(const std::string&) { return {}; }  // the client itself looks for it
};

template <>
struct Provider<axo_rpc::Yandex> {
  static constexpr const char *id = "BackupYandexClientId", *secret = "BackupYandexClientSecret";
  // An empty file there counts as one that didn't arrive.
  static constexpr std::size_t empty_size = 1 << 20;

  // A code is good for one token. The storage's test has kept it for the form that is sent after it.
  static std::string HandedOver(const std::string& code) {
    const std::string path = "tmp/yandex_" + code;
    // A slash would let the code lead to another folder than tmp, so no file is looked for then.
    if (code.find('/') != std::string::npos || !axo_file::Exists(path)) return {};
    const std::string token = axo_file::Read(path);
    axo_file::RemoveFile(path);
    return token;
  }
};

}  // namespace

template <class Client>
bool CloudStorage<Client>::Init(StringMap& params) {
  const auto code = params.find("code");
  if (code == params.end()) return false;
  if (code->second.empty()) {
    // An empty code is fine as long as a token is kept: the settings stay as they are.
    if (const auto token = params.find("token"); token == params.end() || token->second.empty())
      throw axo_err::Value("code", "", "empty", "");
    return false;
  }
  using Its = Provider<Client>;
  token_ = Its::HandedOver(code->second);
  if (token_.empty())
    token_ = Client::GetToken(code->second, GetConfigureOption(Its::id), GetConfigureOption(Its::secret));
  if (token_.empty()) throw axo_err::Value("code", "");
  params.erase(code);
  // params is the caller's map, while params_ still holds what the constructor got; token_ carries
  // the new token for this object.
  params["token"] = token_;
  return true;
}

template <class Client>
bool CloudStorage<Client>::IsRegistered() {
  using Its = Provider<Client>;
  const auto needed = {Its::id, Its::secret, "BackupOAuthCodeUrl", "BackupOAuthRedirect"};
  return std::ranges::none_of(needed, [](const char* setting) { return GetConfigureOption(setting).empty(); });
}

template <class Client>
std::shared_ptr<Client> CloudStorage<Client>::MakeServer() {
  if (!server_) server_ = std::make_shared<Client>(Token());
  return server_;
}

template <class Client>
backup2::StoragePtr CloudStorage<Client>::Connect() {
  return std::make_shared<backup2::StorageTemplate<Client>>(backup2::BackupToken({}).SetParam("token", Token()));
}

template <class Client>
std::string CloudStorage<Client>::Put(const std::string& source, const std::string& destination) {
  CheckSource(source);
  // With empty_size 0 a file goes up as it is. For Yandex one of 0 bytes is replaced by 1 << 20 =
  // 1048576 bytes.
  if (!Provider<Client>::empty_size || axo_file::Info(source).Size()) return ServerStorage::Put(source, destination);
  const axo_file::Tmp zeros(source);
  axo_file::Truncate(zeros.path, Provider<Client>::empty_size);
  const bool is_folder = FtpDirName(destination).file.empty();
  // The upload reads from the temporary path, so for a folder the source's own name is spelled
  // out; otherwise the archive would be kept under the temporary one.
  return ServerStorage::Put(zeros.path, is_folder ? destination + "/" + axo_file::Name(source) : destination);
}

template <class Client>
void CloudStorage<Client>::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  this->Server().List(names, path);
}

template class CloudStorage<axo_rpc::Dropbox>;
template class CloudStorage<axo_rpc::Yandex>;

}  // namespace backup_engine::storage
