#include <libaxo/axofile.h>
#include <libaxo/axostr_utf8.h>
#include <tvodb/tvodb.h>
#include <web/site_children.h>
#include <web/web_misc.h>

namespace web {

using axo_file::ConcatPath;
using tvo_api::Session;

bool HasChangedChild(const Session& ses) {
  return ses.IHas("owner") && (ses.IHas("int_checked") || ses.IsSubmitted());
}

void EventFinishChild::Route::Stage(Session& ses, const axo_template::ParserTemplate& parser,
                                    const std::string& target) const {
  ses.SetIParam(tmp_param, server.WriteTmpFile(parser.GetConfig(), ses.Param("name")));
  ses.SetIParam(target_param, target);
}

void EventFinishChild::AfterExecute(Session& ses) const {
  const std::string tmp = ses.IParam(route_.tmp_param), target = ses.IParam(route_.target_param);
  if (tmp.empty() || target.empty()) return;
  ses.DelIParam(route_.tmp_param);
  route_.server.FinishChild(ses, tmp, target);
}

void ChangeChainOfSites(Session& ses, const WebServer& server, const std::string& condition, ChangeChain change) {
  if (ses.action.type() == "form" && !ses.IsSubmitted()) return;
  const std::string certificate = ses.Param("ssl_cert");
  if (certificate.empty()) throw axo_err::Value("ssl_cert", certificate);
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
  owner->AssertByName(ses.Param("user"));

  const std::string live = ConcatPath(GetValidConfPath(server.name + std::string("-vhosts")), owner->Name);
  const auto site = tvo_db::GetCache()->Query("SELECT name, active FROM webdomain WHERE users=" + owner->Id +
                                              " AND ssl_cert=" + tvo_db::Escape(certificate) + condition);
  for (; !site->Eof(); site->Next()) {
    const std::string name = str::puny::Encode(site->AsString(0)), file = name + server.extension;
    ses.SetIParam("webdomain_name", name);
    change(ses, owner, ConcatPath(live, file));
    if (site->AsString(1) != "on") change(ses, owner, ConcatPath(owner->GetAxoUserTmp(), server.name, file));
  }
}

}  // namespace web
