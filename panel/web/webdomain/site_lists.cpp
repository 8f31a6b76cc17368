#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvodb/tvodb.h>
#include <web/bulk_change.h>
#include <web/web_misc.h>
#include <web/web_server.h>
#include <web/webdomain/description.h>
#include <web/webdomain/request.h>
#include <web/webdomain/site_lists.h>

#include <algorithm>

bool test::UrlPath(std::string& value) {
  for (std::string rest = value; !rest.empty();)
    if (!Const<FileName>(str::GetWord(rest, '/'))) return false;
  return !value.empty();
}

namespace tvopriv_action_webdomain {
namespace {

using axo_file::ConcatPath;
using axo_file::safe::Folder;

const std::string RedirectStatuses[] = {"301", "302", "303"};

bool HasAnyOf(const std::string& text, const char* characters) {
  return text.find_first_of(characters) != std::string::npos;
}

/// As a field of a password file.
bool FitsInLine(const std::string& text) {
  return !text.empty() && std::ranges::none_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F || c == ':'; });
}

/// Whether the parameter counts for this save, and not the stored value.
bool IsAsked(const Session& ses, const axo_db::CustomTable& stored, const std::string& name) {
  return stored.Eof() || (ses.Has(name) && !ses.Checked("child_restore"));
}

/// Gives a column the value that is asked for, or else the stored one. Throws axo_err::Value.
void Fill(const Session& ses, axo_db::Field& column, axo_db::CustomTable& stored, bool (*check)(std::string&),
          const char* desc) {
  const std::string name = column.info().name;
  const std::string entered = IsAsked(ses, stored, name) ? ses.Param(name) : stored.FieldByName(name)->AsString();
  std::string value = entered;
  if (!check(value)) throw axo_err::Value(name, entered, desc, "");
  column.Set(value);
}

/// People type "https://müller.example/größe", and a header of an answer may hold English letters only.
void TakeAddress(Session& ses, axo_db::CustomTable& stored, const std::string& column) {
  const std::string typed = ses.Param(column);
  const size_t scheme = typed.find("://");
  if (scheme == std::string::npos || !IsAsked(ses, stored, column)) return;
  const size_t begin = scheme + 3, end = std::min(typed.find_first_of(":/?#", begin), typed.size());
  const std::string host = typed.substr(begin, end - begin);
  std::string address = typed.substr(0, begin) + str::puny::TryEncode(host).value_or(host);
  for (const char c : typed.substr(end)) address += c & 0x80 ? str::url::Encode({c}) : std::string{c};
  ses.SetParam(column, address);
}

void DescribeColumns(Session& ses, axo_db::CustomTable& row, std::initializer_list<const char*> columns) {
  for (const char* column : columns) ses.SetParam(column, row.FieldByName(column)->AsString());
}

/// The plug-ins find a line by its old values. Those of the form are only there for requests from outside.
void DescribeOldValues(Session& ses, axo_db::CustomTable& stored, std::initializer_list<const char*> columns) {
  for (const std::string column : columns)
    ses.SetIParam("oldvalue_" + column, stored.Eof() ? "" : stored.FieldByName(column)->AsString());
}

void DescribeSite(Session& ses, const SiteCursor& site) {
  const UserCursor owner = GetOwner(site);
  const DomainAddrs addresses = GetAddrsDomain(site);
  ses.SetParam("owner", owner->Name);
  ses.SetIParam("owner", owner->Id);
  DescribeColumns(ses, *site, {"name", "active", "docroot"});
  ses.SetParam("aliases", GetAliases(site));
  ses.SetParam("ssl", str::OnOff(HasSSL(site)));
  ses.SetParam("listen_on", web::RegularizeIPAddr(addresses.listen_on));
  ses.SetParam("listen_on_ssl", web::RegularizeIPAddr(addresses.listen_on_ssl));
}

/// Some saves of the site write them all again, and all other changes wait for it: with thousands for hours.
void RefuseMoreThan(int most, const Session& ses, const std::string& table, const char* error) {
  if (tvo_api::MayGiveNames(ses)) return;
  if (tvo_api::AnswersForAdmin(ses)) most *= 5;  // a stranger's, whom an administrator lets in
  const std::string site = GetDomain(ses, ses.Param("plid"))->Id;
  const auto count = tvo_db::GetCache()->Query("SELECT COUNT(*) FROM " + table + " WHERE webdomain = ?", site);
  if (count->Int() >= most) throw axo_err::Error("web", error, str::Str(most));
}

}  // namespace

