// What lies inside the backups: kinds of data, the items of a kind, the files of an item; and their restores.
//
// Each list leads to the next one by "plid", the way to it, and "elid", the chosen row:
//   BACKUP STORAGE / TYPE / ITEM / BASE / FOLDER / FOLDER ...
// A way that begins with a blank leads through all backups at once. BASE is in hexadecimal digits, since it has
// slashes.
#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/listing.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <map>
#include <set>

namespace backup_pages {
namespace {

using backup_engine::DataListing;
using backup_engine::EBackup;
using backup_engine::FileBases;
using backup_engine::GetMsg;
using backup_engine::ListRecord;
using backup_engine::Singleton;
using backup_engine::backup_system::Auth;
using backup_engine::backup_system::Backup;
using backup_engine::backup_system::CachedData;
using backup_engine::backup_system::Data;
using backup_engine::backup_system::SplitIds;
using tvo_api::Session;
using Listing = DataListing<Data>;

/// One backup, or all of them for an empty id.
void EachBackup(const std::string& id, const std::function<bool(const Backup&)>& visit) {
  // With an id, the visitor is called once and its answer is ignored. Over all backups, false ends
  // the walk, so a visitor that looks for something can stop as soon as it has it, as Title and
  // MakeTitle do with their names.
  if (!id.empty()) {
    visit(Backup(id, false));
    return;
  }
  for (const Backup& backup : FileBases<Backup>())
    if (!visit(backup)) return;
}

/// Two servers can share a storage, and have customers of the same names.
std::string Moment(const Backup& backup) {
  // Meant for reading. Where a choice hangs on it, as in the selects of versions, the backup's id
  // goes along as the key.
  return str::Append(backup.AsDateTime().AsDateTime(), backup.Server(), ", ");
}

// Gathers the ids of the items that `who` gets from one backup, or from all of them for an empty
// id. The set keeps an id once, however many backups have it.
StringSet KnownIds(const Auth& who, const std::string& backup_id) {
  StringSet ids;
  EachBackup(backup_id, [&](const Backup& backup) {
    for (const auto& item : backup.GetCachedData(who)) ids.insert(item.Id());
    return true;
  });
  return ids;
}

// An item of another type passes without a question. For one of the server's own, RequireSuper has
// the last word.
void CheckType(const Session& ses, const CachedData& item) {
  if (IsServersOwn(item.typeonly())) RequireSuper(ses, "data", item.Id());
}

/// Where somebody stands among the files of an item.
struct Pack {
  // The first two come from the first step of the way, the third from the second. An empty
  // backup_id makes EachListing go through all backups.
  std::string backup_id, storage_id, data_type, data_id;
  std::string base_path;  // of the item
  std::string path;       // empty where the base paths themselves are listed
  // True for a base path, and below one for an elid that ends with a slash. It stays false where
  // the elid is an item.
  bool is_dir = false;

  // How many steps are left after the type tells what the elid is. With the way `B1 S1/webdomain`,
  // the elid `site` is the item. With `B1 S1/webdomain/site` it is a base path in hexadecimal
  // digits. With `B1 S1/webdomain/site/2F7661722F777777/html` and the elid `a.txt`, base_path is
  // `/var/www` and path `/var/www/html/a.txt`.
  Pack(const std::string& plid, const std::string& elid) {
    std::string way = plid;
    std::string row = str::GetWord(way, '/');
    backup_id = str::GetWord(row);
    storage_id = str::GetWord(row);
    data_type = str::GetWord(way, '/');
    // No item in the way, so the elid is one. Both paths stay empty, by which the list of files
    // knows that it has to show base paths, and its restore that no file was chosen.
    if (way.empty()) {
      data_id = elid;
      return;
    }
    data_id = str::GetWord(way, '/');
    if (way.empty()) {
      // The item is the last step, so the elid is one of its base paths, and that is taken for a
      // folder without a look into the listing.
      path = base_path = str::hex::Decode(elid);
      is_dir = true;
    } else {
      base_path = str::hex::Decode(str::GetWord(way, '/'));
      // What is left of the way are the folders below the base path, with their slashes, so they
      // are joined on as one piece. For a row right below the base path there are none.
      path = axo_file::ConcatPath(axo_file::ConcatPath(base_path, way), elid);
      is_dir = elid.ends_with('/');
    }
    AXO_DEBUG(logger, "Pack bp '%s' p '%s'", base_path.c_str(), path.c_str());
  }
};

/// Passes each listing of the item that the caller may see. Throws when it is the server's own, and he no highest
/// administrator.
void EachListing(const Session& ses, const Pack& at, const std::function<void(const Backup&, const Listing&)>& visit) {
  // The item is found by its id alone; the type in the way isn't compared. Should several items of
  // a backup share the id, `visit` is called for each, so a visitor that wants one listing of a
  // backup has to see to that itself, as CommonSystemDir does.
  EachBackup(at.backup_id, [&](const Backup& backup) {
    for (const auto& item : backup.GetCachedData(MakeAuth(ses.auth)))
      if (item.Id() == at.data_id) {
        // Comes before the listing is looked up, so that the visitor gets nothing from an item
        // that the caller may not have.
        CheckType(ses, item);
        visit(backup, backup.FindListing(item));
      }
    // The walk goes on after a hit, since other backups can have the same item with other files.
    return true;
  });
}

// ---- Folders of an item

struct PathComponents {
  std::vector<std::string> parts;

