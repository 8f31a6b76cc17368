#pragma once
#include <libaxo/axorpc.h>

#include <string>
#include <vector>

namespace axo_rpc {

/// Files of a Yandex Disk account. A leading slash of a path means nothing.
///
/// Failures throw an axo_err::Error of type "yandex", "yandex_storage" or "unauthorized", and Fail. One thread at a
/// time.
class Yandex {
 public:
  /// The text that GetToken gives.
  explicit Yandex(const std::string& token);
  /// What a code of the provider's consent page is good for; empty when the provider refuses it.
  static std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret);
  std::string token() const { return token_; }
  void DropToken() {}

  /// Adds the names in a folder.
  void List(const std::string& path, std::vector<std::string>& names);
  /// A refused download writes nothing into the stream.
  void Get(const std::string& path, std::ostream& out);
  /// 200 when it is stored, 507 when the provider has no room, else the provider's status. Makes missing folders.
  int Put(const std::string& path, std::istream& in, const std::string& = {});
  /// These three only log what the provider refuses.
  void Delete(const std::string& path);
  void RmDir(const std::string& path);
  void MkPath(const std::string& path);
  /// Whether a file is there and not empty. Makes the folders that it would need.
  bool CheckFile(const std::string& path);

 private:
  HttpQuery Query() const;

  HttpQuery query_;
  std::string token_;
};

}  // namespace axo_rpc
