#pragma once
#include <memory>
#include <string>

/// Modules: every piece of the panel is an object whose constructor does all that it does at the start. It makes the
/// module's functions, events and checks, and registers its settings.
///
///   TVO_MODULE(help, "") {
///     new ActionHelp;
///   }
///
/// What a constructor makes belongs to the module: it goes with it, newest first, when the panel ends or when the load
/// that it belongs to fails.
namespace tvo_api {

class Module {
 public:
  /// The name must stay, as a literal does.
  explicit Module(const char* name) : name_(name) {}
  virtual ~Module();
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  std::string name() const { return name_; }

 private:
  const char* name_;
};

class BaseRegisterModule {
 public:
  using Factory = Module* (*)();
  /// The module is constructed once every word of `depend` is there: names of modules, and of the phases "axo:last",
  /// "axo:int_connection", "axo:finish", "axo:connection" and "axo:services", which come in this order.
  static void Register(const std::string& depend, Factory factory);
};

template <class T>
class RegisterModule : public BaseRegisterModule {
 public:
  explicit RegisterModule(const std::string& depend) { Register(depend, &Constructor); }
  static Module* Constructor() { return new T; }
};

/// Registers the module NAME, whose constructor's body follows.
#define TVO_MODULE(NAME, DEPEND)                                             \
  class __##NAME##Module : public tvo_api::Module {                          \
   public:                                                                   \
    __##NAME##Module();                                                      \
  };                                                                         \
  static tvo_api::RegisterModule<__##NAME##Module> __##NAME##Fabric{DEPEND}; \
  __##NAME##Module::__##NAME##Module() : tvo_api::Module(#NAME)

/// Opens lib/NAME.so and constructs its modules. When one of them fails, all that this load has made goes again, and
/// the answer is false. The library may export `extern "C" bool lib_init()` and refuse with false.
bool LoadModule(const std::string& name);

/// The start: constructs the modules of all libraries that are open or that the metadata name. What a module throws
/// here undoes everything and reaches the caller.
void InitCoreModules();
/// The end: takes all of it down.
void DeinitCoreModules();
/// Returns when the start is over.
void WaitInitComplete();
/// To be called now and then by work that keeps the start waiting for long.
void StartupProgress();

/// Keeps an object until the panel ends, or until the load that it belongs to has failed.
void _RegisterComponent(const std::shared_ptr<void>& component);

/// A member of an object made with `new` in a module's constructor: it deletes the object with the module, unless the
/// object went before.
class ModuleGuard {
 public:
  ModuleGuard() = default;
  template <class T>
  explicit ModuleGuard(T* object) {
    auto cell = std::make_unique<std::unique_ptr<T>>();
    auto slot = cell.get();
    _RegisterComponent(std::shared_ptr<void>(std::move(cell)));
    slot->reset(object);
    cell_ = slot;
    deleter_ = &Deleter<T>;
  }
  ~ModuleGuard() {
    if (cell_) deleter_(cell_);
  }
  ModuleGuard(ModuleGuard&& other) noexcept : deleter_(other.deleter_), cell_(other.cell_) { other.cell_ = nullptr; }
  ModuleGuard& operator=(ModuleGuard&& other) noexcept {
    std::swap(deleter_, other.deleter_);
    std::swap(cell_, other.cell_);
    return *this;
  }

 private:
  template <class T>
  static void Deleter(void* cell) {
    (void)static_cast<std::unique_ptr<T>*>(cell)->release();
  }

  void (*deleter_)(void*) = nullptr;
  void* cell_ = nullptr;
};

}  // namespace tvo_api
