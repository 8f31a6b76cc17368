// Plans of the older backups.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>

#include "messages.h"
#include "oldpanel.h"
#include "restorers.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

// These names mark the rows in the store and are also the functions that BackupRestore calls, so
// both sides must use the same ones.
constexpr char Storages[] = "backup.storages.edit", Plans[] = "backup.plan.edit",
               Filters[] = "backup.plan.datafilter.edit";

void Append(const axo_xml::XmlNode& row, std::initializer_list<std::pair<const char*, std::string>> fields) {
  for (const auto& [name, value] : fields) row.AppendChild(name, value);
}

/// The panel's settings that a plan saved, and what has them now.
const std::pair<const char*, StringVector> settingTypes[] = {
    {"*",
     {"admin", "admindomain", "domain", "emaildomain", "email", "ftp.user", "preset", "sslcert", "userconf",
      "webdomain"}},
    {"domain", {"admindomain", "domain"}},
    {"wwwdomain", {"webdomain"}},
    {"emaildomain", {"emaildomain"}},
    {"email", {"email"}},
    {"preset", {"preset"}}};

// Turns the old plans into three lists of rows: storages, plans and filters. A plan refers to its
// storage by name and a filter to its plan by id, so each plan is handled in that order. One
// object serves the whole run, because the ids in use and the folders to leave out are gathered
// across plans.
class BackupStore {
 public:
  explicit BackupStore(const axo_xml::Xml& store) : store_(store) {}

  void Run() {
    for (const auto& id : CallFunc("backupplan").GetNodes("/doc/elem/id")) BackupPlanStore(id.Str());
  }

 private:
  void BackupPlanStore(const std::string& old) {
    const auto plan = CallFunc("backupplan.edit", {{"elid", old}}).GetRoot();
    std::string storage;
    // A plan without a usable storage ends here, before it takes an id or leaves a row.
    if (!BackupStorageStore(plan, old, storage)) return;
    const std::string name = plan.Text("name"), id = ValidBackupId(name), period = plan.Text("period");
    std::string minute = plan.Text("starttime");
    // GetWord takes the hour off the front and leaves the rest in minute, so it must run before
    // minute is read. "03:05" gives "03" and "05", which the conversion to numbers below turns
    // into "3" and "5".
    const std::string hour = str::GetWord(minute, ':');
    const auto row = GetDataNode(store_, "custom", Plans).AppendChild("elem");
    Append(row, {{"storage_name", storage},
                 {"sok", "ok"},
                 {"archiver", "tgz"},
                 {"backup_type", "full"},
                 {"rewrite_today", str::OnOff(plan.Text("overwrite") == "on")},
                 {"dlimit", plan.Text("dlimit")},
                 {"wlimit", plan.Text("wlimit")},
                 {"mlimit", plan.Text("mlimit")},
                 {"id", id},
                 {"name", name}});
    for (const char* part : {"admin", "admindomain", "files", "preset", "user"})
      row.AppendChild(std::string("module_") + part, "off");
    // A period that is neither monthly nor weekly, an empty one too, becomes a daily run.
    Append(row, {{"run_every", period == "monthly"  ? "every_month"
                               : period == "weekly" ? "every_week"
                                                    : "every_day"},
                 {"time_hour", str::Str(str::Int(hour))},
                 {"time_min", str::Str(str::Int(minute))},
                 {"autostart", "on"}});
    for (const auto& entry : CallFunc("backupplan.content", {{"elid", old}}).GetNodes("/doc/elem"))
      BackupPlanContentStore(old, id, entry);
  }

