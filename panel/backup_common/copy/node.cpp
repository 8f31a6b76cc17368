/*
 * Serves the requests of short-lived calls for one storage, while a loop waits for connections and
 * for the end of input. Each connection gets a thread that goes through Answer and Serve to a
 * deletion or to Store. Store groups files by Key, lets one call at a time work on a backup, and
 * has Add reserve room at the server and start the upload. A side file closes the backup with
 * COMPLETE, and Forget gives the reservation back. DoCommand talks to the server under lock_,
 * which also guards keep_; backups_lock_ guards the map, not the backups in it.
 */
#include "node.h"

#include <backup_common/kit/seal.h>
#include <backup_common/kit/side_files.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <poll.h>
#include <storage/names.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <stdexcept>

#include "commands.h"
#include "deletion.h"
#include "frame.h"
#include "master.h"
#include "protocol.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

/// The token without its secrets.
std::string Harmless(const backup2::BackupToken& token) {
  // What isn't listed is masked, so a parameter that is added later stays out of the log until
  // somebody names it here.
  const StringSet shown{"type", "path", "ip", "port", "url", "username"};
  auto params = str::Split<StringMap>(token.Str(), ";");
  for (auto& [name, value] : params)
    if (!shown.contains(name)) value = "***";
  return str::Join(params, ";");
}

/// What the files of one backup have in common.
std::string Key(const std::string& path) {
  const std::string name = axo_file::Name(path);
  // All files of a backup must come to one key, since turns_ and backups_ go by it. A .dar name is
  // first brought to the form of a .tgz one.
  if (str::EndsWith(name, ".dar")) return GetPrefix(backup2::StripSliceNumber(name) + ".tgz");
  const std::string key = GetPrefix(name);
  if (key.empty()) throw std::runtime_error("Bad backup filename");
  return key;
}

bool IsSideFile(const std::string& name) {
  return str::EndsWith(name, ".info");
}

/// Of an archive; listings have no letter before the date.
bool IsPiece(const std::string& name) {
  return name.find_first_of("FIC") == 0;
}

/// In one run each piece comes once, and only their numbers differ.
bool IsOfAnotherRun(const std::string& name, const StringSet& pieces) {
  // After Fx.part1 and Fx.part2, Fx.part3 belongs to the same run; a second Fx.part1 doesn't, nor
  // does Ix.part1. One stored name is enough to compare with, as Store forgets the backup before
  // it adds a piece of another series.
  if (!IsPiece(name) || pieces.empty()) return false;
  const auto series = [mark = std::string(".part")](const std::string& piece) {
    const size_t at = piece.rfind(mark);
    return at == std::string::npos ? piece : piece.substr(0, at + mark.size());
  };
  return pieces.contains(name) || series(name) != series(*pieces.begin());
}

/// After a loss of power nothing may be missing from a backup that says that it is finished.
void Sync(const backup2::BackupToken& token) {
  if (!token.IsLocal()) return;
  const std::string path = token.GetParam("path");
  const ResHandle folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder || syncfs(folder) != 0) throw axo_file::Fail("write", path);
}

}  // namespace

void CommandClient() {
  std::signal(SIGPIPE, SIG_IGN);  // uploads end properly when the server has gone
  const ResHandle input(STDIN_FILENO);
  const std::string path = ControlSocket(ReadMessage(input));
  AXO_LOG(logger, INFO, "Open control socket '%s'", path.c_str());
  // Listening starts before the server hears from us: a call that came earlier would find no
  // socket to connect to.
  const ResHandle socket = Listen(path);
  axo_thread::SafeLock lock;
  const auto node = std::make_shared<NodeSide>(lock);
  node->DoCommand("RELEASE 0");  // the server waits for a sign that calls can come
  backup2::Expect loop;
  loop.Add(socket, POLLIN, node, &NodeSide::operator());
  loop.Add(input, POLLIN, std::make_shared<FinishOnClose>(lock), &FinishOnClose::operator());
  loop.Run(-1);
}

NodeSide::NodeSide(axo_thread::SafeLock& lock) : token_(ReadMessage(STDIN_FILENO)), lock_(lock) {
  AXO_LOG(logger, INFO, "Client. Backup token = '%s'", Harmless(token_).c_str());
}

