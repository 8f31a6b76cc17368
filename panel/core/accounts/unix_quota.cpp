#include <core/accounts/account.h>
#include <core/accounts/quota.h>
#include <core/accounts/run.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/user_quota.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>
#include <sstream>

namespace tvopriv_sysquota_unix {
namespace {

using account::logger;
using account::Run;
using sys_quota::User;
using tvo_api::Session;

constexpr int KiB = 10, MiB = 20;  // as powers of two
constexpr int Minutes = 2;         // between two looks at the server's figures

const char NoteKind[] = "quota";  // by the number of the group

// What users may store outside their own groups, in KiB and files.
constexpr std::uint64_t Elsewhere = 1 << 20, FilesElsewhere = 100'000;

// What a user may have beyond his limit while a backup of his comes back, in KiB.
constexpr std::uint64_t Lent = 100 << 10;

/// What the server says of each number of a user or a group.
class Quota : public axo_db::CustomTable {
 public:
  explicit Quota(const std::string& name)
      : CustomTable(name), Id(this, "id"), Limit(this, "quota_limit"), Used(this, "quota_used"), Tag(this, "tag") {
    Id.info().primary = true;
    Id.info().nullable = false;
  }

  axo_db::IntField Id;
  axo_db::LongField Limit;
  axo_db::LongField Used;
  axo_db::IntField Tag;  // the refresh that wrote the record
};

struct QuotaUser : Quota {
  QuotaUser() : Quota("usrquota") {}
};
struct QuotaGroup : Quota {
  QuotaGroup() : Quota("grpquota") {}
};

/// The file system with the users' homes.
struct Place {
  std::string mount;       // empty: it can't limit anybody
  std::uint64_t size = 0;  // in KiB
  double inodes_per_kib = 0;
};

/// What belongs to a user is known by his own group.
class UnixQuota : public sys_quota::Interface {
 public:
  explicit UnixQuota(Place place) : place_(std::move(place)) {}

  /// Reads the server's figures anew, unless that was done lately.
  void Cache(bool force) const;
  /// Gives a group the limit of its user, and none when it has no user.
  void Repair(const std::string& gid) const;
  /// Gives a user more room on the server than he has, until Repair.
  void Lend(const User& user) const;
  /// Keeps users from filling the disk with files of groups that they share, where these count for nobody.
  void GuardSharedGroups() const;
  /// For the users of a version that limited more than their groups.
  void FreeOwners() const;
  /// For homes that have moved to a larger disk.
  void LimitOnNewDisk() const;

 protected:
  void SetQuota(const User& user, std::uint64_t size) const override;
  std::uint64_t GetQuota(const User& user) const override;
  std::uint64_t GetUsed(const User& user) const override;

 private:
  void SetGroup(const std::string& gid, std::uint64_t size) const;
  /// `kind` is "-g" for a group and "-u" for a user.
  account::Outcome SetLimits(const std::string& kind, const std::string& id, std::uint64_t blocks,
                             std::uint64_t inodes) const;
  std::uint64_t Inodes(std::uint64_t blocks) const;
  template <class Table>
  void CacheIt(const std::string& option, bool force) const;
  bool Report(const std::string& option, std::string& report) const;

