#pragma once
#include <libaxo/axorpc.h>

#include <memory>
#include <string>
#include <vector>

namespace axo_rpc {

/// An object storage that speaks the S3 protocol. Folders are only names in it: "a/b" lies in "a", and a folder that
/// MkPath has made is an empty object "a/".
///
/// A leading slash of a path means nothing. What the service refuses throws an axo_err::Error of type "amazon" with its
/// code and message; a server that can't be reached throws Fail. One thread at a time.
class S3 {
 public:
  /// The text that GetToken gives. Asks for the bucket's region, once in a process.
  explicit S3(const std::string& token);
  ~S3();
  S3(S3&&) noexcept;

  /// `model` is "urlpath" when the bucket stands in the address's path and not before its host. An empty service is
  /// Amazon's own.
  static std::string GetToken(const std::string& access_key, const std::string& secret_key, const std::string& bucket,
                              const std::string& model, const std::string& service);
  /// Where its requests go.
  static std::string Address(const std::string& token);
  /// Only the keys and the bucket.
  std::string token() const;
  void DropToken() {}

  /// These two answer "CODE:MESSAGE" when the service refuses, and nothing when it is done, or when the token lacks
  /// what is needed.
  std::string GetBucketsList(std::vector<std::string>& names);
  std::string CreateBucket();
  /// Empty when the service doesn't say.
  std::string BucketLocation();

  /// Adds the names that stand directly in a folder, those of folders too. A file's own path gives nothing.
  void List(const std::string& path, std::vector<std::string>& names);
  /// A refused download writes nothing into the stream.
  void Get(const std::string& path, std::ostream& out);
  void Put(const std::string& path, const std::string& data, const std::string& = {});
  /// Always 200. What can't be read or sent to its end throws, and the object stays as it was.
  int Put(const std::string& path, std::istream& in, const std::string& = {});
  /// These two only log what the service refuses. RmDir removes the files of a folder, not those of its folders.
  void Delete(const std::string& path);
  void RmDir(const std::string& path);
  void MkPath(const std::string& path);
  /// Gives an unfinished upload up, so that nobody pays for its parts.
  void AbortUpload(const std::string& path, const std::string& upload);

  /// Follows the service when it has moved the bucket to another address. Every operation does it by itself.
  void SetRedirect();

 protected:
  struct Client;
  static std::unique_ptr<Client> MakeClient(std::string token);
  explicit S3(std::unique_ptr<Client> client);

 private:
  std::unique_ptr<Client> client_;
};

/// The same at Amazon's own address.
class Amazon : public S3 {
 public:
  explicit Amazon(const std::string& token);
  static std::string GetToken(const std::string& access_key, const std::string& secret_key, const std::string& bucket);
};

}  // namespace axo_rpc
