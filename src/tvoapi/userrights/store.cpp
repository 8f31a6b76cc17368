#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>
#include <tvoapi/glance.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/stddb.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>

#include <algorithm>
#include <atomic>
#include <ctime>

namespace tvo_api::userrights {

axo_log::Module logger("rights", "core");

namespace {

constexpr std::time_t KeepIdle = 900;  // seconds

/// What was made of a file, and the content that it was made of.
template <class T>
struct Known {
  explicit Known(const ConfRef& file) : file(file) {}
  const ConfRef file;
  std::shared_ptr<const void> content;
  std::shared_ptr<const T> value;
  std::atomic<std::time_t> used{0};
};

bool IsSet(const dd::Field& field) {
  return !field.Str().empty();
}

int Bits(const user_cf::ColumnFieldRights& field) {
  return (IsSet(field.CanRead) ? AccessRead : 0) | (IsSet(field.CanWrite) ? AccessWrite : 0) |
         (IsSet(field.CanCreate) ? AccessCreate : 0);
}

std::shared_ptr<const Subject> ReadSubject(const ConfRef& file) {
  auto subject = std::make_shared<Subject>();
  const auto params = file.Get<user_cf::Params>();
  subject->allow = !params->Find("Policy") || params->value.Str() != "DefaultDeny";
  const auto rights = file.Get<user_cf::TableRights>();
  for (rights->First(); !rights->Eof(); rights->Next()) {
    const auto [function, is_new] = subject->functions.try_emplace(rights->Name.Str());
    if (!is_new) continue;  // the first one is the one that is found and changed
    function->second.disabled = IsSet(rights->Disabled);
    function->second.inherits = !IsSet(rights->NoInherit);
    auto& columns = rights->columns;
    for (columns.First(); !columns.Eof(); columns.Next())
      function->second.fields.emplace_back(columns.Name.Str(), Bits(columns));
  }
  const auto filters = file.Get<user_cf::HardTableFilter>();
  for (filters->First(); !filters->Eof(); filters->Next()) {
    auto& filter = subject->filters[filters->name.Str()];
    filter.data = filters->Data.Str();
    auto& conditions = filters->conditions;
    for (conditions.First(); !conditions.Eof(); conditions.Next())
      filter.fields.emplace_back(conditions.name.Str(), conditions.value.Str());
  }
  return subject;
}

std::shared_ptr<const Groups> ReadGroups(const ConfRef& file) {
  auto groups = std::make_shared<Groups>();
  const auto records = file.Get<axo_cf::Group>();
  for (records->First(); !records->Eof(); records->Next()) {
    Group& group = groups->emplace_back();
    group.id = records->id.Str();
    group.name = records->Name.Str();
    group.owner = records->Owner.Str();
    group.level = static_cast<int>(str::Int(records->Level.Str()));
    group.by_default = IsSet(records->Default);
    auto& members = records->members;
    for (members.First(); !members.Eof(); members.Next()) group.members.insert(members.name.Str());
  }
  return groups;
}

/// Whether the owner of a group may decide about a user. The answer holds as long as nothing is written to the
/// database, where users stand.
bool Owns(const std::string& owner, const std::string& user) {
  static axo_thread::RwLock lock;
  static std::map<std::pair<std::string, std::string>, bool> known;
  static int commit = 0;
  const int now = GetDb()->LastCommit();
  {
    const axo_thread::LockRead reading(lock);
    const auto answer = known.find({owner, user});
    if (commit == now && answer != known.end()) return answer->second;
  }
  bool owns = false;
  try {
    const auto connection = InternalConnection("", "");
    owns = IsOwner(AuthenByName(*connection, owner), user);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The groups of '%s' don't count: %s", owner.c_str(), error.what());
  }
  const axo_thread::LockWrite writing(lock);
  if (commit != now) known.clear();
  commit = now;
  return known[{owner, user}] = owns;
}

}  // namespace

bool Group::Applies(const std::string& user, int user_level) const {
  if (!by_default) return members.contains(user);
  return level == user_level && (owner.empty() || Owns(owner, user));
}

namespace {

std::shared_ptr<const Subject> LookAtSubject(const std::string& name) {
  static axo_thread::RwLock lock;
  static std::map<std::string, Known<Subject>> known;
  {
    const axo_thread::LockRead reading(lock);
    const auto subject = known.find(name);
    if (subject != known.end() && subject->second.content == subject->second.file.Content()) {
      subject->second.used = std::time(nullptr);
      return subject->second.value;
    }
  }
  const ConfRef file = user_cf::UserConf::ByUser(name);
  const auto content = file.Content();
  const auto value = ReadSubject(file);
  const axo_thread::LockWrite writing(lock);
  const std::time_t now = std::time(nullptr);
  auto& entry = known.try_emplace(name, file).first->second;
  entry.content = content;
  entry.value = value;
  entry.used = now;
  std::erase_if(known, [now](const auto& item) { return now - item.second.used > KeepIdle; });
  return value;
}

std::shared_ptr<const Groups> LookAtGroups() {
  static axo_thread::RwLock lock;
  static Known<Groups> known(axo_cf::Main());
  const auto content = known.file.Content();
  {
    const axo_thread::LockRead reading(lock);
    if (known.content == content) return known.value;
  }
  const auto value = ReadGroups(known.file);
  const axo_thread::LockWrite writing(lock);
  known.content = content;
  return known.value = value;
}

std::shared_ptr<const StringVector> FindGroupsOf(const std::string& user, int level) {
  auto subjects = std::make_shared<StringVector>();
  const auto groups = GetGroups();
  for (const auto& group : *groups)
    if (group.Applies(user, level)) subjects->push_back(group.subject());
  return subjects;
}

/// What a thread has found at its last glance.
struct Seen {
  std::uint64_t glance = 0;
  std::map<std::string, std::shared_ptr<const Subject>> subjects;
  std::shared_ptr<const Groups> groups;
  std::map<std::pair<std::string, int>, std::shared_ptr<const StringVector>> groups_of;

