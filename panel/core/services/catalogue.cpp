/*
 * Finds the service catalogue for the running system, loads it and answers questions about it.
 * There are two sources: LoadCommonXML reads the copy that came with the panel, while GetCommonXML
 * and CacheXmlFile go through Refresh, which keeps a download in the cache folder. Either way
 * MergeExtra then adds the server's own file on top. GetXmlParam and CatalogueNames work on the
 * loaded tree, so one of the loaders has to run first.
 */
#include <core/services/catalogue.h>
#include <core/services/log.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml_merge.h>
#include <tvoapi/stdconfig.h>

namespace services {
namespace {

const std::string CacheFolder = "etc/dist/templates/config";
const std::string Objects = "/paramlist[@product='panvera']/paramgroup[@name='services']/object";

// A missing file is the normal case. The prefix "services_" keeps the additions apart from the
// download, which lies in the same folder under the bare name.
void MergeExtra(const axo_xml::Xml& xml) {
  const std::string path = CacheFolder + "/services_" + GetDownloadFName();
  if (!axo_file::Exists(path)) {
    AXO_DEBUG(logger, "Extra services xml '%s' does not exists", path.c_str());
    return;
  }
  AXO_DEBUG(logger, "Merging extra services xml '%s'", path.c_str());
  axo_xml::XmlMerge("xmlschema/services").Merge(axo_xml::XmlFile(path).GetRoot(), xml.GetRoot());
}

bool HasContent(const axo_file::Info& file) {
  return !file.IsMissed() && file.Size() > 0;
}

// Nothing covers a kept copy that is young enough, an empty URL and a failed transfer. Garbage
// means that something came but was empty or not XML.
enum class Fetched { Nothing, Garbage, New };

/// The download takes the place of the kept copy only when it is whole, and XML if that is asked for.
Fetched Refresh(const std::string& url, std::string& path, int days, bool xml) {
  axo_file::MkDir(CacheFolder);
  // The full path goes back to the caller through the reference. A second call finds the slash and
  // leaves it alone, so repeated attempts don't nest folders.
  if (path.find('/') == std::string::npos) path = CacheFolder + "/" + path;
  const axo_file::Info kept(path, axo_file::IgnoreMissed);
  // With 7 days a copy stays good for 7 * 86400 = 604800 seconds after its file time. An empty
  // copy counts as none and is fetched again at once.
  if (url.empty() || (HasContent(kept) && kept.Time() + days * 86400L >= std::time(nullptr))) return Fetched::Nothing;
  const axo_file::Tmp download(path);
  if (!axo_rpc::FetchFile(url, download.path, SIZE_MAX)) return Fetched::Nothing;
  if (xml) {
    if (!HasContent(axo_file::Info(download.path))) return Fetched::Garbage;
    try {
      // Parsed into a throwaway document, just to see whether it loads; the kept copy is still
      // untouched at this point.
      axo_xml::Xml().LoadFromFile(download.path);
    } catch (const axo_err::Error&) {
      return Fetched::Garbage;
    }
  }
  axo_file::Move(download.path, path);
  return Fetched::New;
}

}  // namespace

std::string GetDownloadFName() {
  const auto os = axo_env::GetOsType();
  // The first match wins, giving for example "debian_x64_common.xml"; a system that fits none gets
  // an empty word and so "_x64_common.xml".
  const std::string word = axo_env::IsDebianFamily(os)   ? "debian"
                           : axo_env::IsRedHatFamily(os) ? "centos"
                           : os == axo_env::FreeBSD      ? "freebsd"
                           : os == axo_env::Windows      ? "windows"
                                                         : "";
  return word + "_x64_common.xml";
}

bool LoadCommonXML(axo_xml::Xml& xml) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string path = "etc/templates/" + GetDownloadFName();
  if (!axo_file::Exists(path)) {
    AXO_LOG(logger, WARNING, "Common services xml '%s' does not exists", path.c_str());
    return false;
  }
  AXO_DEBUG(logger, "Loading common services xml '%s'", path.c_str());
  xml.LoadFromFile(path);
  MergeExtra(xml);
  return true;
}

bool GetCommonXML(axo_xml::Xml& xml, int days) {
  const std::string mirror = axo_cf::GetParam("Mirror");
  // Without a mirror the URL stays empty, and Refresh returns before it tries any transfer.
  const std::string url = mirror.empty() ? "" : mirror + "/5/" + GetDownloadFName();
  AXO_LOG(logger, TRACE, "%s Download URL: %s", "GetCommonXML", url.c_str());
  return CacheXmlFile(xml, GetDownloadFName(), url, days, "fetch_commonxml");
}

bool CacheXmlFile(axo_xml::Xml& xml, const std::string& name, const std::string& url, int days,
                  const std::string& error_type) {
  std::string path = name;
  Fetched fetched = Fetched::Nothing;
  // Only New ends the loop early, so a failed transfer is tried again as well. The outcome of the
  // last attempt decides what follows.
  for (int attempt = 0; attempt < 3 && fetched != Fetched::New; ++attempt) fetched = Refresh(url, path, days, true);
  if (fetched == Fetched::Garbage) throw axo_err::Error(error_type, path);
  // Also reached when nothing was fetched, so an outdated copy still serves. With no copy at all
  // the document gets just the server's additions.
  if (HasContent(axo_file::Info(path, axo_file::IgnoreMissed))) xml.LoadFromFile(path);
  MergeExtra(xml);
  // True means that nothing new came, the reverse of what CacheFile returns.
  return fetched == Fetched::Nothing;
}

bool CacheFile(const std::string& url, std::string& path, int days) {
  return Refresh(url, path, days, false) == Fetched::New;
}

// The map's keys are the question: each value is overwritten, with "" where the catalogue has no
// such parameter. For an unknown service the map stays as it was.
bool GetXmlParam(const axo_xml::Xml& xml, const std::string& name, StringMap& params) {
  const std::string object = Objects + "[@name=" + axo_xml::EscapePropValue(name) + "]";
  if (!xml.GetNode(object)) return false;
  for (auto& [key, value] : params) {
    const auto node = xml.GetNode(object + "/parameter[@name=" + axo_xml::EscapePropValue(key) + "]/value");
    value = node ? node.Str() : "";
  }
  return true;
}

StringSet CatalogueNames(const axo_xml::Xml& xml) {
  StringSet names;
  for (const auto& object : xml.GetNodes(Objects)) names.insert(object.GetProp("name"));
  return names;
}

}  // namespace services
