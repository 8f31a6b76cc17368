#pragma once
#include <string>

namespace testkit {

/// From here on, whatever ends this program, a kill too, also ends all that it has started, daemons and systems, and
/// removes the folder.
void SweepAtEnd(const std::string& folder);

/// The control group of the program and of all that it starts. Empty where it can't have one.
const std::string& ControlGroup();

}  // namespace testkit
