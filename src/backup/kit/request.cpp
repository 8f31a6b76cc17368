/*
 * Helpers that the backup pages share: rights to the server's own data, checks of input, calls to
 * other functions, changes to a form, and the start of long tasks. The questions about rights
 * build on each other, from a single filter rule to a plan's rules and a backup's contents. A
 * failed check throws, so a caller that gets past it can go on. The list of backups is kept
 * between calls, in a file guarded by a mutex.
 */
#include <backup/engine/backup.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <ctime>
#include <mutex>

namespace backup_pages {

axo_log::Module logger("backup", "core");

using backup_engine::EBackup;
using backup_engine::Storage;
using backup_engine::backup_system::Auth;
using tvo_api::Session;

Auth MakeAuth(const tvo_api::Authen& who) {
  return {who.name(), who.level()};
}

void RequireSuper(const Session& ses, const std::string& object, const std::string& value) {
  if (ses.auth.level() < axo_access::Super) throw axo_err::Access(object, value);
}

bool IsServersOwn(const backup_engine::Filter& rule) {
  // With machines the rule itself carries the mark; otherwise its type decides, through the
  // overload that takes a type.
  return GetBuild().machines ? rule.get("system") == "on" : IsServersOwn(rule.get("type"));
}

bool SavesServersOwn(const backup_engine::Plan& plan) {
  // Rules that exclude don't count, since they save nothing. A plan without rules gives false.
  return std::any_of(plan.filters().begin(), plan.filters().end(), [](const backup_engine::Filter& rule) {
    return rule.get("include") == "on" && IsServersOwn(rule);
  });
}

void CheckStorages(const backup_engine::Plan& plan) {
  // Storages with "led_by" set are refused only to plans that save the server's own; other plans
  // may use them.
  if (!SavesServersOwn(plan)) return;
  for (const Storage& storage : backup_engine::Storages(plan.get("storage")))
    if (!storage.get("led_by").empty()) throw EBackup("storage_led", storage.get("name"));
}

bool HoldsServersOwn(const backup_engine::backup_system::Backup& backup) {
  // The contents are read with SuperAuth, so the answer does not depend on who is asking.
  return std::ranges::any_of(backup.GetCachedData(backup_engine::backup_system::SuperAuth()),
                             [](const auto& item) { return IsServersOwn(item.typeonly()); });
}

std::string PlanIdFromAuth(const Auth& auth) {
  return "-" + Auth::NameFromLevel(auth.level) + "-" + auth.name;
}

// Reverses PlanIdFromAuth. From "-L-jo-ann" the first GetWord takes the empty word before the
// leading dash and the second takes "L"; what is left, "jo-ann", is the name, so a name may
// contain dashes.
Auth AuthFromPlanId(std::string id) {
  str::GetWord(id, '-');
  const int level = Auth::LevelFromName(str::GetWord(id, '-'));
  return {id, level};
}

// Entries already in the map stay, unless the request has a parameter of the same name.
void ParamsFromSes(const Session& ses, StringMap& params) {
  StringVector names;
  ses.GetParams(names);
  for (const auto& name : names) params[name] = ses.Param(name);
}

// The form of this kind of storage decides what is taken, so other parameters of the request stay
// out.
StringMap GetStorageParams(const Session& ses, const std::string& kind) {
  StringMap params;
  for (const auto& field : tvo_api::GetMetadata("backups.storage." + kind).GetNodes("/metadata/form/field")) {
    const std::string name = field.GetProp("name");
    params[name] = ses.Param(name);
  }
  return params;
}

std::string NameParam(const Session& ses, const char* param) {
  const std::string name = ses.Param(param);
  const bool plain = std::none_of(name.begin(), name.end(), [](unsigned char c) { return c < ' ' || c == 127; });
  // Trim serves only to refuse a name made of blanks; the name is returned as it came, outer
  // blanks included. The limit of 250 counts bytes, not letters.
  if (str::Trim(name).empty() || name.size() > 250 || !plain) throw axo_err::Value(param, name);
  return name;
}

void CheckFolder(const std::string& param, const std::string& path) {
  const bool plain = std::none_of(path.begin(), path.end(), [](unsigned char c) { return c < ' ' || c == 127; });
  // Split into steps, ".." is found wherever it stands as a whole step, while a folder named
  // "a..b" passes.
  const auto steps = str::Split<StringSet>(path, "/");
  if (!path.starts_with('/') || !plain || steps.contains("..") || steps.empty()) throw axo_err::Value(param, path);
  try {
    // The check also makes the folder, with no access for others, so a path that can't be created
    // is refused as a wrong value of this parameter.
    const axo_file::Attrs closed(0750);
    axo_file::MkDir(path, &closed);
  } catch (const axo_file::Fail&) {  // it is in the log
    throw axo_err::Value(param, path);
  }
}

// The map is a copy, so taking "func" out does not touch the caller's. Values are encoded, so
// "a&b" travels as "a%26b" and can't split the query; names go in as they are and have to be
// plain.
axo_xml::Xml CoreCall(StringMap params) {
  const std::string func = params["func"];
  params.erase("func");
  std::string query;
  for (const auto& [name, value] : params) str::inpl::Append(query, name + "=" + str::url::Encode(value), "&");
  return tvo_api::Submit(*tvo_api::InternalConnection(func, query), tvo_api::Authenticate(), func);
}

void CutField(const Session& ses, const std::string& name) {
  // EscapePropValue has to bring the quotes, as none are put around the name here.
  const std::string field = "field[@name=" + axo_xml::EscapePropValue(name) + "]";
  ses.xml.RemoveNodes("/doc/metadata/form/" + field + " | /doc/metadata/form/page/" + field);
}

// Calls the current action again without "sok", as the same user, and reads the names from the
// form in the answer. Fields inside pages are not among them.
StringList ShownFields(const Session& ses) {
  tvo_api::SessionConnection connection(ses);
  connection.del_param("sok");
  StringList names;
  const auto form = tvo_api::InternalCall(connection, ses.auth, ses.action);
  for (const auto& field : form.GetNodes("/doc/metadata/form/field")) names.push_back(field.GetProp("name"));
  return names;
}

void LockField(const Session& ses, const std::string& name) {
  for (const auto& input :
       ses.xml.GetNodes("/doc/metadata/form//field/*[@name=" + axo_xml::EscapePropValue(name) + "]"))
    input.SetProp("readonly", "yes");
}

axo_xml::Xml GetBackupListXml() {
  static std::mutex asking;  // all modules are asked once, and who comes meanwhile gets the same answer
  const std::lock_guard lock(asking);
  const backup_engine::UseBackupTmp in_use;  // or a run that ends would clear the answer away while it is written
  const std::string path = axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), "backup_list.xml");
  const axo_file::Info info(path, axo_file::IgnoreMissed);
  // A file written at second 100 is used up to second 129 and asked for anew from 130. Callers
  // that waited for the lock find the fresh file here.
  if (!info.IsMissed() && info.Time() + 30 > time(nullptr)) return axo_xml::XmlFile(path);
  const auto list = tvo_api::InternalCall("backup.list");
  axo_file::Replace(path, list.Str());
  return list;
}

