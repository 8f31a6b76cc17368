#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/ssh_utils/command.h>
#include <libsysimage/sshkey_generate.h>

#include <ostream>

static axo_log::Module logger("sshutils", "core");

namespace ssh_gen {

using axo_proc::Escape;
using axo_proc::Execute;
using ssh_utils::file::PathWord;

namespace {

constexpr char Authorized[] = "/root/.ssh/authorized_keys";

// Moves the file with this ending onto the authorized keys, or onto what they are a link to.
std::string MoveToAuthorized(const std::string& end) {
  return std::string("mv -f ") + Authorized + end + " \"$(readlink -f " + Authorized + ")\"";
}

std::string Command(const std::string& ssh_prefix, const std::string& script) {
  return ssh_prefix + " " + Escape(ssh_utils::file::Shell(script));
}

}  // namespace

SshKeyThread::SshKeyThread(const std::string& id, const std::string& node, const std::string& identity_path,
                           const std::string& private_key_path, const std::string& public_key_path,
                           const std::string& known_hosts_path, bool copy_keys, const std::string& key_dir)
    : id_(id),
      node_(node),
      identity_path_(identity_path),
      private_key_path_(private_key_path),
      public_key_path_(public_key_path),
      remote_private_key_path_(private_key_path),
      remote_public_key_path_(public_key_path),
      known_hosts_path_(known_hosts_path),
      copy_keys_(copy_keys),
      key_dir_(key_dir),
      is_local_(IsLocal()) {
  if (!copy_keys_ || key_dir_.empty()) return;
  const std::string here = axo_file::GetCurrentDir();
  if (!key_dir_.starts_with('/')) key_dir_ = axo_file::ConcatPath(here, key_dir_);
  std::string base = key_dir_;
  if (is_local_) {
    if (private_key_path_.empty() || private_key_path_.starts_with('/')) return;
    base = axo_file::ConcatPath(here, axo_file::SplitPath(private_key_path_).first);
  }
  remote_private_key_path_ = axo_file::ConcatPath(base, axo_file::Name(private_key_path_));
  remote_public_key_path_ = axo_file::ConcatPath(base, axo_file::Name(public_key_path_));
}

std::string SshKeyThread::SshPrefix() const {
  const std::string options = known_hosts_path_.empty()
                                  ? "-o BatchMode=yes -o ConnectTimeout=10 -o ServerAliveInterval=30"
                                  : ssh_utils::SshOptions(Escape(known_hosts_path_));
  return "ssh -i " + Escape(identity_path_) + " " + options + " -l root -- " + Escape(node_);
}

int SshKeyThread::Run(const std::string& script) const {
  return Execute(Command(SshPrefix(), script), 0).Result();
}

bool SshKeyThread::IsLocal() const {
  AXO_LOG(logger, TRACE, "bool ssh_gen::SshKeyThread::IsLocal()");
  // Names and addresses say little: a host has many, and some lead elsewhere.
  const std::string token = str::hex::Encode(str::Random(12));
  const axo_file::Tmp file("/tmp/check-local");
  axo_file::Write(file.path, token);
  Execute read(Command(SshPrefix(), "cat " + Escape(file.path)), 0);
  const std::string answer = read.Str();
  return read.Result() == 0 && answer == token;
}

NodeApplySshkeyThread::NodeApplySshkeyThread(const SshKeyThread& node, std::string& state, bool& has_backup,
                                             const std::string& private_key_value, const std::string& public_key_value)
    : SshKeyThread(node),
      state_(state),
      has_backup_(has_backup),
      private_key_value_(private_key_value),
      public_key_value_(public_key_value) {}

void NodeApplySshkeyThread::operator()() {
  AXO_LOG(logger, TRACE, "void ssh_gen::NodeApplySshkeyThread::operator()()");
  AXO_DEBUG(logger, "copy ssh keys to '%s'", node_.c_str());
  state_ = "RUNNING";
  AXO_DEBUG(logger, "id='%s', State='%s'", id_.c_str(), state_.c_str());
  try {
    Apply();
    axo_job::Commit();
    state_ = "FINISHED";
  } catch (...) {
    state_ = "ERROR";
    AXO_DEBUG(logger, "State='%s'", state_.c_str());
    axo_job::Rollback();
    throw;
  }
}

void NodeApplySshkeyThread::Apply() {
  AXO_DEBUG(logger, "ssh command = '%s'", SshPrefix().c_str());
  Execute read(Command(SshPrefix(), std::string("cat ") + Authorized), 0);
  std::string keys = read.Str();
  // A part of them would lock out everybody else.
  if (read.Result() != 0) throw axo_err::Error("read_remotefile", "", Authorized);
  if (!keys.empty() && !keys.ends_with('\n')) keys += '\n';
  Save(Authorized, keys + public_key_value_ + "\n");

  const std::string pair[] = {remote_private_key_path_, remote_public_key_path_};
  const bool copy = copy_keys_ && !is_local_;
  if (copy) {
    Save(pair[1], public_key_value_);
    Save(pair[0], private_key_value_, "077");
  }

  // What an earlier run has left must not be taken for this one's.
  std::string backup;
  if (copy_keys_) {
    for (const auto& path : pair) {
      const std::string from = PathWord(path), to = PathWord(path + ".old");
      backup += "rm -f " + to + "; [ ! -e " + from + " ] || cp -p " + from + " " + to + " || exit; ";
    }
  }
  if (Run(backup + "cp -p " + Authorized + " " + Authorized + ".old") != 0) throw axo_err::Error("copy_files");
  has_backup_ = true;

  std::string move;
  if (copy) {
    for (const auto& path : pair) move += "mv -f " + PathWord(path + ".new") + " " + PathWord(path) + " && ";
    move += "chmod 600 " + PathWord(pair[0]) + " && ";
  }
  move += std::string("cp -p --attributes-only ") + Authorized + " " + Authorized + ".new && ";
  if (Run(move + MoveToAuthorized(".new")) != 0) throw axo_err::Error("move_files");
}

void NodeApplySshkeyThread::Save(const std::string& path, const std::string& content, const std::string& umask) const {
  const std::string name = path + ".new", word = PathWord(name);
  new SaveToRemoteFileJob(SshPrefix(), name);
  Execute write(Command(SshPrefix(), "rm -f " + word + "; umask " + umask + "; cat >" + word), 0);
  write.In() << content;
  write.CloseIn();
  if (write.Result() != 0) throw axo_err::Error("save_remotefile", "", name);
}

void NodeRollbackSshkeyThread::operator()() {
  // The authorized keys go last: without their copy a second run must not touch the pair either.
  std::string script = std::string("[ -e ") + Authorized + ".old ] || exit; ";
  if (copy_keys_ && !is_local_) {
    for (const auto& path : {remote_private_key_path_, remote_public_key_path_}) {
      const std::string old = PathWord(path + ".old"), now = PathWord(path);
      script += "if [ -e " + old + " ]; then mv -f " + old + " " + now + "; else rm -f " + now + "; fi; ";
    }
  }
  if (Run(script + MoveToAuthorized(".old")) != 0)
    AXO_LOG(logger, ERROR, "The former keys of '%s' could not be put back", node_.c_str());
}

void SaveToRemoteFileJob::onRollback() {
  Execute(Command(ssh_prefix_, "rm -f " + PathWord(path_)), 0).Result();
}

}  // namespace ssh_gen
