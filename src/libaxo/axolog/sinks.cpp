#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog/log.h>
#include <libaxo/reshandle.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <functional>
#include <stdexcept>
#include <vector>

namespace fs = std::filesystem;

namespace axo_log {
namespace {

constexpr std::uint64_t DefaultLimit = 100'000'000;

bool WriteAll(int fd, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(fd, text.data(), text.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    text.remove_prefix(written);
  }
  return true;
}

// Keeps other processes off a file.
class FileSection {
 public:
  explicit FileSection(int fd) : fd_(fd) {
    while (flock(fd_, LOCK_EX) != 0 && errno == EINTR) {
    }
  }
  ~FileSection() { flock(fd_, LOCK_UN); }
  FileSection(const FileSection&) = delete;
  FileSection& operator=(const FileSection&) = delete;

 private:
  const int fd_;
};

// --- Rotation ---

void Copy(int from, int to) {
  std::vector<char> buffer(1 << 18);
  off_t at = 0;
  while (const ssize_t count = pread(from, buffer.data(), buffer.size(), at)) {
    if (count < 0 && errno == EINTR) continue;
    if (count < 0 || !WriteAll(to, {buffer.data(), static_cast<std::size_t>(count)})) {
      throw std::runtime_error("failed to write log backup");
    }
    at += count;
  }
}

// Compresses the backup a minute later, when nobody reads it any more, in a process that belongs to nobody.
void Compress(const std::string& backup) {
  const pid_t middle = fork();
  if (middle < 0) throw std::runtime_error("Failed to fork");
  if (middle > 0) {
    while (waitpid(middle, nullptr, 0) < 0 && errno == EINTR) {
    }
    return;
  }
  // Only system calls from here on: other threads' locks are frozen in this copy of the process.
  signal(SIGCHLD, SIG_IGN);
  const pid_t last = fork();
  if (last != 0) _exit(last < 0 ? 1 : 0);
  // Whoever waits for the end of our output or for one of our sockets must not wait for this process.
  const int null = open("/dev/null", O_RDWR);
  for (int fd = 0; fd < 3; ++fd) dup2(null, fd);
  close_range(3, ~0U, 0);
  signal(SIGCHLD, SIG_DFL);
  sleep(60);
  execlp("gzip", "gzip", "-9", backup.c_str(), static_cast<char*>(nullptr));
  _exit(1);
}

// The oldest go: whoever sends requests without end would fill the disk with what is said about them.
void DropOldBackups(const fs::path& folder, const std::string& log) {
  constexpr std::size_t kept = 20;
  std::vector<std::string> backups;
  for (const auto& entry : fs::directory_iterator(folder))
    if (entry.path().filename().native().starts_with(log + ".2")) backups.push_back(entry.path());
  std::ranges::sort(backups, std::greater());
  for (std::size_t i = kept; i < backups.size(); ++i) unlink(backups[i].c_str());
}

// Moves the content of an open and locked log into a backup, whose path is returned.
std::string MoveToBackup(int fd, const fs::path& log) {
  const fs::path folder = log.parent_path() / "logs";
  if (fs::exists(folder) && !fs::is_directory(folder)) throw std::runtime_error("logs is not folder");
  fs::create_directories(folder);

  char stamp[32];
  const time_t now = time(nullptr);
  tm local{};
  strftime(stamp, sizeof stamp, "%Y_%m_%d_%H_%M_%S", localtime_r(&now, &local));
  const std::string base = (folder / log.filename()).native() + "." + stamp + ".";
  int number = 0;
  while (fs::exists(base + std::to_string(number)) || fs::exists(base + std::to_string(number) + ".gz")) ++number;
  const std::string backup = base + std::to_string(number);

  const ResHandle to(open(backup.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!to) throw std::runtime_error("failed to create logs backup with name " + backup);
  try {
    Copy(fd, to);
    Compress(backup);
  } catch (...) {
    unlink(backup.c_str());
    throw;
  }
  if (ftruncate(fd, 0) != 0) throw std::runtime_error("failed to truncate log");
  DropOldBackups(folder, log.filename());
  return backup;
}

// --- Sinks ---

class File : public Storage {
 public:
  explicit File(const std::string& log) : path_(axo_env::GetEnv("AXO_LOGFILE")) {
    if (path_.empty()) {
      path_ = fs::path("var") / (log + ".log");
    } else {
      axo_env::SetEnv("AXO_LOGFILE", "");  // programs that we start have logs of their own
    }
    if (path_.has_parent_path()) fs::create_directories(path_.parent_path());
    file_ = open(path_.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY, 0600);
    if (!file_) {
      std::fprintf(stderr, "Failed to open logfile '%s'. You can change it using environment variable AXO_LOGFILE\n",
                   path_.c_str());
      return;
    }
    // An older log may be open to others. Devices and files with other names are somebody else's.
    struct stat info {};
    if (fstat(file_, &info) == 0 && S_ISREG(info.st_mode) && info.st_nlink == 1) fchmod(file_, 0600);
  }

  const char* name() const override { return "file"; }
  bool Good() const override { return file_; }

  void Write(std::string_view line) override {
    if (lock_.IsOwner()) return;  // the work on the log itself is not logged
    axo_err::Assert(file_, "Bad output");
    const axo_thread::SafeSection section(lock_);
    const FileSection alone(file_);
    Put(line);
  }

  void SetLimit(std::uint64_t limit) override {
    limit_ = limit;
    if (!file_) return;
    const axo_thread::SafeSection section(lock_);
    const FileSection alone(file_);
    CheckSize();
  }

 protected:
  // The caller keeps other threads and processes off the file.
  void Put(std::string_view line) {
    WriteAll(file_, line);
    CheckSize();
  }

  ResHandle file_;
  std::atomic<std::uint64_t> limit_{DefaultLimit};

 private:
  // The offset is the file's end after our last line.
  void CheckSize() {
    const off_t size = lseek(file_, 0, SEEK_CUR);
    if (size < 0 || static_cast<std::uint64_t>(size) < limit_ || Clock::now() < next_rotation_) return;
    try {
      const std::string backup = MoveToBackup(file_, path_);
      WriteAll(file_, "Rotated. Previous file is " + backup + "\n");
    } catch (const std::exception&) {  // the log goes on in this file; a full disk gets time to recover
      next_rotation_ = Clock::now() + std::chrono::minutes(1);
    }
  }

  using Clock = std::chrono::steady_clock;
  axo_thread::SafeLock lock_;
  fs::path path_;
  Clock::time_point next_rotation_;
};

// How many forks lie between this process and the program's start.
std::atomic<int> generation{0};
[[maybe_unused]] const int counting = pthread_atfork(nullptr, nullptr, [] { ++generation; });

// The same file, written by a thread of its own: nobody waits for the disk.
class ThreadFile : public File {
 public:
  explicit ThreadFile(const std::string& log) : File(log) {
    if (file_) queue_->writer = axo_thread::Handle(axo_thread::RunIt_t(*this));
  }
  ~ThreadFile() override {
    if (Forked()) {
      (void)queue_.release();
    } else if (queue_->writer.joinable()) {
      {
        const axo_thread::SafeSection section(queue_->lock);
        queue_->open = false;
        queue_->changed.NotifyAll();
      }
      queue_->writer.join();
    }
  }

  const char* name() const override { return "thread"; }

  void Write(std::string_view line) override {
    if (Forked()) return File::Write(line);
    if (queue_->lock.IsOwner()) return;
    const axo_thread::SafeSection section(queue_->lock);
    queue_->lines.emplace_back(line);
    queue_->changed.NotifyOne();
  }

  // The writer looks at it behind each line.
  void SetLimit(std::uint64_t limit) override { limit_ = limit; }

  // The writer. It ends when all is written.
  void operator()() {
    for (std::vector<std::string> batch; Next(batch); batch.clear()) {
      const FileSection alone(file_);
      for (const std::string& line : batch) Put(line);
    }
  }

 private:
  struct Queue {
    axo_thread::SafeLock lock;
    axo_thread::Condition changed;
    bool open = true;
    std::vector<std::string> lines;
    axo_thread::Handle writer;
  };

  // The writer stayed in the parent process, which also writes the lines that wait here. Its lock may be held for ever.
  bool Forked() const { return generation != born_; }

  bool Next(std::vector<std::string>& batch) {
    axo_thread::SafeSection section(queue_->lock);
    while (queue_->lines.empty() && queue_->open) queue_->changed.Wait(section);
    batch.swap(queue_->lines);
    return !batch.empty();
  }

  const int born_ = generation;
  std::unique_ptr<Queue> queue_ = std::make_unique<Queue>();
};

class Console : public Storage {
 public:
  const char* name() const override { return "console"; }
  bool Good() const override { return true; }
  void Write(std::string_view line) override { WriteAll(STDERR_FILENO, line); }
};

}  // namespace

std::unique_ptr<Storage> MakeStorage(const std::string& type, const std::string& log) {
  if (type == "file") return std::make_unique<File>(log);
  if (type == "thread") return std::make_unique<ThreadFile>(log);
  if (type == "console") return std::make_unique<Console>();
  throw std::runtime_error("bad storage type");
}

std::string Rotate(const std::string& path) {
  axo_file::Lock lock;
  lock.DoLock(path, true);
  return MoveToBackup(lock.GetResHandle(), path);
}

}  // namespace axo_log
