/*
 * Carries changes of a site's error pages, redirects, protected folders and certificate into the
 * web servers' files; what differs between servers comes in as a WebServer and function pointers.
 * A child's change takes two steps within a request: Merge writes a changed copy and notes both
 * paths in internal parameters, then Finish has it put in place. The hooks for reading back and
 * the walk over a certificate's sites don't use that route.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_utf8.h>
#include <tvodb/tvodb.h>
#include <web/site_children.h>
#include <web/site_values.h>
#include <web/web_misc.h>

#include <algorithm>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

using axo_file::ConcatPath;
using tvo_api::Event;
using tvo_api::Session;

using NameFile = void (*)(Session&);

struct EventWebFillDbValuesOnGet : Event {
  // `weight` is appended to the name of the hook to follow as it stands, so it must bring its own
  // separator.
  EventWebFillDbValuesOnGet(const std::string& server, const std::string& weight, NameFile name_file)
      : Event("webdomain.edit", "webdomain.edit.fill_" + server + "path_to_ses", After,
              "webdomain.edit.fill_db_to_ses" + weight),
        name_file(name_file) {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.IsGet() && ses.Has("elid") && ses.IHas("dbvalue_filled")) name_file(ses);
  }

  const NameFile name_file;
};

struct EventGetWebdomainConfigValues : Event {
  EventGetWebdomainConfigValues(const std::string& server, NameFile name_file)
      : Event("webdomain.get_conf_values", "webdomain.get_conf_values." + server + "_path", After, "#1000"),
        name_file(name_file) {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.IsGet() && ses.Has("elid")) name_file(ses);
  }

  const NameFile name_file;
};

}  // namespace

bool HasChangedChild(const Session& ses) {
  return ses.IHas("owner") && (ses.IHas("int_checked") || ses.IsSubmitted());
}

// Compares the path exactly: a password on a folder around it doesn't count here, which is why
// HasPublicScript asks for each of those.
bool IsProtected(const Session& ses, const std::string& path) {
  return !tvo_db::GetCache()
              ->Query(
                  "SELECT d.id FROM webdomain_access_dir d JOIN webdomain w ON w.id = d.webdomain WHERE w.name = ? AND "
                  "d.path = ?",
                  ses.Param("name"), path)
              ->Eof();
}

bool HasPublicScript(const Session& ses) {
  std::string folder = ses.Param("path");
  if (!folder.ends_with("/wp-admin")) return false;
  do {
    // Goes up one folder a turn: "/blog/wp-admin" gives "/blog", then "/", the whole site, and
    // ends. The slash of "/blog" is at 0, and without the minimum of 1 the folder would become
    // empty and "/" would never be asked for.
    folder.resize(std::max<size_t>(folder.rfind('/'), 1));
    if (IsProtected(ses, folder)) return false;
  } while (folder != "/");
  return true;
}

void ChildRoute::Merge(Session& ses, const std::function<void(Parser&)>& apply) const {
  const std::string target = HasChangedChild(ses) ? server.ChildTarget(ses, stored) : "";
  if (target.empty()) return;
  Parser parser = server.Parser(axo_file::Read(target));
  fill(ses, parser);
  apply(parser);
  ses.SetIParam(tmp_param, server.WriteTmpFile(parser.GetConfig(), ses.Param("name")));
  ses.SetIParam(target_param, target);
}

void ChildRoute::Finish(Session& ses) const {
  const std::string tmp = ses.IParam(tmp_param), target = ses.IParam(target_param);
  if (tmp.empty() || target.empty()) return;
  // Forgotten before the copy is used, so that a second call in the same request does nothing.
  ses.DelIParam(tmp_param);
  server.FinishChild(ses, tmp, target);
}

bool SavesOldSite(const Session& ses) {
  return ses.IsSubmitted() && !ses.Param("elid").empty();
}

// Only leaves marks: the hook action_process on webdomain.edit looks whether they exist and saves
// such children again. The names must be those in its table SiteChildren.
void RewriteAllChildren(Session& ses) {
  for (const char* flag : {"fix_child_error", "fix_child_redirect", "fix_child_diraccess"}) ses.SetIParam(flag, "on");
}

void RegisterReadBack(const WebServer& server, const std::string& weight, NameFile name_file) {
  new EventWebFillDbValuesOnGet(server.name, weight, name_file);
  new EventGetWebdomainConfigValues(server.name, name_file);
}

void ChangeChainOfSites(Session& ses, const WebServer& server, const std::string& condition, ChangeChain change) {
  if (ses.action.type() == "form" && !ses.IsSubmitted()) return;
  const std::string certificate = ses.Param("ssl_cert");
  if (certificate.empty()) throw axo_err::Value("ssl_cert", certificate);
  const auto owner = tvo_db::UserByName(ses.Param("user"));

  const std::string live = ConcatPath(GetValidConfPath(server.name + std::string("-vhosts")), owner->Name);
  // The condition follows the placeholder directly, so it must begin with a space and AND, and
  // can't have placeholders of its own.
  const auto site = tvo_db::GetCache()->Query("SELECT name FROM webdomain WHERE users=? AND ssl_cert=?" + condition,
                                              owner->Id, certificate);
  for (; !site->Eof(); site->Next()) {
    const std::string name = str::puny::Encode(site->AsString(0)), file = name + server.extension;
    ses.SetIParam("webdomain_name", name);
    // A file that names a valid certificate of Certbot is left alone, as the site doesn't use the
    // replaced one there.
    for (const auto& path : {ConcatPath(live, file), ConcatPath(owner->GetAxoUserTmp(), server.name, file)})
      if (CertbotsCertificate(axo_file::ReadE(path)).crt.IsNull()) change(ses, owner, path);
  }
}

}  // namespace web
