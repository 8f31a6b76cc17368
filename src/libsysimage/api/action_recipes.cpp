#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <libaxo/axothread.h>
#include <libsysimage/api/repo_pages.h>
#include <libsysimage/recipes.h>
#include <tvoapi/autotask.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/unsent.h>

#include <atomic>
#include <ctime>

static axo_log::Module logger("quimbar", "core");

namespace action_recipes {
namespace {

using recipe::AccessLevel;
using recipe::LocalRepo;
using recipe::Manage;
using recipe::RecipeInfo;
using recipe::RecipeList;
using tvo_api::Session;

constexpr char Utf8[] = "UTF-8";
constexpr char Windows[] = "WINDOWS-1251";  // batch files

constexpr char Sample[] = R"(#!/bin/sh
#
# metadata_begin
# recipe: hello_world
# tags: unix
# revision: 1
# description_ru:
# description_en:
# metadata_end
#
echo "Hello World!"
)";

// Without the setting every path would begin at "/".
std::string RecipeDir() {
  const std::string path = axo_cf::GetPath("recipedir");
  if (path.empty()) throw axo_err::Error("config", "path", "recipedir");
  return path;
}

std::string LocalPath(const std::string& name) {
  return axo_file::ConcatPath(RecipeDir(), "local", name);
}

std::string RepoDir() {
  return axo_file::ConcatPath(RecipeDir(), "repo");
}

Manage Catalogue() {
  return Manage(tvo_api::GetAxoName(), RecipeDir());
}

bool IsAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin;
}

bool HasAccess(const tvo_api::Authen& who) {
  return who.level() >= axo_access::Admin || axo_cf::FindOption("UserRecipes");
}

void AssertAccess(const Session& ses) {
  if (!HasAccess(ses.auth)) throw axo_err::Access("function", ses.action.name());
}

void AssertOwnerAccess(const Session& ses) {
  const auto info = Catalogue().GetById(ses.Param("elid"), false);
  if (IsAdmin(ses)) return;
  if (!HasAccess(ses.auth) || info->owner != ses.auth.name()) throw axo_err::Access("function", ses.action.name());
}

// What a customer may read: what is for everybody, without other customers' own recipes.
bool IsOpenTo(const Session& ses, const RecipeInfo& info) {
  return info.access == AccessLevel::Any && (info.repo != LocalRepo || info.owner == ses.auth.name());
}

recipe::RecipeInfoPtr FindVisible(Session& ses, const std::string& elid) {
  const auto info = Catalogue().GetById(elid, true);
  if (!IsAdmin(ses) && !IsOpenTo(ses, *info)) throw axo_err::Access("recipe", elid);
  return info;
}

std::string FromWindows(const std::string& text) {
  return str::Conv(Windows, Utf8).Convert(text);
}

/// By which the form knows again what it was opened with.
std::string Digest(const std::string& content) {
  return str::base64::Encode(axo_hash::Hash(axo_hash::htSha256).Update(content));
}

class RecipeAxo : public tvo_api::StdListAction {
 public:
  RecipeAxo() : StdListAction("recipeaxo", axo_access::AccessUser) {}

  // So the menu has no entry that refuses him.
  bool CheckAccess(const tvo_api::Authen& who) const override {
    return StdListAction::CheckAccess(who) && HasAccess(who);
  }

