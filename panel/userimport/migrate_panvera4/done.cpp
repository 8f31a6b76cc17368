#include "done.h"

#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include "store.h"

namespace migrate {

Done::Done() : cutOff_(axo_file::Exists(DoneNote)) {
  std::string lines = axo_file::ReadE(DoneNote);
  while (!lines.empty()) {
    const std::string line = str::GetWord(lines, '\n');
    if (line.empty()) continue;
    const std::string step = line.substr(1);
    if (line[0] == '+') {
      done_.insert(step);
      failed_.erase(step);
    } else {
      failed_.insert(step);
    }
  }
  axo_file::Append(DoneNote, "");
}

void Done::Once(const std::string& step, const std::function<void()>& work) {
  if (done_.contains(step)) return;
  bool maybeThrough = false;
  if (!failed_.contains(step)) std::swap(maybeThrough, cutOff_);
  try {
    work();
  } catch (const axo_err::Error& error) {
    if (!maybeThrough || error.type() != "exists") {
      Note('-', step);
      throw;
    }
  }
  Note('+', step);
}

void Done::Note(char result, const std::string& step) {
  axo_file::Append(DoneNote, result + step + "\n");
}

}  // namespace migrate