// ---- Values

bool IsErrorCode(std::string& code) {
  return code.size() == 3 && test::Numeric(code) && code >= "300" && code <= "599";
}

bool IsErrorUri(std::string& uri) {
  if (!IsQuotable(uri) || HasAnyOf(uri, " ")) return false;
  if (test::Const<test::Url>(uri)) return true;
  // nginx would follow ".." out of the site's root.
  const bool leaves = ("/" + str::CGetWord(uri, '?') + "/").find("/../") != std::string::npos;
  if (!test::UrlPath(uri) || HasAnyOf(uri, "#*[") || leaves) return false;
  if (!uri.starts_with('/')) uri.insert(0, "/");
  return true;
}

bool IsRedirectStatus(std::string& status) {
  return std::ranges::count(RedirectStatuses, status);
}

bool IsRedirectPath(std::string& path) {
  if (!IsQuotablePath(path)) return false;
  if (!path.starts_with('/') && test::Path(path)) path.insert(0, "/");
  return true;
}

bool IsRedirectUrl(std::string& url) {
  return IsQuotable(url) && !HasAnyOf(url, " ") && test::Const<test::NotEmptyAnd<test::Url>>(url);
}

// A hash can say how long it takes to check: up to days, in which a worker of nginx serves nobody. All kinds that can
// begin with "$" or "_".
bool IsAccessHash(std::string& hash) {
  const bool tells = hash.starts_with('$') || hash.starts_with('_');
  return FitsInLine(hash) && !hash.empty() && (!tells || hash.starts_with("$apr1$") || str::IsQuickHash(hash));
}

// The servers pass over blanks at the start of a line, and lines that begin with "#".
bool IsAccessName(std::string& name) {
  return FitsInLine(name) && name == str::Trim(name) && !name.starts_with('#');
}

// ---- What the three lists of a site share

template <class T>
SiteList<T>::SiteList(const std::string& name, const char* key, const char* columns)
    : tvo_api::TableIdListAction<T>(name, axo_access::AccessUser, *tvo_db::GetCache()), key_(key), columns_(columns) {}

template <class T>
std::string SiteList<T>::TableList(Session& ses, const std::string& table) const {
  // The way back from a folder's users has a part of its path behind the site's name.
  const SiteCursor site = GetDomain(ses, str::CGetWord(ses.Param("elid"), '/'));
  ses.NewNode("plid", str::puny::Decode(site->Name));
  return std::string("SELECT ") + columns_ + " FROM " + table + " WHERE webdomain = " + site->Id;
}

template <class T>
bool SiteList<T>::Find(Session& ses, const Record& row, const std::string& elid) const {
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  return row->DbFind(std::string(key_) + " = ? AND webdomain = ?", elid, site->Id);
}

template <class T>
bool SiteList<T>::FindToChange(Session& ses, const Record& row, const std::string& elid) const {
  web::LockConfig();
  return this->FindAndCheck(ses, row, elid);
}

template <class T>
auto SiteList<T>::Stored(Session& ses) const -> Record {
  web::LockConfig();  // for a new row
  const Record stored = this->GetCursor();
  if (const std::string elid = ses.Param("elid"); !elid.empty() && !Find(ses, stored, elid))
    throw axo_err::Value("elid", elid);
  return stored;
}

template <class T>
void SiteList<T>::Accept(Session& ses, const Record& row, const Record& stored) const {
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  const std::string key = KeyValue(row);
  if ((stored->Eof() || KeyValue(stored) != key) && Find(ses, this->GetCursor(), key)) throw axo_err::Exists(key_, key);
  row->WebDomain = site->Id;
  DescribeSite(ses, site);
  Describe(ses, site, row);
}

template <class T>
void SiteList<T>::Del(Session& ses, const std::string& elid) const {
  const Record row = this->GetCursor();
  if (!FindToChange(ses, row, elid)) tvo_api::SkipOne();
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  ses.SetIParam("int_checked", "yes");
  DescribeSite(ses, site);
  Describe(ses, site, row);
  const bool may_keep = ses.conn.isInternal() || ses.auth.level() >= axo_access::Super;
  if (!may_keep || !ses.Checked("webreconfigure")) row->Delete();
}

