// The fields for the database that a package needs, and the report on what the site offers it.
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <web/aps/package.h>

#include <algorithm>

namespace aps_common {
namespace {

using axo_xml::XmlNode;
using ProblemList = Application::ProblemList;

/// The elements "db:db" among which the user chooses.
std::vector<XmlNode> Alternatives(const XmlNode& requirements) {
  // A group under choice that holds no db:db is left out of the list.
  std::vector<XmlNode> databases;
  for (const auto& group : Children(requirements.FindNode("choice"), "requirements"))
    if (const auto database = group.FindNode("db:db")) databases.push_back(database);
  // A db:db directly among the requirements counts only when no group under choice gave one, so
  // the two sources are not mixed. Without either the list is empty, and Requirements then adds
  // nothing to the form.
  if (const auto database = requirements.FindNode("db:db"); database && databases.empty())
    databases.push_back(database);
  return databases;
}

/// The one chosen before, else the first for which there is a server.
std::string ProposeType(const std::string& chosen, const StringVector& types) {
  // An earlier choice holds only while the package still names that type; a value from elsewhere
  // falls through to the proposal.
  if (std::ranges::count(types, chosen)) return chosen;
  if (types.size() == 1) return types.front();
  // The servers are asked for only when there is something to decide. With mysql and postgresql in
  // the list and a server of type postgresql alone, the loop passes over mysql and returns
  // postgresql.
  const auto servers = tvo_api::InternalCall("db.server", "out=xml");
  for (const auto& type : types)
    if (servers.GetNode("/doc/elem[type=" + axo_xml::EscapePropValue(type) + "]")) return type;
  // The list must not be empty here or above; AddTypeField calls only when it has found a type.
  return types.front();
}

// One database gives a hidden control, several give a select. Either way the value lands in the
// node called prefix + "type", so the rest of the form reads the type from the same name.
void AddTypeField(Session& ses, Session::Page& page, const std::string& prefix, const std::vector<XmlNode>& databases) {
  const std::string name = prefix + "type";
  const bool several = databases.size() > 1;
  auto field =
      several ? page.NewField("select", name, Message(ses.xml, "type"), Message(ses.xml, "hint_type")).SetSetValues()
              : page.NewField("hidden", name);
  StringVector types;
  for (const auto& database : databases) {
    // An entry without a server type cannot be offered, and its properties would have no type to
    // be named after.
    if (!database.FindNode("db:server-type")) continue;
    types.push_back(database.Text("db:server-type"));
    for (const std::string property : {"id", "default-name", "can-use-tables-prefix"}) {
      const auto value = database.FindNode("db:" + property);
      if (!value) continue;
      // The type is part of the name, so the properties of several databases stand side by side.
      // With the prefix requirements_my_blog_ and the type mysql, the property id becomes
      // requirements_my_blog_mysql_id before escaping.
      const std::string hidden = EscapeApsField(prefix + types.back() + "_" + property);
      field.GetNode().Parent().AppendChild("input").SetProp("name", hidden).SetProp("type", "hidden");
      ses.NewNode(hidden, value.Str());
    }
  }
  if (!types.empty()) ses.NewNode(name, ProposeType(ses.Param(name), types));
  // A hidden control is complete with its value; only the select needs a list of types to choose
  // from.
  if (!several) return;
  ses.NewSelect(name);
  for (const auto& type : types) ses.AddChildNode("msg", type);
}

// Adds the controls for choosing a database and its user or making new ones. The values
// NewDatabase and NewUser in the two selects are what newname, newusername and confirm depend on.
void AddDatabaseFields(Session& ses, Session::Page& page, const std::string& prefix) {
  // The prefix goes into the control's name but not into the keys of its label and hint, so these
  // words are shared by all services.
  const auto add = [&](const char* control, const std::string& name, const std::string& words) {
    return page.NewField(control, prefix + name, Message(ses.xml, words), Message(ses.xml, "hint_" + words));
  };
  add("select", "name", "name")
      .NewIf(NewDatabase, "")
      .NewElse(prefix + "newname")
      .GetNode()
      .SetProp("setvalues", "blocking");
  add("text", "newname", "newname").SetRequired().SetCheck("dbname");

  // This hidden value decides which password controls are seen. Empty, it hides dbuser_passwd;
  // with the value "hide" it hides password and confirm instead. Its own name has no prefix,
  // unlike the names of the controls it hides.
  const auto stored = page.NewField("hidden", "hide_passwd_fields").GetNode();
  stored.AppendChild("if").SetProp("empty", "yes").SetProp("hide", prefix + "dbuser_passwd");
  for (const char* name : {"password", "confirm"})
    stored.AppendChild("if").SetProp("empty", "no").SetProp("value", "hide").SetProp("hide", prefix + name);

  auto user = add("select", "username", "username");
  user.NewIf(NewUser, "").NewElse(prefix + "newusername").NewElse(prefix + "confirm");
  user.GetNode().SetProp("setvalues", "blocking");
  add("text", "newusername", "newusername").SetRequired().SetCheck("username");
  add("password", "password", "password").SetCheckpasswd(prefix + "confirm").SetRequired();
  add("password", "confirm", "confirm");
  add("password", "dbuser_passwd", "dbuser_pasword").SetReadOnly();
}

// Puts the problems on one line for the log and the form. The key php:extension with the value
// nosuch reads "php-extension: nosuch"; values of one key are joined by commas, keys by
// semicolons.
std::string Summary(const ProblemList& problems) {
  std::string summary;
  for (const auto& [key, values] : problems)
    str::inpl::Append(summary, str::Replace(key, ":", "-") + ": " + str::Join(values, ", "), "; ");
  return summary;
}

/// The rows of the report.
class Report {
 public:
  // Both pages are made at once, the one for PHP first, whether or not rows follow. Session and
  // problems are held by reference and must outlive the report.
  Report(Session& ses, const ProblemList& problems)
      : ses_(ses),
        problems_(problems),
        php_(ses.NewPage("php_requirements", "")),
        db_(ses.NewPage("db_requirements", "")) {}

