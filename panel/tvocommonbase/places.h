#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// A text that names places, such as paths and addresses, with others in their stead: the values in place of the keys.
/// "/home/al" isn't in "/home/albert", nor 10.0.0.1 in 10.0.0.12.
std::string MovePlaces(std::string text, const StringMap& places);