  // The path is a copy, which GetWord uses up from the front until nothing is left.
  explicit PathComponents(std::string path) {
    while (!path.empty()) parts.push_back(str::GetWord(path, '/'));
  }
};

/// The deepest folder with all that a listing has.
std::string SystemDir(const Listing& listing) {
  // An empty ListRecord marks the end of a listing, here and in ListContent. If it comes first,
  // there are no records, and the result is an empty path, which CommonSystemDir passes over.
  ListRecord record = listing.listing.First();
  if (record == ListRecord()) return {};
  // The first record sets the longest folder that can come out: a folder counts itself, a file the
  // folder it lies in. With `www/site/a.txt`, `www/site/img/b.png` and `www/logs/c`, this begins
  // as www and site; the second record changes nothing, the third cuts it to www, and the result
  // is `www/`.
  auto common = PathComponents(record.IsDir() ? record.name() : axo_file::SplitPath(record.name()).first).parts;
  // The first record is compared with itself once more, which shortens nothing.
  for (; !(record == ListRecord()); record = listing.listing.Next()) {
    const auto parts = PathComponents(record.name()).parts;
    // With both ends given, a record with fewer parts than `common` ends the comparison instead of
    // being read past its end.
    const auto end = std::mismatch(common.begin(), common.end(), parts.begin(), parts.end()).first;
    common.erase(end, common.end());
  }
  std::string path;
  for (const auto& part : common) path += part + "/";
  return path;
}

// Brings the folders of several backups down to what they share, so that an item whose files lay
// in different places still has one folder to begin with.
std::string CommonSystemDir(const Session& ses, const Pack& at) {
  std::string common;
  StringSet seen;  // of a backup, the first listing counts
  EachListing(ses, at, [&](const Backup& backup, const Listing& listing) {
    if (!seen.insert(backup.Id()).second) return;
    const std::string folder = SystemDir(listing);
    // The first folder is taken whole, and later ones are set against what is there so far. A
    // listing that yields no folder has no say.
    if (!folder.empty()) common = common.empty() ? folder : backup_engine::helper::GetCommonPath(common, folder);
  });
  return common;
}

// An item made of parts has its base paths in those, and they can have parts again. Its own
// "basepath" isn't read then.
void AddBasepaths(const Data& item, StringList& paths) {
  if (!item.parts().empty()) {
    for (const Data& part : item.parts()) AddBasepaths(part, paths);
    return;
  }
  const std::string path = item.get("basepath");
  // What has no base path, or has "view_files" off, isn't offered for a look inside.
  if (path.empty() || item.get("view_files") == "off") return;
  // The same path comes back with other backups and parts of the item, and is wanted once.
  if (std::find(paths.begin(), paths.end(), path) == paths.end()) paths.push_back(path);
}

StringList GetBasepathFor(const Session& ses, const Pack& at) {
  // Items whose ids begin with `files-` get their folder worked out from the records, the others
  // name theirs in "basepath". The slash at the end matters: ListBasedirs cuts at the last one,
  // and would otherwise show the folder above.
  if (at.data_id.starts_with("files-")) return {backup_engine::helper::BackSlashed(CommonSystemDir(ses, at))};
  StringList paths;
  EachListing(ses, at, [&](const Backup&, const Listing& listing) { AddBasepaths(listing.data, paths); });
  return paths;
}

// ---- The lists

class ActionBackupdata : public tvo_api::ListAction {
 public:
  // The three functions below take their access from this one while they are being made. That
  // works because the base class is complete before the members are.
  explicit ActionBackupdata(axo_access::AccessMask level)
      : ListAction("backupdata", level), names_(this), restore_(this), files_(this) {}

