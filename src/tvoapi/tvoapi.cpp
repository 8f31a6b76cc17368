#include <dlfcn.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

#include <map>

extern "C" const char* _CoreInfo(char item) {
  switch (item) {
    case 'b':
      return "1";
    case 'd':
      return "Nov  2 2020 13:18:29";
    case 'n':
      return "core";
    case 't':
      return "release";
    case 'v':
      return "5.275.0";
    default:
      return "";
  }
}

namespace tvo_api {
namespace {

struct Identity {
  std::string name;
  std::string copyright;
};

Identity& Self() {
  static auto self = new Identity;
  return *self;
}

using Info = const char* (*)(char);

std::string PreviousVersion(const std::string& version) {
  const auto dot = version.find('.');
  if (dot == std::string::npos) return {};
  const long minor = str::Int(version.substr(dot + 1));
  return minor ? version.substr(0, dot) + "." + str::Str(minor - 1) + ".0" : "0.0.0";
}

std::string WithBuild(const std::string& text, Info info) {
  std::string result = text + "-" + CompileTime(info('d'));
  if (*info('B')) result += std::string("_j") + info('B');
  if (*info('R')) result += std::string("_") + info('R');
  return result;
}

std::string DecodeInfo(Info info, char item) {
  switch (item) {
    case 'B':
    case 'R':
    case 'b':
    case 'd':
    case 'n':
    case 't':
    case 'v':
      return info(item);
    case 'D':
      return CompileTime(info('d'));
    case 'F':
      return GetFullAxoName(std::string(info('n')) + info('b'));
    case 'P':
      return PreviousVersion(info('v'));
    case 'V':
      return WithBuild(info('v'), info);
    case 'i':
      return WithBuild(DecodeInfo(info, 'F') + " " + info('v'), info);
    default:
      return {};
  }
}

/// Adds the framework's version to what "whoami" tells.
struct EventWhoAmI : Event {
  EventWhoAmI() : Event("whoami", "core", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto version = ses.xml.GetNode("/*/version");
    if (!version) return;
    version.AppendChild("core", CoreInfo('V'))
        .SetProp("type", axo_cf::FindOption("HideAlphaInfo") ? "release" : CoreInfo('t'));
  }
};

TVO_MODULE(version, "") {
  new EventWhoAmI;
}

}  // namespace

std::string GetAxoName() {
  axo_err::Assert(!Self().name.empty(), "axo name not set yet");
  return Self().name;
}

void SetAxoName(const std::string& name) {
  Self().name = name;
  // Programs that this process starts learn from it whose they are.
  axo_env::SetEnv("AXO_INTERNAL", name);
  axo_env::SetEnv("AXO_NAME", name);
}

std::string GetCopyright() {
  return Self().copyright;
}

void SetCopyright(const std::string& text) {
  Self().copyright = text;
}

std::string GetSessionCookieName() {
  return GetAxoName() + "ses5";
}

std::string GetLangCookieName() {
  return GetAxoName() + "lang5";
}

std::string CoreInfo(char item) {
  return DecodeInfo(&_CoreInfo, item);
}

std::string ManagerInfo(char item) {
  const auto info = reinterpret_cast<Info>(dlsym(RTLD_DEFAULT, "PANEL_INFO"));
  return DecodeInfo(info ? info : &_CoreInfo, item);
}

std::string CompileTime(const char* built) {
  static const char* const months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  const std::string text = built;
  for (int month = 0; month < 12; ++month) {
    if (text.compare(0, 3, months[month])) continue;
    int day = 0, year = 0, hour = 0, minute = 0;
    if (sscanf(built + 3, "%d %d %d:%d", &day, &year, &hour, &minute) != 4) return {};
    return str::Format("%04d.%02d.%02d_%02d:%02d", year, month + 1, day, hour, minute);
  }
  return {};
}

std::string GetFullAxoName(std::string name) {
  static const std::map<std::string, const char*> names = {{"numarel1", "Numarel"},
                                                           {"numarel", "Numarel"},
                                                           {"zonabel1", "Zonabel"},
                                                           {"zonabel", "Zonabel"},
                                                           {"cavorto1", "Cavorto Tessel"},
                                                           {"cavorto", "Cavorto Tessel"},
                                                           {"cavorto2", "Cavorto Vastel"},
                                                           {"pellora1", "Cavorto Brimo"},
                                                           {"pellora", "Cavorto Brimo"},
                                                           {"ostrival", "Ostrival"},
                                                           {"ostrival1", "Ostrival Lunder"},
                                                           {"ostrival2", "Ostrival Harvo"},
                                                           {"ostrival3", "Ostrival Quessa"},
                                                           {"panvera", "Panvera"},
                                                           {"panvera1", "Panvera Mintu"},
                                                           {"panvera2", "Panvera Ferro"},
                                                           {"panvera3", "Panvera Gravon"},
                                                           {"zendrill1", "Zendrill Pombel"},
                                                           {"zendrill2", "Zendrill Restik"},
                                                           {"zendrill3", "Zendrill Yallow"},
                                                           {"zendrill5", "Zendrill"},
                                                           {"zendrill", "Zendrill"},
                                                           {"core", "Axoframe"},
                                                           {"core1", "Axoframe"}};
  if (name.empty()) name = GetAxoName();
  const auto known = names.find(name);
  return known == names.end() ? name : known->second;
}

}  // namespace tvo_api
