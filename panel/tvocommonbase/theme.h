#pragma once

namespace tvopriv_action_theme {

// For modules outside: nothing in this repository calls these.

/// Makes "dragon" the default theme, if it is installed. A failure is only logged.
void ChangeDefaultTheme();

}  // namespace tvopriv_action_theme