  const Place place_;
  mutable std::atomic<time_t> checked_{0};
};

UnixQuota* quota = nullptr;

bool Xfs() {
  return axo_cf::FindOption("XfsQuota");
}

std::uint64_t Param(const char* name) {
  return static_cast<std::uint64_t>(str::Int64(axo_cf::GetParam(name)));
}

std::string Text(std::uint64_t number) {
  return str::Str(static_cast<std::int64_t>(number));
}

void UnixQuota::Cache(bool force) const {
  // A list asks for each of its users.
  const time_t now = time(nullptr);
  if (checked_.exchange(now) == now && !force) return;
  CacheIt<QuotaUser>("-u", force);
  CacheIt<QuotaGroup>("-g", force);
}

bool UnixQuota::Report(const std::string& option, std::string& report) const {
  if (!Xfs() && !axo_cf::FindOption("DisableQuotasync")) {
    const auto sync = Run({"quotasync", option, place_.mount});
    if (sync.code) {
      AXO_LOG(logger, WARNING, "Failed to sync quota values. %s", sync.output.c_str());
      return false;
    }
  }
  const auto values = Xfs() ? Run({"xfs_quota", "-x", "-c", "report " + option + " -nN", place_.mount})
                            : Run({"repquota", option, "-n", place_.mount});
  if (values.code) AXO_LOG(logger, WARNING, "Failed to get quota values: %s", values.output.c_str());
  report = values.output;
  return !values.code;
}

struct Figures {
  std::int64_t used = 0, limit = 0;
};

std::map<int, Figures> Parse(const std::string& report) {
  std::map<int, Figures> result;
  std::istringstream lines(report);
  for (std::string line; std::getline(lines, line);) {
    if (line.empty() || line[0] != '#') continue;
    std::istringstream words(line.substr(1));
    std::string flags;
    int id = 0;
    std::int64_t used = 0, soft = 0, hard = 0;
    words >> id;
    if (!Xfs()) words >> flags;
    words >> used >> soft >> hard;
    result[id] = {used << KiB, hard << KiB};
  }
  return result;
}

// The tools run before anything is written: nobody waits for them with the database locked.
template <class Table>
void UnixQuota::CacheIt(const std::string& option, bool force) const {
  const auto cache = tvo_db::GetCache();
  const auto table = cache->Get<Table>();
  const auto source = cache->Get<tvo_db::Source>();
  const bool known = source->Name.Lookup(table->name());
  const bool current =
      known && (source->Mtime >= time(nullptr) - Minutes * 60 || axo_cf::FindOption("DisableCacheCheck"));
  if (current && !force) return;
  std::string report, id;
  const bool good = Report(option, report);
  tvo_db::IsInvalid(table->name(), Minutes, id);
  if (!good) return;

  const int tag = str::Random<int>();
  auto figures = Parse(report);
  StringVector gone;
  for (auto rows = cache->Query("SELECT id, quota_used FROM " + table->name()); !rows->Eof(); rows->Next()) {
    const auto found = figures.find(static_cast<int>(str::Int(rows->AsString(0))));
    if (found == figures.end())
      gone.push_back(rows->AsString(0));
    else if (found->second.used == str::Int64(rows->AsString(1)))
      figures.erase(found);
  }
  for (const auto& [number, figure] : figures) {
    if (!table->Find(str::Str(number))) {
      table->New();
      table->Id = number;
      table->Limit = figure.limit;  // what is known here is what SetQuota has set
    }
    table->Tag = tag;
    table->Used = figure.used;
    table->Post();
  }
  if (!gone.empty()) table->DbDelete("id IN (" + str::Join(gone, ",") + ")");
}

// Many small files fill a disk as well as a few large ones.
std::uint64_t UnixQuota::Inodes(std::uint64_t blocks) const {
  if (!blocks) return 0;
  const std::uint64_t least = Param("QuotaInodeMin"), most = Param("QuotaInodeMax");
  const auto share = static_cast<std::uint64_t>(static_cast<double>(blocks) * place_.inodes_per_kib);
  return most ? std::clamp(share, least, std::max(least, most)) : std::max(share, least);
}

void UnixQuota::SetQuota(const User& user, std::uint64_t size) const {
  if (user->Level != account::User) return;
  SetGroup(user->Gid.AsString(), size);
}

void UnixQuota::Repair(const std::string& gid) const {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->DbFind("level=? AND gid=?", account::User, gid)) return SetGroup(gid, 0);
  SetQuota(user, static_cast<std::uint64_t>(str::Int64(tvo_limit::GetLimit(user, "quota"))) << MiB);
}

void UnixQuota::Lend(const User& user) const {
  const std::uint64_t blocks = GetQuota(user) >> KiB;
  if (blocks) SetLimits("-g", user->Gid.AsString(), blocks + Lent, Inodes(blocks + Lent));
}

account::Outcome UnixQuota::SetLimits(const std::string& kind, const std::string& id, std::uint64_t blocks,
                                      std::uint64_t inodes) const {
  const std::string size = Text(blocks), files = Text(inodes);
  return Xfs() ? Run({"xfs_quota", "-x", "-c",
                      "limit " + kind + " bsoft=" + size + "k bhard=" + size + "k isoft=" + files + " ihard=" + files +
                          " " + id,
                      place_.mount})
               : Run({"setquota", kind, id, size, size, files, files, place_.mount});
}

void UnixQuota::GuardSharedGroups() const {
  // For all of them, and on XFS for root too. Everybody may give his files to the first group, and tables of jobs
  // belong to the second.
  auto set = SetLimits("-g", account::SecureGroupName, Elsewhere, FilesElsewhere);
  if (!set.code) set = SetLimits("-g", "crontab", Elsewhere, FilesElsewhere);
  // The accounts' own mailboxes, where what jobs print gathers for years. Where an old server keeps all its letters in
  // that group, none may be refused.
  const std::uint64_t share = std::max(Elsewhere, place_.size / 4);
  if (std::string report; Report("-g", report)) {
    const auto used = static_cast<std::uint64_t>(Parse(report)[static_cast<int>(axo_user::GroupGid("mail"))].used);
    if (!set.code) set = SetLimits("-g", "mail", used >> KiB > share ? 0 : share, 0);
  }
  if (set.code) AXO_LOG(logger, ERROR, "Users can get around their quotas: '%s'", set.output.c_str());
}

// An earlier version also limited what belongs to them outside their group. But their backups on this disk do: who had
// many could store nothing more.
void UnixQuota::FreeOwners() const {
  const tvo_api::Fix fix("owners_without_quota", true);
  if (!fix) return;
  const auto row = tvo_db::GetCache()->Query("SELECT uid FROM users WHERE level = ?", account::User);
  for (; !row->Eof(); row->Next()) {
    tvo_api::StartupProgress();  // there can be thousands
    SetLimits("-u", row->AsString(0), 0, 0);
  }
}

// There nobody is limited yet, while the panel's pages show what each may store.
void UnixQuota::LimitOnNewDisk() const {
  std::string report;
  if (!Report("-g", report)) return;
  auto figures = Parse(report);
  StringVector limited;
  const auto row = tvo_db::GetCache()->Query("SELECT name, gid FROM users WHERE level = ?", account::User);
  for (; !row->Eof(); row->Next()) {
    if (!str::Int64(tvo_limit::GetLimit(tvo_db::UserByName(row->AsString(0)), "quota"))) continue;
    if (figures[row->AsInt(1)].limit) return;
    limited.push_back(row->AsString(1));
  }
  for (const auto& gid : limited) {
    tvo_api::StartupProgress();
    try {
      Repair(gid);
    } catch (const axo_err::Error&) {
      // A limit that this disk can't hold keeps nobody from the panel.
    }
  }
}

void UnixQuota::SetGroup(const std::string& gid, std::uint64_t size) const {
  Cache(false);
  tvo_api::NoteUnfinished(NoteKind, gid);
  const auto set = SetLimits("-g", gid, size >> KiB, Inodes(size >> KiB));
  if (set.code) {
    AXO_LOG(logger, ERROR, "Failed to set quota: '%s'", set.output.c_str());
    throw axo_err::Error("sysquota", set.output.find("out of range") == std::string::npos ? "set" : "set_size");
  }
  const auto group = tvo_db::GetCache()->Get<QuotaGroup>();
  if (!group->Find(gid)) {
    group->New();
    group->Id.Set(gid);
  }
  group->Limit = static_cast<long long>(size);
  group->Post();
}

std::uint64_t UnixQuota::GetUsed(const User& user) const {
  if (user->Level != account::User) return 0;
  Cache(false);
  const auto group = tvo_db::GetCache()->Get<QuotaGroup>();
  if (!group->Find(user->Gid.AsString())) return 0;
  AXO_DEBUG(logger, "Quota used str: '%s'", group->Used.AsString().c_str());
  return static_cast<std::uint64_t>(static_cast<long long>(group->Used));
}

std::uint64_t UnixQuota::GetQuota(const User& user) const {
  if (user->Level != account::User) return 0;
  Cache(false);
  const auto group = tvo_db::GetCache()->Get<QuotaGroup>();
  return group->Find(user->Gid.AsString()) ? static_cast<std::uint64_t>(static_cast<long long>(group->Limit)) : 0;
}

/// Keeps a number from a new user while it still has files or a limit of a former one.
template <class Table>
class CheckId : public tvo_api::Event {
 public:
  CheckId(const char* func, const char* param) : Event(func, "sysquota", Before, ""), param_(param) {}
  void BeforeExecute(Session& ses) const override {
    quota->Cache(false);
    const auto table = tvo_db::GetCache()->Get<Table>();
    if (table->Find(ses.Param(param_)) && (table->Limit.AsString() != "0" || table->Used.AsString() != "0"))
      ses.NewNode("fail");
  }