template class SiteList<Error>;
template class SiteList<Redirect>;
template class SiteList<AccessDir>;

// ---- Error pages

void ActionWebDomainError::TableGet(Session& ses, const Record&) const {
  ses.xml.RemoveNodes("//select[@name='code']");
}

void ActionWebDomainError::TableDefaults(Session& ses) const {
  ses.xml.RemoveNodes("//input[@name='code']");
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  StringSet used;
  for (const auto row = cache().Query("SELECT code FROM webdomain_error WHERE webdomain = " + site->Id); !row->Eof();
       row->Next())
    used.insert(row->AsString(0));
  const auto texts = ses.xml.GetNodes("//messages/msg[number(@name)=number(@name)]");
  ses.NewSelect("code");
  for (const auto& text : texts)
    if (!used.contains(text.GetProp("name"))) ses.AddChildNode("msg", text.GetProp("name"));
  if (!used.contains("404")) ses.NewNode("code", "404");
}

void ActionWebDomainError::TableSet(Session& ses, const Record& page) const {
  const Record stored = Stored(ses);
  TakeAddress(ses, *stored, "uri");
  Fill(ses, page->Uri, *stored, IsErrorUri, "site_error_uri");
  Fill(ses, page->Code, *stored, IsErrorCode, "site_error_code");
  if (!stored->Eof() && page->Code != stored->Code) throw axo_err::Value("code", page->Code, "site_key", "");
  DescribeOldValues(ses, *stored, {"code", "uri"});
  Accept(ses, page, stored);
}

void ActionWebDomainError::Describe(Session& ses, const SiteCursor&, const Record& page) const {
  DescribeColumns(ses, *page, {"code", "uri"});
}

// ---- Redirects

namespace {

bool HasName(const SiteCursor& site, const std::string& host) {
  auto names = str::Split<StringSet>(GetAliases(site), " ");
  names.insert(site->Name);
  return names.contains(str::puny::TryEncode(host).value_or(host));
}

/// A browser copies "ö" as "%C3%B6".
std::string DecodedPath(const std::string& path) {
  return str::url::Decode(str::Replace(path, "+", "%2B"));
}

/// People paste the address of a page or folder in place of its path.
std::string TypedPath(const SiteCursor& site, const std::string& typed) {
  std::string rest = str::Trim(typed);
  const bool is_whole = rest.find("://") != std::string::npos;
  if (is_whole) str::GetWord(rest, std::string("://"));
  const bool is_here = HasName(site, str::Lower(rest.substr(0, rest.find_first_of(":/"))));
  if (is_whole && !is_here) throw axo_err::Value("path", typed, "site_other", "");
  if (!is_here) return typed;
  if (rest.find('/') == std::string::npos) return "/";
  return DecodedPath(rest.substr(rest.find('/')));
}

}  // namespace

void ActionWebDomainRedirect::TableFormTune(Session& ses, const Record&) const {
  ses.NewSelect("status");
  for (const auto& status : RedirectStatuses) ses.AddChildNode("msg", status);
}

namespace {

/// Empty when it is missing, or a link that leads out of its owner's home.
Folder OpenRoot(const SiteCursor& site) {
  const UserCursor owner = GetOwner(site);
  return axo_file::IsChild(owner->Home, site->DocRoot) ? owner->GetHomeSubdirAbs(site->DocRoot) : Folder();
}

/// Whether the web server shows that page for the folder. It asks itself for it, so a redirect takes the folder, too.
bool IsFirstPage(const SiteCursor& site, const std::string& page, const std::string& folder) {
  if (!folder.ends_with('/') || !page.starts_with(folder)) return false;
  const Folder root = OpenRoot(site), place = root && folder != "/" ? root.GetFolder(folder.substr(1)) : root;
  if (!place) return false;
  const StringVector names = str::Words(site->DirIndex);
  const auto first = std::ranges::find_if(names, [&](const std::string& name) { return place.Info(name).IsFile(); });
  return first != names.end() && folder + *first == page;
}

/// The path to which it leads on its own site, or nothing when it leads elsewhere.
std::string PathHere(const SiteCursor& site, const Redirect& redirect) {
  std::string target = redirect.Url;
  str::GetWord(target, std::string("://"));
  target.resize(std::min(target.find_first_of("?#"), target.size()));
  std::string host = str::Lower(target.substr(0, target.find('/')));
  const std::string page = target.size() > host.size() ? DecodedPath(target.substr(host.size())) : "/";
  const std::string port = host.find(':') == std::string::npos ? "" : str::RGetWord(host, ':');
  if (!port.empty() && port != "80" && port != site->SslPort.AsString()) return "";
  return HasName(site, host) ? page : "";
}

}  // namespace

