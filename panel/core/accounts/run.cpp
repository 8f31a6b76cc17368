#include <core/accounts/run.h>
#include <libaxo/axoproc.h>

#include <ostream>

namespace account {

Outcome Run(const std::vector<std::string>& command, const std::string& input) {
  axo_proc::Execute process(command, axo_proc::Execute::OutAndErr | (input.empty() ? 0 : axo_proc::Execute::InPipe));
  process.SetEnv("LC_ALL", "C");  // callers read what it says, and many a server speaks another language
  if (!input.empty()) {
    process.In() << input << std::flush;
    process.CloseIn();
  }
  Outcome outcome{0, process.Str()};
  outcome.code = process.Result();
  return outcome;
}

}  // namespace account
