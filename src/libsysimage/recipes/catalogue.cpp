#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <libsysimage/recipes.h>
#include <tvoapi/stdconfig.h>

#include <atomic>
#include <ctime>

static axo_log::Module logger("quimbar", "core");

namespace recipe {

namespace {

constexpr std::time_t FirstFetchPause = 600;  // seconds, after one that failed

axo_thread::SafeLock refresh_lock;
std::atomic<std::time_t> first_fetch = 0;

// Whatever an archive holds, only root gets to it.
void MakeDir(const std::string& path) {
  const axo_file::Attrs attrs(0700);
  axo_file::MkDir(path, &attrs);
}

void Unpack(const std::string& location, const std::string& dir) {
  const std::string last = str::CRGetWord(location, '/');
  const std::string name = ostemplate::IsEntryName(last) ? last : "recipes.tar.gz";
  ostemplate::Fetch(location, dir + "/" + name, 600);
  if (const auto [status, said] = ostemplate::Unpack(dir + "/" + name, dir, 600); status != 0) {
    AXO_LOG(logger, ERROR, "extract failed: '%s'", said.c_str());
    throw axo_err::Error("recipe", "extract", str::Str(status));
  }
  axo_file::Remove(dir + "/" + name);
}

RecipeInfo Describe(const std::string& id, const std::string& repo, const std::string& path,
                    const axo_file::Info& file) {
  RecipeInfo info;
  info.id = id;
  info.repo = repo;
  info.path = path;
  info.date = axo_date::DateTime(file.Time());
  ParseFile(info);
  return info;
}

}  // namespace

RecipeRepo::RecipeRepo() : Repo("recipes", axo_cf::GetPath("RecipesURL")) {}

bool RecipeRepo::UpdateCache(const std::string& path, bool, StringSet* failed) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_thread::SafeSection section(refresh_lock);
  MakeDir(path);
  bool all = true;
  for (const auto& [id, repo] : repos) {
    try {
      const std::string dir = path + "/" + id;
      const axo_file::TmpDir fresh(dir);
      // Without an address it offers nothing.
      if (!repo.location.empty()) Unpack(repo.location, fresh.path);
      ostemplate::ReplaceDir(fresh.path, dir);
    } catch (const axo_err::Error&) {
      if (failed) failed->insert(id);
      all = false;
    }
  }
  return all;
}

void Manage::GetFromDir(const std::string& path, const std::string& repo, RecipeList& list) const {
  for (axo_file::Dir dir(path); dir.Read();) {
    const auto file = dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    if (!file.IsFile()) continue;
    const std::string id = repo + "__" + dir.name();
    RecipeInfo info = Describe(id, repo, dir.FullName(), file);
    if (info.name.empty()) continue;
    SetMethod(info);
    list[id] = info;
  }
}

bool Manage::GetFromRepos(RecipeList& list, StringSet* failed) const {
  RecipeRepo repos;
  const std::string path = recipe_dir + "/repo", builtin = path + "/" + ostemplate::BuiltinRepo;
  std::time_t last = first_fetch;
  const std::time_t now = std::time(nullptr);
  // One request fetches; the others meanwhile show what is there.
  if (!axo_file::Exists(builtin) && now - last >= FirstFetchPause && first_fetch.compare_exchange_strong(last, now)) {
    repos.UpdateCache(path, true, nullptr);
    first_fetch = axo_file::Exists(builtin) ? 0 : std::time(nullptr);
  }
  bool all = true;
  for (const auto& [id, repo] : repos.repos) {
    try {
      GetFromDir(path + "/" + id, id, list);
    } catch (const axo_err::Error&) {
      if (failed) failed->insert(id);
      all = false;
    }
  }
  return all;
}

void Manage::GetLocal(RecipeList& list) const {
  if (const std::string path = recipe_dir + "/local"; axo_file::Exists(path)) GetFromDir(path, LocalRepo, list);
}

bool Manage::List(RecipeList& list, StringSet* failed) const {
  const bool all = GetFromRepos(list, failed);
  GetLocal(list);
  ApplyLocalParams(list);
  return all;
}

RecipeInfoPtr Manage::GetById(const std::string& id, bool with_content) const {
  std::string name = id;
  const std::string repo = str::GetWord(name, "__");
  const std::string folder = recipe_dir + (repo == LocalRepo ? "/local" : "/repo/" + repo);
  const std::string written = folder + "/" + name;
  if (!ostemplate::IsEntryName(repo) || !ostemplate::IsEntryName(name) ||
      (repo != LocalRepo && !RecipeRepo().repos.contains(repo)))
    throw axo_err::Error("read", "file", written);
  const std::string path = axo_file::RealPath(written);
  const axo_file::Info file(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  // An archive may bring links to any file of the server, and to customers' own recipes.
  if (!file.IsFile() || !axo_file::IsChild(axo_file::RealPath(folder), path))
    throw axo_err::Error("read", "file", path);

  auto info = std::make_shared<RecipeInfo>(Describe(id, repo, path, file));
  SetMethod(*info);
  if (with_content) info->content = axo_file::Read(path);
  ApplyLocalParams(info);
  return info;
}

RecipeInfoPtr Manage::FindByName(const std::string& name, const StringSet& tags, bool with_content) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_LOG(logger, EXTINFO, "lookup for recipe named '%s' with one of tags '%s'", name.c_str(),
          str::Join(tags, ",").c_str());
  RecipeList list;
  List(list, nullptr);
  for (const auto& [id, info] : list) {
    if (info.name != name || !TagMatch(info, tags)) continue;
    auto found = std::make_shared<RecipeInfo>(info);
    if (with_content) found->content = axo_file::Read(info.path);
    ApplyLocalParams(found);
    return found;
  }
  return nullptr;
}

bool Manage::Exists(const std::string& id) const {
  RecipeList list;
  GetFromRepos(list, nullptr);
  GetLocal(list);
  return list.contains(id);
}

bool Manage::Delete(const std::string& id) {
  const std::string path = GetById(id, false)->path;
  const bool existed = axo_file::Exists(path);
  axo_file::Remove(path);
  DeleteLocalParams(id);
  return existed;
}

}  // namespace recipe
