#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axothread_state.h>
#include <libsysimage/ssh_utils/command.h>
#include <libsysimage/ssh_utils_file.h>
#include <sys/stat.h>

#include <ctime>
#include <memory>
#include <sstream>

static axo_log::Module logger("sshutils", "core");

namespace ssh_utils::file {

using axo_proc::Escape;
using axo_rpc::SSH;

namespace {

// dd's own blocks are so small that they cost most of the speed.
constexpr char DdEnd[] = " bs=65536 2>/dev/null";

std::string ReadCommand(const std::string& path) {
  return Shell("dd if=" + Escape(path) + DdEnd);
}

std::string WriteCommand(const std::string& path) {
  return Shell("dd of=" + Escape(path) + DdEnd);
}

int Run(SSH& ssh, const std::string& command) {
  return ssh.Execute(command).Result();
}

// For destructors: says what went wrong, and goes on.
template <class Step>
void Quietly(const char* what, const std::string& path, Step step) noexcept {
  const axo_thread::NoFail whole;
  try {
    step();
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "Failed to %s '%s': %s", what, path.c_str(), e.what());
  } catch (...) {
    AXO_LOG(logger, ERROR, "Failed to %s '%s'", what, path.c_str());
  }
}

}  // namespace

std::string Shell(const std::string& script) {
  return "/bin/sh -c " + Escape(script);
}

std::string PathWord(const std::string& path) {
  return Escape(path.starts_with('-') ? "./" + path : path);
}

void AssertExec(SSH& ssh, const std::string& command, const char* error, std::string* output) {
  const std::string text = ssh.Execute(command).Str();
  if (ssh.Result() != 0) {
    AXO_DEBUG(logger, "'%s': %s", command.c_str(), text.c_str());
    throw axo_err::Error(error);
  }
  if (output) *output = text;
}

std::uint64_t Pump(std::istream& in, std::ostream& out, DownloadWatcher* watcher) {
  const auto buffer = std::make_unique<char[]>(PumpSize);
  std::uint64_t total = 0;
  while (out && !(watcher && total && watcher->Finished())) {
    in.read(buffer.get(), PumpSize);
    const auto count = static_cast<std::size_t>(in.gcount());
    if (count < PumpSize) AXO_DEBUG(logger, "readen %d", static_cast<int>(count));
    if (!count) break;
    total += count;
    if (watcher) watcher->OnGetData(buffer.get(), count);
    out.write(buffer.get(), count);
  }
  return total;
}

std::string Read(SSH& ssh, const std::string& path) {
  std::string content;
  AssertExec(ssh, ReadCommand(path), "remote_read", &content);
  return content;
}

void Write(SSH& ssh, const std::string& path, const std::string& content) {
  ssh.Execute(WriteCommand(path)).In() << content;
  ssh.CloseIn();
  if (ssh.Result() != 0) throw axo_err::Error("remote_write");
}

void Replace(SSH& ssh, const std::string& path, const std::string& content) {
  // The size tells a whole text from one whose line broke.
  static const char script[] = R"sh(f=%s
if [ -L "$f" ]; then f=$(readlink -f -- "$f") || exit; fi
t=$(mktemp "$f.XXXXXX") || exit
if [ -e "$f" ]; then cp -a --attributes-only -- "$f" "$t"; else chmod 644 "$t"; fi &&
  cat >"$t" && [ "$(stat -c %%s "$t")" = %zu ] && sync "$t" && mv -f "$t" "$f" && exit
rm -f "$t"
exit 1)sh";
  ssh.Execute(Shell(str::Format(script, PathWord(path).c_str(), content.size()))).In() << content;
  ssh.CloseIn();
  if (ssh.Result() != 0) throw axo_err::Error("remote_write");
}

void Touch(SSH& ssh, const std::string& path) {
  AssertExec(ssh, "touch " + PathWord(path), "remote_touch");
}

void MkDir(SSH& ssh, const std::string& path) {
  AssertExec(ssh, "mkdir -p " + PathWord(path), "remote_mkdir");
}

void Remove(SSH& ssh, const std::string& path) {
  AssertExec(ssh, "rm -rf " + PathWord(path), "remote_rm");
}

void MkLink(SSH& ssh, const std::string& target, const std::string& path) {
  AssertExec(ssh, "ln -s " + PathWord(target) + " " + PathWord(path), "remote_ln");
}

void Chmod(SSH& ssh, const std::string& path, const std::string& mode) {
  AssertExec(ssh, "chmod " + Escape(mode) + " " + PathWord(path), "remote_chmod");
}

void Rename(SSH& ssh, const std::string& from, const std::string& to) {
  Run(ssh, "mv -f " + PathWord(from) + " " + PathWord(to));
}

void Copy(SSH& ssh, const std::string& from, const std::string& to) {
  Run(ssh, "cp -f " + PathWord(from) + " " + PathWord(to));
}

std::int64_t Size(SSH& ssh, const std::string& path) {
  // Of what a link leads to: that is what a copy reads.
  return str::Int64(ssh.Execute("stat -L -c '%s' " + PathWord(path)).Str());
}

bool Exists(SSH& ssh, const std::string& path, std::string test) {
  if (test.empty() || test.find_first_not_of("fdesp") != std::string::npos) test = "e";
  return Run(ssh, "test -" + test + " " + PathWord(path)) == 0;
}

