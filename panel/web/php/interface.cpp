/*
 * Starts the PHP module of the panel and keeps the table of directives that users may change. The
 * table is registered first, because the steps that fill it go through the same cache: directives
 * from an older database come before the usual ones, which are added only to an empty table. The
 * pages come after that. The functions at the end hold the rules for access and version keys that
 * the pages share, and the way in and out of the table.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/db/connection.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/action_phpconf.h>
#include <web/php/ini.h>
#include <web/php/interface.h>
#include <web/php/log.h>
#include <web/php/php.h>
#include <web/php/user_forms.h>

namespace tvopriv_action_php {
namespace {

using php::logger;

/// Earlier panels kept the users' directives in a database of their own.
void FixPhpParamLocation() {
  const tvo_api::Fix fix("fix_27814_change_phpparam_db", true);
  axo_db::ConnectionParams old;
  old.type = "sqlite";
  old.db = "var/phpparam.db";
  // The file is looked for before the connection is made, since SQLite by default creates a
  // database that is missing.
  if (!fix || !axo_file::Exists(old.db)) return;
  try {
    const auto connection = axo_db::Connect(old);
    // Names that were added before an error stay; AddToRecommend skips those that the table has
    // already.
    for (const auto row = connection->Query("SELECT name FROM user_param ORDER BY name"); !row->Eof(); row->Next())
      php::AddToRecommend(row->AsString(0));
  } catch (const axo_err::Error&) {  // the administrator can choose them again
  }
}

/// What users may change on a new server.
void OpenUsualDirectives() {
  const tvo_api::Fix fix("php_usual_directives", true);
  if (!fix) return;
  StringSet open;
  php::GetRecommend(open);
  // An open directive is a choice that somebody has made, perhaps one just brought over by
  // FixPhpParamLocation, so the list below isn't mixed into it.
  if (!open.empty()) return;
  for (const char* name : {"date.timezone",
                           "max_execution_time",
                           "post_max_size",
                           "upload_max_filesize",
                           "memory_limit",
                           "register_globals",
                           "display_errors",
                           "log_errors",
                           "error_reporting",
                           "max_input_vars",
                           "max_input_time",
                           "short_open_tag",
                           "default_charset",
                           "session.auto_start",
                           "session.cookie_httponly",
                           "session.cookie_lifetime",
                           "session.cookie_samesite",
                           "session.cookie_secure",
                           "session.gc_maxlifetime",
                           "session.name",
                           "session.use_strict_mode",
                           "mbstring.detect_order",
                           "mbstring.encoding_translation",
                           "mbstring.language"})
    php::AddToRecommend(name);
}

void AddSoToExtensions(const std::string& file) {
  const auto line = misc_cf::INIFile::Get<misc_cf::MultiOption>(file, false);
  for (line->First(); !line->Eof(); line->Next()) {
    // "extension = curl" becomes "extension = curl.so". A line that has the ending is passed over,
    // so another run doesn't add it twice.
    if (!php::IsExtensionLine(line->name.Str()) || line->value.Str().ends_with(".so")) continue;
    line->value.Set(line->value.Str() + ".so");
    line->Post();
  }
}

/// Red Hat 8 names the libraries without their ending.
void ConvertSOExtensions() {
  // No Fix guards this, unlike the two steps above: it runs whenever the module is set up with its
  // pages.
  if (!axo_env::IsRedHatFamily(axo_env::GetOsType()) || !axo_env::GetOsVersion().starts_with("8")) return;
  StringSet files;
  try {
    php::GetIniFiles(php::GetConfdPathByIni(axo_cf::GetPath("php_ini"), "php.d"), files);
  } catch (const std::exception& error) {
    // The set may be empty now, and then the loop below has nothing to do.
    AXO_LOG(logger, WARNING, "Cannot convert php ini files. What: %s", error.what());
  }
  for (const auto& file : files) {
    // Each file has its own try, so that one which can't be changed holds up neither the others
    // nor the start of the module.
    try {
      AddSoToExtensions(file);
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "Cannot convert php ini file: %s. What: %s", file.c_str(), error.what());
    }
  }
}

TVO_MODULE(php_interface, "php tvodb") {
  tvo_db::GetCache()->Register<PHPUserVar>();
  FixPhpParamLocation();
  for (const char* form : {"user.edit", "preset.edit"}) new PhpFormEvent(form);
  new UserListEvent;
  // Without this feature the user's forms and list still get their events, but the pages for PHP
  // are not made.
  if (!tvo_api::HasFeature("php_load")) return;
  ConvertSOExtensions();
  OpenUsualDirectives();
  MakeVersionsPage();
  new ActionPHPConf;
  MakeExtensionsPage();
  new CheckBadSymbol;
  new EventChangeTimeZone;
}

}  // namespace

PHPUserVar::PHPUserVar() : CustomTable("phpparam_available"), Name(this, "name", 255) {
  // As the primary key a name can stand in the table only once. Its 255 characters are also the
  // limit in CheckDirectiveName.
  Name.info().primary = true;
  Name.info().nullable = false;
}

bool UserHasPhp(const std::string& id) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>(id);
  return php::UserHasCgiRights(user) || php::UserHasFpmRights(user) || php::UserHasLsApiRights(user);
}

bool DefaultCheckAccess(const tvo_api::Authen& auth) {
  // The user's rights are looked up only at exactly the level User; a level between that and
  // Admin, or below User, is refused.
  return auth.level() >= axo_access::Admin || (auth.level() == axo_access::User && UserHasPhp(auth.ext("id")));
}

std::string NormalizeVersionId(std::string version) {
  // An unknown key comes back as it is; GetCgiMainValues is what throws for it.
  return version.empty() ? php::Native : std::move(version);
}

}  // namespace tvopriv_action_php

namespace php {

void AddToRecommend(const std::string& name) {
  const auto row = tvo_db::GetCache()->Get<tvopriv_action_php::PHPUserVar>();
  // Makes a repeated call harmless: a second row would clash with the primary key.
  if (row->Find(name)) return;
  row->New();
  row->Name = name;
  row->Post();
}

// Adds to what the set holds already, so a caller who wants the table alone starts with an empty
// one.
void GetRecommend(StringSet& names) {
  for (const auto row = tvo_db::GetCache()->Query("SELECT name FROM phpparam_available"); !row->Eof(); row->Next())
    names.insert(row->AsString(0));
}

}  // namespace php
