/*
 * Shows the form of one backup plan and saves what comes back from it. Opening joins the time
 * fields of the scheduler's form with the stored plan or, for an empty elid, with the defaults of
 * a new one and a filter page from the derived class. Saving first copies the parameters into a
 * plan object and checks rights and values on that object. Only then are the plan, the filters of
 * a new plan and the cron entry written, in this order, so a refused value leaves them untouched.
 */
#include <backup/engine/archiver.h>
#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/storage.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/schedule.h>
#include <libaxo/axostr.h>
#include <tvoapi/error.h>

#include <algorithm>

namespace backup_pages {

using backup_engine::Plan;
using backup_engine::Singleton;
using backup_engine::Storage;
using backup_engine::backup_system::Backup;
using tvo_api::Session;

namespace {

// Values that go from the plan into the form as they are.
const char* const Values[] = {"full_period", "full_weekday", "full_monthday", "dlimit",       "wlimit",
                              "mlimit",      "max_dir_size", "max_file_size", "rewrite_today"};

/// The id names a file and a folder, and stands in a line of cron and in lists of ids.
void CheckNewId(const std::string& id) {
  static const std::string letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  // In a build with machines this is an allow-list, and the tests below still apply on top of it:
  // "_a" and "-a" pass here and are refused there.
  if (GetBuild().machines && id.find_first_not_of(letters + "_-") != std::string::npos) throw axo_err::Value("id", id);
  // Bytes from 128 up pass, so letters in UTF-8 are possible. The parameter has to be unsigned: as
  // a negative char such a byte would count as less than ' ' and be refused.
  const bool plain = std::none_of(id.begin(), id.end(), [](unsigned char c) {
    return c < ' ' || c == 127 || std::string_view("%./,").find(char(c)) != std::string_view::npos;
  });
  // A leading '-' would clash with the ids that PlanIdFromAuth builds. Two reserved words are
  // compared whole and "restore" as a beginning, so "restore2" is refused while "banners2" passes.
  if (id.empty() || id.size() > 100 || !plain || id != str::Trim(id) || id.front() == '-' ||
      (GetBuild().machines && id.front() == '_') || id == "banners" || id == "internal_storage" ||
      id.starts_with("restore"))
    throw axo_err::Value("id", id);
}

// True if the value is the prefix followed by a number from low to high. With "desc_wday", 0 and
// 6, "desc_wday3" passes, "desc_wday7" is out of range, and "3" lacks the prefix, which leaves the
// number empty and gives false.
bool IsChoice(const std::string& value, const std::string& prefix, long low, long high) {
  const std::string number = value.starts_with(prefix) ? value.substr(prefix.size()) : "";
  const long n = str::Int(number);
  return !number.empty() && CronStr::is_number(number) && n >= low && n <= high;
}

void OfferNames(Session& ses, const std::string& field, const StringList& names) {
  ses.NewSelect(field);
  for (const auto& name : names) ses.AddChildNode("msg", name);
}

}  // namespace

void PlanEdit::Get(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  getSched(ses, elid);
  getPlan(ses, elid);
  // Filters are chosen only while a plan is being made. Set matches this by calling setFilters on
  // creation alone.
  if (elid.empty()) {
    getFilters(ses);
  } else {
    ses.xml.RemoveNodes("/doc/metadata/form/page[@name='page_filters']");
  }
}

// One box needs three nodes under the same name: the input on the page, its label in the messages,
// and its value. If the page or the messages are missing, that part is skipped and the value is
// still written.
void PlanEdit::AddBox(Session& ses, const std::string& field, const std::string& text, bool checked) {
  if (const auto page = ses.xml.GetNode("/doc/metadata/form/page[@name='page_filters']")) {
    page.AppendChild("field")
        .SetProp("name", field)
        .AppendChild("input")
        .SetProp("name", field)
        .SetProp("type", "checkbox");
  }
  if (const auto messages = ses.xml.GetNode("/doc/messages")) messages.AppendChild("msg", text).SetProp("name", field);
  ses.NewNode(field, str::OnOff(checked));
}

void PlanEdit::getSched(Session& ses, const std::string& plan) const {
  const std::string key = plan.empty() ? "" : FindFirstSchedullerId(ses, plan);
  // A missing cron entry means "off" only for an existing plan; a new one starts with the box on.
  ses.NewNode("autostart", str::OnOff(plan.empty() || !key.empty()));
  StringMap call{{"func", "scheduler.edit"}};
  // Without an elid the scheduler is asked for its form with no entry behind it, so there are time
  // fields to show even for a plan that has no time yet.
  if (!key.empty()) call["elid"] = key;
  const auto times = CoreCall(call);

  // Fields of the scheduler's form that are not taken over. As they don't get into the set of
  // names either, their values stay behind too.
  static const StringSet own{"command", "description", "mailto", "active", "hideout"};
  const std::string page = "/doc/metadata/form/page[@name='page_scheduler']";
  // Each copied field goes directly before this same node, which keeps the scheduler's order: a,
  // b, c end up as a, b, c, anchor.
  const auto anchor = ses.xml.GetNode(page + "/*[2]");
  const auto run_every = ses.xml.GetNode(page + "/field/select[@name='run_every']");
  StringSet names;
  for (const auto& field : times.GetNodes("/doc/metadata/form//field")) {
    const std::string name = field.GetProp("name");
    if (own.contains(name)) continue;
    // The page has its own select for run_every, so just the nodes inside the scheduler's select
    // are added to it. The name stays out of the set, because the value is written separately
    // below.
    if (name == "run_every") {
      for (const auto& condition : times.GetNodes("/doc/metadata/form//field/select[@name='run_every']/*"))
        if (run_every) run_every.AppendChild(condition);
      continue;
    }
    if (anchor) anchor.AddPrevSibling(field);
    // A field can hold inputs under other names than its own. Both kinds are gathered, since they
    // decide which values are copied below.
    names.insert(name);
    for (auto input = field.FirstChild(); input; input = input.Next())
      if (input.IsNode()) names.insert(input.GetProp("name"));
  }
  // An existing plan without a cron entry gets an empty run_every, not the value from the
  // scheduler's blank form.
  const bool has_time = plan.empty() || !key.empty();
  ses.NewNode("run_every", has_time ? times.GetRoot().Text("run_every") : "");
  for (auto value = times.GetRoot().FirstChild(); value; value = value.Next())
    if (value.IsNode() && (names.contains(value.GetProp("name")) || names.contains(value.Name())))
      ses.xml.GetRoot().AppendChild(value);

  OfferNames(ses, "full_period", {"weekly", "monthly"});
  ses.NewSelect("full_weekday");
  // Day 0 comes last, after 6. CheckPlan accepts the same seven values, desc_wday0 to desc_wday6.
  for (const char* day : {"1", "2", "3", "4", "5", "6", "0"}) ses.AddChildNode("msg", std::string("desc_wday") + day);
  ses.NewSelect("full_monthday");
  // 28 is the last day that every month has, so a monthly full backup is not missed in February.
  // CheckPlan keeps the same limit.
  for (int day = 1; day <= 28; ++day) ses.AddChildNode("val", str::Str(long(day)));
}

void PlanEdit::getPlan(Session& ses, const std::string& elid) const {
  backup_engine::Storages storages;
  storages.skip_internal = true;
  StringList ids;
  ses.NewSelect("storage");
  // The ids are gathered on the way because two cases depend on their number: with none there is
  // nowhere to save to, and a single one is chosen beforehand in a new plan.
  for (const Storage& storage : storages) {
    ses.AddChildNode("val", storage.get("name")).SetProp("key", storage.id());
    ids.push_back(storage.id());
  }
  if (ids.empty()) tvo_api::NotConfigured("nostorage", "backup.storages.add", "");

  OfferNames(ses, "backup_type", Singleton<backup_engine::backup_type::Types>::Instance().Names());
  OfferNames(ses, "archiver", Singleton<backup_engine::archiver::Formats>::Instance().Names());

  if (elid.empty()) {
    if (ids.size() == 1) ses.NewNode("storage", ids.front());
    for (const auto& [name, value] : StringMap{{"backup_type", "full"},
                                               {"archiver", "tgz"},
                                               {"full_period", "weekly"},
                                               {"full_weekday", "desc_wday0"},
                                               {"dlimit", "6"},
                                               {"wlimit", "3"},
                                               {"mlimit", "3"},
                                               {"max_dir_size", ""},
                                               {"max_file_size", ""},
                                               {"rewrite_today", "on"}})
      ses.NewNode(name, value);
    // A type already in the request goes before the default, as the choices of run_every must fit
    // the type shown.
    SetValues(ses, "backup_type", ses.Has("backup_type") ? ses.Param("backup_type") : "full");
    // Losing "readonly" is for new plans alone; on an existing plan these inputs stay as the form
    // describes them.
    for (const char* field :
         {"input[@name='id']", "select[@name='backup_type']", "select[@name='archiver']", "select[@name='storage']"})
      ses.xml.RemoveProps("/doc/metadata/form//field/" + std::string(field), "readonly");
    return;
  }

  // All limits are its own. One that the form put in their place would be saved along with a new name, and delete
  // years of backups.
  const Plan plan(elid);
  for (const char* name : {"id", "name", "backup_type", "archiver"}) ses.NewNode(name, plan.get(name));
  for (const char* name : Values) ses.NewNode(name, plan.get(name));
  SetValues(ses, "backup_type", ses.Has("backup_type") ? ses.Param("backup_type") : plan.get("backup_type"));
  for (const auto& storage : plan.GetStoragesList()) ses.NewNode("storage", storage);
}

// Builds the run_every list to fit the type: five intervals for "full", hourly and daily for the
// others. getPlan calls it as well, so the form opens with the right list.
void PlanEdit::SetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field != "backup_type") return;
  OfferNames(ses, "run_every",
             value == "full" ? StringList{"every_hour", "every_day", "every_week", "every_month", "every_year"}
                             : StringList{"every_hour", "every_day"});
}

