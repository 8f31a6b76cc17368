/*
 * Gives the tests a direct way to PathTree: with a path the action returns that folder's rows, and
 * without one it builds a small form, has two trees put in place of its single one and returns the
 * outcome as text.
 */
#include <core/backup/settings/path_tree.h>
#include <tvoapi/action.h>

namespace {

/// Lists the folder "path"; without one, shows what becomes of a form's description with two trees.
class TreeForm : public tvo_api::ConstAction {
 public:
  TreeForm() : ConstAction("treeform", axo_access::AccessUser) {}

  void Execute(tvo_api::Session& ses) const override {
    if (ses.Has("path")) return backup2::PathTree(ses, "").ReBuild("files", ses.Param("path"));
    const auto form = ses.NewNode("metadata").AppendChild("form");
    form.AppendChild("field").SetProp("name", "local_tree").AppendChild("tree").SetProp("name", "local_tree");
    const auto type = form.AppendChild("field").AppendChild("select").SetProp("name", "type");
    type.AppendChild("if").SetProp("value", "url").SetProp("hide", "local_tree");
    form.AppendChild("field").AppendChild("select").SetProp("name", "source");
    backup2::PathTree tree(ses, "source");
    tree.Build("here");
    tree.Build("there");
    tree.BuildHides();
    std::string text;
    // Writes value, ">", name and hide of each node, so an "if" for url that hides "there" becomes
    // "url>there ".
    for (const auto& each : ses.xml.GetNodes("/doc/metadata/form//*[@name or @hide]"))
      text += each.GetProp("value") + ">" + each.GetProp("name") + each.GetProp("hide") + " ";
    ses.NewNode("form", text);
  }
};

TVO_MODULE(treeform, "tvodb") {
  new TreeForm;
}

}  // namespace
