#pragma once
#include <backup/engine/plan.h>
#include <tvoapi/action_kinds.h>

#include <string>

/// The list "backup.plan.datafilter": the rules of the plan "elid", and the form of one of them.
namespace backup_pages {

class RuleList : public tvo_api::StdListAction {
 public:
  RuleList() : StdListAction("backup.plan.datafilter", axo_access::AccessAdmin) {}
  void List(tvo_api::Session& ses) const override;
  void New(tvo_api::Session& ses) const override;
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void Del(tvo_api::Session& ses, const std::string& elid) const override;

 protected:
  /// The rule that the form says. Throws axo_err::Value for what is missing or makes no sense.
  virtual backup_engine::Filter FromForm(const tvo_api::Session& ses) const = 0;

  /// A rule of the plan "plid". Throws EBackup("filter_not_found").
  static backup_engine::Filter Find(const tvo_api::Session& ses, const std::string& id);
  /// A parameter's value. Throws axo_err::Value when it is empty.
  static std::string Required(const tvo_api::Session& ses, const char* name);
  /// The value, which must be one of these.
  static std::string OneOf(const tvo_api::Session& ses, const char* name, const StringSet& choices);
  /// Takes over which items the form means: all, one, or those that fit a pattern.
  static void TakeNames(const tvo_api::Session& ses, const backup_engine::Filter& rule);
  /// Shows that again.
  static void ShowNames(tvo_api::Session& ses, const std::string& name, bool pattern);
  /// Offers the things of a type in a reply of "backup.list", by the names that people know, and these ways.
  static void OfferNames(tvo_api::Session& ses, const axo_xml::Xml& list, const std::string& type,
                         const std::string& owner);
  /// Gives the types' texts to the choices of the field "type", and returns that field; none without a form.
  static axo_xml::XmlNode NameTypes(tvo_api::Session& ses);

 private:
  static void Add(tvo_api::Session& ses, const backup_engine::Plan& plan, const backup_engine::Filter& rule);
  static void Drop(const tvo_api::Session& ses, const backup_engine::Plan& plan, const std::string& id);
};

}  // namespace backup_pages
