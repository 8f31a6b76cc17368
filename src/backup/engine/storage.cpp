/*
 * Loads, tests and saves storages, and hands file operations to a back end chosen by the storage's
 * type. Loading by id makes the back end, while a new storage has none until IsGood makes it from
 * the type and settings set by then. Both tests put a check file into the storage's root, look for
 * it in the listing and remove it again, through the same calls that others use.
 */
#include <backup/engine/helper.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>
#include <storage/doubt.h>

#include <algorithm>
#include <cctype>

namespace backup_engine {

namespace {

std::string CheckFile() {
  return axo_file::ConcatPath(GetBackupTmpDir(), "check");
}

bool Has(const StringList& names, const std::string& name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

}  // namespace

Storage::Storage() : FileBase(SDir()) {
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(directory_, &closed);
  // The counter is read and written under one lock, so that two requests at once don't get the
  // same id. The file lies in the folder made above.
  axo_file::Lock lock;
  lock.DoLock(directory_ + "maxid", true);
  // The counter can lag behind the files: if it says 4 and st_5 exists, the new id is 6.
  long id = str::Int(lock.Read()) + 1;
  while (Exists(str::Str(id))) ++id;
  lock.Write(str::Str(id));
  set_id(str::Str(id));
}

Storage::Storage(const std::string& id) : FileBase(SDir()) {
  Construct(id);
}

std::string Storage::SDir() {
  return settings_directory() + "/storages/";
}

// With digits alone an id can't hold a slash or dots that would lead elsewhere. The cast to
// unsigned char is needed because isdigit is undefined for negative values.
bool Storage::Exists(const std::string& id) {
  return !id.empty() && std::all_of(id.begin(), id.end(), [](unsigned char c) { return std::isdigit(c); }) &&
         axo_file::Exists(SDir() + Prefix() + id);
}

// The empty "settings" has to be there before FromString, or that name would be read as a text.
// "level" is also set first, so that a value in the file replaces it. The back end comes last, as
// it needs type and settings.
void Storage::Construct(const std::string& id) {
  set("settings", axo_xml::Xml());
  if (!Exists(id)) throw EBackup("no_storage_exist", id);
  set("level", "admin");
  FromString(axo_file::Read(directory_ + Prefix() + id));
  MakeBackEnd();
}

void Storage::MakeBackEnd() {
  back_end_ = Singleton<storage::Storages>::Instance().Create(get("type"), settings());
}

axo_xml::Xml Storage::ToXml(const std::string& name, const std::string& text) const {
  axo_xml::Xml xml;
  if (name != "settings") return xml;
  const auto root = xml.SetRoot("settings");
  // Values are decoded after the split, so an encoded "&" or "=" in one doesn't break it up.
  // "path=/backup&name=a%20b" gives "path" with "/backup" and "name" with "a b".
  for (std::string value : str::Split<StringList>(text, "&")) {
    const std::string key = str::GetWord(value, '=');
    root.AppendChild(key, str::url::Decode(value));
  }
  return xml;
}

void Storage::Save() const {
  Write(directory_ + Prefix() + id());
}

void Storage::Delete() const {
  new axo_job::RemoveFile(directory_ + Prefix() + id());
}

// The map is a copy, and changes to it reach the record through set_settings.
StringMap Storage::settings() const {
  StringMap settings;
  for (auto node = get_xml("settings").GetRoot().FirstChild(); node; node = node.Next())
    if (node.IsNode()) settings[node.Name()] = node.Str();
  return settings;
}

// Replaces the whole document, so a name that the map lacks is gone. The back end isn't made anew
// here.
void Storage::set_settings(const StringMap& settings) const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("settings");
  for (const auto& [name, value] : settings) root.AppendChild(name, value);
  set("settings", xml);
}

void Storage::IsGood(const std::string& size,
                     const std::function<void(const std::string& step, const std::string& file)>& tell) {
  // Made again even if there is one, so that the test runs with the present settings.
  MakeBackEnd();
  // Init may change the parameters. They are then kept in the record, but reach the file with
  // Save.
  if (StringMap params = settings(); back_end_->Init(params)) set_settings(params);

  const UseBackupTmp in_use;  // or a run that ends would clear the file away
  const axo_file::Tmp file(CheckFile());
  const std::string name = axo_file::Name(file.path);
  const auto step = [&](const char* what) {
    if (tell) tell(what, file.path);
  };
  step("genfile");
  // The size is in MiB: "10" makes a file of 10485760 bytes.
  axo_file::Truncate(file.path, str::Int64(size) * 1024 * 1024);
  const auto is_there = [&] {
    step("checklist");
    StringList names;
    Listing("/", names);
    return Has(names, name);
  };
  step("putfile");
  Upload(file.path, "/");
  if (!is_there()) throw EBackup("file_was_not_put", name);
  // This looks at the uploaded file itself, so it has to come after the upload and before the
  // removal.
  const std::string path = get("type") == "local" ? settings()["path"] : "";
  if (!path.empty() && backup2::IsOpenToAll(axo_file::ConcatPath(path, name))) throw EBackup("open_folder", path);
  axo_file::Truncate(file.path, 0);
  step("getfile");
  Fetch(name, file.path);
  step("delfile");
  Remove(name);
  if (is_there()) throw EBackup("file_was_not_deleted", name);
}

// Uses the back end as it is and fetches nothing back, unlike IsGood. An axo_err::Error becomes
// false, while other exceptions go on to the caller.
bool Storage::IsAvailable() const {
  try {
    const UseBackupTmp in_use;
    const axo_file::Tmp file(CheckFile());
    const std::string name = axo_file::Name(file.path);
    Upload(file.path, "/");
    StringList names;
    Listing("/", names);
    if (!Has(names, name)) return false;
    Remove(name);
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

// The file operations below all pass through here, so a storage without a back end gives this
// error and not a null dereference.
storage::StorageBase& Storage::BackEnd() const {
  if (!back_end_) throw EBackup("storage_not_initialized");
  return *back_end_;
}

std::string Storage::destination() const {
  return BackEnd().Destination();
}

void Storage::Listing(const std::string& folder, StringList& names) const {
  BackEnd().List(folder, names);
}

std::string Storage::Fetch(const std::string& remote, const std::string& local) const {
  return BackEnd().Get(remote, local);
}

std::string Storage::Upload(const std::string& local, const std::string& remote) const {
  return BackEnd().Put(local, remote);
}

void Storage::Remove(const std::string& remote) const {
  BackEnd().Delete(remote);
}

// An empty text gives no storages, where a default Storages would give all of them.
Storages backup_system::CachedData::GetStorages() const {
  return Storages(get("storages"));
}

std::string GuessUsername(const backup_system::Data& item) {
  return item.get("rootarchiver") == "on" ? "" : OwnerOf(item);
}

}  // namespace backup_engine
