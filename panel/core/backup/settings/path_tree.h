#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axoxml.h>
#include <tvoapi/session.h>

#include <set>
#include <string>

namespace backup2 {

/// Files of the server in a form, one folder at a time, for choosing an archive. Super administrators see all of them,
/// others their home. A form describes one tree, the field "local_tree"; several take turns by a select field, the selector.
class PathTree {
 public:
  PathTree(tvo_api::Session& ses, const std::string& selector);

  /// Gives a tree its form field. The first one takes the described field, the others copies of it.
  void Add(const std::string& name);
  /// Adds a tree with its root alone. When that fails the form says so in its place.
  PathTree Build(const std::string& name);
  /// After all trees: shows only the chosen one.
  void BuildHides();
  /// Lists a folder; empty for the root. A file has nothing to list. Throws for what the caller may not see.
  void BuildLocal(const std::string& name, const std::string& path);
  /// The same, but what can't be listed stays empty.
  void ReBuild(const std::string& name, const std::string& path);

  void Fill(const axo_xml::XmlNode& list, const axo_file::safe::Folder& folder, const std::string& path) const;
  std::string GetFileIcon(const std::string& path) const;
  /// Whether there is nothing in it that a tree shows.
  bool IsEmptyDir(const axo_file::safe::Folder& folder) const;

 private:
  tvo_api::Session& ses_;
  std::string selector_;
  std::string last_;  // the tree whose field the next one copies
  std::set<std::string> names_;
};

// The order in a tree: folders first, each kind by name.
bool CmpValue(const std::string& a, const std::string& b);
bool CmpType(const axo_xml::XmlNode& a, const axo_xml::XmlNode& b);

}  // namespace backup2
