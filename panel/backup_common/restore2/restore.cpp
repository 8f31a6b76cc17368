#include "restore.h"

#include <backup_common/convert/objects.h>
#include <backup_common/kit/arrival.h>
#include <backup_common/kit/ask.h>
#include <backup_common/kit/encode.h>
#include <backup_common/kit/journal.h>
#include <backup_common/kit/removal.h>
#include <backup_common/kit/report.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/stored.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <storage/coming_back.h>
#include <storage/names.h>
#include <storage/own_files.h>
#include <storage/set_up.h>
#include <storage/token.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <utility>

#include "unpack.h"

namespace restore2 {
namespace {

using backup2::StoredBackup;

axo_log::Module logger("backup", "panvera");

const std::string Manager = "panvera", System = ".system", Metadata = "metadata.xml";
using backup2::OwnZones;

/// Where the name servers look for zones.
constexpr const char* ZoneTables[] = {"etc/bind/named.conf.local", "etc/powerdns/named.conf"};

constexpr std::int64_t LargestReason = 16 << 10;
constexpr std::size_t LongestList = 1 << 20;  // of missing files; nobody reads more
constexpr std::size_t MostNames = 10'000;     // of what he can make a million of

constexpr char PanelSettings[] = "etc/panvera.conf";

/// Where the backups are; empty when the panel's settings don't tell.
std::string StorageLine(const std::string& settings) {
  const std::size_t at = ("\n" + settings).find("\nBackupToken ");
  return at == settings.npos ? "" : settings.substr(at, settings.find('\n', at) - at);
}

/// A lost server's were elsewhere, or another one's: its customers come back next, out of the storage known now.
void KeepStorage(const std::string& line) {
  const std::string settings = axo_file::ReadE(PanelSettings), came = StorageLine(settings);
  if (came != line && !came.empty() && !line.empty())
    axo_file::Replace(PanelSettings, str::Replace(settings, came, line));
}

/// One backup on its way back.
class Way {
 public:
  Way(const Job& job, const std::string& local_dir, const std::string& date)
      : job_(job),
        undo_(axo_file::ConcatPath(local_dir, "undo", "root")),
        date_(date),
        ours_(date != "custom" && backup2::IsAdminData(local_dir)),
        info_file_(backup2::GetInfoFile(local_dir, job.user, date)),
        has_files_(axo_user::Exists(job.name)),
        account_(has_files_ ? std::optional(axo_user::Uid(job.name)) : std::nullopt),
        backup_(local_dir, job.user, date) {
    if (backup_.IsDoubtful())
      throw std::runtime_error(
          "This backup isn't encrypted, as the panel's are, and only the storage tells of it: whoever can write there "
          "may have made it. Download it and look at it. It can be restored while the settings of the backups have no "
          "archive password");
  }

  void All() {
    // A page has looked for that, but others may have waited to be restored before him.
    if (!Deleted().empty() && Place())
      throw std::runtime_error("Somebody else has the name '" + job_.name + "' now: restore him under another one");
    const bool is_here = job_.present != Present::Replaced && Place();
    if (is_here && job_.present == Present::Left)
      throw std::runtime_error("There is an account " + job_.name + " here already, which stays as it is");
    keeps_ = is_here;
    if (job_.user != "root") {
      try {
        FetchSystem([](std::string_view) { return true; });
      } catch (const std::exception& error) {
        // A stranger's archive is given up. Of ours the files can still come back, and nothing that was cut off.
        if (!ours_) throw;
        axo_file::Remove(InSystem(""));
        backup2::SaveFileReport(job_.user, job_.owner,
                                std::string("The panel's data and the databases: ") + error.what(), 1);
      }
      FindStanding();
      FindKnown();
      TellLacking();
      if (axo_file::Exists(InSystem(Metadata))) Try("The panel's data", [this] { RestoreMetadata(Deleted()); });
    }
    FindPlace();
    backup2::Letters letters(place_);
    // PHP's settings name this home and this server's programs: the panel has just written them.
    backup2::ChosenPaths ours;
    for (axo_file::Dir dir(axo_file::ConcatPath(place_, "data"), axo_file::IgnoreMissed); dir.Read();)
      if (job_.user != "root" && dir.HasPrefix("php-bin")) ours.Add("data/" + dir.name());
    const auto wanted = [&](std::string_view path) {
      return !Stays(path) && !ours.Has(path) && !letters.Refuse(backup2::DecodeFileName(std::string(path)));
    };
    Try("", [&] {
      Files(wanted, date_ == "custom" ? "0" : "022");
      if (job_.user == "root") RestoreZones();
    });
    TellStaying();
    if (const std::string home = job_.user == "root" ? "" : axo_user::GetHome(job_.name);
        !former_home_.empty() && former_home_ != home)
      Try("Paths", [&] {
        convert::MovePaths(axo_file::safe::OpenHome(job_.name, home), {{former_home_, home}}, job_.name);
      });
    // He may come from a server with other programs.
    if (job_.user != "root" && (date_ == "custom" || !has_files_))
      Try("Protected folders", [&] { CloseFolders(wanted); });
    Databases();
    if (has_sites_) Try("Sites", [&] { WakeSites(wanted); });
    if (job_.user != "root" && axo_file::Exists(InSystem(Metadata)))
      Try("Scheduled jobs", [&] {
        if (Lacks(wanted, ""))
          throw std::runtime_error(
              "New ones wait, for files are missing. Restore all once more from the same day, or make them anew");
        RestoreMetadata({{"type", "scheduler"}});
      });
  }

