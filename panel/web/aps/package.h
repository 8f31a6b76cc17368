#pragma once
#include <libaxo/axofile_safe.h>
#include <web/aps/common.h>

#include <utility>

/// Packages of the Application Packaging Standard. Each lies unpacked below var/aps, and its APP-META.xml says what it
/// asks, what it needs and how it is installed. All of it comes from elsewhere: root reads it, and only the owner of a
/// site runs it.
///
/// A service is named by its path: the ids of the services around it and its own, with "/" between them.
namespace aps_common {

inline const std::string PackagesDir = "var/aps", MetaFile = "APP-META.xml";
/// In a home: holds a copy of the package while its script runs.
inline const std::string WorkDir = "aps_tmp", WorkPrefix = "inst";

/// A package's description. It is empty until Load, and belongs to one request.
class Application : public axo_xml::Xml {
 public:
  /// What is missing, by the kind of requirement.
  using ProblemList = std::map<std::string, StringSet>;

  virtual ~Application() = default;

  /// Follows no link in place of the file.
  void Load(const std::string& path);
  /// The first element of that name anywhere, or directly in the service with that id.
  virtual axo_xml::XmlNode GetNodeWithNs(const std::string& name, const std::string& service_id) const;
  /// The same for the outermost service of a path, in whichever format.
  axo_xml::XmlNode GetServicePart(const std::string& name, const std::string& service) const;
  virtual void Services(StringList& services) const = 0;

  /// Add what the request's site lacks for the whole package, or for one element "requirements".
  virtual void Validate(Session& ses, ProblemList& problems) const = 0;
  virtual void Validate(Session& ses, const axo_xml::XmlNode& requirements, ProblemList& problems) const = 0;

  // These add pages to the request's form. FormTune is Settings and Requirements of one service.
  virtual void FormTune(Session& ses, const std::string& service) const = 0;
  virtual void License(Session& ses, const axo_xml::XmlNode& license, const std::string& service) const = 0;
  virtual void Settings(Session& ses, const axo_xml::XmlNode& settings, const std::string& service) const = 0;
  virtual void Requirements(Session& ses, const axo_xml::XmlNode& requirements, const std::string& service) const = 0;

  /// Copies the files into the site, as jobs, and runs the scripts as its owner. False when one of them has failed: it
  /// is reported as a problem then, and the jobs are the caller's to undo. A script may take minutes, so the caller
  /// must not hold the database.
  virtual bool Install(Session& ses, const std::string& package) const = 0;
  /// The interpreter, a blank and the script that the element names; empty when it names none.
  virtual std::string GetScript(const axo_xml::XmlNode& element, const std::string& interpreter) const = 0;
  virtual bool Configure(Session& ses, const std::string& dist, const StringMap& environment,
                         const axo_xml::XmlNode& element, const UserCursor& owner) const = 0;

  virtual std::string GetMetaPath() const { return meta_path; }
  /// The format: "1", "1.1" or "1.2".
  virtual std::string GetRepo() const = 0;
  virtual bool HasLicense() const { return has_license; }

 private:
  std::string meta_path;
  bool has_license = false;
};

/// Format 1: one application with one set of settings, the service "common".
class AppStd1 : public Application {
 public:
  /// What is copied where: an entry of the package, and one in the owner's home.
  class FromToDesc {
   public:
    /// Makes the missing folders above the target, as jobs. Throws an error of type "outside_user_home".
    FromToDesc(const UserCursor& user, const std::string& source, const std::string& target);
    /// Goes on to a folder below the source. Throws Missed("inside_from") and Missed("from_path").
    void SetFromDir(const std::string& directory);

    axo_file::safe::Folder from;
    std::string from_name;
    axo_file::safe::Folder to;
    std::string to_name;
    std::string to_path;
  };

  // -- package.cpp
  void Services(StringList& services) const override;
  std::string GetScript(const axo_xml::XmlNode& element, const std::string& interpreter) const override;
  std::string GetRepo() const override { return "1"; }
  /// The root element when there is no such service.
  virtual axo_xml::XmlNode GetServiceNode(const std::string& service) const;

  // -- forms.cpp
  void FormTune(Session& ses, const std::string& service) const override;
  void License(Session& ses, const axo_xml::XmlNode& license, const std::string& service) const override;
  void Settings(Session& ses, const axo_xml::XmlNode& settings, const std::string& service) const override;
  void GroupSettings(Session& ses, Session::Page& page, const axo_xml::XmlNode& group,
                     const std::string& service) const;
  virtual Session::Field AddField(Session& ses, const std::string& service, Session::Page& page,
                                  const axo_xml::XmlNode& setting) const;
  /// The first child of that name in the reader's language or in none, else the first at all.
  static axo_xml::XmlNode GetL10n(const Session& ses, const axo_xml::XmlNode& element, const std::string& name);

