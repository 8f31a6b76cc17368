#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>

#include <sstream>

namespace core {
namespace {

using tvo_api::Session;

const std::string Remover = "sbin/pkgremove.sh", Queue = "feature";

// What the system's packages have added to the panel, with their versions.
StringMap Plugins() {
  axo_proc::Execute question({"sbin/pkginfo.sh", "show", "panvera-plugin-*"}, axo_proc::Execute::OutPipe);
  std::istringstream answer(question.Str());
  StringMap plugins;
  for (std::string line; std::getline(answer, line);) {
    const std::string name = str::GetWord(line, '\t');
    plugins[name] = line;
  }
  return plugins;
}

/// The plug-ins, each with a button that removes it. Modules that have to clean up behind one hang an event on this.
class ActionPlugin : public tvo_api::FormAction {
 public:
  ActionPlugin() : FormAction("plugin", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    const auto list = ses.NewNode("list").SetProp("name", "plugins");
    for (const auto& [name, version] : Plugins()) {
      const auto row = list.AppendChild("elem");
      row.AppendChild("name", name);
      row.AppendChild("version", version);
      const bool goes = axo_task::IsRuning(Remover, name, Queue);
      row.AppendChild("state", goes ? "goes" : "works");
      const auto buttons = row.AppendChild("action");
      if (!goes) buttons.AppendChild("button").SetProp("name", "delete").SetProp("type", "submit");
    }
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string name = ses.Param("name");
    if (ses.Param("clicked_button") != "delete") return;
    if (!Plugins().contains(name)) throw axo_err::Missed("plugin", name);
    axo_task::LongTask(Remover, name, Queue).SetParam(name).Start(axo_task::AtCommit | axo_task::Reenter);
    ses.NewNode("longtask").SetProp("name", Remover).SetProp("id", name).SetProp("queue", Queue);
    ses.NewBanner("plugin_goes", Session::Banner::Info)
        .SetLink("longtask", Session::Banner::Func)
        .SetParam("name", name);
    ses.Ok(Session::OkForm, "plugin");
  }
};

// Others wait for this name.
TVO_MODULE(plugin, "") {
  new ActionPlugin;
}

}  // namespace
}  // namespace core
