#include "pages.h"

Page ShellPage(MHD_Connection*, const std::string&, const std::string&, const std::string&, const Binding&) {
  return nullptr;
}
void ShellGetEvents(Events&) {}
void ShellProcess(const Events&) {}