  // The elid is a row of the list "backups", so it has the backup's id before the blank. Without
  // one, the kinds of all backups are gathered.
  void List(Session& ses) const override {
    const std::string plid = ses.Param("plid"), elid = str::Trim(ses.Param("elid"));
    AXO_LOG(logger, TRACE, "%s plid '%s', elid '%s'", "List", plid.c_str(), elid.c_str());
    std::string rest = elid;
    const std::string id = str::GetWord(rest);
    StringList types;
    EachBackup(id, [&](const Backup& backup) {
      for (const auto& type : backup.GetTypes(MakeAuth(ses.auth)))
        if (std::find(types.begin(), types.end(), type) == types.end()) types.push_back(type);
      return true;
    });
    if (id.empty()) {
      // This blank becomes the first step of the way, as in ` /webdomain`, and the lists below
      // read an empty backup id from it.
      ses.NewNode("plid", " ");
      ses.NewNode("plname", "");
      ses.xml.RemoveNodes("/doc/metadata/toolbar/toolbtn[@name='back']");
    } else {
      // The chosen row, with the storage in it, becomes a step of the way for the lists below.
      ses.NewNode("plid", str::Append(plid, elid, "/"));
      ses.NewNode("plname", Moment(Backup(id, false)));
    }
    for (const auto& type : types) {
      ses.NewElem();
      ses.AddChildNode("id", type);
      ses.AddChildNode("type", type);
    }
  }

 private:
  class BackupdataNames : public tvo_api::ListAction {
   public:
    explicit BackupdataNames(const Action* parent) : ListAction("names", parent->access(), parent) {}

    void List(Session& ses) const override {
      const std::string plid = ses.Param("plid"), type = ses.Param("elid");
      AXO_LOG(logger, TRACE, "%s plid '%s', elid '%s'", "List", plid.c_str(), type.c_str());
      std::string rest = plid;
      const std::string id = str::GetWord(rest);
      // An item that many backups have gets one row, filled from the first of them. ShouldSkip is
      // asked before the id is put in here; the other way round, a hidden part could use up the id
      // of one that should be shown.
      StringSet seen;
      EachBackup(id, [&](const Backup& backup) {
        for (const auto& item : backup.GetCachedData(MakeAuth(ses.auth)))
          if (item.type() == type && !ShouldSkip(item) && seen.insert(item.Id()).second) AddRow(ses, item);
        return true;
      });
      // The way now ends with the type, which is the form that Pack expects when an item is
      // opened.
      ses.NewNode("plid", str::Append(plid, type, "/"));
      ses.NewNode("plname", str::Append(id, GetMsg(ses, "type_" + type), " / "));
    }

   private:
    /// What belongs to an item that is shown.
    static bool ShouldSkip(const CachedData& item) {
      // Type and part have to match together: "userconf" is hidden for a user, an admin and a
      // reseller, but would be shown for another type.
      static const std::set<std::pair<std::string, std::string>> skipped{
          {"user", "userconf"},     {"user", "dashboard"},     {"admin", "userconf"},  {"admin", "dashboard"},
          {"reseller", "userconf"}, {"reseller", "dashboard"}, {"email", "responder"}, {"webdomain", "metadata"}};
      return skipped.contains({item.type(), item.partname()});
    }

    static void AddRow(Session& ses, const CachedData& item) {
      static const std::string letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";
      ses.NewElem();
      ses.AddChildNode("id", item.Id());
      ses.AddChildNode("name", item.display_name());
      for (const char* key : {"owner", "view_files"}) ses.AddChildNode(key, item.get(key));
      // The names become those of XML nodes, which may not begin with a digit or hold blanks. So
      // `quota_1` gets through, while `2nd` and `my field` are left out.
      for (const auto& [name, value] : item.GetCustomFields())
        if (name.find_first_of(letters) == 0 && name.find_first_not_of(letters + "0123456789") == std::string::npos)
          ses.AddChildNode(name, value);
    }
  };

