#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <string>
#include <vector>

/// A new key for root's logins from this host to the nodes of a cluster. First the new pair is made, then every node
/// learns it, and only the commit puts it in the old one's place here:
///
///   ssh_gen::SshKeyGenerator keys("etc/ssh_id_rsa.pub", "etc/ssh_id_rsa", "");
///   auto& fresh = *keys.create_job;
///   new ssh_gen::SshKeyGenerator::ApplySshKeysToRemoteNodesJob(
///       nodes, "etc/ssh_id_rsa", "etc/ssh_id_rsa.pub", fresh.TemporaryPrivateKeyPath(), "",
///       fresh.TemporaryPrivateKeyValue(), fresh.TemporaryPublicKeyValue(), known_hosts, false, "");
///
/// The former keys still open every node afterwards.
namespace ssh_gen {

/// Makes a new RSA key pair beside this host's, which it replaces at the commit. Copies of the old pair stay in files
/// that end in ".old". Throws backup_ssh_keys, randomize_filename_fail, ssh_keygen_fail.
class CreateSshKeysJob : public axo_job::SafeJob {
 public:
  CreateSshKeysJob(const std::string& public_key_path, const std::string& private_key_path);

  /// A name beside that one which is free.
  std::string RandomizeFilename(const std::string& base) const;

  // The new pair, until the request ends.
  std::string TemporaryPrivateKeyPath() const { return temporary_private_key_path_; }
  std::string TemporaryPublicKeyPath() const { return temporary_public_key_path_; }
  std::string TemporaryPrivateKeyValue() const { return temporary_private_key_value_; }
  std::string TemporaryPublicKeyValue() const { return temporary_public_key_value_; }

 protected:
  void onCommit() override;
  void onRollback() override;

 private:
  std::string public_key_path_, private_key_path_;
  std::string temporary_private_key_path_, temporary_public_key_path_;
  std::string temporary_private_key_value_, temporary_public_key_value_;
};

/// How to reach a node as root, and where its key pair lies.
class SshKeyThread {
 public:
  /// Logs in there to see whether the node is this very host.
  SshKeyThread(const std::string& id, const std::string& node, const std::string& identity_path,
               const std::string& private_key_path, const std::string& public_key_path,
               const std::string& known_hosts_path, bool copy_keys, const std::string& key_dir);

  /// A node that can't be reached is none.
  bool IsLocal() const;

 protected:
  std::string SshPrefix() const;
  /// Runs a script there and returns its exit status.
  int Run(const std::string& script) const;

  std::string id_, node_, identity_path_, private_key_path_, public_key_path_;
  std::string remote_private_key_path_, remote_public_key_path_;
  std::string known_hosts_path_;
  bool copy_keys_;
  std::string key_dir_;
  bool is_local_;
};

/// Adds a public key to root's authorized ones on the node, and puts a key pair there when that was asked for.
class NodeApplySshkeyThread : public SshKeyThread {
 public:
  /// `state` becomes "RUNNING", then "FINISHED" or "ERROR". `has_backup` is set when there is something to go back to.
  /// Both belong to the caller and outlive the thread.
  NodeApplySshkeyThread(const SshKeyThread& node, std::string& state, bool& has_backup,
                        const std::string& private_key_value, const std::string& public_key_value);
  void operator()();

 private:
  void Apply();
  void Save(const std::string& path, const std::string& content, const std::string& umask = "022") const;

  std::string& state_;
  bool& has_backup_;
  std::string private_key_value_, public_key_value_;
};

/// Puts back what the other one has replaced. A failure is only logged.
class NodeRollbackSshkeyThread : public SshKeyThread {
 public:
  explicit NodeRollbackSshkeyThread(const SshKeyThread& node) : SshKeyThread(node) {}
  void operator()();
};

/// Removes a file that is about to be written on a node when the thread's work fails.
class SaveToRemoteFileJob : public axo_job::SafeJob {
 public:
  SaveToRemoteFileJob(const std::string& ssh_prefix, const std::string& path) : ssh_prefix_(ssh_prefix), path_(path) {}

 protected:
  void onRollback() override;

 private:
  std::string ssh_prefix_, path_;
};

class SshKeyGenerator {
 public:
  /// Makes the new pair; see CreateSshKeysJob.
  SshKeyGenerator(const std::string& public_key_path, const std::string& private_key_path,
                  const std::string& extra_path);

  /// Tells all nodes at once. When one fails, all have their old keys back, and copy_ssh_keys is thrown.
  class ApplySshKeysToRemoteNodesJob : public axo_job::SafeJob {
   public:
    struct ThreadInfo {
      std::string id, node, state;
      bool has_backup = false;
      std::shared_ptr<axo_thread::Handle> handle;
    };

    /// `private_key_path` opens the nodes now, `rollback_key_path` those that have the new key. With `copy_keys` they
    /// also get the pair itself, in `key_dir` or where it lies here.
    ApplySshKeysToRemoteNodesJob(const StringVector& nodes, const std::string& private_key_path,
                                 const std::string& public_key_path, const std::string& rollback_key_path,
                                 const std::string& unused, const std::string& private_key_value,
                                 const std::string& public_key_value, const std::string& known_hosts_path,
                                 bool copy_keys, const std::string& key_dir);

   protected:
    void onRollback() override;

   private:
    SshKeyThread Node(const ThreadInfo& info, const std::string& identity_path) const;
    void Start(const StringVector& nodes);
    void Join() const;

    std::vector<std::shared_ptr<ThreadInfo>> threads_;
    std::string private_key_path_, public_key_path_, rollback_key_path_;
    std::string private_key_value_, public_key_value_;
    std::string known_hosts_path_;
    bool copy_keys_;
    std::string key_dir_;
  };

  std::string public_key_path, private_key_path, extra_path;
  CreateSshKeysJob* create_job;  // the thread's own, until the request ends
};

}  // namespace ssh_gen
