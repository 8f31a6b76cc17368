#pragma once
#include <core/backup/metadata/restorer.h>
#include <core/backup/metadata/saver.h>

#include <map>
#include <memory>
#include <string>

/// The lists and objects that the general way doesn't serve. Each area has a source of its own, which adds them by
/// name.
namespace tvopriv_action_metadata {

struct Kinds {
  std::map<std::string, std::shared_ptr<DummySaver> (*)(Query&, const std::string&)> savers;
  std::map<std::string, std::shared_ptr<DummyRestorer> (*)(Query&, const std::string&)> restorers;
};

/// One for the maps: kinds.savers["db"] = Make<DBSaver, DummySaver>.
template <class Kind, class Base>
std::shared_ptr<Base> Make(Query& query, const std::string& name) {
  return std::make_shared<Kind>(query, name);
}

void AddDatabases(Kinds& kinds);
void AddMailRules(Kinds& kinds);
void AddObjects(Kinds& kinds);
void AddPhp(Kinds& kinds);
void AddSites(Kinds& kinds);
void AddZones(Kinds& kinds);

/// The DNS zones without an owner, for the server's own backup.
void SaveOwnerlessZones(Query& query, const axo_xml::XmlNode& root);

}  // namespace tvopriv_action_metadata
