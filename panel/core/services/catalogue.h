#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// The catalogue: the processes, pid file and protocol of the services that the panel knows. A server extends it in
/// etc/dist/templates/config/services_NAME.
namespace services {

/// The catalogue's file name for this system.
std::string GetDownloadFName();

/// Loads the catalogue that came with the panel, and the server's additions. False when there is none.
bool LoadCommonXML(axo_xml::Xml& xml);

/// Whether the catalogue has the service; if so, fills the keys that the map holds.
bool GetXmlParam(const axo_xml::Xml& xml, const std::string& name, StringMap& params);
StringSet CatalogueNames(const axo_xml::Xml& xml);

// For modules outside: nothing in this repository calls these.

/// LoadCommonXML with the mirror's catalogue, of which a copy is kept for so many days. Without a mirror nothing is
/// fetched. Both return true when nothing new came. Three downloads that aren't XML throw; the old copy then stays.
bool GetCommonXML(axo_xml::Xml& xml, int days);
bool CacheXmlFile(axo_xml::Xml& xml, const std::string& name, const std::string& url, int days,
                  const std::string& error_type);
/// Renews a kept download that is older than so many days, and says whether it did. A bare name becomes its path.
bool CacheFile(const std::string& url, std::string& path, int days);

}  // namespace services
