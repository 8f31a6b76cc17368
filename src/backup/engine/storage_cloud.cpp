#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/storage_cloud.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <fstream>
#include <sstream>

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
  if (!server_) server_ = std::make_shared<Client>(token_.empty() ? params_.at("token") : token_);
  return server_;
}

template <class Client>
std::string CloudStorage<Client>::Put(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Put", source.c_str(), destination.c_str());
  CheckSource(source);
  const auto [dir, file] = FtpDirName(destination);
  const std::string remote = str::Append(dir, file.empty() ? axo_file::Name(source) : file, "/");
  std::ifstream in(source);
  if (!in) throw axo_file::Fail("open_r", source);
  std::istringstream zeros(std::string(axo_file::Info(source).Size() ? 0 : Provider<Client>::empty_size, '\0'));
  std::istream& data = zeros.str().empty() ? static_cast<std::istream&>(in) : zeros;
  if (MakeServer()->Put(remote, data) / 100 != 2) throw EBackup("file_was_not_put", remote);
  return remote;
}

template <class Client>
std::string CloudStorage<Client>::Get(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Get", source.c_str(), destination.c_str());
  const std::string file = FtpDirName(source).file;
  if (file.empty()) throw EBackup("get_directory", source);
  const std::string target = LocalTarget(destination, file);
  std::ofstream out(target);
  MakeServer()->Get(source, out);
  out.close();
  if (!out) throw axo_file::Fail("write", target);
  return target;
}

template <class Client>
void CloudStorage<Client>::Delete(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s del = %s", "Delete", path.c_str());
  if (this->IsWhole(path)) return;
  MakeServer()->Delete(path);
  // The client only logs a refusal. Whoever forgets the backup then leaves a customer's data there for ever.
  if (IsThere(path, [this](const std::string& folder, StringList& names) { List(folder, names); }))
    throw EBackup("file_was_not_deleted", path);
}

template <class Client>
void CloudStorage<Client>::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  StringVector found;
  MakeServer()->List(path, found);
  names.insert(names.end(), found.begin(), found.end());
}

template class CloudStorage<axo_rpc::Dropbox>;
template class CloudStorage<axo_rpc::Yandex>;

}  // namespace backup_engine::storage
