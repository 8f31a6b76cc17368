#include <libaxo/axorpc/ssh/session.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axothread_state.h>
#include <poll.h>

#include <algorithm>

namespace axo_rpc {

axo_log::Module ssh_logger("libaxo", "core");

namespace {

constexpr size_t MaxOutput = 64 << 20;  // bytes that wait for a reader
constexpr int KeepAlive = 10;           // seconds
constexpr int NoStatus = 255;           // as the ssh program has it

// The command's output.
class Reader : public std::streambuf {
 public:
  explicit Reader(SSH::Implementation& ssh) : ssh_(ssh) {}

 protected:
  int_type underflow() override {
    while (ssh_.output.empty()) {
      const bool over = ssh_.IsOver();
      if (over && (!ssh_.channel || ssh_is_connected(ssh_.session.get()))) return traits_type::eof();
      if (over || !ssh_.Wait()) throw std::ios_base::failure("SSH::underflow error reading stdout channel");
    }
    piece_ = std::exchange(ssh_.output, {});
    setg(piece_.data(), piece_.data(), piece_.data() + piece_.size());
    return traits_type::to_int_type(*gptr());
  }

 private:
  SSH::Implementation& ssh_;
  std::string piece_;
};

// The command's input.
class Writer : public std::streambuf {
 public:
  explicit Writer(SSH::Implementation& ssh) : ssh_(ssh), piece_(std::max<size_t>(ssh.buffer_size, 1), 0) {
    setp(piece_.data(), piece_.data() + piece_.size());
  }

 protected:
  int sync() override {
    const std::string piece(pbase(), pptr());
    setp(piece_.data(), piece_.data() + piece_.size());
    ssh_.Write(piece.data(), piece.size());
    return 0;
  }
  int_type overflow(int_type c) override {
    sync();
    return traits_type::eq_int_type(c, traits_type::eof()) ? traits_type::not_eof(c)
                                                           : sputc(traits_type::to_char_type(c));
  }

