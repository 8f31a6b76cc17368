#include <email/sorter/rule.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <wctype.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

using axo_file::safe::Folder;

const std::string MainScript = ".dovecot.sieve";
const std::string OwnScript = "panvera-rule-";  // and the row's id

std::string Quoted(const std::string& text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

/// Whether Dovecot would take a text's capital and small letters for different ones: it knows only those of English.
bool HasOtherLetters(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c >= 0x80; });
}

/// A letter in both its forms, by its code point.
std::string InBothCases(unsigned letter) {
  static const locale_t letters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  const wint_t small = letters ? towlower_l(letter, letters) : letter;
  const wint_t other = letters && small == letter ? towupper_l(letter, letters) : small;
  const std::string text = str::utf8::Char(letter);
  return other == letter ? text : "(" + text + "|" + str::utf8::Char(other) + ")";
}

/// A text or pattern as a regular expression. Dovecot's own patterns aren't safe: "?iagra*" fits every text there, so a
/// rule that throws such mail away would take all, and with a "\" at the end no delivery to the box succeeds.
std::string AsRegex(const std::string& text, bool is_pattern) {
  std::string regex;
  for (size_t at = 0; at < text.size(); ++at) {
    if (is_pattern && (text[at] == '*' || text[at] == '?')) {
      regex += text[at] == '*' ? ".*" : ".";
      continue;
    }
    if (is_pattern && text[at] == '\\' && at + 1 < text.size()) ++at;
    if (const auto lead = static_cast<unsigned char>(text[at]); lead >= 0xC0 && lead < 0xF0) {  // beyond are no letters
      const unsigned letter = str::utf8::iterator(&text[at]).code();
      if (const std::string whole = str::utf8::Char(letter); text.compare(at, whole.size(), whole) == 0) {
        regex += InBothCases(letter);
        at += whole.size() - 1;
        continue;
      }
    }
    if (std::string_view("\\^$.[]|()*+?{}").find(text[at]) != std::string_view::npos) regex += '\\';
    regex += text[at];
  }
  return regex;
}

/// An address as letters have it: "info@müller.de" comes as "info@xn--mller-kva.de".
std::string AsSent(const std::string& address) {
  const size_t domain = address.find('@') + 1;  // or all of it
  return address.substr(0, domain) + str::puny::TryEncode(address.substr(domain)).value_or(address.substr(domain));
}

std::string Test(const Clause& condition) {
  const std::string what = condition["what"];
  if (what == "size") return "size :" + condition["compare"] + " " + condition["size"] + "K";
  std::string match = condition["match"];
  const bool negated = match.starts_with("not_");
  if (negated) match.erase(0, 4);
  const std::string headers = what == "to" ? R"(["to", "cc"])" : Quoted(what == "header" ? condition["header"] : what);
  // As a whole, a sender is his address, without the name before it.
  const bool of_people = what == "from" || what == "to", address = of_people && match != "contains";
  const std::string text = condition["text"];
  std::string wanted = Quoted(text);
  if (const bool is_pattern = match == "matches"; is_pattern || HasOtherLetters(text)) {
    const auto regex = [&](const std::string& form) {
      const std::string part = AsRegex(form, is_pattern);
      return Quoted(match == "contains" ? part : "^" + part + "$");
    };
    wanted = regex(text);
    // Not where it becomes plain letters: who throws away what comes from "𝐅𝐑𝐄𝐄" would lose all from freenet.de.
    if (const std::string sent = AsSent(text); of_people && HasOtherLetters(text) && sent.find("xn--") != sent.npos)
      wanted = "[" + wanted + ", " + regex(sent) + "]";
    match = "regex";
  }
  return std::string(negated ? "not " : "") + (address ? "address :" : "header :") + match + " " + headers + " " +
         wanted;
}

std::string Command(const Clause& action) {
  const std::string verb = action["deed"];
  if (verb == "fileinto") return "fileinto :create " + Quoted(action["folder"]);
  return verb == "redirect" ? "redirect " + Quoted(action["address"]) : verb;
}

std::string Script(const Rule& rule, bool any) {
  std::string tests, commands;
  for (const Clause& condition : rule.conditions) str::inpl::Append(tests, Test(condition), ",\n          ");
  bool stops = false;  // last, wherever it stands: the rule's own actions are all meant
  for (const Clause& action : rule.actions) {
    if (action["deed"] == "stop") {
      stops = true;
    } else {
      commands += "  " + Command(action) + ";\n";
    }
  }
  return "# Written by Panvera, and anew with each change of the box's rules.\n"
         "require [\"fileinto\", \"mailbox\", \"regex\"];\n" +
         std::string(any ? "if anyof (" : "if allof (") + tests + ") {\n" + commands + (stops ? "  stop;\n" : "") +
         "}\n";
}

