/*
 * Starts the client process and carries its lines and their answers over two non-blocking pipes,
 * driven by the caller's event loop. Read gathers bytes until a line is whole, ProcessCommand has
 * the size control answer it, and SaveResult queues the answer for Write, which is suspended while
 * its queue is empty. FinishOnClose works at the other end: it finishes the client's loop when
 * that pipe is closed.
 */
#include "master.h"

#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "protocol.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

short Pending(const ResHandle& handle) {
  pollfd entry{handle, POLLIN, 0};
  return poll(&entry, 1, 0) > 0 ? entry.revents : 0;
}

}  // namespace

std::shared_ptr<MasterSide> MasterSide::Create(const std::string& storage, GlobalSizeControl& control,
                                               backup2::Expect& loop) {
  AXO_LOG(logger, TRACE, "%s ", __func__);
  const std::shared_ptr<MasterSide> side(new MasterSide(control, loop));
  ResHandle output;
  {
    axo_proc::Pipe in, out;
    side->client_.RedirectInTo(in.read_side()).RedirectOutTo(out.write_side()).Run();
    side->input_ = in.move_write_side(O_NONBLOCK);
    output = out.move_read_side(O_NONBLOCK);
  }
  loop.Add(output, POLLIN, side, &MasterSide::Read);
  loop.Add(side->input_, POLLOUT, side, &MasterSide::Write);
  // The order is fixed: CommandClient reads the storage's name first, then the NodeSide
  // constructor reads the token.
  side->write_ = Message(storage) + Message(axo_env::GetEnv("BACKUP_TOKEN"));  // never through the log
  return side;
}

MasterSide::MasterSide(GlobalSizeControl& control, backup2::Expect& loop)
    : control_(control), loop_(loop), client_({"sbin/backup2_copy", "--client"}, 0) {}

MasterSide::~MasterSide() {
  // Closing comes first: the client's loop ends on that hangup, and with the pipe open both sides
  // would wait for each other.
  input_.Close();
  client_.Result();
}

backup2::Expect::Result* MasterSide::Read(ResHandle handle) {
  if (Pending(handle) & POLLHUP) {
    AXO_LOG(logger, WARNING, "Client disconnected. Close");
    return backup2::Expect::erClose;
  }
  char piece[1024];
  ssize_t got;
  while ((got = read(handle, piece, sizeof piece)) > 0) read_.append(piece, static_cast<size_t>(got));
  // EAGAIN means that the pipe is drained. If it held "RELEASE 0", a line end and "RES", one line
  // is served now and "RES" stays in read_ for the next call.
  if (got == 0 || (errno != EAGAIN && errno != EINTR)) return backup2::Expect::erClose;
  while (read_.find('\n') != std::string::npos) ProcessCommand(str::GetWord(read_, '\n'));
  return backup2::Expect::erOk;
}

backup2::Expect::Result* MasterSide::Write(ResHandle handle) {
  while (!write_.empty()) {
    const ssize_t put = write(handle, write_.data(), write_.size());
    if (put <= 0) return errno == EAGAIN || errno == EINTR ? backup2::Expect::erOk : backup2::Expect::erClose;
    write_.erase(0, static_cast<size_t>(put));
  }
  return backup2::Expect::erSuspend;
}

void MasterSide::ProcessCommand(const std::string& line) {
  AXO_LOG(logger, TRACE, "%s line = '%s'", __func__, line.c_str());
  ready_ = true;
  if (const std::string answer = control_.Answer(line); !answer.empty()) SaveResult(answer);
}

void MasterSide::SaveResult(const std::string& text) {
  AXO_LOG(logger, TRACE, "%s result = '%s'", __func__, text.c_str());
  // Asked before appending: Write suspends itself only when the queue is empty, so only then must
  // it be woken.
  if (write_.empty()) loop_.SetEvents(input_, POLLOUT);
  write_ += Message(text);
}

backup2::Expect::Result* FinishOnClose::operator()(ResHandle handle) {
  // DoCommand holds this lock from its line to the answer, so once we have it no answer is under
  // way.
  const axo_thread::SafeSection section(lock_);
  // What woke us may have been an answer that its thread has read by now.
  return Pending(handle) ? backup2::Expect::erFinish : backup2::Expect::erOk;
}

}  // namespace backup2_copy
