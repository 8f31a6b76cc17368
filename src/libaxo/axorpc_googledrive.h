#pragma once
#include <libaxo/axorpc.h>

#include <map>
#include <string>
#include <vector>

namespace axo_rpc {

/// Files of a Google Drive account. Its folders may hold several things of one name; a path means the first of them.
///
/// Failures throw an axo_err::Error of type "googledrive" or "googledrive_storage", and Fail. A busy provider is asked
/// again for up to two minutes. One thread at a time.
class GoogleDrive {
 public:
  /// The text that GetToken gives. The provider is asked for nothing yet.
  explicit GoogleDrive(const std::string& token);
  /// What a code of the provider's consent page is good for; empty when the provider refuses it.
  static std::string GetToken(const std::string& code, const std::string& client_id, const std::string& client_secret);
  /// An access token for one of GetToken's; kept for all programs of the installation while it is good.
  static std::string RefreshToken(const std::string& token);
  std::string token() const { return token_; }
  /// Forgets the access token.
  void DropToken();
  /// Adds what the provider tells about the account.
  void Info(std::map<std::string, std::string>& info);

  /// Adds the names in a folder, or that of a file.
  void List(const std::string& path, std::vector<std::string>& names);
  /// A refused download writes nothing into the stream.
  void Get(const std::string& path, std::ostream& out);
  /// Always 200. What can't be read or sent to its end throws, and a file that was there stays.
  int Put(const std::string& path, std::istream& in, const std::string& = {});
  void Delete(const std::string& path);
  void RmDir(const std::string& path);
  void MkPath(const std::string& path);

  /// Good slashes, no blanks around it, none before it.
  static std::string ValidPath(const std::string& path);
  /// The id of what has that name in a folder, or of what a path leads to; empty when there is none.
  std::string GetName(const std::string& name, const std::string& parent);
  std::string GetID(const std::string& path);
  /// Whether it is anything but a folder.
  bool IsFile(const std::string& id);

 private:
  /// Those of that name in a folder.
  std::vector<std::string> Find(const std::string& name, const std::string& parent);
  /// The id of a folder, which is made if needed.
  std::string Folder(const std::string& path);
  void LogIn();
  void Upload(const std::string& name, const std::string& parent, const std::string& file);

  HttpQuery query_;
  std::string token_;
};

}  // namespace axo_rpc
