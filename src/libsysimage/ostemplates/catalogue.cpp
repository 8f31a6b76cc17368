#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axothread.h>
#include <libsysimage/ostemplates.h>

#include <atomic>
#include <ctime>

static axo_log::Module logger("quimbar", "core");

namespace ostemplate {

namespace {

constexpr char CacheDir[] = "var/.oscache";
constexpr std::time_t RefreshPause = 600;  // seconds

std::atomic<std::time_t> last_refresh = 0;
axo_thread::SafeLock refresh_lock;

// Replaces a repository's index by a whole new one, which says where it comes from.
void RefreshIndex(const std::string& id, const std::string& location) {
  const std::string url = str::Append(location, "metadata.xml", "/");
  const axo_file::Tmp index(GetCacheFile(id));
  Fetch(url, index.path, 60);
  const axo_xml::XmlFile document(index.path);
  document.GetRoot().SetProp("url", url);
  document.Save(index.path, true);
  axo_file::Move(index.path, GetCacheFile(id));
}

// The parts of an id before and behind its first "__".
std::pair<std::string, std::string> SplitId(std::string id) {
  std::string repo = str::GetWord(id, "__");
  return {repo, id};
}

bool IsOlder(const std::string& date, const std::string& than) {
  if (date.empty() || than.empty()) return false;
  try {
    return axo_date::DateTime(date) < axo_date::DateTime(than);
  } catch (const axo_err::Error&) {
    return false;  // one repository's fault, which must not cost the whole list
  }
}

}  // namespace

bool OstRepo::UpdateCache(const std::string&, bool force, StringSet* failed) {
  const std::time_t now = std::time(nullptr), last = last_refresh;
  AXO_DEBUG(logger, "last update time: %s", axo_date::DateTime(last).AsDateTime().c_str());
  AXO_DEBUG(logger, "now: %s", axo_date::DateTime(now).AsDateTime().c_str());
  AXO_DEBUG(logger, "Time since last update %d seconds", static_cast<int>(now - last));
  if (!force && now - last < RefreshPause) {
    AXO_LOG(logger, NOTE, "Skip update... ");
    return true;
  }
  last_refresh = now;

  const axo_thread::SafeSection section(refresh_lock);
  bool all = true;
  axo_file::MkDir(CacheDir);
  for (const auto& [id, repo] : repos) {
    if (repo.location.empty()) continue;  // it offers nothing
    axo_file::MkDir(axo_file::ConcatPath(CacheDir, id));
    try {
      RefreshIndex(id, repo.location);
    } catch (const axo_err::Error&) {
      if (failed) failed->insert(id);
      all = false;
    }
  }
  return all;
}

std::string GetCacheFile(const std::string& repo) {
  return axo_file::ConcatPath(CacheDir, repo, "metadata.xml");
}

AxoVersion::AxoVersion(std::string version) : text(version.substr(0, version.find_first_not_of("0123456789."))) {
  std::string rest = text;
  const long major = str::Int(str::GetWord(rest, '.'));
  const long minor = str::Int(str::GetWord(rest, '.'));
  number = static_cast<std::int32_t>(major * 100000 + minor * 1000 + str::Int(str::GetWord(rest, '.')));
}

std::string OsMetaInfo::GetDesc(const std::string& language) const {
  for (const auto& key : {language, std::string("en")})
    if (const auto text = description.find(key); text != description.end()) return text->second;
  return {};
}

bool OsInstalledGood(const OsMetaInfo& info) {
  const std::string result = str::Trim(info.install_result);
  return result == "0" || str::Lower(result) == "ok";
}

std::string OsKey2OsName(std::string id, bool with_repo) {
  if (id.find("__") == std::string::npos) return id;
  const auto [repo, name] = SplitId(std::move(id));
  return with_repo ? name + " (" + repo + ")" : name;
}

Manage::Manage(const std::string& manager_name, const std::string& manager_version, const std::string& template_dir,
               const std::string& default_location)
    : manager_name(manager_name),
      manager_version(manager_version),
      template_dir(template_dir),
      default_location(default_location) {}

bool Manage::GetTemplates(OsInfoMap& out, StringSet* failed) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const bool all = GetCachedTemplates(out, "", failed);
  GetInstalledTemplates(out, false);
  return all;
}

bool Manage::GetCachedTemplates(OsInfoMap& out, const std::string& wanted, StringSet* failed) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  OstRepo list(default_location);
  bool all = axo_file::Exists(CacheDir) || list.UpdateCache(template_dir, true, failed);
  for (const auto& [id, repo] : list.repos) {
    if (repo.location.empty() || (!wanted.empty() && id != wanted)) continue;
    axo_xml::Xml index;
    try {
      index.LoadFromFile(GetCacheFile(id));
    } catch (const axo_err::Error&) {
      if (failed) failed->insert(id);
      all = false;
      continue;
    }
    for (const auto& offer : index.GetNodes("/doc/elem")) {
      OsMetaInfo info;
      info.repo = id;
      FillMetaInfo(offer, info);
      if (!info.compatible) continue;
      if (IsEntryName(info.osname))  // it becomes a folder, and the name of a task
        out[id + "__" + info.osname] = info;
      else
        AXO_LOG(logger, WARNING, "Repository '%s' offers a template with a bad name", id.c_str());
    }
  }
  return all;
}

