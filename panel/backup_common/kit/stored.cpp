#include <backup_common/kit/seal.h>
#include <backup_common/kit/stored.h>
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <storage/token.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

namespace backup2 {
namespace {

const std::string System = ".system";

/// False when the program has read enough. What it makes of it lands in `folder`, if that is given: an archive from
/// elsewhere can hold a thousand times its size.
bool Feed(const std::string& path, std::ostream& program, const std::string& folder) {
  const axo_file::raw::Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw axo_file::raw::Failed("open", path);
  std::string block(1 << 17, '\0');
  ssize_t size;
  while ((size = read(file.get(), block.data(), block.size())) > 0) {
    if (!folder.empty() && axo_file::IsFull(folder)) throw std::runtime_error("There is no room left on this server");
    if (!program.write(block.data(), size)) return false;
  }
  if (size < 0) throw axo_file::raw::Failed("read", path);
  return true;
}

/// What `tvotar --pass` is asked for. Where a file has its content under its first name, that stands before the date.
std::string MemberOf(std::string_view line) {
  const std::string path(StoredBackup::PathOf(line));
  if (std::count(line.begin(), line.end(), '\t') < 9) return path;
  const std::string_view rest = line.substr(0, line.rfind('\t'));
  return std::string(rest.substr(rest.rfind('\t') + 1)) + '\t' + path;
}

/// The names that are wanted of one archive, a line each, in a file. The archiver reads it into its memory.
class Names {
 public:
  Names(std::string path, std::int64_t most_memory)
      : path_(std::move(path)), out_(path_, std::ios_base::trunc), memory_(most_memory) {}
  void Add(std::string_view name) {
    constexpr std::int64_t Each = 32;
    if ((memory_ -= Each + std::ssize(name)) < 0)
      throw std::runtime_error("The backup has more files than this server can restore");
    out_ << name << '\n';
    any_ = true;
  }
  /// Empty when there are none.
  std::string Finish() {
    out_.Close();
    if (!out_) throw axo_file::Fail("write", path_);
    return any_ ? path_ : "";
  }

 private:
  std::string path_;
  axo_stream::OutStream out_;
  std::int64_t memory_;
  bool any_ = false;
};

/// Whether the storage still lets us in. One that has a backup isn't empty.
bool IsThere(const BackupToken& token) try {
  StringList names;
  GetStorage(token)->List(names, "");
  return !names.empty();
} catch (const std::exception&) {
  return false;
}

}  // namespace

std::int64_t LargestDocument() {
  return std::int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE) / 256;
}

bool ChosenPaths::Has(std::string_view path) const {
  while (!paths_.contains(path)) {
    if (path.empty()) return false;
    const size_t slash = path.rfind('/');
    path = path.substr(0, slash == std::string_view::npos ? 0 : slash);
  }
  return true;
}

void CheckOwner(const std::string& local_dir, const std::string& user, const std::string& date) {
  const auto about = [&](const std::string& day) { return GetInfo(GetInfoFile(local_dir, user, day)); };
  const StringMap info = about(date);
  const auto base = info.find("base");
  if (!IsHis(info) || (base != info.end() && !IsHis(about(GetDate(axo_file::Name(base->second))))))
    throw axo_err::Missed("backup", date);
}

StoredBackup::StoredBackup(const std::string& local_dir, const std::string& user, const std::string& date)
    : local_dir_(local_dir), user_(user), temporary_(axo_file::ConcatPath(local_dir, ".backup2")) {
  // The base's lock first, as everybody does who takes both.
  const StringMap info = GetInfo(GetInfoFile(local_dir, user, date));
  if (const auto base = info.find("base"); base != info.end())
    base_ = std::make_unique<Archive>(Open(GetDate(axo_file::Name(base->second))));
  own_ = Open(date);
}