  void Only(const backup2::ChosenPaths& chosen) {
    if (job_.user == "root" && chosen.Names(OwnZones)) return Try("", [this] { RestoreZones(); });
    FindPlace();
    backup2::Letters letters(place_);
    bool any = false;
    const auto wanted = [&](std::string_view path) {
      if (!chosen.Has(path)) return false;
      any = true;
      return !Stays(path, chosen) && !letters.Refuse(backup2::DecodeFileName(std::string(path)));
    };
    Try("", [&] {
      Files(wanted, "022");
      const auto has = [&](const char* path) { return chosen.Has(path); };
      if (job_.user == "root" && std::ranges::any_of(ZoneTables, has)) RestoreZones();
    });
    TellStaying();
    if (job_.user == "root") return;
    bool databases = false;
    FetchSystem([&](std::string_view path) {
      const bool wanted = path.starts_with(System + "/db.") && chosen.Has(path);
      databases |= wanted;
      return wanted || path == System + "/" + Metadata;  // in case that the database itself has gone
    });
    if (!any && !databases) throw std::runtime_error("Nothing that was chosen is in the backup of " + date_);
    if (!databases) return;
    FindStanding();
    FindKnown();
    Databases();
  }

 private:
  /// Whether one of the server's own files stays as it is. A folder around it may have been chosen, and not itself.
  bool Stays(std::string_view path, const backup2::ChosenPaths& chosen = {}) {
    if (job_.user != "root") return false;
    // What tells this machine from others. With a lost one's the storage would count as another server's.
    if (path == "etc/machine-id" || path.ends_with("etc/panvera_backup2.server")) return true;
    for (std::string at(path); !at.empty() && !chosen.Names(at); at = axo_file::SplitPath(at).first) {
      if (const auto etc = at.rfind("/etc/"); etc != at.npos && backup2::PanelFiles.contains(at.substr(etc + 5)))
        return tables_stay_ = true;
      if (backup2::AccountFiles.contains(at)) return accounts_stay_ = true;
      if (backup2::ServiceTables.contains(at) && IsHere(at)) return tables_stay_ = true;
    }
    return false;
  }

  /// Before this restore.
  bool IsHere(const std::string& path) {
    const auto [known, fresh] = here_.try_emplace(path);
    if (fresh) known->second = axo_file::Exists(axo_file::ConcatPath(place_, path));
    return known->second;
  }

  void TellStaying() const {
    if (accounts_stay_)
      backup2::SaveFileReport(
          job_.user, job_.owner,
          "This server's accounts stay as they are. Only on the machine that made the backup choose its files "
          "/etc/passwd, shadow, group and gshadow to get back its accounts: elsewhere they have other numbers, and "
          "would get each other's files",
          backup2::OnPurpose);
    if (tables_stay_)
      backup2::SaveFileReport(job_.user, job_.owner,
                              "This server's log-ins, sites, mail domains and zones stay as they are, and so do its "
                              "packages, disks and network, its database servers' settings, the panel's key and "
                              "services, and letters on their way. Such a file only comes back when it is chosen "
                              "itself",
                              backup2::OnPurpose);
  }

  using Wanted = std::function<bool(std::string_view path)>;

  /// What fails is told, and the next step follows.
  template <class Step>
  void Try(const std::string& what, Step step) {
    try {
      step();
    } catch (const std::exception& error) {
      AXO_LOG(logger, ERROR, "%s's backup of %s: %s %s", job_.user.c_str(), date_.c_str(), what.c_str(), error.what());
      backup2::SaveFileReport(job_.user, job_.owner, str::Append(what, error.what(), ": "), 1);
    }
  }

