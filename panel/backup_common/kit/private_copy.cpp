#include <backup_common/kit/journal.h>
#include <backup_common/kit/private_copy.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/seal.h>
#include <backup_common/kit/side_files.h>
#include <backup_common/kit/stored.h>
#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <storage/beside.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <storage/token.h>

#include <algorithm>
#include <stdexcept>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// The folder in which a base lies whose entry names none: storages of the old layout have all in their top folder.
std::string BaseFolder(const BackupToken& token, const std::string& file) {
  StringList names;
  GetStorage(token)->List(names, "");
  for (const std::string& name : names)
    if (name[0] == 'F' && StripSliceNumber(name) == StripSliceNumber(file)) return {};
  return axo_file::SplitPath(GetPath(file)).first;
}

/// The administrator's storage. A local one may lie on another node.
BackupToken SourceToken(const axo_xml::Xml& job) {
  BackupToken token(job.GetNode("/doc/storage").Str());
  const axo_xml::XmlNode node = job.GetNode("/doc/backup");
  if (!token.IsLocal() || (node && node.GetProp("local") == "yes")) return token;
  token.SetParam("type", "node");
  if (node) token.SetParam("ip", node.GetProp("ip")).SetParam("port", node.GetProp("port"));
  if (const axo_xml::XmlNode key = job.GetNode("/doc/ssh_key")) token.SetParam("key_path", key.Str());
  return token;
}

/// The listing that belongs to an archive: without the letter, and never encrypted here.
std::string ListingOf(const std::string& archive, const std::string& date) {
  const auto [folder, file] = axo_file::SplitPath(archive);
  std::string name = file.substr(std::min<size_t>(1, file.size()));
  if (date == "custom") name.replace(0, std::min<size_t>(10, name.size()), date);
  if (str::EndsWith(name, ".tgz.aes")) name.resize(name.size() - 4);
  return axo_file::ConcatPath(folder, name);
}

/// All files in an encrypted storage have one password. Who can write there could put another customer's archive, or the
/// server's, in the place of a listing that is read anew, and this copy leaves the panel in clear.
void CheckListing(const std::string& path) {
  constexpr std::streamsize head = 512;  // of an archive, which has zeros in it
  const ResHandle file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw axo_file::Fail("open_r", path);
  axo_proc::Execute unpack({"gzip", "-cdq"}, axo_proc::Execute::OutPipe);
  unpack.SetUser("nobody").RedirectInTo(file);
  std::string text(head, '\0');
  unpack.Out().read(text.data(), head);
  text.resize(static_cast<size_t>(unpack.Out().gcount()));
  unpack.Terminate();
  if (text.empty() || text.find('\0') != std::string::npos)
    throw std::runtime_error("'" + axo_file::Name(path) + "' is no list of files, or it is damaged");
}

/// Deletes what a copy has left that was encrypted, or wasn't, unlike the one which has replaced it.
void DropOtherNames(const BackupToken& token, const std::string& folder) {
  const StoragePtr storage = GetStorage(token);
  StringList names;
  storage->List(names, folder);
  for (const std::string& name : names)
    if (GetName(token, name) != name) storage->Delete(axo_file::ConcatPath(folder, name));
}

}  // namespace

Put::Put(const std::string& storage, bool keep) : argv_{"sbin/backup2_copy", "--put"}, storage_(storage) {
  if (keep) argv_.push_back("--no-delete");
  argv_.emplace_back();
}

void Put::Run(const std::string& file) {
  argv_.back() = file;
  axo_proc::Execute program(argv_, axo_proc::Execute::OutAndErr);
  program.SetEnv("BACKUP_STORAGE", storage_);
  const std::string output = program.Str();
  if (program.Result() == 0) return;
  AXO_LOG(logger, ERROR, "Failed to upload '%s': %s", file.c_str(), output.c_str());
  throw BackupFailed(output, "Failed to upload file to user storage");
}

std::string EncryptedSize(const std::string& size) {
  const long long bytes = str::Int64(size);
  return std::to_string(bytes - (bytes + 31) % 32);
}

void UpdateInfo(const axo_xml::XmlNode& storage, const std::string& info_file, const std::string& dir) {
  StringMap info = GetInfoToChange(info_file);
  info.erase("seals");  // made with another password
  const std::string last = info["last-slice"];
  const BackupToken token(storage.Str());
  if (const std::string hash = token.Hash(); !hash.empty()) info["key_hash"] = hash;
  if (token.IsEncrypted() && !IsEncrypted(last)) info["size"] = EncryptedSize(info["size"]);
  if (!token.IsEncrypted() && IsEncrypted(last)) info.erase("key_hash");
  info["last-slice"] = axo_file::ConcatPath(dir, GetName(token, last));
  if (info.contains("base")) {
    auto [folder, file] = axo_file::SplitPath(info["base"]);
    if (folder.empty()) folder = BaseFolder(token, file);
    info["base"] = axo_file::ConcatPath(folder, GetName(token, file));
  }
  if (str::EndsWith(info_file, "#.info"))
    for (auto& [key, value] : info) {
      if (!str::StartsWith(key, "role-")) continue;
      const std::string file = str::GetWord(value);
      value = axo_file::ConcatPath(dir, GetName(token, file)) + " " + EncryptedSize(value);
    }
  SetInfo(info_file, info);
}

