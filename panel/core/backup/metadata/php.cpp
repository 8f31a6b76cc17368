/*
 * Carries a user's PHP choices into a backup and back. On saving, rows that hold only the server's
 * defaults are dropped, and the rest become elements named after the function that takes them
 * back. On restoring, each element is replayed through the query, extensions only where their
 * state differs here. AddPhp ties these classes to the names of lists and functions, and that is
 * the only way in from outside.
 */
#include <core/backup/metadata/kinds.h>

#include <algorithm>

// Versions of PHP are the server's; what the user has set for each is his.
namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

/// Only extensions that he has switched on or off himself.
class PhpExtensionsSaver : public BaseSaver {
 public:
  PhpExtensionsSaver(Query& run, const std::string& served) : BaseSaver(run, served) { bare_rows = true; }

  // The base class writes the element first, then the row's state decides its fate: "default"
  // takes it out again, "enable" renames it to func + ".resume" and "disable" to func +
  // ".suspend". The state is kept as a property because the restorer compares it with the state
  // here. Another state leaves the element under its first name.
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    const std::string state = Column("state");
    if (state == "default") return elem.Unlink();
    if (state == "enable") elem.SetProp("name", func + ".resume").SetProp("state", state);
    if (state == "disable") elem.SetProp("name", func + ".suspend").SetProp("state", state);
    return elem;
  }
};

/// The settings form, and the directives that he has set and that form doesn't.
class PhpConfSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;

  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    // The settings form goes into a document of its own first, since its fields must be in
    // managed_ before the rows pass through SaveForm. Otherwise a directive would be saved twice,
    // by the form and by its row.
    const Xml beside;
    const XmlNode settings = BaseSaver::SaveForm("", elid, beside.GetRoot(), func + ".settings", true);
    for (auto field = settings.FirstChild(); field; field = field.Next()) managed_.insert(Directive(field));
    BaseSaver::SaveList(elid, plid, node);
    const XmlNode list = node.LastChild();
    // Without fields in the form, or without a list of this function's own at the end of node, the
    // settings are left out. Otherwise they go in front of the directives.
    if (!settings.FirstChild() || !list || list.GetProp("name") != func) return;
    if (const auto first = list.FirstChild())
      first.AddPrevSibling(settings);
    else
      list.AppendChild(settings);
  }

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    // Returning node itself means that nothing was added for this row.
    if (managed_.contains(elid)) return node;
    const auto is_set = [&](const std::string& mode) { return Column(mode + "default") == "no"; };
    const StringVector modes = {"", "apache_", "cgi_", "fpm_"};  // how their columns and fields begin
    if (std::ranges::none_of(modes, is_set)) return node;
    const XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    // With only "apache_default" at "no", "apache_value" stays, while "value", "cgi_value" and
    // "fpm_value" go.
    for (const auto& mode : modes)
      if (!is_set(mode)) DropParam(elem, mode + "value");  // the server's own
    return elem;
  }

 private:
  /// What a field of the settings form writes into php.ini.
  static std::string Directive(const XmlNode& field) {
    const std::string name = field.GetProp("name");
    if (name == "time_zone") return "date.timezone";
    const StringSet errors = {"all_php_errors", "error_include_flags", "error_exclude_flags"};
    // Three fields share one directive, so any of them keeps the row "error_reporting" from being
    // saved.
    return errors.contains(name) ? "error_reporting" : name;
  }

  StringSet managed_ = {"session.save_path", "upload_tmp_dir"};  // the panel sets these, into his home
};

class PhpVersionsRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    Children children;
    FillParams(elem, query, children);
    // Set after FillParams, so that these win over fields of the same name in the element.
    query.params["elid"] = elid;
    query.params["plid"] = plid;
    report.SaveMetadataReport(query.Call(func), elid, func);
    // The children are restored whatever the call above has answered; its errors are only
    // reported.
    RestoreChildren(children, elid, plid, report);
    return false;  // there is nothing to make
  }
};

/// Switches only those that stand otherwise here. What this server lacks is left out.
class PhpExtensionsRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  // Reads the states here once, then goes through the saved ones. One saved as "enable" is sent if
  // it stands at "disable" here, and skipped if it is enabled already or has no row.
  void RestoreList(const std::string& elid, const std::string&, XmlNode list, backup2::BackupReport& report) override {
    const Xml present = query.Call(func, {{"elid", elid}});
    for (auto elem = list.FirstChild(); elem; elem = elem.Next()) {
      if (!elem.IsNode()) continue;
      const std::string name = elem.GetProp("elid");
      const auto row = present.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]");
      if (row && row.Text("state") != elem.GetProp("state"))
        BaseRestorer::RestoreElem(name, Text(present, "/doc/plid"), elem, true, report);
    }
  }
};

class PhpSettingsRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    // Passed on as existing, whatever the caller has found.
    return BaseRestorer::RestoreElem(elid, plid, elem, true, report);
  }
};

}  // namespace

void AddPhp(Kinds& kinds) {
  kinds.savers["phpextensions"] = Make<PhpExtensionsSaver, DummySaver>;
  kinds.savers["phpconf"] = Make<PhpConfSaver, DummySaver>;
  // PhpConfSaver has put this form into its own list already.
  kinds.savers["phpconf.settings"] = [](Query&, const std::string&) { return std::make_shared<DummySaver>(); };
  kinds.restorers["phpversions"] = Make<PhpVersionsRestorer, DummyRestorer>;
  kinds.restorers["phpextensions"] = Make<PhpExtensionsRestorer, DummyRestorer>;
  kinds.restorers["phpconf.edit"] = Make<PhpSettingsRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
