/*
 * Hides records from a caller on whom filters are imposed. While a Sight lives, it is the
 * database's watcher: for a record that is found it asks whether the request names it, then
 * whether the caller's filtered lists lack it or a record it refers to, and throws if so. What he
 * sees is learned by calling those lists internally, with the watcher taken off so that the check
 * doesn't set itself off. HiddenUsers answers the same question for users, level by level, and
 * both keep their answers for as long as they live.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/db/cache.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/action_userrights/sight.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/rights.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace tvo_api::userrights {
namespace {

constexpr char UsersTable[] = "users";  // where the owners of everything stand

// True for an empty text too, which keeps empty names out of KeysIn.
bool IsNumber(const std::string& text) {
  return text.find_first_not_of("0123456789") == std::string::npos;
}

/// What can impose filters on a user: himself, and his groups.
StringVector SubjectsOf(const Authen::Data& user) {
  StringVector subjects = rights::GetGlobalAccessPolicy() == rights::PolicyFiles ? *GetGroupsOf(user.name, user.level)
                                                                                 : rights::GetGroups(user.name);
  subjects.push_back(user.name);
  return subjects;
}

// For these callers no filter is looked up at all.
bool HasAll(const Session& ses) {
  return ses.auth.level() > 30 || ses.auth.ext("ext_internal") == "on" || HasAllRights(ses.auth);
}

/// Whether a text has that name as a whole: "example.com" stands in "box@example.com" and "example.com./closed", and
/// not in "www.example.com" or "example.com.au".
bool HasName(const std::string& text, const std::string& name) {
  const auto is_letter = [&](size_t at) {
    // Bytes above 127 count as letters, so a name doesn't end in the middle of a UTF-8 word. An
    // index beyond the text is no letter.
    return at < text.size() && (isalnum(static_cast<unsigned char>(text[at])) || text[at] == '_' || text[at] & 0x80);
  };
  // A dot or hyphen carries a name on only when a letter follows it, so the dot that ends
  // "example.com." doesn't.
  const auto goes_on = [&](size_t at, size_t next) {
    return is_letter(at) || (at < text.size() && (text[at] == '.' || text[at] == '-') && is_letter(next));
  };
  if (name.empty()) return false;
  for (size_t at = 0; (at = text.find(name, at)) != std::string::npos; ++at)
    if (!goes_on(at - 1, at - 2) && !goes_on(at + name.size(), at + name.size() + 1)) return true;
  return false;
}

/// For finding out what there is, seen or not.
struct Unwatched {
  ~Unwatched() { axo_db::SetWatcher(before); }
  // The initialiser takes the watcher off and keeps the one that was set. Nested objects end in
  // reverse order, so each puts back what it found, also when an exception passes.
  axo_db::Watcher* const before = axo_db::SetWatcher(nullptr);
};

/// The ASCII forms of names in a text: letters in other widths, say, lead to the same domain.
std::string Domains(std::string text) {
  std::string names;
  // A plain ASCII text adds nothing, since WordsOf has it already.
  if (std::ranges::none_of(text, [](char c) { return c & 0x80; })) return names;
  // Other ASCII characters separate words, so an address with "@" gives its domain as a word of
  // its own. A word that can't be encoded leaves just an empty line.
  for (char& c : text)
    if (!(c & 0x80) && !isalnum(static_cast<unsigned char>(c)) && c != '.' && c != '-' && c != '_') c = ' ';
  for (const auto& word : str::Split<StringVector>(text, " ")) names += str::puny::TryEncode(word).value_or("") + "\n";
  return names;
}

/// What a request says, in lower case, in the parameters whose names have one of the ends.
std::string WordsOf(const BaseConnection& request, const StringVector& ends) {
  // The end "" fits every parameter, and "id" fits "elid" and "plid" as well. Line breaks between
  // the values keep two of them from running together into one name.
  StringVector names;
  request.GetParams(names);
  std::string words;
  for (const auto& name : names)
    if (name != "func" && std::ranges::any_of(ends, [&](const auto& end) { return name.ends_with(end); }))
      words += request.param(name) + "\n" + Domains(request.param(name));
  return str::Lower(words);
}

/// The lists of a function's name, whose records it calls by their ids; none when one of them keeps no table, for it
/// may take ids from anywhere.
std::vector<const ListAction*> TablesOf(const std::string& func) {
  std::vector<const ListAction*> tables;
  // Goes from the whole name back dot by dot: "a.b.c", "a.b", "a".
  for (size_t end = func.size(); end != std::string::npos; end = func.rfind('.', end - 1)) {
    const std::string name = func.substr(0, end);
    const auto list = HasAction(name) ? dynamic_cast<const ListAction*>(&GetAction(name)) : nullptr;
    if (list && !dynamic_cast<const TableListAction*>(list)) return {};
    if (list) tables.push_back(list);
  }
  return tables;
}

}  // namespace

std::vector<Subject::Filter> FiltersOf(const Session& ses, const std::string& list) {
  std::vector<Subject::Filter> filters;
  if (HasAll(ses)) return filters;
  // Follows the chain of those who act as others, so somebody who has switched to another user
  // keeps his own filters as well. A level above 30 is passed over, but not the ones behind it.
  for (auto user = ses.auth.data().get(); user; user = user->parent.get()) {
    if (user->name.empty() || user->level > 30) continue;
    for (const auto& name : SubjectsOf(*user)) {
      const auto subject = GetSubject(name);
      const auto filter = subject->filters.find(list);
      if (filter != subject->filters.end()) filters.push_back(filter->second);
    }
  }
  return filters;
}

StringSet KeysIn(const Session& ses, const std::string& list, const std::string& plid) {
  // The list has to read records that the caller may not see in order to leave them out; a watcher
  // would stop it with an exception.
  const Unwatched all;
  // Where the metadata names no key column, "id" is the key.
  const std::string column = GetMetadata(list).GetRoot().GetProp("key");
  const auto rows = InternalCall(ses, list, "elid=" + str::url::Encode(plid));
  StringSet seen;
  for (const auto& row : rows.GetNodes("/doc/elem")) {
    const auto key = row.FindNode(column.empty() ? "id" : column), name = row.FindNode("name");
    if (!key) continue;
    seen.insert(key.GetProp("orig").empty() ? key.Str() : key.GetProp("orig"));  // a mailbox shows only its first half
    // Records with a number can be called by their names too. A name that is a number is none.
    if (name && IsNumber(key.Str()) && !IsNumber(name.Str())) seen.insert(name.Str());
  }
  return seen;
}

Sight::Sight(const Session& ses) : ses_(ses), users_(ses) {
  if (HasAll(ses)) return;
  for (auto user = ses.auth.data().get(); user; user = user->parent.get()) {
    if (user->level < axo_access::Admin || user->level > 30 || !HasFilters(user->name, user->level)) continue;
    for (const auto& name : SubjectsOf(*user))
      for (const auto& [list, filter] : GetSubject(name)->filters) lists_.insert(list);
  }
  // Without filters no watcher is set, and the destructor goes by the same test.
  if (lists_.empty()) return;
  words_ = WordsOf(ses.conn, {""});
  ids_ = WordsOf(ses.conn, {"id"});  // any other number may be a limit
  users_ids_ = WordsOf(ses.conn, {"owner", "user"});
  tables_ = TablesOf(ses.action.name());
  // Comes last: from here on Found can be called, and it reads the members filled above. Nothing
  // after it can throw and leave the watcher behind, for the destructor doesn't run when a
  // constructor fails.
  before_ = axo_db::SetWatcher(this);
}

Sight::~Sight() {
  if (!lists_.empty()) axo_db::SetWatcher(before_);
}

void Sight::Found(axo_db::CustomTable& record) {
  const Unwatched all;
  // Asked before IsHidden, which may have to call whole lists.
  const std::string named = NameInRequest(record);
  if (named.empty() || !IsHidden(record)) return;
  // What somebody is about to make is only told to be taken.
  if (ses_.IsSubmitted() && !ses_.Has("elid") && ses_.conn.param("name") == named) throw axo_err::Exists("name", named);
  throw axo_err::Missed(record.name(), named);
}

void Sight::Stored(axo_db::CustomTable& record) {
  stored_.emplace(record.name(), record.KeysCondition());
}

std::string Sight::NameInRequest(axo_db::CustomTable& record) const {
  // Names are looked for in all parameters, ids just in those that can hold one, because a number
  // elsewhere may mean something else.
  for (const char* column : {"name", "name_idn"}) {
    const auto field = record.FieldByName(column);
    if (field && HasName(words_, str::Lower(field->AsString()))) return field->AsString();
  }
  return HasId(record) ? record.FieldByName("id")->AsString() : std::string();
}

// Records of other tables have the same numbers.
bool Sight::HasId(axo_db::CustomTable& record) const {
  const auto field = record.FieldByName("id");
  const std::string id = field ? str::Lower(field->AsString()) : "";
  if (record.name() == UsersTable && HasName(users_ids_, id)) return true;
  // With "elid=5" for a function below a list, record 5 of that list's table is meant, not record
  // 5 of another. KeyOf tells them apart by giving an empty key for records that aren't the
  // list's.
  return HasName(ids_, id) && (tables_.empty() || std::ranges::any_of(tables_, [&](const ListAction* list) {
                                 return !list->KeyOf(record).empty();
                               }));
}

bool Sight::IsHidden(axo_db::CustomTable& record) {
  // Has to come first: the keys of a list may have been read before this request stored the
  // record, and would lack it.
  if (stored_.contains({record.name(), record.KeysCondition()})) return false;
  if (record.name() == UsersTable)
    return users_.Has(record.FieldByName("name")->AsString(),
                      static_cast<int>(str::Int(record.FieldByName("level")->AsString())));
  for (const auto& name : lists_) {
    const auto list = HasAction(name) ? dynamic_cast<const ListAction*>(&GetAction(name)) : nullptr;
    // One below another list answers only for an element there, and is asked where that is known.
    const std::string key = list && list->IsInMenu(axo_access::Admin) ? list->KeyOf(record) : std::string();
    if (key.empty()) continue;
    // Each list is called once at most, when the first record with a key in it turns up.
    const auto [keys, first] = keys_.try_emplace(name);
    if (first) keys->second = KeysIn(ses_, name, "");
    if (!keys->second.contains(key)) return true;
  }
  // A record is hidden along with what it belongs to: every reference to another table is
  // followed, and the record there is asked the same, up to the users. An empty reference, or one
  // that finds nothing, hides nothing.
  return std::ranges::any_of(record.desc().fields, [&](const axo_db::TableDesc::Field* field) {
    const std::string key = field->ref_table.empty() ? "" : record.FieldByName(field->name)->AsString();
    if (key.empty()) return false;
    const auto owner = record.cache()->TableByName(field->ref_table);
    return owner->Find(key) && IsHidden(*owner);
  });
}

}  // namespace tvo_api::userrights

namespace tvo_api {

bool HasImposedFilter(const Session& ses, const std::string& list) {
  return !userrights::FiltersOf(ses, list).empty();
}

void RequireSeen(const Session& ses, const std::string& list, const std::string& key) {
  // The list is called only when a filter is imposed. Without one any key passes, even one that
  // doesn't exist.
  if (HasImposedFilter(ses, list) && !userrights::KeysIn(ses, list, "").contains(key))
    throw axo_err::Missed("elid", key);
}

void RequireAllSeen(const Session& ses) {
  if (HiddenUsers(ses).Any()) throw axo_err::Access("function", ses.action.name());
}

HiddenUsers::HiddenUsers(const Session& ses)
    : ses_(ses),
      filtered_(ses.auth.level() == axo_access::Admin && userrights::HasFilters(ses.auth.name(), axo_access::Admin)) {}

// No value means that all users of the level are seen; an empty set means that none is. Users from
// the level of administrators upwards are not held back here.
const std::optional<StringSet>& HiddenUsers::Seen(int level) {
  static const std::optional<StringSet> all;
  if (!filtered_ || level >= axo_access::Admin) return all;
  const userrights::Unwatched everybody;
  const auto [seen, first] = seen_.try_emplace(level);
  if (first) {
    const auto users = InternalCall(ses_, "userrights.user", "level=" + str::Str(level));
    // Without this node the answer isn't taken as a list, and nobody of the level counts as
    // hidden.
    if (users.GetNode("/doc/action")) {
      seen->second.emplace();
      for (const auto& user : users.GetNodes("/doc/elem/name")) seen->second->insert(user.Str());
    }
  }
  return seen->second;
}

bool HiddenUsers::Has(const std::string& name, int level) {
  const auto& seen = Seen(level);
  return seen && !seen->contains(name);
}

bool HiddenUsers::Has(const std::string& name) {
  if (!filtered_ || name.empty()) return false;
  const userrights::Unwatched everybody;
  const auto [known, first] = levels_.try_emplace(name);
  // Finding the level means authenticating the user by name, so it is done once for each name.
  if (first) known->second = userrights::GetLevel(name);
  return Has(name, known->second);
}

bool HiddenUsers::HasRecord(axo_db::CustomTable& table, const std::string& id) {
  const userrights::Unwatched everybody;
  if (!filtered_ || id.empty() || !table.Find(id)) return false;
  if (table.name() == userrights::UsersTable)
    return Has(table.FieldByName("name")->AsString(),
               static_cast<int>(str::Int(table.FieldByName("level")->AsString())));
  // References are followed until they reach a user; one hidden user at the end of any of them
  // hides the record.
  return std::ranges::any_of(table.desc().fields, [&](const axo_db::TableDesc::Field* field) {
    return !field->ref_table.empty() &&
           HasRecord(*table.cache()->TableByName(field->ref_table), table.FieldByName(field->name)->AsString());
  });
}

}  // namespace tvo_api