  void List(Session& ses) const override {
    AssertAccess(ses);
    RecipeList recipes;
    StringSet failed;
    Catalogue().List(recipes, &failed);
    if (!failed.empty()) ses.NewBanner("recipe_list", Session::Banner::Error).SetParam("repo", str::Join(failed, ", "));
    for (const auto& [id, info] : recipes) {
      // Administrators see no customer's own ones.
      if (info.repo == LocalRepo && info.owner != (IsAdmin(ses) ? "" : ses.auth.name())) {
        AXO_DEBUG(logger, "skip recipe '%s' by owner mismatch", id.c_str());
        continue;
      }
      if (IsAdmin(ses) || info.access == AccessLevel::Any) Row(ses, info);
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    AssertAccess(ses);
    const auto encodings = ses.NewSelect("encoding");
    for (const char* name : {Utf8, Windows}) encodings.AppendChild("val", name);
    const auto errors = ses.NewSelect("saveerror");
    for (const char* name :
         {"saveerror_other", "saveerror_exists_file", "saveerror_exists_recipe", "saveerror_changed"})
      errors.AppendChild("msg", name);
    std::string encoding = Utf8;
    if (elid.empty()) {
      ses.NewNode("filename", GenFileName());
      ses.NewNode("fdata", Sample);
    } else {
      const auto info = FindVisible(ses, elid);
      std::string content = info->content;
      if (info->path.ends_with(".bat")) {
        try {
          content = FromWindows(content);
          encoding = Windows;
        } catch (const axo_err::Error&) {
          AXO_LOG(logger, WARNING, "cannot convert '%s' from WINDOWS-1251 to UTF-8", info->path.c_str());
        }
      }
      ses.NewNode("name", info->name);
      ses.NewNode("remote_repository", info->repo == LocalRepo ? "" : "yes");
      ses.NewNode("filename", axo_file::Name(info->path));
      ses.NewNode("filename_old", axo_file::Name(info->path));
      ses.NewNode("fdata", content);
      ses.NewNode("digest", Digest(info->content));
      // Whoever was told that it has changed may write over that.
      if (ses.Param("internal_error").find("object=\"changed\"") != std::string::npos)
        ses.xml.RemoveNodes("/doc/metadata/form/field/input[@name='digest']");
    }
    ses.NewNode("encoding", encoding);
    if (const auto area = ses.xml.GetNode("/doc/metadata/form/field[@name='fdata']/textarea"))
      area.SetProp("code", encoding == Windows ? "batchfile" : "sh");
  }

  void Set(Session& ses, const std::string& elid) const override {
    tvo_api::KeepUnsent(ses, [&](Session& form) { Get(form, elid); });
    Save(ses);
  }
  void New(Session& ses) const override { ses.NewNode("elid", Save(ses)); }

  void Del(Session& ses, const std::string& elid) const override {
    AssertOwnerAccess(ses);
    Catalogue().Delete(elid);
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field == "apply") {
      Apply(ses);
    } else if (field == "encoding") {
      const std::string elid = ses.Param("elid");
      if (elid.empty()) {
        ses.NewNode("cr", str::OnOff(value == Windows));
        return;
      }
      AssertAccess(ses);
      const auto info = FindVisible(ses, elid);
      if (value == Windows) ses.NewNode("fdata", FromWindows(info->content));
    }
  }

 private:
  static void Row(Session& ses, const RecipeInfo& info) {
    ses.NewElem();
    ses.AddChildNode("id", info.id);
    ses.AddChildNode("name", info.name);
    ses.AddChildNode("revision", info.revision);
    ses.AddChildNode("access", recipe::AccessLevelToStr(info.access));
    ses.AddChildNode("tags", str::Join(info.tags, ","));
    ses.AddChildNode("repo", info.repo.empty() ? LocalRepo : info.repo);
    ses.AddChildNode("date", info.date.AsDateTime());
    for (const std::string& lang : {ses.conn.lang(), std::string("en")}) {
      const auto text = info.descriptions.find(lang);
      if (text == info.descriptions.end() || text->second.empty()) continue;
      ses.AddChildNode("description", text->second);
      break;
    }
    ses.AddChildNode("filename", info.path);
  }

  static std::string GenFileName() {
    std::uint32_t number = 1;
    while (number != ~0U && axo_file::Exists(LocalPath("recipe_" + std::to_string(number)))) ++number;
    return "recipe_" + std::to_string(number);
  }

