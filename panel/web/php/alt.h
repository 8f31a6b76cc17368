#pragma once
#include <web/php/extensions.h>
#include <web/php/writers.h>

#include <string>

/// Further versions of PHP: the packages "tvo-phpNN" that "Software" knows as the features "altphpNN". Each has a
/// folder of its own, with bin/php-cgi and etc/php.ini. Beside that file mods-available has an .ini file for each
/// extension, and php.d a link to each that is switched on.
namespace tvopriv_php_alt {

/// "7.4.33"; the program is asked once. Throws the error "execute" when it doesn't run.
std::string GetAltPHPVersion(const std::string& program);

/// The key of the version that a feature stands for; empty when the server has none such.
std::string FeatureToVersion(std::string feature);

/// For the module's constructor: "Software" doesn't take away a version that is in use, nor the Apache that runs one.
void MakeFeatureChecks();

class AltExtensions : public php::ExtensionReader {
 public:
  using ExtensionReader::ExtensionReader;

 private:
  void ReadExtensionList(const php::ConfExts& configured, const std::string& default_ini, const StringMap& subst,
                         php::Extensions& out) const override;
  static void ReadFile(const std::string& file, const StringMap& subst, php::Extensions& out);
};

class AltRootWriter : public php::CgiBasedRootWriter {
 public:
  using CgiBasedRootWriter::CgiBasedRootWriter;

 private:
  void ProcessExtsOnPost(const php::CgiMainValues& main, const php::Extensions& known, const php::Extensions& enable,
                         const php::Extensions& disable) override;
};

}  // namespace tvopriv_php_alt