  // Turns one requirement into rows, chosen by the element's name; an element of another name adds
  // none.
  void Add(const XmlNode& requirement) {
    const std::string name = requirement.Name(), text = requirement.Str();
    if (name == "php:version") {
      // The empty key sends the mark to the search through the problems' keys: it shows a failure
      // when some key contains php:version. The rows for the bounds below carry no mark.
      Row(php_, "current_php", ses_.Param("current_php"), "", "php:version");
      for (const auto& [bound, row] : {std::pair{"min", "php_min_version"}, {"max-not-including", "php_max_version"}})
        if (!requirement.GetProp(bound).empty()) Row(php_, row, requirement.GetProp(bound));
    } else if (name == "php:extension") {
      Row(php_, Numbered("php_extension"), text, name, text);
    } else if (name == "php:functions") {
      Row(php_, Numbered("php_function"), text);
    } else if (name == "php:memory-limit" || name == "php:max-execution-time") {
      // Cuts off "php:" and takes the form of a PHP setting: php:memory-limit becomes
      // memory_limit. The required value gets the plain name, the site's own value "current_"
      // before it, and only the latter is marked.
      const std::string setting = str::Replace(name.substr(4), "-", "_");
      Row(php_, setting, text);
      Row(php_, "current_" + setting, ses_.Param(name), "php:settings", setting);
    } else if (name == "db:db") {
      AddDatabase(requirement);
    }
  }

 private:
  void AddDatabase(const XmlNode& database) {
    for (const auto& child : Children(database)) {
      if (child.Name().find("server-min") != std::string::npos) Row(db_, "db_server_min_version", child.Str());
      if (child.Name().find("server-type") != std::string::npos)
        Row(db_, "db_server_type", child.Str(), "db:db", child.Str());
    }
    // Marked as failed when some problem's key contains db:server, whatever values stand under it.
    Row(db_, "current_db", ses_.Param("current_db"), "", "db:server");
  }

  /// A row with a value to look for among the problems gets a mark.
  void Row(Session::Page& page, const std::string& name, const std::string& shown, const std::string& key = {},
           const std::string& value = {}) {
    // The control and the node with its value share a name, which is how the value gets into the
    // row.
    AppStd1::AddRequirementsField(ses_, page, name, problems_, value, key, !value.empty());
    ses_.NewNode(name, shown);
  }

