#include "pages.h"

// There are no terminals yet. What the panel relies on when there are:
// - Each request, not only the first, looks for the file shell/MANAGER.SESSION.KEY of the session in its cookie, and is
//   refused without it. The panel removes the file when the session ends: by log-out, by a suspended or deleted user,
//   by a new password.
// - The program that runs in the terminal is that file, called by its whole path: so the panel finds the terminal then
//   and hangs it up.
// - The terminal's server ends as soon as the file has gone, without waiting until it is idle.
// - Sessions that nobody uses end after an hour ("AuthenLifeTime"), and their terminals with them. What is typed into a
//   terminal doesn't reach the panel: as long as somebody does, ask it for "whoami" with his cookie every few minutes.
Page ShellPage(MHD_Connection*, const std::string&, const std::string&, const std::string&, const Binding&) {
  return nullptr;
}
void ShellGetEvents(Events&) {}
void ShellProcess(const Events&) {}