  /// Why the archive of that day may replace nothing that is here; empty when it is whole. Where nothing is or nothing
  /// is replaced, nobody reads it twice.
  std::string Damage(const std::string& date) {
    const auto [damage, fresh] = damages_.try_emplace(date);
    if (fresh && has_files_ && !keeps_) try {
        backup_.Check(date);
      } catch (const std::exception& error) {
        damage->second = error.what();
      }
    RequireSame();
    return damage->second;
  }

  /// Notes the databases that a damaged archive must not replace, before the panel makes those that are missing.
  void FindStanding() {
    bool any = false;
    for (axo_file::Dir dir(InSystem(""), axo_file::IgnoreMissed); dir.Read();) any |= dir.HasPrefix("db.");
    // Dumps come first: with seals nobody must read a hundred gigabytes of files to know that they are whole.
    if (any && !backup_.HasSeals() && !Damage(date_).empty()) standing_ = backup2::NamesOf(job_.name, "db", "owner");
  }

  std::string InSystem(const std::string& name) const { return axo_file::ConcatPath(backup_.folder(), System, name); }

  void FetchSystem(const Wanted& wanted) {
    backup_.UnpackSystem([&](std::string_view line) { return wanted(StoredBackup::PathOf(line)); });
  }

  /// One who comes back under his own name gets his old backups too: the panel is told when he was deleted.
  StringMap Deleted() const {
    const std::string deleted = backup2::GetInfo(info_file_)["deleted"];
    if (deleted.empty() || date_ == "custom" || job_.chosen) return {};
    return {{"deleted", deleted}};
  }

  /// The path of the panel's data. A customer may have packed it, or keep it on a server of his own.
  std::string Document() const {
    const std::string path = axo_file::RealPath(InSystem(Metadata));
    if (!ours_ && axo_file::Info(path).Size() > backup2::LargestDocument())
      throw std::runtime_error(Metadata + " is too large for this server");
    return path;
  }

  /// Whether the seals only tell that somebody knew the password that was typed for this restore.
  static bool HasTypedSeals() {
    return !axo_env::GetEnv("ARCH_PASSWORD").empty() &&
           !backup2::IsForRootAlone(backup2::BackupToken(axo_env::GetEnv("BACKUP_TOKEN")));
  }

  /// All of it, or the object that `more` names.
  void RestoreMetadata(StringMap more) const {
    RequireSame();
    const bool all = !more.contains("type");
    more.insert({{"user", job_.name},
                 {"fresh", str::OnOff(all && !has_files_)},
                 {"late", all ? Late() : ""},
                 {"rest", str::OnOff(all && has_sites_)},
                 {"ours", str::OnOff(ours_)},
                 {"sealed", str::OnOff(backup_.IsSealed())},
                 {"typed", str::OnOff(HasTypedSeals())},
                 {"keep", str::OnOff(keeps_)},
                 {"filename", Document()},
                 {"report_owner", job_.owner}});
    backup2::Ask(Manager, "func=backup2.metadata&command=restore", more);
  }

  /// The administrators' own, which no customer's backup has. They come back with the name server's files.
  void RestoreZones() {
    FetchSystem([](std::string_view path) { return path == System + "/" + OwnZones; });
    if (const std::string file = InSystem(OwnZones); axo_file::Exists(file))
      backup2::Ask(Manager, "func=backup2.zones&command=restore",
                   {{"user", job_.user}, {"filename", axo_file::RealPath(file)}, {"report_owner", job_.owner}});
  }

  /// Where the panel says that the user's files are; nothing when there is no such user.
  axo_xml::XmlNode Place() const {
    return backup2::Ask(Manager, "func=backup2.item.info&userdata=off", {{"elid", job_.name}})
        .xml.GetNode("/doc/files");
  }

  void AskOfSites(const std::string& query, const StringMap& params) const {
    RequireSame();
    try {
      backup2::Ask(Manager, query, params);
    } catch (const axo_err::Error& error) {
      if (error.type() != "missed" || error.object() != "function") throw;  // a server without sites
    }
  }

  /// What a ".htaccess" keeps from visitors stays so where no web server reads it.
  void CloseFolders(const Wanted& wanted) {
    const std::string fpm_sites = Lacks(wanted, ".htaccess") ? "" : fpm_sites_;  // theirs may still come
    AskOfSites("func=webdomain.diraccess.repair",
               {{"user", job_.name}, {"remotehomedir", ""}, {"unread", "on"}, {"fpm_sites", fpm_sites}});
  }

