#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

/// What was built. The framework finds it by this name in the running process.
extern "C" const char* PANEL_INFO(char item) {
  switch (item) {
    case 'b':
      return "1";
    case 'd':
      return "Nov  2 2020 15:43:13";
    case 'n':
      return "panvera";
    case 't':
      return "release";
    case 'v':
      return "5.275.0";
    default:
      return "";
  }
}

namespace {

std::string Version() {
  std::string version = std::string(PANEL_INFO('v')) + "-" + tvo_api::CompileTime(PANEL_INFO('d'));
  if (const std::string build = PANEL_INFO('B'); !build.empty()) version += "_j" + build;
  if (const std::string revision = PANEL_INFO('R'); !revision.empty()) version += "_" + revision;
  return version;
}

struct EventWhoAmI : tvo_api::Event {
  EventWhoAmI() : Event("whoami", "panvera", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override {
    const auto version = ses.xml.GetNode("/*/version");
    if (!version) return;
    version.AppendChild("panvera", Version())
        .SetProp("type", axo_cf::FindOption("HideAlphaInfo") ? "release" : PANEL_INFO('t'));
  }
};

TVO_MODULE(version, "") {
  new EventWhoAmI;
}

}  // namespace
