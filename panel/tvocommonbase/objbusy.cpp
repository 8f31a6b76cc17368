/*
 * Puts a question about an address or name to all modules through one internal function,
 * "objbusy", and turns the answer into C++ values or text. The asking functions go through Ask,
 * which sends the name, the type's word and a precision. Each BusyEvent decodes these in
 * AfterExecute and adds its nodes: "otype" for kinds with counts, "occupy" for single objects. The
 * askers then read those nodes from the XML, so the names of nodes and properties have to agree on
 * both sides.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/objbusy.h>
#include <tvocommonbase/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <iterator>

namespace objbusy {
namespace {

// In the order of BusyObjectType: BQuery uses the enum's value as index, and AfterExecute turns
// the position back into the value. So "ipaddr", at position 1, is `ipaddr`. A new type needs its
// word at the same place here, and the range check in BQuery must take it in.
constexpr const char* Words[] = {"node", "ipaddr", "domainname", "specdomainname"};

TVO_MODULE(objbusy, "tvodb") {
  new tvo_api::EventEntry("objbusy");
}

// `precision` goes into the query unencoded, which holds for the plain words "object_type" and
// "object" that the callers below pass.
axo_xml::Xml Ask(BusyObjectType type, const std::string& name, const char* precision) {
  return tvo_api::InternalCall("objbusy", BQuery(type, name) + "&precision=" + precision);
}

// The message of a word, or the word itself.
std::string Say(const tvo_api::Messages& messages, const std::string& word) {
  const std::string text = messages.Msg(word);
  return text.empty() ? word : text;
}

}  // namespace

// The number 3 becomes "#3", and 0 becomes an empty string.
BusyEvent::BusyEvent(const std::string& name, int number)
    : Event("objbusy", name, After, number ? "#" + std::to_string(number) : "") {}

void BusyEvent::AfterExecute(tvo_api::Session& ses) const {
  AXO_DEBUG(tvopriv_helpers::logger, "Process busy event '%s'", name().c_str());
  const std::string precision = ses.Param("precision"), word = ses.Param("type"), object = ses.Param("name");
  // An incomplete question gets no nodes from this event and no error, whereas an unknown type,
  // below, throws.
  if (precision.empty() || word.empty() || object.empty()) return;
  const auto found = std::find(std::begin(Words), std::end(Words), word);
  if (found == std::end(Words)) throw axo_err::Missed("objbusy_type", word);
  const auto type = static_cast<BusyObjectType>(found - std::begin(Words));
  if (precision == "object_type") FillOccupyTypes(ses, type, object);
  if (precision == "object") FillOccupyObjects(ses, type, object);
}

// The count travels as text, and the readers turn it into a number with str::Int.
void BusyEvent::AddOccupyType(tvo_api::Session& ses, const std::string& otype, const std::string& rolename,
                              const std::string& count) const {
  ses.NewNode("otype", otype).SetProp("rolename", rolename).SetProp("count", count);
}

// The object's name is the text of the node and the rest are properties. GetDetailedOccupy takes
// them apart again in the same way.
void BusyEvent::AddOccupyObject(tvo_api::Session& ses, const ObjectDesc& object) const {
  ses.NewNode("occupy", object.name)
      .SetProp("type", object.type)
      .SetProp("id", object.id)
      .SetProp("owner", object.owner)
      .SetProp("rolename", object.rolename);
}

std::string BQuery(BusyObjectType type, const std::string& name) {
  // Any other value would read beyond the end of Words.
  axo_err::Assert(type >= node && type <= specdomainname, "Unknown busy type for objbusy");
  return "name=" + str::url::Encode(name) + "&type=" + Words[type];
}

// One "otype" node is enough. Its count isn't looked at, so a kind reported with a count of 0
// still makes the thing busy.
bool IsBusy(BusyObjectType type, const std::string& name) {
  return static_cast<bool>(Ask(type, name, "object_type").GetNode("/doc/otype"));
}

// The first count of a kind holds.
void GetOccupy(BusyObjectType type, const std::string& name, std::map<std::string, long>& occupy) {
  occupy.clear();
  for (const auto& kind : Ask(type, name, "object_type").GetNodes("/doc/otype"))
    occupy.emplace(kind.Str(), str::Int(kind.GetProp("count")));
}

// Unlike GetOccupy, this keeps a kind apart for each role. If "webdomain" is reported with 2 for
// one role and then 3 for another, GetOccupy holds just the 2, while here each role has its own
// number.
void GetOccupyRoles(BusyObjectType type, const std::string& name,
                    std::map<std::string, std::map<std::string, long>>& roles) {
  roles.clear();
  for (const auto& kind : Ask(type, name, "object_type").GetNodes("/doc/otype"))
    roles[kind.GetProp("rolename")].emplace(kind.Str(), str::Int(kind.GetProp("count")));
}

void GetDetailedOccupy(BusyObjectType type, const std::string& name, std::list<ObjectDesc>& objects) {
  objects.clear();
  // The values stand in the order of ObjectDesc's fields. All are strings, so the compiler
  // wouldn't notice two that were swapped.
  for (const auto& object : Ask(type, name, "object").GetNodes("/doc/occupy"))
    objects.push_back({object.GetProp("type"), object.GetProp("id"), object.Str(), object.GetProp("rolename"),
                       object.GetProp("owner")});
}

void CheckIfSpecialDomain(const std::string& domain, const std::string& lang) {
  std::list<ObjectDesc> objects;
  GetDetailedOccupy(specdomainname, domain, objects);
  if (objects.empty()) return;
  axo_err::Error error("objbusy", "is_special_domain", domain);
  error.add_param("purpose", Localize(objects, lang), 0xE0000000);
  throw error;
}

// The counts are left out: {"emaildomain": 2, "webdomain": 1} gives just the two kinds with ", "
// between them, sorted by their words and not by the translations.
std::string Localize(const std::map<std::string, long>& occupy, const std::string& lang) {
  const tvo_api::Messages messages(lang, "panvera_modules_nominative", true);
  std::string text;
  for (const auto& [kind, count] : occupy) str::inpl::Append(text, Say(messages, kind), ", ");
  return text;
}

// Where no messages are found, a "webdomain" called example.com whose owner is bob reads:
// webdomain 'example.com' (owner: bob). Without an owner, or with one who no longer exists, the
// part in parentheses is dropped.
std::string Localize(const std::list<ObjectDesc>& objects, const std::string& lang) {
  const tvo_api::Messages messages(lang, "panvera_modules_object_nominative", true);
  std::string text;
  for (const auto& object : objects) {
    std::string item = Say(messages, object.type) + " '" + TryPunyDecode(object.name) + "'";
    const std::string owner = GetOwnerName(object.owner);
    if (!owner.empty()) item += " (" + Say(messages, "owner") + ": " + owner + ")";
    str::inpl::Append(text, item, "; ");
  }
  return text;
}

std::string GetOwnerName(const std::string& id) {
  if (id.empty()) return {};
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // Name belongs to the row that Find has moved to, so it is read only after a hit.
  return user->Find(id) ? user->Name.AsString() : std::string();
}

// A name that can't be decoded comes back unchanged, so that one odd name doesn't spoil the whole
// text in Localize.
std::string TryPunyDecode(const std::string& name) {
  try {
    return str::puny::Decode(name);
  } catch (const axo_err::Error&) {
    return name;
  }
}

}  // namespace objbusy