bool IsMissing(SSH& ssh, const std::string& path) {
  const std::string word = PathWord(path);
  const int status = Run(ssh, "test -e " + word + " || test -L " + word);
  if (status > 1 || status < 0) throw axo_err::Error("remote_read");
  return status == 1;
}

FileInfo GetInfo(SSH& ssh, const std::string& path) {
  FileInfo info;
  info.path = path;
  std::istringstream answer(ssh.Execute("stat -L -c '%s %f %X %Y %Z' " + PathWord(path)).Str());
  if (ssh.Result() != 0) return info;
  unsigned mode = 0;
  std::time_t access = 0, modify = 0, change = 0;
  if (!(answer >> info.size >> std::hex >> mode >> std::dec >> access >> modify >> change)) return info;
  info.exists = true;
  info.type = S_ISREG(mode) ? FileInfo::File : S_ISDIR(mode) ? FileInfo::Dir : FileInfo::Other;
  info.access_time = axo_date::DateTime(access);
  info.modify_time = axo_date::DateTime(modify);
  info.change_time = axo_date::DateTime(change);
  return info;
}

DownloadWatcher::DownloadWatcher(std::uint64_t total) : total_(total) {
  AXO_DEBUG(logger, "writing %llu bytes", static_cast<unsigned long long>(total));
}

void DownloadWatcher::OnGetData(const char*, std::size_t size) {
  const std::uint64_t percent = total_ ? received_ * 100 / total_ : 0;
  received_ += size;
  if (percent % 5 != 0 || percent == reported_) return;
  AXO_DEBUG(logger, "readen %d%% (%llu of %llu)", static_cast<int>(percent), static_cast<unsigned long long>(received_),
            static_cast<unsigned long long>(total_));
  reported_ = percent;
}

void CopyFrom(SSH& ssh, const std::string& remote, const std::string& local) {
  DownloadWatcher watcher(Size(ssh, remote));
  std::istream& in = ssh.Execute(ReadCommand(remote)).Out();
  axo_stream::OutStream out(local, std::ios::binary | std::ios::trunc);
  Pump(in, out, &watcher);
  AXO_DEBUG(logger, "Finished: %d", watcher.Finished());
}

void CopyTo(const std::string& local, SSH& ssh, const std::string& remote) {
  DownloadWatcher watcher(axo_file::Info(local).Size());
  axo_stream::InStream in(local, std::ios::binary);
  if (!in.IsOpen()) throw axo_file::Fail("open_r", local);  // the remote file is not emptied for it
  Pump(in, ssh.Execute(WriteCommand(remote)).In(), &watcher);
  AXO_DEBUG(logger, "Finished: %d", watcher.Finished());
}

TmpFile::TmpFile(SSH ssh, const std::string& dir, std::string prefix) : ssh_(std::move(ssh)) {
  path_ = str::Trim(ssh_.Execute("mktemp " + PathWord(axo_file::ConcatPath(dir, prefix + ".XXXXXX"))).Str());
  if (ssh_.Result() != 0) throw axo_err::Error("mktemp");
}

TmpFile::~TmpFile() {
  Quietly("remove", path_, [this] { Run(ssh_, "rm -f " + PathWord(path_)); });
}

RemoteFile::RemoteFile(SSH ssh, const std::string& path) : ssh_(std::move(ssh)), path_(path), copy_("/tmp/conf") {
  if (IsMissing(ssh_, path_)) return;
  content_ = Read(ssh_, path_);
  axo_file::Write(copy_.path, content_);
}

RemoteFile::~RemoteFile() {
  Quietly("write back", path_, [this] {
    const std::string now = axo_file::Read(copy_.path);
    if (now != content_) Replace(ssh_, path_, now);
  });
}

namespace {

// Moves what stands at a path to one that is free. 3 when nothing does.
std::string MoveAway(const std::string& path, const std::string& free) {
  const std::string from = PathWord(path);
  return Shell("[ -e " + from + " ] || [ -L " + from + " ] || exit 3; mv -f " + from + " " + PathWord(free));
}

}  // namespace

RemoveFileJob::RemoveFileJob(SSH ssh, const std::string& path) : ssh_(std::move(ssh)), path_(path) {
  std::time_t number = std::time(nullptr);
  do backup_ = path + "." + str::Str(number++);
  while (!IsMissing(ssh_, backup_));

  const int status = Run(ssh_, MoveAway(path_, backup_));
  if (status == 0) return;
  if (status == 3) {
    backup_.clear();
    return;
  }
  // The line may have broken after the file was moved.
  Quietly("put back", path_, [this] {
    if (!IsMissing(ssh_, backup_) && IsMissing(ssh_, path_)) Rename(ssh_, backup_, path_);
  });
  throw axo_err::Error("remote_rm");
}

void RemoveFileJob::onCommit() {
  if (!backup_.empty()) Remove(ssh_, backup_);
}

void RemoveFileJob::onRollback() {
  if (!backup_.empty() && IsMissing(ssh_, backup_)) throw axo_err::Missed("file", backup_);
  Remove(ssh_, path_);
  if (!backup_.empty()) AssertExec(ssh_, "mv -f " + PathWord(backup_) + " " + PathWord(path_), "remote_rm");
}

}  // namespace ssh_utils::file
