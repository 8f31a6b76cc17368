#pragma once
#include <string>

namespace backup_import {

/// Browsers give up after some minutes, and the front server then ends the program. This goes on in a process of its
/// own, the only one in which the constructor returns. The first one passes its answer on. A browser that would have to
/// wait too long is sent on to `later`, an address.
class Background {
 public:
  explicit Background(const std::string& later);
  Background(const Background&) = delete;
  Background& operator=(const Background&) = delete;

  /// The whole request has come: from here on the browser waits. Does nothing the second time.
  void ReadRequest();
  /// Whether nobody takes the answer any more.
  bool IsAlone() const;

 private:
  bool waits_ = false;
};

}  // namespace backup_import