  /// Until now new ones have told visitors to come back later: half a program, such as Drupal without its settings,
  /// lets anybody set it up anew.
  void WakeSites(const Wanted& wanted) {
    if (Lacks(wanted, ".php"))
      throw std::runtime_error(
          "New ones stay suspended, for scripts are missing. Restore all once more from the same day, or switch them "
          "on in their list");
    AskOfSites("func=webdomain.wake", {{"user", job_.name}});
  }

  /// Whether files with that ending should have come, and aren't here, or only in part: a full disk has empty ones.
  bool Lacks(const Wanted& wanted, std::string_view ending) {
    bool lacks = false;
    if (has_gaps_)
      backup_.DatesOf([&](std::string_view line) {
        const std::string_view path = StoredBackup::PathOf(line);
        lacks |= path.ends_with(ending) && StoredBackup::TypeOf(line) == "file" && wanted(path) &&
                 (!Stands(path, S_IFREG) || cut_.contains(backup2::DecodeFileName(std::string(path))));
        return false;
      });
    return lacks;
  }

  void FindPlace() {
    const axo_xml::XmlNode files = Place();
    if (!files) throw std::runtime_error("There is no user '" + job_.name + "' with a home to restore to");
    place_ = files.GetProp("root");
    if (!account_) account_ = axo_user::Uid(job_.name);
  }

  /// An archive takes hours to check. He may have been deleted since, and his name be somebody else's.
  void RequireSame() const {
    if (account_ && axo_user::Uid(job_.name) != *account_)
      throw std::runtime_error("Somebody else has the name '" + job_.name + "' now");
  }

  void Files(const Wanted& wanted, const std::string& umask) {
    // With these the one who has packed them would be root. Who doesn't encrypt his backups has only the storage's
    // word.
    const backup2::BackupToken storage(axo_env::GetEnv("BACKUP_TOKEN"));
    if (job_.user == "root" && storage.IsEncrypted() && !backup_.IsSealed())
      throw std::runtime_error(
          "Nothing tells that this backup is the server's own: it is older than the seals that the panel gives them "
          "now, or somebody has changed it in the storage. Download the files, look at them, and put in place what is "
          "good");
    StringSet in_its_place, folders, closed;
    bool lacks_scripts = false;  // that were changed since the first archive
    bool has_scripts = false;    // perhaps, whatever they are called
    const StringVector dates = backup_.DatesOf([&](std::string_view line) {
      const std::string_view path = StoredBackup::PathOf(line);
      if (!wanted(path)) return false;
      const std::string_view type = StoredBackup::TypeOf(line);
      has_scripts |= type == "file" && !path.starts_with("data/email/");
      if (!lacks_scripts && job_.user != "root" && path.ends_with(".php") && StoredBackup::DateOf(line) == date_)
        lacks_scripts = !Stands(path, S_IFREG);
      if (in_its_place.size() < MostNames && type == "dir" && (Stands(path, S_IFLNK) || Stands(path, S_IFREG)))
        in_its_place.insert(backup2::DecodeFileName(std::string(path)));
      if (folders.size() < MostNames && type == "link" && Stands(path, S_IFDIR))
        folders.insert(backup2::DecodeFileName(std::string(path)));
      if (closed.size() < MostNames && type == "dir" && Stands(path, S_IFDIR, S_IWUSR))
        closed.insert(backup2::DecodeFileName(std::string(path)));
      return true;
    });
    backup2::MakeWay(job_.name, place_, folders);
    if (!keeps_) backup2::OpenFolders(job_.name, place_, closed);
    // A folder takes the place of a link: what lies behind that is something else, and stays as it is. It takes that of
    // a file too, now: it comes with the last archive, and most of what is in it with the first. Who keeps what is here
    // loses only links by which Apache finds his sites.
    if (keeps_) std::erase_if(in_its_place, [this](const auto& path) { return !IsNameOfSite(path); });
    if (!in_its_place.empty() && std::ranges::all_of(dates, [&](const auto& date) { return Damage(date).empty(); }))
      backup2::RemoveCut(job_.name, place_, in_its_place);
    const auto room = job_.user == "root" ? nullptr : std::make_unique<backup2::MoreRoom>(job_.name);
    const std::string storage_line = job_.user == "root" ? StorageLine(axo_file::ReadE(PanelSettings)) : "";
    // With the last archive comes what was changed since the first, such as WordPress's settings. Without those a
    // visitor could set it up anew where the site was here before: there scripts that are missing come before all else.
    const auto scripts = [&](std::string_view path) { return path.ends_with(".php") && wanted(path); };
    if (lacks_scripts && has_files_ && dates.size() > 1) Try("", [&] { FilesOf(dates.back(), scripts, umask); });
    has_gaps_ = false;
    // What one archive lacks is no reason to leave out the next.
    for (const auto& date : dates) Try("", [&] { FilesOf(date, wanted, umask); });
    if (has_scripts && has_files_ && job_.user != "root") backup2::RenewScripts(job_.name);
    if (job_.user != "root") return;
    KeepStorage(storage_line);
    if (!backup_.IsSealed()) TellDoubt();
  }

