#include <dlfcn.h>
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <libaxo/db/cache.h>
#include <link.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/module.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/usagestat.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <list>
#include <map>
#include <set>
#include <vector>

namespace tvo_api {
namespace {

axo_log::Module logger("core", "core");

struct LibDesc {
  explicit LibDesc(void* opened) : handle(opened) {}
  LibDesc(const LibDesc&) = delete;
  ~LibDesc() { dlclose(handle); }

  void* handle;
};

struct Fabric {
  BaseRegisterModule::Factory factory;  // none: a load begins here
  std::string depend;
};

/// All modules of the process, and what they have made. It is never destroyed: objects that outlive everything else may
/// still ask for it.
class ModulePrivate {
 public:
  static ModulePrivate& Get() {
    static auto instance = new ModulePrivate;
    return *instance;
  }

  std::set<std::string> loaded;
  std::set<std::string> failed;
  std::list<Fabric> fabrics;  // newest first
  std::map<std::string, Module*> modules;

  bool Load(const std::string& name);
  void Start();
  void Stop(bool close_libraries);
  void Wait();
  void AddComponent(const std::shared_ptr<void>& component);
  void Progress();

 private:
  void InitModules();
  void ReportSkipped() const;
  void Construct(std::list<Fabric>::iterator fabric);
  void Phase(const char* name);
  void Finish();
  void Count();
  void Watch();
  void* Open(const std::string& name);
  void* CheckLibLinks(const std::string& path);
  void DropLoad(size_t components);

