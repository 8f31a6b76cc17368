#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axotypes.h>
#include <libsysimage/ostemplates_common.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace axo_xml {
class XmlNode;
}

/// Recipes: scripts that are run on a server after its system is installed. What is known of one stands in comments at
/// its top:
///
///   # metadata_begin
///   # recipe: hello_world
///   # tags: unix, debian
///   # revision: 1
///   # description_en: Says hello
///   # metadata_end
///
/// Batch files have "REM" in place of "#". The recipes folder has an unpacked archive of each repository in "repo/",
/// and this installation's own ones in "local/". A recipe's id is that of its repository ("#local"), "__" and the
/// file's name.
namespace recipe {

/// Who may use a recipe.
enum class AccessLevel : std::uint32_t { None = 0, Admin = 1, Any = 255 };
std::string AccessLevelToStr(AccessLevel level);
AccessLevel StrToAccessLevel(const std::string& text);

inline constexpr char LocalRepo[] = "#local";

struct RecipeInfo {
  std::string id;
  std::string name;
  std::string owner;
  std::string repo;
  StringSet tags;
  std::string revision;
  axo_date::DateTime date;
  std::string path;
  StringMap descriptions;  // by language
  std::string content;     // only when it was asked for
  std::string method;      // "ssh" or "winrm"
  AccessLevel access = AccessLevel::Any;

  /// Name, revision and repository, to show them.
  std::string FullName() const;
};

using RecipeInfoPtr = std::shared_ptr<RecipeInfo>;
using RecipeList = std::map<std::string, RecipeInfo>;

/// Reads a recipe's head line by line.
class RecipeParser {
 public:
  explicit RecipeParser(RecipeInfo& info) : info(&info) {}
  /// False when the head is complete.
  bool NextLine(std::string line);

 private:
  bool in_metadata = false;
  RecipeInfo* info;
};

/// Reads the head of the file that the record names. Throws an axo_err::Error "read", "file".
void ParseFile(RecipeInfo& info);

/// Whether the recipe has one of the tags.
bool TagMatch(const RecipeInfo& info, const StringSet& tags);
/// The end of what a recipe has printed, without anything that isn't plain text.
std::string TruncateOutput(const std::string& text);

/// The repositories of recipes. Each is one archive, the built-in one at the path "RecipesURL" of the settings.
class RecipeRepo : public ostemplate::Repo {
 public:
  RecipeRepo();
  /// The path is that of the folder "repo/". All are fetched each time.
  bool UpdateCache(const std::string& path, bool force, StringSet* failed) override;
};

class Manage {
 public:
  Manage(const std::string& manager_name, const std::string& recipe_dir)
      : manager_name(manager_name), recipe_dir(recipe_dir) {}

  // Lists. They add to the list that they get. False when a repository couldn't be read; its id is added to `failed`.

  bool List(RecipeList& list, StringSet* failed) const;
  /// These two without owner and access.
  bool GetFromRepos(RecipeList& list, StringSet* failed) const;
  void GetLocal(RecipeList& list) const;
  void GetFromDir(const std::string& dir, const std::string& repo, RecipeList& list) const;

  /// Throws an axo_err::Error "read", "file" when there is none.
  RecipeInfoPtr GetById(const std::string& id, bool with_content) const;
  /// The first one of that name with one of the tags, or null.
  RecipeInfoPtr FindByName(const std::string& name, const StringSet& tags, bool with_content) const;
  bool Exists(const std::string& id) const;
  /// Removes the file at once. One of a repository comes back when that is fetched.
  bool Delete(const std::string& id);

  void ParseContent(RecipeInfo& info) const;
  void SetMethod(RecipeInfo& info) const;

  // What this installation knows of a recipe stays when its file is replaced. A failed request takes changes back.

  void SetLocalParam(const std::string& id, const std::string& name, const std::string& value);
  void SetAccessLevel(const std::string& id, AccessLevel level) {
    SetLocalParam(id, "access", AccessLevelToStr(level));
  }
  void SetOwner(const std::string& id, const std::string& owner) { SetLocalParam(id, "owner", owner); }
  void DeleteLocalParams(const std::string& id);
  void ApplyLocalParams(const axo_xml::XmlNode& entry, RecipeInfo& info) const;
  void ApplyLocalParams(RecipeInfoPtr& info) const;
  void ApplyLocalParams(RecipeList& list) const;

 private:
  const std::string manager_name;
  const std::string recipe_dir;
};

}  // namespace recipe