  void TellDoubt() const {
    const axo_xml::Xml doubt;
    doubt.GetRoot().AppendChild("error").SetProp("type", "backup2_files_unsealed");
    backup2::BackupReport(job_.user, job_.owner).SaveMetadataReport(doubt, "/", "file");
  }

  /// Whether a file of that type stands there now, and has none of the rights `without`. A home that is a link stays
  /// one, and so do the server's: an undo brings back what was behind them.
  bool Stands(std::string_view path, mode_t type, mode_t without = 0) const {
    struct stat info {};
    const std::string live = axo_file::ConcatPath(place_, backup2::DecodeFileName(std::string(path)));
    return job_.user != "root" && path != "data" && lstat(live.c_str(), &info) == 0 &&
           (info.st_mode & (S_IFMT | without)) == type;
  }

  bool IsNameOfSite(const std::string& path) const {
    std::error_code unread;
    return backup2::IsNameOfSite(path, std::filesystem::read_symlink(axo_file::ConcatPath(place_, path), unread));
  }

  void FilesOf(const std::string& date, const Wanted& wanted, const std::string& umask) {
    std::string trouble = Damage(date);
    const bool keep = keeps_ || !trouble.empty(), had_gaps = std::exchange(has_gaps_, true);
    StringSet lists;  // of letters
    const auto chosen = [&](std::string_view line) {
      const std::string_view path = StoredBackup::PathOf(line);
      if (StoredBackup::DateOf(line) != date || !wanted(path)) return false;
      if (path.ends_with("/dovecot-uidlist") && lists.size() < MostNames)
        lists.insert(backup2::DecodeFileName(std::string(path)));
      return true;
    };
    Unpacker tar(job_.name, place_, date_ == "custom" ? Unpacker::Foreign : Unpacker::Ours, backup_.Size(), umask,
                 keep);
    bool ended = true;
    try {
      // In a download folders come behind what is in them. By then tar has made those, open to all, and keeps them so.
      if (keeps_ && trouble.empty())
        backup_.PassFiles([&](std::string_view line) { return StoredBackup::TypeOf(line) == "dir" && chosen(line); },
                          tar.in());
      backup_.PassFiles(
          [&](std::string_view line) { return chosen(line) && (!job_.save_old || keep || KeepOld(line)); }, tar.in());
    } catch (const std::exception& error) {
      ended = false;
      if (trouble.empty()) trouble = error.what();
    }
    // What has come is in its place, but for these.
    const std::string failed = tar.Finish(ended);
    if (!failed.empty()) backup2::SaveFileReport(job_.user, job_.owner, failed, 0);
    cut_.insert(tar.cut().begin(), tar.cut().end());
    tar.CleanUp(job_.type == "import" || keep);
    const std::string home = place_ + "/data/";  // it may be a link
    if (!lists.empty() && job_.user != "root") {
      backup2::SkipNumbers(job_.name, home, backup2::LetterLists(job_.name, home, backup2::WaitingList));
      if (has_files_) backup2::ShowFolders(job_.name, place_, lists);
    }
    if (trouble.empty()) {
      has_gaps_ = had_gaps || !failed.empty();
      return;
    }
    TellMissing(chosen);
    throw std::runtime_error(trouble + ". What came out of the archive of " + date + " may be wrong");
  }

  /// Names what isn't here after a damaged archive.
  void TellMissing(const StoredBackup::Choice& chosen) {
    const axo_file::safe::Folder place(place_);
    std::string missing;
    backup_.DatesOf([&](std::string_view line) {
      if (missing.size() > LongestList || !chosen(line)) return false;
      const std::string path = backup2::DecodeFileName(std::string(StoredBackup::PathOf(line)));
      const auto [above, name] = axo_file::SplitPath(path);
      try {
        const auto folder = above.empty() ? place : place.GetFolder(above);
        if (!folder || folder.Info(name).IsMissed()) missing += path + "\n";
      } catch (const std::exception&) {  // the way leads elsewhere now
        missing += path + "\n";
      }
      return false;
    });
    if (!missing.empty()) backup2::SaveFileReport(job_.user, job_.owner, missing, 0);
  }

