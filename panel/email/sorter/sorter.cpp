// The pages of a box's sorting rules. Their "plid" is the way to them: [DOMAIN/]ADDRESS, and below a rule /ID as well.
#include <email/sorter/rule.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

using tvo_db::GetCache;

// Beyond these Dovecot would follow none of the box's rules.
constexpr size_t MostRules = 200, MostClauses = 30;
// Serves both as the message key in the "pos" select and as the value that comes back from it. It
// isn't a rule's id, so Place finds no such rule and puts the moved one at the end.
const std::string Last = "pos_last";

/// The choices of the forms' selects; the first is the default.
const std::map<std::string, StringVector> Choices = {{"allany", {"allof", "anyof"}},
                                                     {"what", {"subject", "from", "to", "header", "size"}},
                                                     {"match", {"contains", "not_contains", "is", "not_is", "matches"}},
                                                     {"compare", {"over", "under"}},
                                                     {"deed", {"fileinto", "redirect", "discard", "keep", "stop"}}};

bool Holds(const std::string& text, const char* part) {
  return text.find(part) != std::string::npos;
}

void Offer(Session& ses, const std::string& field) {
  ses.NewSelect(field);
  for (const std::string& choice : Choices.at(field)) ses.AddChildNode("msg", choice);
}

/// The fields of one form in a request, on top of what is stored. What it returns is safe in a script.
class Input {
 public:
  // The clause is taken by value and kept as a copy, so a caller may overwrite the very clause it
  // passed in, as ActionClauses::Set does. The session is only referred to and has to outlive the
  // input.
  Input(const Session& ses, Clause stored, const std::string& suffix = "")
      : ses_(ses), stored_(std::move(stored)), suffix_(suffix) {}

  // Untrimmed, which ReadCondition needs to see the blanks around a word; the other readers go
  // through Text.
  std::string Typed(const std::string& field) const { return Sent(ses_, field + suffix_, stored_[field]); }
  std::string Text(const std::string& field) const { return str::Trim(Typed(field)); }

  // Test and Command put these words into the script without quotes, so nothing outside the table
  // may come through. An empty field gives the first choice: no "match" means "contains".
  std::string Choice(const std::string& field) const {
    const std::string value = Text(field);
    if (value.empty()) return Choices.at(field).front();
    if (!std::ranges::count(Choices.at(field), value)) throw axo_err::Value(field, value);
    return value;
  }

  // For free text that must not be empty. Quoted escapes only quotes and backslashes, so a line
  // break has to be stopped here. The limit counts bytes after trimming: an "ü" takes two of the
  // 240.
  std::string Line(const std::string& field) const {
    const std::string value = Text(field);
    if (value.empty()) throw axo_err::Error("required", field, "");
    // As a signed char, a byte of a letter beyond ASCII would be negative, thus less than a blank,
    // and "ü" would be refused.
    if (value.size() > 240 || std::ranges::any_of(value, [](unsigned char c) { return c < ' ' || c == 127; }))
      throw axo_err::Value(field, value, "mail_line", "");
    return value;
  }

 private:
  const Session& ses_;
  const Clause stored_;
  const std::string suffix_;
};

// Returns only the fields that count for the chosen "what". As Set replaces a clause's fields with
// these, a condition changed from "header" to "size" loses its old header, match and text.
StringMap ReadCondition(const Input& input) {
  const std::string what = input.Choice("what");
  if (what == "size") {
    const std::string size = input.Line("size");
    // Test writes the number bare and puts a "K" behind it, so it must be digits only. Six of them
    // allow up to 999999.
    if (size.size() > 6 || size.find_first_not_of("0123456789") != std::string::npos)
      throw axo_err::Value("size", size, "mail_kib", "");
    return {{"what", what}, {"compare", input.Choice("compare")}, {"size", size}};
  }
  StringMap fields = {{"what", what}, {"match", input.Choice("match")}, {"text", input.Line("text")}};
  // A word with a blank on each side stands by itself: " sex " isn't in a letter about Essex.
  const std::string word = " " + fields["text"] + " ";
  // "not_contains" holds "contains" too, so both keep the blanks. They must be exactly one on each
  // side: "  sex " with two in front is stored as "sex", and so is " sex " when the match is "is".
  if (Holds(fields["match"], "contains") && input.Typed("text") == word) fields["text"] = word;
  if (what == "header") {
    const std::string header = fields["header"] = input.Line("header");
    // Bytes from 0x80 on fail whether char is signed or not: either they are negative and fail the
    // first test, or they are above 126 and fail the second.
    if (!std::ranges::all_of(header, [](char c) { return c > ' ' && c < 127 && c != ':'; }))
      throw axo_err::Value("header", header, "mail_header", "");
  }
  return fields;
}