  // Saves without leaving the form, which shows how it went.
  void Apply(Session& ses) const {
    try {
      // Customers send no file name.
      const std::string name = Save(ses).substr(std::string(LocalRepo).size() + 2);
      ses.NewNode("filename_old", name);
      ses.NewNode("digest", Digest(axo_file::Read(LocalPath(name))));
      ses.NewNode("remote_repository", "");
      ses.NewNode("savetime", axo_date::DateTime().AsDateTime());
      ses.NewNode("saveerror_trigger", "");
    } catch (const axo_err::Error& e) {
      axo_job::Rollback();  // the request goes on, and would make the half of it final
      ses.NewNode("savetime", "");
      ses.NewNode("saveerror_trigger", "on");
      const bool changed = e.object() == "changed";
      if (changed) ses.NewNode("digest", "");  // the next time it is written over
      ses.NewNode("saveerror", e.type() == "exists" ? "saveerror_exists_" + e.object()
                               : changed            ? "saveerror_changed"
                                                    : "saveerror_other");
    }
  }

  static void PrepareToSave(const Session& ses, RecipeInfo& info) {
    if (!IsAdmin(ses)) info.owner = ses.auth.name();
    info.content = ses.Param("fdata");
    const bool crlf = info.content.find("\r\n") != std::string::npos;
    AXO_DEBUG(logger, "text '%s' has rn %s", info.content.c_str(), str::OnOff(crlf).c_str());
    Catalogue().ParseContent(info);
    if (info.name.empty() || !test::AsciiPrintable(info.name))
      throw axo_err::Error("recipe", "attr", info.name).add_param("attr", "recipe");
    if (ses.Param("encoding") == Windows) {
      info.content = str::Conv(Utf8, Windows).Convert(info.content);
      if (!crlf) str::inpl::Replace(info.content, "\n", "\r\n");
    } else {
      str::inpl::Replace(info.content, "\r\n", "\n");
      if (!info.content.ends_with('\n')) info.content += '\n';
    }
  }

  std::string Save(Session& ses) const {
    AssertAccess(ses);
    const bool admin = IsAdmin(ses);
    const std::string old_name = axo_file::Name(ses.Param("filename_old"));
    const bool is_new = old_name.empty() || ses.Param("remote_repository") == "yes";
    const std::string name = admin ? ses.Param("filename") : is_new ? GenFileName() : old_name;
    if (name.empty()) throw axo_err::Value("filename", "");
    if (!ostemplate::IsEntryName(name)) throw axo_err::Value("filename", "/");

    RecipeInfo info;
    info.id = std::string(LocalRepo) + "__" + name;
    info.repo = LocalRepo;
    info.path = LocalPath(name);
    PrepareToSave(ses, info);
    Manage catalogue = Catalogue();
    RecipeList all;
    catalogue.List(all, nullptr);
    // Of two requests that found the same name free, the second one is refused.
    static axo_thread::SafeLock files;
    const axo_thread::SafeSection section(files);
    if (is_new) {
      AssertNew(info, name, all);
      const axo_file::Attrs own(0700);
      axo_file::MkDir(LocalPath(""), &own);
      catalogue.DeleteLocalParams(info.id);  // of a former file of that name
    } else {
      const std::string old_id = std::string(LocalRepo) + "__" + old_name;
      const auto old = all.find(old_id);
      // A file that isn't listed has no owner whom one could ask.
      if (!admin && (old == all.end() || old->second.owner != ses.auth.name()))
        throw axo_err::Access("recipe", info.id);
      const std::string opened = ses.Param("digest"), now = axo_file::ReadE(LocalPath(old_name));
      if (!opened.empty() && opened != Digest(now) && info.content != now)
        throw axo_err::Error("recipe", "changed", old_name);
      if (name != old_name) {
        if (axo_file::Exists(info.path)) throw axo_err::Exists("file", name);
        catalogue.DeleteLocalParams(info.id);
        if (old != all.end()) CopyParams(catalogue, old->second, info.id);
        // The old name keeps its own: after a kill the file comes back, and without them it would be open to everybody.
        if (ostemplate::IsEntryName(old_name)) new axo_job::RemoveFile(LocalPath(old_name));
      }
    }
    if (!admin && is_new) catalogue.SetOwner(info.id, ses.auth.name());
    new axo_job::CreateFile(info.path, info.content);
    if (!is_new && name != old_name) ses.NewNode("elid", info.id);
    return info.id;
  }