  class BackupdataRestore : public tvo_api::FormAction {
   public:
    explicit BackupdataRestore(const Action* parent) : FormAction("restore", parent->access(), parent) {}

    void Get(Session& ses, const std::string& elid) const override {
      std::string way = ses.Param("plid"), row = str::GetWord(way, '/');
      const std::string id = str::GetWord(row), type = str::GetWord(way, '/');
      // The elid can hold several items. SplitIds takes it apart with the known ids at hand.
      const StringList items = SplitIds(elid, KnownIds(MakeAuth(ses.auth), id));
      ses.NewNode("title", Title(ses, id, type, items));
      if (id.empty()) {
        // The way names no backup, so the form has to ask for one.
        auto backups = CommonBackups(ses, items);
        if (backups.empty()) {
          // With nothing to restore from, the form shrinks to the one field that says so. In the
          // other cases that field is taken away further down.
          ses.xml.RemoveNodes("/doc/metadata/form/field[@name!='no_version']");
          return;
        }
        // The newest comes first in the select.
        std::sort(backups.begin(), backups.end(), Backup::CompareByDateDesc);
        ses.NewSelect("version");
        for (const Backup& backup : backups) {
          const axo_date::AccurateDateTime date(backup.Date());
          ses.AddChildNode("val", Moment(backup) + " (" + backup_engine::RelativeDateTime(ses, date) + ")")
              .SetProp("key", backup.Id());
        }
      } else {
        // The way has settled the backup already; Set reads it from there when no "version" comes.
        ses.xml.RemoveNodes("/doc/metadata/form/field[@name='version']");
      }
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='no_version']");
      ses.NewSelect("behavior");
      for (const char* choice : {"skip_existant", "edit_existant"}) ses.AddChildNode("msg", choice);
      // A request that brings its own list of types keeps it, as the restore of a whole backup
      // does.
      if (!ses.Has("datatypes")) ses.SetParam("datatypes", type);
    }

    void Set(Session& ses, const std::string& elid) const override {
      // The word goes on to the program as an argument, so anything but the two choices of the
      // form is refused here.
      const std::string behavior = ses.Param("behavior");
      if (behavior != "skip_existant" && behavior != "edit_existant") throw axo_err::Value("behavior", behavior);
      // The field "version" goes first. Without it, the backup is the first word of the way: `B1
      // S1/webdomain` gives `B1`. A way through all backups gives nothing, and the request fails.
      std::string id = ses.Param("version"), row = ses.Param("plid");
      if (id.empty()) {
        row = str::GetWord(row, '/');
        id = str::GetWord(row);
      }
      if (id.empty()) throw axo_err::Value("version", id);
      const Backup backup(id, false);
      // The list itself isn't read afterwards. The call stands before the launch, so that a
      // restore that can't work isn't begun.
      StringList chain;  // it throws when a link is missing
      Singleton<backup_engine::backup_type::Types>::Instance().Create(backup.type())->ParentDependencies(id, &chain);

      static const std::string end = "-filedata";
      std::string items = elid;
      // A single item of this kind takes its companion along: `site-filedata` becomes
      // `site-filedata, site-metadata`. When several are chosen, nothing is added.
      if (elid.ends_with(end) && elid.find(", ") == std::string::npos)
        items += ", " + elid.substr(0, elid.size() - end.size()) + "-metadata";
      CheckItems(ses, backup, elid);

      StringVector params{"--behavior", behavior};
      AddInitiator(ses, params);
      // In the build for virtual machines the option is left out, whatever the request says.
      if (ses.Checked("whole") && !GetBuild().machines) params.insert(params.end(), {"--whole", "on"});
      params.insert(params.end(), {"--data", Argument(id, items)});
      if (const std::string custom = CustomValues(ses); !custom.empty())
        params.insert(params.end(), {"--custom", custom});
      StartRestore(ses, id, params, "restore");
    }

