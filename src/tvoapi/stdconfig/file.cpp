/*
 * Describes the panel's main settings file to the cached configuration, and finds things in it.
 * AxoConf registers the kinds of records, Group adds its own rules for names and descriptions, and
 * TopParams keeps the set of known parameter names, shared by all threads behind a lock. Main and
 * Others give the main file and those of the conf.d folder, from which the lookups at the end
 * read.
 */
#include <libaxo/axolog.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/tvoapi.h>

namespace axo_cf {
namespace {

axo_log::Module logger("config", "core");

struct KnownNames {
  axo_thread::RwLock lock;
  StringSet names{"DefaultTheme",
                  "DefaultLang",
                  "DefaultButtonView",
                  "PWGenLen",
                  "AuthenLifeTime",
                  "AuthenLongLifeTime",
                  "PWGenCharacters",
                  "LoginFlash",
                  "Mirror",
                  "Release",
                  "MaxMem",
                  "StartPage",
                  "DefaultInterface",
                  "InternalAdminName",
                  "Priority",
                  "ConfCacheSize",
                  "ForwardedSecret",
                  "LastLogin",
                  "PWStrength",
                  "DefaultHintView",
                  "LongRequest",
                  "DefaultAccessIp",
                  "ConnectionLimit",
                  "MaxUsageTime"};
};

KnownNames& Known() {
  // Never deleted, so the names can be used while static objects are being built or destroyed.
  static auto& known = *new KnownNames;
  return known;
}

}  // namespace

namespace TopParams {

bool Has(const std::string& name) {
  const axo_thread::LockRead lock(Known().lock);
  return Known().names.contains(name);
}

void Add(const std::string& name) {
  {
    const axo_thread::LockWrite lock(Known().lock);
    // A name that is known already changes nothing, so Changed() is not called for it.
    if (!Known().names.insert(name).second) return;
  }
  // Called after the block has released the write lock, so nothing it leads to can meet that lock
  // still held by this thread.
  AxoConf::Instance().Changed();
}

StringSet All() {
  const axo_thread::LockRead lock(Known().lock);
  return Known().names;
}

}  // namespace TopParams

// Parameters come last, so that none can take the name of another kind of line.
AxoConf::AxoConf() : AxoCachedConfig({.quotes = "\"", .comments = {{"/*", "*/"}}}) {
  Add<ExtAction>();
  Add<Path>();
  Add<Option>();
  Add<Group>();
  Add<AxoList>();
  Add<GroupRights>();
  Add<Params>();
}

// Groups.

bool Group::CheckName(std::string& name) {
  return name.find('/') == std::string::npos;
}

bool Group::CheckDesc(std::string& desc) {
  str::inpl::Trim(desc);
  return true;
}

bool Group::ParseField(Cf& cf) const {
  // A description is closed by a line of its own, EndDesc, which FieldSuffix writes after it. The
  // two must name the same word, or a written description can't be read back.
  return cf.token() == Desc.name() ? cf.CacheLine("EndDesc") : BlockDataSet::ParseField(cf);
}

std::string Group::NewRecordTemplate() const {
  return "Group __id__ {\n\tName \"__Name__\"\n}\n";
}

std::string Group::FieldSuffix(const std::string& name) const {
  return name == Desc.name() ? "\n\tEndDesc\n" : "\n";
}

// Files.

ConfRef Main() {
  return AxoConf::Config("etc/" + tvo_api::GetAxoName() + ".conf", true);
}

std::vector<ConfRef> Others() {
  std::vector<ConfRef> files;
  // A panel without this folder is fine: the list is then empty.
  for (axo_file::Dir dir("etc/" + tvo_api::GetAxoName() + ".conf.d", axo_file::IgnoreMissed); dir.Read();) {
    if (!dir.HasExt(".conf")) continue;
    if (dir.Info(axo_file::IgnoreMissed).IsFile()) {
      files.push_back(AxoConf::Config(dir.FullName(), true));  // it may go at any moment
    } else {
      AXO_LOG(logger, WARNING, "Bad config file '%s'", dir.FullName().c_str());
    }
  }
  return files;
}

Cursor<GroupRights> GetCursorByUsrName(const std::string& user, bool& found) {
  // The first record that has the user wins, and the cursor stays on it. When found is false the
  // cursor is past the last record, so its fields must not be read.
  auto rights = Main().Get<GroupRights>();
  for (rights->First(); !rights->Eof(); rights->Next()) {
    found = rights->users.Find(user);
    if (found) return rights;
  }
  found = false;
  return rights;
}

}  // namespace axo_cf

namespace tvo_api {

std::string ExtAction(const std::string& name) {
  auto files = axo_cf::Others();
  // The main file comes first, so its entry wins over one of the same name in conf.d.
  files.insert(files.begin(), axo_cf::Main());
  for (const auto& file : files) {
    const auto actions = file.Get<axo_cf::ExtAction>();
    if (actions->Find(name)) return actions->url.Str();
  }
  return {};
}

}  // namespace tvo_api