// "discard", "keep" and "stop" need no more than the deed itself, so whatever else the form sent
// for them is dropped.
StringMap ReadAction(const Input& input) {
  StringMap fields = {{"deed", input.Choice("deed")}};
  if (fields["deed"] == "fileinto") {
    // A dot stands between a folder and one inside it.
    const std::string folder = fields["folder"] = input.Line("folder");
    // With a dot added at both ends, one search finds each empty part: ".a" becomes "..a.", "a."
    // becomes ".a..", and "a..b" has it already. "a.b" becomes ".a.b." and passes.
    if (Holds(folder, "/") || folder.starts_with('~') || Holds("." + folder + ".", ".."))
      throw axo_err::Value("folder", folder, "mail_folder", "");
  } else if (fields["deed"] == "redirect") {
    std::string& address = fields["address"] = input.Line("address");
    if (!IsAddress(address)) throw axo_err::Value("address", address, "mail_address", "");
  }
  return fields;
}

/// Conditions or actions. No field's name is in both: "addsorter" gets them side by side.
struct Kind {
  const char* name;
  // Which of a rule's two lists is meant, so that the same code can add, find and delete in
  // either.
  Clauses Rule::*clauses;
  StringMap (*read)(const Input&);
  StringVector fields;  // the first tells which of the others count
};
const Kind Conditions = {
    "cond", &Rule::conditions, ReadCondition, {"what", "header", "match", "text", "compare", "size"}};
const Kind Actions = {"action", &Rule::actions, ReadAction, {"deed", "folder", "address"}};

// The limit holds for each list by itself. A new id is one more than the last clause's, so ids
// rise along the list and don't repeat in it: after 1, 2, 3 without the 2 comes 4. Once the last
// clause is deleted, its id is given out again.
void Append(Rule& rule, const Kind& kind, const Input& input) {
  Clauses& clauses = rule.*kind.clauses;
  if (clauses.size() >= MostClauses) throw axo_err::Error("emailfilter", "clauses", str::Str(MostClauses));
  clauses.push_back({clauses.empty() ? 1 : clauses.back().id + 1, kind.read(input)});
}

// Changes the row only; the scripts follow when the caller runs WriteRules. Stored() is never
// empty, so a row that went through here doesn't count as foreign.
void Store(const RuleRow& row, const Rule& rule) {
  row->Rule = rule.Stored();
  row->Post();
}

Box BoxOnTheWay(const Session& ses) {
  for (std::string way = ses.Param("plid"); !way.empty();)
    if (const std::string step = str::GetWord(way, '/'); Holds(step, "@")) return VisibleBox(ses, step);
  throw axo_err::Missed("email", ses.Param("plid"));
}

// The box is part of the search, so an id that belongs to another box's rule counts as missing.
RuleRow FindRule(const Box& box, const std::string& id) {
  const auto row = GetCache()->Get<tvo_db::EmailFilterTable>();
  if (!row->DbFind("email=? AND id=?", box->Id, id)) throw axo_err::Missed("emailfilter", id);
  return row;
}

