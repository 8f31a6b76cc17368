/*
 * Describes users, their named values and presets as record classes, and looks after a user's
 * password and folders. The constructors set which fields a request may read or write; code isn't
 * bound by that. A named value has a key of owner and name, which PropKey joins into one string,
 * and storing an empty value means having no row. Paths in a home are checked twice:
 * GetHomeRelPath looks at the text alone, and GetHome at what is really on the disk.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axouser.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvo_db {
namespace {

const std::string UserTmp = "var/usrtmp/panvera";

// Closes fields to requests, not to code: New still fills CreateTime, which is on the list.
void WriteNone(std::initializer_list<axo_db::Field*> fields) {
  for (const auto field : fields) field->info().access_write = axo_access::AccessNone;
}

void On(axo_db::BoolField& field) {
  field.info().default_value = "on";
  field.info().has_default = true;
}

void Key(axo_db::Field& field) {
  field.info().primary = true;
  field.info().nullable = false;
}

}  // namespace

// ---- Users

User::User()
    : Table("users", 63),
      Active(this, "active"),
      Passwd(this, "passwd", 128),
      SafePasswd(this, "safepasswd", 128),
      Level(this, "level"),
      Home(this, "home", 255),
      FullName(this, "fullname", 255),
      Uid(this, "uid"),
      Gid(this, "gid"),
      Shell(this, "shell", 255),
      Owner(this, "users", "users", axo_db::ReferenceType::Refuse),
      Preset(this, "preset", 63),
      Tag(this, "tag"),
      CreateTime(this, "create_time"),
      Backup(this, "backup"),
      BackupType(this, "backup_type", 16),
      BackupToken(this, "backup_token"),
      BackupSizeLimit(this, "backup_size_limit"),
      BackupCountLimit(this, "backup_count_limit", 255),
      SecondFactor(this, "second_factor", 3),
      MovedFrom(this, "moved_from", 255) {
  WriteNone({&Id, &Level, &Home, &Uid, &Gid, &Shell, &Tag, &CreateTime, &MovedFrom});
  for (axo_db::Field* secret : std::initializer_list<axo_db::Field*>{&Passwd, &SafePasswd, &Tag, &MovedFrom})
    secret->info().access_read = axo_access::AccessNone;
  // No form has these, but a request can name them: a storage would lead to the server's own backup, and holds log-ins.
  WriteNone({&Owner, &BackupType, &BackupToken, &BackupSizeLimit, &BackupCountLimit, &SecondFactor});
  BackupToken.info().access_read = axo_access::AccessNone;
  On(Active);
  On(Backup);
  Owner.info().nullable = true;
  Name.SetGlobalSearchIndex();
  FullName.SetGlobalSearchIndex();
  for (axo_db::Field* field : std::initializer_list<axo_db::Field*>{&Active, &Preset, &Backup, &BackupType,
                                                                    &BackupSizeLimit, &BackupCountLimit, &SecondFactor})
    field->SetSaveHistory();
}

void User::New() {
  // Comes first, since it begins the new record that the time is written to.
  Table::New();
  CreateTime = axo_date::DateTime();
}

// Call it once before the record is posted. An empty password brings the old one back, and one
// equal to the old value is the stored hash and stays. After hashing the two differ, so a second
// call would hash the hash.
void User::FixPassword() {
  const std::string password = Passwd.AsString(), before = Passwd.OldValue();
  if (password.empty()) {
    Passwd = before;
  } else if (password != before) {
    Passwd = str::Crypt(password, str::CryptDefault);
  }
}

std::string User::GetAxoUserTmp() {
  if (Eof()) return {};
  const axo_file::Attrs attrs(0700, 0, 0);
  const std::string path = axo_file::ConcatPath(UserTmp, Name);
  // The parent comes first in the list, as the user's folder is made inside it.
  for (const auto& folder : {UserTmp, path})
    if (!axo_file::Exists(folder)) axo_file::MkDir(folder, &attrs);
  return path;
}

void User::JobDeleteAxoUserTmp() {
  if (Eof()) return;
  const std::string path = axo_file::ConcatPath(UserTmp, Name);
  if (axo_file::Exists(path)) new axo_job::RemoveFile(path);
}

bool User::HomeExists() const {
  axo_err::Assert(!Eof(), "Try to check home exists for dummy user cursor");
  return axo_file::Exists(Home);
}

axo_file::safe::Folder User::GetHome() const {
  axo_err::Assert(!Eof(), "Try to GetHome for dummy user cursor");
  if (Home.AsString().empty()) throw axo_err::Error("user", "missed_home");
  if (!HomeExists()) throw axo_err::Error("user", "missed_home", Home);
  // The folder above is the user's own, so he can put a link or somebody else's folder in the place of his home.
  const auto [parent, name] = axo_file::SplitPath(axo_file::GoodPath(Home));
  // A home right below the root leaves no parent, hence "/".
  const axo_file::safe::Folder above(parent.empty() ? "/" : parent);
  const auto entry = above.Info(name);
  // A missing entry, or one that isn't a folder, yields an empty Folder, which is refused below.
  const auto home = !entry.IsMissed() && entry.IsDir() ? above.GetFolder(name) : axo_file::safe::Folder();
  // IsSame catches an entry that was swapped between Info and GetFolder, and the owner must be the
  // system user of the same name.
  if (!home || !home.Info().IsSame(entry) || entry.Owner() != axo_user::Uid(Name))
    throw axo_err::Error("user", "foreign_home", Home);
  return home;
}

std::string User::GetHomeRelPath(const std::string& path) const {
  const std::string home = axo_file::GoodPath(Home), good = axo_file::GoodPath(path);
  // The added slash lets a path that ends in "/.." match as well.
  const bool up = (good + "/").find("/../") != std::string::npos;
  if (good == home && !home.empty()) return {};
  // The slash after home matters: with the home "/home/ann" the path "/home/anna/x" must fail.
  if (home.empty() || up || !str::StartsWith(good, home + "/")) throw axo_err::Error("outside_user_home", "path", path);
  // For "/home/ann" and "/home/ann/www" this is substr(10), "www".
  return good.substr(home.size() + 1);
}

axo_file::safe::Folder User::GetHomeSubdirAbs(const std::string& path) const {
  const std::string relative = GetHomeRelPath(path);
  if (relative.empty()) throw axo_err::Error("is_user_home", "path", path);
  return GetHome().GetFolder(relative);
}

std::shared_ptr<User> UserByName(const std::string& name) {
  auto user = GetCache()->Get<User>();
  user->AssertByName(name);
  return user;
}

bool HasOnlyDefaultUser() {
  // An aggregate gives one row even for no users, with a count of 0. When the count is 1,
  // MIN(name) is that one user's name.
  const auto users = GetCache()->Query("SELECT MIN(name), COUNT(*) FROM users WHERE level=16");
  return !users->Eof() && users->AsInt(1) == 1 && users->AsString(0) == "www-root";
}

// ---- Named values

UserProps::UserProps()
    : CustomTable("userprops"),
      User(this, "users", "users", axo_db::ReferenceType::Cascade),
      Name(this, "name", 64),
      Value(this, "value", 255) {
  // Two primary fields make one key, in the order of PropKey: user 5 and "limit_ssl" are found as
  // "5,limit_ssl".
  Key(User);
  Key(Name);
}

bool UserProps::Set(int user, const std::string& name, const std::string& value) {
  return StoreValue(*this, Find(PropKey(user, name)), value, [&] {
    User = user;
    Name = name;
  });
}

std::string GetUserProp(int user, const std::string& name) {
  const auto props = GetCache()->Get<UserProps>();
  return props->Find(PropKey(user, name)) ? props->Value.AsString() : std::string();
}

void SetUserProp(int user, const std::string& name, const std::string& value) {
  GetCache()->Get<UserProps>()->Set(user, name, value);
}

// ---- Presets

Preset::Preset()
    : IdTable("preset"),
      Name(this, "name", 64),
      Owner(this, "users", "users", axo_db::ReferenceType::Cascade),
      Level(this, "level"),
      Backup(this, "backup") {
  WriteNone({&Id, &Owner});
  // Lets FindByName match one preset at most.
  AddIndex(axo_db::IndexType::Unique, Name);
  Name.SetGlobalSearchIndex();
  // A preset with an owner goes when he is deleted, by Cascade; one without an owner belongs to
  // nobody and stays.
  Owner.info().nullable = true;
}

bool Preset::FindByName(const std::string& name) {
  return Name.Lookup(name);
}

void Preset::AssertByName(const std::string& name) {
  if (!FindByName(name)) throw axo_err::Missed("preset", name);
}

PresetProps::PresetProps()
    : CustomTable("preset_props"),
      Preset(this, "preset", "preset", axo_db::ReferenceType::Cascade),
      Name(this, "name", 64),
      Value(this, "value", 255) {
  Key(Preset);
  Key(Name);
}

}  // namespace tvo_db
