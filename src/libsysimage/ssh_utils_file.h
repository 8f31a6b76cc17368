#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axorpc_ssh.h>

#include <cstdint>
#include <string>

/// Files of another machine, over a connection that is logged in there as root:
///
///   axo_rpc::SSHkey ssh(host, "root", "etc/ssh_id_rsa", "", 22);
///   ssh_utils::file::Write(ssh, "/etc/motd", "Welcome\n");
///
/// Paths may hold anything. Failures are an axo_err::Error of the type that stands behind each function, or the
/// connection's own. A command that is silent for longer than the connection's time limit has failed: set a longer one
/// before large trees are copied or removed.
namespace ssh_utils::file {

std::string Read(axo_rpc::SSH& ssh, const std::string& path);  // remote_read
/// In place: who reads at the same time may see a part, and a line that breaks leaves one. See Replace.
void Write(axo_rpc::SSH& ssh, const std::string& path, const std::string& content);  // remote_write
/// Puts a new file in place of the old one, or of the one that a link leads to; owner and permissions stay. Readers see
/// the one or the other, and after a failure the old one stands.
void Replace(axo_rpc::SSH& ssh, const std::string& path, const std::string& content);  // remote_write
void Touch(axo_rpc::SSH& ssh, const std::string& path);                                // remote_touch
/// With its missing parents.
void MkDir(axo_rpc::SSH& ssh, const std::string& path);  // remote_mkdir
/// A folder with all in it. Nothing there is no error.
void Remove(axo_rpc::SSH& ssh, const std::string& path);                             // remote_rm
void MkLink(axo_rpc::SSH& ssh, const std::string& target, const std::string& path);  // remote_ln
void Chmod(axo_rpc::SSH& ssh, const std::string& path, const std::string& mode);     // remote_chmod

// These report no failure of the command.

void Rename(axo_rpc::SSH& ssh, const std::string& from, const std::string& to);
void Copy(axo_rpc::SSH& ssh, const std::string& from, const std::string& to);
/// 0 when there is none.
std::int64_t Size(axo_rpc::SSH& ssh, const std::string& path);
/// `test` is one letter of the shell's test command: a file (f), a folder (d), a pipe (p), something that isn't empty
/// (s), anything (e). Links are followed. A connection that breaks says no as well: see IsMissing.
bool Exists(axo_rpc::SSH& ssh, const std::string& path, std::string test);

/// Whether nothing stands there, not even a link that leads nowhere. Throws remote_read when the host doesn't say.
bool IsMissing(axo_rpc::SSH& ssh, const std::string& path);

struct FileInfo {
  enum Type : int { File = 0, Dir = 1, Other = 2 };

  std::string path;
  std::int64_t size = 0;
  int type = Other;
  bool exists = false;
  axo_date::DateTime access_time, modify_time, change_time;  // now, when there is none
};

FileInfo GetInfo(axo_rpc::SSH& ssh, const std::string& path);

// Streams of any size. They end early without an error when the other side does: compare sizes where it matters.

void CopyFrom(axo_rpc::SSH& ssh, const std::string& remote, const std::string& local);
/// The remote file is complete when the connection's next command starts.
void CopyTo(const std::string& local, axo_rpc::SSH& ssh, const std::string& remote);

/// Notes in the log how far a transfer is.
class DownloadWatcher {
 public:
  explicit DownloadWatcher(std::uint64_t total);
  virtual void OnGetData(const char* data, std::size_t size);
  virtual bool Finished() const { return received_ == total_; }
  virtual ~DownloadWatcher() = default;

 private:
  std::uint64_t received_ = 0;
  std::uint64_t reported_ = 0;  // percent
  const std::uint64_t total_;
};

/// A new empty file over there, which goes with the object. Throws mktemp.
class TmpFile {
 public:
  TmpFile(axo_rpc::SSH ssh, const std::string& dir, std::string prefix);
  ~TmpFile();
  TmpFile(const TmpFile&) = delete;
  TmpFile& operator=(const TmpFile&) = delete;

  const std::string& Str() const { return path_; }
  operator std::string() const { return path_; }

 private:
  std::string path_;
  axo_rpc::SSH ssh_;
};

/// A copy of a remote file, to be read and changed here. What has changed goes back with the object, as by Replace; a
/// failure then is logged. A missing file reads as an empty one; one that can't be read throws remote_read.
class RemoteFile {
 public:
  RemoteFile(axo_rpc::SSH ssh, const std::string& path);
  ~RemoteFile();
  RemoteFile(const RemoteFile&) = delete;
  RemoteFile& operator=(const RemoteFile&) = delete;

  /// The copy's path.
  const std::string& Str() const { return copy_.path; }
  operator std::string() const { return copy_.path; }

 private:
  axo_rpc::SSH ssh_;
  std::string path_;
  axo_file::Tmp copy_;
  std::string content_;  // as it came
};

/// Removes a remote file or folder; a failed request brings it back, and takes away what was made there since. Nothing
/// there is no error. Throws remote_rm, and the file stands where it was.
class RemoveFileJob : public axo_job::SafeJob {
 public:
  RemoveFileJob(axo_rpc::SSH ssh, const std::string& path);

 protected:
  void onCommit() override;
  void onRollback() override;

 private:
  axo_rpc::SSH ssh_;
  std::string path_;
  std::string backup_;  // where it waits; empty when there was none
};

// Trees, from here to there.

/// Streams an archive of the names in a local folder into a remote one, which is there already, and returns its size.
/// `options` are letters for both tars, such as "z". Throws scp_failed; what has arrived by then stays. The first two
/// leave the connection with a time limit of 300 seconds.
std::uint64_t CopyViaTar(const std::string& name, const std::string& local, axo_rpc::SSH& ssh,
                         const std::string& remote, const std::string& options);
std::uint64_t CopyViaTar(const StringVector& names, const std::string& local, axo_rpc::SSH& ssh,
                         const std::string& remote, const std::string& options);
/// One path, as it is written; the remote folder is made.
std::uint64_t CopyViaTar(const std::string& path, axo_rpc::SSH& ssh, const std::string& remote,
                         const std::string& options);

/// Copy the listed paths below a local folder (empty: the current one) by rsync, whose exit status they return. What it
/// says stands in var/rsync-node-HOST.log. The list is a file with a path in each line, or the paths themselves. The
/// host must be in the file of known hosts. That file's path and the key's hold no blanks or quotes.
int CopyViaRsync(std::string local, const std::string& list, const std::string& host, const std::string& key,
                 const std::string& remote, const std::string& known_hosts, const std::string& options);
int CopyViaRsync(std::string local, const StringVector& paths, const std::string& host, const std::string& key,
                 const std::string& remote, const std::string& known_hosts, const std::string& options);
/// With a port; 0 is the usual one.
int CopyViaRsyncOrvik(std::string local, const std::string& list, const std::string& host, const std::string& key,
                      const std::string& remote, const std::string& known_hosts, int port);
int CopyViaRsyncOrvik(std::string local, const StringVector& paths, const std::string& host, const std::string& key,
                      const std::string& remote, const std::string& known_hosts, int port);

}  // namespace ssh_utils::file
