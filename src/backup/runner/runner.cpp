/*
 * Turns one command line into one mode and answers with an XML reply on standard output. Main sets
 * up storages, signals, limits and folders, packs build, options and reply into a Run, and gives
 * it to Perform. That finds the mode in a table, runs it, then commits the thread's jobs, or rolls
 * them back and puts an error in the reply; the exit code follows the same result. The functions
 * behind the unnamed namespace serve the modes: Child starts the program again for one item and
 * reads what it printed, and WaitForModule polls a listing until its state changes.
 */
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/listing.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/runner/panel.h>
#include <backup/runner/runner.h>
#include <fcntl.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <sys/resource.h>

#include <csignal>
#include <iostream>

namespace backup_runner {

namespace {

using namespace backup_engine;

const axo_log::Module logger("backuprun", "core");

// Lambdas that capture nothing turn into plain function pointers, so two words can share one
// function and differ only in the flag.
const struct {
  const char* word;
  void (*run)(const Run& run);
} Modes[] = {
    {"backup", Backup},
    {"continue", [](const Run& run) { SetPrepared(run, true); }},
    {"break", [](const Run& run) { SetPrepared(run, false); }},
    {"backupone", BackupOne},
    {"restore", Restore},
    {"restorefiles", RestoreFiles},
    {"restoreone", RestoreOne},
    {"restoresuccess", [](const Run& run) { SetRestored(run, true); }},
    {"restorefail", [](const Run& run) { SetRestored(run, false); }},
    {"delete", Delete},
    {"convert", Convert},
    {"backupnode", BackupNode},
    {"getbackuped", GetBackuped},
    {"restorenode", RestoreNode},
    {"getrestored", GetRestored},
};

void DeclareOptions(optparse::OptionParser& parser, const Build& build) {
  parser.add_option("-m", "--manager").help("Manager name").set_default("core");
  parser.add_option("-p", "--plan").help("Plan internal name");
  parser.add_option("-b", "--backup").help("Backup id");
  parser.add_option("-l", "--listkey").help("Listing id");
  parser.add_option("--behavior").help("Behavior skip or edit existant data");
  parser.add_option("--data").help("Data id");
  parser.add_option("--custom").help("Custom parameters for restoring");
  parser.add_option("--backupkey").help("Key of this data backup process");
  parser.add_option("--restorekey").help("Key of this data restore process");
  parser.add_option("--storage").help("Storage ids");
  // The options below exist for the panel's build only.
  if (build.machines) return;
  parser.add_option("--initiator").help("User who has asked for it");
  parser.add_option("--limited").help("Who has asked for it, unless he is one of the highest administrators");
  parser.add_option("--file").help("Path of the file or folder to restore");
  parser.add_option("--whole").help("Nobody has chosen the items one by one");
  parser.add_option("--workdir").help("Working folder of a cluster's node");
  parser.add_option("--listings").help("Folder with a node's listings");
  parser.add_option("--settings").help("Folder with a node's settings");
}

// The type that the language lets a signal handler write while other code reads it. Zero means
// that no signal has come.
volatile std::sig_atomic_t caught_signal = 0;

// The run ends in order, as a failed one, at its next step.
void Terminate(int signal) {
  caught_signal = signal;
  axo_thread::FailSelf();
}

// The thread's state is set up before the handlers, because Terminate marks this very thread as
// failed.
void HandleSignals() {
  axo_thread::InitState("anyid", "started");
  struct sigaction action {};
  action.sa_handler = Terminate;
  for (const int signal : {SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
  // A write to a closed pipe now returns an error; by default it would kill the process before
  // anything is rolled back.
  std::signal(SIGPIPE, SIG_IGN);
  // An ignored SIGCHLD is inherited through exec, and the exit status of children would then be
  // lost.
  std::signal(SIGCHLD, SIG_DFL);
}

// A customer's folders can lie deeper than the usual number of open files allows to follow.
void RaiseLimits() {
  rlimit files{};
  if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
  // The soft limit may go up to the hard one without privileges: a hard limit of 4096 gives 4096,
  // one of 1048576 gives 16384.
  files.rlim_cur = std::min<rlim_t>(files.rlim_max, 16384);
  setrlimit(RLIMIT_NOFILE, &files);
}

// What the command line says, but for values that can be passwords.
void LogCall(int argc, char** argv) {
  std::string line;
  for (int i = 0; i < argc; ++i) {
    const std::string word = argv[i];
    // Both spellings count: "--custom=x" is replaced as a whole word, and in "--custom x" only the
    // value is.
    const bool secret = word.starts_with("--custom=") || (i > 0 && argv[i - 1] == std::string("--custom"));
    str::inpl::Append(line, secret ? "*" : word, " ");
  }
  AXO_LOG(logger, INFO, "%s", line.c_str());
}

void MakeFolders(const Run& run, const std::string& mode) {
  const axo_file::Attrs closed(0750);
  try {
    ClaimTmpDir(GetBackupTmpDir());
  } catch (const axo_err::Value&) {  // the folder holds something else
    // Only a backup leaves a notice. The plan's name is checked first, as it becomes part of a
    // file's name.
    if (mode == "backup") LeaveBanner("backup_error_" + CheckName(run["plan"]), run["initiator"]);
    throw;
  }
  for (const std::string folder : {"/backups", "/plans", "/storages"})
    axo_file::MkDir(settings_directory() + folder, &closed);
}

// The first error stays: a mode may have put a more exact one in the reply before it threw.
void AddError(const Run& run, const std::string& message) {
  if (!run.reply.GetNode("/doc/error"))
    run.reply.GetRoot().AppendChild("error").AppendChild("msg", helper::Message(message));
}

// A signal leaves the thread marked as failed, so that is lifted first; otherwise it could cut the
// rollback short as well.
void TakeBack() {
  axo_thread::SetNoFail();
  axo_job::Rollback();
  CleanTmpDir();
}

bool Perform(const Run& run, const std::string& mode) {
  try {
    {
      // The inner block ends the guard's life before Commit and CleanTmpDir. When a mode throws,
      // unwinding does the same before a handler starts.
      const UseBackupTmp guard;
      for (const auto& known : Modes) {
        if (mode != known.word) continue;
        known.run(run);
        // A mode that has added nothing to the reply has still succeeded, and the reader needs to
        // see that.
        if (!run.reply.GetNode("/doc/*")) run.reply.GetRoot().AppendChild("ok");
      }
    }
    axo_job::Commit();
    CleanTmpDir();
    return true;
  } catch (const axo_err::Error& e) {
    TakeBack();
    if (caught_signal) AXO_DEBUG(logger, "Caught signal %d", int(caught_signal));
    AXO_DEBUG(logger, "e.xml '%s'", axo_client::MaskedText(e.xml()).c_str());
    // An error that brings its own sentence is copied whole; for others Words looks for one.
    if (e.xml().GetNode("/doc/error/msg")) {
      run.reply.GetRoot().AppendChild(e.xml().GetNode("/doc/error"));
    } else {
      AddError(run, Words(e));
    }
  } catch (const std::exception& e) {
    TakeBack();
    AddError(run, e.what());
  } catch (...) {
    TakeBack();
    AddError(run, "Unexpected error");
  }
  return false;
}

}  // namespace

// Hands the name back, so that a call can stand inside an expression. What passes names an entry
// directly in the folder it is joined to: "a/b" and ".." are refused, "..a" is not.
std::string CheckName(const std::string& name) {
  if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos) throw EBackup("bad_id", name);
  return name;
}

std::string ErrorOf(const axo_xml::Xml& reply) {
  const auto error = reply.GetNode("/doc/error");
  return error ? helper::GetError(error) : "";
}

// Perform calls this while it handles an error, so a failed call or an empty answer must not
// become a second one: both fall back to the error's own text.
std::string Words(const axo_err::Error& error) {
  try {
    const auto url = error.xml().GetNode("//param[@name='url']");  // some words tell which server it was
    const auto reply = InternalCall("backup.errortext", StringMap{{"type", error.type()},
                                                                  {"object", error.object()},
                                                                  {"value", error.value()},
                                                                  {"url", url ? url.Str() : ""}});
    if (const std::string text = reply.GetRoot().Text("msg"); !text.empty()) return text;
  } catch (const std::exception&) {  // it may be the panel that has failed
  }
  return error.what();
}

void LeaveBanner(const std::string& name, const std::string& initiator) {
  // A notice is mostly due when the run has already failed, and it must be written all the same.
  const axo_thread::NoFail no_fail;
  const std::string folder = axo_file::ConcatPath(GetBackupTmpDir(), "banners");
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(folder, &closed);
  axo_file::Write(axo_file::ConcatPath(folder, name), initiator);
}

axo_xml::Xml Child(const Run& run, const StringVector& arguments) {
  StringVector argv{"sbin/" + run.build.program, "-m", axoname()};
  argv.insert(argv.end(), arguments.begin(), arguments.end());
  const auto stream = [](const char* name) { return axo_file::ConcatPath(GetBackupTmpDir(), name); };
  // Files take the output instead of pipes, so a child that writes much to both streams can't
  // stall on a full pipe.
  const axo_file::Tmp out(stream("out_stream")), errors(stream("err_stream"));
  axo_proc::Execute child(argv, 0);
  const auto open = [](const axo_file::Tmp& file) {
    // There is no O_CREAT, so the file has to exist by now. O_CLOEXEC keeps this extra descriptor
    // out of the started program.
    return ResHandle(::open(file.path.c_str(), O_WRONLY | O_CLOEXEC));
  };
  child.RedirectOutTo(open(out)).RedirectErrTo(open(errors));
  child.SetPriority(int(str::Int(GetConfigureOption("BackupPriority"))));
  // This has to come before the files are read. The result itself isn't looked at: success or
  // failure is told by the reply.
  child.Result();
  AXO_DEBUG(logger, "err '%s'", axo_file::ReadE(errors.path).c_str());
  const std::string reply = axo_file::ReadE(out.path);
  if (!reply.empty()) return axo_xml::XmlString(reply);
  // The same shape as a reply with an error, so ErrorOf reads both alike.
  axo_xml::Xml xml;
  const std::string message = run.build.program + " returned no output. Possibly process was interrupted";
  xml.SetRoot("doc").AppendChild("error").AppendChild("msg", message);
  return xml;
}

std::string WaitForModule(const std::string& path, const std::string& while_state) {
  // Counts rounds of the loop below: a setting of 2 gives 120 sleeps, and the reading after the
  // last of them is the final one.
  long left = str::Int(GetConfigureOption("BackupTimeout")) * 60;
  // Nobody can set it in the panel's pages, and one module that never answers would hold up all plans.
  if (left <= 0 && !GetHost().machines) left = 86400;
  // Fixed before the loop, since the counter keeps falling below zero in a wait without a limit.
  const bool is_limited = left > 0;
  for (;; --left) {
    // The listing is read anew in each round, as another process changes it. The state is looked
    // at before the limit, so a change during the last sleep still counts.
    const std::string state = DataListing<backup_system::Data>(path).data.get("state");
    if (state != while_state) return state;
    if (is_limited && left <= 0) throw EBackup("timeout_exceeded");
    axo_proc::Sleep(1000);
  }
}

int Main(const Build& build, int argc, char** argv) {
  RegisterStorages(true, !build.machines);
  RegisterArchivers();
  RegisterBackupTypes();
  HandleSignals();
  RaiseLimits();
  axo_log::Init(build.program, axo_log::INFO);
  LogCall(argc, argv);

  optparse::OptionParser parser;
  DeclareOptions(parser, build);
  const auto& options = parser.parse_args(argc, argv);
  if (parser.args().empty()) parser.error("no mode is given");

  Host host;
  host.name = options["manager"];
  host.settings = options["settings"];
  host.machines = build.machines;
  SetPanel(host, build.program);
  // Run keeps references to the build and the options, so the parser has to live until the reply
  // is printed.
  const Run run{build, options, {}};
  MakeFolders(run, parser.args().front());
  // Comes after MakeFolders has claimed the folder: cleaning one that holds something else would
  // destroy it.
  CleanTmpDir();
  const bool good = Perform(run, parser.args().front());
  // Printed for failed runs too. A parent run gets it through Child, which takes empty output for
  // a child that died.
  std::cout << run.reply.Str(true) << std::flush;
  return good ? 0 : 1;
}

}  // namespace backup_runner
