#pragma once
#include <libaxo/axoargs.h>

#include <string>

/// What the program can be asked for. Each call does one of these; what fails leaves it as an exception.
namespace backup2_copy {

/// Makes sure that a server with these settings runs for the storage, and keeps it running until standard input ends.
void CommandServer(int argc, char** argv, const axo_args::Result& args);
/// The server's helper, who owns the connection to the storage. It ends with its standard input.
void CommandClient();

/// Hands a file of a backup to the server, and notes in the side file what the backup holds now.
void CommandPut(const axo_args::Result& args);
void CommandDelete(const axo_args::Result& args);
void CommandGet(const axo_args::Result& args);
/// Puts a changed side file in place of the stored one.
void CommandUpdate(const std::string& info_file);
/// Empties the storage, and with it all local lists of backups.
void CommandClear();

}  // namespace backup2_copy
