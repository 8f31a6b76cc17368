/*
 * Shows the form of one rule and makes a rule of what is sent back. The fields depend on each
 * other in one direction: the kind of rule decides the types, the type decides the owners, and
 * type and owner decide the names. Get fills the whole form, FormSetValues refills what depends on
 * a field that was changed, and FromForm builds the rule. The choices come from the reply of
 * GetBackupListXml, which each of them asks for anew when it needs one.
 */
#include <backup/engine/error.h>
#include <backup/kit/request.h>
#include <backup/kit/rules.h>
#include <cavortobackup/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>

namespace cavorto_backup {
namespace {

using backup_engine::EBackup;
using backup_engine::Filter;
using backup_pages::logger;
using tvo_api::Session;

/// A rule says either which items are saved ("ft_data"), or which files: the server's own, or some of items' ones.
class UserFilterList : public backup_pages::RuleList {
 public:
  void Get(Session& ses, const std::string& elid) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    Filter rule;
    for (const char* name : {"include", "comment", "filtertype", "system", "type", "owner", "name", "filename"})
      rule.set(name, "");
    if (!elid.empty()) rule = Find(ses, elid);
    // What the request carries goes first, then the default for a new rule, or the stored value
    // for a known one.
    const auto value = [&](const char* name, const std::string& first) {
      return ses.Has(name) ? ses.Param(name) : elid.empty() ? first : rule.get(name);
    };

    const auto list = backup_pages::GetBackupListXml();
    Offer(ses, "include", {"on", "off"});
    Offer(ses, "filtertype", {"ft_data", "ft_files"});
    const std::string kind = value("filtertype", "ft_data");
    ses.NewNode("filtertype", kind);
    const StringSet types = OfferTypes(ses, list, kind);
    // No module may have types for rules of files. The type is then empty, unless the request or
    // the stored rule names one.
    const std::string type = value("type", types.empty() ? "" : *types.begin());
    ses.NewNode("type", type);
    const std::string owner = value("owner", "*");
    // OfferOwners throws for a type that the list doesn't have, so an empty one must not reach it.
    if (!type.empty() && OfferOwners(ses, list, type)) ses.NewNode("owner", owner);
    OfferNames(ses, list, type, owner);
    PrepareForm(ses, list);
    if (elid.empty()) return;
    for (const char* name : {"include", "comment", "filename"}) ses.NewNode(name, rule.get(name));
    ses.NewNode("system_files", rule.get("system"));
    ShowNames(ses, rule.get("name"), rule.get("pattern") == "on");
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    AXO_LOG(logger, TRACE, "%s name='%s' value='%s'", "FormSetValues", field.c_str(), value.c_str());
    const auto list = backup_pages::GetBackupListXml();
    // The owner goes back to the star when the type changes, as the one chosen before may own
    // nothing of the new type.
    std::string type = ses.Param("type"), owner = "*";
    if (field == "filtertype") {
      const StringSet types = OfferTypes(ses, list, value);
      if (types.empty()) return;
      // The chosen type stays while the new kind still offers it. Otherwise the first of the set
      // takes its place.
      if (!types.contains(type)) type = *types.begin();
      ses.NewNode("type", type);
    } else if (field == "type") {
      type = value;
    } else if (field == "owner") {
      // The names are all that depends on the owner, so the owners aren't offered again.
      return OfferNames(ses, list, type, value);
    } else {
      return;
    }
    if (OfferOwners(ses, list, type)) ses.NewNode("owner", owner);
    OfferNames(ses, list, type, owner);
  }

 protected:
  Filter FromForm(const Session& ses) const override {
    Filter rule;
    // Fields that the chosen kind doesn't use stay empty. A rule for the server's own files, for
    // example, ends with a filename and "system" on, but without type, owner or name. The runner
    // relies on that when it matches such a rule.
    for (const char* name : {"type", "owner", "name", "filename", "pattern", "system"}) rule.set(name, "");
    rule.set("include", OneOf(ses, "include", {"on", "off"}));
    rule.set("comment", ses.Param("comment"));
    // Without the feature the kind isn't even read from the form, and the rule is one of items.
    const bool files =
        tvo_api::HasFeature("panverabackup") && OneOf(ses, "filtertype", {"ft_data", "ft_files"}) == "ft_files";
    rule.set("filtertype", files ? "ft_files" : "ft_data");
    if (files) {
      rule.set("system", OneOf(ses, "system_files", {"on", "off"}));
      rule.set("filename", Required(ses, "filename"));
      if (rule.get("system") == "on") return rule;
    }
    // Another word could stand for more than what the form offers, such as the server's own files.
    rule.set("type", OneOf(ses, "type", Types(backup_pages::GetBackupListXml(), rule.get("filtertype"))));
    TakeNames(ses, rule);
    rule.set("owner", ses.Param("owner"));
    return rule;
  }

 private:
  static void Offer(Session& ses, const char* field, const StringList& choices) {
    ses.NewSelect(field);
    for (const auto& choice : choices) ses.AddChildNode("msg", choice);
  }

  /// The modules, each by its type of the same name. For rules of files, those that let some of theirs be left out.
  static StringSet Types(const axo_xml::Xml& list, const std::string& kind) {
    // If a module vm declares the types vm and disk, only vm is offered, and for rules of files
    // only if that type has filter_files on.
    StringSet types;
    for (const auto& type : list.GetNodes("/doc/module[@name!='files']/type"))
      if (const std::string name = type.GetProp("name");
          name == type.Parent().GetProp("name") && (kind == "ft_data" || type.GetProp("filter_files") == "on"))
        types.insert(name);
    return types;
  }

  static StringSet OfferTypes(Session& ses, const axo_xml::Xml& list, const std::string& kind) {
    StringSet types = Types(list, kind);
    ses.NewSelect("type");
    for (const auto& type : types) ses.AddChildNode("msg", type);
    return types;
  }

  /// Whether things of the type belong to somebody.
  static bool OfferOwners(Session& ses, const axo_xml::Xml& list, const std::string& type) {
    // The type may come straight from the request, so it is escaped before it becomes part of the
    // path expression.
    const auto known = list.GetNode("/doc/module/type[@name=" + axo_xml::EscapePropValue(type) + "]");
    if (!known) throw EBackup("no_such_type", type);
    if (known.Parent().GetProp("owner").empty()) return false;
    // Being a set, it offers an owner of three machines once.
    StringSet owners;
    for (const auto& item : list.GetNodes("/doc/elem/backup"))
      if (item.Text("type") == type)
        if (const auto owner = item.FindNode("owner")) owners.insert(owner.Str());
    ses.NewSelect("owner");
    // The star stands for all owners and goes first.
    ses.AddChildNode("msg", "*");
    for (const auto& owner : owners) ses.AddChildNode("val", owner);
    return true;
  }

  /// What belongs to nobody hides the owner.
  static void PrepareForm(Session& ses, const axo_xml::Xml& list) {
    const auto select = NameTypes(ses);
    if (!select) return;
    // If the module user has no owner, choosing its type user hides the owner field in the form.
    for (const auto& type : list.GetNodes("/doc/module[not(@owner)]/type"))
      select.AppendChild("if").SetProp("value", type.GetProp("name")).SetProp("hide", "owner");
  }
};

}  // namespace

void MakeRulePages() {
  new UserFilterList;
}

}  // namespace cavorto_backup
