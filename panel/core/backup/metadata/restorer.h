#pragma once
#include <core/backup/metadata/query.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace tvopriv_action_metadata {

/// Makes the objects of a document again. This one is for what is left alone.
class DummyRestorer {
 public:
  virtual ~DummyRestorer() = default;
  /// Whether the panel took it. An object that `exists` is changed to what the document says.
  virtual bool RestoreElem(const std::string& elid, const std::string& plid, axo_xml::XmlNode elem, bool exists,
                           backup2::BackupReport& report);
  /// `elid` and `plid` say below what the list stands. One object that fails doesn't stop the next.
  virtual void RestoreList(const std::string& elid, const std::string& plid, axo_xml::XmlNode list,
                           backup2::BackupReport& report);
};

/// Sends the saved fields to the function that the object names. What fails is in the report.
class BaseRestorer : public DummyRestorer {
 public:
  /// `served` is the name of the object or list that it is made for.
  BaseRestorer(Query& run, std::string served) : query(run), func(std::move(served)) {}

  bool RestoreElem(const std::string& elid, const std::string& plid, axo_xml::XmlNode elem, bool exists,
                   backup2::BackupReport& report) override;
  void RestoreList(const std::string& elid, const std::string& plid, axo_xml::XmlNode list,
                   backup2::BackupReport& report) override;

  /// Whether a list's reply has a row with that key.
  static bool RestoreObjectExist(const axo_xml::Xml& list, const std::string& elid);

 protected:
  /// Calls the object's function with the parameters of `query`. The `saved` fields that are marked as "generated" then
  /// get into the report.
  virtual axo_xml::Xml Send(const std::string& name, const axo_xml::Xml& saved);

  Query& query;
  std::string func;
};

/// Nodes below an object or list, each with its restorer.
using Children = std::vector<std::pair<axo_xml::XmlNode, std::shared_ptr<DummyRestorer>>>;

/// The restorer of an object or list of that name.
std::shared_ptr<DummyRestorer> GetRestorer(Query& query, const std::string& name);

/// Makes the saved fields the parameters of the next call, but for those that say who calls and how: documents come
/// from customers too. Returns the fields with their attributes, and adds the lists and objects below to `children`.
axo_xml::Xml FillParams(const axo_xml::XmlNode& elem, Query& query, Children& children);

/// Restores what stands below the object `elid`.
void RestoreChildren(const Children& children, const std::string& elid, const std::string& plid,
                     backup2::BackupReport& report);

/// Puts addresses of this server in place of those that it doesn't have. `slist` names the form's choice of addresses,
/// unless it is named like the field.
void UpdateIpAddress(Query& query, const axo_xml::XmlNode& elem, const std::string& param, const std::string& slist);

/// Whether that site or mail domain, whose form names its certificate in `field`, has one that browsers trust. It
/// stays: the saved one can have ended since.
bool HasGoodCertificate(Query& query, const std::string& form, const std::string& elid, const std::string& field);

/// DNS records: what has no record type comes first, and a name server behind its own address.
bool SortRecordType(const Children::value_type& a, const Children::value_type& b);

}  // namespace tvopriv_action_metadata
