// The older backups with an item of 100,000 files: at most 1.5 times `find`, `tar` and `gzip` one after another. The
// next night, when nothing has changed: at most 2 times `find`, which looks at each file too.
#include <backup/engine/archiver.h>
#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/host.h>
#include <backup/engine/listing_maker.h>
#include <benchmark/benchmark.h>
#include <libaxo/axojob.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <string>

namespace {

using namespace backup_engine;

// The doubled backslash leaves `\n` for find, and the single quotes keep the shell away from it.
// FirstNight puts tar and gzip behind this line, NextNight runs it alone.
constexpr char Plain[] = "find home -printf '%P %y %m %u %g %s %T@\\n' >list";
// NextNight passes Full as its base, so the backup that FirstNight makes under this name has to be
// there first.
constexpr char Full[] = "2026-01-01_02-00-00", Inc[] = "2026-01-02_02-00-00";

template <class Work>
double Seconds(const Work& work) {
  const auto began = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

// For commands joined by `;` the shell returns the status of the last one, so that is what decides
// about the abort.
void Shell(const std::string& line) {
  if (std::system(line.c_str()) != 0) std::abort();
}

/// An installation with a home beside it.
void Prepare() {
  // Static, so the folder outlives the call and serves both benchmarks with all their repetitions.
  static const axo_file::TmpDir place("/dev/shm/panel-bench");
  // The host's name marks that the rest has been done. Later calls return here and leave the files
  // as they are, which NextNight needs for a night without changes.
  if (GetHost().name == "panvera") return;
  if (chdir(place.path.c_str()) != 0) std::abort();
  Host host;
  host.name = "panvera";
  SetHost(host);
  RegisterArchivers();
  RegisterBackupTypes();
  Shell("mkdir -p tmp/.panvera-backup etc");
  // 1,000 folders of 100 files make the 100,000. File 27 of folder 7 holds 3,000 times "b", as 27
  // % 26 is 1, and then "7".
  for (int folder = 0; folder < 1000; ++folder) {
    const std::string path = "home/" + std::to_string(folder) + "/";
    axo_file::MkDir(path);
    for (int file = 0; file < 100; ++file)
      axo_file::Write(path + std::to_string(file), std::string(3000, char('a' + file % 26)) + std::to_string(folder));
  }
}

/// What the runner does with an item.
void Save(const std::string& id, const std::string& type, const std::string& base) {
  const std::string home = axo_file::GetCurrentDir() + "/home";
  WriteListing lines;
  filter::DoFilter(home, {{home, true}}, ListingMaker(lines));
  DataListing<backup_system::Data> listing("tmp/item.lst");
  const axo_xml::XmlString xml("<elem><backup><type>site</type><name>x</name><path>" + home +
                               "</path></backup></elem>");
  listing.data = backup_system::Data(xml.GetRoot(), axo_xml::XmlString("<types/>").GetRoot(), 1);
  listing.set_listing(lines);
  listing.Save();
  Singleton<backup_type::Types>::Instance().Create(type)->Filter(listing, "night", base);
  listing.Save();
  Archiver("tgz").Archive(listing);
  listing.data.AddStorage("1");
  listing.Save();
  // AddList gets the path of the list, not the object, so the storage has to be saved to it
  // beforehand.
  backup_system::Backup(id, "night", "inc", type, base).AddList("tmp/item.lst");
  axo_file::Remove("tmp/.panvera-backup/" + listing.data.get("archive"));
  axo_file::Remove("tmp/item.lst");
  // Inside the measured work, so its cost counts as part of the backup.
  axo_job::Commit();
}

// Prepare stays outside the measured time. The reported time is that of Save alone; "ratio"
// compares it with the plain command of the same pass: 3 s against 2 s gives 1.5.
void Compare(benchmark::State& state, const std::string& plain, const char* id, const char* type, const char* base) {
  Prepare();
  for (auto _ : state) {
    const double limit = Seconds([&] { Shell(plain); }), time = Seconds([&] { Save(id, type, base); });
    state.SetIterationTime(time);
    state.counters["plain"] = limit;
    state.counters["ratio"] = time / limit;
  }
}

void FirstNight(benchmark::State& state) {
  // std::string is needed because two character arrays can't be added. The final rm lets the next
  // repetition start without an x.tar.gz, which gzip would not overwrite unasked.
  Compare(state, Plain + std::string("; tar cf x.tar home; gzip x.tar; rm x.tar.gz"), Full, "full", "");
}

void NextNight(benchmark::State& state) {
  Compare(state, Plain, Inc, "inc", Full);
}

}  // namespace

// Benchmarks run in the order of registration, so the full backup exists before NextNight builds
// on it. Manual time makes the library take what Compare sets.
BENCHMARK(FirstNight)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1)->Repetitions(3);
BENCHMARK(NextNight)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1)->Repetitions(5);