 private:
  SSH::Implementation& ssh_;
  std::string piece_;
};

}  // namespace

std::string NewId() {
  return str::hex::Encode(str::Random(3));
}

bool SSH::Implementation::Wait() {
  if (timed_out) return false;
  for (int second = 0; !timeout || second < timeout; ++second) {
    if (deadline && std::chrono::steady_clock::now() > *deadline) break;
    axo_thread::SetStateC("ssh");
    const bool more = ssh_get_poll_flags(session.get()) & SSH_WRITE_PENDING;
    pollfd wait{ssh_get_fd(session.get()), static_cast<short>(more ? POLLIN | POLLOUT : POLLIN), 0};
    if (poll(&wait, 1, 1000) != 0) {
      if (event) ssh_event_dopoll(event.get(), 0);
      return true;
    }
    if (second % KeepAlive == KeepAlive - 1) ssh_send_ignore(session.get(), "");
  }
  AXO_LOG(ssh_logger, INFO, "id=%s Timeout was reached", id.c_str());
  timed_out = true;
  return false;
}

// Keeps the output as it comes. What it says of errors goes: unread, it would stop the command.
void SSH::Implementation::Listen() {
  callbacks = {};
  callbacks.userdata = this;
  callbacks.channel_data_function = [](ssh_session, ssh_channel, void* data, uint32_t size, int is_error, void* self) {
    auto& ssh = *static_cast<Implementation*>(self);
    if (!is_error && ssh.wanted) ssh.output.append(static_cast<char*>(data), size);
    return static_cast<int>(size);
  };
  callbacks.channel_exit_status_function = [](ssh_session, ssh_channel, int status, void* self) {
    static_cast<Implementation*>(self)->reported = status;
  };
  ssh_callbacks_init(&callbacks);
  ssh_set_channel_callbacks(channel.get(), &callbacks);
}

void SSH::Implementation::Write(const char* from, size_t size) {
  while (size > 0 && channel && !ssh_channel_is_closed(channel.get())) {
    const int written = ssh_channel_write(channel.get(), from, static_cast<uint32_t>(std::min(size, MaxOutput)));
    if (written > 0) {
      from += written;
      size -= written;
    } else if (!ssh_channel_is_closed(channel.get()) &&
               (written == SSH_ERROR || output.size() > MaxOutput || !Wait())) {
      throw std::ios_base::failure("SSH::overflow error writing stdout channel");
    }
  }
}

void SSH::Implementation::Start(const std::string& command) {
  Result();
  if (!session || !ssh_is_connected(session.get())) Connect();
  timed_out = false;
  output.clear();
  reported = -1;
  const auto shown = WithoutSecrets(command);
  AXO_LOG(ssh_logger, INFO, "id=%s Run ssh command '%s' on %s@%s", id.c_str(), shown.c_str(), user.c_str(),
          host.c_str());

  channel.reset(ssh_channel_new(session.get()));
  wanted = true;
  Listen();
  if (Repeat(SSH_AGAIN, [this] { return ssh_channel_open_session(channel.get()); }) != SSH_OK) {
    channel.reset();
    throw InternalErr(Error());
  }
  if (Repeat(SSH_AGAIN, [&] { return ssh_channel_request_exec(channel.get(), command.c_str()); }) != SSH_OK) {
    channel.reset();
    throw Fail("command", "", "Failed to run command '" + shown + "' on the remote host: " + Error());
  }

  auto reader = std::make_unique<Reader>(*this);
  auto writer = std::make_unique<Writer>(*this);
  out.rdbuf(reader.get());
  in.rdbuf(writer.get());
  out_buffer = std::move(reader);
  in_buffer = std::move(writer);
  idle = false;
}

void SSH::Implementation::CloseIn() {
  if (!channel) return;
  in.flush();
  ssh_channel_send_eof(channel.get());
  while (!IsOver() && output.size() <= MaxOutput)
    if (!Wait()) return;
}

int SSH::Implementation::Result() {
  if (idle) return status;
  idle = true;
  status = NoStatus;  // if this is cut short
  const std::unique_ptr<void, std::function<void(void*)>> closed(this, [this](void*) { channel.reset(); });
  wanted = false;
  output.clear();
  in.flush();
  ssh_channel_send_eof(channel.get());
  while (reported < 0 && !ssh_channel_is_closed(channel.get()) && Wait()) {
  }
  if (timed_out && reported <= 0)
    status = TimedOut;
  else if (reported >= 0)
    status = reported;
  AXO_LOG(ssh_logger, INFO, "id=%s Ssh command finished with status %d", id.c_str(), status);
  id = NewId();
  return status;
}

void SSH::SetTimeout(int seconds) {
  impl_->timeout = seconds;
}

void SSH::SetDeadline(int seconds) {
  impl_->deadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
}

void SSH::SetBufferSize(size_t bytes) {
  impl_->buffer_size = bytes;
}

void SSH::Connect() {
  impl_->Result();
  impl_->Connect();
}

void SSH::Disconnect() {
  impl_->Result();
  impl_->Close();
}

SSH& SSH::Execute(const std::string& command) {
  AXO_LOG(ssh_logger, EXTINFO, "id=%s execute", impl_->id.c_str());
  impl_->Start(command);
  return *this;
}

std::ostream& SSH::In() {
  if (impl_->idle) throw InternalErr("Write to closed ssh chanel");
  return impl_->in;
}

std::istream& SSH::Out() {
  if (impl_->idle) throw InternalErr("Read from closed ssh chanel");
  return impl_->out;
}

void SSH::CloseIn() {
  impl_->CloseIn();
}

std::string SSH::Str(size_t most) {
  std::string text, piece(1 << 16, '\0');
  auto& from = Out();
  while (from.peek() != std::istream::traits_type::eof()) {  // what came before a silence counts
    text.append(piece, 0, static_cast<size_t>(from.readsome(piece.data(), static_cast<std::streamsize>(piece.size()))));
    if (text.size() <= most) continue;
    impl_->idle = true;  // nobody waits for its end
    impl_->Close();
    throw InternalErr("The answer of " + impl_->host + " is too long");
  }
  axo_thread::SetStateC("ssh");  // a thread that was stopped in there goes on stopping
  return text;
}

int SSH::Result() {
  return impl_->Result();
}

}  // namespace axo_rpc
