/*
 * Turns the panel's answer about one user into what a backup run works with: folders, patterns,
 * markers and the storage's token. Both constructors ask the panel first and then call Init, which
 * reads that answer and prepares the local and temporary folders. SetStorageEnv puts the token
 * into this process's environment, which programs started afterwards inherit.
 */
#include <backup_common/kit/ask.h>
#include <backup_common/kit/settings.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/token.h>

namespace backup2 {
namespace {

const std::string ItemInfo = "func=backup2.item.info";

std::string OrEnv(const std::string& value, const std::string& name) {
  return value.empty() ? axo_env::GetEnv(name) : value;
}

/// Makes an empty file for each object that the panel dumps itself, and says whether there is any.
bool WriteMarkers(const axo_xml::Xml& job, const std::string& folder) {
  StringSet excluded;
  for (const auto& name : job.GetNodes("/doc/exclude_db/exclude")) excluded.insert(name.Str());
  bool any = false;
  for (const auto& spec : job.GetNodes("/doc/system/spec")) {
    // A name like "mysql.shop->db2" is looked up among the exclusions as "shop". Without a dot,
    // npos + 1 wraps to 0 and the search for "->" starts at the beginning.
    const std::string type = spec.GetProp("type"), name = spec.GetProp("name");
    // "TYPE.NAME" or "TYPE.NAME->SERVER"
    if (type == "db" && excluded.contains(str::CGetWord(name.substr(name.find('.') + 1), "->"))) continue;
    const std::string marker = str::Append(type, name, ".");
    // A slash would put the marker into another folder than the one for markers.
    if (marker.find('/') != std::string::npos) throw axo_err::Value("spec", marker);
    axo_file::Write(axo_file::ConcatPath(folder, marker), "");
    any = true;
  }
  return any;
}

}  // namespace

Settings::Settings(const std::string& manager, const std::string& user, const std::string& role)
    : manager_(manager), user_(user), params_(Ask(manager, ItemInfo, {{"elid", user}, {"role", role}})) {
  Init();
}

Settings::Settings(const std::string& manager, const std::string& user, bool userdata, const std::string& role)
    : manager_(manager),
      user_(user),
      params_(Ask(manager, ItemInfo, {{"elid", user}, {"role", role}, {"userdata", str::OnOff(userdata)}})) {
  Init();
}

Settings::~Settings() = default;

void Settings::Init() {
  const axo_xml::Xml& job = params_.xml;
  const axo_file::Attrs attrs(0700);
  local_dir_ = params_.value("local_dir");
  axo_file::MkDir(local_dir_, &attrs);
  // Sets the mode again for a folder that was there before with a wider one.
  attrs.Set(local_dir_);

  // Never below the root of the files: a customer could put links there.
  temporary_ = std::make_unique<axo_file::TmpDir>(axo_file::ConcatPath(local_dir_, ".backup2"));
  const axo_xml::XmlNode files = job.GetNode("/doc/files");
  // Without a "files" node the temporary folder itself is the root, so it must live as long as
  // this object.
  root_ = files ? files.GetProp("root") : temporary_->path;
  for (const auto& folder : job.GetNodes("/doc/files/folder")) folders_.push_back(folder.Str());
  for (const auto& pattern : job.GetNodes("/doc/exclude_file/*")) exclude_files_.push_back(pattern.Str());

  const std::string markers = axo_file::ConcatPath(axo_file::RealPath(temporary_->path), ".system");
  axo_file::MkDir(markers, &attrs);
  // With markers the temporary folder stays, as they lie in it. Without them it can go if the
  // files have a root of their own; otherwise root_ still points to it, and only the empty
  // ".system" is removed. system_ then stays empty, which empty() relies on.
  if (WriteMarkers(job, markers))
    system_ = markers;
  else if (files)
    temporary_.reset();
  else
    axo_file::Remove(markers);

  command_prefix_ = OrEnv(params_.value("command_prefix"), "BACKUP_COMMAND_PREFIX");
  const axo_xml::XmlNode storage = job.GetNode("/doc/storage");
  storage_["BACKUP_TOKEN"] = storage ? storage.Str() : axo_env::GetEnv("BACKUP_TOKEN");
  // Token and slice size come from the same source: a storage node without a size doesn't fall
  // back to BACKUP_SLICE.
  slice_size_ = storage ? storage.GetProp("slice_size") : axo_env::GetEnv("BACKUP_SLICE");
}

void SetStorageEnv(const Settings& settings, const std::string& password) {
  BackupToken token(settings.storage().at("BACKUP_TOKEN"));
  // SealOf decodes this parameter, so both must keep to base64.
  token.SetParam("arch_password", str::base64::Encode(password));
  axo_env::SetEnv("BACKUP_TOKEN", token.Str());
}

}  // namespace backup2
