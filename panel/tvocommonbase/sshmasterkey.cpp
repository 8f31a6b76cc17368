#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axothread.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/sshmasterkey.h>

namespace tvo_sshmk {
namespace {

axo_log::Module logger("nodeman", "panvera");

TVO_MODULE(sshmasterkey, "") {
  axo_cf::SetPathDefault("MasterKey", "etc/.ssh/master_id");
}

}  // namespace

std::string PathPrivate() {
  return axo_cf::GetPath("MasterKey");
}

std::string PathPublic() {
  return PathPrivate() + ".pub";
}

void CheckMasterKey() {
  // Also who finds the private key waits here: ssh-keygen writes the public one after it.
  static axo_thread::SafeLock lock;
  const axo_thread::SafeSection section(lock);
  const std::string path = PathPrivate();
  if (axo_file::Exists(path)) return;

  if (const std::string folder = axo_file::SplitPath(path).first; !folder.empty() && !axo_file::Exists(folder)) {
    AXO_DEBUG(logger, "creating ssh key dir '%s'", folder.c_str());
    const axo_file::Attrs closed(0700);
    axo_file::MkDir(folder, &closed);
  }
  AXO_DEBUG(logger, "%s", "creating ssh key pair");
  axo_proc::Execute keygen({"ssh-keygen", "-q", "-t", "rsa", "-N", "", "-f", path}, axo_proc::Execute::OutAndErr);
  const std::string output = keygen.Str();
  if (keygen.Result() == 0) return;
  Fail error("masterkey", "create", output);
  error.set_report();
  throw error;
}

std::string Public() {
  const std::string path = PathPublic();
  if (!axo_file::Exists(path)) CheckMasterKey();
  if (!axo_file::Exists(path) || !axo_file::Info(path, false).IsFile())
    throw axo_err::Error("masterkey", "public", path);
  return axo_file::Read(path);
}

}  // namespace tvo_sshmk