// Moves the request into the plan object; the plan is const, yet its setters work on it, and the
// caller sees the result. For an existing plan a missing parameter leaves the stored value alone,
// so a request may carry a single field.
void PlanEdit::fillPlan(Session& ses, const Plan& plan) const {
  const bool create = ses.Param("elid").empty();
  const auto take = [&](const char* name) {
    if (ses.Has(name)) plan.set(name, ses.Param(name));
  };
  // The id is read on creation only, so an existing plan can't be renamed to another id here.
  if (create) {
    CheckNewId(ses.Param("id"));
    plan.set_id(ses.Param("id"));
  }
  // On creation NameParam runs even if no name was sent, so that a plan without one is refused.
  if (ses.Has("name") || create) plan.set("name", NameParam(ses, "name"));
  // An empty type becomes "full" in a new plan or in one that has no type stored; otherwise the
  // stored type stays.
  if (const std::string type = ses.Param("backup_type"); !type.empty() || create || plan.get("backup_type").empty())
    plan.set("backup_type", type.empty() ? "full" : type);
  if (const std::string period = ses.Param("full_period"); ses.Has("full_period")) {
    plan.set("full_period", period);
    // Only the day that belongs to the period is taken. After a change from weekly to monthly the
    // old full_weekday stays in the plan, and CheckPlan does not look at it.
    if (period == "monthly") plan.set("full_monthday", ses.Param("full_monthday"));
    if (period == "weekly") plan.set("full_weekday", ses.Param("full_weekday"));
  }
  take("archiver");
  if (ses.Has("storage")) plan.set("storage", str::Join(str::Split<StringList>(ses.Param("storage"), ","), ","));
  for (const char* name : {"dlimit", "wlimit", "mlimit", "max_dir_size", "max_file_size", "rewrite_today"})
    if (create || ses.Has(name)) plan.set(name, ses.Param(name));
}