 private:
  const char* param_;
};

/// Lifts a user's quota once his deletion is certain, and before his group goes.
class EventUserDelete : public tvo_api::Event {
 public:
  EventUserDelete() : Event("user.delete.one", "sysquota", After, "") {}
  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::UserByName(ses.Param("elid"));
    tvo_api::NoteUnfinished(NoteKind, user->Gid.AsString());
    new Lift(user);
  }

 private:
  struct Lift : axo_job::SafeJob {
    explicit Lift(User found) : user(std::move(found)) {}
    // Others hold the tables while they wait for what this request has locked.
    void onCommit() override {
      axo_job::AtLeisure([user = user] { quota->DoSetQuota(user, 0); });
    }
    const User user;
  };
};

class ActionSysQuotaRenew : public tvo_api::Action {
 public:
  ActionSysQuotaRenew() : Action("sysquotarenew", axo_access::AccessSuper) {}
  void Execute(Session&) const override { quota->Cache(true); }
};

/// For a restore: who had used up his disk space needs a little more than he had, and files would be cut off. With
/// "end" his own limit holds again.
class ActionLend : public tvo_api::Action {
 public:
  ActionLend() : Action("sysquota.lend", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    const auto user = tvo_db::UserByName(ses.Param("elid"));
    if (user->Level == account::User) ses.Checked("end") ? quota->Repair(user->Gid.AsString()) : quota->Lend(user);
  }
};

