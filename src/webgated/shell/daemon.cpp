#include "daemon.h"

#include <fcntl.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axouser.h>
#include <sys/socket.h>

#include <ostream>

namespace {

using axo_proc::Execute;

axo_log::Module logger("shell", "core");

constexpr int kNodeSeconds = 10;  // everybody waits while a node is asked
const std::string kNodeFolder = "/usr/local/axo5";

HttpError Failure() {
  return {"shell", MHD_HTTP_INTERNAL_SERVER_ERROR};
}

/// What the daemon here listens on. On a port of its own anybody could be there first, and answer in its place with
/// pages of the panel's own origin.
std::string NewSocket() {
  const std::string folder = "tmp/shell";
  const axo_file::Attrs closed(0700, 0, 0);
  axo_file::MkDir(folder, &closed);
  return folder + "/" + str::hex::Encode(str::Random(12));
}

std::string StartScript(int port, const std::string& user, const std::string& group, const std::string& body) {
  const std::string owner = user + ":" + group, end = "EOF" + str::hex::Encode(str::Random(8));
  return str::Join(StringVector{"cd " + kNodeFolder, "PORT=" + std::to_string(port), "mkdir -p -m 711 shell",
                                "echo $PORT", "exec 1>&-", "SCRIPT=shell/$PORT", "touch $SCRIPT",
                                "trap 'rm -f $SCRIPT $SCRIPT.pid' 0", "chown " + owner + " $SCRIPT",
                                "chmod 500 $SCRIPT", "cat > $SCRIPT <<'" + end + "'\n" + body + "\n" + end,
                                "shellinaboxd -d --port $PORT --disable-ssl -u " + user + " -g " + group +
                                    " -s /:" + owner + ":HOME:" + kNodeFolder + "/$SCRIPT &",
                                "echo $! > $SCRIPT.pid", "wait"},
                   "\n") +
         "\n";
}

}  // namespace

// ---- Its life

ShellDaemon::ShellDaemon(const std::string& descriptor, const std::string& code)
    : script(descriptor),
      password(code),
      alias_("shell/run-" + str::hex::Encode(str::Random(12))),
      file_(descriptor, axo_file::NoFollow) {
  Touch();
  // As long as it has this name, no new file gets its number.
  axo_file::MkHardLink(script, alias_);
  try {
    const std::string text = axo_file::ReadE(alias_);
    text.starts_with("#!/") ? StartHere() : StartOnNode(text);
  } catch (...) {
    axo_file::RemoveFile(alias_);
    throw;
  }
  running_ = true;
  AXO_LOG(logger, INFO, "Start shell daemon on %s", Place().c_str());
}

void ShellDaemon::Start(const StringVector& command, const std::string& input) {
  process = Execute(command, input.empty() ? 0 : Execute::InPipe);
  process.RedirectErrTo(ResHandle(open("var/shellinaboxd.log", O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600))).Run();
  if (input.empty()) return;
  process.In() << input;
  process.CloseIn();
}

void ShellDaemon::StartHere() {
  const std::string user = axo_user::NameByUid(file_.Owner()), group = axo_user::GroupByGid(file_.Group());
  socket_ = NewSocket();
  address = axo_net::SockAddr(socket_);
  Start({"shellinaboxd", "-d", "--unixdomain-only=" + socket_ + ":root:root:600", "--disable-ssl", "-u", user, "-g",
         group, "-s",
         "/:" + user + ":" + group + ":HOME:" + axo_file::ConcatPath(axo_file::GetCurrentDir(), alias_)},
        "");
}

void ShellDaemon::StartOnNode(std::string descriptor) {
  std::string line = str::GetWord(descriptor, '\n');
  const std::string user = axo_proc::Escape(str::GetWord(line)), group = axo_proc::Escape(str::GetWord(line));
  std::string host = str::GetWord(line);
  const std::string ssh_port = str::RGetWord(host, ':');
  if (host.empty() || host.find_first_not_of("0123456789.") != std::string::npos) throw Failure();

  remote_command = {"ssh", "-q", "-o", "StrictHostKeyChecking=yes",  "-o", "BatchMode=yes", "-p", ssh_port,
                    "-i",  line, host, kNodeFolder + "/sbin/getport"};
  const std::string told = str::Trim(Execute(remote_command, Execute::OutPipe).SetTimeout(kNodeSeconds).Str());
  AXO_LOG(logger, EXT, "Got port %s", told.c_str());
  const long port = str::Int(told);
  if (port <= 0 || port > 65535) throw Failure();
  address = axo_net::SockAddr(host, static_cast<int>(port));
  remote_command.back() = "/bin/sh";
  AXO_LOG(logger, EXT, "%s", "Send the start script");
  Start(remote_command, StartScript(address.port(), user, group, descriptor));
}

bool ShellDaemon::IsAllowed() const {
  const axo_file::Info now(script, axo_file::NoFollow | axo_file::IgnoreMissed);
  return running_ && !now.IsMissed() && now.IsSame(file_);
}

std::string ShellDaemon::Place() const {
  return socket_.empty() ? "port " + std::to_string(address.port()) : "socket " + socket_;
}

void ShellDaemon::Stop() {
  if (!running_) return;
  AXO_LOG(logger, INFO, "Stop shell daemon on %s", Place().c_str());
  try {
    process.Terminate();
    if (IsAllowed()) axo_file::RemoveFile(script);
    axo_file::RemoveFile(alias_);
    if (!socket_.empty()) axo_file::RemoveFile(socket_);
    if (!remote_command.empty()) {
      Execute node(remote_command, Execute::InPipe);
      node.SetTimeout(kNodeSeconds).In() << "cd " << kNodeFolder << "\nkill `cat shell/" << address.port() << ".pid`\n";
      node.CloseIn();
      node.Result();
    }
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "The shell daemon on %s has left something behind: %s", Place().c_str(), e.what());
  }
  running_ = false;
}

ShellDaemon::~ShellDaemon() {
  Stop();
}

// ---- Typing the password

ShellDaemon::Session::Session(ShellDaemon& daemon, std::string prefix) : daemon_(daemon), prefix_(std::move(prefix)) {
  SendPassword();
}

void ShellDaemon::Session::SendPassword() {
  link_.Close();
  state = Done;
  if (next_ == daemon_.password.size()) return;
  daemon_.Touch();
  try {
    link_.Connect(daemon_.address);
    state = Typing;
  } catch (const std::runtime_error&) {
    state = Failed;
  }
  const std::string body = prefix_ + "&keys=" + str::hex::Encode(daemon_.password.substr(next_++, 1));
  request_ =
      "POST / HTTP/1.0\r\nContent-Type: application/x-www-form-urlencoded; charset=UTF-8\r\nConnection: close\r\n"
      "Content-length: " +
      std::to_string(body.size()) + "\r\n\r\n" + body;
}

void ShellDaemon::Session::GetEvents(Events& events) const {
  if (state == Typing) link_.GetEvents(events, !request_.empty(), true);
}

void ShellDaemon::Session::Process(const Events& events) {
  if (state != Typing) return;
  std::string answer;
  const auto result = link_.Process(events, request_, answer, 1024);
  if (result == Link::Closed) return SendPassword();
  if (result == Link::Open) return;
  state = Failed;
  link_.Close();
}
