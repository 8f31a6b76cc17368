/*
 * Has the client upload one file and, when a side file is given, notes the result there.
 * CommandPut takes name, size, key hash and seals from the answer in that order; sizes are summed
 * and seals collected over the files of a backup. With the last file Finish adds the side file's
 * own length and sends it with PUTLAST, which completes the backup.
 */
#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <storage/names.h>

#include <stdexcept>

#include "commands.h"
#include "protocol.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

void AddSize(StringMap& info, std::int64_t size) {
  info["size"] = std::to_string(size + str::Int64(info["size"]));
}

/// The backup's size counts the side file that tells it.
void AddOwnSize(StringMap& info) {
  // The length depends on the digits of the sum. With 100 characters besides a size of 950, 103
  // are added; 1053 has one digit more, so 1 is added, and at 1054 = 950 + 104 the length no
  // longer changes.
  for (std::int64_t counted = 0;;) {
    const auto length = static_cast<std::int64_t>(str::Join(info, "\n").size());
    if (length == counted) return;
    AddSize(info, length - counted);
    counted = length;
  }
}

/// Ends the backup: its side file goes to the storage as the last one.
void Finish(StringMap info, const std::string& file) {
  const std::string node = info["node"];
  // The node is neither counted nor sent: it goes back into the local file only after PUTLAST has
  // been answered.
  info.erase("node");
  AddOwnSize(info);
  const std::string path = backup2::StripSliceNumber(file) + ".info";
  backup2::SetInfo(path, info);
  SendCommand("PUTLAST " + path);
  if (node.empty()) return;
  info["node"] = node;
  backup2::SetInfo(path, info);
}

}  // namespace

void CommandPut(const axo_args::Result& args) {
  const std::string file = GetArgPath(args.Args(0));
  AXO_LOG(logger, INFO, "Put %s", file.c_str());
  std::string answer = SendCommand("PUT " + file + (args.Has("no-delete") ? "" : " DELETE"));
  if (answer.empty()) throw std::runtime_error("Command PUT result is empty");
  const std::string stored = str::GetWord(answer);
  if (stored.empty()) throw std::runtime_error("Getting fname from result:'" + answer + "'");
  const std::int64_t size = str::Int64(str::GetWord(answer));
  if (!args.Has("info-file")) return;

  const std::string info_file = GetArgPath(args["info-file"]);
  StringMap info = backup2::GetInfoToChange(info_file);
  AddSize(info, size);
  if (const std::string hash = str::GetWord(answer); !hash.empty()) info["key_hash"] = hash;
  if (!answer.empty()) str::inpl::Append(info["seals"], answer, " ");
  // Each slice replaces the one before, so the side file ends up with the last, from which
  // CheckComplete counts down.
  if (args.Has("tvotar")) info["last-slice"] = backup2::GetPath(stored);
  if (!args.Has("convert")) {
    const axo_date::DateTime now;
    info["duration"] = str::Str(now - axo_date::DateTime(info["created"]));
    info["finished"] = now.AsDateTime();
  }
  if (args.Has("isolated"))
    Finish(info, file);
  else
    backup2::SetInfo(info_file, info);
}

}  // namespace backup2_copy
