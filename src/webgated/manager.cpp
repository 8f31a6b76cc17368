// Requests to a manager's core process.
#include <fcntl.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/spawn.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cstdio>
#include <map>

#include "http.h"
#include "pages.h"

namespace {

axo_log::Module logger("axo", "core");

constexpr int kTryAgain = 1000;  // milliseconds between two looks at a core that doesn't answer
constexpr int kManyStarts = 4;   // a core that still doesn't answer after them has a fault
constexpr int kPatience = 4000;  // milliseconds that a client waits for such a core: it may have been mended

/// What this process knows of a manager's start.
struct ManagerInit {
  long modules = 0;  // how many the core had loaded when we last looked
  int starts = 0;    // since it answered for the last time
  long long next_start = Events::CurrentTime();
  long long next_connect = 0;
};
std::map<std::string, ManagerInit> manager_init;

std::string SocketPath(const std::string& name) {
  return "tmp/" + name + ".sock";
}

/// Whether requests from outside may go to that manager.
bool ManagerExists(const std::string& name) {
  // Where other managers are installed it can't run: each request of a stranger's would start it in vain, every second.
  if (name == "core") return !axo_file::Exists("bin/index");
  // With a slash it would be a second name for a manager, and one by which its core could be started again.
  if (name.ends_with(".adm") || name.find('/') != std::string::npos) return false;
  struct stat info {};
  const std::string socket = SocketPath(name);
  if (!stat(socket.c_str(), &info) && (info.st_mode & 7) == 6 && axo_file::IsChild("tmp", socket)) return true;
  return axo_client::ManagerRegistered(name);
}

// False when it runs already.
bool StartCore(const std::string& name) {
  AXO_LOG(logger, INFO, "Start panel '%s'", name.c_str());
  // A running core keeps its pid file locked: it may only be too busy to answer.
  if (axo_file::Lock pid_file; !pid_file.TryLock("var/" + name + ".pid", false)) return false;
  axo_proc::Program program;
  program.path = "bin/core";
  program.argv = {program.path, name};
  program.env = axo_proc::OwnEnvironment();
  try {
    axo_proc::SpawnDetached(program);
    return true;
  } catch (const axo_err::System&) {
    throw HttpError("internal", MHD_HTTP_INTERNAL_SERVER_ERROR);
  }
}

class AxoInfo : public Service {
 public:
  AxoInfo(const Binding& binding, MHD_Connection* connection, std::string name)
      : Service(binding, connection), name_(std::move(name)) {
    address_.sun_family = AF_UNIX;
    std::snprintf(address_.sun_path, sizeof(address_.sun_path), "%s", SocketPath(name_).c_str());
  }

  void Start(MHD_Connection* connection, const std::string& method, const std::string& url);
  void SendEnv(const std::string& variable) override;
  void GetEvents(Events& events) override;
  void Process(const Events& events) override;
  std::string BackRequestSuffix() override { return "manager=" + name_; }

 private:
  bool Connect();
  bool TryConnect();
  bool IsConnected(const Events& events);
  void Send();
  void Receive();

  const long long came_ = Events::CurrentTime();
  bool connected_ = false;
  ResHandle socket_;
  sockaddr_un address_{};
  std::string name_;
};

void AxoInfo::Start(MHD_Connection* connection, const std::string& method, const std::string& url) {
  SendHttpEnv(connection, method, url);
  SendEnv("");
  AXO_LOG(logger, TRACE, "%s Last env sent", "SendEnv");
  if (Connect()) Send();
  AddHeader("X-Frame-Options", "SAMEORIGIN");
  KeepLength();
}

void AxoInfo::SendEnv(const std::string& variable) {
  const std::uint64_t size = variable.size();
  outgoing().append(reinterpret_cast<const char*>(&size), sizeof(size)).append(variable);
}

// True when the socket is there or on its way.
bool AxoInfo::TryConnect() {
  if (!axo_file::Exists(address_.sun_path)) return false;
  socket_ = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (!socket_) throw HttpError("internal", MHD_HTTP_INTERNAL_SERVER_ERROR);
  AXO_LOG(logger, TRACE, "%s Got socket %d to connect to manager", "Connect", socket_.fd());
  if (!connect(socket_, reinterpret_cast<const sockaddr*>(&address_), sizeof(address_))) {
    connected_ = true;
    manager_init[name_].starts = 0;
  } else if (errno != EINPROGRESS) {
    AXO_LOG(logger, WARNING, "Manager '%s': connect failed", name_.c_str());
    socket_.Close();
  }
  return bool(socket_);
}

// False while the request has to wait. A core that doesn't answer is started, and left alone as long as its start gets
// on. One that ends whenever it is started keeps nobody waiting.
bool AxoInfo::Connect() {
  const long long now = Events::CurrentTime();
  ManagerInit& init = manager_init[name_];
  const bool due = now >= init.next_connect;
  if (due && TryConnect()) return connected_;
  if (init.starts >= kManyStarts && now - came_ > kPatience) throw HttpError("start", MHD_HTTP_SERVICE_UNAVAILABLE);
  if (!due) return false;

  if (axo_file::Exists("tmp/core.lock") || (name_ != "core" && axo_file::Exists("tmp/" + name_ + ".lock")))
    throw HttpError("locked", MHD_HTTP_LOCKED);
  init.next_connect = now + kTryAgain;
  if (now < init.next_start) return false;
  init.next_start += (now - init.next_start + kTryAgain) / 100 * 100;
  const long modules = str::Int(axo_file::ReadE("tmp/" + name_ + ".startup"));
  const bool gets_on = modules > init.modules;
  init.modules = modules;
  if (gets_on) {
    AXO_LOG(logger, EXTINFO, "Manager '%s' is starting. %d modules loaded", name_.c_str(), static_cast<int>(modules));
  } else if (StartCore(name_)) {
    ++init.starts;
  }
  return false;
}

bool AxoInfo::IsConnected(const Events& events) {
  if (connected_) return true;
  if (socket_) {
    if (!events.HasOut(socket_)) return false;
    int error = 0;
    socklen_t size = sizeof(error);
    connected_ = !getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size) && !error;
    if (!connected_) socket_.Close();
  }
  return connected_ || Connect();
}

