#include <libaxo/axoclient.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axothread_state.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <sstream>

namespace axo_client {

namespace {

axo_log::Module logger("rpc", "core");

// The writing side of a connection. When it goes, the panel reads to the end; its answer can still come.
class HalfStream : public axo_stream::Stream {
 public:
  explicit HalfStream(const ResHandle& socket) : Stream(Socket{socket}, std::ios::out), socket_(socket) {}
  ~HalfStream() override {
    flush();
    shutdown(socket_, SHUT_WR);
  }

 private:
  ResHandle socket_;
};

// Runs bin/core NAME, detached from this process. False when a lock file forbids it.
bool StartManager(const std::string& name) {
  if (axo_file::Exists("tmp/core.lock") || (name != "core" && axo_file::Exists("tmp/" + name + ".lock"))) return false;

  // Between fork and exec a process of many threads may do next to nothing.
  const char* const argv[] = {"bin/core", name.c_str(), nullptr};
  sigset_t none;
  sigemptyset(&none);
  const pid_t pid = fork();
  if (pid < 0) throw axo_err::System("fork", errno);
  if (pid == 0) {
    close_range(3, ~0U, 0);
    setsid();  // what it starts for customers must not reach the terminal of this process
    if (fork() == 0) {
      // Ignored and blocked signals are inherited, and the core waits for children of its own.
      signal(SIGCHLD, SIG_DFL);
      signal(SIGPIPE, SIG_DFL);
      sigprocmask(SIG_SETMASK, &none, nullptr);
      execv(argv[0], const_cast<char* const*>(argv));
    }
    _exit(1);
  }
  while (waitpid(pid, nullptr, 0) < 0 && errno == EINTR) {
  }
  return true;
}

ResHandle TryConnect(const std::string& path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (path.size() >= sizeof address.sun_path) throw Fail("open", path);
  std::memcpy(address.sun_path, path.c_str(), path.size());
  ResHandle socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (socket && connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) socket.Close();
  return socket;
}

ResHandle TryConnect(const StringList& paths) {
  for (const auto& path : paths)
    if (auto socket = TryConnect(path)) return socket;
  return {};
}

// An empty handle means that the panel doesn't run and must not be started.
ResHandle IntConnect(const std::string& name, bool internal) {
  const std::string base = "tmp/" + name;
  StringList paths = {base + (internal ? ".adm.sock" : ".sock")};
  // What the panel itself started comes in by a door of its own.
  if (internal && axo_env::GetEnv("AXO_INTERNAL") == name) paths.push_front(base + ".adm.internal");

  // A panel that still loads its modules says how far it is, and is waited for as long as it gets on.
  long progress = 0;
  if (auto socket = TryConnect(paths)) return socket;
  for (int pass = 1; pass <= 60;) {
    const int error = errno;
    AXO_DEBUG(logger, "Connect failed with code %d sleep %d seconds", error, pass);
    const long now = str::Int(axo_file::ReadE(base + ".startup"));
    if (now <= progress) {
      ++pass;
      if (!StartManager(name)) return {};
    }
    progress = now;
    for (int look = 0; look < 20; ++look) {  // somebody waits for us
      axo_proc::Sleep(25);
      if (auto socket = TryConnect(paths)) return socket;
    }
  }
  throw Fail("open", name);
}

std::unique_ptr<Protocol> Bind(const ResHandle& socket) {
  auto protocol = std::make_unique<Protocol>();
  protocol->set_in(
      std::make_unique<axo_stream::Stream>(axo_stream::Stream::Socket{socket}, std::ios::in | std::ios::out));
  protocol->set_out(std::make_unique<HalfStream>(socket));
  return protocol;
}

}  // namespace

Protocol::Protocol() = default;

Protocol::~Protocol() {
  out_.reset();
}

void Protocol::set_in(std::unique_ptr<std::istream> stream) {
  in_ = std::move(stream);
}

void Protocol::set_out(std::unique_ptr<std::ostream> stream) {
  out_ = std::move(stream);
}

void Protocol::SendData(const char* data, size_t size) {
  axo_err::Assert(out_, "request already complete");
  if (!out_->write(data, static_cast<std::streamsize>(size))) throw Fail("write");
}

void Protocol::SendEnv(const std::string& entry) {
  axo_err::Assert(!env_sent_, "Enviroument already sent");
  const auto size = static_cast<int32_t>(entry.size());
  SendData(reinterpret_cast<const char*>(&size), sizeof size);
  if (size)
    SendData(entry.data(), entry.size());
  else
    env_sent_ = true;
}

void Protocol::SendRequest(const char* data, size_t size) {
  if (!env_sent_) SendEnv("");
  SendData(data, size);
}

void Protocol::RequestComplete() {
  axo_err::Assert(out_, "request already complete");
  if (!env_sent_) SendEnv("");
  if (!out_->flush()) throw Fail("write");
  out_.reset();
}

size_t Protocol::GetAnswer(char* buffer, size_t size) {
  in_->read(buffer, static_cast<std::streamsize>(size));
  if (in_->bad()) {
    axo_thread::SetStateC("read");  // a thread that was stopped in there goes on stopping
    throw Fail("read");
  }
  return static_cast<size_t>(in_->gcount());
}

std::string Protocol::GetAnswer() {
  std::string answer;
  char piece[16384];
  while (const size_t size = GetAnswer(piece, sizeof piece)) answer.append(piece, size);
  return answer;
}

std::string Protocol::Ask(const std::string& query, const std::string& caller) {
  SendEnv("REQUEST_METHOD=POST");
  SendEnv("REMOTE_ADDR=" + caller);
  SendEnv("SERVER_ADDR=" + caller);
  SendEnv("CONTENT_LENGTH=" + std::to_string(query.size()));
  SendRequest(query.data(), query.size());
  RequestComplete();
  return GetAnswer();
}

std::string Protocol::GetEnv() {
  const auto read = [this](char* to, size_t size) {
    if (GetAnswer(to, size) != size) throw Fail("get_env");
  };
  int32_t left = 0;
  read(reinterpret_cast<char*>(&left), sizeof left);
  if (left < 0) throw Fail("get_env");
  std::string entry;
  for (char piece[1024]; left;) {  // the length is the peer's word: memory is taken only for what came
    const int32_t size = std::min<int32_t>(left, sizeof piece);
    read(piece, size);
    entry.append(piece, size);
    left -= size;
  }
  return entry;
}

std::unique_ptr<Protocol> Connect(const std::string& manager, bool internal) {
  const auto socket = IntConnect(manager, internal);
  if (!socket) throw Fail("locked");
  return Bind(socket);
}

Local::Local(const std::string& manager, const std::string& caller) : manager_(manager), caller_(caller) {}

Result Local::DoQuery(const std::string& query) {
  for (int attempts = 3; attempts > 0;) {
    const auto socket = IntConnect(manager_, true);
    if (!socket) {
      if (!wait_locked_) throw Fail("locked");
      axo_proc::Sleep(2000);
      continue;
    }
    std::istringstream answer(Bind(socket)->Ask(query, caller_));
    const Result result(axo_xml::Xml(answer), relocalize_, wait_locked_);
    if (!result.is_aborted()) return result;
    --attempts;
  }
  throw axo_err::Error("too_many_retry");
}

bool ManagerRegistered(const std::string& name) {
  if (name == "core") return true;
  for (auto text = axo_file::ReadE("etc/axolist.conf"); !text.empty();) {
    auto line = str::Trim(str::GetWord(text, '\n'));
    if (str::GetWord(line) == "manager" && str::Trim(line) == name) return true;
  }
  return false;
}

}  // namespace axo_client
