// What a package's description says, and which handler reads it.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>
#include <web/aps/package.h>

#include <algorithm>

namespace aps_common {
namespace {

using axo_xml::XmlNode;

constexpr int64_t MaxMetaSize = 16 << 20;

// Gives every format a plain function of one type, which the table of formats can hold. Each call
// makes a new handler, as a handler keeps the document it has loaded.
template <class Handler>
ApplicationPtr Make() {
  return std::make_shared<Handler>();
}

// A given interpreter wins over the language that the script element names. With none given, the
// language "php" and the name "configure" yield "php configure".
std::string ScriptLine(const XmlNode& provision, const std::string& interpreter, const char* language) {
  const auto script = provision.FindNode("configuration-script");
  if (!script) return {};
  return (interpreter.empty() ? script.Text(language) : interpreter) + " " + script.GetProp("name");
}

}  // namespace

void Application::Load(const std::string& path) {
  const auto [folder, name] = axo_file::SplitPath(path);
  const auto file = axo_file::safe::Folder(folder.empty() ? "." : folder).GetFile(name);
  // The size is checked before the read, so nothing above 16 MiB is taken into memory. An empty
  // file fails like a missing one.
  if (!file || file.Info().Size() == 0 || file.Info().Size() > MaxMetaSize) throw axo_file::Fail("open", path);
  LoadFromString(file.Read());
  meta_path = path;
  // With no service given the search covers the whole document, so the licence of an inner service
  // counts too.
  has_license = bool(GetNodeWithNs("license", ""));
}

// XPath 1.0 doesn't apply a default name space to plain names, so each step needs the prefix
// "root". For "settings" in the service "db" the path is //root:service[@id=...]/root:settings,
// with the escaped id.
XmlNode Application::GetNodeWithNs(const std::string& name, const std::string& service_id) const {
  StringMap namespaces;
  GetRoot().GetXmlNsDefinitions(namespaces, "root");
  if (!namespaces.contains("root")) return {};
  const std::string service =
      service_id.empty() ? "" : "service[@id=" + axo_xml::EscapePropValue(service_id) + "]/root:";
  return GetNode("//root:" + service + name, namespaces);
}

XmlNode Application::GetServicePart(const std::string& name, const std::string& service) const {
  // Format 1 has no services to search in, so the name is looked up anywhere. Otherwise "a/b" is
  // cut to "a".
  return GetNodeWithNs(name, GetRepo() == "1" ? "" : str::CGetWord(service, '/'));
}

// ---- Format 1

void AppStd1::Services(StringList& services) const {
  if (GetRoot().FindNode("license") || GetRoot().FindNode("settings")) services.push_back("common");
}

XmlNode AppStd1::GetServiceNode(const std::string&) const {
  return GetRoot();
}

std::string AppStd1::GetScript(const XmlNode& element, const std::string& interpreter) const {
  return element.FindNode("configuration-script-language") ? interpreter + " configure" : "";
}

// ---- Formats 1.1 and 1.2

void AppStd1_1::GetServices(const std::string& prefix, const XmlNode& element, ServiceList& services) {
  for (const auto& service : Children(element, "service")) {
    // A service "b" inside "a" gets the path "a/b", which tells it from a "b" elsewhere.
    const std::string path = str::Append(prefix, service.GetProp("id"), "/");
    services.emplace_back(path, service);
    GetServices(path, service, services);
  }
}

AppStd1_1::ServiceList AppStd1_1::ServicesBelow(const XmlNode& element) {
  ServiceList services;
  GetServices("", element, services);
  return services;
}

void AppStd1_1::Services(StringList& services) const {
  for (const auto& [path, node] : ServicesBelow(GetRoot())) services.push_back(path);
}

XmlNode AppStd1_1::GetServiceNode(const std::string& service) const {
  for (const auto& [path, node] : ServicesBelow(GetRoot()))
    if (path == service) return node;
  return GetRoot();
}

std::string AppStd1_1::GetScript(const XmlNode& element, const std::string& interpreter) const {
  return ScriptLine(element, interpreter, "configuration-script-language");
}

std::string AppStd1_2::GetScript(const XmlNode& element, const std::string& interpreter) const {
  return ScriptLine(element, interpreter, "script-language");
}

// ---- From the catalogue to the package

const std::map<std::string, ApplicationPtr (*)()> APSInfo::repos = {
    {"1", Make<AppStd1>}, {"1.1", Make<AppStd1_1>}, {"1.2", Make<AppStd1_2>}};

ApplicationPtr APSInfo::GetInstanceByRepo(const std::string& format) {
  // Checked first, so that an unknown format gives the panel's own error and not the
  // std::out_of_range of at().
  if (!repos.contains(format)) throw axo_err::Error("unknown_aps_version", format);
  return repos.at(format)();
}

ApplicationPtr APSInfo::GetInstance(const ApsCursor& version) {
  // The refresh trims the format only to check it and stores the text as it came, so blanks must
  // go here again.
  return GetInstanceByRepo(str::Trim(GetEntry(version, "repository")));
}

bool IsGoodCatalogId(const std::string& catalog_id) {
  const auto slash = catalog_id.find('/');
  if (slash == std::string::npos || catalog_id.size() > MaxText) return false;
  // As a signed char, bytes from 0x80 up would be negative and pass for control characters, which
  // would refuse UTF-8 names.
  if (std::ranges::any_of(catalog_id, [](unsigned char c) { return c < ' '; })) return false;
  // Names that begin with a dot lead elsewhere, or are those of packages that are being unpacked.
  return catalog_id.find("/.", slash) == std::string::npos &&
         catalog_id.find_first_not_of('/', slash) != std::string::npos;
}

std::string GetRelativePath(const ApsCursor& version) {
  axo_err::Assert(!version->Eof(), "Try to get APS path by dummy cursor");
  const std::string id = version->CatalogId;
  if (!IsGoodCatalogId(id)) throw axo_err::Value("catalog_id", id);
  // The check above guarantees that both searches find something. In "x//app/1" the first slash is
  // at 1 and the name starts at 3, which leaves "app/1".
  return axo_file::GoodPath(id.substr(id.find_first_not_of('/', id.find('/'))));
}

std::string APSInfo::GetPath(const ApsCursor& version) {
  return axo_file::ConcatPath(PackagesDir, GetRelativePath(version));
}

std::string APSInfo::GetEntry(const ApsCursor& version, const std::string& name) {
  axo_err::Assert(!version->Eof(), "Try to get APS entry by dummy cursor");
  // A name may have several values, for instance one per language. The order by id keeps the
  // choice among them the same from call to call.
  return tvo_db::GetCache()
      ->Query("SELECT value FROM aps_entry WHERE aps = ? AND name = ? ORDER BY id", version->Id, name)
      ->Str();
}

}  // namespace aps_common
