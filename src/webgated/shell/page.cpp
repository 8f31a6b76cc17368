// /shell/MANAGER/KEY/PASSWORD/...: a terminal in the browser. The descriptor of the session in the cookie is all that
// allows it, and each request needs it.
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <sys/socket.h>

#include "../http.h"
#include "../pages.h"
#include "daemon.h"

namespace {

axo_log::Module logger("shell", "core");

constexpr int kLookAgain = 1000;       // milliseconds after which a descriptor that has gone is missed
constexpr int kSignOfLife = 120000;    // and between two words to the panel that somebody types
constexpr size_t kFormStart = 4096;    // the terminal's id stands before its keys
constexpr size_t kAnswerStart = 1024;  // and before its output

/// The terminal's pages share the panel's origin. They bring their script in the page, and evaluate what it receives.
/// What a program shows can hold links: the page behind one must not lead the terminal to a copy of the log-in page.
const char kPolicy[] =
    "Content-Security-Policy: default-src 'self' 'unsafe-inline' 'unsafe-eval'; object-src 'none'; base-uri 'none'; "
    "form-action 'self'; frame-ancestors 'self'\r\n"
    "Cross-Origin-Opener-Policy: same-origin\r\n";

/// By the descriptor's path.
std::map<std::string, std::shared_ptr<ShellDaemon>> shell_daemons;

std::string Between(const std::string& text, const std::string& before, char behind) {
  const auto at = text.find(before);
  return at == std::string::npos ? std::string() : str::CGetWord(text.substr(at + before.size()), behind);
}

/// Who is logged in, for the panel.
struct Visitor {
  std::string manager, session, ip;

  // What is typed doesn't reach the panel, which would end the session as unused. Nobody waits for its answer.
  void ShowAlive() const {
    std::string request;
    for (const std::string& variable :
         StringVector{"REQUEST_METHOD=GET", "QUERY_STRING=func=whoami&out=xml", "REMOTE_ADDR=" + ip,
                      "HTTP_COOKIE=" + manager + "ses5=" + session, ""}) {
      const std::uint64_t size = variable.size();
      request.append(reinterpret_cast<const char*>(&size), sizeof(size)).append(variable);
    }
    const axo_net::SockAddr address("tmp/" + manager + ".sock");
    const ResHandle core(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (core && !connect(core, address.addr(), address.addrsize()))
      send(core, request.data(), request.size(), MSG_NOSIGNAL);
  }
};

class ShellInfo : public Relay {
 public:
  ShellInfo(const Binding& binding, MHD_Connection* connection, const std::string& method, const std::string& path,
            std::shared_ptr<ShellDaemon> daemon, Visitor visitor)
      : Relay(binding, connection, "shell"), daemon_(std::move(daemon)), visitor_(std::move(visitor)) {
    trusts_length = true;
    // The daemon would write the referring address into its log, and the password with it.
    request = method + " /" + EscapePath(path) + " HTTP/1.0\r\n" + ForwardedHeaders(connection, {"cookie", "referer"}) +
              "Connection: close\r\n\r\n";
  }

  ~ShellInfo() override {
    // Only a hand-off that has failed is made again: a terminal that is past it would show the password.
    if (const auto typing = Typing(); typing && typing->state == ShellDaemon::Session::Failed)
      daemon_->sessions.erase(terminal_session_);
    daemon_->Touch();
  }

  void GetEvents(Events& events) override {
    if (!link && MayGo()) {
      if (retry_at_ > Events::CurrentTime()) return events.SetTimeout(retry_at_);
      daemon_->Touch();
      try {
        link.Connect(daemon_->address);
      } catch (const std::runtime_error&) {
        return Fail(Failure());
      }
    }
    ExpectPump(events);
  }

  void Process(const Events& events) override {
    const auto typing = Typing();
    if (!daemon_->IsAllowed() || (typing && typing->state == ShellDaemon::Session::Failed)) throw Failure();
    if (!link) return;
    const auto result = Pump(events);
    if (result == Link::Unreachable) {
      AXO_LOG(logger, WARNING, "Failed to connnect %d", link.error());
      throw Failure();
    }
    if (result != Link::Refused) return;
    // It may be starting still.
    link.Close();
    retry_at_ = Events::SameTime(100);
    if (!daemon_->process.IsAlive()) throw Failure();
    if (retry_at_ >= connect_deadline_) AnswerSetState(Failed);
  }

