#pragma once
#include <string>

#include "kit/panel.h"

namespace datapass::tests {

/// What tests of transfers ask, on top of a fixture.
template <class Base>
class Transfers : public Base {
 protected:
  using Base::InPanel;

  /// The line that prints the state of the newest transfer.
  static constexpr char State[] =
      "sqlite3 -cmd '.timeout 5000' etc/panvera_datapass.db 'SELECT status FROM datapass_queue ORDER BY id DESC LIMIT "
      "1'";

  /// Waits for the newest transfer, and starts the panel again whenever it was killed. Returns the word of its end.
  static std::string End() {
    const std::string ended = std::string(State) + " | grep -x 'done\\|failed\\|cancelled'";
    return Line("for i in $(seq 1500); do sbin/axoctl -m panvera whoami >/dev/null 2>&1; " + ended +
                " && break; sleep 0.1; done");
  }

  static std::string Line(const std::string& line) {
    std::string text = InPanel(line).text;
    if (text.ends_with('\n')) text.pop_back();
    return text;
  }

  static std::string Value(const std::string& request, const std::string& xpath) {
    return Line("sbin/axoctl -m panvera -o xml " + request + " | xmllint --xpath \"" + xpath + "\" -");
  }

  /// "TYPE OBJECT"; empty for a call that succeeds.
  static std::string Refusal(const std::string& request) {
    return Value(request, "normalize-space(concat(/doc/error/@type, ' ', /doc/error/@object))");
  }

  static std::string Newest(const std::string& column) {
    return Value("datapass", "string(/doc/elem[not(../elem/id > id)]/" + column + ")");
  }
};

}  // namespace datapass::tests
