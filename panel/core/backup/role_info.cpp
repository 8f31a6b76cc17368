#include <core/backup/pieces.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <mutex>

// The files in a user's backup, and what the administrator leaves out.
namespace {

const std::string Data = "data";

/// Adds the lines of a file of ours. A missing file has none.
void AddExcluded(tvo_api::Session& ses, const std::string& name, const std::string& path, bool relative) {
  ses.NewNode(name);
  for (std::string text = axo_file::ReadAny(path); !text.empty();) {
    std::string line = str::GetWord(text, '\n');
    if (relative) line.erase(0, std::min(line.find_first_not_of('/'), line.size()));
    ses.AddChildNode("exclude", str::Trim(line));
  }
}

/// The folder above the user's home; empty when he has none. Archives hold it as "data", wherever it lies and whatever
/// its name is: one that an earlier panel has made gets a link of that name, where only root writes.
std::string PlaceOf(const tvo_db::User& user) {
  const std::string home = axo_file::GoodPath(user.Home);
  const auto [above, name] = axo_file::SplitPath(home);
  if (name == Data) return above;
  if (name.empty() || !axo_file::Info(home, axo_file::IgnoreMissed).IsDir()) return {};
  const std::string place = backup2::PlaceBesideHomes(user.Name), link = axo_file::ConcatPath(place, Data);
  static std::mutex alone;  // each program that restores or saves him asks
  const std::lock_guard section(alone);
  if (axo_file::Exists(link) && axo_file::ReadLink(link) == home) return place;
  const axo_file::Attrs passable(0711), readable(0755);  // he reads the link there, and nobody learns who else has one
  axo_file::MkDir(axo_file::SplitPath(place).first, &passable);
  axo_file::MkDir(place, &readable);
  axo_file::Remove(link);
  axo_file::MkLink(home, link);
  return place;
}

struct EventItemInfo : tvo_api::Event {
  EventItemInfo() : Event("backup2.item.info", "user", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const std::string name = ses.Param("elid");
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!user->FindByField(user->Name, name)) return;
    const bool server = name == "root";
    // Other administrators have root's home: whoever had their name before must not come back there.
    if (!server && user->Level != axo_access::User) return;
    const std::string place = server ? "/" : PlaceOf(*user);
    if (place.empty()) return;

    ses.NewNode("files").SetProp("root", place);
    const std::string panel = axo_file::GetCurrentDir().substr(1);
    // The administrators' jobs lie in root's table alone.
    const StringVector own = {"etc", panel + "/etc", panel + "/var/userconf", "var/spool/cron/crontabs/root"};
    for (const std::string& each : server ? own : StringVector{Data}) ses.AddChildNode("folder", each);
    AddExcluded(ses, "exclude_file", "etc/panvera_backup2.exclude", true);
    // A copy of a database that is being written is none: it makes one itself.
    if (server) ses.AddChildNode("exclude", panel + "/etc/*.db*");
    // PHP keeps its compiled scripts there, and makes them anew.
    if (!server)
      for (const std::string folder : {"bin-tmp", "mod-tmp"})
        ses.AddChildNode("exclude", axo_file::ConcatPath(Data, folder, "*/*.bin"));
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
