#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <memory>
#include <string>

namespace tvo_api {
class Session;
}

/// The settings and extensions of one version of PHP, for the server or for one user.
namespace php {

/// Where a value comes from.
enum class ValueState {
  Default = 0,      // nothing is set
  Set = 1,          // in a file that the panel manages
  NoValue = 2,      // PHP has none
  AdminValue = 3,   // fixed by the administrator
  DomainValue = 4,  // each site has its own
};

/// The state as pages name it; empty for an unknown one.
std::string ToSesValue(ValueState state);

struct ParamVal {
  void SetValue(const std::string& text) { *this = {text, ValueState::Set}; }
  void SetAdminValue(const std::string& text) { *this = {text, ValueState::AdminValue}; }
  void SetDomainValue() { *this = {"", ValueState::DomainValue}; }

  std::string value;
  ValueState state = ValueState::Default;
};

/// By mode: "cgi", "apache", "fpm".
using ParamValues = std::map<std::string, ParamVal>;

/// One directive of php.ini.
struct ParamDesc {
  std::string module;       // under whose heading PHP reports it
  std::string local_value;  // as PHP reports it
  ParamValues values;
};

struct ExtensionDesc {
  enum State {
    Compiled = 0,     // a part of the program
    Shipped = 1,      // a library that came with the version
    Uninstalled = 2,  // in a package that can be installed
    Installing = 3,   // its package is being installed or removed
    Installed = 4,
  };

  State state = Compiled;
  bool enabled = false;
  bool zend = false;           // loaded with "zend_extension"
  bool failed = false;         // the last work on its package did
  bool user_included = false;  // enabled by the user's own file
  std::string library;
  std::string package;
  std::string ini_file;  // where it is enabled, or is to be
};

/// By name.
using Params = std::map<std::string, ParamDesc>;
using Extensions = std::map<std::string, ExtensionDesc>;

class PHPConfReader {
 public:
  virtual ~PHPConfReader() = default;
  virtual void ListParams(Params& params) = 0;
  virtual ParamDesc GetParam(const std::string& name) = 0;
  /// Throws when PHP can't start with the files as they are.
  virtual void CheckParams() = 0;
  virtual void ListExtensions(Extensions& extensions) = 0;
  /// Forgets what it has read.
  virtual void DropCache() = 0;
  virtual void GetModes(StringSet& modes) = 0;
  /// Whether each mode has a php.ini of its own.
  virtual bool IsMultiMode() = 0;
};

/// Collects changes; only Post writes.
class PHPConfWriter {
 public:
  virtual ~PHPConfWriter() = default;
  virtual void SetParam(const std::string& name, const ParamValues& values) = 0;
  virtual void DropParam(const std::string& name) = 0;
  virtual void EnableExtension(const std::string& name, const ExtensionDesc& extension) = 0;
  virtual void DisableExtension(const std::string& name, const ExtensionDesc& extension) = 0;
  virtual void InstallExtension(const std::string& name, const ExtensionDesc& extension) = 0;
  virtual void UninstallExtension(const std::string& name, const ExtensionDesc& extension) = 0;
  virtual void Post() = 0;
};

/// A reader and a writer, as pages use them. What a missing one would do is left undone.
class PHPConfig {
 public:
  PHPConfig(std::shared_ptr<PHPConfReader> reader, std::shared_ptr<PHPConfWriter> writer);
  virtual ~PHPConfig() = default;

  /// Whether the request was answered elsewhere, so that the page has nothing left to do.
  virtual bool IsProxied(tvo_api::Session&) { return false; }

  virtual void ListParams(Params& params);
  virtual ParamDesc GetParam(const std::string& name);
  virtual void SetParam(const std::string& name, const ParamValues& values);
  virtual void DropParam(const std::string& name);
  virtual void CheckParams();

  virtual void ListExtensions(Extensions& extensions);
  /// These throw axo_err::Missed for an unknown name, and the error "php", "ext_state" for what the extension's state
  /// doesn't allow.
  virtual void EnableExtension(const std::string& name);
  virtual void DisableExtension(const std::string& name);
  virtual void InstallExtension(const std::string& name);
  virtual void UninstallExtension(const std::string& name);

  /// Writes all changes; what is read afterwards shows them.
  virtual void Post();

  virtual void GetModes(StringSet& modes);
  virtual bool IsMultiMode();

 private:
  ExtensionDesc FindExtension(const std::string& name);

  std::shared_ptr<PHPConfReader> reader_;
  std::shared_ptr<PHPConfWriter> writer_;
};

}  // namespace php
