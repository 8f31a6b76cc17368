#include <core/accounts/account.h>
#include <fcntl.h>
#include <libaxo/axoaccess_site.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axouser.h>
#include <libaxo/reshandle.h>
#include <sys/ioctl.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/act_as.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_shell {
namespace {

using tvo_api::Session;

const std::string Daemon = "/usr/bin/shellinaboxd";
const std::string Folder = "shell";
const std::string Mark = "SECRET=";

// The front server opens terminals for a session as long as this file stands.
std::string WrapperPath(const std::string& session) {
  return Folder + "/" + tvo_api::GetAxoName() + "." + session + ".1";
}

// What the front server runs in the browser's terminal. Whoever reaches it must know the code, which the front server
// types when it has seen the prompt.
std::string Wrapper(const std::string& secret, const std::string& user) {
  return "#!/bin/bash\n" + Mark + secret + "\nread -r -s -p ' ' -n " + str::Str(static_cast<long>(secret.size())) +
         " PWD\nif [ \"$PWD\" = \"$SECRET\" ]; then\n/bin/su - " + axo_proc::Escape(user) +
         "\nelse\necho 'Access denied'\nfi\n";
}

/// The code of a wrapper that is as we left it; empty when there is none.
std::string ReadSecret(const std::string& path, const axo_file::Attrs& attrs) {
  const axo_file::Info file(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (file.IsMissed() || !file.IsFile() || file.Owner() != attrs.owner() || file.Group() != attrs.group()) return {};
  std::string text = axo_file::ReadE(path);
  const auto at = text.find(Mark);
  if (at == std::string::npos) return {};
  text.erase(0, at + Mark.size());
  return text.find('\n') == std::string::npos ? std::string() : str::GetWord(text, '\n');
}

/// Opens a terminal on the server for a user.
class ActionUserShell : public tvo_api::FormAction {
 public:
  ActionUserShell() : FormAction("usershell", 1u << account::User) {}
  bool Authorize(const tvo_api::Authen& who) const override {
    return who.ext("shell") == "on" && FormAction::Authorize(who);
  }

  void Get(Session& ses, const std::string&) const override {
    // He may be typing or pasting what another site's page has asked for, and would go on in the terminal.
    if (axo_access::IsForeignSite([&](const char* name) { return ses.conn.env(name); }, true))
      throw axo_err::Access("site", "");
    const std::string user = tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"))->Name;
    const axo_file::Attrs passable(0711, 0, 0);
    axo_file::MkDir(Folder, &passable);
    passable.SafeSet(Folder);
    const bool local = ses.auth.ext("shell_host").empty();
    const axo_file::Attrs closed(0500, local ? 0 : axo_user::Uid("nobody"), local ? 0 : axo_user::Gid("nobody"));
    const std::string path = WrapperPath(ses.auth.id());
    std::string secret = ReadSecret(path, closed);
    if (secret.empty()) {
      secret = str::hex::Encode(str::Random(16));
      // Nobody else ever sees the code, and no terminal half a program.
      axo_file::Replace(path, Wrapper(secret, user), &closed);
    }
    const std::string address = "/shell/" + tvo_api::GetAxoName() + "/1/" + secret + "/";
    ses.NewNode("secret", address);
    // Without the daemon the page stays, and says so. The "#" is for the browser: else it would keep what stands there
    // in a stranger's link, and the terminal's own script runs that when "Connect" is pressed.
    if (ses.conn.format().IsHtml() && axo_file::Exists(Daemon)) ses.Ok(Session::OkUrl, address + "#");
  }
};

// The programs in the terminal see that the one who used it has gone, as when a connection breaks. A user can give a
// process of his own that name, and any device for its input: only whoever the wrapper belongs to has its terminal.
void HangUp(const std::string& wrapper, uid_t owner) {
  constexpr std::size_t longest = 15;  // of the names that the system keeps of processes
  std::vector<axo_proc::Pid_t> running;
  axo_proc::List(axo_file::SplitPath(wrapper).second.substr(0, longest), running, true);
  for (const auto pid : running) {
    const std::string process = "/proc/" + axo_proc::ToString(pid);
    if (tvo_user::StarterOf(pid) != owner) continue;
    if (axo_file::ReadE(process + "/cmdline").find(wrapper) == std::string::npos) continue;
    const ResHandle terminal(open((process + "/fd/0").c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
    if (terminal) ioctl(terminal, TIOCVHANGUP);
  }
}

void EndTerminal(const std::string& session) {
  const std::string wrapper = WrapperPath(session);
  if (!axo_file::Exists(wrapper)) return;
  // The front server runs it by a second name.
  const axo_file::Info file(wrapper, axo_file::NoFollow);
  for (axo_file::Dir other(Folder); other.Read();) {
    const auto info = other.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    if (info.IsMissed() || !info.IsSame(file)) continue;
    axo_file::RemoveFile(other.FullName());
    HangUp(other.FullName(), file.Owner());
  }
}

/// A terminal ends with the session that has opened it: when its user logs out, is suspended or deleted, or gets
/// another password.
class EventDropSession : public tvo_api::Event {
 public:
  EventDropSession() : Event("session.ondrop", "usershell", After, "") {}
  void AfterExecute(Session& ses) const override { EndTerminal(ses.Param("elid")); }
};

/// The panel's own terminal is root's.
class EventDenyShell : public tvo_api::Event {
 public:
  EventDenyShell() : Event("shell", "deny.user.shell", After, "") {}
  void BeforeExecute(Session& ses) const override {
    if (ses.auth.level() == account::User) throw axo_err::Access("function", ses.action.name());
  }
};

TVO_MODULE(action_shell, "tvodb") {
  if (!account::IsCentos8()) new ActionUserShell;
  if (axo_file::Exists(Daemon)) tvo_api::AddFeature("terminal");
  new EventDenyShell;
  new EventDropSession;
}

// Sessions may have ended while the panel didn't run.
TVO_MODULE(action_shell_old, "axo:services") {
  const std::string prefix = std::string(tvo_api::GetAxoName()) + ".";
  for (axo_file::Dir wrapper(Folder, axo_file::IgnoreMissed); wrapper.Read();) {
    if (!wrapper.HasPrefix(prefix)) continue;
    const std::string session = str::CGetWord(wrapper.name().substr(prefix.size()), '.');
    try {
      tvo_api::AuthenById(session);
    } catch (const axo_err::Error&) {
      EndTerminal(session);
    }
  }
}

}  // namespace
}  // namespace tvopriv_action_shell