void OfferStorages(Session& ses) {
  ses.NewSelect("storage");
  bool any = false;
  backup_engine::Storages storages;
  storages.skip_internal = true;
  for (const Storage& storage : storages) {
    // UsableStorage refuses by the same comparison, so what is offered here is also accepted
    // there.
    if (Auth::LevelFromName(storage.get("level")) > ses.auth.level()) continue;
    ses.AddChildNode("val", storage.get("name")).SetProp("key", storage.id());
    any = true;
  }
  if (any) return;
  // With nothing to offer, users below Admin get an error, and the others are pointed to the
  // function that adds a storage.
  if (ses.auth.level() < axo_access::Admin) throw EBackup("no_storage_available");
  tvo_api::NotConfigured("nostorage", "backup.storages.add", "");
}

Storage UsableStorage(const Session& ses, const std::string& id) {
  const Storage storage(id);
  if (Auth::LevelFromName(storage.get("level")) > ses.auth.level()) throw axo_err::Access("storage", id);
  return storage;
}

void StartRunner(Session& ses, const std::string& program, const std::string& id, const std::string& queue,
                 const StringVector& params) {
  // A task's arguments are lines. A second one would be an option of root's runner.
  for (const auto& param : params)
    if (param.find('\n') != std::string::npos) throw axo_err::Value("longtask_param", param);
  StringVector all{"-m", tvo_api::GetAxoName()};
  all.insert(all.end(), params.begin(), params.end());
  axo_task::LongTask(program, id, queue).SetParams(all).Start(axo_task::AtCommit | axo_task::Reenter);
  // The same three values that name the task go into the answer, so the page can tell which task
  // was started.
  ses.xml.GetRoot().AppendChild("longtask").SetProp("name", program).SetProp("id", id).SetProp("queue", queue);
}

// StartRunner does not look for a running task itself, so this has to be called before it, with
// the same three values.
void RefuseSecond(const std::string& program, const std::string& id, const std::string& queue) {
  if (axo_task::IsRuning(program, id, queue)) throw EBackup("is_running", id);
}

// Extends the list in place, so it belongs before StartRunner. From Admin up nothing is added.
void AddInitiator(const Session& ses, StringVector& params) {
  if (ses.auth.level() < axo_access::Admin) params.insert(params.end(), {"--initiator", ses.auth.name()});
}

Session::Banner TaskBanner(Session& ses, const std::string& name) {
  // Users below Admin get a banner with a text of its own and no link to the list of tasks.
  if (ses.auth.level() < axo_access::Admin) return ses.NewBanner(name + "_user", Session::Banner::Info);
  auto banner = ses.NewBanner(name, Session::Banner::Info);
  banner.SetLink("longtask", Session::Banner::Func);
  return banner;
}

}  // namespace backup_pages
