// Records through table objects, beside the bare interface of SQLite on the same file:
// - a repeated Find below 1 microsecond;
// - 10,000 records found by key in at most 2.5 times the bare time;
// - a changed record stored and committed in at most 1.5 times the bare time.
#include <benchmark/benchmark.h>
#include <libaxo/axofile.h>
#include <libaxo/db/cache.h>
#include <sqlite3.h>

#include <filesystem>

namespace {

constexpr int Rows = 10000;

// Name, which the benchmarks also use, comes from the base class.
struct User : axo_db::Table {
  User() : Table("users"), Level(this, "level"), Active(this, "active"), Home(this, "home", 255), Note(this, "note") {}
  axo_db::IntField Level;
  axo_db::BoolField Active;
  axo_db::StringField Home;
  axo_db::TextField Note;
};

/// A table with that many users, in a folder that vanishes.
class Database {
 public:
  // Changes the working directory of the whole process, and "var" is made inside the new one. The
  // benchmarks count on the new records getting the ids 1 to 10,000.
  Database() {
    std::filesystem::current_path(folder_.path);
    std::filesystem::create_directory("var");
    axo_db::ConnectionParams params;
    params.type = "sqlite";
    params.db = folder_.path + "/users.db";
    cache = std::make_unique<axo_db::Cache>(params, 256);
    cache->Register<User>();
    auto user = cache->Get<User>();
    for (int i = 0; i < Rows; ++i) {
      user->New();
      user->Name = "user" + std::to_string(i);
      user->Level = 16;
      user->Home = "/var/www/user" + std::to_string(i);
      user->Post();
    }
    // One commit for all rows. The bare connection sees only what has been committed.
    cache->Commit();
    sqlite3_open(params.db.c_str(), &bare);
    sqlite3_exec(bare, "PRAGMA synchronous=NORMAL", nullptr, nullptr, nullptr);
  }
  // Members are destroyed in reverse order, so folder_ would go before the cache. Both connections
  // are therefore closed here, while the file still has its folder.
  ~Database() {
    sqlite3_close(bare);
    cache.reset();
  }

  // Filled once, on the first call, and shared from then on, although the library may call a
  // benchmark several times to settle its iterations. The benchmarks call it before their loops,
  // so filling isn't timed.
  static Database& Get() {
    static Database database;
    return database;
  }

  std::unique_ptr<axo_db::Cache> cache;
  sqlite3* bare = nullptr;

 private:
  const axo_file::TmpDir folder_{"/tmp/bench"};
};

void FindCached(benchmark::State& state) {
  auto& cache = *Database::Get().cache;
  // The record is fetched before the loop, so what is timed is only finding the same id again.
  auto user = cache.Get<User>("1");
  const std::string id = "1";
  for (auto _ : state) benchmark::DoNotOptimize(user->Find(id));
  cache.Commit();
}

void ReadRows(benchmark::State& state) {
  auto& cache = *Database::Get().cache;
  auto user = cache.Get<User>();
  for (auto _ : state) {
    // One iteration is 10,000 records: 50 ms would be 5 microseconds for each.
    for (int id = 1; id <= Rows; ++id) {
      user->Find(std::to_string(id));
      benchmark::DoNotOptimize(user->Name.AsString());
    }
    cache.Commit();
  }
}

void ReadRowsBare(benchmark::State& state) {
  sqlite3_stmt* find = nullptr;
  sqlite3_prepare_v2(Database::Get().bare, "SELECT * FROM users WHERE id=?", -1, &find, nullptr);
  for (auto _ : state) {
    for (int id = 1; id <= Rows; ++id) {
      sqlite3_bind_int(find, 1, id);
      sqlite3_step(find);
      for (int i = 0; i < sqlite3_column_count(find); ++i) {
        // The text is null for an SQL NULL, from which no std::string may be made. The copy stands
        // for what a record object has to keep, as SQLite's own text is gone after the next step
        // or reset.
        if (const auto text = reinterpret_cast<const char*>(sqlite3_column_text(find, i)))
          benchmark::DoNotOptimize(std::string(text));
      }
      // Without it the next bind would be refused and the old id would stay.
      sqlite3_reset(find);
    }
  }
  sqlite3_finalize(find);
}

void StoreChange(benchmark::State& state) {
  auto& cache = *Database::Get().cache;
  auto user = cache.Get<User>();
  int level = 0;
  for (auto _ : state) {
    user->Find("7");
    // Differs from what the iteration before has stored, so there is a change to write.
    user->Level = ++level;
    user->Post();
    cache.Commit();
  }
}

void StoreChangeBare(benchmark::State& state) {
  const auto bare = Database::Get().bare;
  sqlite3_stmt* steps[3];
  // The same work as Find, Post and Commit on record 7. IMMEDIATE takes the write lock at the
  // start and not at the update.
  const char* sql[] = {"BEGIN IMMEDIATE", "UPDATE users SET level=? WHERE id=7", "COMMIT"};
  for (int i = 0; i < 3; ++i) sqlite3_prepare_v2(bare, sql[i], -1, &steps[i], nullptr);
  int level = 0;
  for (auto _ : state) {
    sqlite3_bind_int(steps[1], 1, ++level);
    for (const auto step : steps) {
      sqlite3_step(step);
      sqlite3_reset(step);
    }
  }
  // sqlite3_close refuses to close a connection that still has prepared statements.
  for (const auto step : steps) sqlite3_finalize(step);
}

}  // namespace

BENCHMARK(FindCached);
BENCHMARK(ReadRows)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadRowsBare)->Unit(benchmark::kMillisecond);
BENCHMARK(StoreChange)->Unit(benchmark::kMicrosecond);
BENCHMARK(StoreChangeBare)->Unit(benchmark::kMicrosecond);
