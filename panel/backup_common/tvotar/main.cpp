// sbin/tvotar: packs the files of a backup and reads its archives. An archive is plain tar in gzip; ../README.md shows
// the calls, and the lines of a listing. Status 0: all was done as asked. Else the reason stands on standard error.
#include <unistd.h>

#include <csignal>
#include <exception>
#include <iostream>

#include "commands.h"

namespace tvotar {
namespace {

/// A user can halt the processes that read his files. He must not hold up the nights of the others. What is packed
/// earns more time.
constexpr unsigned LongestRun = 48 * 60 * 60;

/// The name of an empty size vanishes from a line of shell, and the next option takes its place.
bool IsSize(std::string& value) {
  if (value == "--single-part") value.clear();
  return true;
}

void Run(int argc, char** argv) {
  axo_args::Args args("Packs backups and reads them");
  const char call[] = "call";
  args.AddOption("create", ' ', "pack the named entries into this archive").SetParam().SetGroup(call).SetRequired();
  args.AddOption("list", ' ', "show all lines of this listing or archive").SetParam().SetGroup(call).SetRequired();
  args.AddOption("extract", ' ', "take a file out of this archive").SetParam().SetGroup(call).SetRequired();
  args.AddOption("split", ' ', "cut this archive into pieces in a folder").SetParam().SetGroup(call).SetRequired();
  args.AddOption("pass", ' ', "hand on the members that this file names").SetParam().SetGroup(call).SetRequired();
  args.AddOption("root", ' ', "the folder of the entries, or the one that gets them").SetParam();
  args.AddOption("user", ' ', "who reads the entries").SetParam();
  args.AddOption("size", ' ', "how many bytes of the archive to cut, or to make at most").SetParam();
  args.AddOption("slice", ' ', "size of a piece, such as 100M").SetValidator(IsSize);
  args.AddOption("single-part", ' ', "changes nothing");
  args.AddOption("save-listing", ' ', "where the listing goes").SetParam();
  args.AddOption("base", ' ', "listing of the backup whose unchanged files are left out").SetParam();
  args.AddOption("exclude", ' ', "pattern of paths to leave out").SetParam().SetMultiple();
  args.AddOption("execute", ' ', "line of shell for each finished piece").SetParam();
  args.AddOption("backup-hook", ' ', "folder of markers").SetParam();
  args.AddOption("backup-hook-execute", ' ', "line of shell for each marker").SetParam();
  args.AddOption("list-only", ' ', "show the lines of a folder instead");
  const int count = args.Parse(argc, argv);
  const auto expect = [&](int least, int most) {
    if (count < least || count > most) args.Usage("");
  };

  const std::string chosen = args->Param(call);
  if (chosen == "create") {
    expect(1, count);
    if (!args->Has("root")) args.Usage("--root is missing");
    alarm(LongestRun);
    Create(*args.GetResult());
  } else if (chosen == "list") {
    expect(0, 0);
    List(args["list"]);
  } else if (chosen == "extract" && args->Has("list-only")) {
    expect(0, 1);
    ListFolder(args["extract"], count ? args->Args(0) : "");
  } else if (chosen == "extract") {
    expect(1, 1);
    if (!args->Has("root")) args.Usage("--root is missing");
    Extract(args["extract"], args["root"], args->Args(0));
  } else if (chosen == "split") {
    expect(1, 1);
    if (!args->Has("save-listing")) args.Usage("--save-listing is missing");
    Split(*args.GetResult());
  } else {
    expect(0, 0);
    Pass(args["pass"], args->Param("root"));
  }
}

}  // namespace
}  // namespace tvotar

extern "C" int tvomain(int argc, char** argv) {
  std::ios::sync_with_stdio(false);
  std::signal(SIGPIPE, SIG_IGN);  // a reader that has gone is an error like others
  try {
    tvotar::Run(argc, argv);
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "tvotar: " << error.what() << std::endl;
    return 1;
  }
}
