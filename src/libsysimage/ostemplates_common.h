#pragma once
#include <conf/config.h>
#include <libaxo/axotypes.h>

#include <cstddef>
#include <map>
#include <string>
#include <utility>

/// The repositories of OS templates and of recipes. Those that an administrator has added stand in
/// etc/ostemplates.conf, a line for each: Repo KIND ID LOCATION.
namespace ostemplate {

struct RepoDS : LineDataSet {
  RepoDS() : LineDataSet("Repo") {}
  dd::Field prefix{this, "prefix"}, name{this, "name"}, location{this, "location"};

 protected:
  std::string KeyVal(const RecordPtr& record) const override { return record.Get(0) + record.Get(1); }
};

struct OstemplatesConf : AxoCachedConfig<OstemplatesConf> {
  OstemplatesConf() { Add<RepoDS>(); }
};

ConfRef GetConf();

/// The built-in repository, whose location the caller knows.
inline constexpr char BuiltinRepo[] = "Veltrano";

/// The repositories of one kind, as they were when the object was made.
class Repo {
 public:
  struct RepoInfo {
    RepoInfo() = default;
    RepoInfo(const std::string& location, bool builtin) : location(location), builtin(builtin) {}
    std::string location;
    bool builtin = false;
  };

  Repo(const std::string& kind, const std::string& default_location);
  virtual ~Repo() = default;

  /// Adds a repository or changes its location, until the request fails. Throws axo_err::Value for a text that the file
  /// can't hold, such as one with a blank.
  void Set(const std::string& id, const std::string& location);
  /// The same for removing one. False when the file has none of that id.
  virtual bool Delete(const std::string& id);

  bool Exists(const std::string& id) const { return repos.contains(id); }
  /// Both are empty when there is none.
  std::string GetLocation(const std::string& id) const;
  std::string GetID(const std::string& location) const;

  /// Fetches what the repositories offer. Without `force` it may be left out when that was done a short time ago. False
  /// when one of them failed: their ids are added to `failed`, and what was fetched before stays.
  virtual bool UpdateCache(const std::string& path, bool force, StringSet* failed) = 0;

  std::map<std::string, RepoInfo> repos;

 private:
  const std::string kind;
};

/// Whether the text names one entry of a folder and nothing else: not "..", without "/" or control characters.
bool IsEntryName(const std::string& text);

/// Downloads a file within so many seconds. Throws an axo_err::Error "fetch", "file" with the address.
/// 0 means no limit as long as bytes come.
void Fetch(const std::string& url, const std::string& path, std::size_t seconds);

/// Unpacks a tar archive of any compression into a folder, which keeps its own rights. Returns tar's exit status and
/// the last that it had to say. It is stopped after so many seconds, and when it leaves the disk hardly any room.
std::pair<int, std::string> Unpack(const std::string& archive, const std::string& folder, int seconds);

/// Puts a folder in place of another one, in one step where the file system knows that. After a failure the old one
/// stands there. What is left at `from` is the caller's to remove.
void ReplaceDir(const std::string& from, const std::string& to);

}  // namespace ostemplate
