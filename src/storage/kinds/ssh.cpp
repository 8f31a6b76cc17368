#include <fcntl.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream_misc.h>
#include <libaxo/axothread_state.h>
#include <poll.h>
#include <storage/beside.h>
#include <storage/crypt.h>
#include <storage/kinds/ssh.h>
#include <storage/patience.h>
#include <storage/ssh.h>
#include <unistd.h>

#include <chrono>
#include <exception>
#include <sstream>
#include <stdexcept>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr int ShortWait = 30;  // seconds, for what only tidies up
constexpr size_t LongestLine = 1 << 16;
constexpr size_t LargestListing = 64 << 20;  // bytes: the server may be anybody's

/// Stands before what a command prints. The account's .bashrc can say something first, such as a greeting.
constexpr char Begin[] = "it-begins-here";

/// Reads that much from the pipe. Whoever reads on sees when nothing comes.
void SkipGreeting(int pipe) {
  using Clock = std::chrono::steady_clock;
  const std::string end = std::string(Begin) + "\n";
  const auto latest = Clock::now() + std::chrono::seconds(Patience());
  std::string said;
  for (char next = 0; said.size() < LongestLine && !said.ends_with(end); said += next) {
    pollfd wait{pipe, POLLIN, 0};
    const auto rest = std::chrono::duration_cast<std::chrono::milliseconds>(latest - Clock::now()).count();
    if (rest <= 0 || poll(&wait, 1, static_cast<int>(rest)) <= 0 || read(pipe, &next, 1) != 1) return;
  }
}

/// A customer names it. What begins with "-" is an option, which can run programs here, and what has a slash is no
/// host. ssh gets it without the brackets.
std::string CheckHost(const std::string& host) {
  const size_t begin = host.find_first_not_of("[]");
  if (begin == std::string::npos || host[begin] == '-' || host.find('/') != std::string::npos)
    throw axo_err::Value("url", host);
  return host;
}

/// Whoever has the same log-in shares the connection; with another key nobody gets in by it.
std::string SocketPath(const BackupToken& token, const std::string& host, const std::string& key) {
  const std::string login = str::Join(StringVector{host, token.GetParam("port"), key}, "\n");
  return "tmp/ssh." + str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(login)).substr(0, 32);
}

}  // namespace

SshStorage::SshStorage(const BackupToken& token, const std::string& host, const std::string& key_file)
    : Storage(token),
      root_(token.GetParam("path")),
      host_(CheckHost(host)),
      own_("tmp/tmpfile"),
      key_file_(key_file.empty() ? own_.path : key_file),
      socket_(SocketPath(token, host, key_file.empty() ? token.GetParam("key") : key_file)) {
  if (!key_file.empty()) return;
  axo_file::Attrs(0400, 0, 0).Set(own_.path);
  axo_file::Write(own_.path, UnescapeKey(token.GetParam("key")));
}

SshStorage::~SshStorage() {
  if (!std::uncaught_exceptions()) return;
  // The connection may be the reason. Others end on it what they have begun, and whoever comes next makes a new one.
  const axo_thread::NoFail undisturbed;
  try {
    if (!axo_file::Exists(socket_)) return;
    StringVector argv = Shell("");
    argv.insert(argv.begin() + 1, {"-O", "stop"});
    axo_proc::Execute(argv, 0).SetTimeout(ShortWait).Result();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "A broken connection may be used again: %s", e.what());
  }
}

StringVector SshStorage::Shell(const std::string& command) const {
  StringVector argv = SshCommand(token_.GetParam("port"), key_file_);
  // Only the panel's own storage tells its server. To a customer's, root's settings would lend root's keys.
  if (key_file_ == own_.path && token_.GetParam("server").empty())
    argv.insert(argv.begin() + 1, {"-F", "none", "-o", "IdentitiesOnly=yes"});
  argv.insert(argv.end(), {"-o", "ControlMaster=auto", "-o", "ControlPersist=15", "-o", "ControlPath=" + socket_,
                           str::Replace(host_, {{"[", ""}, {"]", ""}}), command});
  return argv;
}

axo_proc::Execute SshStorage::Remote(const std::string& command, int flags) const {
  return axo_proc::Execute(Shell(command), flags).SetTimeout(Patience());
}

void SshStorage::Run(const std::string& command) const {
  if (const int code = Remote(command).Result())
    throw std::runtime_error("'" + command + "' failed on " + host_ + ": " + std::to_string(code));
}