  /// False when there is no way back from replacing the file: then it stays, and the report names it.
  bool KeepOld(std::string_view line) const {
    const auto fields = str::Split<StringVector>(std::string(line), "\t");  // ../README.md
    const std::string path = backup2::DecodeFileName(fields.at(0)), time = fields.at(5), size = fields.at(6);
    const std::string live = axo_file::ConcatPath(place_, path), old = axo_file::ConcatPath(undo_, path);
    try {
      const axo_file::Info info(live, axo_file::NoFollow | axo_file::IgnoreMissed);
      const bool is_folder = StoredBackup::TypeOf(line) == "dir";  // whose files come through a link to another one
      if (info.IsMissed() || info.IsDir() || (is_folder && axo_file::Info(live, axo_file::IgnoreMissed).IsDir()))
        return true;
      // What was restored before must not take the place of what stood there first.
      if (info.IsLink() ? axo_file::ReadLink(live) == backup2::DecodeFileName(time)
                        : str::Str(info.Time()) == time && str::Str(info.Size()) == size)
        return true;
      // What an earlier restore has kept may be a link, and behind that lies what is in use.
      for (std::size_t end = 0; (end = path.find('/', end + 1)) != path.npos;) {
        const std::string above = axo_file::ConcatPath(undo_, path.substr(0, end));
        if (!axo_file::Info(above, axo_file::NoFollow | axo_file::IgnoreMissed).IsDir()) axo_file::Remove(above);
      }
      const axo_file::Attrs closed(0700);
      axo_file::MkDir(axo_file::SplitPath(old).first, &closed);
      axo_file::Remove(old);  // an earlier restore's
      axo_file::Copy(live, old);
      return true;
    } catch (const std::exception& error) {
      AXO_LOG(logger, ERROR, "'%s' stays as it is, since it can't be kept: %s", live.c_str(), error.what());
      backup2::SaveFileReport(job_.user, job_.owner, path, 0);
      return false;
    }
  }

  /// One of a database, in the place from which the panel loads them. It stays root's: else it would count for the
  /// customer's quota meanwhile, and letters to him be returned.
  struct Dump {
    ~Dump() { folder.Remove(name, false); }
    const std::string item;
    const axo_file::safe::Folder folder;
    const std::string name;
  };

  /// Those that have gone are made anew.
  void Databases() {
    std::vector<std::unique_ptr<Dump>> failed;
    StringVector items;
    for (axo_file::Dir dir(InSystem(""), axo_file::IgnoreMissed); dir.Read();) {
      if (!dir.Info(axo_file::NoFollow).IsFile()) continue;
      if (dir.HasPrefix(backup2::Unsaved))
        Try("Database " + dir.name().substr(std::strlen(backup2::Unsaved)),
            [&] { throw std::runtime_error("The backup doesn't have it. " + Reason(dir)); });
      if (dir.HasPrefix("db.")) items.push_back(dir.name().substr(3));
    }
    // Where he may have fewer than there, those that stand first in the document are the ones that he needs most.
    std::ranges::stable_sort(items, {}, [this](const std::string& item) {
      return std::ranges::find_first_of(order_, KeysOf(item)) - order_.begin();
    });
    for (const std::string& item : items)
      Try("Database " + item, [&] {
        auto dump = HandOver(item);
        try {
          Load(*dump);
        } catch (const std::exception&) {
          failed.push_back(std::move(dump));
        }
      });
    // A view can lead into a database that came after its own.
    for (const auto& dump : failed) Try("Database " + dump->item, [&] { Load(*dump); });
  }

  /// The item is "TYPE.NAME" or "TYPE.NAME->SERVER".
  static std::string NameOf(const std::string& item) { return str::CGetWord(item.substr(item.find('.') + 1), "->"); }

  static std::string Reason(const axo_file::Dir& file) {
    return file.Info(axo_file::NoFollow).Size() > LargestReason ? "" : axo_file::Read(file.FullName());
  }

  std::unique_ptr<Dump> HandOver(const std::string& item) const {
    RequireSame();
    if (standing_.contains(NameOf(item)))
      throw std::runtime_error("It stays as it is, for the archive of " + date_ + " is damaged");
    const std::string dump = "db." + item;
    const auto folder = axo_file::safe::Folder(place_).MkFolder(".dumpfiles");
    StringVector left;  // by a killed restore
    for (auto dir = folder.GetDir(); dir.Read();)
      if (folder.Info(dir.name()).Time() < std::time(nullptr) - 2 * 24 * 60 * 60) left.push_back(dir.name());
    for (const std::string& file : left) folder.Remove(file, false);
    const std::string name = axo_file::Name(folder.MkTmpFile("restore").name());
    axo_file::safe::Folder(InSystem("")).Move(dump, folder, name);
    return std::make_unique<Dump>(item, folder, name);
  }

