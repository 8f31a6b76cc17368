#include "pages.h"

Page IpmiPage(MHD_Connection*, const std::string&, const std::string&, const std::string&, const Binding&) {
  return nullptr;
}
void IpmiGetEvents(Events&) {}
void IpmiProcess(const Events&) {}