NodeSide::~NodeSide() {
  // The calls use backups_, so they end first. Uploads that are left end with that map, which as
  // the last member is destroyed before connections_ and token_.
  for (Call& call : calls_) call.thread.join();
}

backup2::Expect::Result* NodeSide::operator()(ResHandle socket) {
  const int descriptor = accept4(socket, nullptr, nullptr, SOCK_CLOEXEC);
  if (descriptor < 0)
    return errno == EAGAIN || errno == EINTR || errno == ECONNABORTED ? backup2::Expect::erOk
                                                                      : backup2::Expect::erFinish;
  const ResHandle connection(descriptor);
  for (auto call = calls_.begin(); call != calls_.end();) {
    const auto next = std::next(call);
    if (call->done) {
      call->thread.join();
      calls_.erase(call);
    }
    call = next;
  }
  // A list keeps this element in place while others come and go, so the thread's reference to it
  // stays valid.
  Call& call = calls_.emplace_back();
  try {
    call.thread = axo_thread::Handle([this, &call, connection] {
      Answer(connection);
      call.done = true;
    });
  } catch (const axo_thread::Fail& error) {  // the caller sees that there is no answer
    AXO_LOG(logger, ERROR, "%s", error.what());
    calls_.pop_back();
  }
  return backup2::Expect::erOk;
}

void NodeSide::Answer(const ResHandle& connection) {
  std::string answer;
  try {
    answer = str::Append("OK", Serve(Read(connection)), " ");
  } catch (...) {
    answer = "ERR " + Reason();
    AXO_LOG(logger, ERROR, "%s", answer.c_str());
  }
  if (!WriteAll(connection, answer)) AXO_LOG(logger, WARNING, "Nobody waits for the answer '%s'", answer.c_str());
}

std::string NodeSide::Serve(std::string request) {
  const std::string command = str::GetWord(request);
  if (command == "DELETE" || command == "DELETEALL")
    DeleteWithDepends(*backup2::GetStorage(token_), request, command == "DELETEALL");
  if (command == "PUT" || command == "PUTLAST") return Store(request, command == "PUTLAST");
  return {};
}

std::string NodeSide::Store(std::string path, bool last) {
  const std::string mark = " DELETE";
  const bool remove = str::EndsWith(path, mark);
  if (remove) path.resize(path.size() - mark.size());

  const std::string key = Key(path);
  const axo_thread::MultiSafeSection turn(turns_, key);
  try {
    const backup2::StoragePtr storage = backup2::GetStorage(token_);
    const std::string info = storage->GetFileInfo(path);
    AXO_LOG(logger, EXTINFO, "PUT result: '%s'", info.c_str());
    const Upload::File file{str::CGetWord(info), path, remove};
    const std::string seal =
        IsPiece(axo_file::Name(path)) ? backup2::SealOf(token_, path, path) : "";  // while it is here
    // One that was killed has left nobody who wants to know how its uploads have ended.
    if (IsOfAnotherRun(axo_file::Name(file.name), Find(key).pieces)) Forget(key);
    Add(Find(key), file, storage->Size(path), last);
    if (IsSideFile(path)) Forget(key);
    return str::Append(info, seal, " ");
  } catch (...) {
    // Whoever hears of it gives the backup up. If he went on, it would lack what has come so far.
    Forget(key);
    throw;
  }
}

void NodeSide::Add(Backup& backup, const Upload::File& file, std::int64_t size, bool last) {
  // CheckComplete needs this too: the last piece must have arrived before the storage is listed.
  if (backup.upload) backup.upload->Join();
  Report("RESERVE " + std::to_string(size));
  // Counted only after the server has agreed. With 100 and 50 bytes granted and a third file
  // refused, Forget sends RELEASE 150.
  backup.reserved += size;
  const std::string name = axo_file::Name(file.name);
  if (IsSideFile(name)) {
    CheckComplete(file.local, backup.pieces);
    Sync(token_);
  } else if (IsPiece(name)) {
    backup.pieces.insert(name);
  }
  backup.upload = std::make_unique<Upload>(*this, file);
  // Nothing comes after a side file that could tell of its failure.
  if (!last && !IsSideFile(name)) return backup.upload->Run();
  backup.upload->PutLast();
  if (!IsSideFile(name)) return;
  StringMap about = backup2::GetInfo(file.local);
  Report("COMPLETE " + backup2::GetUserName(name) + " " + backup2::GetDate(name) + " " + about["type"] + " " +
         about["size"] + " " + backup2::GetDate(axo_file::Name(about["base"])));
}

