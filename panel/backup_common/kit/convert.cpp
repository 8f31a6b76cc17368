/*
 * Brings a backup's document into the form of the edition that runs here. Convert picks a
 * conversion by comparing the two editions' codes, GetConverter turns its name into an object, and
 * that one walks through the elements and lets GetElemConv choose who changes each. They all work
 * on the same document through their own handles to it, so a change made deep down reaches the
 * caller.
 */
#include <backup_common/kit/convert.h>
#include <libaxo/axoenv.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

const std::string Gravon2Mintu = "gravon2mintu", Mintu2Gravon = "mintu2gravon", Cloudlinux2Gravon = "cloudlinux2gravon";
const std::string Arrow = "->";
const char* const User = "/doc/elem[@name='user.edit']";
const char* const CloudLinuxFlag = "/doc/elem[@name='user.edit']/param[@name='oscloudlinux']";

/// As Mintu writes a database server.
std::string MintuServer(const std::string& server) {
  if (server == "mysql") return "MySQL";
  if (server == "postgresql") return "PostgreSQL";
  return server;
}

}  // namespace

// "2" counts as "3", so between these two no conversion of databases takes place.
std::string GetBackupDist(const axo_xml::XmlNode& info) {
  const std::string dist = info.GetProp("dist");
  return dist == "2" ? "3" : dist;
}

bool IsCloudLinux(const std::string& dist) {
  return dist == "3" && axo_env::GetOsType() == axo_env::CloudLinux;
}

bool FromCloudLinux(const axo_xml::Xml& metadata, const std::string& dist) {
  const axo_xml::XmlNode flag = metadata.GetNode(CloudLinuxFlag);
  return dist == "3" && flag && flag.Str() == "yes";
}

void Convert(axo_xml::Xml& metadata, const std::string& dist) {
  const axo_xml::XmlNode info = metadata.GetNode("/doc/info");
  if (!info) return;
  const std::string from = GetBackupDist(info);
  std::string conversion;
  // The codes are compared as text, which gives their order only while they have the same length.
  // The later cases are reached only within one edition.
  if (dist != from)
    conversion = dist > from ? Mintu2Gravon : Gravon2Mintu;
  else if (metadata.GetNode("/doc/external"))
    conversion = "external";
  else if (!IsCloudLinux(dist) && FromCloudLinux(metadata, from))
    conversion = Cloudlinux2Gravon;
  else
    return;
  // The returned document is not used: this counts on `metadata` and the converter's copy being
  // one tree. For "external" there is no class, so it is only logged.
  GetConverter(metadata, conversion)->Convert();
}

std::shared_ptr<DummyConverter> GetConverter(const axo_xml::Xml& metadata, const std::string& conversion) {
  AXO_LOG(logger, EXTINFO, "Convert: %s", conversion.c_str());
  if (conversion == Mintu2Gravon) return std::make_shared<Mintu2GravonConverter>(metadata);
  if (conversion == Gravon2Mintu) return std::make_shared<Gravon2MintuConverter>(metadata);
  if (conversion == Cloudlinux2Gravon) return std::make_shared<Cloudlinux2GravonConverter>(metadata);
  return std::make_shared<DummyConverter>(metadata);
}

axo_xml::Xml DummyConverter::ConvertElements(const std::string& conversion) {
  for (const axo_xml::XmlNode& elem : metadata_.GetNodes("//elem"))
    GetElemConv(metadata_, elem, conversion)->ConvertType();
  return metadata_;
}

// A database is known by the list around it, a user by his own name. All else gets a Conv that
// does nothing.
std::shared_ptr<Conv> GetElemConv(const axo_xml::Xml& metadata, const axo_xml::XmlNode& elem,
                                  const std::string& conversion) {
  if (elem.Parent().GetProp("name") == "db") return std::make_shared<DBConv>(metadata, elem, conversion);
  if (elem.GetProp("name") == "user.edit") return std::make_shared<UserConv>(metadata, elem, conversion);
  return std::make_shared<Conv>();
}

// The flag is found by its path from the root, not from this element.
void UserConv::ConvertType() {
  if (conversion_ == Cloudlinux2Gravon) metadata_.RemoveNodes(CloudLinuxFlag);
}

// Mintu names a database NAME->SERVER, Gravon NAME->server->OWNER.
void DBConv::ConvertType() {
  const bool mintu = conversion_ == Gravon2Mintu;
  if (!mintu && conversion_ != Mintu2Gravon) return;
  const auto renamed = [&](const std::string& server) { return mintu ? MintuServer(server) : str::Lower(server); };

  // Words are taken from the right, so an arrow within the database's name does no harm.
  // "shop->mysql->ann" loses "ann", then "mysql", and becomes "shop->MySQL"; the other way
  // "shop->MySQL" becomes "shop->mysql->ann".
  std::string id = elem_.GetProp("elid");
  if (mintu) str::RGetWord(id, Arrow);
  const std::string server = str::RGetWord(id, Arrow);
  id += Arrow + renamed(server);
  const axo_xml::XmlNode user = metadata_.GetNode(User);
  // Without a user in the document the owner is left out.
  if (!mintu && user) id += Arrow + user.GetProp("elid");
  elem_.SetProp("elid", id);

  // The field with the server changes its name as well as its value: "type" with "mysql" becomes
  // "server" with "MySQL", and the reverse.
  for (auto child = elem_.FirstChild(); child; child = child.Next())
    if (child.IsNode() && child.GetProp("name") == (mintu ? "type" : "server"))
      child.SetProp("name", mintu ? "server" : "type").SetContent(renamed(child.Str()));
}

}  // namespace backup2
