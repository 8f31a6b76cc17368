#pragma once

namespace tvopriv_action_theme {

/// Makes "dragon" the default theme, if it is installed. A failure is only logged.
void ChangeDefaultTheme();

}  // namespace tvopriv_action_theme
