// Programs that answer requests.
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc/spawn.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <list>
#include <stdexcept>

#include "pages.h"

namespace {

axo_log::Module logger("cgi", "core");

constexpr int kPatience = 3000;  // milliseconds in which a program may end by itself
constexpr int kLook = 100;
// So much of a long request is there when its program starts. From strangers no program takes more: any that waited for
// the rest would hold a megabyte of memory, and a thousand of them a small server's.
constexpr size_t kBegin = 65536;

/// A program whose request is over.
struct Leaving {
  pid_t pid;
  long long deadline;
};
std::list<Leaving> leaving;

/// Collects a program that has ended; never waits.
bool Collect(pid_t pid, int flags = WNOHANG) {
  int status = 0;
  const pid_t found = waitpid(pid, &status, flags);
  if (!found || (found < 0 && errno == EINTR)) return false;
  if (found < 0) {
    AXO_LOG(logger, WARNING, "Failed to erase zombie %d", pid);
  } else if (WIFEXITED(status)) {
    AXO_LOG(logger, EXTINFO, "CGI finished with status %d", WEXITSTATUS(status));
  } else if (WIFSIGNALED(status)) {
    AXO_LOG(logger, WARNING, "CGI killed with signal %d", WTERMSIG(status));
  } else {
    AXO_LOG(logger, WARNING, "CGI existed with unknown status %X", static_cast<unsigned>(status));
  }
  return true;
}

class CgiInfo : public Service {
 public:
  CgiInfo(const Binding& binding, MHD_Connection* connection, const std::string& method, const std::string& url,
          std::string path)
      : Service(binding, connection), path_(std::move(path)) {
    SendHttpEnv(connection, method, url);
  }
  ~CgiInfo() override;

  void SendEnv(const std::string& variable) override { env_.push_back(variable); }
  void GetEvents(Events& events) override;
  void Process(const Events& events) override;

 private:
  void Start();
  void ReadOutput();
  void EndOutput();
  void WriteInput();

  const std::string path_;
  std::vector<std::string> env_;
  ResHandle output_;
  ResHandle input_;
  pid_t pid_ = -1;
  long long silent_since_ = 0;  // its output has ended
};

void CgiInfo::Start() {
  AXO_LOG(logger, INFO, "Start '%s'", path_.c_str());
  int out[2], in[2];
  if (pipe2(out, O_CLOEXEC)) throw std::runtime_error("Failed to create pipes");
  output_ = out[0];
  const ResHandle program_output(out[1]);
  if (pipe2(in, O_CLOEXEC)) throw std::runtime_error("Failed to create pipes");
  const ResHandle program_input(in[0]);
  input_ = in[1];

  axo_proc::Program program;
  program.path = path_;
  program.argv = {path_};
  program.env = std::move(env_);
  program.streams[0] = program_input;
  program.streams[1] = program_output;
  pid_ = axo_proc::Spawn(program);
  AXO_DEBUG(logger, "Process with pid %d started", pid_);
  for (const int fd : {output_.fd(), input_.fd()}) {
    if (fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK))
      AXO_LOG(logger, WARNING, "%s", "Failed to set CGI for nonblocking operations");
  }
}

CgiInfo::~CgiInfo() {
  if (pid_ < 0) return;
  AXO_LOG(logger, INFO, "Finish pid %d", pid_);
  // It may have ended already. If not, nobody waits for it here: this thread serves all clients.
  if (Collect(pid_)) return;
  kill(pid_, SIGTERM);
  leaving.push_back({pid_, Events::CurrentTime() + kPatience});
}

void CgiInfo::GetEvents(Events& events) {
  // Who sends slowly holds a connection, but no process.
  if (pid_ < 0 && !IsRequestComplete() && outgoing().size() < kBegin) return;
  if (pid_ < 0) Start();
  if (AnswerCapacity()) events.Expect(output_, Events::In | Events::Except);
  if (input_ && !outgoing().empty()) events.Expect(input_, Events::Out | Events::Except);
}

void CgiInfo::Process(const Events& events) {
  if (pid_ < 0) return;
  if (events.HasIn(output_)) ReadOutput();
  if (input_ && !outgoing().empty() && events.HasOut(input_)) WriteInput();
}

void CgiInfo::ReadOutput() {
  char buffer[65536];
  while (const size_t room = AnswerCapacity()) {
    const ssize_t got = read(output_, buffer, std::min(room, sizeof(buffer)));
    if (got > 0) {
      AnswerAdd(buffer, static_cast<size_t>(got));
      continue;
    }
    if (!got) {
      EndOutput();
    } else if (errno != EAGAIN) {
      AXO_DEBUG(logger, "Error");
      AnswerSetState(Failed);
    }
    return;
  }
}

// A download that broke off must not look whole to a browser. How a program has ended is known a moment after its
// output has; one that goes on without that has said all.
void CgiInfo::EndOutput() {
  if (!silent_since_) silent_since_ = Events::CurrentTime();
  siginfo_t end{};
  waitid(P_PID, static_cast<id_t>(pid_), &end, WEXITED | WNOHANG | WNOWAIT);
  if (!end.si_pid && Events::CurrentTime() < silent_since_ + kLook) return;  // the next turn looks again
  AXO_DEBUG(logger, "Eof");
  AnswerSetState(end.si_status ? Failed : Complete);
}

void CgiInfo::WriteInput() {
  const ssize_t written = write(input_, outgoing().data(), outgoing().size());
  if (written >= 0) {
    outgoing().erase(0, static_cast<size_t>(written));
  } else if (errno == EPIPE) {
    // The program doesn't want the rest. That is no failure: it may still answer.
    input_.Close();
    IgnoreBody();
  } else if (errno != EAGAIN) {
    AnswerSetState(Failed);
  }
}

}  // namespace

Page CgiPage(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string&,
             const Binding& binding) {
  const std::string path = axo_file::ConcatPath(binding.cgi, url);
  // In this order: to find the real place of a path that is not there takes a look at each of its folders.
  if (!axo_file::Exists(path) || (url.find('/') != std::string::npos && !axo_file::IsChild(binding.cgi, path)))
    throw HttpError("cgi", MHD_HTTP_INTERNAL_SERVER_ERROR);
  return std::make_shared<CgiInfo>(binding, connection, method, url, path);
}

void CgiGetEvents(Events& events) {
  if (!leaving.empty()) events.SetTimeout(Events::SameTime(kLook));
}

void CgiProcess() {
  std::erase_if(leaving, [](Leaving& program) {
    if (Collect(program.pid)) return true;
    if (program.deadline <= Events::CurrentTime()) kill(program.pid, SIGKILL);
    return false;
  });
}

void CgiFinish() {
  while (!leaving.empty()) {
    axo_proc::Sleep(kLook);
    Events().Clear();  // the clock goes on
    CgiProcess();
  }
}