void SshStorage::Get(const std::string& name, const std::string& local) {
  const std::string stored = axo_proc::Escape(axo_file::ConcatPath(root_, name));
  MakeBeside(local, [&](const std::string& fresh) {
    // Each program alone holds its end of the pipe, so that it learns when the other one has gone.
    axo_proc::Pipe pipe;
    axo_proc::Execute source(Shell("echo " + std::string(Begin) + "; cat " + stored), 0);
    source.RedirectOutTo(pipe.move_write_side()).Run();
    SkipGreeting(pipe.read_side());
    if (SkipEncrypt(name)) {
      const ResHandle file(open(fresh.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
      axo_proc::Execute copy({"cat"}, 0);
      const int written = RunPatiently(copy.RedirectInTo(pipe.move_read_side()).RedirectOutTo(file), fresh);
      if (RunPatiently(source) != 0 || written != 0) throw axo_err::Error("scp failed");
      return;
    }
    Cipher cipher(Cipher::Decrypt, password_, "", fresh);
    RunPatiently(cipher.process.RedirectInTo(pipe.move_read_side()), fresh);
    cipher.Finish();
    if (RunPatiently(source) != 0) throw std::runtime_error("Fail to decode");
  });
}

void SshStorage::Delete(const std::string& name) {
  Run("rm -f " + axo_proc::Escape(axo_file::ConcatPath(root_, name)));
}

void SshStorage::List(StringList& list, const std::string& dir) {
  auto listing =
      Remote("echo " + std::string(Begin) + "; exec ls " + axo_proc::Escape(axo_file::ConcatPath(root_, dir)),
             axo_proc::Execute::OutPipe);
  const auto text = axo_stream::ReadAtMost(listing.Out(), LargestListing);
  if (!text) {
    listing.Terminate();
    throw std::runtime_error("The list of '" + dir + "' on " + host_ + " has no end");
  }
  std::istringstream lines(*text);
  std::string line;
  while (std::getline(lines, line) && !line.ends_with(Begin)) {
  }
  // A missing folder is an empty one: ls ends with 1 or 2. A server that is away isn't, nor a closed account.
  if (const int code = listing.Result(); !lines || code < 0 || code > 2)
    throw std::runtime_error(code == 255 ? host_ + " can't be reached, or no longer lets the panel's key in"
                                         : "Can't list '" + dir + "' on " + host_);
  while (std::getline(lines, line)) {
    if (list.size() > axo_rpc::MostNames) throw std::runtime_error("Too many names in '" + dir + "' on " + host_);
    if (const std::string name = axo_file::Name(line); IsSafeName(name)) list.push_back(name);
  }
}

void SshStorage::RmDir(const std::string& path) {
  const auto parent = FolderAbove(path);
  if (!parent) return;
  Run("rm -rf " + axo_proc::Escape(axo_file::ConcatPath(root_, path)));
  // It stays when anything is in it.
  Remote("rmdir " + axo_proc::Escape(axo_file::ConcatPath(root_, *parent))).Result();
}

SftpStorage::SftpStorage(const BackupToken& token) : SshStorage(token, token.GetParam("url"), "") {}

bool SftpStorage::Put(const std::string& name, const std::string& local) {
  const bool plain = SkipEncrypt(name);
  const std::string path = axo_file::ConcatPath(root_, name);
  const std::string stored = axo_proc::Escape(path), fresh = axo_proc::Escape(path + ".new");
  const std::int64_t size = axo_file::Info(local).Size();
  // A server that was stalled may still write to the file of an earlier attempt.
  std::string clear = "rm -f " + fresh;
  // A connection that breaks off looks like the end of the file there.
  const std::string take = make_folders_ + clear + "; cat > " + fresh + " && wc -c < " + fresh + " | grep -qw " +
                           std::to_string(plain ? size : Cipher::Size(size)) + " && mv -f " + fresh + " " + stored;
  try {
    if (plain) {
      const ResHandle file(open(local.c_str(), O_RDONLY | O_CLOEXEC));
      if (!file) throw axo_file::Fail("open_r", local);
      axo_proc::Execute target(Shell(take), 0);
      if (const int code = RunPatiently(target.RedirectInTo(file)))
        throw std::runtime_error("Can't store '" + name + "' on " + host_ + ": " + std::to_string(code));
    } else {
      clear += " " + stored;  // the last bytes may be missing from one of the right size
      axo_proc::Pipe pipe;
      Cipher cipher(Cipher::Encrypt, password_, local, "");
      cipher.process.RedirectOutTo(pipe.move_write_side()).Run();
      axo_proc::Execute target(Shell(take), 0);
      target.RedirectInTo(pipe.move_read_side()).Run();
      RunPatiently(cipher.process);
      cipher.Finish();
      if (RunPatiently(target) != 0) throw std::runtime_error("Fail to encode");
    }
    make_folders_.clear();
    return true;
  } catch (...) {
    const axo_thread::NoFail undisturbed;
    const bool is_full = IsFull();
    axo_proc::Execute(Shell(clear), 0).SetTimeout(ShortWait).Result();
    if (is_full) throw std::runtime_error("There is no room left for backups on " + host_);
    throw;
  }
}

bool SftpStorage::IsFull() const {
  axo_proc::Execute df(Shell("df -Pk " + axo_proc::Escape(root_)), axo_proc::Execute::OutPipe);
  const auto text = axo_stream::ReadAtMost(df.SetTimeout(ShortWait).Out(), LongestLine);
  if (!text) df.Terminate();
  const auto words = str::Split<StringVector>(text ? str::Trim(*text) : "", " ");
  // The last ones are the kilobytes that are available, their share, and the disk's folder.
  return df.Result() == 0 && words.size() > 3 && str::Int(words[words.size() - 3]) < 1024;
}

void SftpStorage::RealMkDir(const std::string& path) {
  // With the next file: a command costs both servers more than what it does. Without the folder no file arrives, and
  // that is told.
  if (!path.empty()) make_folders_ += "mkdir -p " + axo_proc::Escape(path) + "; ";
}

RemoteStorage::RemoteStorage(const BackupToken& token)
    : SshStorage(token, token.GetParam("ip"), token.GetParam("key_path")) {}

bool RemoteStorage::Put(const std::string&, const std::string&) {
  throw std::runtime_error("Put: Bad code. Failed to use node storage type for upload");
}

bool RemoteStorage::PutArch(const std::string&, std::istream&) {
  throw std::runtime_error("PutArch: Bad code. Failed to use node storage type for upload");
}

void RemoteStorage::Clear() {
  const std::string root = GetValidPath(root_);
  if (root.empty()) return;
  made_dirs_.clear();
  Run("rm -rf " + axo_proc::Escape(root));
}

}  // namespace backup2
