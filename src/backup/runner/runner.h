#pragma once
#include <backup/engine/data.h>
#include <backup/engine/plan.h>
#include <backup/runner/optparse.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoxml.h>

#include <list>
#include <string>

/// The program that saves and restores. Its command line, and what it leaves for the pages to read, stand in the README
/// of the engine.
///
/// A run of a plan, or a restore, goes through its items one after another and starts itself for each: a child that
/// dies fails its item and no other. They meet in the item's listing alone.
namespace backup_runner {

/// What the panel's build and that for virtual machines differ in.
struct Build {
  std::string program;
  /// The items of a reply of "backup.list" that a plan saves.
  std::list<backup_engine::backup_system::Data> (*select)(const axo_xml::Xml& list, const backup_engine::Plan& plan);
  /// Modules put an item's files back themselves, and there are no customers who start anything.
  bool machines = false;
};

/// One run of the program.
struct Run {
  const Build& build;
  const optparse::Values& options;
  axo_xml::Xml reply;

  std::string operator[](const std::string& option) const { return options[option]; }
};

int Main(const Build& build, int argc, char** argv);

// The modes. What each leaves behind when it fails is undone by the caller, with the thread's jobs.

void Backup(const Run& run);
void BackupOne(const Run& run);
/// A module has prepared an item's data, or can't.
void SetPrepared(const Run& run, bool good);
void Restore(const Run& run);
void RestoreFiles(const Run& run);
void RestoreOne(const Run& run);
void SetRestored(const Run& run, bool good);
void Delete(const Run& run);
void Convert(const Run& run);
void BackupNode(const Run& run);
void GetBackuped(const Run& run);
void RestoreNode(const Run& run);
void GetRestored(const Run& run);

// What several modes do.

/// A word of the command line that becomes the name of a file. Throws EBackup("bad_id") for anything else.
std::string CheckName(const std::string& name);
/// Starts this program for one item, and reads its reply. One that died has said nothing.
axo_xml::Xml Child(const Run& run, const StringVector& arguments);
/// The sentence that the panel has for an error; that for virtual machines may have none.
std::string Words(const axo_err::Error& error);
/// The error of a reply; empty when it has none.
std::string ErrorOf(const axo_xml::Xml& reply);
/// A notice for whoever started a run that failed.
void LeaveBanner(const std::string& name, const std::string& initiator);
/// Waits until a module has set the state of a listing, which it does by a run of its own.
std::string WaitForModule(const std::string& listing, const std::string& while_state);

}  // namespace backup_runner