void ActionWebDomainRedirect::TableSet(Session& ses, const Record& redirect) const {
  const Record stored = Stored(ses);
  if (stored->Eof()) RefuseMoreThan(1000, ses, stored->name(), "many_redirects");
  if (stored->Eof() && !ses.Has("status")) ses.SetParam("status", RedirectStatuses[0]);
  if (IsAsked(ses, *stored, "path"))
    ses.SetParam("path", TypedPath(GetDomain(ses, ses.Param("plid")), ses.Param("path")));
  Fill(ses, redirect->Path, *stored, IsRedirectPath, "site_path");
  TakeAddress(ses, *stored, "url");
  Fill(ses, redirect->Url, *stored, IsRedirectUrl, "site_url");
  Fill(ses, redirect->Status, *stored, IsRedirectStatus, "site_redirect_status");
  const bool changed = stored->Eof() || stored->Url != redirect->Url || stored->Path != redirect->Path;
  // What follows a folder's path in a request is added to the URL. Without a slash it would change the host.
  const std::string url = redirect->Url;
  if (redirect->Path.AsString().ends_with('/') && std::ranges::count(url, '/') == 2) redirect->Url = url + "/";
  const auto site = GetDomain(ses, ses.Param("plid"));
  const std::string path = redirect->Path, target = PathHere(site, *redirect);
  // As from the front page to a shop in a folder: what lies below isn't led away too, or that would never end. Apache
  // can't do so with a "%" in the address.
  const bool below = target.starts_with(path.ends_with('/') ? path : path + "/");
  const bool on_apache = site->ApacheUsed || site->Cgi || !tvo_api::HasFeature("nginx");
  if (changed && (target == path || IsFirstPage(site, path, target) ||
                  (below && (on_apache || path.ends_with('/')) && url.find('%') != std::string::npos)))
    throw axo_err::Value("url", url, "site_loop", "");
  ses.SetIParam("leads_below", str::OnOff(below));
  DescribeOldValues(ses, *stored, {"status", "path", "url"});
  Accept(ses, redirect, stored);
}

void ActionWebDomainRedirect::Describe(Session& ses, const SiteCursor&, const Record& redirect) const {
  DescribeColumns(ses, *redirect, {"status", "path", "url"});
}

void EventRedirectOrder::AfterExecute(Session& ses) const {
  if (!ses.IsSubmitted() || ses.Checked("child_restore")) return;
  const std::string site = GetDomain(ses, ses.Param("plid"))->Name, path = ses.Param("path");
  const StringVector folders = tvo_db::GetCache()->Column(
      "SELECT r.path FROM webdomain_redirect r JOIN webdomain w ON w.id = r.webdomain WHERE w.name = ? ORDER BY "
      "length(r.path) DESC",
      site);
  const bool is_moved = !ses.Param("elid").empty() && ses.Param("elid") != path;
  const web::BulkChange bulk(web::BulkChange::None);  // what has passed the test also passes it in another order
  for (const std::string& folder : folders) {
    // Apache takes "/a" for a folder too.
    const bool holds = (path + "/").starts_with(folder.ends_with('/') ? folder : folder + "/");
    if (!holds || (folder == path && !is_moved)) continue;
    const StringMap again = {{"plid", site}, {"elid", folder}, {"webreconfigure", "on"}, {"child_restore", "on"}};
    for (const char* step : {"webdomain.redirect.delete", "webdomain.redirect.edit"}) tvo_api::Submit(step, again);
  }
}

// ---- Protected folders