bool CheckFullPath(const char* program) {
  if (!axo_file::GetFullPath(program).empty()) return true;
  AXO_LOG(logger, WARNING, "Failed to detect '%s' utility path. Can't use quotas", program);
  return false;
}

bool HasTools() {
  if (Xfs()) return CheckFullPath("xfs_quota");
  return CheckFullPath("setquota") && (axo_cf::FindOption("DisableQuotasync") || CheckFullPath("quotasync")) &&
         CheckFullPath("repquota");
}

// Whether the file system mounted there keeps account of users and groups.
bool Measure(const std::string& mount, const std::string& options, Place& place) {
  const auto has = [&](const char* word) { return options.find(word) != std::string::npos; };
  struct statfs total {};
  if (!(has("grpquota") && has("usrquota")) && !(has("grpjquota") && has("usrjquota"))) {
    AXO_LOG(logger, WARNING, "\tNo quota detected on '%s'", mount.c_str());
    return false;
  }
  if (statfs(mount.c_str(), &total)) {
    AXO_LOG(logger, WARNING, "Failed to get fs stat on '%s'", mount.c_str());
    AXO_LOG(logger, WARNING, "\tNo quota detected on '%s'", mount.c_str());
    return false;
  }
  const auto size = static_cast<std::uint64_t>(total.f_bsize) * total.f_blocks;
  AXO_LOG(logger, INFO, "sysquota: '%s' has totalsize '%lld' and inodes count '%lld'", mount.c_str(),
          static_cast<long long>(size), static_cast<long long>(total.f_files));
  if (!(size >> KiB)) return false;
  place.mount = mount;
  place.size = size >> KiB;
  place.inodes_per_kib = static_cast<double>(total.f_files) / static_cast<double>(size >> KiB) *
                         static_cast<double>(Param("QuotaInodeMultiply"));
  return true;
}