StoredBackup::Archive StoredBackup::Open(const std::string& date) const {
  const std::string info_file = GetInfoFile(local_dir_, user_, date);
  Archive archive{date, {}, 0, {}, std::make_unique<Lock>(axo_file::SplitPath(info_file).first, Lock::Shared)};
  StringMap info = GetInfo(info_file);
  const auto last = info.find("last-slice");
  if (last == info.end() || !info.contains("finished")) throw axo_err::Missed("backup", date);
  const BackupToken token(axo_env::GetEnv("BACKUP_TOKEN"));
  CheckPassword(token, user_, date, !IsAdminData(local_dir_));
  archive.last = last->second;
  archive.size = str::Int64(info["size"]);
  archive.seals = info["seals"];
  archive.doubtful = token.IsEncrypted() && info.contains(Unproven) && !IsEncrypted(archive.last);
  return archive;
}

std::string_view StoredBackup::TypeOf(std::string_view line) {
  for (int field = 1; field < 5; ++field) line.remove_prefix(std::min(line.find('\t'), line.size() - 1) + 1);
  return PathOf(line);
}

std::string StoredBackup::Fetch(const std::string& path) const {
  // A storage that is a stranger's names these files: they have a folder of their own.
  const std::string folder = axo_file::ConcatPath(temporary_.path, "fetched"),
                    file = axo_file::ConcatPath(folder, path);
  if (axo_file::Exists(file)) return file;
  if (!gone_.empty()) throw std::runtime_error(gone_);
  axo_proc::Execute copy({"sbin/backup2_copy", "--get", ConcatPath(folder, path)}, axo_proc::Execute::OutAndErr);
  const std::string output = str::Trim(copy.Str());
  if (copy.Result() == 0) return file;
  // That took minutes. With as many for each further file, a refused log-in would hold up whoever is restored next.
  if (!IsThere(BackupToken(axo_env::GetEnv("BACKUP_TOKEN")))) gone_ = output;
  throw std::runtime_error(output);
}

std::string StoredBackup::FetchPiece(const Archive& archive, const std::string& piece) const {
  const std::string file = Fetch(piece), backup = axo_file::ConcatPath(user_, archive.date);
  CheckSeal(BackupToken(axo_env::GetEnv("BACKUP_TOKEN")), archive.seals, backup, piece, file);
  return file;
}

std::string StoredBackup::FetchListing() const {
  const std::string here = GetIndexFile(local_dir_, user_, own_.date);
  // A damaged one is no reason to give up: the storage has another. It can come from there too.
  if (const ResHandle file = open(here.c_str(), O_RDONLY | O_CLOEXEC);
      file && axo_proc::Execute({"gzip", "-tq"}, 0).SetUser("nobody").RedirectInTo(file).Result() == 0)
    return here;
  const std::string ending = IsEncrypted(own_.last) ? ".tgz.aes" : ".tgz";
  return Fetch(axo_file::ConcatPath(axo_file::SplitPath(own_.last).first, own_.date + "." + user_ + ending));
}

bool StoredBackup::IsSealed() const {
  const BackupToken token(axo_env::GetEnv("BACKUP_TOKEN"));
  // A listing that comes from there may name the base for anything.
  return IsForRootAlone(token) || (!own_.seals.empty() && (!base_ || !base_->seals.empty()));
}

void StoredBackup::Probe() {
  FetchPiece(own_, GetPieces(own_.last).front());
}

void StoredBackup::UnpackSystem(const Choice& wanted) {
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(axo_file::ConcatPath(temporary_.path, System), &closed);
  Pass(wanted, nullptr, true);
}

void StoredBackup::PassSystem(const Choice& wanted, const ResHandle& out) {
  Pass(wanted, &out, true);
}

void StoredBackup::PassFiles(const Choice& wanted, const ResHandle& out) {
  Pass(wanted, &out, false);
}