  // -- requirements.cpp
  void Requirements(Session& ses, const axo_xml::XmlNode& requirements, const std::string& service) const override;
  /// Shows what is asked and what is there, also for one alternative if it is given. What is missing goes into
  /// "requirements_failed" and "requirements_failed_str" of the reply.
  void PrintAPSRequirements(Session& ses, const axo_xml::XmlNode& requirements,
                            const axo_xml::XmlNode& alternative = {}) const;
  /// A row of that report. With `check` it has failed when the problems hold the value under the key; a row of a
  /// current value also when one of their keys contains it.
  static void AddRequirementsField(Session& ses, Session::Page& page, const std::string& name,
                                   const ProblemList& problems, const std::string& value, const std::string& key,
                                   bool check);
  static bool FindInMapKeys(const ProblemList& problems, const std::string& text);
  static void DrawImage(const axo_xml::XmlNode& node, bool passed);

  // -- validate.cpp
  void Validate(Session& ses, ProblemList& problems) const override;
  void Validate(Session& ses, const axo_xml::XmlNode& requirements, ProblemList& problems) const override;
  /// Adds "type", "host" and "version" of the server that a database of that type would lie on, as far as they can be
  /// found out. Never throws.
  static void DBParams(Session& ses, const std::string& type, StringMap& params);
  /// What the system's PHP prints for that code; empty when it fails.
  static std::string PHPExecuteFunc(const std::string& expression, const std::string& extra);
  /// -1, 0 or 1, as PHP ranks them; 0 without a PHP.
  static long PHPCompareVersion(const std::string& a, const std::string& b);
  static bool PHPExtensionLoaded(const std::string& name);
  static bool PHPFunctionExists(const std::string& name);

  // -- mapping.cpp
  /// Lays the package's files over the target, in which all others stay, and adds the variables WEB_..._DIR.
  virtual void Mapping(const FromToDesc& desc, const axo_file::Attrs& attrs, StringMap& environment) const;
  static void Mapping(const axo_xml::XmlNode& mapping, const std::string& url, const std::string& path,
                      StringMap& environment);

  // -- install.cpp
  bool Install(Session& ses, const std::string& package) const override;
  bool Configure(Session& ses, const std::string& dist, const StringMap& environment, const axo_xml::XmlNode& element,
                 const UserCursor& owner) const override;
};

/// Format 1.1: services inside each other, each with its own licence, settings, requirements and script.
class AppStd1_1 : public AppStd1 {
 public:
  using ServiceList = std::vector<std::pair<std::string, axo_xml::XmlNode>>;
  using AppStd1::Mapping;
  using AppStd1::Validate;

  /// Adds the services below an element with their paths, each before those inside it.
  static void GetServices(const std::string& prefix, const axo_xml::XmlNode& element, ServiceList& services);

  void Services(StringList& services) const override;
  axo_xml::XmlNode GetServiceNode(const std::string& service) const override;
  std::string GetScript(const axo_xml::XmlNode& element, const std::string& interpreter) const override;
  std::string GetRepo() const override { return "1.1"; }
  void Validate(Session& ses, ProblemList& problems) const override;
  void RealValidate(Session& ses, const axo_xml::XmlNode& element, ProblemList& problems) const;
  void Mapping(const FromToDesc& desc, const axo_file::Attrs& attrs, StringMap& environment) const override;
  bool Configure(Session& ses, const std::string& dist, const StringMap& environment, const axo_xml::XmlNode& element,
                 const UserCursor& owner) const override;

 protected:
  static ServiceList ServicesBelow(const axo_xml::XmlNode& element);
};

/// Format 1.2 names a script's language in another element.
class AppStd1_2 : public AppStd1_1 {
 public:
  std::string GetScript(const axo_xml::XmlNode& element, const std::string& interpreter) const override;
  std::string GetRepo() const override { return "1.2"; }
};

using ApplicationPtr = std::shared_ptr<Application>;

/// From a version in the catalogue to its package, and to the handler of its format.
struct APSInfo {
  /// The package's folder, from the installation. Throws Value("catalog_id").
  static std::string GetPath(const ApsCursor& version);
  /// What the catalogue says of a version under that name; empty when nothing.
  static std::string GetEntry(const ApsCursor& version, const std::string& name);
  /// An empty handler. Throw an error of type "unknown_aps_version".
  static ApplicationPtr GetInstance(const ApsCursor& version);
  static ApplicationPtr GetInstanceByRepo(const std::string& format);

  /// What makes a handler, for each known format.
  static const std::map<std::string, ApplicationPtr (*)()> repos;
};

inline constexpr auto& GetPath = APSInfo::GetPath;
inline constexpr auto& GetEntry = APSInfo::GetEntry;
inline constexpr auto& GetInstance = APSInfo::GetInstance;
inline constexpr auto& GetInstanceByRepo = APSInfo::GetInstanceByRepo;

/// Whether a catalogue id names a folder of its own below var/aps: by what follows its first "/".
bool IsGoodCatalogId(const std::string& catalog_id);
/// That folder, from var/aps. Throws Value("catalog_id").
std::string GetRelativePath(const ApsCursor& version);

}  // namespace aps_common
