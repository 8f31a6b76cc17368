#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

namespace testkit {

/// Every test program runs in a folder of its own, empty at the start and removed at the end, so relative paths such
/// as "var/" and "etc/" may be used as in an installation. This is its absolute path.
const std::string& WorkDir();

/// The checkout, for fixtures, and the installation that was built from it.
std::string SourceDir();
std::string PanelDir();

/// Text of a file, and a file with that text; missing parent folders are made. Both end the test program on failure.
std::string ReadFile(const std::string& path);
void WriteFile(const std::string& path, const std::string& text);

struct Output {
  int code = 0;      // exit status; 128 + signal when a signal ended it
  std::string text;  // standard output and standard error together
};

/// Runs a line of shell and waits for it.
Output Shell(const std::string& line);

/// Puts a value into single quotes for a line of shell.
std::string Quote(const std::string& value);

}  // namespace testkit
