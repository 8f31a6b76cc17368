/*
 * Copies what Apache files say into the session, as internal parameters, rows or XML nodes. The
 * two readers for a single site get their file through NamedFile, while DescribeAllSites takes the
 * sites from the database and their paths from RealFile. The data sets of apache::Conf work as
 * cursors: Find or a First/Next loop moves to a record, and the fields and nested sets then belong
 * to it. So a host must be found before anything of it is read. Text and Words take off the quotes
 * that the fields keep from the file.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axotest.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/readback.h>
#include <web/web_misc.h>

#include <algorithm>

namespace tvopriv_httpdtools {
namespace {

axo_log::Module logger("web", "panvera");

using apache::Unquote;
using axo_file::ConcatPath;
using tvo_api::Session;

std::string Text(const dd::Field& field) {
  return Unquote(field.Str());
}

// A directive may stand on several lines with several words on each: ServerAlias b c and then
// ServerAlias d give b, c and d. The loop leaves the set past its last line.
StringVector Words(apache::ValueLines& lines) {
  StringVector words;
  for (lines.First(); !lines.Eof(); lines.Next())
    for (const auto& word : str::Words(lines.value.Str())) words.push_back(Unquote(word));
  return words;
}

/// The file that the plug-in has named; empty when there is none.
std::string NamedFile(const Session& ses, const char* purpose) {
  const std::string file = ses.IParam("apache_path_filled");
  if (file.empty()) return {};
  if (!axo_file::Exists(file)) {
    AXO_DEBUG(logger, "%s. No config file found on '%s'. Skip", purpose, file.c_str());
    return {};
  }
  AXO_LOG(logger, TRACE, "%s. Read config '%s'", purpose, file.c_str());
  return file;
}

// ---- The form

void Fill(Session& ses, const std::string& field, const std::string& value) {
  ses.SetIParam("apache_value_filled_" + field, value);
}

// A log that goes to /dev/null counts as switched off. Without the directive the file says
// neither, and the field stays unset.
void FillLog(Session& ses, const std::string& field, const std::string& log) {
  if (!log.empty()) Fill(ses, field, str::OnOff(log.find("/dev/null") == log.npos));
}

void FillSslPort(Session& ses, const apache::Host& host) {
  StringSet ports;
  for (const auto& bind : str::Words(host.bind_list.Str())) ports.insert(str::CRGetWord(bind, ':'));
  if (ports.size() == 1 && test::Const<test::Numeric>(*ports.begin())) Fill(ses, "ssl_port", *ports.begin());
}

void FillFromRoot(Session& ses, const ConfRef& conf, const std::string& docroot) {
  const auto root = conf.Get<apache::Directory>();
  // A section's key is its path as written, so the quoted form and the bare one are two different
  // keys.
  if (!root->Find('"' + docroot + '"') && !root->Find(docroot)) return;
  // A site without CGI has no such line, and keeps its extensions for the day when it is switched on.
  if (root->AddHandler.Find("cgi-script")) {
    Fill(ses, "cgi_ext", root->AddHandler.ext.Str());
  } else if (!root->Options.Has("-ExecCGI")) {
    Fill(ses, "cgi_ext", "");
  }
  Fill(ses, "ssi", str::OnOff(root->Options.Has("+Includes") || root->Options.Has("+IncludesNOEXEC")));
}

// ---- Single values

bool HasAdded(const Session& ses, const std::string& name) {
  return bool(ses.xml.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]"));
}

void AddRow(Session& ses, const std::string& name, const std::string& value) {
  ses.NewElem();
  ses.AddChildNode("name", name);
  ses.AddChildNode("value", value);
}

// The order in the file decides, not the order in `headers`: with A B wanted and B written above
// A, the row is for B. A header that has a row already is passed over and the search goes on to
// the next one wanted.
void AddFirstHeader(Session& ses, apache::Host& host) {
  const StringVector wanted = str::Words(ses.Param("headers"));
  if (wanted.empty() || !host.IfModule.Find("headers_module")) return;
  apache::dsHeader& header = host.IfModule.Header;
  for (header.First(); !header.Eof(); header.Next()) {
    if (!std::ranges::count(wanted, Text(header.var)) || HasAdded(ses, Text(header.var))) continue;
    AXO_DEBUG(logger, "header '%s'", Text(header.val).c_str());
    return AddRow(ses, Text(header.var), Text(header.val));
  }
}

// ---- All sites

void DescribeHost(axo_xml::XmlNode site, apache::Host& host) {
  for (const auto& alias : Words(host.ServerAlias)) site.AppendChild("alias", alias);
  for (const auto& bind : str::Words(host.bind_list.Str())) site.AppendChild("ipaddr", axo_net::SplitBind(bind).first);
  auto& pages = host.ErrorDocument;
  for (pages.First(); !pages.Eof(); pages.Next()) {
    auto node = site.AppendChild("error");
    node.AppendChild("code", Text(pages.code));
    node.AppendChild("uri", Text(pages.url));
  }
  auto& redirects = host.Redirect;
  for (redirects.First(); !redirects.Eof(); redirects.Next()) {
    std::string path = Text(redirects.path);
    // The parser leaves the path empty for a RedirectMatch whose pattern isn't a single page, so
    // there is nothing to name here.
    if (path.empty()) continue;
    // From ^\Q/en\E$ the first three characters go, and the cut at the next backslash leaves /en.
    if (path.starts_with("^\\Q")) path = str::CGetWord(path.substr(3), '\\');
    auto node = site.AppendChild("redirect");
    node.AppendChild("path", path);
    for (const dd::Field* field : {&redirects.url, &redirects.status}) node.AppendChild(field->name(), Text(*field));
  }
}

void DescribeProtectedFolders(axo_xml::XmlNode site, const ConfRef& conf, const std::string& docroot) {
  const auto sections = conf.Get<apache::Directory>();
  for (sections->First(); !sections->Eof(); sections->Next()) {
    // The slash at the end keeps neighbours apart: for the root /srv/site, the folder /srv/site2
    // becomes /srv/site2/ and doesn't start with /srv/site/, while the root itself still matches.
    const std::string path = axo_file::GoodPath(Text(sections->path)) + "/", passwords = Text(sections->AuthUserFile);
    // The others stand for the same folders, as automatic subdomains reach them.
    if (passwords.empty() || !path.starts_with(docroot + "/") || path.find('*') != path.npos) continue;
    auto node = site.AppendChild("diraccess");
    node.AppendChild("auth_file", passwords);
    node.AppendChild("auth_dir", axo_file::GoodPath(path.substr(docroot.size())));
  }
}

/// What Apache reads for a suspended site is a stand-in, with an error page of its own and none of the site's.
std::string RealFile(const std::string& site, const std::string& owner, bool active) {
  if (active) return ConcatPath(web::GetValidConfPath("apache-vhosts"), owner, site);
  const auto user = tvo_db::UserByName(owner);
  return ConcatPath(user->GetAxoUserTmp(), "apache", site);
}

}  // namespace

void ReadFormValues(Session& ses) {
  const std::string file = NamedFile(ses, "Apache DB Fillup"), site = ses.Param("elid");
  if (file.empty()) return;
  const auto conf = apache::Conf::Config(file, false);
  const auto host = conf.Get<apache::Host>();
  const bool secure = host->Find(site + " ssl");
  if (!secure) AXO_DEBUG(logger, "%s", "Apache DB Fillup. No ssl vhost found. Try to use non-ssl");
  // Find moves the cursor, so the plain host is looked for just when the HTTPS one is missing;
  // otherwise the fields below would come from the wrong host.
  if (!secure && !host->Find(site)) {
    AXO_DEBUG(logger, "%s", "Apache DB Fillup. No vhosts found. Skip");
    return;
  }

  // An address that fails the test leaves the field unset, whereas charset and dirindex are filled
  // even when empty.
  if (std::string email = Text(host->ServerAdmin); test::Email(email)) Fill(ses, "email", email);
  Fill(ses, "charset", Text(host->AddDefaultCharset));
  Fill(ses, "dirindex", str::Join(Words(host->DirectoryIndex), " "));
  FillLog(ses, "log_access", host->CustomLog.Str());
  FillLog(ses, "log_error", host->ErrorLog.Str());
  if (secure) FillSslPort(ses, *host);
  FillFromRoot(ses, conf, Text(host->DocumentRoot));
  ses.SetIParam("apache_filled", "on");
}

void ReadConfigValues(Session& ses) {
  const std::string file = NamedFile(ses, "Get config values");
  if (file.empty()) return;
  const auto host = apache::Conf::Get<apache::Host>(file, false);
  if (!host->Find(ses.Param("elid") + (ses.Checked("ssl") ? " ssl" : ""))) return;
  for (const auto& param : str::Words(ses.Param("params"))) {
    AXO_DEBUG(logger, "find '%s' param", param.c_str());
    const std::string protocols = Text(host->SSLProtocol);
    if (param != "ssl_protocols" || protocols.empty() || HasAdded(ses, param)) continue;
    AXO_DEBUG(logger, "ssl protocols '%s'", protocols.c_str());
    AddRow(ses, param, protocols);
  }
  AddFirstHeader(ses, *host);
}

void DescribeAllSites(Session& ses) {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT w.id, w.name, u.name, w.active FROM webdomain AS w INNER JOIN users AS u ON w.users=u.id");
  for (; !row->Eof(); row->Next()) {
    const std::string name = row->AsString(1), file = RealFile(name, row->AsString(2), row->AsString(3) != "off");
    if (!axo_file::Exists(file)) continue;
    const auto conf = apache::Conf::Config(file, false);
    const auto host = conf.Get<apache::Host>();
    if (!host->Find(name)) continue;
    auto site = ses.NewNode("webdomain");
    ses.NodeProp("id", row->AsString(0));
    // The site's own name goes first among the aliases, before those of ServerAlias.
    site.AppendChild("alias", name);
    DescribeHost(site, *host);
    DescribeProtectedFolders(site, conf, axo_file::GoodPath(Text(host->DocumentRoot)));
  }
}

}  // namespace tvopriv_httpdtools