namespace {

/// The tree "tpath" of an open folder, with keys that begin with `path`. Root must not open that path itself: the owner
/// can make it lead anywhere. With a slash at its end the folder itself is no entry.
void AddTree(Session& ses, const Folder& folder, const std::string& path, uint64_t depth) {
  const std::string handle = "/proc/self/fd/" + str::Str(folder.fd().fd());
  ses.BuildTree("tpath", path.ends_with('/') ? handle + "/" : handle, depth);
  for (const auto& entry : ses.xml.GetNodes("/doc/tlist[@name='tpath']//val")) {
    const std::string below = str::hex::Decode(entry.GetProp("key")).substr(handle.size());
    entry.SetProp("key", str::hex::Encode(ConcatPath(path, below)));
  }
}

/// Where the web server itself answers, on all sites, once there is something to answer: for certificates, and with
/// the pictures of statistics. nginx would refuse its whole configuration on that day.
const StringSet ServersFolders = {"/.well-known/acme-challenge", "/awstatsicons", "/phpmyadmin"};

/// The folder that the form names, with its links followed, as a path below the site's root.
std::string ChosenFolder(const Session& ses, const SiteCursor& site) {
  const std::string root = axo_file::RealPath(site->DocRoot);
  if (!axo_file::IsChild(GetOwner(site)->Home, root)) throw axo_err::Access("docroot", site->DocRoot);
  const bool picked = ses.Param("mode") == "bytree";
  const char* field = picked ? "tpath" : "path";
  std::string entered = picked ? str::hex::Decode(ses.Param(field)) : TypedPath(site, ses.Param(field));
  if (!picked && !entered.empty() && !entered.starts_with('/')) entered.insert(0, "/");
  // Or its place in the home, as the file manager shows it. Taken as it is, it would be nowhere, and the folder open.
  for (const std::string& above : {std::string(), GetOwner(site)->Home.AsString()})
    if (!picked && (above + entered + "/").starts_with(root + "/"))
      entered = "/" + (above + entered + "/").substr(root.size() + 1);
  if (!test::Const<test::Path>(entered)) throw axo_err::Value(field, entered, "site_path", "");

  const std::string path = picked ? entered : ConcatPath(root, entered);
  std::string real = axo_file::RealPath(path) + "/";
  while (real.find("/./") != std::string::npos) real = str::Replace(real, "/./", "/");  // in what doesn't exist yet
  real = axo_file::GoodPath(real);
  if (real != root && !axo_file::IsChild(root, real)) throw axo_err::Access("path", real);
  AXO_DEBUG(logger, "path '%s' realpath '%s' realdocroot '%s'", path.c_str(), real.c_str(), root.c_str());
  if (!(real + "/").starts_with(root + "/")) throw axo_err::Error("fileaxo", "noaccess", entered);

  const std::string below = real == root ? "/" : real.substr(root.size());
  if (!IsQuotablePath(below)) throw axo_err::Value(field, below, "site_path", "");
  if (ServersFolders.contains(below)) throw axo_err::Value(field, below, "site_servers_folder", "");
  return below;
}

std::string ExpiresValue(const SiteCursor& site) {
  const std::string prefix = "expire_times_", times = site->ExpireTimes;
  if (!site->SrvCache) return {};
  if (times.size() <= prefix.size()) throw axo_err::Value("expire_times", times);
  return times == "expire_times_max" ? "max" : site->ExpirePeriod + times.substr(prefix.size());
}

}  // namespace

void ActionWebDomainAccessDir::TableDefaults(Session& ses) const {
  ses.NewNode("mode", "manual");
  ses.NewNode("path", ses.Param("path").empty() ? "/" : ses.Param("path"));
}

void ActionWebDomainAccessDir::TableGet(Session& ses, const Record& dir) const {
  ses.GetNode("path").SetContent(dir->Path);
}

void ActionWebDomainAccessDir::TableFormTune(Session& ses, const Record&) const {
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  if (const Folder root = ses.Checked("child_restore") ? Folder() : OpenRoot(site)) {
    AddTree(ses, root, site->DocRoot, 2);
    ses.NewNode("tpath", str::hex::Encode(site->DocRoot));
  }
  ses.NewSelect("mode");
  for (const char* mode : {"manual", "bytree"}) ses.AddChildNode("msg", mode);
}

