// sbin/backup2_copy: moves the files of backups between this server and a storage, and keeps the storage within its
// limits. ../README.md tells who calls it.
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>

#include "commands.h"

namespace backup2_copy {
namespace {

// Each command starts a new chain from args: AddSuboption and the AddOption calls behind it belong
// to that command, and a Set call belongs to the option named just before it. The group named
// command is what Run asks for to learn which of them was given.
void Describe(axo_args::Args& args) {
  // CommandPut asks for the archiver group by this literal, Has("tvotar"), not by the options in
  // it. Under another name last-slice would no longer be noted, and CheckComplete in the client
  // would return before it has looked for a single slice.
  const char command[] = "command", subcommand[] = "subcommand", archiver[] = "tvotar";
  // Rescan takes --storage as the user whose own storage it reads; with an empty one it goes
  // through the folders of all users.
  args.AddOption("server", 's', "Start storage disk space control server")
      .SetGroup(command)
      .AddSuboption("date", 'D', "current backup date")
      .SetGroup(subcommand)
      .SetParam()
      .AddOption("size-limit", 'S', "maximum storage size to use")
      .SetDefault("0")
      .AddOption("count-limit", 'C', "backups to store. First - full, second - daily")
      .SetDefault("0")
      .AddOption("path", 'P', "local storage path")
      .SetDefault("var/backup/panvera")
      .AddOption("node", 'N',
                 "remote node name or IP. Space control client (--client) will be started on each of specified nodes")
      .SetParam()
      .SetMultiple()
      .AddOption("ssh-key", 'I', "ssh key to access to node")
      .SetDefault("etc/.ssh/master_id")
      .AddOption("storage", 'U', "start server for user individual storage")
      .SetParam()
      .AddOption("rescan", 'R', "reload backup index files from remote storage")
      .SetGroup(subcommand);
  args.AddOption("client", 'c',
                 "Start storage disk space control client. Space control server (--server) will start clients "
                 "automatically. You shouldn't start it manually")
      .SetGroup(command);
  args.AddOption(
          "put", 'p',
          "Upload file to storage. You should start space control server (--server) with proper --storage parameter "
          "before any --put call. To use individual user storage you should set BACKUP_STORAGE environment variable")
      .SetGroup(command)
      .AddSuboption("info-file", 'I', "filename to store backup info")
      .SetParam()
      .AddOption("last_slice", ' ', "last slice file")
      .SetGroup(archiver)
      .AddOption("operation", ' ', "middle slice")
      .SetGroup(archiver)
      .AddOption("isolated", ' ', "this is the last file of backup. calculate total size and put info file to storage")
      .AddOption("convert", ' ', "backup convert. do not touch times in info file")
      .AddOption("no-delete", ' ', "do not delete file after upload");
  args.AddOption("delete", 'd', "delete selected backup. Need .info file as param")
      .SetGroup(command)
      .AddSuboption("force", 'f', "delete depended backups too");
  args.AddOption("update", 'u', "Update file on storage").SetGroup(command);
  args.AddOption("get", 'g', "Download file from storage")
      .SetGroup(command)
      .AddSuboption("operation", ' ', "middle slice")
      .AddOption("init", ' ', "first call. backup2_copy will list all files on storage and download last one")
      .AddOption("tmp-file", ' ',
                 "file to store filename that was downloaded last. backup2_copy remove file with given name before "
                 "downloading new one and save new filename into it after download will be finished")
      .SetParam();
  args.AddOption("clear", ' ', "Delete all files from storage").SetGroup(command);
}

void Run(int argc, char** argv) {
  axo_args::Args args(
      "Panvera backup storage utility\nFor any calls except --put and --client storage type should be "
      "set in storage access token in BACKUP_TOKEN environment variable");
  Describe(args);
  args.Parse(argc, argv);
  const axo_args::Result& given = *args.GetResult();

  const std::string command = given.Param("command");
  // These three take no file, so they return before the number of arguments is looked at.
  if (command == "server") return CommandServer(argc, argv, given);
  if (command == "client") return CommandClient();
  if (command == "clear") return CommandClear();
  // CommandPut takes Args(0) without a check of its own and relies on this one.
  if (given.ArgsCount() != 1) args.Usage("");
  if (command == "put") CommandPut(given);
  if (command == "delete") CommandDelete(given);
  if (command == "update") CommandUpdate(GetArgPath(given.Args(0)));
  if (command == "get") CommandGet(given);
}

}  // namespace
}  // namespace backup2_copy

// The 0 is reached only when Run returns. What a command throws, such as the reason in an ERR
// answer, passes through here uncaught.
extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("backup2_copy", axo_log::INFO);
  backup2_copy::Run(argc, argv);
  return 0;
}