  /// Finds the plan's storage among those that others use, or adds it. False for a kind that there is no more.
  bool BackupStorageStore(const axo_xml::XmlNode& plan, const std::string& old, std::string& name) {
    const std::string type = plan.Text("storage"), path = plan.Text("storagepath");
    if (type != "local" && type != "ftp") {
      OutLogError("Cannot migrate backup plan #%s - unsupported type '%s'", old.c_str(), type.c_str());
      return false;
    }
    const bool local = type == "local";
    const std::string host = plan.Text("ftphost"), folder = plan.Text("ftpdir"), user = plan.Text("ftpuser");
    // With a slash on either side the two parts are joined as they are; otherwise one is put
    // between them, so that "host" and "daily" give "host/daily".
    const bool parted = host.ends_with('/') || folder.starts_with('/');
    const std::string url = parted ? host + folder : str::Append(host, folder, "/");
    const auto storages = GetDataNode(store_, "func", Storages);
    for (auto known = storages.FirstChild(); known; known = known.Next()) {
      // storagepath4 holds the path just as the old plan wrote it, so it can be compared with the
      // next plan's. An FTP storage must also agree in url and user.
      if (known.Text("type") != type || known.Text("storagepath4") != path) continue;
      if (!local && (known.Text("url") != url || known.Text("username") != user)) continue;
      name = known.Text("name");
      // A storage without a name couldn't be found again by BackupRestore, so the search goes on
      // past it.
      if (!name.empty()) return true;
    }

    // A new storage is called after the first plan that needs it, and later plans that match it
    // get this name too.
    name = plan.Text("name");
    const auto row = storages.AppendChild("elem");
    Append(row, {{"type", type}, {"name", name}, {"search_backups", "off"}, {"storagepath4", path}});
    if (local) {
      const std::string absolute = path.starts_with('/') ? path : "/" + path;
      row.AppendChild("path", absolute);
      // From now on CheckFileExclusions keeps this folder out of the file backups that contain it.
      excluded_.insert(absolute);
    } else {
      Append(row, {{"url", url}, {"username", user}, {"password", plan.Text("ftppasswd")}});
    }
    return true;
  }

  // Translates one entry of a plan's content into filters. "*" as data stands for everything of
  // that module, and an entry is included unless its type is "exclude". What has no counterpart is
  // logged and skipped, while the plan itself stays.
  void BackupPlanContentStore(const std::string& old, const std::string& plan, const axo_xml::XmlNode& entry) {
    const std::string include = str::OnOff(entry.Text("type") != "exclude");
    const std::string module = entry.Text("module"), data = entry.Text("data");
    const bool all = data == "*";
    if (module == "file") {
      AddFilter(plan, include, "files").AppendChild("filename", data);
      // Only an included folder can draw unwanted files in, so an excluded one needs no further
      // filters.
      if (include == "on") CheckFileExclusions(plan, data);
    } else if (module == "mysql" || module == "postgresql") {
      const auto row = AddFilter(plan, include, "db");
      Append(row, {{"owner", "*"}, {"allnames", all ? "all" : "one"}});
      if (!all) row.AppendChild("name", str::CRGetWord(data, std::string("->")));
    } else if (module == "email") {
      const auto row = AddFilter(plan, include, "email");
      Append(row, {{"owner", "*"}, {"allnames", all ? "all" : "pattern"}});
      if (!all) row.AppendChild("pattern", data);
    } else if (module == "user") {
      const auto row = AddFilter(plan, include, "user");
      row.AppendChild("allnames", all ? "all" : "one");
      if (!all) row.AppendChild("name", data);
    } else if (module == "axodata") {
      AddTVOSettings(plan, include, data);
    } else {
      OutLogError("Migration of backup plan #%s is incomplete (content '%s'). Please check backup plan.", old.c_str(),
                  entry.Text("name").c_str());
    }
  }

  // Writes what the filters have in common and returns the row, to which the caller adds the
  // fields of its own type.
  axo_xml::XmlNode AddFilter(const std::string& plan, const std::string& include, const std::string& type) {
    const auto row = GetDataNode(store_, "custom", Filters).AppendChild("elem");
    Append(row, {{"sok", "ok"}, {"plid", plan}, {"include", include}, {"type", type}});
    return row;
  }

  // One old entry may become several filters: "domain" gives one for admindomain and one for
  // domain, and "*" gives ten. Each covers all names of its type.
  void AddTVOSettings(const std::string& plan, const std::string& include, const std::string& data) {
    for (const auto& [name, types] : settingTypes) {
      if (name != data) continue;
      for (const auto& type : types) AddFilter(plan, include, type).AppendChild("allnames", "all");
      return;
    }
    AXO_LOG(logger, WARNING, "skipped backup content filter: tvosettings '%s'", data.c_str());
  }