   private:
    /// An argument of a program ends at 128 KiB.
    static std::string Argument(const std::string& backup, const std::string& items) {
      // A list of up to 99,999 bytes is passed as it is. A longer one goes into the file that
      // ItemsFile names for this backup, and the argument is then the fixed word ItemsInFile.
      if (items.size() < 100'000) return items;
      new axo_job::CreateFile(backup_engine::backup_system::ItemsFile(backup), items);
      return backup_engine::backup_system::ItemsInFile;
    }

    /// Each has to be one that the caller may see.
    static void CheckItems(const Session& ses, const Backup& backup, const std::string& elid) {
      // The elid comes with the request and need not be what a list has shown, so it is held
      // against what the caller gets from this very backup. The map is there for the types, the
      // set for SplitIds.
      std::map<std::string, CachedData> visible;
      StringSet ids;
      for (const auto& item : backup.GetCachedData(MakeAuth(ses.auth))) {
        visible.emplace(item.Id(), item);
        ids.insert(item.Id());
      }
      const StringList chosen = SplitIds(elid, ids);
      // An elid that yields no item is an error, and not a restore of nothing.
      if (chosen.empty()) throw axo_err::Value("elid", elid);
      for (const auto& id : chosen) {
        const auto item = visible.find(id);
        if (item == visible.end()) throw EBackup("no_data_found", id);
        CheckType(ses, item->second);
      }
    }

    /// The fields that modules have added to the form.
    static std::string CustomValues(const Session& ses) {
      // Fields that the form's own metadata has are known to Set; what is shown beyond them came
      // from modules. Two of those, `colour` with `red` and `size` with `2`, become
      // `colour=red;size=2`.
      StringSet own;
      for (const auto& field : tvo_api::GetMetadata("backupdata.restore").GetNodes("/metadata/form/field"))
        own.insert(field.GetProp("name"));
      std::string values;
      for (const auto& name : ShownFields(ses)) {
        const std::string value = ses.Param(name);
        // Asked before the semicolon, since only values that get joined have to do without one.
        if (own.contains(name)) continue;
        if (value.find(';') != std::string::npos) throw axo_err::Value(name, value);  // it parts them
        str::inpl::Append(values, name + "=" + value, ";");
      }
      return values;
    }

    static std::string Title(const Session& ses, const std::string& id, const std::string& type,
                             const StringList& items) {
      StringMap names;
      // The walk ends once there is a name for each item, so for an empty id it needn't read all
      // the backups.
      EachBackup(id, [&](const Backup& backup) {
        backup.FillNamesForIds(MakeAuth(ses.auth), items, names);
        return names.size() < items.size();
      });
      std::string title = id.empty() ? "" : Backup(id, false).Date(), joined;
      // An item that no backup could name gets an empty name here, not an error.
      for (const auto& item : items) str::inpl::Append(joined, names[item], ", ");
      if (!type.empty()) str::inpl::Append(title, GetMsg(ses, "type_" + type), " / ");
      return str::Append(title, joined, " / ");
    }

    static std::vector<Backup> CommonBackups(const Session& ses, const StringList& items) {
      std::vector<Backup> backups;
      for (const Backup& backup : FileBases<Backup>()) {
        const auto visible = backup.GetCachedData(MakeAuth(ses.auth));
        // A backup is offered as soon as it has one of the chosen items that the caller may see.
        if (std::any_of(visible.begin(), visible.end(), [&items](const CachedData& item) {
              return std::find(items.begin(), items.end(), item.Id()) != items.end();
            }))
          backups.push_back(backup);
      }
      return backups;
    }
  };

  class BackupdataFiles : public tvo_api::ListAction {
   public:
    explicit BackupdataFiles(const Action* parent) : ListAction("files", parent->access(), parent), restore_(this) {}

    void List(Session& ses) const override {
      const std::string plid = ses.Param("plid"), elid = ses.Param("elid");
      AXO_LOG(logger, TRACE, "%s plid '%s', elid '%s'", "List", plid.c_str(), elid.c_str());
      // One list serves two levels: the base paths of an item while `path` is empty, and the
      // content of a folder after that.
      const Pack at(plid, elid);
      // The row just opened joins the way, in the order in which Pack takes it apart again.
      ses.NewNode("plid", backup_engine::helper::NoBackSlashed(plid + "/" + elid));
      if (at.path.empty()) {
        if (const auto back = ses.xml.GetNode("/doc/metadata/toolbar/toolbtn[@name='back']")) {
          // From the base paths, the way back leads to the items and not to another list of files.
          back.SetProp("func", "backupdata.names");
          back.DropProp("sametab");
        }
      }
      for (const auto& [name, file] : at.path.empty() ? ListBasedirs(ses, at) : ListContent(ses, at)) {
        ses.NewElem();
        // This is the elid for the next step: hexadecimal digits for a base path, the bare name
        // for anything deeper. The text to show is in "dname".
        ses.AddChildNode("name", name);
        ses.AddChildNode("dname", file.dname);
        ses.AddChildNode("type", file.type);
      }
      MakeTitle(ses, at);
    }

