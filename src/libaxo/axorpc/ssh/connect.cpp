/*
 * Opens an ssh session over a socket dialled here, takes it down again, and turns failures into
 * errors of type "ssh". Connect() dials, gives a copy of the socket to a new session, drives the
 * handshake, then checks the host's key and logs in, in that order, so the password or key
 * signature isn't sent before the host's key has been looked at. Socket and session don't block:
 * library calls go through Repeat(), which waits in Wait() between tries. Whatever throws after
 * the first dial passes through Close(), so a failed Connect() leaves no session behind.
 */
#include <fcntl.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc/ssh/session.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace axo_rpc {

namespace {

// What the library offers by itself, and at the end what old servers know, from which people move their sites.
const char Exchanges[] =
    "curve25519-sha256,curve25519-sha256@libssh.org,ecdh-sha2-nistp256,ecdh-sha2-nistp384,ecdh-sha2-nistp521,"
    "diffie-hellman-group18-sha512,diffie-hellman-group16-sha512,diffie-hellman-group-exchange-sha256,"
    "diffie-hellman-group14-sha256,diffie-hellman-group14-sha1";
const char Macs[] = "hmac-sha2-256-etm@openssh.com,hmac-sha2-512-etm@openssh.com,hmac-sha2-256,hmac-sha2-512,hmac-sha1";
const char UserKeys[] =
    "ssh-ed25519,ecdsa-sha2-nistp521,ecdsa-sha2-nistp384,ecdsa-sha2-nistp256,rsa-sha2-512,rsa-sha2-256,ssh-rsa";

// The first try counts too: the loop goes from 10 down to 1, which makes nine retries at most.
constexpr int Attempts = 10;  // a busy server hangs up on new connections

std::string CallFailed(const char* call, int error) {
  return str::Format("function  '%s' return error. Code '%d'", call, error);
}

// A connected socket. The time-out, in seconds, is for the whole of it.
ResHandle Dial(const std::string& host, int port, int timeout) {
  // The zeroed hints leave the address family open, so the answer may be IPv4 or IPv6. The first
  // entry of the list is the one that is dialled.
  addrinfo hints{}, *found = nullptr;
  hints.ai_socktype = SOCK_STREAM;
  // getaddrinfo takes "*" for this server, whose key would then stand among the known ones as that of all hosts.
  const bool is_name = host != "*";
  // For "*" the lookup is skipped and EAI_NONAME stands for its result, so both cases end in the
  // same "no_host" error while `found` is still null.
  if (const int error = is_name ? getaddrinfo(host.c_str(), str::Str(port).c_str(), &hints, &found) : EAI_NONAME)
    throw ConnectErr(CallFailed("getaddrinfo", error), "no_host");
  const Owner<addrinfo, freeaddrinfo> owner(found);

  // Non-blocking, so that connect() returns at once with EINPROGRESS and the loop below can keep
  // the time. The close-on-exec flag keeps the socket out of programs that this process starts.
  const ResHandle socket =
      ::socket(found->ai_family, found->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, found->ai_protocol);
  if (!socket) throw ConnectErr(CallFailed("socket", errno));
  const int at_once = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
  if (connect(socket, found->ai_addr, found->ai_addrlen) == 0) return socket;
  if (errno != EINPROGRESS) throw ConnectErr(CallFailed("connect", errno));

  // Each poll lasts up to 1000 ms, so the number of turns is the time-out in seconds.
  for (int second = 0; second < timeout; ++second) {
    axo_thread::SetStateC("ssh_connect");
    pollfd wait{socket, POLLOUT, 0};
    if (poll(&wait, 1, 1000) == 0) continue;
    // A writable socket tells only that the attempt has ended. SO_ERROR tells how: 0 when
    // connected, else the error number.
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
    if (error) throw ConnectErr(CallFailed("connect", error));
    return socket;
  }
  throw ConnectErr("timeout");
}

void StartUp() {
  // The initialiser of a local static runs once, even when several threads arrive together, so
  // later calls cost nothing.
  static const bool done = [] {
    axo_thread::Init([] { ssh_init(); });
    return true;
  }();
  static_cast<void>(done);
}

}  // namespace

Fail::Fail(const std::string& object, const std::string& detail, const std::string& value)
    : Error("ssh", "ssh_obj_" + object, value) {
  // With detail "no_host" the message becomes "ssh_detail_no_host" and the reason stays empty;
  // with just the value "timeout" the reason is "(timeout)".
  add_message("detail", detail.empty() ? "" : "ssh_detail_" + detail);
  // The library's own words are for what has no better ones.
  add_param("reason", detail.empty() && !value.empty() ? "(" + value + ")" : "");
}

ConnectErr::ConnectErr(const std::string& value, const std::string& detail) : Fail("connect", detail, value) {}

