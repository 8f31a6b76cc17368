#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <list>
#include <map>
#include <string>

/// What uses an address or a name. Before something is deleted or given away, its module asks all others: each that can
/// hold references to such things makes a BusyEvent that answers.
namespace objbusy {

enum BusyObjectType {
  node,
  ipaddr,
  domainname,
  specdomainname,  // who uses the name for a purpose of its own, so that users can't have it
};

/// One object that uses the thing asked about.
struct ObjectDesc {
  std::string type;  // a word of its module, such as "webdomain"
  std::string id;
  std::string name;
  std::string rolename;  // what for; may be empty
  std::string owner;     // the id of a panel user; may be empty
};

class BusyEvent : public tvo_api::Event {
 public:
  /// The number is the event's place among the others, 0 for any.
  explicit BusyEvent(const std::string& name, int number = 0);
  void AfterExecute(tvo_api::Session& ses) const override;

  /// Report the kinds of objects that use the thing, with AddOccupyType, and each object, with AddOccupyObject.
  virtual void FillOccupyTypes(tvo_api::Session& ses, BusyObjectType type, const std::string& name) const = 0;
  virtual void FillOccupyObjects(tvo_api::Session& ses, BusyObjectType type, const std::string& name) const = 0;

 protected:
  void AddOccupyType(tvo_api::Session& ses, const std::string& otype, const std::string& rolename,
                     const std::string& count) const;
  void AddOccupyObject(tvo_api::Session& ses, const ObjectDesc& object) const;
};

// Questions. An error in an answer reaches the asker.

void GetDetailedOccupy(BusyObjectType type, const std::string& name, std::list<ObjectDesc>& objects);
/// Throws an error "objbusy" when somebody uses the domain for a purpose of his own.
void CheckIfSpecialDomain(const std::string& domain, const std::string& lang);

/// The answer in words: the objects with their owners.
std::string Localize(const std::list<ObjectDesc>& objects, const std::string& lang);

/// Empty when there is no such user.
std::string GetOwnerName(const std::string& id);
/// A domain name as people read it.
std::string TryPunyDecode(const std::string& name);

/// The parameters of the question that say what it is about.
std::string BQuery(BusyObjectType type, const std::string& name);

// For modules outside: nothing in this repository calls these.

bool IsBusy(BusyObjectType type, const std::string& name);
/// How many objects of each kind, and the same for each role.
void GetOccupy(BusyObjectType type, const std::string& name, std::map<std::string, long>& occupy);
void GetOccupyRoles(BusyObjectType type, const std::string& name,
                    std::map<std::string, std::map<std::string, long>>& roles);
/// The answer of GetOccupy in words.
std::string Localize(const std::map<std::string, long>& occupy, const std::string& lang);

}  // namespace objbusy
