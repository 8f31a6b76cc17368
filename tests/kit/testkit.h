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

/// At the top of a file whose tests run programs that the machine doesn't have, outside a System:
///
///   const testkit::Needs packages("nsd");
///
/// The test program then sees the machine's files with these Debian packages installed. Only root can have that.
struct Needs {
  explicit Needs(const char* packages);
};

/// The words to put before a program in a line of shell, so that it alone sees these packages.
std::string With(const std::string& packages);

struct Output {
  int code = 0;      // exit status; 128 + signal when a signal ended it
  std::string text;  // standard output and standard error together
};

/// Runs a line of shell and waits for it.
Output Shell(const std::string& line);

/// Puts a value into single quotes for a line of shell.
std::string Quote(const std::string& value);

}  // namespace testkit
