#pragma once
#include <web/php/config.h>
#include <web/php/php.h>
#include <web/php/user_env.h>

#include <string>

/// The settings of a version that has a CGI program. That program tells which directives there are and what holds; the
/// files only tell what was set on purpose, and what the other modes have. Values from files keep their quotes.
namespace php {

/// For the server. `modes` has the php.ini of each mode.
class CgiBasedRootReader : public PHPConfReader {
 public:
  CgiBasedRootReader(const std::string& version, const StringMap& modes, bool multi_mode)
      : version_(version), modes_(modes), multi_mode_(multi_mode) {}

  void ListParams(Params& params) override;
  /// Throws axo_err::Missed.
  ParamDesc GetParam(const std::string& name) override;
  void CheckParams() override;
  void ListExtensions(Extensions& extensions) override;
  void DropCache() override;
  void GetModes(StringSet& modes) override;
  bool IsMultiMode() override { return multi_mode_; }

 private:
  std::string version_;
  StringMap modes_;
  bool multi_mode_;
};

/// For a user, in those of the version's modes to which he has the right; never the module of Apache. `fpm_conf` is the
/// php.ini of PHP-FPM, if that has one of its own. What he lacks of his files is made, as jobs.
class CgiBasedUserReader : public PHPConfReader {
 public:
  CgiBasedUserReader(const std::string& version, const StringSet& modes, const UserCursor& user,
                     const std::string& fpm_conf);

  void ListParams(Params& params) override;
  ParamDesc GetParam(const std::string& name) override;
  void CheckParams() override;
  void ListExtensions(Extensions& extensions) override;
  void DropCache() override;
  void GetModes(StringSet& modes) override { modes = modes_; }
  bool IsMultiMode() override { return true; }

 private:
  std::string version_;
  UserCursor user_;
  StringSet modes_;
  std::string fpm_conf_;
};

// -- These return a map of cache.h, which they fill when it is empty. It stays empty when PHP fails.

/// As PHP reports them to that owner.
Params& GetCgiParams(const std::string& version, const std::string& owner, const std::string& binary,
                     const std::string& ini);
Params& CheckAndFillRootParams(const std::string& version, const StringMap& modes);
Params& CheckAndFillUserParams(const UserCursor& user, const std::string& version, const StringSet& modes,
                               const std::string& fpm_conf);

/// Gives a directive its value for a mode: the one among the `directives` of that mode's files, or else that of "cgi".
void ConfParseParam(const StringMap& directives, const std::string& mode, const std::string& name, ParamDesc& param);
/// Marks what a user has set for "cgi"; without that mode, takes its values out.
void ParseDotIni(const PHPEnvParams& env, Params& params, const StringSet& modes);

}  // namespace php
