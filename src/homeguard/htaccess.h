#pragma once
#include <cstddef>

/// Makes of a line in a .htaccess that a site has brought from elsewhere what Apache understands here. It may take
/// `room` bytes, with the zero at its end. `file` is where it stands.
void FitSetting(char* line, size_t room, const char* file);
