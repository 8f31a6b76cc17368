/*
 * Writes two kinds of file in var/usagestat: records, which AddInfo appends to a file begun by
 * Buffer, and counts of calls, which CallFunction adds up across starts. The module registers a
 * Buffer, and while that lives, Buffer::current points to it; IsAgree reports this and AddInfo
 * asserts it.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/autotask.h>
#include <tvoapi/module.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/usagestat.h>

#include <atomic>
#include <map>
#include <memory>

namespace tvo_api {
namespace {

constexpr char Folder[] = "var/usagestat";

/// The file of records. It begins anew with each start.
struct Buffer {
  Buffer() : path(axo_file::ConcatPath(Folder, GetAxoName() + ".stat")) {
    axo_file::MkDir(Folder);
    axo_file::Write(path, "#USAGESTAT\nVersion: " + ManagerInfo('F') + " " + ManagerInfo('v') + "\n");
    // Set last, so it stays null if the file can't be begun.
    current = this;
  }
  ~Buffer() { current = nullptr; }

  static std::atomic<Buffer*> current;
  const std::string path;
};
std::atomic<Buffer*> Buffer::current{nullptr};

}  // namespace

namespace stat {

bool IsAgree() {
  return Buffer::current;
}

void AddInfo(const std::string& text) {
  const Buffer* buffer = Buffer::current;
  axo_err::Assert(buffer, "buffer not initialized");
  axo_file::Append(buffer->path, text + "\n");
}

void CallFunction(const std::string& func) {
  axo_file::MkDir(Folder);
  const std::string path = axo_file::ConcatPath(Folder, "usage-" + GetAxoName() + ".stat");
  axo_file::Lock lock;
  // Held from the reading to the writing; otherwise two callers could read the same count and one
  // call would be lost.
  lock.DoLock(path, true);  // makes the file
  std::map<std::string, long long> counts;
  auto lines = str::Split<StringVector>(axo_file::Read(path), "\n");
  for (auto& line : lines) {
    // Drops the tag: of "UsageFunc name 5" the next word is the name, and 5 is left as the count.
    str::GetWord(line);
    const std::string name = str::GetWord(line);
    counts[name] = str::Int64(line);
  }
  // A function not yet in the map starts from zero, so its first call is stored as 1.
  ++counts[func];
  std::string text;
  for (const auto& [name, count] : counts)
    str::inpl::Append(text, "UsageFunc " + name + " " + std::to_string(count), "\n");
  axo_file::Write(path, text);
}

}  // namespace stat

TVO_MODULE(usagestat, "") {
  _RegisterComponent(std::make_shared<Buffer>());
  if (GetAxoName() != "core") return;
  task::Schedule(axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/usagestat"), task::Daily(),
                 "Veltrano usagestat task");
}

}  // namespace tvo_api