  void Load(const Dump& dump) {
    const StringVector keys = KeysOf(dump.item);
    const auto load = [&] {
      // By now he may have one of that name on another server, such as a copy in a container. Who only gets what is
      // missing has it there.
      backup2::Ask(Manager, "func=backup2.db&command=restore",
                   {{"user", job_.name},
                    {"elid", dump.item},
                    {"name", keys.size() == 1 && !keeps_ ? keys.front() : ""},
                    {"keep", str::OnOff(keeps_)},
                    {"filename", axo_file::ConcatPath(dump.folder.name(), dump.name)}});
    };
    try {
      load();
    } catch (const axo_err::Error& error) {
      if (error.type() != "missed" || keys.empty() || !made_.insert(keys.front()).second) throw;
      RestoreMetadata({{"type", "db"}, {"name", keys.front()}});
      try {
        load();
      } catch (const axo_err::Error& failure) {
        // WordPress would let the first visitor set it up anew. The next try makes it again.
        if (failure.type() != "missed") Unmake(dump.item, keys.front());
        throw;
      }
    }
  }

  /// Takes away a database that this restore has made, and that is still empty.
  void Unmake(const std::string& item, const std::string& key) try {
    backup2::Ask(Manager, "func=backup2.db.unmake", {{"user", job_.name}, {"elid", item}, {"name", key}});
    made_.erase(key);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The database '%s' stays, and is empty: %s", key.c_str(), error.what());
  }

  /// Reads the document's databases and where he lived, if it can be read.
  void FindKnown() try {
    if (!axo_file::Exists(InSystem(Metadata))) return;
    const axo_xml::XmlFile document(Document());
    former_home_ = convert::FormerHome(document);
    has_sites_ = bool(document.GetNode("//list[@name='webdomain']/elem"));
    for (const auto& mode : document.GetNodes("//list[@name='webdomain']/elem/param[.='php_mode_fcgi_nginxfpm']"))
      str::inpl::Append(fpm_sites_, mode.Parent().GetProp("elid"), " ");
    for (const auto& elem : document.GetNodes("//list[@name='db']/elem")) order_.push_back(elem.GetProp("elid"));
    for (const std::string& key : order_) known_[key];
    for (const auto& type : document.GetNodes("//list[@name='db']/elem/param[@name='type']"))
      known_[type.Parent().GetProp("elid")] = type.Str();
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Nothing tells where the databases were: %s", error.what());
  }

  /// The database's key in the document. Older backups can have several of that name.
  StringVector KeysOf(const std::string& item) const {
    std::string name = item;
    const std::string type = str::GetWord(name, '.');
    StringVector keys;
    for (const auto& [key, known] : known_)
      if ((known.empty() || known == type) && (key == name || key.starts_with(name + "->"))) keys.push_back(key);
    return keys;
  }

  /// The keys of databases that are made when their dumps come, unless they are here: in an empty one WordPress would
  /// let the first visitor set it up anew. Of several with one name, whose servers may be gone, the document's first
  /// has to be made first.
  std::string Late() const {
    std::string late = "scheduler";  // his jobs wait for all files and databases
    for (axo_file::Dir dir(InSystem(""), axo_file::IgnoreMissed); dir.Read();)
      for (const std::string prefix : {"db.", backup2::Unsaved}) {
        const bool is_only = dir.HasPrefix(prefix) && dir.name().find("->") == std::string::npos;
        const StringVector keys = is_only ? KeysOf(dir.name().substr(prefix.size())) : StringVector();
        if (keys.size() == 1) str::inpl::Append(late, keys.front(), "\n");
      }
    return late;
  }

  /// Names the document's databases without a dump: nobody would look why they are empty.
  void TellLacking() const {
    StringMap lacking = known_;
    for (axo_file::Dir dir(InSystem(""), axo_file::IgnoreMissed); dir.Read();)
      for (const std::string prefix : {"db.", backup2::Unsaved})
        if (dir.HasPrefix(prefix))
          for (const std::string& key : KeysOf(dir.name().substr(prefix.size()))) lacking.erase(key);
    const axo_xml::Xml unread;
    unread.GetRoot().AppendChild("error").SetProp("type", "backup2_unread");
    backup2::BackupReport report(job_.user, job_.owner);
    for (const auto& [key, type] : lacking) report.SaveMetadataReport(unread, str::CGetWord(key, "->"), "db");
  }