  static void AssertNew(const RecipeInfo& info, const std::string& name, const RecipeList& all) {
    if (axo_file::Exists(info.path)) throw axo_err::Exists("file", name);
    for (const auto& [id, other] : all)
      if (other.name == info.name && other.revision == info.revision &&
          (other.repo != LocalRepo || other.owner == info.owner))
        throw axo_err::Exists("recipe", info.name + " rev." + info.revision);
  }

  // Without them a recipe for administrators would be open to everybody under its new name.
  static void CopyParams(Manage& catalogue, const RecipeInfo& from, const std::string& to) {
    if (from.access != AccessLevel::Any) catalogue.SetAccessLevel(to, from.access);
    if (!from.owner.empty()) catalogue.SetOwner(to, from.owner);
  }
};

class RecipeAxoProps : public tvo_api::FormAction {
 public:
  explicit RecipeAxoProps(const Action* parent) : FormAction("props", axo_access::AccessAdmin, parent) {}
  void Get(Session& ses, const std::string& elid) const override {
    const auto levels = ses.NewSelect("access");
    for (const auto level : {AccessLevel::Any, AccessLevel::Admin, AccessLevel::None})
      levels.AppendChild("msg", recipe::AccessLevelToStr(level));
    const auto info = Catalogue().GetById(elid, true);
    ses.NewNode("access", recipe::AccessLevelToStr(info->access));
    ses.NewNode("name", info->name);
  }
  void Set(Session& ses, const std::string& elid) const override {
    Manage catalogue = Catalogue();
    if (!catalogue.Exists(elid)) throw axo_err::Value("elid", elid);
    if (ses.Has("access")) catalogue.SetAccessLevel(elid, recipe::StrToAccessLevel(ses.Param("access")));
  }
};

class Repo : public RepoPages {
 public:
  using RepoPages::RepoPages;

 protected:
  std::unique_ptr<ostemplate::Repo> Load() const override { return std::make_unique<recipe::RecipeRepo>(); }
  std::string Folder() const override { return RepoDir(); }
  std::string DefaultMark(const std::string&, bool builtin) const override { return str::OnOff(builtin); }
  // "__" ends the repository's name in a recipe's id.
  bool IsGoodName(const std::string& name) const override {
    return ostemplate::IsEntryName(name) && name.find("__") == std::string::npos;
  }
  std::string WantedFile(const std::string& location) const override { return axo_file::Name(location); }
  void OnDeleted(const std::string& name) const override {
    if (ostemplate::IsEntryName(name)) new axo_job::RemoveFile(axo_file::ConcatPath(RepoDir(), name));
  }
};

class Update : public tvo_api::Action {
 public:
  explicit Update(const Action* parent) : Action("update", parent->access(), parent) {}
  void Execute(Session& ses) const override {
    AssertAccess(ses);
    // Customers can't keep the server busy with downloads.
    static std::atomic<std::time_t> last = 0;
    const std::time_t now = std::time(nullptr);
    if (!IsAdmin(ses) && now - last < 600) {
      ses.NewBanner("recipe_update_success", Session::Banner::Info);
    } else {
      last = now;
      recipe::RecipeRepo repos;
      Refresh(ses, repos, RepoDir(), true, "recipe_update_failed");
    }
    ses.Ok();
  }
};

}  // namespace

TVO_MODULE(recipes, "") {
  if (axo_cf::GetPath("recipedir").empty()) return;  // this server has none
  const auto list = new RecipeAxo;
  new RecipeAxoProps(list);
  new Repo(list);
  new Update(list);
  tvo_api::task::Schedule(
      axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl -m " + tvo_api::GetAxoName() + " ") +
          "recipeaxo.update",
      tvo_api::task::Daily(), "Veltrano OS recipes update task");
}

}  // namespace action_recipes