InternalErr::InternalErr(const std::string& value) : Fail("internal", "", value) {}

SSH::Implementation::Implementation(const std::string& host, const std::string& user, int port)
    : host(host), user(user), port(port), id(NewId()) {
  StartUp();
}

SSH::Implementation::~Implementation() {
  // Result() can throw, and an exception that leaves a destructor ends the program.
  try {
    // Where an error is on its way, nobody waits for a command to end.
    if (!std::uncaught_exceptions()) Result();
  } catch (...) {
    // A thread that was asked to stop; it does so at its next step.
  }
  Close();
}

std::string SSH::Implementation::Error() const {
  if (!session) return "Unknown ssh error: session is null";
  // The library knows nothing of our own deadline, so its text would not mention it.
  if (timed_out) return "timeout";
  const std::string text = ssh_get_error(session.get());
  const int code = ssh_get_error_code(session.get());
  return text.empty() ? str::Format("Unknown ssh error (code %d)", code)
                      : str::Format("%s (code %d)", text.c_str(), code);
}

// The value for "not yet" is a parameter because the handshake uses SSH_AGAIN and the logins use
// SSH_AUTH_AGAIN.
int SSH::Implementation::Repeat(int again, const std::function<int()>& call) {
  for (;;) {
    const int result = call();
    if (result != again) return result;
    if (!Wait()) return SSH_ERROR;
  }
}

void SSH::Implementation::Connect() {
  Close();
  // Left set by an earlier command, it would make Wait() give up at once and the handshake fail.
  timed_out = false;
  if (!login) throw ConnectErr("Connection implementation not set");
  try {
    for (int attempt = Attempts;; --attempt) {
      const ResHandle socket = Dial(host, port, timeout ? timeout : 10);
      // Both descriptors mean the same connection. A single one would have two owners and be
      // closed twice.
      const int fd = fcntl(socket, F_DUPFD_CLOEXEC, 0);  // the library closes its own
      session.reset(ssh_new());
      // The library copies the strings it is given, so a temporary such as the one from
      // HostKeyTypes() needs to live no longer than the call.
      const auto set = [this](ssh_options_e option, const void* value) {
        ssh_options_set(session.get(), option, value);
      };
      const bool no = false;
      set(SSH_OPTIONS_PROCESS_CONFIG, &no);
      set(SSH_OPTIONS_FD, &fd);
      set(SSH_OPTIONS_HOST, host.c_str());
      set(SSH_OPTIONS_USER, user.c_str());
      set(SSH_OPTIONS_KNOWNHOSTS, "/dev/null");  // we look for ourselves
      set(SSH_OPTIONS_GLOBAL_KNOWNHOSTS, "/dev/null");
      set(SSH_OPTIONS_HOSTKEYS, HostKeyTypes(*this).c_str());
      set(SSH_OPTIONS_PUBLICKEY_ACCEPTED_TYPES, UserKeys);
      set(SSH_OPTIONS_KEY_EXCHANGE, Exchanges);
      set(SSH_OPTIONS_HMAC_C_S, Macs);
      set(SSH_OPTIONS_HMAC_S_C, Macs);
      // Without this ssh_connect would block instead of returning SSH_AGAIN, and the time-out in
      // Wait() would never get its turn.
      ssh_set_blocking(session.get(), 0);
      if (Repeat(SSH_AGAIN, [this] { return ssh_connect(session.get()); }) == SSH_OK) break;

      const auto error = Error();
      // Only a broken connection is worth another try. A time-out reads "timeout" and a failed
      // negotiation has other words, so both are thrown at once.
      if (attempt == 1 || !error.starts_with("Socket error")) {
        AXO_LOG(ssh_logger, ERROR, "ssh handshake error '%d'", ssh_get_error_code(session.get()));
        throw ConnectErr(error);
      }
      AXO_LOG(ssh_logger, EXTINFO, "ssh handshake error '%d'. retrying, %d retries remaining",
              ssh_get_error_code(session.get()), attempt - 1);
      Close();
      axo_proc::Sleep(500);
    }
    VerifyHostKey(*this);
    login();
    event.reset(ssh_event_new());
    ssh_event_add_session(event.get(), session.get());
  } catch (...) {
    Close();
    throw;
  }
}

void SSH::Implementation::Close() noexcept {
  // Channel and event refer to the session and must go before it; the disconnect needs it alive,
  // so freeing it comes last. Empty members are passed over, so closing twice does nothing more.
  channel.reset();
  event.reset();
  if (session) ssh_disconnect(session.get());
  session.reset();
}

SSH::SSH(const std::string& host, const std::string& user, int port)
    : impl_(std::make_shared<Implementation>(host, user, port)) {}

SSH::~SSH() = default;

}  // namespace axo_rpc
