/*
 * Lets tests call helpers of httpdtools through panel requests. One action runs the helpers whose
 * parameters are present, in a fixed order, and several may go into one request. The other stands
 * in for a restart of Apache: it appends "hard " or "soft " to var/restarts, where the order of
 * the requests can be read back.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/session.h>
#include <tvoapi/stdconfig.h>
#include <web/httpdtools/httpdtools.h>

namespace {

using tvo_api::Session;

struct Tools : tvo_api::Action {
  Tools() : Action("tools", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::string file = ses.Param("file");
    if (ses.Has("add")) httpdtools::CreateNameVirtualHost(ses.Param("add"));
    if (ses.Has("drop")) httpdtools::DropNameVirtualHost(ses.Param("drop"));
    if (ses.Has("text")) httpdtools::FinishProcessApache(httpdtools::WriteTmpFile(ses.Param("text"), "site"), file);
    if (ses.Has("cacrt_path")) {
      ses.SetIParam("webdomain_name", ses.Param("site"));
      httpdtools::ChangeSSLChainCertificate(ses, nullptr, file);
    }
    if (ses.Has("docroot")) {
      StringSet paths;
      httpdtools::GetDirectoriesPath(ses, file, paths);
      ses.GetNode("paths").SetContent(str::Join(paths, " "));
    }
    // Comes last, so that a request can have the chosen steps done first and then fail.
    if (ses.Has("fail")) throw axo_err::Value("fail", "on");
  }
};

/// Only writes down what it was asked for.
struct Restart : tvo_api::Action {
  Restart() : Action("apache.restart", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    axo_file::Append("var/restarts", ses.Checked("hard") ? "hard " : "soft ");
  }
};

TVO_MODULE(apache, "") {
  axo_cf::SetPathDefault("apachectl", "apachectl");
  axo_cf::AddParam("ApacheWidePorts", "80 443");
  new Tools;
  new Restart;
}

}  // namespace
