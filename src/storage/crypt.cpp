#include <fcntl.h>
#include <libaxo/axofile.h>
#include <storage/crypt.h>
#include <unistd.h>

#include <stdexcept>

namespace backup2 {
namespace {

ResHandle Open(const std::string& path, int flags, const char* fault) {
  ResHandle handle(open(path.c_str(), flags | O_CLOEXEC));
  if (!handle || !axo_file::Info(handle.fd()).IsFile()) throw axo_file::Fail(fault, path);
  return handle;
}

}  // namespace

// The password travels in the environment both ways: from standard input openssl takes one line of at most 1023 bytes.
Cipher::Cipher(Way way, const std::string& password, const std::string& from, const std::string& to, int flags)
    : process({"openssl", "enc", way == Encrypt ? "-e" : "-d", "-pass", "env:PASSWORD", "-aes-256-cbc"}, flags),
      way_(way) {
  process.SetEnv("PASSWORD", password);
  if (!from.empty()) process.RedirectInTo(source_ = Open(from, O_RDONLY, "open_r"));
  if (!to.empty()) process.RedirectOutTo(Open(to, O_WRONLY | O_TRUNC, "open_w"));
}

void Cipher::Finish() {
  bool good = process.Result() == 0;
  // openssl takes an error in reading for the end. The place where it stopped is ours too.
  if (source_) good = good && lseek(source_, 0, SEEK_CUR) == axo_file::Info(source_.fd()).Size();
  if (!good) throw std::runtime_error(way_ == Encrypt ? "Fail to encode" : "Fail to decode");
}

}  // namespace backup2