  axo_thread::Mutex mutex_;
  axo_thread::Condition completed_;
  bool complete_ = false;
  std::vector<std::shared_ptr<void>> components_;  // oldest first
  std::vector<std::shared_ptr<LibDesc>> libraries_;
  int progress_ = 0;
  axo_thread::SafeLock lock_;  // guards the components and the progress
  axo_thread::Handle watchdog_;
  std::map<std::string, std::uint64_t> linked_;
};

// ---- The progress of a long start

// Each step takes the number to the next hundred; between steps it grows slowly and never gets there.
void ModulePrivate::Count() {
  if (!progress_) watchdog_ = axo_thread::Handle([this] { Watch(); });
  progress_ = progress_ / 100 * 100 + 100;
}

void ModulePrivate::Progress() {
  axo_thread::SafeSection section(lock_);
  Count();
}

void ModulePrivate::Watch() {
  const std::string path = "tmp/" + GetAxoName() + ".startup";
  while (true) {
    axo_proc::Sleep(100);
    {
      mutex_.Lock();
      const bool complete = complete_;
      mutex_.Unlock();
      if (complete) break;
    }
    int progress;
    {
      axo_thread::SafeSection section(lock_);
      if (++progress_ % 100 == 0) {
        AXO_LOG(logger, WARNING, "%s",
                "Current init operation is too slow. If it is good, you should add StartupProgress calls");
        progress_ -= 100;
      }
      progress = progress_;
    }
    axo_file::Write(path, str::Str(progress));
  }
  axo_file::RemoveFile(path);
}

// ---- Components

void ModulePrivate::AddComponent(const std::shared_ptr<void>& component) {
  size_t total;
  {
    axo_thread::SafeSection section(lock_);
    components_.push_back(component);
    total = components_.size();
    Count();
  }
  AXO_DEBUG(logger, "Add component %p / total %d", component.get(), static_cast<int>(total));
}

// Newest first, so that nothing outlives what it was built on.
void ModulePrivate::DropLoad(size_t components) {
  AXO_LOG(logger, TRACE, "%s %p", "DropComponents", components ? components_[components - 1].get() : nullptr);
  while (components_.size() > components) {
    AXO_DEBUG(logger, "drop %p", components_.back().get());
    auto component = std::move(components_.back());
    components_.pop_back();
  }
  while (fabrics.front().factory) {
    AXO_DEBUG(logger, "drop fabric %p", reinterpret_cast<void*>(fabrics.front().factory));
    fabrics.pop_front();
  }
  fabrics.pop_front();
  AXO_LOG(logger, TRACE, "%s finished", "DropComponents");
}

// ---- Construction

void ModulePrivate::Construct(std::list<Fabric>::iterator fabric) {
  const Fabric taken = *fabric;
  fabrics.erase(fabric);
  std::shared_ptr<Module> module(taken.factory());
  const std::string name = module->name();
  AXO_DEBUG(logger, "Load '%s'. depend = '%s'", name.c_str(), taken.depend.c_str());
  AddComponent(module);
  modules.emplace(name, module.get());
}

void ModulePrivate::InitModules() {
  const auto ready = [this](const Fabric& fabric) {
    if (!fabric.factory) return false;
    StringVector words;
    std::string text = fabric.depend;
    while (!(text = str::Trim(text)).empty()) words.push_back(str::GetWord(text));
    if (std::all_of(words.begin(), words.end(), [this](auto& word) { return modules.contains(word); })) return true;
    AXO_DEBUG(logger, "Skip. depend = '%s'", fabric.depend.c_str());
    return false;
  };
  // A constructor may load further libraries, so after each one the list is a new one.
  for (auto next = fabrics.end(); (next = std::find_if(fabrics.begin(), fabrics.end(), ready)) != fabrics.end();)
    Construct(next);
}

// Only when the start is over: until then a module may be waiting for a later phase. No warning: it is the usual
// lot of those whose software is not installed, and a module that fails has said so itself.
void ModulePrivate::ReportSkipped() const {
  const auto skipped = std::count_if(fabrics.begin(), fabrics.end(), [](auto& fabric) { return fabric.factory; });
  if (skipped) AXO_LOG(logger, INFO, "%d modules were skipped due dependences", static_cast<int>(skipped));
  for (const auto& fabric : fabrics)
    if (fabric.factory) AXO_LOG(logger, EXTINFO, "A module waits for '%s'", fabric.depend.c_str());
}

// ---- Libraries

// Two copies of one library in a process corrupt each other's data: better not to start at all.
void* ModulePrivate::CheckLibLinks(const std::string& path) {
  if (linked_.empty() && !path.empty())
    if (void* self = CheckLibLinks({})) dlclose(self);
  void* handle = dlopen(path.empty() ? nullptr : path.c_str(), RTLD_NOW | RTLD_GLOBAL);
  if (!handle) return nullptr;
  link_map* object = nullptr;
  if (dlinfo(handle, RTLD_DI_LINKMAP, &object)) {
    AXO_LOG(logger, FATAL, "Failed to get library (%s) linkmap", path.c_str());
    _exit(1);
  }
  for (; object; object = object->l_next) {
    const std::string file = object->l_name;
    const axo_file::Info info(file, axo_file::IgnoreMissed);
    if (info.IsMissed() || !info.IsFile()) continue;
    std::string name = axo_file::Name(file);
    str::RGetWord(name, std::string(".so"));
    if (name == "libkrb5") continue;
    const auto [known, added] = linked_.try_emplace(name, info.Inode());
    if (!added && known->second != info.Inode()) {
      AXO_LOG(logger, FATAL, "Library %s linked to %s conflicting with already loaded one", name.c_str(), file.c_str());
      _exit(1);
    }
    if (!added) AXO_LOG(logger, EXT, "Linked to %s", file.c_str());
  }
  return handle;
}

void* ModulePrivate::Open(const std::string& name) {
  const std::string path = "lib/" + name + ".so";
  if (void* handle = CheckLibLinks(path)) return handle;
  AXO_LOG(logger, ERROR, "Failed to open lib/%s.so. Error: %s", name.c_str(), dlerror());

  // In a development tree a missing library is built, once an hour at most.
  const std::string makefile = axo_file::ConcatPath("src", name, "Makefile");
  const std::string stamp = makefile + ".last";
  const auto age = [&] { return time(nullptr) - axo_file::Info(stamp).Time(); };
  if (!axo_file::Exists(makefile) || (axo_file::Exists(stamp) && age() <= 3600)) return nullptr;
  AXO_LOG(logger, INFO, "Try to build library '%s'", name.c_str());
  axo_file::Write(stamp, axo_date::DateTime().AsDateTime());
  axo_proc::Execute make({"make", "install-only", "-C", axo_file::SplitPath(makefile).first}, 0);
  return make.Result() == 0 ? CheckLibLinks(path) : nullptr;
}

bool ModulePrivate::Load(const std::string& name) {
  AXO_LOG(logger, INFO, "Load module '%s'", name.c_str());
  if (stat::IsAgree()) stat::AddInfo("Load module " + name);
  const auto marker = fabrics.insert(fabrics.begin(), Fabric{nullptr, {}});
  const size_t components = components_.size();
  try {
    void* handle = Open(name);
    if (!handle) {
      fabrics.erase(marker);
      return false;
    }
    const auto entry = reinterpret_cast<bool (*)()>(dlsym(handle, "lib_init"));
    AXO_DEBUG(logger, "Before module init %p", reinterpret_cast<void*>(entry));
    auto library = std::make_shared<LibDesc>(handle);
    // The list keeps it open until the very end: objects made by its code may live longer than this load.
    libraries_.push_back(library);
    AddComponent(library);
    if (entry && !entry()) {
      AXO_LOG(logger, EXTINFO, "Library '%s' entry point function returns false", name.c_str());
      DropLoad(components);
      return false;
    }
    InitModules();
    AXO_DEBUG(logger, "%s", "After module init");
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Module '%s' was not loaded due errors. %s", name.c_str(), e.what());
    DropLoad(components);
    failed.insert(name);
    return false;
  } catch (...) {
    DropLoad(components);
    throw;
  }
  loaded.insert(name);
  AXO_LOG(logger, EXTINFO, "Module '%s' loaded", name.c_str());
  fabrics.erase(marker);
  return true;
}

// ---- Start and end

void ModulePrivate::Phase(const char* name) {
  if (modules.emplace(name, nullptr).second) {
    AXO_LOG(logger, EXTINFO, "Dummy module '%s' registered", name);
  } else {
    AXO_LOG(logger, WARNING, "Module '%s' already registered", name);
  }
  InitModules();
}

void ModulePrivate::Start() {
  try {
    EndUnfinishedJobs();
    InitModules();
    for (const auto& library : GetMetadata("library").GetNodes("/axodata/library[@name]"))
      Load(library.GetProp("name"));
    Phase("axo:last");
    axo_db::CommitDatabases();
    axo_job::Commit();
    Phase("axo:int_connection");
    Phase("axo:finish");
    RepairUnfinished();
    Phase("axo:connection");
    Phase("axo:services");
    ReportSkipped();
    axo_db::CommitDatabases();
    axo_job::Commit();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "CORE module was not loaded due errors: %s", e.what());
    axo_job::Rollback();
    Stop(false);
    throw;
  } catch (...) {
    AXO_LOG(logger, WARNING, "%s", "CORE module was not loaded due errors");
    axo_job::Rollback();
    Stop(false);
    throw;
  }
  Finish();
}

void ModulePrivate::Finish() {
  mutex_.Lock();
  complete_ = true;
  mutex_.Unlock();
  completed_.NotifyAll();
}

void ModulePrivate::Wait() {
  mutex_.Lock();
  while (!complete_) completed_.Wait(mutex_);
  mutex_.Unlock();
}

void ModulePrivate::Stop(bool close_libraries) {
  Finish();
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  while (!components_.empty()) {
    AXO_DEBUG(logger, "Drop component %p / left %d", components_.back().get(), static_cast<int>(components_.size()));
    auto component = std::move(components_.back());
    components_.pop_back();
  }
  AXO_DEBUG(logger, "Drop %d fabrics", static_cast<int>(fabrics.size()));
  fabrics.clear();
  if (watchdog_.joinable()) watchdog_.join();
  while (close_libraries && !libraries_.empty()) libraries_.pop_back();
}

// ---- What was loaded, as lists

class ActionNames : public ListAction {
 public:
  ActionNames(const char* name, const std::set<std::string>& names) : ListAction(name, 0x40000000), names_(names) {}