void CopyToPrivate(const axo_xml::Xml& job, const std::string& date, const axo_xml::XmlNode& user_storage) {
  const std::string admin_dir = job.GetNode("/doc/storage").GetProp("local_dir");
  const std::string user = user_storage.GetProp("user"), user_dir = user_storage.GetProp("local_dir");
  AXO_LOG(logger, TRACE, "%s admin_local_dir = %s, date = %s user = %s", __func__, admin_dir.c_str(), date.c_str(),
          user.c_str());
  CheckOwner(admin_dir, user, date);
  const StringMap info = GetInfo(GetInfoFile(admin_dir, user, date));
  const BackupToken source = SourceToken(job);
  const StoragePtr storage = GetStorage(source);
  const auto seals = info.find("seals");

  const BackupToken token(user_storage.Str());
  if (const auto base = info.find("base"); base != info.end()) {
    const std::string first = GetDate(axo_file::Name(base->second));
    if (first.empty()) throw std::out_of_range("The base has no name");
    // A restore has one password: after a change of it the copies since the base are made again. They are while it is
    // missing, too; its side file comes last. What another server has stored there is no copy.
    for (axo_date::Date day(first); day.AsDate() < date; day += 1) {
      const std::string id = day.AsDate(), original = GetInfoFile(admin_dir, user, id);
      const std::string copy = GetInfoFile(user_dir, user, id);
      const bool is_copied = axo_file::Exists(copy) && IsCopy(GetInfo(copy), GetInfo(original));
      if (is_copied ? GetInfo(copy)["key_hash"] == token.Hash() : id != first) continue;
      if (axo_file::Exists(original)) CopyToPrivate(job, id, user_storage);
    }
  }

  const axo_proc::Execute server = BackupSizeControl(user_storage, date);
  Cleanup journal(user_dir, user_storage.Str(), user, date, false);
  if (server.IsAlive()) TakePlace(user_storage, date, journal, info);
  const std::string before = GetInfoFile(user_dir, user, date);
  const bool again = axo_file::Exists(before);
  if (again) {  // its pieces are replaced one by one
    StringMap old = GetInfoToChange(before);
    old.erase("finished");
    SetInfo(before, old);
  }
  const axo_file::TmpDir temporary(axo_file::ConcatPath(admin_dir, ".backup2"));
  axo_file::MkDir(axo_file::ConcatPath(temporary.path, user, date));
  const std::string ending = GetExtByInfo(info), stored = axo_file::ConcatPath(user, date);
  Put move(user, false), keep(user, true);

  for (auto entry = info.rbegin(); entry != info.rend(); ++entry) {
    if (entry->first != "last-slice" && !str::StartsWith(entry->first, "role-")) continue;
    const std::string last = str::CGetWord(entry->second);
    const StringVector pieces = GetPieces(last);
    for (auto piece = pieces.rbegin(); piece != pieces.rend(); ++piece) {
      const std::string local = axo_file::ConcatPath(temporary.path, *piece);
      storage->Get(*piece, local);
      if (seals != info.end()) CheckSeal(source, seals->second, stored, *piece, local);
      move.Run(local);
    }
    std::string archive = last;
    if (!str::EndsWith(last, ending)) archive.resize(std::min(last.rfind(".part"), last.size()));
    const std::string listing = ListingOf(archive, date);
    const std::string local_listing = axo_file::ConcatPath(admin_dir, listing);
    CheckListing(local_listing);
    keep.Run(local_listing);

    // The user's folder gets its files when all is stored: what lies there counts as a backup.
    const std::string side_file = listing.substr(0, listing.size() - std::min<size_t>(4, listing.size())) + ".info";
    const std::string draft = axo_file::ConcatPath(temporary.path, stored, axo_file::Name(side_file));
    axo_file::CopyFile(axo_file::ConcatPath(admin_dir, side_file), draft);
    UpdateInfo(user_storage, draft, stored);
    keep.Run(draft);
    const std::string folder = MkLocalDir(user_dir, user, date);
    Link(local_listing, axo_file::ConcatPath(folder, axo_file::Name(listing)));
    SetInfo(axo_file::ConcatPath(folder, axo_file::Name(side_file)), GetInfo(draft));
  }
  if (again) DropOtherNames(token, stored);
  journal.RemoveItem();
}

void CopyLostBase(const axo_xml::Xml& job, const std::string& date, const axo_xml::XmlNode& user_storage) {
  const std::string user = user_storage.GetProp("user"), user_dir = user_storage.GetProp("local_dir");
  const std::string base = GetInfo(GetInfoFile(user_dir, user, date))["base"];
  if (base.empty()) return;
  const std::string first = GetDate(axo_file::Name(base));
  const std::string last = GetInfo(GetInfoFile(user_dir, user, first))["last-slice"];
  if (!IsStored(BackupToken(user_storage.Str()), last)) CopyToPrivate(job, first, user_storage);
}

}  // namespace backup2