   private:
    struct BackupFile {
      std::string dname, type;
    };
    using FileList = std::map<std::string, BackupFile>;  // of several backups, the first that has a name counts

    static FileList ListBasedirs(const Session& ses, const Pack& at) {
      FileList files;
      for (const auto& path : GetBasepathFor(ses, at)) {
        // The folder is what stands before the last slash: `/srv/data/` and `/srv/data/site` both
        // give `/srv/data`. Without a slash, or with one at the very start alone, it is the root.
        const std::size_t end = path.rfind('/');
        const std::string folder = end == 0 || end == std::string::npos ? "/" : path.substr(0, end);
        // Base paths that lie in the same folder make one row.
        files.emplace(str::hex::Encode(folder), BackupFile{folder, "dir"});
      }
      return files;
    }

    static FileList ListContent(const Session& ses, const Pack& at) {
      FileList files;
      // With the slash at its end, the folder `/srv/data` doesn't draw in what lies in
      // `/srv/database`.
      const std::string prefix = backup_engine::helper::BackSlashed(at.path);
      EachListing(ses, at, [&](const Backup&, const Listing& listing) {
        // The search also sets the place from which Next goes on. The folder's own record is
        // stepped over, since it isn't part of its content.
        ListRecord record = listing.listing.FindByName(at.path);
        if (record.name() == at.path) record = listing.listing.Next();
        // Runs to the end of the listing: a record from elsewhere is passed over and doesn't count
        // as the end of the folder.
        for (; !(record == ListRecord()); record = listing.listing.Next()) {
          if (record.state() == "del" || record.state() == "old" || !record.name().starts_with(prefix)) continue;
          std::string rest = record.name().substr(prefix.size());
          const std::string name = str::GetWord(rest, '/');
          // In `/srv`, the record `/srv/a.txt` leaves no rest after its name and is a file.
          // `/srv/img/b.png` leaves `b.png`, so `img` is listed as a folder even if it has no
          // record of its own.
          files.emplace(name, BackupFile{name, rest.empty() && !record.IsDir() ? "file" : "dir"});
        }
      });
      return files;
    }

    static void AddCrumb(const axo_xml::XmlNode& node, const std::string& name, const std::string& plid,
                         const std::string& elid) {
      // A crumb carries the same pair of "plid" and "elid" that a click on a row would send, so it
      // opens the list just as the row did.
      const auto crumb = node.AppendChild("elem").SetProp("func", "backupdata.files").SetProp("name", name);
      crumb.AppendChild("param", plid).SetProp("name", "plid");
      crumb.AppendChild("param", elid).SetProp("name", "elid");
    }

    /// The way back, step by step.
    static void MakeTitle(Session& ses, const Pack& at) {
      StringMap names;
      // One backup that knows the item's name is enough.
      EachBackup(at.backup_id, [&](const Backup& backup) {
        backup.FillNamesForIds(MakeAuth(ses.auth), {at.data_id}, names);
        return names.empty();
      });
      std::string title = at.backup_id.empty() ? "" : Moment(Backup(at.backup_id, false));
      str::inpl::Append(title, GetMsg(ses, "type_" + at.data_type), " / ");
      str::inpl::Append(title, names[at.data_id], " / ");

      const auto crumbs = ses.NewNode("breadcrumb");
      // Built up again from the pieces of Pack, one step for each crumb. For all backups both ids
      // are empty, and the way begins with a blank as it should.
      std::string way = at.backup_id + " " + at.storage_id + "/" + at.data_type;
      AddCrumb(crumbs, title, way, at.data_id);
      if (at.path.empty()) return;
      way += "/" + at.data_id;
      // Shown as it is, but passed on in hexadecimal digits.
      AddCrumb(crumbs, " " + at.base_path, way, str::hex::Encode(at.base_path));
      way += "/" + str::hex::Encode(at.base_path);
      // Pack has made `path` out of `base_path`, so cutting that length off leaves the folders
      // below. For the base path itself nothing is left, and no crumb is added.
      for (std::string rest = at.path.substr(at.base_path.size()); !rest.empty();) {
        AXO_DEBUG(logger, "path %s", rest.c_str());
        const std::string folder = str::GetWord(rest, '/');
        AddCrumb(crumbs, folder + "/", way, folder);
        // Lengthened after the crumb is made, because the folder is that crumb's elid and not yet
        // part of its way.
        way += "/" + folder;
      }
    }