namespace {

/// What the program that runs the plan would stumble over at night.
void CheckPlan(const Plan& plan) {
  const auto refuse = [&plan](const char* name) { throw axo_err::Value(name, plan.get(name)); };
  const std::string type = plan.get("backup_type"), period = plan.get("full_period");
  // Types and formats are looked up in the same registries that fill the lists in getPlan, so
  // whatever is offered there passes.
  if (!Singleton<backup_engine::backup_type::Types>::Instance().Has(type)) refuse("backup_type");
  if (!Singleton<backup_engine::archiver::Formats>::Instance().Has(plan.get("archiver"))) refuse("archiver");
  const auto storages = plan.GetStoragesList();
  // all_of is true for an empty list, so a plan with no storage needs its own test.
  if (storages.empty() || !std::all_of(storages.begin(), storages.end(), Storage::Exists)) refuse("storage");
  if (type != "full" && period == "weekly" && !IsChoice(plan.get("full_weekday"), "desc_wday", 0, 6))
    refuse("full_weekday");
  if (type != "full" && period == "monthly" && !IsChoice(plan.get("full_monthday"), "", 1, 28)) refuse("full_monthday");
  // Nine characters at most keep the largest number at 999999999, which fits a 32-bit int.
  for (const char* number : {"dlimit", "wlimit", "mlimit", "max_dir_size", "max_file_size"})
    if (!CronStr::is_number(plan.get(number)) || plan.get(number).size() > 9) refuse(number);
}

/// Whether a plan says where the server's own goes, or how many backups with some of it stay: it may no longer save it.
bool KeepsServersOwn(const Plan& plan) {
  // IsOf comes first, so that the contents are read only for backups of this plan.
  for (const Backup& backup : backup_engine::FileBases<Backup>())
    if (backup.IsOf(plan.id()) && HoldsServersOwn(backup)) return true;
  return SavesServersOwn(plan);
}

}  // namespace

void PlanEdit::Set(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const bool create = elid.empty();
  const Plan plan = create ? Plan() : Plan(elid);
  fillPlan(ses, plan);
  // This has to follow fillPlan: a new plan gets its id there, and backups are matched by that id.
  if (ses.auth.level() < axo_access::Super && KeepsServersOwn(plan)) throw axo_err::Access("plan", plan.id());
  CheckPlan(plan);
  CheckStorages(plan);
  plan.Save(create);
  // setFilters finds its plan through this parameter, so both the saving and this line come before
  // it.
  ses.SetParam("planid", plan.id());
  ses.NewNode("id", plan.id());
  if (create) setFilters(ses);
  // A new name alone neither stops a plan nor moves it to another time.
  const bool runs = !create && !FindFirstSchedullerId(ses, plan.id()).empty();
  // The box counts if it was sent or the plan is new; otherwise the plan stays as it was. Off
  // deletes the entry. On writes one if there is none, or if the request brings a time. Renaming a
  // scheduled plan therefore touches nothing here.
  if (!(ses.Has("autostart") || create ? ses.Checked("autostart") : runs)) {
    DeleteScheduller(ses, plan.id());
  } else if (!runs || HasSchedulerTime(ses)) {
    CreateScheduller(ses, plan.id());
  }
}

}  // namespace backup_pages
