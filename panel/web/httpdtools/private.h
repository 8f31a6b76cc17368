#pragma once
#include <string>

namespace tvopriv_httpdtools {

/// What is known of the installed Apache.
class ApacheInfo {
 public:
  /// Asks apachectl. Throws axo_err::Missed when that fails.
  ApacheInfo();
  /// Once in the life of an installation, takes the NameVirtualHost lines away from an Apache that warns of them.
  void CheckAndDropNameVhost() const;

  /// It is older than 2.4, or doesn't say.
  bool need_namevhost = true;
};

/// An assertion before the module httpdtools is made.
const ApacheInfo& GetApacheInfo();

/// For the module's constructor: after a kill, a Listen line whose site never came goes again.
void RegisterListenRepair();

}  // namespace tvopriv_httpdtools
