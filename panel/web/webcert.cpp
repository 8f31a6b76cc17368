#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <tvoapi/stdconfig.h>
#include <web/web.h>

namespace tvopriv_unix_ssl {
namespace {

using tvo_api::Session;

std::string Folder() {
  return axo_file::ConcatPath(axo_cf::GetPath("DefaultHomeDir"), "http-cert");
}

// The site's own function has checked the name, or set it from its row.
std::string CopyPath(const Session& ses, const char* ending) {
  return axo_file::ConcatPath(Folder(), ses.Param("name") + ending);
}

/// Gives a site with the feature "secure" copies of its certificate's files, and has the web servers read those. The
/// form's own box asks for "ssl" instead: such sites read the store itself, and so follow a renewal at once.
struct EventCert : web::EventWeb {
  EventCert() : EventWeb("cert", "#500") {}

  void Edit(Session& ses, StringSet& features) const override {
    if (!features.contains("secure")) return Delete(ses);
    const axo_file::Attrs closed(0700);
    if (!axo_file::Exists(Folder())) new axo_job::CreateDir(Folder(), &closed);
    for (const auto& [param, ending] : {std::pair{"ssl_key", ".key"}, {"ssl_crt", ".crt"}}) {
      new axo_job::CopyFile(ses.IParam(param), CopyPath(ses, ending));
      ses.SetIParam(param, CopyPath(ses, ending));
    }
    if (const std::string chain = ses.IParam("ssl_bundle"); !chain.empty())
      new axo_job::CopyFile(chain, CopyPath(ses, ".bundle"));
  }

  void Delete(Session& ses) const override {
    for (const char* ending : {".key", ".crt", ".bundle"}) new axo_job::RemoveFile(CopyPath(ses, ending));
  }
};

TVO_MODULE(webcert, "webdomain") {
  new EventCert;
}

}  // namespace
}  // namespace tvopriv_unix_ssl