void StoredBackup::Look(bool system, const std::function<void(const std::string& line)>& visit) {
  if (listing_.empty()) listing_ = FetchListing();
  axo_proc::Execute list({"sbin/tvotar", "--list", listing_}, axo_proc::Execute::OutPipe);
  for (std::string line; axo_stream::GetLine(list.Out(), line);) {
    const std::string_view path = PathOf(line);
    const bool is_system = path == System || path.starts_with(System + "/");
    if (is_system != system) continue;
    // An archive from elsewhere may hold anything there.
    if (system && (path.rfind('/') != System.size() || TypeOf(line) != "file")) continue;
    visit(line);
  }
  if (list.Result() != 0) throw std::runtime_error("The backup's list of files can't be read");
}

StringVector StoredBackup::DatesOf(const Choice& wanted) {
  bool base = false, own = false;
  Look(false, [&](const std::string& line) {
    if (wanted(line)) (DateOf(line) == own_.date ? own : base) = true;
  });
  StringVector dates;
  if (base) dates.push_back(base_ ? base_->date : "");
  if (own) dates.push_back(own_.date);
  return dates;
}

void StoredBackup::Check(const std::string& date) const {
  const Archive& archive = base_ && date == base_->date ? *base_ : own_;
  // A restore needs room too, and what it unpacks is larger.
  struct statvfs disk {};
  const bool keep = statvfs(temporary_.path.c_str(), &disk) == 0 &&
                    static_cast<std::int64_t>(disk.f_bavail * disk.f_frsize) / 5 > archive.size;
  axo_proc::Execute test({"pigz", "-t"}, axo_proc::Execute::InPipe);
  test.SetUser("nobody").SetEnv({{"LANG", "C.UTF-8"}}).Run();
  for (const std::string& piece : GetPieces(archive.last)) {
    const std::string file = FetchPiece(archive, piece);
    const bool more = Feed(file, test.In(), "");
    if (!keep) axo_file::RemoveFile(file);
    if (!more) break;
  }
  test.CloseIn();
  if (test.Result() != 0) throw std::runtime_error("The archive of " + date + " is damaged");
}

void StoredBackup::Pass(const Choice& wanted, const ResHandle* out, bool system) {
  // A small file can list any number of names. What the panel itself has saved comes back, however large it is.
  const bool is_ours = own_.date != "custom" && IsAdminData(local_dir_);
  const std::int64_t memory = is_ours ? PTRDIFF_MAX : 64 * LargestDocument();
  Names from_base(axo_file::ConcatPath(temporary_.path, "base"), memory),
      from_own(axo_file::ConcatPath(temporary_.path, "own"), memory);
  Look(system, [&](const std::string& line) {
    if (!wanted(line)) return;
    const std::string_view date = DateOf(line);
    if (date != own_.date && (!base_ || date != base_->date))
      throw std::runtime_error("The backup needs one that it doesn't name: " + std::string(date));
    (date == own_.date ? from_own : from_base).Add(system ? std::string(PathOf(line)) : MemberOf(line));
  });
  if (const std::string names = from_base.Finish(); !names.empty()) PassArchive(*base_, names, out, system);
  if (const std::string names = from_own.Finish(); !names.empty()) PassArchive(own_, names, out, system);
}

void StoredBackup::PassArchive(const Archive& archive, const std::string& names, const ResHandle* out,
                               bool keep) const {
  StringVector line{"sbin/tvotar", "--pass", names};
  if (!out) line.insert(line.end(), {"--root", axo_file::ConcatPath(temporary_.path, System)});
  axo_proc::Execute pass(line, axo_proc::Execute::InPipe | axo_proc::Execute::ErrPipe);
  if (out) pass.RedirectOutTo(*out);
  pass.Run();
  for (const std::string& piece : GetPieces(archive.last)) {
    const std::string file = FetchPiece(archive, piece);
    const bool more = Feed(file, pass.In(), keep ? temporary_.path : "");
    if (!keep) axo_file::RemoveFile(file);  // else the files are read next, from the first piece on
    if (!more) break;
  }
  pass.CloseIn();
  const std::string error = str::Trim(pass.Str());
  if (pass.Result() != 0) throw std::runtime_error(error);
}

}  // namespace backup2