/// Puts the rule before the one with that id, or last.
void Place(const Box& box, const std::string& id, const std::string& before) {
  // The id is taken out of the list below, so it would not be found there and the call would fail.
  if (before == id) return;
  StringVector ids = RuleIds(box);
  std::erase(ids, id);
  const auto place = std::ranges::find(ids, before);
  // Last is the one value that may be absent from the list. The place is then the end, and the
  // insert appends.
  if (place == ids.end() && before != Last) throw axo_err::Value("pos", before);
  ids.insert(place, id);
  // All rows are numbered anew from 1, which also settles those that had no position or the same
  // one. With 4, 7, 9 in the box, putting 9 before 4 gives 9, 4, 7 the positions 1, 2, 3.
  int pos = 0;
  for (const std::string& one : ids) {
    const RuleRow row = FindRule(box, one);
    row->Pos = ++pos;
    row->Post();
  }
}

/// Takes the fields of the rule's own form.
void SetRule(const Session& ses, const Box& box, const RuleRow& row) {
  const Input input(ses, {.fields = {{"name", row->Name}, {"allany", row->AllAny}}});
  const std::string name = input.Line("name");
  // Checked only when the name changes, or the rule would find itself as the one that has the name
  // already.
  if (row->Name != name) {
    // Such a row's name is that of its script.
    if (IsForeign(row) && (!row->IsNew() || Holds(name, "/"))) throw axo_err::Error("emailfilter", "foreign");
    if (!Column("SELECT id FROM emailfilter WHERE email=? AND name=?", box->Id, name).empty())
      throw axo_err::Exists("emailfilter", name);
  }
  // Without a "pos" a new rule goes last, while one that exists stays where it is.
  const std::string before = ses.Param("pos").empty() && row->IsNew() ? Last : ses.Param("pos");
  row->Name = name;
  row->AllAny = input.Choice("allany");
  // Must come before Place, which reads the box's rules from the database and looks each of them
  // up there.
  row->Post();
  if (!before.empty()) Place(box, row->Id.AsString(), before);
}

/// "script" is how a backup brings a foreign script's row back.
void AddRule(Session& ses, const Box& box, const Rule& rule) {
  // Foreign scripts count as well, since RuleIds lists them with the others.
  if (RuleIds(box).size() >= MostRules) throw axo_err::Error("emailfilter", "rules", str::Str(MostRules));
  const auto row = GetCache()->Get<tvo_db::EmailFilterTable>();
  const bool foreign = ses.Checked("script");
  row->New();
  row->Email = box->Id;
  // Has to be set before SetRule, which would otherwise take the row for a foreign one and apply
  // the rules for script names.
  if (!foreign) row->Rule = Rule().Stored();
  SetRule(ses, box, row);
  const std::string id = row->Id.AsString();
  // Place has posted the positions through rows of its own, so the row is fetched again before the
  // clauses go into it.
  if (!foreign) Store(FindRule(box, id), rule);
  WriteRules(box);
  ses.NewNode("id", id);
}

