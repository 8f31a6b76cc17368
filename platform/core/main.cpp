// The resident process of a manager: bin/core NAME. It runs in the installation's folder and serves the manager's
// sockets there until it is told to stop.
#include <dlfcn.h>
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <tvoapi/module.h>
#include <tvoapi/tvoapi.h>
#include <unistd.h>
#include "server.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <system_error>

namespace {

axo_log::Module logger("server", "core");

void OnSignal(int) {
  core::Server::Stop();
}

void CatchSignals() {
  struct sigaction action {};
  action.sa_handler = SIG_IGN;
  sigaction(SIGPIPE, &action, nullptr);
  action.sa_handler = OnSignal;
  action.sa_flags = SA_RESTART;
  sigaction(SIGTERM, &action, nullptr);
  sigaction(SIGINT, &action, nullptr);
  // The one who started us may have ignored it, and then no child's end would be seen.
  action.sa_handler = SIG_DFL;
  sigaction(SIGCHLD, &action, nullptr);
}

// The panel's own library is there before any module of the framework is made: it brings the database in which those
// keep their tables.
void OpenPanel(const std::string& name) {
  const std::string path = "lib/" + name + ".so";
  if (!axo_file::Exists(path)) return;
  if (!dlopen(path.c_str(), RTLD_NOW | RTLD_GLOBAL))
    throw axo_err::Error("library", name).add_param("error", dlerror());
}

// Each client has a descriptor, and the requests need some besides: hundreds each, where a customer has nested his
// folders deep. With none left nobody else is served.
void AllowManyFiles() {
  rlimit files{};
  if (getrlimit(RLIMIT_NOFILE, &files)) return;
  files.rlim_cur = std::min<rlim_t>(files.rlim_max, 65536);
  setrlimit(RLIMIT_NOFILE, &files);
}

// Any client may have started us, also one that has a storage's password or somebody's session in its environment. The
// programs that customers have us run would get it from us, and show it to them. Nor does the server's language count:
// in Turkish "i" is none of sed's [a-z].
void ForgetEnvironment() {
  const StringSet kept = {"PATH", "HOME", "TZ", "AXO_LOGFILE", "SQLTRACE"};
  StringMap all;
  axo_env::GetAllEnvs(all);
  for (const auto& [name, value] : all)
    if (!kept.contains(name) && !name.ends_with("_proxy")) axo_env::DropEnv(name);
  axo_env::SetEnv("LC_ALL", "C.UTF-8");
}

// What a large answer took is kept for the next one, for to get memory from the system costs more than to draw a page:
// the rows of 10,000 sites stay below this size. Larger things, such as a file, go back at once. Threads share what is
// kept, or each would have as much as the largest answer that it has ever made.
void LimitKeptMemory() {
  mallopt(M_ARENA_MAX, 4);
  mallopt(M_TRIM_THRESHOLD, 32 << 20);
  mallopt(M_MMAP_THRESHOLD, 8 << 20);
}

// The client that started us goes on: what reads its output must not wait for us.
void LetGoOfStreams() {
  const ResHandle null(open("/dev/null", O_RDWR | O_CLOEXEC));
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(null, stream);
}

// "bin/core NAME -F" prints one fact about the manager; the letters are those of ManagerInfo.
int Tell(const std::string& name, char item) {
  tvo_api::SetAxoName(name);
  OpenPanel(name);
  std::printf("%s\n", tvo_api::ManagerInfo(item).c_str());
  return EXIT_SUCCESS;
}

int Run(const std::string& name) {
  // An impatient client starts a second core while the first is loading. That is no error for the log.
  if (!axo_file::Lock().TryLock(axo_proc::SingleInstance::PidFile(name), true)) return EXIT_SUCCESS;
  std::unique_ptr<axo_proc::SingleInstance> instance;
  try {
    instance = std::make_unique<axo_proc::SingleInstance>(name);
  } catch (const axo_err::Exists&) {
    return EXIT_SUCCESS;  // somebody was faster, and serves
  }
  tvo_api::SetAxoName(name);
  OpenPanel(name);
  tvo_api::InitCoreModules();
  core::Server server(name);
  LetGoOfStreams();
  AXO_LOG(logger, INFO, "Manager '%s' serves", name.c_str());
  server.Run();
  AXO_LOG(logger, INFO, "Manager '%s' ends", name.c_str());
  tvo_api::DeinitCoreModules();
  instance.reset();
  server.SendRest();
  return EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string name = argc > 1 ? argv[1] : "core";
  if (name.starts_with('-')) {
    std::printf("%s\n", tvo_api::CoreInfo(name == "--version" || name == "-V" ? 'i' : name[1]).c_str());
    return EXIT_SUCCESS;
  }
  try {
    namespace fs = std::filesystem;
    fs::current_path(fs::read_symlink("/proc/self/exe").parent_path().parent_path());
    if (argc > 2 && argv[2][0] == '-') return Tell(name, argv[2][1]);
    ForgetEnvironment();
    umask(022);
    for (const char* folder : {"etc", "tmp", "var"}) fs::create_directories(folder);
    // An administrator may have made it with an editor, and it gets the storages' passwords.
    std::error_code missing;
    fs::permissions("etc/" + name + ".conf", fs::perms::owner_read | fs::perms::owner_write, missing);
    // Everybody finds the panel's socket there. But a storage's token waits under the code with which anybody gets it.
    fs::permissions("tmp", fs::perms{0751}, missing);
    CatchSignals();
    AllowManyFiles();
    LimitKeptMemory();
    axo_log::Init(name, axo_log::INFO);
    return Run(name);
  } catch (const std::exception& e) {
    AXO_LOG(logger, FATAL, "Manager '%s' can't start: %s", name.c_str(), e.what());
    std::fprintf(stderr, "%s can't start: %s\n", name.c_str(), e.what());
  } catch (const axo_err::AssertError& e) {
    AXO_LOG(logger, FATAL, "Manager '%s' can't start: %s", name.c_str(), e.desc().c_str());
    std::fprintf(stderr, "%s can't start: %s\n", name.c_str(), e.desc().c_str());
  }
  return EXIT_FAILURE;
}