NodeSide::Backup& NodeSide::Find(const std::string& key) {
  // The reference is used after this section ends. That works because a map doesn't move its
  // elements, and only the call that has the key's turn takes this one out.
  const axo_thread::SafeSection section(backups_lock_);
  return backups_[key];
}

void NodeSide::Forget(const std::string& key) {
  decltype(backups_)::node_type backup;
  {
    const axo_thread::SafeSection section(backups_lock_);
    // Taken out under the lock but ended outside it: waiting for the upload must not keep other
    // backups from the map.
    backup = backups_.extract(key);
  }
  if (!backup) return;
  backup.mapped().upload.reset();  // it may still run
  if (!backup.mapped().reserved) return;
  try {
    // Sent after the upload has ended, which needs the room until then. A failure is only logged,
    // since in Store's handler it would replace the reason that the caller is to hear.
    DoCommand("RELEASE " + std::to_string(backup.mapped().reserved));
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "%s", error.what());
  }
}

/// A storage may lose a piece, and so may a client that was killed. Then the side file, which would make it a backup,
/// stays away.
void NodeSide::CheckComplete(const std::string& info_file, const StringSet& pieces) {
  const std::string last = str::CGetWord(backup2::GetInfo(info_file)["last-slice"]);
  if (last.empty()) return;
  const auto [folder, name] = axo_file::SplitPath(last);
  StringList listed;
  // A repeated attempt has to start from an empty list, or names of the failed one would stay in
  // it.
  Retry("Cant list", folder, [&, &folder = folder] {
    listed.clear();
    connections_.Use([&](backup2::Storage& storage) { storage.List(listed, folder); });
  });
  const auto check = [&](const std::string& piece) {
    if (!pieces.contains(piece) || std::find(listed.begin(), listed.end(), piece) == listed.end())
      throw std::runtime_error("The storage lacks '" + piece + "'");
  };
  const std::string mark = ".part";
  // With Fx.part3 as the last slice, parts 3, 2 and 1 are asked for; each must have come in this
  // run and be in the storage. A name without the mark is a backup in one piece.
  const size_t at = name.rfind(mark);
  if (at == std::string::npos) return check(name);
  for (long slice = str::Int(name.substr(at + mark.size())); slice > 0; --slice)
    check(name.substr(0, at) + mark + str::Str(slice));
}

std::string NodeSide::DoCommand(const std::string& line) {
  // Held until the answer is read: answers don't say which line they belong to, only the order
  // pairs them.
  const axo_thread::SafeSection section(lock_);
  AXO_LOG(logger, TRACE, "%s command = %s", __func__, line.c_str());
  if (!WriteAll(STDOUT_FILENO, line + "\n")) throw CommandError("Failed to write data to server");
  std::string answer = ReadMessage(STDIN_FILENO);
  if (str::GetWord(answer) != "OK") throw CommandError(answer);
  return answer;
}

void NodeSide::Report(const std::string& line) {
  // DoCommand takes the same lock again, so it has to be one that its holder may enter twice.
  // Holding it here keeps keep_ in step with the answers' order.
  const axo_thread::SafeSection section(lock_);
  keep_ = str::Int(DoCommand(line));
}

void NodeSide::MakeRoom() {
  const axo_thread::SafeSection section(lock_);
  if (!keep_) throw CommandError("Upload failed: the storage is full");
  // With keep_ at 2 this sends DROPONE 1, then DROPONE 0, and the third call throws, unless a
  // Report in between has brought a new count.
  DoCommand("DROPONE " + str::Str(--keep_));
}

}  // namespace backup2_copy