  /// Keeps out of a plan's folder what is no customer's data, and the backups themselves.
  void CheckFileExclusions(const std::string& plan, const std::string& included) {
    // Both sides are resolved before they are compared, so a link doesn't hide that one lies
    // within the other; the filter still gets the path as it was listed. With a storage in
    // "/home/backup", a plan for "/home" gets an "off" filter for that folder.
    const std::string folder = axo_file::RealPath(included);
    for (const auto& path : excluded_)
      if (axo_file::RealPath(path).starts_with(folder)) AddFilter(plan, "off", "files").AppendChild("filename", path);
  }

  /// The name's letters and digits; random ones where others have them, or the panel has files of that name.
  std::string ValidBackupId(std::string name) {
    // "Daily #1" becomes "Daily1". A later plan called "Daily 1" would end up the same and so gets
    // a random id.
    std::erase_if(name, [](char c) { return !test::isAlphaDigit(c); });
    // Each new try is checked like the first name, so a random id can't repeat one already given.
    // A name of 100 characters still passes, one of 101 doesn't.
    while (name.empty() || name == "banners" || name.starts_with("restore") || name.size() > 100 || ids_.contains(name))
      name = str::hex::Encode(str::Random(3));
    ids_.insert(name);
    return name;
  }

  const axo_xml::Xml& store_;
  StringSet excluded_ = {"/run", "/dev", "/sys", "/proc", "/tmp", "/usr/local/axo5/tmp"};
  StringSet ids_;
};

}  // namespace

void BackupPlans(const axo_xml::Xml& store) {
  BackupStore(store).Run();
}

// Sends the stored plans to the panel, then their filters, which name a plan by its id and so must
// come second. The storages must already be in the panel, since only their ids are asked for here.
// Returns the number of errors; a plan or filter that fails doesn't stop those after it.
int BackupRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done) {
  const auto rows = [&store](const std::string& name) {
    return store.GetNodes("/doc/data[@type='custom' and @name='" + name + "']/elem");
  };
  const auto plans = rows(Plans);
  if (!plans) return 0;
  int errors = 0;
  StringMap storages;
  try {
    for (const auto& storage : panel.Query("func=backup.storages").elems())
      storages[storage.Text("name")] = storage.Text("id");
  } catch (const axo_err::Error& error) {
    OutLogError("Failed to migrate the backup plans\n%s", error.what());
    // Without the storages' ids no plan can be tied to its place, so nothing is sent and the whole
    // step counts as one error.
    return 1;
  }
  for (const auto& plan : plans) {
    StringMap params = LastTexts(plan);
    const std::string name = params["name"];
    try {
      done.Once("plan " + params["id"], [&] {
        // The name served only to find the id, which the panel gave the storage when it was added.
        // extract takes it out of params, so the query below carries "storage" in its place.
        if (const auto wanted = params.extract("storage_name")) {
          if (const auto storage = storages.find(wanted.mapped()); storage != storages.end()) {
            params["storage"] = storage->second;
          } else {
            OutLogError("Failed to migrate backup plan '%s' - no storage named '%s' found", name.c_str(),
                        wanted.mapped().c_str());
            ++errors;
          }
        }
        panel.Query(std::string("func=") + Plans, params);
      });
    } catch (const axo_err::Error& error) {
      OutLogError("Failed to migrate backup plan '%s'\n%s", name.c_str(), error.what());
      ++errors;
    }
  }
  // A filter has no id of its own, so its place in the store is its key. The count goes up for
  // failed filters too, which keeps the later keys the same on another run over the same store.
  int place = 0;
  for (const auto& filter : rows(Filters)) {
    const StringMap params = LastTexts(filter);
    try {
      done.Once("filter " + str::Str(++place), [&] { panel.Query(std::string("func=") + Filters, params); });
    } catch (const axo_err::Error& error) {
      OutLogError("Failed to create datafilter '%s'. Please check backup plan '%s'\n%s", filter.Text("type").c_str(),
                  filter.Text("plid").c_str(), error.what());
      ++errors;
    }
  }
  return errors;
}

}  // namespace migrate