/// Whether the file had to be written.
bool Put(const Folder& folder, const std::string& name, const std::string& text, const axo_file::Attrs& attrs) {
  const auto info = folder.Info(name);
  if (!info.IsMissed() && info.IsFile() && info.Size() == static_cast<long>(text.size()) &&
      folder.GetFile(name).Read() == text)
    return false;
  new axo_job::safe::CreateFile(folder, name, text, attrs);
  return true;
}

/// A webmail's filters are a script in ".sieve", and a link in the main one's place tells that they count. They go
/// on, before the rules from here.
void KeepFilters(const Box& box, const Folder& home) {
  std::string name = home.Info(MainScript).IsLink() ? home.ReadLink(MainScript) : "";
  if (!name.starts_with(".sieve/") || !name.ends_with(".sieve")) return;
  name = name.substr(7, name.size() - 13);
  if (name.empty() || name.starts_with(OwnScript) || name.find('/') != std::string::npos ||
      !Column("SELECT id FROM emailfilter WHERE email=? AND name=?", box->Id, name).empty())
    return;
  const auto row = tvo_db::GetCache()->Get<tvo_db::EmailFilterTable>();
  row->New();
  row->Email = box->Id;
  row->Name = name;
  row->AllAny = "allof";
  row->Pos = 0;
  row->Post();
}

}  // namespace

std::string Clause::operator[](const std::string& field) const {
  const auto found = fields.find(field);
  return found == fields.end() ? "" : found->second;
}

// A line for each clause: "if" or "then", its id, and its fields as NAME=VALUE, URL-encoded.
Rule::Rule(const std::string& stored) {
  auto lines = str::Split<StringVector>(stored, "\n");
  for (std::string& line : lines) {
    const std::string kind = str::GetWord(line, ' ');
    if (kind != "if" && kind != "then") continue;
    Clause& clause = (kind == "if" ? conditions : actions).emplace_back();
    clause.id = static_cast<int>(str::Int(str::GetWord(line, ' ')));
    while (!line.empty()) {
      std::string value = str::GetWord(line, ' ');
      const std::string field = str::GetWord(value, '=');
      clause.fields[field] = str::url::Decode(value);
    }
  }
}

std::string Rule::Stored() const {
  std::string text = "rule";
  for (const Clauses* clauses : {&conditions, &actions}) {
    for (const Clause& clause : *clauses) {
      text += (clauses == &conditions ? "\nif " : "\nthen ") + str::Str(clause.id);
      for (const auto& [field, value] : clause.fields) text += " " + field + "=" + str::url::Encode(value);
    }
  }
  return text;
}

StringVector RuleIds(const Box& box) {
  return Column("SELECT id FROM emailfilter WHERE email=" + box->Id + " ORDER BY pos IS NULL, pos, id");
}

void WriteRules(const Box& box) {
  tvo_api::NoteUnfinished("emailfilter", email::GetEmailName(box));
  const UserCursor owner = email::GetEmailOwner(box);
  const axo_file::Attrs closed(0700, owner->Uid, owner->Gid);
  const axo_file::Attrs own(0600, closed.owner(), closed.group());
  const Folder home = safe_file::JobCreateOddDirAbs(owner, box->Path, closed);
  KeepFilters(box, home);
  StringMap scripts;
  std::string main = "require [\"include\"];\n";
  for (const std::string& id : RuleIds(box)) {
    const auto row = tvo_db::GetCache()->Get<tvo_db::EmailFilterTable>(id);
    if (!row->Active) continue;
    if (IsForeign(row)) {
      main += "include :personal :optional " + Quoted(row->Name) + ";\n";  // one that is gone doesn't stop the others
    } else if (const Rule rule(row->Rule); rule.IsComplete()) {
      scripts[OwnScript + id + ".sieve"] = Script(rule, row->AllAny == "anyof");
      main += "include :personal " + Quoted(OwnScript + id) + ";\n";
    }
  }

  const Folder folder = safe_file::JobCreateOddDir(home, ".sieve", closed);
  StringVector stale;
  // He may have put millions of files there, and all wait for the database meanwhile.
  int most = 10000;
  for (auto dir = folder.GetDir(); most-- && dir.Read();)
    if (dir.HasPrefix(OwnScript) && !scripts.contains(dir.name())) stale.push_back(dir.name());
  for (const std::string& name : stale) new axo_job::safe::RemoveFile(folder, name);
  bool changed = Put(home, MainScript, main, own);
  for (const auto& [name, text] : scripts) changed |= Put(folder, name, text, own);
  // Dovecot tells by the files' times whether what it has compiled still holds, and clocks are coarse.
  if (changed) new axo_job::safe::RemoveFile(home, ".dovecot.svbin");
}

void RestoreRules(const Box& box) {
  if (RuleIds(box).empty()) return;
  try {
    WriteRules(box);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The rules of '%s' are not written: %s", email::GetEmailName(box).c_str(), error.what());
  }
}

}  // namespace tvopriv_email
