#include "background.h"

#include <libaxo/axoerr.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axoproc.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>

namespace backup_import {
namespace {

constexpr int Patience = 100'000;  // milliseconds

/// Passes the answer on. Its first byte says that the browser waits.
void Relay(int answer, const std::string& later) {
  std::array<char, 65536> buffer;
  pollfd ready{answer, POLLIN, 0};
  for (ssize_t size, count = 0; (size = read(answer, buffer.data(), count ? buffer.size() : 1)) != 0; ++count) {
    if (size < 0 && errno != EINTR) return;
    if (size > 0 && count > 0 && !axo_file::raw::WriteAll(STDOUT_FILENO, {buffer.data(), static_cast<size_t>(size)}))
      return;
    if (count == 0 && poll(&ready, 1, Patience) == 0) {
      axo_file::raw::WriteAll(STDOUT_FILENO, "Status: 303 See Other\r\nLocation: " + later + "\r\n\r\n");
      return;
    }
  }
}

}  // namespace

Background::Background(const std::string& later) {
  axo_proc::Pipe pipe;
  const ResHandle in = pipe.move_read_side(), out = pipe.move_write_side();
  const pid_t pid = fork();
  if (pid < 0) throw axo_err::System("fork", errno);
  if (pid > 0) {
    close(out.fd());
    close(STDIN_FILENO);
    Relay(in.fd(), later);
    _exit(0);
  }
  setsid();
  std::signal(SIGPIPE, SIG_IGN);
  dup2(out.fd(), STDOUT_FILENO);
}

void Background::ReadRequest() {
  if (!waits_) axo_file::raw::WriteAll(STDOUT_FILENO, "\n");
  waits_ = true;
}

bool Background::IsAlone() const {
  pollfd answer{STDOUT_FILENO, 0, 0};
  return poll(&answer, 1, 0) > 0 && (answer.revents & POLLERR);
}

}  // namespace backup_import