class ActionClauses : public tvo_api::StdListAction {
 public:
  ActionClauses(const Kind& kind, const Action* rules)
      : StdListAction(kind.name, axo_access::AccessUser, rules), kind_(kind) {
    for (const char* function : {".edit", ".delete"}) new Guard(name() + function);
  }

  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }

  void List(Session& ses) const override {
    const RuleRow row = FindRule(BoxOnTheWay(ses), ses.Param("elid"));
    ses.NewNode("plid", ses.Param("plid") + "/" + row->Id);
    ses.NewNode("plname", row->Name);
    // A foreign row gives a rule without clauses, so its list is simply empty.
    const Rule rule(row->Rule);
    for (const Clause& clause : rule.*kind_.clauses) {
      ses.NewElem();
      ses.AddChildNode("id", str::Str(clause.id));
      for (const auto& [field, value] : clause.fields) ses.AddChildNode(field, value);
      if (&kind_ == &Actions) {
        // At most one of the two is filled, as ReadAction keeps only the field that belongs to the
        // deed. The same goes for "match" and "compare" below.
        ses.AddChildNode("value", clause["folder"] + clause["address"]);
      } else {
        ses.AddChildNode("test", clause["match"] + clause["compare"]);
        ses.AddChildNode("value", clause["what"] == "size" ? clause["size"] + " KiB" : clause["text"]);
      }
    }
  }

  // Without an id this is the form for a new clause, and its fields start empty or with their
  // first choice. So do those an existing clause lacks: one for "size" shows "contains" as its
  // match.
  void Get(Session& ses, const std::string& elid) const override {
    Opened opened(ses);
    const Clause clause = elid.empty() ? Clause() : *Find(opened.rule, elid);
    if (!elid.empty()) ses.NewNode("elid", elid);
    ses.NewNode("plname", opened.row->Name);
    ses.NewNode("plid", ses.Param("plid"));
    for (const std::string& field : kind_.fields) {
      const bool chosen = Choices.contains(field);
      if (chosen) Offer(ses, field);
      ses.NewNode(field, chosen && clause[field].empty() ? Choices.at(field).front() : clause[field]);
    }
  }

  void New(Session& ses) const override {
    Opened opened(ses);
    // Reading the fields may throw. That happens before Save, so neither the row nor the scripts
    // have changed by then.
    Append(opened.rule, kind_, Input(ses, {}));
    opened.Save();
    const Clause& clause = (opened.rule.*kind_.clauses).back();
    ses.NewNode("id", str::Str(clause.id));
    WarnOfTarget(ses, opened, clause);
  }

  void Set(Session& ses, const std::string& elid) const override {
    Opened opened(ses);
    const auto clause = Find(opened.rule, elid);
    // The fields are replaced as a whole, but the clause keeps its id and its place.
    clause->fields = kind_.read(Input(ses, *clause));
    opened.Save();
    WarnOfTarget(ses, opened, *clause);
  }

  // When the last condition or the last action goes, the rule is no longer complete: WriteRules
  // then leaves it out of the main script and removes its own.
  void Del(Session& ses, const std::string& elid) const override {
    Opened opened(ses);
    (opened.rule.*kind_.clauses).erase(Find(opened.rule, elid));
    opened.Save();
  }

 private:
  /// The rule at the end of the request's way.
  struct Opened {
    explicit Opened(const Session& ses)
        : box(BoxOnTheWay(ses)), row(FindRule(box, str::CRGetWord(ses.Param("plid"), '/'))), rule(row->Rule) {
      // Saving would fill the empty column, and the row would stop being foreign: its script would
      // no longer be included.
      if (IsForeign(row)) throw axo_err::Error("emailfilter", "foreign");
    }
    void Save() const {
      // The row comes first, because WriteRules reads the rules from the database and not from
      // this object.
      Store(row, rule);
      WriteRules(box);
    }

    // The order of these three matters: members are initialized as they are declared, the row is
    // searched for with the box, and the rule is read from the row.
    const Box box;
    const RuleRow row;
    Rule rule;
  };

  static void WarnOfTarget(Session& ses, const Opened& opened, const Clause& clause) {
    if (clause["deed"] == "redirect") WarnOfNobody(ses, {clause["address"]}, email::GetEmailOwner(opened.box));
  }

  // Throws instead of returning the end, so callers may use the result at once. Ids are compared
  // as text: "07" doesn't find clause 7.
  Clauses::iterator Find(Rule& rule, const std::string& id) const {
    Clauses& clauses = rule.*kind_.clauses;
    const auto found = std::ranges::find(clauses, id, [](const Clause& clause) { return str::Str(clause.id); });
    if (found == clauses.end()) throw axo_err::Missed("emailclause", id);
    return found;
  }

  // Must refer to Conditions or Actions itself and not to a copy, since List tells the two apart
  // by address.
  const Kind& kind_;
};

class ActionRules : public tvo_api::StdListAction {
 public:
  ActionRules() : StdListAction("email.sorter", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }

