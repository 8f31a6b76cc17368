/*
 * Rewrites the key in a request to the form in which names are stored, before the list's function
 * looks for the row.
 */
#include "stored_names.h"

#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action_group.h>

namespace tvo_api {
namespace {

std::string StoredKey(const std::string& key) {
  const std::string name = str::CGetWord(key, '/');
  std::string stored = str::Lower(str::puny::TryEncode(name).value_or(name));
  if (stored.ends_with('.')) stored.pop_back();
  // "Example.com./a/b" becomes "example.com/a/b": the path keeps its case. A name that can't be
  // encoded is just lowered.
  return stored + key.substr(name.size());
}

}  // namespace

void StoredNames::BeforeAction(Session& ses) const {
  const std::string function = ses.action.name();
  if (function != list_ && !function.starts_with(list_ + ".")) return;
  const bool inside = !ses.Param("plid").empty();
  const char* const param = inside ? "plid" : "elid";
  const std::string key = ses.Param(param);
  if (key.empty()) return;
  const bool several = ses.action.type() == "group" || function.ends_with(".request");
  // A "plid" is one key; only an "elid" of a group or a request is split into several.
  if (inside || !several) return ses.SetParam(param, StoredKey(key));
  StringVector keys;
  axo_session::SplitElid(key, keys);
  std::string stored;
  for (const auto& each : keys) stored = axo_session::AppendElid(stored, StoredKey(each));
  ses.SetParam(param, stored);
}

}  // namespace tvo_api
