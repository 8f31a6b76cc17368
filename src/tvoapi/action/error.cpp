/*
 * Finds the texts for errors, by language and by the reader's level. FillupErrorXml is called
 * again and again as an error travels up, and each time adds a message only if it is more exact
 * than the last one. GetErrorMessage finishes the work: it picks the latest message, fills in its
 * places, removes parameters that the reader may not see and adds a word about a full disk. All of
 * them write into the error's own document, so the results travel with it.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <sys/statvfs.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/error.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <cerrno>
#include <vector>

namespace tvo_api {

using action::logger;

namespace {

// The text for a level is the one for the highest level that it reaches.
std::string ErrorMessage(const Messages& messages, int level, const std::string& key) {
  // Level 5 tries "key__5", "key__4", "key__3" and then the plain key; a level below 3 goes
  // straight to the plain one.
  for (int n = level; n >= 3; --n) {
    const std::string text = messages.Msg(key + "__" + str::Str(n));
    if (!text.empty()) return text;
  }
  return messages.Msg(key);
}

// From vague to exact.
const std::vector<std::string> Kinds = {"default", "group", "detail", "msg"};

// Searches from the end. As AddMessage only appends more exact kinds, the last message is also the
// most exact one.
axo_xml::XmlNode LatestMessage(const axo_xml::XmlNode& error) {
  for (auto node = error.LastChild(); node; node = node.Prev())
    if (node.IsNode() && std::count(Kinds.begin(), Kinds.end(), node.Name())) return node;
  return {};
}

// Both conditions must hold. The mask has one bit for each level: 32 is bit 5, so level 5 may read
// and level 4 may not. Without a mask the level decides alone.
bool MayRead(const axo_xml::XmlNode& param, int level) {
  if (str::Int(param.GetProp("level")) > level) return false;
  const std::string mask = param.GetProp("mask");
  return mask.empty() || str::Int64(mask) & 1ll << (level & 31);
}

void AddMessage(const axo_xml::XmlNode& error, int level, const Messages& messages) {
  const auto latest = LatestMessage(error);
  const auto known = latest ? std::find(Kinds.begin(), Kinds.end(), latest.Name()) - Kinds.begin() : -1;
  const std::string type = "msg_error_" + error.GetProp("type");
  const std::string keys[] = {"msg_error_unknown", type, type + "_" + error.GetProp("object")};
  // The index is the same in Kinds and keys. For type "value" and object "ip" the order is
  // "msg_error_value_ip", "msg_error_value", "msg_error_unknown"; if a "group" text is known (1),
  // only the first is tried, and after "detail" none.
  for (int kind = 2; kind > known; --kind) {
    const std::string text = ErrorMessage(messages, level, keys[kind]);
    if (text.empty()) continue;
    error.AppendChild(Kinds[static_cast<size_t>(kind)], text);
    return;
  }
}

// Replaces "__NAME__", and with it a "__PUNY" in front, which wants a domain name readable.
void InsertValue(std::string& text, const std::string& name, const std::string& value) {
  static const std::string Puny = "__PUNY";
  const std::string place = "__" + name + "__";
  for (size_t at = 0; (at = text.find(place, at)) != std::string::npos;) {
    const bool puny = at >= Puny.size() && !text.compare(at - Puny.size(), Puny.size(), Puny);
    const std::string shown = puny ? str::puny::Decode(value) : value;
    if (puny) at -= Puny.size();
    text.replace(at, place.size() + (puny ? Puny.size() : 0), shown);
    // Goes on behind the inserted text: a value that contains its own place would otherwise be
    // replaced without end.
    at += shown.size();
  }
}

// What the system keeps for root is nothing to count on: a disk refuses him too before that reads 0.
bool IsFull(const char* path) {
  constexpr std::uint64_t least = 1 << 20;
  struct statvfs disk {};
  if (statvfs(path, &disk) != 0 || !disk.f_blocks) return false;
  // Less than 1 MiB counts as full: 200 free blocks of 4096 bytes do, 256 don't. Running out of
  // inodes counts too, but only where the file system reports a number of them.
  return std::uint64_t{disk.f_bavail} * disk.f_frsize < least || (disk.f_files && !disk.f_favail);
}

// The message that tells so, or nothing. The tools and databases that a full disk stops seldom say it.
std::string WantOfRoom(const axo_err::Error& error) {
  // These errors lie with the request and not with the machine, so the disks aren't looked at.
  static const StringSet callers = {"value", "missed", "exists", "access", "auth", "conflict", "extraconfirm"};
  if (callers.contains(error.type()) || error.type().starts_with("limit")) return "";
  const auto number = error.xml().GetNode("/*/*/param[@name='fserr']");
  const std::string reason = number ? number.Str() : "";
  if (reason == str::Str(EDQUOT)) return "quota_full";
  // The first three are relative and go by the working directory, which may lie on another file
  // system than the last two.
  const auto places = {"etc", "tmp", "var", "/etc", "/var"};
  return reason == str::Str(ENOSPC) || std::ranges::any_of(places, IsFull) ? "disk_full" : "";
}

}  // namespace