void Manage::GetInstalledTemplates(OsInfoMap& out, bool failed_only) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!axo_file::Exists(template_dir)) return;
  AXO_DEBUG(logger, "Scanning ostemplates in '%s'", template_dir.c_str());
  for (axo_file::Dir dir(template_dir); dir.Read();) {
    const std::string path = dir.FullName(), description = path + "/metainfo.xml";
    if (!dir.Info(axo_file::IgnoreMissed).IsDir() || !axo_file::Exists(description)) continue;
    OsMetaInfo info;
    try {
      FillMetaInfo(axo_xml::XmlFile(description).GetRoot(), info);
    } catch (const std::exception&) {
      AXO_DEBUG(logger, "Skip bad xml");
      continue;
    }
    if (info.osname.empty()) {
      AXO_DEBUG(logger, "skip malformed xml '%s'", description.c_str());
      continue;
    }
    info.installed = OsInstalledGood(info);
    if (info.installed == failed_only || !info.compatible) continue;
    info.autoupdate = axo_file::Exists(path + "/autoupdate");
    info.restrict = axo_file::Exists(path + "/restrict");

    const auto [place, is_new] = out.try_emplace(dir.name(), info);
    if (is_new) continue;
    OsMetaInfo& offer = place->second;
    offer.installed = info.installed;
    offer.date = info.date;
    if (IsOlder(offer.date, offer.utcmtime)) offer.updateable = true;
    offer.autoupdate = info.autoupdate;
    offer.restrict = info.restrict;
    offer.sshpublickey = info.sshpublickey;
    offer.sshpublickey_base64 = info.sshpublickey_base64;
    offer.macro = info.macro;
    offer.loaderefi64 = info.loaderefi64;
    offer.install_result = info.install_result;
    offer.install_result_type = info.install_result_type;
    offer.chpasswd_method = info.chpasswd_method;
    offer.hddraid = info.hddraid;
  }
}

OsMetaInfo Manage::GetOsInfoFromCache(const std::string& id) const {
  const std::string repo = SplitId(id).first;
  OsInfoMap offers;
  if (!GetCachedTemplates(offers, repo, nullptr)) throw axo_err::Error("ostemplate", "load_repo", repo);
  const auto offer = offers.find(id);
  if (offer == offers.end()) throw axo_err::Missed("ostemplate", id);
  return offer->second;
}

void Manage::FillMetaInfo(const axo_xml::XmlNode& description, OsMetaInfo& info) const {
  info.osname = description.Text("osname");
  AXO_DEBUG(logger, "ostemplate '%s'", info.osname.c_str());
  info.type = description.Text("type");
  info.filename = description.Text("filename");
  info.chpasswd_method = description.Text("chpasswd_method");
  if (const auto result = description.FindNode("install_result")) {
    info.install_result = result.Str();
    info.install_result_type = result.GetProp("type");
  }
  if (const auto key = description.FindNode("sshpublickey")) {
    info.sshpublickey = key.Str() == "yes";
    info.sshpublickey_base64 = key.GetProp("base64") == "yes";
  }
  info.utcmtime = description.Text("utcmtime");
  info.date = description.Text("date");
  info.loaderefi64 = static_cast<bool>(description.FindNode("loaderefi64"));
  info.macro = static_cast<bool>(description.FindNode("macro"));
  str::Split(description.Text("tags"), ",", info.tags);
  info.hddraid = description.Text("hddraid");

  const auto support = description.FindNode("support");
  for (auto node = support ? support.FirstChild() : support; node; node = node.Next()) {
    if (!node.IsNode() || node.Name() != "elem") continue;
    const std::string manager = str::Lower(node.Str());
    info.support.insert(manager);
    AXO_DEBUG(logger, "compatible with '%s'", node.Str().c_str());
    if (manager != str::Lower(manager_name)) continue;
    info.compatible = true;
    const AxoVersion needed(node.GetProp("version"));
    if (!manager_version || !needed) continue;
    info.version = needed.Str();
    // Their numbers run over: that of 5.275 is larger than that of 7.0.
    info.version_ok = str::CompareVersion(manager_version.Str(), info.version) >= 0;
  }
  for (auto node = description.FirstChild(); node; node = node.Next())
    if (node.IsNode() && node.Name() == "description") info.description[node.GetProp("lang")] = node.Str();
}

void Manage::Install(const OsMetaInfo& info) const {
  if (template_dir.empty()) throw axo_err::Error("config", "path", "ostemplatedir");
  if (!OstRepo(default_location).Exists(info.repo)) throw axo_err::Missed("quimbar_repo", info.repo);
  const std::string id = info.repo + "__" + info.osname;
  StringVector arguments;
  const std::pair<const char*, std::string> options[] = {{"-m", manager_name},
                                                         {"-v", manager_version.Str()},
                                                         {"-i", id},
                                                         {"-t", template_dir},
                                                         {"-d", GetCacheFile(info.repo)}};
  for (const auto& [option, value] : options)
    if (!value.empty()) arguments.insert(arguments.end(), {option, value});  // a task drops empty arguments
  axo_task::LongTask("sbin/imgdeploy", id, "IMGDEPLOY")
      .SetParams(arguments)
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

void Manage::Remove(const std::string& name) const {
  if (axo_file::RealPath(template_dir) != template_dir || !IsEntryName(name))
    throw axo_err::Access("file", template_dir);
  const std::string path = axo_file::ConcatPath(template_dir, name);
  AXO_LOG(logger, EXTINFO, "Removing installed repository '%s'", path.c_str());
  axo_file::Remove(path);
}

}  // namespace ostemplate
