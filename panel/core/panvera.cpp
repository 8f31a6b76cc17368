#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

extern "C" const char* PANEL_INFO(char item) {
  switch (item) {
    case 'b': return "1";
    case 'd': return "Nov  2 2020 15:43:29";
    case 'n': return "panvera";
    case 't': return "release";
    case 'v': return "5.275.0";
    default: return "";
  }
}

namespace tvopriv_panvera {
namespace {

TVO_MODULE(panvera, "tvodb tvolimit") {
  axo_cf::SetPathDefault("DefaultHomeDir", "/var/www");
}

}  // namespace
}  // namespace tvopriv_panvera
