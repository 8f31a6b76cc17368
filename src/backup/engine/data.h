#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <list>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace backup_engine {

class Storage;
template <class T>
class FileBases;

}  // namespace backup_engine

/// What a backup is made of. A module describes each thing that it can save, such as one user's one database, in XML;
/// here that is an item. The item's XML stands at the top of its listing, and a short form of it in the backup's own
/// file, so that lists of backups are quick.
namespace backup_engine::backup_system {

/// Who asks, or may see something. An empty name stands for anybody of that level.
struct Auth {
  std::string name;
  int level = 0;

  bool Admits(const Auth& other) const { return level == other.level && (name.empty() || name == other.name); }

  /// Both throw EBackup("no_such_level").
  static int LevelFromName(const std::string& name);
  static std::string NameFromLevel(int level);
};

/// Sees every item.
Auth SuperAuth();

/// Whether data of that kind is the server's own: its files, and the homes of those who run it.
bool IsServersOwn(const std::string& type);

/// Named values that tell one item from the others.
class BackupNode {
 public:
  BackupNode() = default;
  BackupNode(const std::string& type, const std::string& subtype, const std::string& name, const std::string& partname,
             const std::string& owner);
  explicit BackupNode(const axo_xml::XmlNode& node);
  explicit BackupNode(const axo_xml::Xml& xml) : BackupNode(xml.GetRoot()) {}

  std::string get(const std::string& name) const;
  void set(const std::string& name, const std::string& value) { values_[name] = value; }
  bool has(const std::string& name) const { return values_.contains(name); }
  void drop(const std::string& name) { values_.erase(name); }

  /// With the subtype: "db.mysql".
  std::string type() const;
  std::string typeonly() const { return get("type"); }
  std::string name() const { return get("name"); }
  std::string partname() const { return get("partname"); }
  std::string owner() const { return get("owner"); }
  /// TYPE-NAME-OWNER-PART: what makes it the same item in another backup. A virtual machine's without a part ends with
  /// the owner.
  std::string Id() const;
  std::string Str() const { return Id(); }

  axo_xml::Xml AsXml() const;
  void FromXmlNode(const axo_xml::XmlNode& node);

 protected:
  void AddKeys(std::initializer_list<const char*> keys) { keys_.insert(keys_.end(), keys); }

 private:
  std::vector<const char*> keys_;  // what is read from XML and written to it, in this order
  StringMap values_;
};

/// What the lists of backups show of an item.
class CachedData : public BackupNode {
 public:
  CachedData() = default;
  explicit CachedData(const axo_xml::XmlNode& node);
  explicit CachedData(const axo_xml::Xml& xml) : CachedData(xml.GetRoot()) {}

  void FromXmlNode(const axo_xml::XmlNode& node);
  axo_xml::Xml AsXml() const;
  /// The form in the backup's own file.
  axo_xml::XmlNode AsXmlNode() const;
  void AddPartsToNode(const axo_xml::XmlNode& node) const;

  bool IsAvailable(const Auth& auth) const;
  void AddAvailableTo(const Auth& auth);
  const std::list<Auth>& GetAvailableTo() const { return available_; }

  void AddCustom(const std::string& name, const std::string& value) { custom_[name] = value; }
  const StringMap& GetCustomFields() const { return custom_; }

  /// The backup whose archive of this item has to be there too; Whole when none has. Empty for one of an earlier
  /// version, which may need all archives before it.
  std::string BuildsOn() const { return get("builds_on"); }
  static constexpr char Whole[] = "none";

  std::string display_name() const;
  bool IsHidden() const { return get("hide") == "on"; }
  /// The ids of the storages that have the archive.
  StringList GetStoragesList() const;
  /// These storages themselves (storage.h).
  FileBases<Storage> GetStorages() const;

 protected:
  void ReadParts(const axo_xml::XmlNode& node);
  /// Values of a module's description that all forms have alike. False for another element.
  bool ReadPart(const axo_xml::XmlNode& node);

 private:
  std::list<Auth> available_;
  StringMap custom_;
};

/// Takes a list "A, B" of items' ids apart. That of a cron job holds its command, in which a comma may stand as well,
/// so known ones are taken whole.
StringList SplitIds(const std::string& list, const StringSet& known);
/// What the runner's "--data" says when a restore's list is too long for an argument, and the file that has it then.
constexpr char ItemsInFile[] = "@";
std::string ItemsFile(const std::string& backup);

/// That an item needs another one, and whether it lies inside it.
class Depend : public BackupNode {
 public:
  Depend(const std::string& type, const std::string& name, const std::string& owner, bool inside)
      : BackupNode(type, "", name, "", owner), inside_(inside) {}
  bool IsInside() const { return inside_; }
  /// The owner doesn't count.
  bool operator==(const Depend& other) const { return type() == other.type() && name() == other.name(); }