  const Job& job_;
  const std::string undo_, date_;
  const bool ours_;  // the panel has made it, and nobody else got at it since
  const std::string info_file_;
  const bool has_files_;  // before all this
  std::optional<uid_t> account_;
  StringMap damages_;   // by day
  StringSet standing_;  // databases, if there are any
  std::string former_home_;
  bool has_sites_ = false;
  std::string fpm_sites_;
  bool has_gaps_ = true;  // not all files have come
  StringSet cut_;         // files that have come in part
  StringVector order_;    // of the document's databases
  StringMap known_;       // databases of the document, by their keys, with the types of their servers if it tells them
  StringSet made_;        // by their keys, too
  StoredBackup backup_;
  bool keeps_ = false;  // what he has: he gets only what is missing
  bool accounts_stay_ = false, tables_stay_ = false;
  std::map<std::string, bool> here_;  // of the files that may stay
  std::string place_;                 // the folder above the home, or "/"
};

/// What the file lists, by backup.
std::map<std::string, backup2::ChosenPaths> ReadList(const Job& job) {
  std::map<std::string, backup2::ChosenPaths> chosen;
  for (std::string text = axo_file::ReadE(job.list); !text.empty();) {
    std::string path = str::GetWord(text, '\n');
    if (path.empty()) continue;
    std::string date = str::GetWord(path, ' ');
    if (!backup2::CheckDate(date)) throw axo_err::Value("date", date);
    if (job.user == "root" && str::GetWord(path, '/') != "root") continue;
    chosen[date].Add(path);
  }
  if (chosen.empty()) throw std::runtime_error("Nothing was chosen to be restored");
  return chosen;
}

backup2::Settings StorageOf(const Job& job) {
  if (job.date == "custom") return backup2::Settings(Manager, job.user, "");
  return backup2::Settings(Manager, job.user, job.date.empty() && job.user != "root", "");
}

/// The server's own files may be older than services that were set up since: those would run as their makers ship them.
void SetUpServices() {
  backup2::Ask(Manager, "func=feature.again", {});
  backup2::AwaitSetUp();
}

void RestoreAll(const Job& job) {
  const backup2::Settings settings = StorageOf(job);
  backup2::SetStorageEnv(settings, str::base64::Decode(axo_env::GetEnv("ARCH_PASSWORD")));
  if (job.date.empty()) {
    bool settings_came = false;
    for (const auto& [date, chosen] : ReadList(job)) {
      backup2::CheckOwner(settings.local_dir(), job.user, date);
      Way(job, settings.local_dir(), date).Only(chosen);
      settings_came |= job.user == "root" && chosen.Has("etc");
    }
    if (settings_came) SetUpServices();
    return;
  }
  std::string date = job.date;
  if (!backup2::CheckDate(date)) throw axo_err::Value("date", date);
  if (job.type == "import") backup2::CheckOwner(settings.local_dir(), job.user, date);  // a customer can ask for it
  Way(job, settings.local_dir(), date).All();
  if (job.user == "root") SetUpServices();
  // Nobody brings the same archive twice: it stays when something of his is missing. Most reports only tell what is
  // another way here, and with all archives of an old server the disk would be full.
  const axo_xml::Xml report = backup2::GetBackupReport(backup2::GetReportFile(job.owner), false);
  const std::string missing = "/doc[@full] | /doc/elem[@owner=" + axo_xml::EscapePropValue(job.user) +
                              "][not(@restore)][not(error[starts-with(@type, 'backup2_')]) or "
                              "error[@type='backup2_not_here' or @type='backup2_dnssec_disabled']]";
  if (job.type == "import" && settings.params().GetNode("/doc/disabled") && !report.GetNode(missing))
    backup2::DeleteAfterImport(settings, job.user, date);
}

}  // namespace

void Restore(const Job& job) {
  const std::string id = job.date.empty() ? axo_file::Name(job.list) : job.user;  // as the pages call it
  backup2::BeginRestore(job.owner, job.type, id, job.user);
  try {
    const backup2::ComingBack coming(job.name);
    RestoreAll(job);
  } catch (const axo_err::Missed& missed) {
    backup2::SaveFileReport(job.user, job.owner, "There is no finished backup of " + missed.value(), 1);
  } catch (const std::exception& error) {
    backup2::SaveFileReport(job.user, job.owner, error.what(), 1);
  }
  backup2::EndRestore(job.owner, id);
  backup2::FinalizeReport(job.owner, job.type);
}

}  // namespace restore2
