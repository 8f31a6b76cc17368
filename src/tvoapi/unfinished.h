#pragma once
#include <libaxo/axotypes.h>

#include <functional>
#include <string>

/// What a killed panel leaves half done is put right at its next start.
///
/// Undo jobs live in memory. So a request says on disk which object it is about to change:
///
///   tvo_api::NoteUnfinished("zone", name, {{"file", path}});
///
/// and the object's module says, in its constructor, how to make the server agree with the database:
///
///   tvo_api::OnUnfinished("zone", [](const std::string& name, StringMap facts) {
///     const auto zone = tvo_db::GetCache()->Get<Zone>();
///     zone->Name.Lookup(name) ? WriteZone(zone) : RemoveZone(name, facts["file"]);
///   });
///
/// The repair finds no file job half done: what was set aside or moved after the first note is back in its place, or
/// gone for good if the request had begun to commit its jobs. The database commits a moment before that, so a renamed
/// folder can still have its old name though the row has the new one. New files stay, and so do edits of src/conf.
namespace tvo_api {

/// To be called before the first change to the server, but after the check that nothing of somebody else stands in the
/// way: whatever is noted counts as the panel's own, and is removed when it has no row. A renaming notes both names.
///
/// `facts` are what the repair must know when the row is gone or never came: an owner, a folder that is new. Noting an
/// object again costs nothing, and adds the facts that it lacks. The note goes by itself when the thread's jobs have
/// all been committed or rolled back. Throws axo_file::Fail when it can't be written.
void NoteUnfinished(const std::string& kind, const std::string& key, const StringMap& facts = {});

/// Makes the server agree with the object's row, or removes the object where there is none. The request may have got
/// anywhere: nothing done, all done, or the same repair half done.
using Repair = std::function<void(const std::string& key, StringMap facts)>;

/// For a module's constructor. The repair runs when all modules stand and before the first request is let in, as a unit
/// of work of its own: it may use the database, jobs and InternalCall. If it throws, it is tried again when the others
/// are done, and then at each start. By then the object may have been used and deleted: nothing of others goes with it.
void OnUnfinished(const std::string& kind, Repair repair);

/// For a module that reads the server's state into its rows at the start: the keys whose state isn't to be believed.
StringSet AwaitingRepair(const std::string& kind);

/// Whether the calling thread is in a repair. What keeps requests away from an object must let that through.
bool IsRepairing();

// The two steps of the start: before the first module is made, and when all of them stand.
void EndUnfinishedJobs();
void RepairUnfinished();

}  // namespace tvo_api
