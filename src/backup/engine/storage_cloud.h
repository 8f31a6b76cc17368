#pragma once
#include <backup/engine/storage_base.h>
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axorpc_yandex.h>

#include <memory>
#include <string>

/// Archives in a customer's account with a provider. He enters the code of the provider's consent page once; what is
/// kept is the token that it was good for.
namespace backup_engine::storage {

template <class Client>
class CloudStorage : public ServerStorage {
 public:
  using ServerStorage::ServerStorage;
  /// Puts the token in the code's place. Throws axo_err::Value for a code that the provider refuses.
  bool Init(StringMap& params) override;
  std::string Put(const std::string& source, const std::string& destination) override;
  void List(const std::string& path, StringList& names) override;
  std::string Destination() const override { return {}; }

  /// Whether the panel is registered with the provider and has the page that shows his codes. Otherwise none is good.
  static bool IsRegistered();

  // For modules outside: nothing in this repository calls these.

  std::shared_ptr<Client> MakeServer();

 protected:
  backup2::StoragePtr Connect() override;

 private:
  std::string Token() const { return token_.empty() ? params_.at("token") : token_; }

  std::string token_;
  std::shared_ptr<Client> server_;
};
extern template class CloudStorage<axo_rpc::Dropbox>;
extern template class CloudStorage<axo_rpc::Yandex>;

using DropboxStorage = CloudStorage<axo_rpc::Dropbox>;
using YandexStorage = CloudStorage<axo_rpc::Yandex>;

}  // namespace backup_engine::storage