  // Rows of one kind need names of their own: a counter starts at zero and is raised first, giving
  // php_extension1, then php_extension2. The kind's label and hint are copied for each number,
  // before the row that uses them is added.
  std::string Numbered(const std::string& kind) {
    const std::string row = kind + str::Str(++counts_[kind]);
    for (const std::string words : {"msg_", "hint_msg_"})
      AddMessage(ses_.xml, words + row, Message(ses_.xml, words + kind));
    return row;
  }

  Session& ses_;
  const ProblemList& problems_;
  Session::Page php_;
  Session::Page db_;
  std::map<std::string, long> counts_;
};

}  // namespace

void AppStd1::Requirements(Session& ses, const XmlNode& requirements, const std::string& service) const {
  const auto databases = Alternatives(requirements);
  if (databases.empty()) return;
  auto page = ses.NewPage("requirements", "");
  AddTypeField(ses, page, RequirementPrefix(service), databases);
  AddDatabaseFields(ses, page, RequirementPrefix(service));
  // The fields above are still on the form; only the check and its report are left out.
  if (ses.Checked("not_validate")) return;

  // The first group found stays, so mysql goes before postgresql when the package has both. With
  // neither, the node stays empty and only the common requirements are checked.
  XmlNode alternative;
  for (const std::string id : {"mysql", "postgresql"})
    if (!alternative)
      alternative = GetServicePart("requirements//root:choice//root:requirements[@id='" + id + "']", service);
  PrintAPSRequirements(ses, requirements, alternative);
}

void AppStd1::PrintAPSRequirements(Session& ses, const XmlNode& requirements, const XmlNode& alternative) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  ProblemList problems;
  Validate(ses, requirements, problems);
  if (!problems.empty()) {
    AXO_DEBUG(logger, "there was a problems with system requirements: '%s'", Summary(problems).c_str());
    // Set before the alternative is validated, so that its problems mark rows but do not make the
    // requirements as a whole fail.
    ses.NewNode("requirements_failed", "on");
    ses.NewNode("requirements_failed_str", Summary(problems));
  }
  // This problem replaces the whole report with a single row, whose mark fails if "off" is among
  // the values of domain_php.
  if (problems.contains("domain_php")) {
    auto page = ses.NewPage("php_requirements", "");
    return AddRequirementsField(ses, page, "no_php", problems, "off", "domain_php", true);
  }
  // The rows of the alternative show its own state, whatever the others' is.
  if (alternative) Validate(ses, alternative, problems);
  Report report(ses, problems);
  for (const auto& group : {requirements, alternative})
    for (const auto& requirement : Children(group)) report.Add(requirement);
}

void AppStd1::AddRequirementsField(Session& ses, Session::Page& page, const std::string& name,
                                   const ProblemList& problems, const std::string& value, const std::string& key,
                                   bool check) {
  auto field =
      page.NewField("textdata", name, Message(ses.xml, name), Message(ses.xml, "hint_" + name)).SetType("data");
  if (name.find("memory") != std::string::npos) field.SetConvert("bytes");
  const auto image = field.GetNode().Parent().AppendChild("img").SetProp("width", "16").SetProp("height", "16");
  if (!check) return;
  // If the key has problems, its values alone decide: with nosuch under php:extension, the row for
  // nosuch fails and the one for another extension passes. Without the key, only a row with
  // "current" in its name can fail, through the search in the keys.
  const bool failed = problems.contains(key)
                          ? problems.at(key).contains(value)
                          : name.find("current") != std::string::npos && FindInMapKeys(problems, value);
  DrawImage(image, !failed);
}

// Looks for a part of a key, not a whole one. An empty text would match as soon as there is one
// problem, but Row asks for a mark only with a value.
bool AppStd1::FindInMapKeys(const ProblemList& problems, const std::string& text) {
  return std::ranges::any_of(problems,
                             [&](const auto& problem) { return problem.first.find(text) != std::string::npos; });
}

void AppStd1::DrawImage(const XmlNode& node, bool passed) {
  node.SetProp("name", passed ? "passed" : "not_passed").SetProp("img", passed ? "p-lt3" : "p-lt4");
}

}  // namespace aps_common
