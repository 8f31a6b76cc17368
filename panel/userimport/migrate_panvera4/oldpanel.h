#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// The previous major version's panel on this server, reached through its own programs.
namespace migrate {

constexpr char OldPanelDir[] = "/usr/local/panvera";
constexpr char OldPanelProgram[] = "/usr/local/panvera/bin/panvera";

/// Throws std::runtime_error unless the old panel's program is there and runs.
void CheckAxo4();

/// Calls a function of the old panel and returns its reply. A refusal is a reply too, in which the caller finds nothing
/// of what he looks for; the administrator is told. Throws for an answer that is no XML. With the parameter "su" it
/// answers as that user.
axo_xml::Xml CallFunc(const std::string& function, const StringMap& params = {});

/// Whether the server has a package of that name.
bool PackageInstalled(const std::string& name);

/// Whether the word is in the text: the old panel tells its programs' names only in passing.
inline bool Holds(const std::string& text, const char* word) {
  return text.find(word) != std::string::npos;
}

/// What the old panel consists of, read once for all who collect from it.
struct OldPanel {
  /// Active features with their versions, options that are on, registered paths, and all functions.
  StringMap features;
  StringSet options;
  StringMap paths;
  StringSet functions;

  bool Offers(const std::string& function) const { return functions.contains(function); }
};

}  // namespace migrate