void FillupErrorXml(int level, const axo_err::Error& error, const std::string& lang, const std::string& module) {
  AXO_LOG(logger, EXTINFO, "Get message for error in action '%s' for level %d", module.c_str(), level);
  axo_err::Assert(!lang.empty(), "empty language");
  const auto document = error.xml();
  const auto node = document.GetRoot().FindNode("error");
  // The language is set before the recursion, which therefore goes one step deep. It loads the
  // general texts for the error's type first, so that the module's own can follow as more exact
  // ones.
  if (const std::string known = node.GetProp("lang"); known.empty()) {
    node.SetProp("lang", lang);
    FillupErrorXml(level, error, lang, "axoerror_" + node.GetProp("type"));
  } else if (known != lang) {
    AXO_LOG(logger, WARNING, "Language changed from '%s' to '%s' during error fillup", known.c_str(), lang.c_str());
  }

  const auto latest = LatestMessage(node);
  const auto untranslated = document.GetNodes("/*/*/param[@type='msg' and @name and not(@msg)]");
  // A "detail" with untranslated words goes on: AddMessage then adds nothing, but the words may
  // still find their text in this module. Those that don't are left for the next call.
  if (latest && (latest.Name() == "msg" || (latest.Name() == "detail" && untranslated.empty()))) return;

  Messages messages(lang, true);
  messages.Load(module);
  AddMessage(node, level, messages);
  for (const auto& param : untranslated)
    if (const std::string text = messages.Msg(param.Str()); !text.empty()) param.SetProp("msg", text);
}

std::string GetErrorMessage(int level, const axo_err::Error& error, const std::string& lang) {
  FillupErrorXml(level, error, lang, "msgerror");
  const auto document = error.xml();
  const auto node = document.GetRoot().FindNode("error");

  const auto latest = LatestMessage(node);
  std::string text = latest ? latest.Str() : std::string();
  StringMap words;
  for (const auto& param : document.GetNodes("/*/*/param[@name and @type='msg']")) {
    const bool readable = MayRead(param, level);
    // A word that the reader may not see becomes empty, so that its place vanishes from the text,
    // and its parameter leaves the document.
    words.try_emplace("__" + param.GetProp("name") + "__", readable ? param.GetProp("msg") : std::string());
    if (!readable) param.Unlink();
  }
  // Translated words may have places of their own; a word that holds its own place would never end.
  for (size_t pass = 0; pass <= words.size(); ++pass) {
    const std::string before = text;
    str::inpl::Replace(text, words);
    if (text == before) break;
  }
  // Plain values come after the words, since a translated word may hold places for them, and so a
  // value is never searched for the places of words.
  for (const auto& param : document.GetNodes("/*/*/param[@name and not(@type)]")) {
    const bool readable = MayRead(param, level);
    InsertValue(text, param.GetProp("name"), readable ? param.Str() : std::string());
    if (!readable) param.Unlink();
  }
  if (const std::string reason = WantOfRoom(error); !reason.empty())
    str::inpl::Append(text, Messages(lang, "msgerror", true).Msg(reason), " ");
  // As a "msg" is the most exact kind, later calls of FillupErrorXml leave the finished text
  // alone.
  node.AppendChild("msg", text);
  return text;
}

void NotConfigured(const std::string& object, const std::string& func, const std::string& params) {
  throw axo_err::Error("notconfigured", object).add_param("func", func).add_param("params", params);
}

// Differs from NotConfigured only in the error's type, and with it in the message keys that are
// looked up.
void NotConfiguredAlternate(const std::string& object, const std::string& func, const std::string& params) {
  throw axo_err::Error("notconfiguredalternate", object).add_param("func", func).add_param("params", params);
}

// WantOfRoom knows this type as the caller's matter, so the question never gets a remark about the
// disk.
void NeedExtraConfirm(const std::string& object, const std::string& value) {
  throw axo_err::Error("extraconfirm", object, value);
}

}  // namespace tvo_api
