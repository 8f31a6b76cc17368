#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libsysimage/sshkey_generate.h>
#include <sys/stat.h>

namespace ssh_gen {

namespace {

void Backup(const std::string& path) {
  if (axo_proc::Execute({"cp", "--", path, path + ".old"}, 0).Result() != 0) throw axo_err::Error("backup_ssh_keys");
}

}  // namespace

CreateSshKeysJob::CreateSshKeysJob(const std::string& public_key_path, const std::string& private_key_path)
    : public_key_path_(public_key_path), private_key_path_(private_key_path) {
  Backup(private_key_path_);
  Backup(public_key_path_);
  temporary_private_key_path_ = RandomizeFilename(private_key_path_);
  temporary_public_key_path_ = temporary_private_key_path_ + ".pub";
  try {
    const int status =
        axo_proc::Execute({"ssh-keygen", "-t", "rsa", "-q", "-f", temporary_private_key_path_, "-N", ""}, 0).Result();
    if (status != 0)
      throw axo_err::Error("ssh_keygen_fail", "", temporary_private_key_path_).add_param("errorcode", status);
    temporary_private_key_value_ = axo_file::Read(temporary_private_key_path_);
    temporary_public_key_value_ = axo_file::Read(temporary_public_key_path_);
  } catch (...) {
    Rollback();
    throw;
  }
}

std::string CreateSshKeysJob::RandomizeFilename(const std::string& base) const {
  for (int i = 0; i < 100; ++i) {
    const std::string path = base + "." + str::hex::Encode(str::Random(8));
    if (!axo_file::Exists(path)) return path;
  }
  throw axo_err::Error("randomize_filename_fail", "", base);
}

void CreateSshKeysJob::onCommit() {
  // Renamed over the old ones: there is no moment, and no failure, that leaves this host without a key.
  axo_file::Move(temporary_private_key_path_, private_key_path_);
  axo_file::Move(temporary_public_key_path_, public_key_path_);
  chmod(private_key_path_.c_str(), 0600);
}

void CreateSshKeysJob::onRollback() {
  axo_file::RemoveFile(temporary_private_key_path_);
  axo_file::RemoveFile(temporary_public_key_path_);
}

}  // namespace ssh_gen
