#include "one.h"

#include <backup_common/kit/ask.h>
#include <backup_common/kit/journal.h>
#include <backup_common/kit/private_copy.h>
#include <backup_common/kit/removal.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <fnmatch.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axouser.h>
#include <storage/coming_back.h>
#include <storage/names.h>
#include <storage/token.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <iostream>
#include <stdexcept>
#include <thread>

namespace backup2 {
namespace {

/// By which a user is told from a later one of the same name.
std::string UidOf(const std::string& user) {
  if (user == "root") return {};
  return Ask("panvera", "func=user.edit", {{"elid", user}}).value("uid");
}

/// What a backup lacks, by what its programs have said: databases that can't be dumped, and files that their owner may
/// not read, or the disk can't: tar has zeros in their place. Others only vanish while they are packed.
std::string Missing(const std::string& said) {
  constexpr int most = 20;  // he can make a million
  const StringVector reasons{": Permission denied", ": Input/output error", ": Structure needs cleaning",
                             ": Bad message"};  // a wrong checksum of ext4 or XFS
  std::string lines;
  int files = 0;
  for (std::size_t at = 0, end; at < said.size(); at = end + 1) {
    end = std::min(said.find('\n', at), said.size());
    std::string line = said.substr(at, end - at);
    if (line.starts_with(Unsaved)) {
      str::inpl::Append(lines, line.substr(std::strlen(Unsaved)), "\n");
    } else if (std::ranges::any_of(reasons, [&](const auto& reason) { return line.ends_with(reason); }) &&
               ++files <= most) {
      str::GetWord(line, ' ');  // the program's name
      str::inpl::Append(lines, str::Replace(line, ": Warning: Cannot open", ""), "\n");
    }
  }
  if (files > most) lines += "\nand " + std::to_string(files - most) + " more files";
  return lines;
}

/// Folders of his that somebody has moved to a larger disk, and linked to: the archive has only the links.
std::string LinkedAway(const Settings& settings) {
  std::string lines;
  const std::string user = settings.user();
  if (user == "root") return lines;
  try {
    const std::string home = axo_user::GetHome(user), inside = axo_file::RealPath(home) + "/";
    for (const std::string part : {"", "www/"})
      for (axo_file::Dir dir(axo_file::ConcatPath(home, part), axo_file::IgnoreMissed); dir.Read();) {
        if (!dir.Info(true).IsLink()) continue;
        const axo_file::Info there = dir.Info(axo_file::IgnoreMissed);
        if (there.IsMissed() || !there.IsDir() || there.Owner() != axo_user::Uid(user)) continue;
        const std::string path = axo_file::RealPath(dir.FullName()), packed = "data/" + part + dir.name();
        const auto excludes = [&](const std::string& pattern) {
          return fnmatch(pattern.c_str(), packed.c_str(), FNM_LEADING_DIR) == 0;
        };
        if (path.starts_with(inside) || std::ranges::any_of(settings.exclude_files(), excludes)) continue;
        if (lines.size() < 4000) str::inpl::Append(lines, dir.FullName() + ": all that lies in " + path, "\n");
      }
  } catch (const std::exception&) {
    // The archive is good, whatever stands in these folders' place.
  }
  return lines;
}

/// Packs and stores everything. Then the backup's own files lie in the folder `fresh`. Returns what it lacks.
std::string Store(const Settings& settings, const std::string& date, const std::string& base, const std::string& run,
                  const std::string& fresh) {
  const std::string user = settings.user(), name = date + "." + user;
  StringMap info{{"type", base.empty() ? "full" : "incremental"}, {"created", axo_date::DateTime().AsDateTime()}};
  if (!base.empty()) {
    const BackupToken token(settings.storage().at("BACKUP_TOKEN"));
    info["base"] = GetPath(GetName(token, "F" + axo_file::Name(base)));
  }
  const axo_file::Attrs attrs(0700);
  axo_file::MkDir(fresh, &attrs);
  const std::string info_file = axo_file::ConcatPath(run, name + ".info");
  SetInfo(info_file, info);
  const std::string archive = axo_file::ConcatPath(run, (base.empty() ? "F" : "I") + name + ".tgz");
  const std::string said = BackupLocal(settings, info_file, archive, axo_file::ConcatPath(fresh, name + ".tgz"), base);
  return str::Append(Missing(said), LinkedAway(settings), "\n");
}

/// The reason in words, with what the programs have said.
std::string Explain(const std::string& reason, axo_proc::Execute& server) {
  std::string text = reason;
  if (!server.IsAlive()) str::inpl::Append(text, str::Trim(server.Str()), "\n");
  return text;
}

/// Makes the backup. Returns what it lacks.
std::string Make(const Settings& settings, const std::string& date, const std::string& base) {
  const std::string user = settings.user(), local = settings.local_dir(), uid = UidOf(user);
  const axo_xml::XmlNode storage = settings.params().GetNode("/doc/storage");
  axo_proc::Execute server = BackupSizeControl(storage, date);
  std::string missing;
  {
    Cleanup journal(local, storage.Str(), user, date, false);
    if (server.IsAlive()) TakePlace(storage, date, journal);
    // A folder of this run alone: the archiver of a killed one may still be at work, and must find no place to go on.
    const std::string run = axo_file::ConcatPath(local, ".run", user);
    const std::string place = axo_file::ConcatPath(run, axo_proc::ToString(axo_proc::Id()));
    const std::string fresh = axo_file::ConcatPath(place, "new"), name = date + "." + user;
    try {
      missing = Store(settings, date, base, place, fresh);
      // Whoever chose another storage meanwhile has emptied our folder, and this backup isn't in the new one.
      if (Settings(settings.manager(), user, "").storage().at("BACKUP_TOKEN") != storage.Str())
        throw std::runtime_error("The storage was changed while the backup was made");
      const std::string folder = MkLocalDir(local, user, date);
      // From the second one on it is a backup.
      for (const std::string& file : {name + ".tgz", name + ".info"})
        axo_file::Move(axo_file::ConcatPath(fresh, file), axo_file::ConcatPath(folder, file));
    } catch (const std::exception& error) {
      const std::string reason = WithOutput(error);
      if (server.IsAlive()) DelBackupOnError(place, user, date);  // else it would wait for a storage that is away
      axo_file::Remove(run);
      throw std::runtime_error(Explain(reason, server));
    }
    axo_file::Remove(run);
    journal.RemoveItem();
  }
  CheckDeletedUser(user, date, uid);
  return missing;
}

}  // namespace

std::string StateFile(const std::string& user) {
  return axo_task::TaskInfoFile("sbin/backup2", user, "backup2");
}

void BackupOne(const std::string& user, const std::string& date, bool later) {
  while (IsComingBack(user)) std::this_thread::sleep_for(std::chrono::seconds(2));
  const Settings settings("panvera", user, "");
  const axo_xml::Xml job = settings.params();
  if (job.GetNode("/doc/disabled")) return;
  const axo_xml::XmlNode own = job.GetNode("/doc/user_storage");
  if (later) {
    const bool all = !job.GetNode("/doc/storage").GetProp("user").empty();
    if (all || own) std::cout << Later << std::flush;
    if (all) return;
  }
  axo_file::Remove(axo_file::ConcatPath(settings.local_dir(), ".run", user));
  const std::string base = LookupLastFull(settings, user, date);
  std::string missing;
  if (base != "exists") {
    // Nobody deletes what the new one builds on.
    const Lock kept(axo_file::SplitPath(base).first, Lock::Shared);
    missing = Make(settings, date, axo_file::Exists(base) ? base : "");
  }

  // A copy that failed is made up for when the backup itself is there.
  if (own && !later && !axo_file::Exists(GetInfoFile(own.GetProp("local_dir"), user, date))) {
    const std::string uid = UidOf(user);
    job.GetRoot().AppendChild("backup").SetProp("local", "yes");
    CopyToPrivate(job, date, own);
    CopyLostBase(job, date, own);
    CheckDeletedUser(user, date, uid);
  }
  if (!missing.empty()) throw std::runtime_error("The backup is made, but it lacks:\n" + missing);
}

}  // namespace backup2