  void List(Session& ses) const override {
    for (const auto& name : names_) {
      ses.NewElem();
      ses.AddChildNode("module", name);
    }
  }

 private:
  const std::set<std::string>& names_;
};

TVO_MODULE(modules, "") {
  new ActionNames("modulesloaded", ModulePrivate::Get().loaded);
  new ActionNames("modulesfailed", ModulePrivate::Get().failed);
}

}  // namespace

Module::~Module() {
  AXO_LOG(logger, EXTINFO, "Module '%s' was unloaded", name_);
  ModulePrivate::Get().modules.erase(name_);
}

void BaseRegisterModule::Register(const std::string& depend, Factory factory) {
  ModulePrivate::Get().fabrics.push_front({factory, depend});
}

bool LoadModule(const std::string& name) {
  return ModulePrivate::Get().Load(name);
}

void InitCoreModules() {
  ModulePrivate::Get().Start();
}

void DeinitCoreModules() {
  ModulePrivate::Get().Stop(true);
}

void WaitInitComplete() {
  ModulePrivate::Get().Wait();
}

void StartupProgress() {
  ModulePrivate::Get().Progress();
}

void _RegisterComponent(const std::shared_ptr<void>& component) {
  ModulePrivate::Get().AddComponent(component);
}

}  // namespace tvo_api
