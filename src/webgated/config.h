#pragma once
#include <iosfwd>
#include <string>

#include "binding.h"

// What the front server listens on: addresses of its command line, else the blocks of its configuration file, else the
// host's own addresses. All add to the list.

constexpr char kConfigFile[] = "etc/webgated.conf";

/// Reads the command line. Sets the options that every binding begins with, and those for the start of the program;
/// adds a binding for each address. Throws for anything that it doesn't understand.
bool ParseArgs(int argc, const char* const* argv, StringMap& options, BindingList& bindings);

/// Reads the blocks of that name:
///
///   listen {
///     ip 192.0.2.1
///     port 1500
///   }
///
/// What makes no sense is told on the standard error stream and skipped. Throws for a bad address or port.
void ParseConfig(const StringMap& options, std::istream& in, BindingList& bindings, const std::string& section);

/// Adds the host's first public address of each family.
void GetDefaults(const StringMap& options, BindingList& bindings);

/// What ParseConfig reads back as the same binding, listening on this descriptor; but for the time-out and the ports of
/// the BMC proxy.
std::string ConfigText(const Binding& binding, int fd);
