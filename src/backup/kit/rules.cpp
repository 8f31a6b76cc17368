/*
 * Shows the rules of a plan and carries out changes to them. New and Set get a rule from FromForm,
 * which a derived class supplies, and pass it to Add; Set and Del first take the old rule out with
 * Drop. Both Add and Drop check the caller's right, so changing a rule takes the right to the old
 * one as well as to the new one. The plan is saved after these checks, so one that throws leaves
 * nothing saved.
 */
#include <backup/engine/error.h>
#include <backup/engine/file_filter.h>
#include <backup/engine/helper.h>
#include <backup/kit/request.h>
#include <backup/kit/rules.h>
#include <libaxo/axostr.h>
#include <tvoapi/unsent.h>

#include <set>

namespace backup_pages {

using backup_engine::EBackup;
using backup_engine::Filter;
using backup_engine::Plan;
using tvo_api::Session;

namespace {

void CheckRight(const Session& ses, const Filter& rule) {
  if (IsServersOwn(rule)) RequireSuper(ses, "filter", rule.get("type"));
}

/// The order in which rules are shown: whole items first, then paths, patterns before plain ones.
int Rank(const Filter& filter) {
  const std::string path = filter.get("filename");
  if (path.empty()) return 0;
  return (path.starts_with('/') ? 1 : 3) + !backup_engine::helper::contains_glob(path);
}

}  // namespace

void RuleList::List(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string id = ses.Param("elid");
  const Plan plan(id);
  ses.NewNode("plid", id);
  ses.NewNode("plname", plan.name());

  std::list<Filter> filters = plan.filters(), shown;
  // The sort is stable, so rules of equal rank go into the view in the plan's own order.
  filters.sort([](const Filter& a, const Filter& b) { return Rank(a) < Rank(b); });
  backup_engine::filter::Tree<Filter> view;
  for (const Filter& filter : filters) view.ViewInsert(filter);
  view.MakeList(&shown);
  view.DebugTree();
  long number = 0;
  for (const Filter& filter : shown) {
    ses.NewElem();
    ses.AddChildNode("num", str::Str(++number));
    ses.AddChildNode("id", filter.id());
    for (const char* value : {"type", "name", "filename", "owner", "include", "comment"})
      ses.AddChildNode(value, filter.get(value));
  }
}

std::string RuleList::Required(const Session& ses, const char* name) {
  const std::string value = ses.Param(name);
  if (value.empty()) throw axo_err::Value(name, value);
  return value;
}

std::string RuleList::OneOf(const Session& ses, const char* name, const StringSet& choices) {
  const std::string value = ses.Param(name);
  if (!choices.contains(value)) throw axo_err::Value(name, value);
  return value;
}

// With "pattern" and the text "web*" the rule gets pattern=on and name=web*; with "all" it gets
// the name "*". An empty text is refused at the field it was read from.
void RuleList::TakeNames(const Session& ses, const Filter& rule) {
  const std::string which = OneOf(ses, "allnames", {"all", "one", "pattern"});
  if (which == "pattern") rule.set("pattern", "on");
  rule.set("name", which == "all" ? "*" : Required(ses, which == "one" ? "name" : "pattern"));
}

// Reverses TakeNames. An empty name counts as all, and so does a pattern that is just "*".
void RuleList::ShowNames(Session& ses, const std::string& name, bool pattern) {
  const bool all = name.empty() || name == "*";
  ses.NewNode("allnames", all ? "all" : pattern ? "pattern" : "one");
  if (!all) ses.NewNode(pattern ? "pattern" : "name", name);
}

void RuleList::OfferNames(Session& ses, const axo_xml::Xml& list, const std::string& type, const std::string& owner) {
  std::set<std::pair<std::string, std::string>> names;  // as people know it, and as the rule needs it
  for (const auto& item : list.GetNodes("/doc/elem/backup")) {
    if (item.Text("type") != type) continue;
    // An empty owner or "*" lets the things of all owners through.
    if (!owner.empty() && owner != "*" && item.Text("owner") != owner) continue;
    const std::string shown = item.Text("display_name"), name = item.Text("name");
    names.emplace(shown.empty() ? name : shown, name);
  }
  ses.NewSelect("name");
  for (const auto& [shown, name] : names) ses.AddChildNode("val", shown).SetNotEmptyProp("key", name);
  ses.NewSelect("allnames");
  ses.AddChildNode("msg", "all");
  // The set is sorted by shown name, so a nameless thing would stand first: looking at the first
  // is enough. Picking one is offered when there are things and none is nameless.
  if (!names.empty() && !names.begin()->first.empty()) ses.AddChildNode("msg", "one");
  ses.AddChildNode("msg", "pattern");
}

Filter RuleList::Find(const Session& ses, const std::string& id) {
  const Plan plan(ses.Param("plid"));
  for (const Filter& rule : plan.filters())
    if (rule.id() == id) return rule;
  throw EBackup("filter_not_found", id);
}

// Cuts the prefix off the reply's own messages, so that "type_file" also serves as the text of the
// choice "file".
axo_xml::XmlNode RuleList::NameTypes(Session& ses) {
  static const std::string prefix = "type_";
  for (const auto& text : ses.xml.GetNodes("/doc/messages/msg"))
    if (const std::string name = text.GetProp("name"); name.starts_with(prefix))
      text.SetProp("name", name.substr(prefix.size()));
  return ses.xml.GetNode("/doc/metadata/form/field[@name='type']/select");
}

void RuleList::Add(Session& ses, const Plan& plan, const Filter& rule) {
  CheckRight(ses, rule);
  rule.CountPriority();  // a part of the id under which the list will show it
  plan.AddFilter(rule);
  // Needs the new rule in the plan already, and must come before the plan is saved.
  CheckStorages(plan);
  plan.Save(false);
  ses.NewNode("id", rule.id());
}

// An unknown id removes nothing and is no error. The plan changes in memory alone; the caller has
// to save it.
void RuleList::Drop(const Session& ses, const Plan& plan, const std::string& id) {
  plan.filters().remove_if([&](const Filter& rule) {
    if (rule.id() != id) return false;
    CheckRight(ses, rule);
    return true;
  });
}

void RuleList::New(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const Filter rule = FromForm(ses);
  Add(ses, Plan(ses.Param("plid")), rule);
}

void RuleList::Set(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // A request may send a name or a pattern without saying which is meant; a name wins over a
  // pattern. This has to precede KeepUnsent, or the old rule's "all" could fill the gap and the
  // name sent would go unused.
  if (!ses.Has("allnames") && (ses.Has("name") || ses.Has("pattern")))
    ses.SetParam("allnames", ses.Has("name") ? "one" : "pattern");
  tvo_api::KeepUnsent(ses, [&](Session& form) { Get(form, elid); });
  const Filter rule = FromForm(ses);
  const Plan plan(ses.Param("plid"));
  // The old rule goes first: an edit may leave the id as it was, and Drop after Add would then
  // remove the new rule too.
  Drop(ses, plan, elid);
  Add(ses, plan, rule);
}

void RuleList::Del(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const Plan plan(ses.Param("plid"));
  Drop(ses, plan, elid);
  plan.Save(false);
}

}  // namespace backup_pages
