/*
 * Logs a user in with a password or a private key. The constructors don't talk to the server: they
 * store a function in `login`, which Connect() calls once the host's key has been checked. That
 * function asks the server for its methods, picks the matching library call and repeats it until
 * there is a result; it returns on success and throws otherwise. For a key, the constructor also
 * sees to the files on disk, and may write the public one.
 */
#include <libaxo/axofile.h>
#include <libaxo/axorpc/ssh/session.h>

#include <optional>

namespace axo_rpc {

namespace {

constexpr int MaxQuestions = 10;

using Key = Owner<ssh_key_struct, ssh_key_free>;

// The ways in which the server lets users prove who they are; nothing when it has let this one in already.
std::optional<int> Methods(SSH::Implementation& ssh) {
  // A request with method "none" has to come first, because the server's refusal carries the list
  // that ssh_userauth_list returns. The null user name means the one set in Connect().
  const int result = ssh.Repeat(SSH_AUTH_AGAIN, [&] { return ssh_userauth_none(ssh.session.get(), nullptr); });
  if (result == SSH_AUTH_ERROR) throw ConnectErr("Failed get list supported authentication methods: " + ssh.Error());
  if (result == SSH_AUTH_SUCCESS) return {};
  return ssh_userauth_list(ssh.session.get(), nullptr);
}

// Whatever the server asks, if it is one thing, it gets the password.
int AnswerQuestions(SSH::Implementation& ssh, const std::string& password) {
  const auto session = ssh.session.get();
  // Each SSH_AUTH_INFO is one round of questions. A round may have none, and then the loop just
  // goes on. The limit ends the talk with a server that keeps asking.
  for (int i = 0; i < MaxQuestions; ++i) {
    const int result = ssh.Repeat(SSH_AUTH_AGAIN, [&] { return ssh_userauth_kbdint(session, nullptr, nullptr); });
    if (result != SSH_AUTH_INFO) return result;
    if (ssh_userauth_kbdint_getnprompts(session) == 1) ssh_userauth_kbdint_setanswer(session, 0, password.c_str());
  }
  return SSH_AUTH_ERROR;
}

void LoginWithPassword(SSH::Implementation& ssh, const std::string& password) {
  const auto session = ssh.session.get();
  const auto methods = Methods(ssh);
  if (!methods) return;
  // Where the server offers both, the plain password method is taken and the questions are not
  // tried.
  if (*methods & SSH_AUTH_METHOD_PASSWORD) {
    const auto call = [&] { return ssh_userauth_password(session, nullptr, password.c_str()); };
    if (ssh.Repeat(SSH_AUTH_AGAIN, call) != SSH_AUTH_SUCCESS)
      throw ConnectErr("Password authentification failed: " + ssh.Error(), "pass_auth");
  } else if (*methods & SSH_AUTH_METHOD_INTERACTIVE) {
    if (AnswerQuestions(ssh, password) != SSH_AUTH_SUCCESS)
      throw ConnectErr("Keyboard interactive authentification failed: " + ssh.Error(), "pass_auth");
  } else {
    throw ConnectErr("Password authentification is not supported");
  }
}

// Null when the file can't be read or the passphrase doesn't fit; the callers test for that.
// Without a callback the library has no way to ask for a passphrase.
Key Load(const std::string& path, const std::string& passphrase) {
  ssh_key key = nullptr;
  ssh_pki_import_privkey_file(path.c_str(), passphrase.c_str(), nullptr, nullptr, &key);
  return Key(key);
}

void LoginWithKey(SSH::Implementation& ssh, const std::string& path, const std::string& passphrase) {
  const auto methods = Methods(ssh);
  if (!methods) return;
  if (!(*methods & SSH_AUTH_METHOD_PUBLICKEY)) throw ConnectErr("Pubkey authentification is not supported");
  AXO_LOG(ssh_logger, EXTINFO, "user = '%s', public = '%s.pub', private = '%s'", ssh.user.c_str(), path.c_str(),
          path.c_str());
  const auto key = Load(path, passphrase);
  const auto call = [&] { return ssh_userauth_publickey(ssh.session.get(), nullptr, key.get()); };
  // The test for null comes first, so the library is not called without a key.
  if (!key || ssh.Repeat(SSH_AUTH_AGAIN, call) != SSH_AUTH_SUCCESS)
    throw ConnectErr("Pubkey authentification failed: " + ssh.Error(), "pubkey_auth");
}

std::string PublicText(const Key& key) {
  char* text = nullptr;
  // An empty text stands for failure, since a real one has at least the type and a newline.
  if (!key || ssh_pki_export_pubkey_base64(key.get(), &text) != SSH_OK) return "";
  const Owner<char, ssh_string_free_char> owner(text);
  return ssh_key_type_to_char(ssh_key_type(key.get())) + std::string(" ") + text + "\n";
}

// Others look for the public key beside the private one.
void NeedPublicKey(const std::string& path, const std::string& passphrase) {
  if (!axo_file::Exists(path)) throw Fail("privkey", "", "Private key '" + path + "' not found");
  // A public key that is already there is left as it is.
  if (axo_file::Exists(path + ".pub")) return;
  const auto text = PublicText(Load(path, passphrase));
  if (text.empty()) throw Fail("pubkey", "", "Failed to get public key by private '" + path + "'");
  try {
    const axo_file::Attrs attrs(0644);
    axo_file::Create(path + ".pub", text, &attrs);
  } catch (const axo_err::Error&) {
    throw Fail("pubkey", "", "Private key '" + path + ".pub' failed to open");
  }
}

}  // namespace

SSHpass::SSHpass(const std::string& host, const std::string& user, const std::string& password, int port)
    : SSH(host, user, port) {
  // The function is kept inside the object it points to. A shared pointer here would make that
  // object own itself, and it would never be freed.
  impl_->login = [ssh = impl_.get(), password] { LoginWithPassword(*ssh, password); };
}

SSHkey::SSHkey(const std::string& host, const std::string& user, const std::string& key, const std::string& passphrase,
               int port)
    : SSH(host, user, port) {
  // Done here, a missing key file is reported before any connection is tried.
  NeedPublicKey(key, passphrase);
  impl_->login = [ssh = impl_.get(), key, passphrase] { LoginWithKey(*ssh, key, passphrase); };
}

}  // namespace axo_rpc
