#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// The seam between the panel's FTP accounts and the one FTP server that the parameter "FTP" names.
namespace ftp_user {

/// A server's accounts. Every change shows at the next log-in, and a failed request takes it back.
class Interface {
 public:
  virtual ~Interface() = default;

  /// Makes the account, or overwrites it. It works as its owner, in the folder `home` of his home, which begins with
  /// "/". With `hash` the password is a ready hash.
  virtual void Update(std::shared_ptr<tvo_db::User>& owner, const std::string& name, const std::string& password,
                      bool hash, const std::string& home) = 0;
  /// For an account that exists. Its row has the new name already.
  virtual void Rename(const std::string& old_name, const std::string& new_name) = 0;
  /// An absent account is no error. The name is enough: after a kill the owner may be a cursor without a record.
  virtual void Delete(std::shared_ptr<tvo_db::User>& owner, const std::string& name, const std::string& home) = 0;
  /// The accounts that the server lets in, with their folders.
  virtual StringMap Folders() const = 0;
  /// How the titles of the processes begin that serve connections of that login, or of all where the server doesn't
  /// tell them apart: an extended regular expression.
  virtual std::string Title(const std::string& name) const = 0;
};

/// For a module's constructor. The back-end is kept until the panel ends; the one registered last counts.
void RegisterInterface(Interface* backend);
/// Null without an FTP server.
Interface* interface();

/// A failure of the server's files or tools.
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("ftpuser", object) { set_report(); }
  Fail(const std::string& object, const std::string& value) : Error("ftpuser", object, value) { set_report(); }
};

}  // namespace ftp_user
