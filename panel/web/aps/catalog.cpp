// The administrator's pages: which applications there are, and which of their versions users may install.
#include <libaxo/axofile.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvodb/tvodb.h>
#include <web/aps/action_aps.h>
#include <web/aps/aps_settings.h>

namespace tvopriv_action_aps {
namespace {

using tvo_db::GetCache;

int CountEnabled(const std::string& name) {
  return GetCache()->Query("SELECT COUNT(*) FROM aps WHERE name=? AND userusable='on'", name)->Int();
}

void MakeDefault(const ApsCursor& version) {
  version->UserDefault = true;
  version->Post();
  GetCache()->Query("UPDATE aps SET userdefault='off' WHERE name=? AND id<>?", version->Name, version->Id);
  version->ClearCache(false);
}

class ActionAPSCatalog : public tvo_api::TableIdListAction<APS> {
 public:
  ActionAPSCatalog() : TableIdListAction("aps.catalog", axo_access::AccessAdmin, *GetCache()) {}

  std::string TableList(Session& ses, const std::string& table) const override {
    if (axo_file::Exists(ProgressIdFile)) ses.NewNode("progressid", axo_file::ReadE(ProgressIdFile));
    return "SELECT aps.name, COUNT(aps.id) AS apps_count, COUNT(sec.id) AS userusable FROM " + table +
           " AS aps LEFT JOIN " + table + " AS sec ON aps.id=sec.id AND sec.userusable='on' GROUP BY aps.name";
  }

  // Only a refresh says what there is, and from where it comes.
  void TableSet(Session&, const Record&) const override { throw axo_err::Access("function", name()); }

 private:
  struct Filter : tvo_api::DbFilterAction {
    using DbFilterAction::DbFilterAction;

    void FormTune(Session& ses) const override {
      ses.NewSelect("status");
      for (const char* status : {"any", "on", "off"}) ses.AddChildNode("msg", status);
      DbFilterAction::FormTune(ses);
    }

    std::string OnSetSingleValue(Session& ses, const axo_xml::XmlNode& field, const std::string& name,
                                 const std::string& value) const override {
      if (name != "status") return DbFilterAction::OnSetSingleValue(ses, field, name, value);
      const std::string enabled = " IN (SELECT name FROM aps WHERE userusable='on')";
      return value == "on" ? "aps.name" + enabled : value == "off" ? "aps.name NOT" + enabled : "";
    }
  };

  Filter filter_{this};
};

/// The versions of one application that the last refresh has found, by their catalogue ids.
class ActionAPSCatalogApps : public tvo_api::ExtListAction {
 public:
  ActionAPSCatalogApps() : ExtListAction("aps.catalog.apps", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    ses.NewNode("plid", ses.Param("elid"));
    const auto rows = GetCache()->Query(
        "SELECT aps.catalog_id, e.name, e.value, e.lang, aps.userusable, aps.userdefault FROM aps_entry AS e LEFT JOIN "
        "aps ON e.aps = aps.id WHERE aps.id IN (SELECT id FROM aps WHERE name = ? AND timestamp = (SELECT "
        "MAX(timestamp) FROM aps)) AND e.name IN ('name', 'version', 'release', 'summary', 'repository') ORDER BY "
        "aps.catalog_id",
        ses.Param("elid"));
    while (!rows->Eof()) {
      const std::string id = rows->AsString(0), usable = rows->AsString(4), is_default = rows->AsString(5);
      const Description about(*rows, ses.conn.lang());
      ses.NewElem();
      if (!about.repository.empty()) ses.AddChildNode("specification", about.repository);
      ses.AddChildNode("id", id);
      ses.AddChildNode("name", about.name);
      ses.AddChildNode("version", about.version);
      ses.AddChildNode("valname", about.name + " (" + about.version + ")");
      ses.AddChildNode("description", about.summary);
      ses.AddChildNode("userusable", usable);
      ses.AddChildNode("userdefault", is_default);
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    const auto rows = GetCache()->Query("SELECT name, value, lang FROM aps_entry WHERE aps = " + VersionById(elid)->Id +
                                        " AND name IN ('name', 'version', 'release', 'description')");
    std::string description;
    for (; !rows->Eof(); rows->Next()) {
      if (rows->AsString(0) == "description") {
        ChooseByLang(description, rows->AsString(1), rows->AsString(2), ses.conn.lang());
      } else {
        ses.NewNode(rows->AsString(0), rows->AsString(1));
      }
    }
    ses.NewNode("description", description);
  }

  void Resume(Session&, const std::string& elid) const override {
    const auto version = VersionById(elid);
    if (CountEnabled(version->Name) == 0) version->UserDefault = true;
    version->UserUsable = true;
    version->Post();
  }

  void Suspend(Session&, const std::string& elid) const override {
    const auto version = VersionById(elid);
    version->UserUsable = false;
    version->UserDefault = false;
    version->Post();

    StringMap left;
    GetApsMapByXpath(ListVersions(version->Name), "/doc/elem[userusable='on']", left);
    if (left.empty()) return;
    const auto rule = ApsSettings().GetVerRule(version->Name);
    auto next = rule.kind == RuleKind::Definite ? left.find(rule.version) : left.end();
    if (next == left.end()) next = rule.kind == RuleKind::Earliest ? left.begin() : std::prev(left.end());
    MakeDefault(VersionById(next->second));
  }

 private:
  struct ActionDefault : tvo_api::GroupAction {
    explicit ActionDefault(const Action* list) : GroupAction("default", axo_access::AccessAdmin, list) {}

    void ProcessOne(Session&, const std::string& elid) const override {
      const auto version = VersionById(elid);
      if (!version->UserUsable) throw axo_err::Value("userusable", "off");
      MakeDefault(version);
    }
  };

  ActionDefault default_{this};
};

struct EventRemoveInstallButton : tvo_api::Event {
  EventRemoveInstallButton() : Event("aps.catalog.apps", "aps.remove_install", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.IsGet() && !CheckDomainCount(ses)) ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='install']");
  }
};

}  // namespace

void GetApsMapByXpath(const axo_xml::Xml& reply, const std::string& xpath, StringMap& versions) {
  versions.clear();
  for (const auto& row : reply.GetNodes(xpath)) versions[row.Text("version")] = row.Text("id");
}

axo_xml::Xml ListVersions(const std::string& name) {
  return tvo_api::InternalCall("aps.catalog.apps", StringMap{{"elid", name}});
}

void AddCatalogPages() {
  new ActionAPSCatalog;
  new ActionAPSCatalogApps;
  new EventRemoveInstallButton;
}

}  // namespace tvopriv_action_aps
