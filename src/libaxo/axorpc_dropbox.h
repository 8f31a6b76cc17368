#pragma once
#include <libaxo/axorpc_json.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace axo_rpc {

/// Files of a Dropbox account. An empty path is the account's root, and a leading slash means nothing.
///
/// Failures throw an axo_err::Error of type "dropbox" or "dropbox_storage", and Fail. One thread at a time.
class Dropbox {
 public:
  /// The text that GetToken gives, or an access token of another origin.
  explicit Dropbox(const std::string& token);
  /// What a code of the provider's consent page is good for; empty when the provider refuses it.
  static std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret);
  std::string token() const { return token_; }
  /// Forgets the access token that belongs to it.
  void DropToken();
  /// Adds what the provider tells about the account.
  void Info(std::map<std::string, std::string>& info);

  /// Adds the names in a folder, or that of a file.
  void List(const std::string& path, std::vector<std::string>& names);
  /// A refused download writes nothing into the stream.
  void Get(const std::string& path, std::ostream& out);
  /// Less than 150 MiB.
  void Put(const std::string& path, const std::string& data, const std::string& = {});
  /// 200, or 507 when the storage is full. What can't be read or sent to its end throws.
  int Put(const std::string& path, std::istream& in, const std::string& = {});
  void Delete(const std::string& path);
  void RmDir(const std::string& path);
  /// Folders come with their files.
  void MkPath(const std::string&) {}

  /// An upload in pieces; the last one stores the file. Offsets are counted from its beginning.
  std::string StartUpload(const std::string& piece);
  void AppendData(const std::string& piece, const std::string& session, std::uint64_t offset);
  int FinishUpload(const std::string& path, const std::string& piece, const std::string& session, std::uint64_t offset);

 private:
  Json::Value Ask(const std::string& what, const Json::Value& arguments);
  /// The same for a request that carries a piece of a file.
  Json::Value Send(const std::string& what, const Json::Value& arguments, const std::string& piece);
  std::string Authorization() const;

  JsonService api_;
  HttpQuery content_;
  std::string token_;
};

}  // namespace axo_rpc
