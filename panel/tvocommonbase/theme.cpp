/*
 * Sets the panel's DefaultTheme parameter to "dragon" when that skin is there; a standard
 * exception on the way ends as a warning in the log.
 */
#include <libaxo/axofile.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/theme.h>

namespace tvopriv_action_theme {
namespace {

TVO_MODULE(try_new_theme, "") {}

}  // namespace

void ChangeDefaultTheme() {
  try {
    if (axo_file::Exists("skins/dragon")) axo_cf::SetParam("DefaultTheme", "dragon");
  } catch (const std::exception& error) {
    AXO_LOG(tvopriv_helpers::logger, WARNING, "Failed to change default theme: %s", error.what());
  }
}

}  // namespace tvopriv_action_theme
