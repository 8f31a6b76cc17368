#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

// The files in a user's backup, and what the administrator leaves out.
namespace {

/// Adds the lines of a file of ours. A missing file has none.
void AddExcluded(tvo_api::Session& ses, const std::string& name, const std::string& path, bool relative) {
  ses.NewNode(name);
  for (std::string text = axo_file::Exists(path) ? axo_file::Read(path) : ""; !text.empty();) {
    std::string line = str::GetWord(text, '\n');
    if (relative) line.erase(0, std::min(line.find_first_not_of('/'), line.size()));
    ses.AddChildNode("exclude", str::Trim(line));
  }
}

struct EventItemInfo : tvo_api::Event {
  EventItemInfo() : Event("backup2.item.info", "user", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const std::string name = ses.Param("elid");
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!user->FindByField(user->Name, name)) return;
    const auto [root, folder] = axo_file::SplitPath(user->Home);
    const bool server = name == "root";
    if (!server && folder != "data") return;

    ses.NewNode("files").SetProp("root", server ? "/" : root);
    const std::string panel = axo_file::GetCurrentDir().substr(1);
    for (const std::string& each :
         server ? StringVector{"etc", panel + "/etc", panel + "/var/userconf"} : StringVector{folder})
      ses.AddChildNode("folder", each);
    AddExcluded(ses, "exclude_file", "etc/panvera_backup2.exclude", true);
    // A copy of a database that is being written is none: it makes one itself.
    if (server) ses.AddChildNode("exclude", panel + "/etc/*.db*");
    AddExcluded(ses, "exclude_db", "etc/panvera_backup2.exclude_db", false);
    if (!server) return;
    const auto system = ses.NewNode("system");
    for (axo_file::Dir dir("etc"); dir.Read();)
      if (dir.HasExt(".db")) system.AppendChild("spec").SetProp("type", "sqlite").SetProp("name", dir.name());
  }
};

TVO_MODULE(role_info, "") {
  new EventItemInfo;
}

}  // namespace
