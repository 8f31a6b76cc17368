// sbin/restore2: brings back a user's backup, or chosen parts of it. ../README.md tells the order of its steps. Status
// 0: it came to its end, and the report tells what is missing.
#include <libaxo/axoargs.h>
#include <libaxo/axolog.h>
#include <sys/stat.h>

#include <csignal>
#include <map>

#include "restore.h"

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("restore2", axo_log::INFO);
  axo_args::Args args("Brings back what a backup holds. ARCH_PASSWORD: the archive's password, in Base64");
  args.AddOption("user", ' ', "whose backup it is").SetParam().SetRequired();
  args.AddOption("date", ' ', "bring back all of this backup").SetParam().SetGroup("what").SetRequired();
  args.AddOption("files", ' ', "bring back what this file lists").SetParam().SetGroup("what").SetRequired();
  args.AddOption("restore-as", ' ', "the user who gets it").SetParam();
  args.AddOption("report-owner", ' ', "who reads what went wrong").SetParam().SetRequired();
  args.AddOption("report-type", ' ', "restore or import").SetDefault("restore");
  args.AddOption("save-old", ' ', "keep the files that are replaced");
  args.AddOption("present", ' ', "who is here already is replaced, completed or left").SetDefault("replaced");
  if (args.Parse(argc, argv) != 0) args.Usage("");
  const axo_args::Result& given = *args.GetResult();
  const std::string name = given.Param("restore-as");
  const std::map<std::string, restore2::Present> ways = {{"replaced", restore2::Present::Replaced},
                                                         {"completed", restore2::Present::Completed},
                                                         {"left", restore2::Present::Left}};
  const auto present = ways.find(given["present"]);
  if (present == ways.end()) args.Usage("");
  umask(077);
  std::signal(SIGPIPE, SIG_IGN);  // a tar that has ended tells why itself
  restore2::Restore({given["user"], given.Param("date"), given.Param("files"), name.empty() ? given["user"] : name,
                     !name.empty(), given["report-owner"], given["report-type"], given.Has("save-old"),
                     present->second});
  return 0;
}
