#pragma once
#include <core/backup/metadata/query.h>

#include <memory>
#include <string>

namespace tvopriv_action_metadata {

/// Writes the objects of one list or form into the document. This one is for what no backup holds.
class DummySaver {
 public:
  virtual ~DummySaver() = default;
  /// Adds the list to `node`, with the forms of its rows and the lists below them. `elid` and `plid` say below what it
  /// stands.
  virtual void SaveList(const std::string& elid, const std::string& plid, axo_xml::XmlNode node);
  /// Adds one object to `node` and returns it, with the fields of the form `edit_func` unless `has_edit` is false.
  virtual axo_xml::XmlNode SaveForm(const std::string& elid, const std::string& plid, axo_xml::XmlNode node,
                                    const std::string& edit_func, bool has_edit);
};

/// Whatever has a list with a form, or a form alone.
class BaseSaver : public DummySaver {
 public:
  BaseSaver(Query& run, std::string served) : query(run), func(std::move(served)) {}

  /// What fails is left out, and the log tells it.
  void SaveList(const std::string& elid, const std::string& plid, axo_xml::XmlNode node) override;
  axo_xml::XmlNode SaveForm(const std::string& elid, const std::string& plid, axo_xml::XmlNode node,
                            const std::string& edit_func, bool has_edit) override;

 protected:
  /// A column of the row that is being saved.
  std::string Column(const std::string& name) const;

  Query& query;
  std::string func;
  axo_xml::XmlNode row;    // the key's cell of that row
  axo_xml::Xml form;       // what SaveForm has read of it
  bool bare_rows = false;  // also a list without forms and lists below it has something to save
  std::string which;       // of the rows, as a condition in XPath; empty for all
};

/// The saver of a list or a menu's form.
std::shared_ptr<DummySaver> GetEditAction(Query& query, const std::string& func);

}  // namespace tvopriv_action_metadata
