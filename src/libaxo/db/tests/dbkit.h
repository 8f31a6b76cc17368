#pragma once
#include <kit/dbserver.h>
#include <kit/testkit.h>
#include <libaxo/db/cache.h>

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

// What the tests of tables share: a small panel's worth of tables, statements as the database gets them, and threads
// that work in turns.
namespace dbkit {

inline axo_db::ConnectionParams Params(const std::string& file) {
  std::filesystem::create_directory("var");  // as an installation has it
  axo_db::ConnectionParams params;
  params.type = "sqlite";
  params.db = testkit::WorkDir() + "/" + file;
  return params;
}

/// A fresh database of each kind, for tests that hold on all of them.
class Database : public testing::TestWithParam<std::string> {
 protected:
  Database() : params(Params("test.db")) {
    params.type = GetParam();
    testkit::Shell("rm -f test.db*");
    if (params.type == "sqlite") return;
    const auto& server = testkit::DbServer::Get(params.type);
    params.user = server.User();
    params.socket = server.Socket();
    Admin("DROP DATABASE IF EXISTS panel");
    Admin("CREATE DATABASE panel");
    params.db = "panel";
  }

  axo_db::ConnectionParams params;

 private:
  void Admin(const std::string& sql) {
    params.db = "";
    axo_db::Connect(params)->Query(sql);
  }
};
#define DBKIT_ALL_DATABASES(Suite)                                                    \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values("sqlite", "mysql", "postgresql"), \
                           [](const auto& info) { return info.param; })

struct User : axo_db::Table {
  User() : Table("users"), Level(this, "level"), Active(this, "active"), Note(this, "note") {}
  axo_db::IntField Level;
  axo_db::BoolField Active;
  axo_db::TextField Note;
};

struct Site : axo_db::Table {
  Site() : Table("sites"), Owner(this, "owner", "users", axo_db::ReferenceType::Cascade), Hits(this, "hits") {}
  axo_db::ReferenceField Owner;
  axo_db::IntField Hits;
};

/// A thread that runs what it is given, one thing after another, so that transactions can interleave as a test says.
class Worker {
 public:
  Worker() : thread_([this] { Work(); }) {}
  ~Worker() {
    Run([this] { end_ = true; });
    thread_.join();
  }

  /// Waits until the thread has done it, and throws what it threw.
  void Run(std::function<void()> task) {
    std::unique_lock lock(mutex_);
    task_ = std::move(task);
    wake_.notify_all();
    wake_.wait(lock, [this] { return !task_; });
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

 private:
  void Work() {
    std::unique_lock lock(mutex_);
    while (!end_) {
      wake_.wait(lock, [this] { return bool(task_); });
      try {
        task_();
      } catch (...) {
        failure_ = std::current_exception();
      }
      task_ = nullptr;
      wake_.notify_all();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_;
  std::function<void()> task_;
  std::exception_ptr failure_;
  bool end_ = false;
  std::thread thread_;
};

/// The statements that were run since the last call, one a line. The first call must come before the first statement
/// of the process.
inline std::string Statements() {
  static const std::string path = testkit::WorkDir() + "/sql.log";
  static size_t seen = 0;
  setenv("SQLTRACE", path.c_str(), 1);
  std::string text = access(path.c_str(), F_OK) == 0 ? testkit::ReadFile(path) : "";
  const std::string fresh = text.substr(seen);
  seen = text.size();
  return fresh;
}

}  // namespace dbkit
