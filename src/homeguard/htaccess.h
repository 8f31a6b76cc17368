#pragma once
#include <cstddef>

/// Makes of a line in a .htaccess that a site has brought from elsewhere what Apache understands here. The line has
/// that much room.
void FitSetting(char* line, size_t room);