Place CheckQuota() {
  const std::string home = axo_cf::GetPath("DefaultHomeDir");
  struct stat there {
  }, root{};
  Place place;
  if (stat(home.c_str(), &there)) return place;
  std::istringstream lines(Run({"mount"}).output);
  for (std::string line; std::getline(lines, line);) {
    str::GetWord(line);  // the device
    str::GetWord(line);  // "on"
    const std::string mount = str::GetWord(line);
    AXO_LOG(logger, TRACE, "%s Device '%s'", "CheckQuota", mount.c_str());
    if (stat(mount.c_str(), &root)) {
      AXO_LOG(logger, WARNING, "\tCan not stat device '%s'. Skip it", mount.c_str());
    } else if (root.st_dev == there.st_dev && Measure(mount, line, place)) {
      return place;
    }
  }
  AXO_LOG(logger, WARNING, "Failed to detect mount options for path '%s'", home.c_str());
  return place;
}

TVO_MODULE(sysquota, "sysuser tvolimit") {
  axo_cf::AddParam("QuotaInodeMultiply", &test::Numeric, "2");
  axo_cf::AddParam("QuotaInodeMin", &test::Numeric, "50000");
  axo_cf::AddParam("QuotaInodeMax", &test::Numeric, "0");
  apistat::ConfOptionCheck("EnableQuota");
  if (!axo_cf::FindOption("EnableQuota")) return;
  apistat::ConfOptionCheck("XfsQuota");
  apistat::ConfOptionCheck("DisableQuotasync");
  if (!HasTools()) return;
  const Place place = CheckQuota();
  if (place.mount.empty()) return;
  tvo_db::GetCache()->Register<QuotaUser>();
  tvo_db::GetCache()->Register<QuotaGroup>();
  quota = new UnixQuota(place);
  sys_quota::RegisterInterface(quota);
  quota->GuardSharedGroups();
  quota->FreeOwners();
  quota->LimitOnNewDisk();
  new CheckId<QuotaUser>("checkuid", "uid");
  new CheckId<QuotaGroup>("checkgid", "gid");
  new EventUserDelete;
  new ActionSysQuotaRenew;
  new ActionLend;
  tvo_api::OnUnfinished(NoteKind, [](const std::string& gid, StringMap) { quota->Repair(gid); });
  apistat::ModuleUse("sysquota");
}

}  // namespace
}  // namespace tvopriv_sysquota_unix

namespace tvopriv_action_quotaexceeded {
namespace {

TVO_MODULE(user_quotaexceeded, "") {
  using tvo_api::Event;
  new common_quotaexceeded_actions::ActionQuotaExceeded("user_quota_exceeded", axo_access::AccessAdmin);
  new common_quotaexceeded_events::EventQuotaExceededBanner("quotaexceeded_banner", Event::Before, "banner");
  new common_quotaexceeded_events::EventDismissQuotaExceededBanner("dismiss", "close_user_quota_exceeded_banner",
                                                                   Event::After, "");
}

}  // namespace
}  // namespace tvopriv_action_quotaexceeded
