#pragma once
#include <tvoapi/action.h>

#include <string>

namespace tvo_api::userrights {

/// The rows of a page about one subject.
class Rows {
 public:
  /// Begins the name of an entry that is a branch of other functions.
  static const std::string Spec;

  /// `seen` are the functions that were opened on the way here.
  Rows(Session& ses, const std::string& subject, const StringSet& seen);

  /// Shows what the subject may do with a function. Without a caption it isn't shown.
  void Show(const std::string& caption, const std::string& func, const std::string& kind);
  void ShowBranch(const std::string& name, const std::string& caption);

  /// The file of functions that no menu or toolbar reaches.
  std::string SpecFile() const;

 private:
  void ShowAccess(int access);
  void ShowFields(const std::string& func, bool has_fields);
  void ShowFilter(const std::string& func, const axo_xml::Xml& metadata, bool granted);
  bool LeadsOn(const std::string& func, const axo_xml::Xml& metadata) const;

  Session& ses_;
  const std::string subject_;
  const int level_;
  const StringSet seen_;
};

}  // namespace tvo_api::userrights