void AxoInfo::GetEvents(Events& events) {
  if (connected_) {
    events.Expect(socket_,
                  Events::Except | (AnswerCapacity() ? Events::In : 0) | (outgoing().empty() ? 0 : Events::Out));
  } else if (socket_) {
    events.Expect(socket_, Events::Out);
  } else {
    events.AddDummy();
    events.SetTimeout(manager_init[name_].next_connect);
  }
}

void AxoInfo::Process(const Events& events) {
  const bool before = connected_;
  if (!IsConnected(events)) return;
  if (!before) return Send();
  if (events.HasOut(socket_)) Send();
  if (events.HasIn(socket_)) Receive();
}

void AxoInfo::Send() {
  if (outgoing().empty()) return;
  const ssize_t sent = send(socket_, outgoing().data(), outgoing().size(), MSG_NOSIGNAL);
  if (sent >= 0) {
    outgoing().erase(0, static_cast<size_t>(sent));
  } else if (errno == EPIPE) {
    // It has answered without the rest, and the answer may still be on its way.
    IgnoreBody();
  } else if (errno != EAGAIN) {
    AXO_LOG(logger, WARNING, "Manager write error %d", errno);
    AnswerSetState(Failed);
  }
}

void AxoInfo::Receive() {
  char buffer[65536];
  while (const size_t room = AnswerCapacity()) {
    const ssize_t got = recv(socket_, buffer, std::min(room, sizeof(buffer)), 0);
    if (got > 0) {
      AnswerAdd(buffer, static_cast<size_t>(got));
      continue;
    }
    // When it leaves a part of the request unread, its answer ends with a reset.
    if (!got || errno == ECONNRESET) {
      AnswerSetState(Complete);
    } else if (errno != EAGAIN && errno != EINVAL) {
      AXO_LOG(logger, WARNING, "Manager read error %d", errno);
      AnswerSetState(Failed);
    }
    return;
  }
}

/// The manager that answers at the server's own address.
std::string DefaultManager(const Binding& binding) {
  if (!binding.static_path.empty() && axo_file::Exists(axo_file::ConcatPath(binding.static_path, "index.html")))
    return {};
  axo_stream::InStream index("bin/index");
  if (!index.IsOpen()) return "core";
  for (std::string name; axo_stream::GetLine(index, name, '\n', true);)
    if (ManagerExists(name)) return name;
  return {};
}

std::string ChooseManager(const std::string& url, const Binding& binding) {
  if (url.empty() || url == "manager" || url == "manager/") return DefaultManager(binding);
  std::string name = url;
  if (name.starts_with("manager/")) {
    str::GetWord(name, '/');
  } else if (name.find('/') != std::string::npos) {
    return {};
  }
  return ManagerExists(name) ? name : "";
}

Page AskManager(MHD_Connection* connection, const std::string& name, const std::string& url, const std::string& method,
                const Binding& binding) {
  if (name.empty()) return nullptr;
  // The rules for a manager hold for the other addresses of its pages too.
  if (url != name && !CheckIpAccess(binding, name, connection)) throw HttpError("forbidden", MHD_HTTP_FORBIDDEN);
  // Somebody has put up a notice instead of the panel.
  if (const std::string notice = "manager_" + name; axo_file::Exists("etc/webgated_errpage/" + notice + ".html"))
    throw HttpError(notice, MHD_HTTP_INTERNAL_SERVER_ERROR);
  const auto service = std::make_shared<AxoInfo>(binding, connection, name);
  service->Start(connection, method, url);
  return service;
}

}  // namespace

Page ManagerPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string&,
                 const Binding& binding) {
  return AskManager(connection, ChooseManager(url, binding), url, method, binding);
}

Page ManagerApi2Page(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string&,
                     const Binding& binding) {
  std::string name = url;
  str::GetWord(name, '/');
  if (name.find('/') == std::string::npos) return nullptr;
  name = str::GetWord(name, '/');
  return ManagerExists(name) ? AskManager(connection, name, url, method, binding) : nullptr;
}