void ActionWebDomainAccessDir::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field != "tpath" || value.empty()) return;
  const SiteCursor site = GetDomain(ses, ses.Param("plid"));
  const std::string path = axo_file::GoodPath(str::hex::Decode(value)) + "/", docroot = site->DocRoot + "/";
  if (!path.starts_with(docroot)) throw axo_err::Access("path", path);
  const Folder root = OpenRoot(site);
  const Folder folder = root && path != docroot ? root.GetFolder(path.substr(docroot.size())) : root;
  if (!folder) return;
  AXO_DEBUG(logger, "creating child tree for '%s'", path.c_str());
  AddTree(ses, folder, path, 0);
}

void ActionWebDomainAccessDir::TableSet(Session& ses, const Record& dir) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const Record stored = Stored(ses);
  if (stored->Eof()) RefuseMoreThan(200, ses, stored->name(), "many_folders");
  // A stored path is not followed again: whatever has become of the folder, the site must stay fit to be saved.
  const bool picked = ses.Param("mode") == "bytree";
  const bool asked = IsAsked(ses, *stored, picked ? "tpath" : "path") &&
                     (stored->Eof() || picked || stored->Path != ses.Param("path"));
  dir->Path = asked ? ChosenFolder(ses, GetDomain(ses, ses.Param("plid"))) : stored->Path.AsString();
  // The old rules and the old password file would stay.
  if (!stored->Eof() && dir->Path != stored->Path.AsString()) throw axo_err::Value("path", dir->Path, "site_key", "");
  Accept(ses, dir, stored);
  ses.NewNode("path", dir->Path);
}

void ActionWebDomainAccessDir::Describe(Session& ses, const SiteCursor& site, const Record& dir) const {
  const std::string path = dir->Path;
  ses.SetParam("path", path);
  ses.SetParam("location_path", path == "/" ? path : path + "/");
  DescribeColumns(ses, *site, {"php", "php_mode", "srv_cache", "autosubdomain", "analyzer"});
  ses.SetParam("redirect_to_apache", site->ApacheUsed);
  ses.SetParam("basedir", str::OnOff(site->BaseDir));
  ses.SetParam("expires_value", ExpiresValue(site));
}

// ---- Their users

namespace {

/// SITE/PATH, from two parameters of which one may have it all. Together they must not name another site.
std::string FolderKey(const std::string& site, const std::string& path) {
  return site + (site.empty() || path.empty() || path.starts_with('/') ? "" : "/") + path;
}

/// The id of the folder SITE/PATH. When there is none, the error's object is `object`.
std::string FolderId(const Session& ses, std::string key, const std::string& object) {
  const std::string name = str::GetWord(key, '/'), path = "/" + key;
  AXO_DEBUG(logger, "domain '%s' dir '%s'", name.c_str(), path.c_str());
  const SiteCursor site = GetDomain(ses, name);
  const auto dir = tvo_db::GetCache()->Get<AccessDir>();
  if (!dir->DbFind("webdomain = ? AND path = ?", site->Id, path)) throw axo_err::Missed(object, name + path);
  return dir->Id;
}

void DescribeOwner(Session& ses, const AccessUsers& user) {
  const auto dir = tvo_db::GetCache()->Get<AccessDir>(user.Dir.AsString());
  ses.SetIParam("owner", tvo_db::GetCache()->Get<Domain>(dir->WebDomain.AsString())->User);
}

/// Empty when the request has none.
std::string AskedHash(const Session& ses) {
  const std::string passwd = ses.Param("passwd");
  if (!passwd.empty() && !ses.Checked("hash")) return str::Crypt(passwd, str::CryptDefault);
  std::string hash = passwd.empty() ? ses.Param("pwhash") : passwd;
  if (!hash.empty() && !IsAccessHash(hash)) throw axo_err::Value("passwd", "");
  return hash;
}

void DescribePassword(Session& ses, const AccessUsers& user) {
  // Rows of older installations can have a password in place of its hash.
  const bool hashed = !user.PwHash.AsString().empty();
  ses.SetParam("passwd", hashed ? user.PwHash : user.Passwd);
  hashed ? ses.SetParam("hash", "on") : ses.DelParam("hash");
}

}  // namespace

ActionWebDomainAccessUser::ActionWebDomainAccessUser()
    : ExtTableIdListAction("webdomain.diraccess.user", axo_access::AccessUser, *tvo_db::GetCache()) {}

