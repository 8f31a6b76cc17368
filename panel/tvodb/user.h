#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/db/table.h>

#include <memory>
#include <string>

namespace tvo_db {

/// The panel's accounts: hosting users, resellers and administrators.
class User : public axo_db::Table {
 public:
  User();
  void New() override;

  /// To be called before Post when a form may have set the password: an empty one keeps the old, a new one is hashed.
  void FixPassword();

  /// The panel's own folder for this user's temporary files; the second removes it with the transaction.
  std::string GetAxoUserTmp();
  void JobDeleteAxoUserTmp();

  bool HomeExists() const;
  /// Throw an error of type "user" when there is no home, or a link or somebody else's folder in its place.
  axo_file::safe::Folder GetHome() const;
  /// A path in the home, relative to it. Throws "outside_user_home".
  std::string GetHomeRelPath(const std::string& path) const;
  /// A folder in the home; neither the home itself nor anything that a link leads to.
  axo_file::safe::Folder GetHomeSubdirAbs(const std::string& path) const;

  axo_db::BoolField Active;
  axo_db::StringField Passwd;
  axo_db::StringField SafePasswd;
  axo_db::IntField Level;
  axo_db::StringField Home;
  axo_db::StringField FullName;
  axo_db::IntField Uid;
  axo_db::IntField Gid;
  axo_db::StringField Shell;
  axo_db::ReferenceField Owner;
  axo_db::StringField Preset;
  axo_db::IntField Tag;
  axo_db::DateTimeField CreateTime;
  axo_db::BoolField Backup;
  axo_db::StringField BackupType;
  axo_db::TextField BackupToken;
  axo_db::LongField BackupSizeLimit;
  axo_db::StringField BackupCountLimit;
  axo_db::StringField SecondFactor;  // "on" or "off", for his history
  axo_db::StringField MovedFrom;     // his name and his panel's address there; empty for who was made here
};

/// Throws axo_err::Missed.
std::shared_ptr<User> UserByName(const std::string& name);

/// Whether the only hosting user is the one that the panel made by itself.
bool HasOnlyDefaultUser();

/// Named values of one user. An empty value is none.
class UserProps : public axo_db::CustomTable {
 public:
  UserProps();
  /// Whether something changed.
  bool Set(int user, const std::string& name, const std::string& value);

  axo_db::ReferenceField User;
  axo_db::StringField Name;
  axo_db::StringField Value;
};

std::string GetUserProp(int user, const std::string& name);
void SetUserProp(int user, const std::string& name, const std::string& value);

/// Templates from which users are made.
class Preset : public axo_db::IdTable {
 public:
  Preset();
  bool FindByName(const std::string& name);
  void AssertByName(const std::string& name);

  axo_db::StringField Name;
  axo_db::ReferenceField Owner;
  axo_db::IntField Level;
  axo_db::BoolField Backup;
};

class PresetProps : public axo_db::CustomTable {
 public:
  PresetProps();

  axo_db::ReferenceField Preset;
  axo_db::StringField Name;
  axo_db::StringField Value;
};

/// When a file or an item was last taken into the database.
class Source : public axo_db::Table {
 public:
  Source() : Table("source", 255), Mtime(this, "mtime") {}
  axo_db::LongField Mtime;
};

}  // namespace tvo_db