  bool ProcessHead(std::string& head) override {
    head += kPolicy;
    return true;
  }

  // A password that comes before the script reads would be shown, and lost. Its first output says that it does.
  std::string ProcessContent(const std::string& text) override {
    if (body_.empty() || answer_.size() >= kAnswerStart) return text;
    answer_ += text.substr(0, kAnswerStart);
    const std::string id = Between(answer_, "\"session\":\"", '"');
    if (id.empty() || Between(answer_, "\"data\":\"", '"').empty() || daemon_->sessions.contains(id)) return text;
    AXO_LOG(logger, EXT, "%s", "New terminal session");
    const std::string form = str::CGetWord(body_, std::string("&keys="));
    daemon_->sessions.try_emplace(id, *daemon_, terminal_session_.empty() ? form + "&session=" + id : form);
    return text;
  }

 private:
  const ShellDaemon::Session* Typing() const {
    const auto found = daemon_->sessions.find(terminal_session_);
    return found == daemon_->sessions.end() ? nullptr : &found->second;
  }

  /// Not before it is known which terminal is meant, nor while the password is typed into that.
  bool MayGo() {
    if (!examined_) {
      if (!IsRequestComplete() && outgoing().size() < kFormStart) return false;
      examined_ = true;
      body_ = outgoing().substr(0, kFormStart);
      terminal_session_ = str::url::Decode(Between("&" + body_, "&session=", '&'));
      if (body_.find("&keys=") != std::string::npos && daemon_->next_sign_of_life <= Events::CurrentTime()) {
        daemon_->next_sign_of_life = Events::CurrentTime() + kSignOfLife;
        visitor_.ShowAlive();
      }
    }
    return !Typing() || Typing()->state == ShellDaemon::Session::Done;
  }

  const std::shared_ptr<ShellDaemon> daemon_;
  const Visitor visitor_;
  long long retry_at_ = 0;
  const long long connect_deadline_ = Events::SameTime(60000);
  bool examined_ = false;
  std::string body_, answer_;  // their beginnings
  std::string terminal_session_;
};

}  // namespace

Page ShellPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string&,
               const Binding& binding) {
  std::string rest = url;
  const std::string manager = str::GetWord(rest, '/'), key = str::GetWord(rest, '/'),
                    password = str::GetWord(rest, '/');
  const StringVector sessions = Cookies(connection, manager + "ses5");
  if (sessions.empty() || sessions.back().empty()) return nullptr;
  const std::string name = manager + "." + sessions.back() + "." + key, script = "shell/" + name;
  auto running = shell_daemons.find(script);
  const bool runs = running != shell_daemons.end() && running->second->IsAllowed();
  if (!runs && !ReadGrant("shell", name)) return nullptr;
  AXO_LOG(logger, EXT, "Shell request %s from manager '%s'", EscapePath(rest).c_str(), EscapePath(manager).c_str());

  if (!runs) running = shell_daemons.insert_or_assign(script, std::make_shared<ShellDaemon>(script, password)).first;
  if (running->second->password != password) return nullptr;
  return std::make_shared<ShellInfo>(
      binding, connection, method, rest, running->second,
      Visitor{manager, sessions.back(), axo_net::SockAddr(ClientAddress(connection)).ip()});
}

void ShellGetEvents(Events& events) {
  for (const auto& [script, daemon] : shell_daemons) {
    for (const auto& [id, session] : daemon->sessions) session.GetEvents(events);
    events.SetTimeout(Events::CurrentTime() + kLookAgain);
  }
}

void ShellProcess(const Events& events) {
  std::erase_if(shell_daemons, [&events](const auto& entry) {
    ShellDaemon& daemon = *entry.second;
    for (auto& [id, session] : daemon.sessions) session.Process(events);
    const bool idle = entry.second.use_count() == 1;
    if (daemon.IsAllowed() && !(idle && (daemon.expire <= Events::CurrentTime() || !daemon.process.IsAlive())))
      return false;
    daemon.Stop();
    return true;
  });
}

void ShellFinish() {
  shell_daemons.clear();
}
