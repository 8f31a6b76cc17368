/*
 * Defines the tables for sites and for what belongs to them: addresses, aliases, error pages,
 * redirects, protected folders and the users of those folders. The constructors bind the fields to
 * columns, then set indexes, defaults and the rights to read or write a field. References cascade
 * from the panel's user to the site, from there to its rows, and from a protected folder to its
 * users. RegisterTables makes all of them known to the database cache.
 */
#include <tvodb/tvodb.h>
#include <web/webdomain/tables.h>

namespace tvopriv_action_webdomain {
namespace {

using axo_db::IndexType;
using Fields = std::initializer_list<axo_db::Field*>;

constexpr auto Cascade = axo_db::ReferenceType::Cascade;

// Takes the default as text, also for a switch or a number. The fields can no longer be null.
void Default(const char* value, Fields fields) {
  for (const auto field : fields) {
    field->info().default_value = value;
    field->info().has_default = true;
    field->info().nullable = false;
  }
}

// Replaces the mask instead of adding to it; a field that isn't listed keeps the one it had.
void Readers(axo_access::AccessMask mask, Fields fields) {
  for (const auto field : fields) field->info().access_read = mask;
}

void Writers(axo_access::AccessMask mask, Fields fields) {
  for (const auto field : fields) field->info().access_write = mask;
}

}  // namespace

// The helpers called in the body work through pointers to fields, so they come after the
// initialisers have built them.
Domain::Domain()
    : IdTable("webdomain"),
      Name(this, "name"),
      DocRoot(this, "docroot", 255),
      Email(this, "email", 255),
      Charset(this, "charset", 16),
      DirIndex(this, "dirindex", 255),
      Secure(this, "secure"),
      SslPort(this, "ssl_port"),
      SslCert(this, "ssl_cert", 255),
      AutoSubdomain(this, "autosubdomain", 20),
      Php(this, "php"),
      PhpMode(this, "php_mode", 32),
      Cgi(this, "cgi"),
      CgiExt(this, "cgi_ext", 255),
      Active(this, "active"),
      IntSuspend(this, "int_suspend"),
      User(this, "users", "users", Cascade),
      DroppedDown(this, "dropped_down"),
      LogAccess(this, "log_access"),
      LogError(this, "log_error"),
      RotationPeriod(this, "rotation_period", 32),
      RotationSize(this, "rotation_size"),
      RotationCount(this, "rotation_count"),
      Analyzer(this, "analyzer", 32),
      AnalyzerPeriod(this, "analyzer_period", 32),
      AnalyzerLang(this, "analyzer_lang", 16),
      Foreground(this, "foreground"),
      RedirectHttp(this, "redirect_http"),
      PhpCgiVersion(this, "php_cgi_version", 32),
      Hsts(this, "hsts"),
      Ssi(this, "ssi"),
      SrvGzip(this, "srv_gzip"),
      GzipLevel(this, "gzip_level"),
      SrvCache(this, "srv_cache"),
      ExpirePeriod(this, "expire_period"),
      ExpireTimes(this, "expire_times", 255),
      DdosShield(this, "ddosshield"),
      NginxLimitRequest(this, "nginx_limitrequest"),
      NginxBurstRequest(this, "nginx_burstrequest"),
      ApacheUsed(this, "apache_used"),
      BaseDir(this, "basedir") {
  // A name belongs to one site in the whole panel, whoever owns it.
  AddIndex(IndexType::Unique, Name);
  Name.SetIndexIt();
  Email.SetGlobalSearchIndex();
  Default("on", {&Active, &Hsts, &Ssi, &BaseDir});
  Default("off", {&Analyzer});
  Default("native", {&PhpCgiVersion});
  // Neither is given out with the row. A function whose reply or hooks need them sets them itself,
  // as the suspension does with docroot and owner.
  Readers(axo_access::AccessNone, {&DocRoot, &User});
  Readers(axo_access::AccessAdmin, {&BaseDir});
  // Whose a site is, and what the panel has done with it, never comes from a request.
  Writers(axo_access::AccessNone,
          {FieldByName("name_idn"), &DocRoot, &User, &Active, &IntSuspend, &DroppedDown, &ApacheUsed});
  Writers(axo_access::AccessAdmin, {&BaseDir});
  Writers(axo_access::AccessSuper, {&Foreground});  // it answers at the panel's own addresses too
}

// A cursor without a row passes, as there is nothing to guard yet. Admin and higher levels pass
// for any site; the level User only for its own, so the user "12" passes for a site of 12 and not
// for one of 13. Other levels below Admin are refused even if the id fits.
bool Domain::CheckAccess(int level, const std::string& user_id) {
  if (Eof() || level >= axo_access::Admin) return true;
  return level == axo_access::User && User.AsString() == user_id;
}

IPAddr::IPAddr() : IdTable("webdomain_ipaddr"), Value(this, "value", 64), WebDomain(this, "webdomain", Cascade) {
  // Not unique, because several sites can share an address.
  AddIndex(IndexType::Plain, Value);
  Value.SetGlobalSearchIndex();
}

bool IPAddr::FindByIp(const std::string& ip) {
  // Compares the text, so the address has to be written as it is stored. The cursor then stands on
  // one matching row, though more may exist.
  return DbFind("value=?", ip);
}

Alias::Alias() : IdTable("webdomain_alias"), Name(this, "name"), WebDomain(this, "webdomain", Cascade) {
  // Unlike a site's name, an alias isn't kept unique by the table.
  AddIndex(IndexType::Plain, Name);
  Name.SetIndexIt();
  // The class has no member for this column, so it is reached by its name.
  Writers(axo_access::AccessNone, {FieldByName("name_idn")});
}

// Ids below 255 are passed over by drawing again: 254 is dropped, 255 is kept. The base comes
// first because it begins the new row.
void Alias::New() {
  constexpr int FirstId = 255;
  IdTable::New();
  while (int(Id) < FirstId) Id.Generate();
}

// No index keeps the codes of a site apart; a double one is refused by SiteList::Accept when the
// page is saved.
Error::Error()
    : IdTable("webdomain_error"), Code(this, "code"), Uri(this, "uri", 255), WebDomain(this, "webdomain", Cascade) {}

Redirect::Redirect()
    : IdTable("webdomain_redirect"),
      Status(this, "status"),
      Path(this, "path", 255),
      Url(this, "url", 255),
      WebDomain(this, "webdomain", Cascade) {}

AccessDir::AccessDir()
    : IdTable("webdomain_access_dir"), Path(this, "path", 255), WebDomain(this, "webdomain", Cascade) {
  // The same path can be protected in several sites, but only once in each.
  AddIndex(IndexType::Unique, WebDomain, Path);
}

AccessUsers::AccessUsers()
    : IdTable("webdomain_access_users"),
      Name(this, "name", 63),
      Dir(this, "webdomain_access_dir", Cascade),
      Passwd(this, "passwd", 128),
      PwHash(this, "pwhash", 128),
      Active(this, "active") {
  // A user name can occur in several folders, once in each, and with its own password there.
  AddIndex(IndexType::Unique, Dir, Name);
  Default("on", {&Active});
  Readers(axo_access::AccessNone, {&Passwd, &PwHash});
  // Passwd is missing here on purpose of the form: a request may bring a password, while the hash,
  // the folder and the state are set by the functions themselves.
  Writers(axo_access::AccessNone, {&Dir, &PwHash, &Active});
}

void RegisterTables() {
  const auto cache = tvo_db::GetCache();
  // A table is registered after the one it refers to: sites before their rows, folders before
  // their users.
  cache->Register<Domain>();
  cache->Register<IPAddr>();
  cache->Register<Alias>();
  cache->Register<Error>();
  cache->Register<Redirect>();
  cache->Register<AccessDir>();
  cache->Register<AccessUsers>();
}

}  // namespace tvopriv_action_webdomain
