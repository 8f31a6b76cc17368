#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <sys/stat.h>
#include <tvoapi/autotask/crontab.h>

#include <ctime>
#include <istream>
#include <iterator>
#include <mutex>
#include <string_view>
#include <utility>

namespace tvo_api::task {
namespace {

// Through the shell, which tells a missing program from a failed one.
std::string Program(const std::string& user, const std::string& what) {
  return "crontab " + (user.empty() ? "" : "-u " + axo_proc::Escape(user) + " ") + what;
}

/// Ten thousand jobs, which is all that cron takes. A customer can write hundreds of megabytes, and nobody else could
/// save anything while they are read and changed.
constexpr size_t Longest = 2 << 20;

/// cron looks for changes once a minute, and compares whole seconds: a table that changes again in the second in which
/// it was read would stay as it was then. So each change gets a second of its own.
class OwnSecond {
 public:
  explicit OwnSecond(const std::string& user)
      : section_(alone_), table_(Folder + ("/" + (user.empty() ? "root" : user))) {}
  ~OwnSecond() {
    folder_.Part();
    table_.Part();
  }

 private:
  static constexpr char Folder[] = "/var/spool/cron/crontabs";  // other systems have it elsewhere

  struct Place {
    explicit Place(std::string name) : path(std::move(name)), before(Time()) {}
    timespec Time() const {
      struct stat status {};
      lstat(path.c_str(), &status);
      return status.st_mtim;
    }
    void Part() const {
      const timespec now = Time();
      if (now.tv_sec > before.tv_sec || (now.tv_sec == before.tv_sec && now.tv_nsec == before.tv_nsec)) return;
      const timespec times[] = {{0, UTIME_OMIT}, {before.tv_sec + 1, 0}};
      utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
    const std::string path;
    const timespec before;
  };

  inline static std::mutex alone_;
  const std::lock_guard<std::mutex> section_;
  const Place folder_{Folder}, table_;
};

Crontab Read(const std::string& user, const std::string& what) {
  Crontab result;
  axo_proc::Execute program(Program(user, what), axo_proc::Execute::OutPipe | axo_proc::Execute::ErrPipe);
  program.SetEnv("LC_ALL", "C");
  program.SetEnv("VISUAL", "cat");
  result.text.resize(Longest + 1);
  program.Out().read(result.text.data(), Longest + 1);
  result.text.resize(static_cast<size_t>(program.Out().gcount()));
  program.CloseOut();  // the rest isn't waited for
  result.errors.assign(std::istreambuf_iterator<char>(program.Err()), {});
  result.status = program.Result();
  return result;
}

}  // namespace

Crontab ReadCrontab(const std::string& user) {
  Crontab result = Read(user, "-l");
  if (result.text.size() > Longest) {
    // The rest goes at once: nobody would see its jobs, nor switch them off with the others.
    result.text.resize(result.text.rfind('\n') + 1);
    const Crontab cut = WriteCrontab(user, result.text);
    result.status = cut.status;
    result.errors = cut.errors;
  }
  // A user without a crontab has an empty one. Any other failure tells nothing about what stands there.
  if (result.status == 1 && result.text.empty() && result.errors.find("no crontab for") != std::string::npos)
    result.status = 0;
  // An administrator lets only some users have jobs, by /etc/cron.allow.
  if (result.status && result.errors.find("use this program") != std::string::npos) result.status = Crontab::NoProgram;
  // Debian lists a carriage return as "\r" and a backspace as "\b". Only an editor gets to see which it is.
  if (result.status == 0 &&
      (result.text.find("\\r") != std::string::npos || result.text.find("\\b") != std::string::npos))
    result = Read(user, "-e");
  return result;
}

Crontab WriteCrontab(const std::string& user, std::string text) {
  // Without its end the last line would make the program refuse all of them.
  if (!text.empty() && text.back() != '\n') text += '\n';
  // Not through a pipe: when the panel is killed, the program would take what has come so far for the whole table.
  const axo_file::Tmp table("tmp/crontab");
  axo_file::Write(table.path, text);
  const OwnSecond second(user);
  axo_proc::Execute program(Program(user, "- <" + axo_proc::Escape(table.path)), axo_proc::Execute::OutAndErr);
  Crontab result;
  result.errors = program.Str();
  result.status = program.Result();
  return result;
}

Crontab RemoveCrontab(const std::string& user) {
  const OwnSecond second(user);
  axo_proc::Execute program(Program(user, "-r"), axo_proc::Execute::OutAndErr);
  Crontab result;
  result.errors = program.Str();
  result.status = program.Result();
  return result;
}

}  // namespace tvo_api::task
