/*
 * Registers two administrator functions for the ACME plug-in. The first checks the requested name,
 * has CreateLEAliases lead the web servers to the answers' folder, and then leaves writing or
 * removing the answer to a file job. The second makes just those alias files, on "renew" from the
 * present templates.
 */
#include <core/ssl/plugin_letsencrypt.h>
#include <core/ssl/subject.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <tvoapi/action.h>

namespace tvopriv_letsencrypt_challenge {
namespace {

using namespace plugin_letsencrypt;
using sslcert::logger;
using tvo_api::Session;

// The web servers' workers read all of it.
const axo_file::Attrs Public(0755);

/// Writes or removes the answer to one challenge.
struct ActionCreateLEChallenge : tvo_api::Action {
  ActionCreateLEChallenge() : Action("letsencrypt_challenge", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string action = sslcert::Required(ses, "action"), name = sslcert::Required(ses, "file_name");
    const std::string path = axo_file::ConcatPath(GetWellknownDir(), name);
    // A job would take a folder away with the answers to all other challenges.
    const axo_file::Info info(path, axo_file::IgnoreMissed);
    // With a slash on both sides, a single search finds ".." at the start, in the middle and at
    // the end: "a/../../x" is refused, "a..b" is not. A missing file passes, as a new answer has
    // none yet.
    if (("/" + name + "/").find("/../") != std::string::npos || name.find('\0') != std::string::npos ||
        (!info.IsMissed() && info.IsDir()))
      throw axo_err::Value("file_name", name);

    CreateLEAliases();
    if (action == "create") {
      axo_file::MkDir(GetWellknownDir(), &Public);
      new axo_job::CreateFile(path, ses.Param("content"), &Public);
    } else if (action == "delete") {
      new axo_job::RemoveFile(path);
    }
  }
};

struct ActionSetLEAliases : tvo_api::Action {
  ActionSetLEAliases() : Action("letsencrypt_setaliases", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    // CreateLEAlias keeps a file that exists, so old text gives way only if the file goes first.
    if (ses.Checked("renew"))
      for (const auto& path : {GetApacheLEConf(), GetNginxLEConf()}) axo_file::RemoveFile(path);
    CreateLEAliases();
  }
};

TVO_MODULE(letsencrypt_challenge, "sslcert_action") {
  AXO_DEBUG(logger, "module letsencrypt_challenge init");
  new ActionCreateLEChallenge;
  new ActionSetLEAliases;
}

}  // namespace
}  // namespace tvopriv_letsencrypt_challenge
