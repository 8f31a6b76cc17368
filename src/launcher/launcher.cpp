// Starts a program of the panel: sbin/NAME is a link to this launcher, lib/NAME.so holds the program's tvomain().
// Programs run in the installation's folder, whatever folder they were called from; ORIGWD tells them that one.
#include <dlfcn.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace {

using Main = int (*)(int argc, char** argv);

int Complain(const std::string& program, const char* trouble) {
  std::fprintf(stderr, "%s: %s\n", program.c_str(), trouble);
  return EXIT_FAILURE;
}

// Cron starts programs without the folders of those for administrators, which the panel needs, and it may be the one
// that starts the panel.
void CompletePath() {
  const char* given = std::getenv("PATH");
  std::string path = given ? given : "";
  for (const std::string folder : {"/usr/local/sbin", "/usr/local/bin", "/usr/sbin", "/usr/bin", "/sbin", "/bin"})
    if ((":" + path + ":").find(":" + folder + ":") == std::string::npos) path += (path.empty() ? "" : ":") + folder;
  setenv("PATH", path.c_str(), 1);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string program = fs::path(argc > 0 ? argv[0] : "launcher").filename();
  try {
    const fs::path home = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    std::error_code gone;  // the caller's folder may have been removed
    const fs::path caller = fs::current_path(gone);
    if (!gone) setenv("ORIGWD", caller.c_str(), 1);
    fs::current_path(home);
    CompletePath();

    // Whoever called us may have ignored it, and then no program would learn how one that it runs has ended.
    std::signal(SIGCHLD, SIG_DFL);

    // Global: plug-ins that a program loads take the libraries' functions from the process.
    void* library = dlopen((home / "lib" / (program + ".so")).c_str(), RTLD_NOW | RTLD_GLOBAL);
    if (!library) return Complain(program, dlerror());
    const auto entry = reinterpret_cast<Main>(dlsym(library, "tvomain"));
    if (!entry) return Complain(program, dlerror());
    return entry(argc, argv);
  } catch (const std::exception& e) {
    return Complain(program, e.what());
  } catch (...) {
    return Complain(program, "stopped by an internal error; the log in var/ tells more");
  }
}
