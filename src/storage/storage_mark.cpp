#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <storage/storage_mark.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>

namespace backup2 {
namespace {

/// While many backups are deleted, a distant storage isn't asked before each. A disk can go at any time.
constexpr std::chrono::minutes Trusted{5};

/// Whatever somebody has put in its place.
constexpr off_t LargestMark = 4096;

}  // namespace

ServerMark ReadMark(Storage& storage) {
  const axo_file::Tmp file("tmp/mark#");
  try {
    storage.Get(MarkFile, file.path);
  } catch (const std::exception&) {
    // A missing file and a broken connection look the same.
    StringList names;
    storage.List(names, "");
    if (std::find(names.begin(), names.end(), MarkFile) != names.end()) throw;
    return {};
  }
  if (axo_file::Info(file.path).Size() > LargestMark) axo_file::Truncate(file.path, LargestMark);
  auto lines = str::Split<StringMap>(axo_file::Read(file.path), "\n");
  return {lines["id"], lines["name"]};
}

void WriteMark(Storage& storage, const ServerMark& mark) {
  const axo_file::Tmp file("tmp/mark#");
  axo_file::Write(file.path, "id=" + mark.id + "\nname=" + mark.name + "\n");
  storage.MkDir("");
  if (!storage.Put(MarkFile, file.path)) throw std::runtime_error("The storage has no room");
}

void Storage::CheckServer() {
  const std::string server = token_.GetParam("server");
  const auto now = std::chrono::steady_clock::now();
  if (server.empty() || now < trusted_until_) return;
  const ServerMark mark = ReadMark(*this);
  if (mark.id.empty())
    throw std::runtime_error("The storage's folder doesn't say that it is this server's: its disk may be missing");
  if (mark.id != server) throw std::runtime_error("The storage's folder belongs to another server, " + mark.name);
  if (!token_.IsLocal()) trusted_until_ = now + Trusted;
}

}  // namespace backup2
