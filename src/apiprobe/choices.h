#pragma once
#include <libaxo/axotypes.h>

#include <map>

#include "record.h"

/// What a form offers has other keys on every server, but the same words. A request that has chosen something gets the
/// key which these words have here. All of it is forgotten when the next test file begins.
namespace apiprobe {

// ---- Selects

inline std::map<std::string, XmlNode> FieldSlist;                          // the latest options of each select
inline std::map<std::string, std::map<std::string, XmlNode>> SelectSlist;  // all of them, when a form was seen
inline std::map<std::string, StringMap> ReplacedWizSelect;                 // the keys that a wizard has got

void GetAllSelects(const Xml& reply, const XmlNode& request);
/// For a request that is answered by a wizard's step: sends it once more, ahead, to see that step's choices.
void GetWizardSelects(const Xml& test, const XmlNode& request, const std::string& manager);
Xml GetWizardSelectData(const XmlNode& request, const std::string& manager);
void ModifySelectValues(const Xml& test, const XmlNode& request);
/// Later steps carry the choices of earlier ones along.
void ModifyNextWizardStep(const XmlNode& request);

// ---- A row of a list in a wizard

class FieldListUpdater {
 public:
  /// Finds the row of the page that has a cell of the one that was chosen in the recording.
  void PutFieldList(const Xml& test, const Xml& page, const XmlNode& request);
  void ModifyFieldListParams(const XmlNode& request) const;
  static constexpr auto& UpdateQuery = apiprobe::UpdateQuery;
  static constexpr auto& UpdateMultipartRequest = apiprobe::UpdateMultipartRequest;

  Xml step_params;
};

inline FieldListUpdater field_list_updater;

// ---- Trees

class TreeUpdater {
 public:
  void GetAllTree(const Xml& reply, const XmlNode& request);
  void UpdateTreeSVQueryNode(const XmlNode& request) const;
  static constexpr auto& UpdateQuery = apiprobe::UpdateQuery;

  Xml tree_nodes;  // one for each text, whichever tree has it
};

inline TreeUpdater tree_updater;

}  // namespace apiprobe
