#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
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

std::string PathPrivate(const std::string& url) {
  const size_t scheme = url.find("://");
  const std::string place = str::Lower(str::CGetWord(scheme == url.npos ? url : url.substr(scheme + 3), '/'));
  const std::string name = str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(place));
  return axo_cf::GetPath("MasterKey") + "." + name.substr(0, 32);
}

std::string PathPublic(const std::string& url) {
  return PathPrivate(url) + ".pub";
}

void CheckMasterKey(const std::string& url) {
  // Also who finds the private key waits here: ssh-keygen writes the public one after it.
  static axo_thread::SafeLock lock;
  const axo_thread::SafeSection section(lock);
  const std::string path = PathPrivate(url);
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

std::string Public(const std::string& url) {
  const std::string path = PathPublic(url);
  if (!axo_file::Exists(path)) CheckMasterKey(url);
  if (!axo_file::Exists(path) || !axo_file::Info(path, false).IsFile())
    throw axo_err::Error("masterkey", "public", path);
  return axo_file::Read(path);
}

}  // namespace tvo_sshmk