  void List(Session& ses) const override {
    const Box box = VisibleBox(ses, ses.Param("elid"));
    const std::string address = email::GetEmailName(box);
    ses.NewNode("plid", ses.Param("plid").empty() ? address : email::GetDomain(box->Domain)->Name + "/" + address);
    ses.NewNode("plname", address);
    // Counted here and not taken from the rows, whose own positions may be missing or have gaps
    // after a deletion.
    int pos = 0;
    for (const std::string& id : RuleIds(box)) {
      const RuleRow row = FindRule(box, id);
      const Rule rule(row->Rule);
      ses.NewElem();
      ses.AddChildNode("id", id);
      ses.AddChildNode("pos", str::Str(++pos));
      ses.AddChildNode("name", row->Name);
      // The first that fits counts: a foreign script that is switched off shows as "off".
      ses.AddChildNode("state", !row->Active        ? "off"
                                : IsForeign(row)    ? "script"
                                : rule.IsComplete() ? "on"
                                                    : "incomplete");
      if (IsForeign(row)) continue;
      ses.AddChildNode("conds", str::Str(rule.conditions.size()));
      ses.AddChildNode("actions", str::Str(rule.actions.size()));
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    const Box box = BoxOnTheWay(ses);
    const StringVector ids = RuleIds(box);
    Offer(ses, "allany");
    ses.NewSelect("pos");
    for (const std::string& id : ids)
      if (id != elid) ses.AddChildNode("val", FindRule(box, id)->Name).SetProp("key", id);
    ses.AddChildNode("msg", Last);
    ses.NewNode("plid", ses.Param("plid"));
    ses.NewNode("plname", email::GetEmailName(box));
    const auto own = std::ranges::find(ids, elid);
    // The rule that follows this one, so that saving the form unchanged leaves the order as it is.
    // With 4, 7, 9 and the form of 7 it is 9. For the last rule the difference is 1 and for a new
    // one 0, and both give Last.
    ses.NewNode("pos", ids.end() - own > 1 ? own[1] : Last);
    if (elid.empty()) return;

    const RuleRow row = FindRule(box, elid);
    ses.NewNode("elid", elid);
    ses.NewNode("name", row->Name);
    ses.NewNode("allany", row->AllAny);
    if (!IsForeign(row)) return;
    ses.NewNode("script", "on");
    // SetRule refuses a new name for such a row, because the name is what the main script
    // includes.
    LockField(ses, "name");
  }

  void New(Session& ses) const override { AddRule(ses, BoxOnTheWay(ses), Rule()); }

  void Set(Session& ses, const std::string& elid) const override {
    const Box box = BoxOnTheWay(ses);
    SetRule(ses, box, FindRule(box, elid));
    WriteRules(box);
  }

  void Del(Session& ses, const std::string& elid) const override {
    const Box box = BoxOnTheWay(ses);
    // The row has to be gone before WriteRules runs: only then does the rule's script count as
    // stale and get removed.
    FindRule(box, elid)->Delete();
    WriteRules(box);
  }
};

/// A whole rule at once: the fields of its n-th condition and of its n-th action have "_n" behind their names.
struct ActionAddSorter : tvo_api::Action {
  ActionAddSorter() : Action("addsorter", axo_access::AccessUser) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }
  bool IsModify(const Session&) const override { return true; }

  void Execute(Session& ses) const override {
    Rule rule;
    // The clauses are read before a row is made, so a bad one leaves nothing behind. Counting
    // starts at 1 and ends at the first gap in "what_n" or "deed_n": with "what_1", "what_2" and
    // "what_4", the fourth isn't read.
    for (const Kind* kind : {&Conditions, &Actions})
      for (int n = 1; ses.Has(kind->fields.front() + "_" + str::Str(n)); ++n)
        Append(rule, *kind, Input(ses, {}, "_" + str::Str(n)));
    const Box box = BoxOnTheWay(ses);
    AddRule(ses, box, rule);
    ses.Ok();
  }
};

}  // namespace

void MakeSorter() {
  const auto rules = new ActionRules;
  for (const Kind* kind : {&Conditions, &Actions}) new ActionClauses(*kind, rules);
  new ActionAddSorter;
  for (const char* function : {"email.sorter.edit", "email.sorter.delete", "addsorter"}) new Guard(function);
  // Takes up what WriteRules noted under the same name before it began. The scripts are made from
  // the database as a whole, so it can simply run again. If the address no longer has a box, there
  // is nothing to do.
  tvo_api::OnUnfinished("emailfilter", [](const std::string& address, StringMap) {
    email::Lock();
    if (const auto box = GetCache()->Get<tvo_db::EmailTable>(); email::FindByEmailName(address, box)) WriteRules(box);
  });
}

}  // namespace tvopriv_email
