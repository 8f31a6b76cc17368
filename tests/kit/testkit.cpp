/*
 * Holds the main function of the test programs and their helpers for files, shell lines and
 * quoting. If a Needs object has named packages, main first replaces the process with one that
 * sees them. Then it makes the work folder, enters it, arranges the sweeping and runs the tests. A
 * helper that can't do its work ends the program through Stop, with status 3.
 */
#include "kit/testkit.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "kit/dbserver.h"
#include "kit/sweeper.h"

namespace fs = std::filesystem;

namespace {

std::string work_dir;
const char* needed = nullptr;

[[noreturn]] void Stop(const std::string& why) {
  std::cerr << "The test cannot go on: " << why << std::endl;
  std::exit(3);
}

}  // namespace

namespace testkit {

const std::string& WorkDir() {
  return work_dir;
}
std::string SourceDir() {
  return HOUSE_SOURCE_DIR;
}
std::string PanelDir() {
  return HOUSE_PANEL_DIR;
}

Needs::Needs(const char* packages) {
  // Runs before main, as the object is a global one. Just the pointer is kept, so the text has to
  // live on, as a literal does.
  needed = packages;
}

std::string With(const std::string& packages) {
  return Quote(SourceDir() + "/tests/kit/system.sh") + " with " + Quote(packages) + " ";
}

std::string ReadFile(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  if (!in) Stop("no file " + path);
  std::ostringstream text;
  text << in.rdbuf();
  return text.str();
}

void WriteFile(const std::string& path, const std::string& text) {
  if (const auto folder = fs::path(path).parent_path(); !folder.empty()) fs::create_directories(folder);
  std::ofstream out(path, std::ios::binary);
  if (!(out << text << std::flush)) Stop("cannot write " + path);
}

Output Shell(const std::string& line) {
  // The exec redirects the shell itself, so the errors of each command in the line reach the pipe,
  // too.
  FILE* pipe = popen(("exec 2>&1; " + line).c_str(), "r");
  if (!pipe) Stop("no shell");
  Output out;
  char piece[4096];
  while (const size_t n = fread(piece, 1, sizeof piece, pipe)) out.text.append(piece, n);
  const int status = pclose(pipe);
  // An exit with 3 gives 3, an end by signal 9 gives 137.
  out.code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return out;
}

std::string Quote(const std::string& value) {
  std::string quoted = "'";
  // A quote can't stand inside single quotes, so it's becomes 'it'\''s'.
  for (const char c : value) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
  return quoted + "'";
}

}  // namespace testkit

int main(int argc, char** argv) {
  // The variable marks the second start. Without it the program would replace itself for ever.
  if (needed && !getenv("TEST_HAS_PACKAGES")) {
    setenv("TEST_HAS_PACKAGES", needed, 1);
    std::string line = "exec " + testkit::With(needed);
    for (int i = 0; i < argc; ++i) line += testkit::Quote(argv[i]) + " ";
    execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    Stop("no shell");
  }
  testing::InitGoogleMock(&argc, argv);
  std::string folder = (fs::temp_directory_path() / "panel-test.XXXXXX").string();
  if (!mkdtemp(folder.data())) Stop("no temporary folder");
  work_dir = fs::canonical(folder);
  fs::current_path(work_dir);
  // Comes before the tests, for what they start inherits the control group that is entered here.
  testkit::SweepAtEnd(work_dir);
  // Programs that would change this machine are replaced.
  setenv("TEST_DIR", work_dir.c_str(), 1);
  // A developer's own path can lead to a "python3" that starts twenty programs first.
  const std::string server = "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin";
  setenv("PATH", (testkit::SourceDir() + "/tests/kit/programs:" + server).c_str(), 1);
  const int result = RUN_ALL_TESTS();
  testkit::DbServer::EndAll();
  return result;
}
