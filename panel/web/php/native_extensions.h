#pragma once
#include <web/php/extensions.h>
#include <web/php/writers.h>

/// The extensions of the system's PHP come as the system's packages. etc/templates/extensions.xml says which are
/// offered; tasks of the queue "phpqueue" install and remove them.
namespace tvopriv_php_native {

class NativeExtensions : public php::ExtensionReader {
 public:
  using ExtensionReader::ExtensionReader;

 private:
  void ReadExtensionList(const php::ConfExts& configured, const std::string& default_ini, const StringMap& subst,
                         php::Extensions& out) const override;
  void ReadProcessingStatus(php::Extensions& extensions) const override;
};

class NativeRootWriter : public php::CgiBasedRootWriter {
 public:
  using CgiBasedRootWriter::CgiBasedRootWriter;

  /// The task starts at the commit.
  void InstallExtension(const std::string& name, const php::ExtensionDesc& extension) override;
  /// All extensions of its package go. Post throws the error "php_ext_uninstall" when other packages need that.
  void UninstallExtension(const std::string& name, const php::ExtensionDesc& extension) override;

 private:
  void ProcessExtsOnPost(const php::CgiMainValues& main, const php::Extensions& known, const php::Extensions& enable,
                         const php::Extensions& disable) override;
  void onPost() override;

  php::Extensions to_install;
  php::Extensions to_remove;
};

}  // namespace tvopriv_php_native
