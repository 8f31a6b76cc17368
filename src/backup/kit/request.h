#pragma once
#include <backup/engine/backup.h>
#include <backup/engine/data.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <libaxo/axolog.h>
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <string>

/// Pages of the older backup system that the panel's build and the one for virtual machines have alike, and what their
/// own pages are made with.
namespace backup_pages {

extern axo_log::Module logger;

/// Who asks, as the engine knows him.
backup_engine::backup_system::Auth MakeAuth(const tvo_api::Authen& who);
/// Customers' backups are the work of any administrator. The server's own files are that of the highest ones alone: who
/// has any file saved, fetched and put back as root is root. Throws axo_err::Access.
void RequireSuper(const tvo_api::Session& ses, const std::string& object, const std::string& value = {});
using backup_engine::backup_system::IsServersOwn;
bool IsServersOwn(const backup_engine::Filter& rule);
/// Whether a plan saves some of that. Nobody else may lead it to another storage.
bool SavesServersOwn(const backup_engine::Plan& plan);
/// Throws when a plan would save some of that where somebody else has led the storage: he could read it all. A highest
/// administrator who saves that storage's form takes it for good.
void CheckStorages(const backup_engine::Plan& plan);
/// Whether a backup has some of it. Nobody else may delete that, or lead its storage elsewhere.
bool HoldsServersOwn(const backup_engine::backup_system::Backup& backup);

// The plan by which somebody saves his own data at once: "-user-bob". Throws EBackup("no_such_level").
std::string PlanIdFromAuth(const backup_engine::backup_system::Auth& auth);

void ParamsFromSes(const tvo_api::Session& ses, StringMap& params);
/// What the request says of a storage of that kind: the fields of the page "backups.storage.KIND".
StringMap GetStorageParams(const tvo_api::Session& ses, const std::string& kind);
/// What people enter as a name: one line, and not endless. Throws axo_err::Value.
std::string NameParam(const tvo_api::Session& ses, const char* param);
/// A folder that is root's to write to. It is made, and an impossible one refused at its field.
void CheckFolder(const std::string& param, const std::string& path);
/// Runs the function that the parameter "func" names, as the panel itself.
axo_xml::Xml CoreCall(StringMap params);

/// Takes a field out of the reply's form, wherever it stands there.
void CutField(const tvo_api::Session& ses, const std::string& name);
/// The fields of the sent form as it is shown: modules add theirs to it only then.
StringList ShownFields(const tvo_api::Session& ses);
/// Shows a field that the caller can't change.
void LockField(const tvo_api::Session& ses, const std::string& name);

/// What the modules have to save: their answers to "backup.list", at most half a minute old.
axo_xml::Xml GetBackupListXml();

/// Offers the storages that the caller may use. Throws when there is none, and sends administrators to the page that
/// adds one.
void OfferStorages(tvo_api::Session& ses);
/// Throws axo_err::Access for one that isn't his to use.
backup_engine::Storage UsableStorage(const tvo_api::Session& ses, const std::string& id);

/// A task of the program that saves and restores. It starts once the request has succeeded, and the reply tells the
/// page which one to follow.
void StartRunner(tvo_api::Session& ses, const std::string& program, const std::string& id, const std::string& queue,
                 const StringVector& params);
/// Throws EBackup("is_running") when that task waits or runs: a second one would be dropped, and the page would say
/// that it began.
void RefuseSecond(const std::string& program, const std::string& id, const std::string& queue);
/// For whom the runner works: nothing for administrators.
void AddInitiator(const tvo_api::Session& ses, StringVector& params);
/// Tells the user that a task has begun. Administrators get a link to it, others the notice NAME_user.
axo_session::BaseSession::Banner TaskBanner(tvo_api::Session& ses, const std::string& name);

// For modules outside: nothing in this repository calls these.

/// PlanIdFromAuth the other way round.
backup_engine::backup_system::Auth AuthFromPlanId(std::string id);

}  // namespace backup_pages