std::string ActionWebDomainAccessUser::GetParentID(const Session& ses) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  return FolderId(ses, ses.Param("plid"), "webdomain_access_dir");
}

std::string ActionWebDomainAccessUser::TableList(Session& ses, const std::string& table) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string key = FolderKey(ses.Param("plid"), ses.Param("elid")), id = FolderId(ses, key, name());
  ses.NewNode("plid", key);
  return "SELECT name, active FROM " + table + " WHERE webdomain_access_dir = " + id;
}

bool ActionWebDomainAccessUser::Find(Session& ses, const Record& user, const std::string& elid) const {
  return user->DbFind("name = ? AND webdomain_access_dir = ?", elid, GetParentID(ses));
}

void ActionWebDomainAccessUser::TableSet(Session& ses, const Record& user) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  user->Dir.Set(GetParentID(ses));
  const Record stored = GetCursor();
  if (!user->IsNew()) Find(ses, stored, ses.Param("elid"));
  Fill(ses, user->Name, *stored, IsAccessName, "site_login");
  if ((stored->Eof() || stored->Name != user->Name.AsString()) && Find(ses, GetCursor(), user->Name))
    throw axo_err::Exists("name", user->Name);
  ses.SetParam("name", user->Name);

  std::string hash = AskedHash(ses);
  if (hash.empty() && !stored->Eof()) hash = stored->PwHash;
  if (hash.empty() && !stored->Eof() && !stored->Passwd.AsString().empty())
    hash = str::Crypt(stored->Passwd, str::CryptDefault);
  if (hash.empty()) throw axo_err::Value("passwd", "");
  user->PwHash = hash;
  user->Passwd.SetNull();
  DescribePassword(ses, *user);
  DescribeOwner(ses, *user);
  ses.SetIParam("active", user->Active);
}

void ActionWebDomainAccessUser::TableFormTune(Session& ses, const Record& user) const {
  if (user->Eof() || (!ses.Checked("backup2") && !ses.Checked("needhash"))) return;
  const std::string hash = user->PwHash;
  ses.NewNode("pwhash", hash.empty() ? str::Crypt(user->Passwd, str::CryptDefault) : hash);
}

void ActionWebDomainAccessUser::Del(Session& ses, const std::string& elid) const {
  if (!Find(ses, GetCursor(), elid)) tvo_api::SkipOne();
  ExtTableIdListAction::Del(ses, elid);
}

void ActionWebDomainAccessUser::TableBeforeDelete(Session& ses, const Record& user) const {
  DescribeOwner(ses, *user);
}

void ActionWebDomainAccessUser::TableSuspend(Session& ses, const Record& user) const {
  DescribeOwner(ses, *user);
  ExtTableIdListAction::TableSuspend(ses, user);
}

void ActionWebDomainAccessUser::TableResume(Session& ses, const Record& user) const {
  DescribeOwner(ses, *user);
  DescribePassword(ses, *user);
  ExtTableIdListAction::TableResume(ses, user);
}

// ---- The wizard

void AccessAddStep::RunForm(Session& ses) const {
  ses.xml = tvo_api::Submit(tvo_api::SessionConnection(ses), ses.auth, form_);
  ses.xml.GetRoot().SetProp("func", name());
}

void ActionWebdomainAccessDirAdd::WizDone(Session& ses) const {
  RunForm(ses);
  // For the next step, whose `path` is still as it was typed, or not what was picked.
  ses.xml.GetRoot().AppendChild("stored_path", ses.xml.GetNode("/doc/path").Str());
}

void ActionWebDomainAccessUserAdd::WizDone(Session& ses) const {
  tvo_api::SessionConnection request(ses);
  const std::string path = ses.Param(ses.Has("stored_path") ? "stored_path" : "path");
  request.set_param("plid", FolderKey(ses.Param("plid"), path));
  tvo_api::Submit(request, ses.auth, form_);
  // Whoever meant a single page, or wrote the folder's name in other letters, would believe it closed.
  const std::string root = GetDomain(ses, ses.Param("plid"))->DocRoot;
  if (!axo_file::Info(root + path, axo_file::IgnoreMissed).IsDir())
    ses.NewBanner("webdomain_no_such_folder", Session::Banner::Warning).SetParam("path", path);
}

}  // namespace tvopriv_action_webdomain
