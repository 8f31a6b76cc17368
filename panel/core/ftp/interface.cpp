/*
 * Holds the one back-end that the panel's FTP code reaches through interface(), and declares the
 * parameter "FTP".
 */
#include "interface.h"

#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace ftp_user {
namespace {

Interface* _interface = nullptr;

}  // namespace

void RegisterInterface(Interface* backend) {
  // The shared pointer takes ownership; `_interface` merely points to the same object.
  tvo_api::_RegisterComponent(std::shared_ptr<Interface>(backend));
  _interface = backend;
}

Interface* interface() {
  return _interface;
}

}  // namespace ftp_user

namespace tvopriv_ftpuser {

TVO_MODULE(ftpuser_interface, "tvodb") {
  axo_cf::AddParam("FTP", "");
}

}  // namespace tvopriv_ftpuser
