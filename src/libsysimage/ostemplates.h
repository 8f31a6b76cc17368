#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <libsysimage/ostemplates_common.h>

#include <cstdint>
#include <map>
#include <string>

/// OS templates: what the repositories offer, and what is installed of it.
///
///   ostemplate::Manage templates("panvera", version, folder, address);
///   templates.Install(templates.GetOsInfoFromCache("mirror1__Debian-12"));
///
/// An offer's id is that of its repository, "__" and the template's name. An installed template is a folder of that
/// name in the template folder.
namespace ostemplate {

/// The repositories of templates. Each has an index, "metadata.xml" below its location.
class OstRepo : public Repo {
 public:
  explicit OstRepo(const std::string& default_location) : Repo("ostemplates", default_location) {}
  /// The path means nothing here. Without `force` it does nothing within ten minutes of the last time.
  bool UpdateCache(const std::string& path, bool force, StringSet* failed) override;
};

/// Where the index of a repository is kept.
std::string GetCacheFile(const std::string& repo);

/// A version of the panel as a number, which is 0 when the text is none.
class AxoVersion {
 public:
  explicit AxoVersion(std::string text);
  explicit operator bool() const { return number != 0; }
  bool operator>(const AxoVersion& other) const { return number > other.number; }
  bool operator<=(const AxoVersion& other) const { return number <= other.number; }
  const std::string& Str() const { return text; }

 private:
  std::int32_t number;
  std::string text;
};

/// What is known of a template.
struct OsMetaInfo {
  std::string osname;
  std::string repo;  // empty when it is only installed
  std::string type;
  StringSet support;  // managers, in small letters
  StringSet tags;
  std::string utcmtime;   // of the offer
  std::string date;       // of the installed copy
  StringMap description;  // by language
  std::string filename;
  bool installed = false;
  bool updateable = false;  // the repository has a newer one
  bool compatible = false;  // with this manager
  bool version_ok = true;   // this manager is as new as the template needs it
  bool autoupdate = false;
  bool restrict = false;
  bool sshpublickey = false;
  bool sshpublickey_base64 = false;
  bool macro = false;
  bool loaderefi64 = false;
  std::string version;  // which the template needs
  std::string install_result;
  std::string install_result_type;  // of a failure
  std::string chpasswd_method;
  std::string hddraid;

  /// In English when there is none in that language.
  std::string GetDesc(const std::string& language) const;
};

using OsInfoMap = std::map<std::string, OsMetaInfo>;

/// Whether its installation succeeded.
bool OsInstalledGood(const OsMetaInfo& info);
/// The name to show for an id, with its repository in brackets if that is wanted.
std::string OsKey2OsName(std::string id, bool with_repo);

/// A value that an installed template leaves to the administrator.
struct TemplateMacroInfo {
  std::string value;
  bool readonly = false;
  bool oninstall = false;
  bool custom = false;  // the value isn't the template's own
  axo_xml::Xml description_xml;
};

using TemplateMacroMap = std::map<std::string, TemplateMacroInfo>;

class Manage {
 public:
  Manage(const std::string& manager_name, const std::string& manager_version, const std::string& template_dir,
         const std::string& default_location);

  // Lists. They add to the map, and return false when the index of a repository couldn't be read; its id is added to
  // `failed`.

  /// All offers and all that is installed.
  bool GetTemplates(OsInfoMap& out, StringSet* failed) const;
  /// The offers of one repository, or of all when the id is empty.
  bool GetCachedTemplates(OsInfoMap& out, const std::string& repo, StringSet* failed) const;
  /// What is installed, or what failed to be. An offer that is in the map already learns what is known of its copy.
  void GetInstalledTemplates(OsInfoMap& out, bool failed_only) const;
  /// Throws axo_err::Missed when nobody offers it to this manager.
  OsMetaInfo GetOsInfoFromCache(const std::string& id) const;
  void FillMetaInfo(const axo_xml::XmlNode& description, OsMetaInfo& info) const;

  /// Starts the installation in the background when the request succeeds.
  void Install(const OsMetaInfo& info) const;
  /// Removes an installed template at once.
  void Remove(const std::string& name) const;

  // Macros of an installed template. One that isn't there has none.

  void GetOsTemplateMacros(const std::string& name, TemplateMacroMap& macros) const;
  /// Only the values, without those that count while the template is being installed.
  void GetOsTemplateMacros(const std::string& name, StringMap& values) const;
  /// Whether a list of managers names this one; an empty one names all.
  bool MacroAxoCheck(const std::string& managers) const;
  /// The administrator's values. Returns the path of their file, empty without such a template.
  std::string GetMacroCustomValues(const std::string& name, StringMap& values) const;
  /// These hold until the request fails. A value has one line.
  bool SetOsTemplateMacroValue(const std::string& name, const std::string& macro, const std::string& value) const;
  void ResetOsTemplateMacroValue(const std::string& name, const std::string& macro) const;

 private:
  std::string TemplateDir(const std::string& name) const;
  void WriteMacroValues(const std::string& path, const StringMap& values) const;

  const std::string manager_name;
  const AxoVersion manager_version;
  const std::string template_dir;
  const std::string default_location;
};

/// The description of an installed template with all that a server installer needs. Throws metainfo_parse_error for one
/// that can't be read, metainfo_no_data for an empty one.
class OSTInfo : public axo_xml::Xml {
 public:
  OSTInfo(const std::string& templates, const std::string& name);

  /// Empty when there is none.
  std::string Limit(const std::string& name) const;
  bool HasLimit(const std::string& name) const { return limits.contains(name); }
  std::string Description(const std::string& language) const;
  bool HasDescription(const std::string& language) const { return descriptions.contains(language); }
  StringVector ExternalUrl() const { return external_urls; }

  StringMap limits;
  StringVector external_urls;
  StringMap descriptions;
  bool sshpublickey = false;
  bool sshpublickey_base64 = false;
  bool tempipv4 = false;
  bool virtiodisk = false;
  bool virtionet = false;
  std::int32_t rebootcount = 1;
  // Paths below the template's folder are whole ones.
  std::string hddimage;
  std::string illegal_password_characters;
  std::string image;
  std::string initrd;
  std::string installcfg;
  std::string installdrive;
  std::string kernel;
  std::string kernelcommand;
  std::string nfsshare;
  std::string sharedir;
  std::string up_mem_on_install;
  std::string loader;
  std::string pxelinuxcfg;
  std::string samba;
  std::string osname;
  std::string chpasswd_method;
  StringSet tags;
  std::int32_t osinstalltimeout = 0;
  std::int32_t cfgrequesttimeout = 0;

 private:
  void Read(const axo_xml::XmlNode& setting, const std::string& dir);
};

}  // namespace ostemplate
