// The rules of a plan: what it saves, and what it leaves out.
#include <backup/engine/error.h>
#include <backup/engine/plan.h>
#include <backup/kit/request.h>
#include <backup/kit/rules.h>
#include <backup/private.h>
#include <libaxo/axostr.h>

#include <algorithm>

namespace axo_backup {
namespace {

using backup_engine::EBackup;
using backup_engine::Filter;
using backup_pages::logger;
using tvo_api::Session;

const std::string Files = "files";

StringSet DataTypes(const Session& ses, const axo_xml::Xml& list) {
  StringSet types;
  for (const auto& module : list.GetNodes("/doc/module"))
    if (const std::string name = module.GetProp("name");
        ses.auth.level() >= axo_access::Super || !backup_pages::IsServersOwn(name))
      types.insert(name);
  return types;
}

class PlanDatafilter : public backup_pages::RuleList {
 public:
  void Get(Session& ses, const std::string& elid) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const auto list = backup_pages::GetBackupListXml();
    ses.NewSelect("include");
    for (const char* choice : {"on", "off"}) ses.AddChildNode("msg", choice);
    if (elid.empty()) return GetDataType(ses, nullptr, list);

    const Filter filter = Find(ses, elid);
    ses.NewNode("include", filter.get("include"));
    ses.NewNode("comment", filter.get("comment"));
    if (const std::string path = filter.get("filename"); !path.empty()) {
      ses.NewNode("ft_files", "on");
      ses.NewNode("filename", path);
    }
    GetDataType(ses, &filter, list);
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string&) const override {
    if (field == "type") {
      for (const char* param : {"owner", "name"}) ses.DelParam(param);  // of the type before
      return GetDataType(ses, nullptr, backup_pages::GetBackupListXml());
    }
    if (field != "owner") return;
    const auto list = backup_pages::GetBackupListXml();
    const std::string type = ses.Param("type"), owner = ses.Has("owner") ? ses.Param("owner") : "*";
    BuildOwnerSelect(ses, list, type);
    ses.NewNode("owner", owner);
    OfferNames(ses, list, type, owner);
    if (ses.Has("name")) ShowNames(ses, ses.Param("name"), false);
  }

 protected:
  Filter FromForm(const Session& ses) const override {
    Filter rule;
    rule.set("include", OneOf(ses, "include", {"on", "off"}));
    rule.set("comment", ses.Param("comment"));
    rule.set("type", Required(ses, "type"));
    const bool files = rule.get("type") == Files;
    if (!files) {
      TakeNames(ses, rule);
      rule.set("owner", ses.Param("owner"));
    }
    if (files || ses.Checked("ft_files")) rule.set("filename", Required(ses, "filename"));
    return rule;
  }

 private:
  static void GetDataType(Session& ses, const Filter* filter, const axo_xml::Xml& list) {
    const StringSet types = DataTypes(ses, list);
    ses.NewSelect("type");
    for (const auto& type : types) ses.AddChildNode("msg", type);
    if (!ses.Has("type") && !filter && types.empty()) throw EBackup("no_type");
    const std::string type = ses.Has("type") ? ses.Param("type") : filter ? filter->get("type") : *types.begin();
    ses.NewNode("type", type);
    if (type == Files) ses.NewNode("ft_files", "on");
    GetOwner(ses, filter, list, type);

    const auto select = NameTypes(ses);
    if (!select) return;
    const auto hide = [&select](const axo_xml::XmlNode& of, const char* field) {
      select.AppendChild("if").SetProp("value", of.GetProp("name")).SetProp("hide", field);
    };
    for (const auto& module : list.GetNodes("/doc/module[not(@showowner)]")) hide(module, "owner");
    for (const auto& inner : list.GetNodes("/doc/module/type[not(@filter_files)]"))
      for (const char* field : {"ft_files", "filename"}) hide(inner, field);
  }

  static void GetOwner(Session& ses, const Filter* filter, const axo_xml::Xml& list, const std::string& type) {
    BuildOwnerSelect(ses, list, type);
    const std::string owner = ses.Has("owner") ? ses.Param("owner") : filter ? filter->get("owner") : "*";
    ses.NewNode("owner", owner);
    GetDataName(ses, filter, list, type, owner);
  }

  static void GetDataName(Session& ses, const Filter* filter, const axo_xml::Xml& list, const std::string& type,
                          const std::string& owner) {
    OfferNames(ses, list, type, owner);
    if (ses.Has("name") || filter) {
      ShowNames(ses, ses.Has("name") ? ses.Param("name") : filter->get("name"),
                filter && filter->get("pattern") == "on");
    }
  }

  static void BuildOwnerSelect(Session& ses, const axo_xml::Xml& list, const std::string& type) {
    const auto modules = list.GetNodes("/doc/module");
    if (std::none_of(modules.begin(), modules.end(),
                     [&type](const axo_xml::XmlNode& module) { return module.GetProp("name") == type; }))
      throw EBackup("no_such_module", type);
    StringSet messages, names;
    for (const auto& item : list.GetNodes("/doc/elem/backup")) {
      if (item.Text("type") != type) continue;
      if (const auto owner = item.FindNode("owner"))
        (owner.GetProp("type") == "msg" ? messages : names).insert(owner.Str());
    }
    ses.NewSelect("owner");
    ses.AddChildNode("msg", "*");
    for (const auto& message : messages) ses.AddChildNode("msg", message);
    for (const auto& name : names) ses.AddChildNode("val", name);
  }
};

}  // namespace

void MakeFilterPages() {
  new PlanDatafilter;
}

}  // namespace axo_backup
