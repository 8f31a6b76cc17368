#include "oldpanel.h"

#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <unistd.h>

#include <stdexcept>

#include "messages.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

}  // namespace

void CheckAxo4() {
  const std::string program = OldPanelProgram;
  if (!axo_file::Exists(program)) throw std::runtime_error("there is no executable '" + program + "'");
  axo_proc::Execute version({program, "-v"}, axo_proc::Execute::OutPipe);
  version.SetDir(OldPanelDir).Str();
  if (version.Result() != 0) throw std::runtime_error("failed to run '" + program + " -v'");
}

axo_xml::Xml CallFunc(const std::string& function, const StringMap& params) {
  StringVector arguments = {"sbin/axoctl", "-m", "panvera", "-o", "xml", function};
  for (const auto& [name, value] : params) arguments.push_back(name + "=" + value);
  axo_proc::Execute client(arguments, axo_proc::Execute::OutPipe);
  client.SetDir(OldPanelDir).RedirectErrTo(dup(STDERR_FILENO));
  const axo_xml::XmlString reply(client.Str());
  if (reply.GetNode("/doc/error")) {
    const auto elid = params.find("elid");
    const std::string what = function + (elid == params.end() ? "" : " " + elid->second);
    OutLogError("Panvera 4 has refused '%s'. If something is missing for it, please repeat this step before the next",
                what.c_str());
  }
  return reply;
}

bool PackageInstalled(const std::string& name) {
  axo_proc::Execute info({"sbin/pkginfo.sh", "show", name}, axo_proc::Execute::OutAndErr);
  const std::string output = info.Str();
  AXO_DEBUG(logger, "pkginfo '%s' output: '%s'", name.c_str(), output.c_str());
  return info.Result() == 0;
}

}  // namespace migrate