    class FilesRestore : public tvo_api::FormAction {
     public:
      explicit FilesRestore(const Action* parent) : FormAction("restore", parent->access(), parent) {}

      void Get(Session& ses, const std::string& elid) const override {
        const Pack at(ses.Param("plid"), elid);
        const std::string inside = backup_engine::helper::BackSlashed(at.path);
        StringMap versions;
        // Only a way through all backups calls for a search; otherwise there is a single version
        // to offer.
        if (at.backup_id.empty()) {
          EachListing(ses, at, [&](const Backup& backup, const Listing& listing) {
            const ListRecord record = listing.listing.FindByName(at.path);  // or one that only begins like it
            // The name is compared because the search can end at a neighbour. A folder may have no
            // record, so one for something inside it counts as well.
            const bool is_there = record.name() == at.path || record.name().starts_with(inside);
            if (is_there && record.state() != "del") versions[backup.Id()] = Moment(backup);
          });
        } else {
          versions[at.backup_id] = Moment(Backup(at.backup_id, false));
        }
        ses.NewSelect("version");
        for (const auto& [id, date] : versions) ses.AddChildNode("val", date).SetProp("key", id);
        // The map is ordered by id, and the greatest is chosen beforehand.
        if (!versions.empty()) ses.NewNode("version", versions.rbegin()->first);
        ses.NewNode("name", at.path);
      }

      void Set(Session& ses, const std::string& elid) const override {
        // It has a name so that it lives until the function ends, and spans the call of
        // restore_file; without one it would be gone at once.
        const backup_engine::UseBackupTmp in_use;
        const std::string plid = ses.Param("plid"), version = ses.Param("version");
        AXO_LOG(logger, TRACE, "%s plid '%s', elid '%s'", "Set", plid.c_str(), elid.c_str());
        const Pack at(plid, elid);
        if (version.empty()) throw axo_err::Value("version", version);
        // Then the elid was an item. Those are restored by "backupdata.restore".
        if (at.path.empty()) throw axo_err::Value("elid", elid);
        // The item is looked for in the chosen version, which need not be a backup that the way
        // names.
        const auto items = Backup(version, false).GetCachedData(MakeAuth(ses.auth));
        const auto item = std::find_if(items.begin(), items.end(),
                                       [&at](const CachedData& known) { return known.Id() == at.data_id; });
        if (item == items.end()) throw EBackup("no_data_found", at.data_id);
        CheckType(ses, *item);

        // How a file is put back depends on the build. It gets the whole path, base path included.
        GetBuild().restore_file(ses, {version, at.data_id, at.path, at.is_dir});
      }
    };

    FilesRestore restore_;
  };

  BackupdataNames names_;
  BackupdataRestore restore_;
  BackupdataFiles files_;
};

}  // namespace

void StartRestore(Session& ses, const std::string& backup, StringVector params, const char* mode) {
  const std::string queue = GetBuild().tasks + "backup.restore";
  // Stands before the launch, and has to look for the same id in the same queue that StartRunner
  // is given below, or a second restore of this backup would go unnoticed.
  RefuseSecond(GetBuild().runner, backup, queue);
  params.insert(params.begin(), {"--backup", backup});
  // Below the highest level, the program is told for whom it works. The build for virtual machines
  // leaves this out, as only administrators have to do with it.
  if (ses.auth.level() < axo_access::Super && !GetBuild().machines)
    params.insert(params.begin(), {"--limited", ses.auth.name()});
  // The mode is a bare word and comes last, after all options.
  params.push_back(mode);
  StartRunner(ses, GetBuild().runner, backup, queue, params);
  TaskBanner(ses, "runrestore").SetParam("date", backup);
}

void MakeDataPages(axo_access::AccessMask level) {
  // The pointer isn't kept: the action stays for as long as the process runs.
  new ActionBackupdata(level);
}

}  // namespace backup_pages
