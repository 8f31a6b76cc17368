// The rules of a plan: what it saves, and what it leaves out.
#include <backup/engine/error.h>
#include <backup/engine/file_filter.h>
#include <backup/engine/helper.h>
#include <backup/engine/plan.h>
#include <backup/kit/request.h>
#include <backup/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>

#include <algorithm>
#include <set>

namespace axo_backup {
namespace {

using backup_engine::EBackup;
using backup_engine::Filter;
using backup_engine::Plan;
using backup_pages::logger;
using tvo_api::Session;

const std::string Files = "files";

std::string Required(const Session& ses, const char* name) {
  const std::string value = ses.Param(name);
  if (value.empty()) throw axo_err::Value(name, value);
  return value;
}

void CheckRight(const Session& ses, const Filter& filter) {
  if (backup_pages::IsServersOwn(filter.get("type"))) backup_pages::RequireSuper(ses, "filter", filter.get("type"));
}

/// The order in which rules are shown: whole items first, then paths, patterns before plain ones.
int Rank(const Filter& filter) {
  const std::string path = filter.get("filename");
  if (path.empty()) return 0;
  return (path.starts_with('/') ? 1 : 3) + !backup_engine::helper::contains_glob(path);
}

StringSet DataTypes(const Session& ses, const axo_xml::Xml& list) {
  StringSet types;
  for (const auto& module : list.GetNodes("/doc/module"))
    if (const std::string name = module.GetProp("name");
        ses.auth.level() >= axo_access::Super || !backup_pages::IsServersOwn(name))
      types.insert(name);
  return types;
}

class PlanDatafilter : public tvo_api::StdListAction {
 public:
  PlanDatafilter() : StdListAction("backup.plan.datafilter", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string id = ses.Param("elid");
    const Plan plan(id);
    ses.NewNode("plid", id);
    ses.NewNode("plname", plan.name());

    std::list<Filter> filters = plan.filters(), shown;
    filters.sort([](const Filter& a, const Filter& b) { return Rank(a) < Rank(b); });
    backup_engine::filter::Tree<Filter> view;
    for (const Filter& filter : filters) view.ViewInsert(filter);
    view.MakeList(&shown);
    view.DebugTree();
    long number = 0;
    for (const Filter& filter : shown) {
      ses.NewElem();
      ses.AddChildNode("num", str::Str(++number));
      ses.AddChildNode("id", filter.id());
      for (const char* value : {"type", "name", "filename", "owner", "include", "comment"})
        ses.AddChildNode(value, filter.get(value));
    }
  }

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

  void New(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    Filter filter;
    const std::string include = Required(ses, "include");
    if (include != "on" && include != "off") throw axo_err::Value("include", include);
    filter.set("include", include);
    filter.set("comment", ses.Param("comment"));
    filter.set("type", Required(ses, "type"));
    CheckRight(ses, filter);
    const bool files = filter.get("type") == Files;
    if (!files) {
      const std::string which = Required(ses, "allnames");
      if (which == "all") {
        filter.set("name", "*");
      } else if (which == "one") {
        filter.set("name", Required(ses, "name"));
      } else if (which == "pattern") {
        filter.set("pattern", "on");
        filter.set("name", Required(ses, "pattern"));
      } else {
        throw axo_err::Value("allnames", which);
      }
      filter.set("owner", ses.Param("owner"));
    }
    if (files || ses.Checked("ft_files")) filter.set("filename", Required(ses, "filename"));
    filter.CountPriority();  // a part of the id under which the list will show it

    const Plan plan(ses.Param("plid"));
    plan.AddFilter(filter);
    plan.Save(false);
    ses.NewNode("id", filter.id());
  }

  void Set(Session& ses, const std::string& elid) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    Del(ses, elid);
    New(ses);
  }

  void Del(Session& ses, const std::string& elid) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const Plan plan(ses.Param("plid"));
    plan.filters().remove_if([&](const Filter& filter) {
      if (filter.id() != elid) return false;
      CheckRight(ses, filter);
      return true;
    });
    plan.Save(false);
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
    const std::string first = BuildNameSelect(ses, list, type, owner);
    if (ses.Has("name")) ShowName(ses, ses.Param("name"), false);
    OfferModes(ses, first);
  }

 private:
  static Filter Find(const Session& ses, const std::string& id) {
    const Plan plan(ses.Param("plid"));
    for (const Filter& filter : plan.filters())
      if (filter.id() == id) return filter;
    throw EBackup("filter_not_found", id);
  }

  static void GetDataType(Session& ses, const Filter* filter, const axo_xml::Xml& list) {
    const StringSet types = DataTypes(ses, list);
    ses.NewSelect("type");
    for (const auto& type : types) ses.AddChildNode("msg", type);
    if (!ses.Has("type") && !filter && types.empty()) throw EBackup("no_type");
    const std::string type = ses.Has("type") ? ses.Param("type") : filter ? filter->get("type") : *types.begin();
    ses.NewNode("type", type);
    if (type == Files) ses.NewNode("ft_files", "on");
    GetOwner(ses, filter, list, type);

    static const std::string prefix = "type_";
    for (const auto& text : ses.xml.GetNodes("/doc/messages/msg"))
      if (const std::string name = text.GetProp("name"); name.starts_with(prefix))
        text.SetProp("name", name.substr(prefix.size()));
    const auto select = ses.xml.GetNode("/doc/metadata/form/field[@name='type']/select");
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
    const std::string first = BuildNameSelect(ses, list, type, owner);
    if (ses.Has("name") || filter) {
      ShowName(ses, ses.Has("name") ? ses.Param("name") : filter->get("name"),
               filter && filter->get("pattern") == "on");
    }
    OfferModes(ses, first);
  }

  static void ShowName(Session& ses, const std::string& name, bool pattern) {
    const bool all = name.empty() || name == "*";
    ses.NewNode("allnames", all ? "all" : pattern ? "pattern" : "one");
    if (!all) ses.NewNode(pattern ? "pattern" : "name", name);
  }

  static void OfferModes(Session& ses, const std::string& first) {
    ses.NewSelect("allnames");
    ses.AddChildNode("msg", "all");
    if (!first.empty()) ses.AddChildNode("msg", "one");
    ses.AddChildNode("msg", "pattern");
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

  /// Returns the first name.
  static std::string BuildNameSelect(Session& ses, const axo_xml::Xml& list, const std::string& type,
                                     const std::string& owner) {
    std::set<std::pair<std::string, std::string>> names;  // as people know it, and as the rule needs it
    for (const auto& item : list.GetNodes("/doc/elem/backup")) {
      if (item.Text("type") != type) continue;
      if (!owner.empty() && owner != "*" && item.Text("owner") != owner) continue;
      const std::string shown = item.Text("display_name"), name = item.Text("name");
      names.emplace(shown.empty() ? name : shown, name);
    }
    ses.NewSelect("name");
    for (const auto& [shown, name] : names) ses.AddChildNode("val", shown).SetNotEmptyProp("key", name);
    return names.empty() ? "" : names.begin()->first;
  }
};

}  // namespace

void MakeFilterPages() {
  new PlanDatafilter;
}

}  // namespace axo_backup
