#include <libaxo/axoerr.h>
#include "gate.h"
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>

namespace core {

std::string Admit(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who) {
  const bool known = who.level() > 1;
  if (known && !connection.isAdmin() && who.has_allowed_ip_ranges() &&
      !who.is_allowed_ip_range(connection.env("REMOTE_ADDR"))) {
    throw axo_err::Access("ip", connection.env("REMOTE_ADDR"));
  }
  // Until the second factor is there, only the page that asks for it works.
  if (who.real("totp_status") == "on") return "totp.confirm";
  const std::string func = connection.param("func");
  if (!func.empty()) return func;
  return known ? "desktop" : "auth";
}

}  // namespace core