 private:
  bool inside_;
};

/// An item with all that is needed to save it. Rows of a module that differ in "partname" alone are its parts: only
/// they have a folder.
class Data : public CachedData {
 public:
  Data() = default;
  explicit Data(const axo_xml::XmlNode& node);
  explicit Data(const axo_xml::Xml& xml) : Data(xml.GetRoot()) {}
  /// From a module's description. `types` says what items of a type have in common; the index makes the name of the
  /// archive unique in its backup.
  Data(const axo_xml::XmlNode& elem, const axo_xml::XmlNode& types, int index);

  void FromXmlNode(const axo_xml::XmlNode& node);
  /// The head of a listing.
  axo_xml::Xml AsXml() const;
  /// The module's own description. What is changed there is changed in the item.
  axo_xml::Xml Xml() const { return elem_.xml; }

  bool ShouldExtract() const;
  bool IsFull() const { return get("force") == "on"; }
  std::string BackupId() const { return get("backupdate"); }
  bool IsPartOfDestination() const { return use_in_destination_; }

  const std::list<Data>& parts() const { return parts_; }
  std::list<Data>& parts() { return parts_; }
  /// Takes over the parts of an item that is the same but for them.
  void AddPart(const Data& other);

  void AddWarning(const std::string& name, const std::string& text);
  const StringMap& warnings() const { return warnings_; }
  void DropWarnings() { warnings_.clear(); }

  // These four also hold for every part.

  void IncludePath(const std::string& path);
  void ExcludePath(const std::string& path);
  void SetDestinationPath(const std::string& path);
  void AddAvailableTo(const Auth& auth);

  const StringSet& GetIncludePathList() const { return include_; }
  const StringSet& GetExcludePathList() const { return exclude_; }

  /// One id, or several with commas.
  void AddStorage(const std::string& ids);
  /// Whether it was there.
  bool RemoveStorage(const std::string& id);

  /// Where the item lies on a storage, with a slash at the end, and how its archive and its listing are called there,
  /// without their ending.
  std::string ConstructDestinationDir() const;
  std::string ConstructDestinationName() const;

  /// A line for the log.
  std::string Str() const;

  const std::list<Depend>& Dependencies() const;
  void InitDependencies() const;
  /// Whether there was a new one.
  bool AppendDependencies(const std::list<Depend>& others);
  /// Whether the other item needs this one, or lies in it.
  bool IsParentOf(const Data& other, bool inside_only) const;

 protected:
  /// Whatever it says itself: a listing can come from a storage that others write to.
  void BePartOf(const Data& item);

 private:
  /// A document that copies don't share.
  struct OwnXml {
    OwnXml() = default;
    OwnXml(const OwnXml& other);
    OwnXml& operator=(const OwnXml& other);
    axo_xml::Xml xml;
  };

  void AddDataKeys();
  /// Earlier versions for virtual machines had a listing for each part. It becomes an item with that part alone, which
  /// keeps its folder and its name.
  void SplitOld();

  mutable std::shared_ptr<std::list<Depend>> depends_;  // read when first asked for
  bool use_in_destination_ = false;
  StringSet exclude_, include_;
  StringMap warnings_;
  OwnXml elem_;
  std::list<Data> parts_;
};

/// Whom an item's files belong to; empty for the server's own.
std::string OwnerOf(const Data& item);

/// An item with what one restore of it needs to know.
class RestoreData : public Data {
 public:
  RestoreData() = default;
  explicit RestoreData(const Data& data);
  explicit RestoreData(const axo_xml::XmlNode& node);
  explicit RestoreData(const axo_xml::Xml& xml) : RestoreData(xml.GetRoot()) {}

  void FromXmlNode(const axo_xml::XmlNode& node);
  axo_xml::Xml AsXml() const;

  const std::list<RestoreData>& parts() const { return restore_parts_; }
  std::list<RestoreData>& parts() { return restore_parts_; }

  bool IsRestoreFilesMode() const { return get("restorefilesmode") == "on"; }
  void SetRestoreFilesMode() { set("restorefilesmode", "on"); }

  /// Add the items of the same backup that this one needs, and those that lie in it.
  void GetParents(std::list<Data>& out) const;
  void GetChildren(std::list<Data>& out) const;

 private:
  void AddRestoreKeys();
  std::list<RestoreData> restore_parts_;
};

}  // namespace backup_engine::backup_system