  /// Whether anything that is here still holds.
  bool IsGood() {
    const auto now = Glance::Now();
    if (now == 0) return false;
    if (now != glance) *this = {.glance = now};
    return true;
  }
};
thread_local Seen seen;

}  // namespace

std::shared_ptr<const Subject> GetSubject(const std::string& name) {
  if (!seen.IsGood()) return LookAtSubject(name);
  auto& subject = seen.subjects[name];
  if (!subject) subject = LookAtSubject(name);
  return subject;
}

std::shared_ptr<const Groups> GetGroups() {
  if (!seen.IsGood()) return LookAtGroups();
  if (!seen.groups) seen.groups = LookAtGroups();
  return seen.groups;
}

std::shared_ptr<const StringVector> GetGroupsOf(const std::string& user, int level) {
  if (!seen.IsGood()) return FindGroupsOf(user, level);
  const auto known = seen.groups_of.find({user, level});
  if (known != seen.groups_of.end()) return known->second;
  // It may call functions, which look at files themselves.
  const auto groups = FindGroupsOf(user, level);
  return seen.groups_of[{user, level}] = groups;
}

namespace {

// A group for all whom its owner looks after reaches no administrator. To ask who that is would lead back here.
template <class Test>
bool AnySubjectOf(const std::string& admin, int level, Test test) {
  const auto groups = GetGroups();
  return test(*GetSubject(admin)) || std::any_of(groups->begin(), groups->end(), [&](const Group& group) {
           const bool reaches = !group.by_default || group.owner.empty();
           return reaches && group.Applies(admin, level) && test(*GetSubject(group.subject()));
         });
}

}  // namespace

bool IsLimited(const std::string& admin, int level) {
  return AnySubjectOf(admin, level, [](const Subject& subject) {
    return !subject.allow || !subject.filters.empty() ||
           std::any_of(subject.functions.begin(), subject.functions.end(), [&](const auto& rule) {
             const auto& fields = rule.second.fields;
             return !subject.Grants(rule.second) || std::any_of(fields.begin(), fields.end(), [](const auto& field) {
               return (field.second & All) != All;
             });
           });
  });
}

bool HasFilters(const std::string& admin, int level) {
  return AnySubjectOf(admin, level, [](const Subject& subject) { return !subject.filters.empty(); });
}

}  // namespace tvo_api::userrights
