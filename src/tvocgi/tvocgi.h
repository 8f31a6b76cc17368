#pragma once
#include <libaxo/axotypes.h>

#include <memory>
#include <string>

struct pam_message;
struct pam_response;

/// For programs that the front server runs to answer a request.
///
///   int tvomain(int, char** argv) {
///     tvo_cgi::Cgi cgi(argv[0], "panvera");
///     cgi.SetTmpDir("tmp/import");
///     cgi.Authorize(tvo_cgi::Cgi::AuthInfo::Cookie);
///     cgi.ParseQuery();
///     Import(cgi.auth().name, cgi.File("backup"));
///   }
namespace tvo_cgi {

/// The request. Its parameters are read when the first of them is asked for; uploaded files go to the disk meanwhile.
/// Copies share it, in one thread. When the last one goes, the uploaded files go too, unless the program has moved
/// them.
///
/// Where nothing else is said, failures are std::runtime_error.
class Cgi {
 public:
  /// The caller, as the panel knows him.
  struct AuthInfo {
    /// Where the request holds the key of his session.
    enum AuthMethod {
      Any = 0,  // in a cookie, else in the parameter "auth"
      Cookie = 1,
      Param = 2,
    };

    std::string session;
    std::string name;
    std::string theme;
    std::string lang;
    int level = 0;  // an axo_access::Level
    AuthMethod method = Any;
  };

  /// Enters the installation's folder: the one above that in which the program lies.
  Cgi(const std::string& program, const std::string& manager);

  /// The panel to which the program belongs.
  void SetAxoName(const std::string& manager);
  /// Where uploaded files go; made when it is missing. Empty: what TMP names, or "tmp". Call it before the first look
  /// at the parameters.
  void SetTmpDir(const std::string& path);

  /// Refuses a request with a larger body, before anything of it is read.
  void CheckContentLength(long long max) const;

  /// Reads the parameters now.
  void ParseQuery() const;
  /// Empty when there is none. For an uploaded file it is the name that the client gave; several choices of one field
  /// have "," between them.
  std::string Param(const std::string& name) const;
  void GetParams(StringList& names) const;
  std::string Cookie(const std::string& name) const;

  /// Names of the form's elements with uploaded files.
  void GetFileNames(StringList& names) const;
  /// Where that element's file lies now. Empty when there is none, and before the parameters were read.
  std::string File(const std::string& name) const;
  /// Of all uploaded files together.
  long long GetFileSize() const;

  /// Reads from the request's body: for programs that don't ask for parameters. 0 when there is nothing yet, or at the
  /// end; -1 when the client has gone.
  long long Read(char* buffer, long long size) const;

  /// Calls a panel function in the caller's name; the answer may be an error of the panel. Throws axo_err::Error when
  /// the panel can't be reached.
  std::string Query(std::string query) const;
  std::string Query(const StringMap& params) const;

  /// Finds out who calls. Throws when the panel doesn't know him.
  void Authorize(AuthInfo::AuthMethod method) const;
  /// After Authorize only.
  const AuthInfo& auth() const;

  /// Gives the uploaded files to a system user and makes this process his, for good: it works in a folder of his home
  /// then, with `chroot` shut up in his home, with `pam` after the steps that the server takes at a login.
  void Su(const std::string& user, const std::string& folder, bool chroot, bool pam) const;

  class Data;

 private:
  std::shared_ptr<Data> data_;
};

/// Answers every question of a login step with the text `data`; without one there is no answer.
int myconv(int count, const pam_message** questions, pam_response** answers, void* data);

}  // namespace tvo_cgi
