#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/sshkey_generate.h>

static axo_log::Module logger("sshutils", "core");

namespace ssh_gen {

using axo_thread::Handle;

namespace {

template <class Body>
std::shared_ptr<Handle> StartThread(const Body& body) {
  auto handle = std::make_shared<Handle>();
  handle->Start(new Handle::Impl<Body>(body));
  return handle;
}

}  // namespace

SshKeyGenerator::SshKeyGenerator(const std::string& public_key_path, const std::string& private_key_path,
                                 const std::string& extra_path)
    : public_key_path(public_key_path),
      private_key_path(private_key_path),
      extra_path(extra_path),
      create_job(new CreateSshKeysJob(public_key_path, private_key_path)) {}

using ApplyJob = SshKeyGenerator::ApplySshKeysToRemoteNodesJob;

ApplyJob::ApplySshKeysToRemoteNodesJob(const StringVector& nodes, const std::string& private_key_path,
                                       const std::string& public_key_path, const std::string& rollback_key_path,
                                       const std::string& /*unused*/, const std::string& private_key_value,
                                       const std::string& public_key_value, const std::string& known_hosts_path,
                                       bool copy_keys, const std::string& key_dir)
    : private_key_path_(private_key_path),
      public_key_path_(public_key_path),
      rollback_key_path_(rollback_key_path),
      private_key_value_(private_key_value),
      public_key_value_(public_key_value),
      known_hosts_path_(known_hosts_path),
      copy_keys_(copy_keys),
      key_dir_(key_dir) {
  try {
    Start(nodes);
    Join();
    bool failed = false;
    for (const auto& info : threads_) {
      AXO_DEBUG(logger, "join -> state='%s'", info->state.c_str());
      if (info->state == "FINISHED") continue;
      AXO_LOG(logger, ERROR, "'%s' has not taken the new key", info->node.c_str());
      failed = true;
    }
    if (failed) throw axo_err::Error("copy_ssh_keys");
  } catch (...) {
    Join();  // they write into this object
    Rollback();
    throw;
  }
}

SshKeyThread ApplyJob::Node(const ThreadInfo& info, const std::string& identity_path) const {
  return {info.id,          info.node,         identity_path, private_key_path_,
          public_key_path_, known_hosts_path_, copy_keys_,    key_dir_};
}

void ApplyJob::Start(const StringVector& nodes) {
  StringSet known;
  for (const auto& node : nodes) {
    // Two at work on one host's keys would each take the other's half for the former ones.
    if (!known.insert(node).second) continue;
    const auto info = std::make_shared<ThreadInfo>();
    info->id = str::Str(static_cast<long>(threads_.size()));
    info->node = node;
    threads_.push_back(info);
    info->handle = StartThread(NodeApplySshkeyThread(Node(*info, private_key_path_), info->state, info->has_backup,
                                                     private_key_value_, public_key_value_));
  }
}

void ApplyJob::Join() const {
  for (const auto& info : threads_)
    if (info->handle && info->handle->joinable()) info->handle->join();
}

void ApplyJob::onRollback() {
  for (const auto& info : threads_) {
    if (!info->has_backup) continue;  // nothing was replaced there
    try {
      info->handle = StartThread(
          NodeRollbackSshkeyThread(Node(*info, info->state == "ERROR" ? private_key_path_ : rollback_key_path_)));
    } catch (const std::exception& e) {  // the others still get theirs back
      AXO_LOG(logger, ERROR, "The former keys of '%s' could not be put back: %s", info->node.c_str(), e.what());
    }
  }
  Join();
}

}  // namespace ssh_gen
