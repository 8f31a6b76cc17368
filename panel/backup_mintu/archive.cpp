#include "archive.h"

#include <backup_common/convert/unpack.h>
#include <backup_common/kit/arrival.h>
#include <backup_common/kit/custom.h>
#include <backup_common/kit/import.h>
#include <backup_common/kit/journal.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <backup_common/kit/stored.h>
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream_misc.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

namespace backup_import {
namespace {

axo_log::Module logger("main", "panvera");

constexpr long LargestMemory = 2L << 30;
constexpr std::size_t MostSaid = 16 << 20;  // a small archive can name any number of files
constexpr char Taken[] = "account_taken";

struct Outcome {
  int status;
  std::string said;
};

Outcome Run(axo_proc::Execute program) {
  const auto said = axo_stream::ReadAtMost(program.Out(), MostSaid);
  if (!said) program.Terminate();
  return {program.Result(), str::Trim(said.value_or(""))};
}

/// An archive that doesn't fit isn't judged.
Outcome RunConverter(StringVector line) {
  // A small document can need more memory than the server has.
  const long memory = sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE);
  line.insert(line.begin(), {"prlimit", "--data=" + std::to_string(std::min(memory / 4, LargestMemory))});
  const Outcome outcome = Run(axo_proc::Execute(line, axo_proc::Execute::OutAndErr));
  if (outcome.said.find(convert::NoRoom().what()) != std::string::npos) throw convert::NoRoom();
  return outcome;
}

Outcome Run(const StringVector& line) {
  return Run(axo_proc::Execute(line, axo_proc::Execute::OutAndErr));
}

/// Throws an error of type `trouble` with what a failed program has said.
void Check(const Outcome& outcome, const std::string& trouble) {
  if (outcome.status == 0) return;
  AXO_LOG(logger, ERROR, "%s. Code: %d. Str:'%s'", trouble.c_str(), outcome.status, outcome.said.c_str());
  throw axo_err::Error(trouble, "", outcome.said);
}

/// Safari and 7-Zip unpack what was downloaded: "bob.tar" is left of "bob.tar.gz". Plesk's are so from the beginning,
/// and are read as they are.
bool IsOursUnpacked(const std::string& path) {
  std::string head(262, '\0');
  std::ifstream(path, std::ios_base::binary).read(head.data(), static_cast<std::streamsize>(head.size()));
  return head.starts_with(".system/") && head.ends_with("ustar");
}

/// Its owner can still let it grow: what it has now counts.
void Pack(const std::string& archive) {
  const auto size = static_cast<std::uintmax_t>(axo_file::Info(archive).Size());
  if (size > backup2::RoomIn(archive)) throw convert::NoRoom();
  const std::string packed = archive + ".new";
  Check(Run(axo_proc::Execute("head -c " + std::to_string(size) + " " + axo_proc::Escape(archive) + " | pigz -p2 >" +
                                  axo_proc::Escape(packed),
                              axo_proc::Execute::OutAndErr)),
        "Cant split slices");
  axo_file::Move(packed, archive);
}

StringVector Names(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
  StringVector names;
  StringSet known;
  for (const std::string& name : str::Split<StringVector>(text, " "))
    if (!name.empty() && known.insert(name).second) names.push_back(name);
  return names;
}

}  // namespace

Importer::Importer(std::string folder, std::string unreadable)
    : folder_(std::move(folder)), unreadable_(std::move(unreadable)), date_(axo_date::Date().AsDate()) {}

void Importer::Refuse() const {
  throw axo_err::Error(unreadable_);
}

Source Importer::Recognize(const std::string& archive) const {
  if (IsOursUnpacked(archive)) Pack(archive);
  const auto size = static_cast<std::uintmax_t>(axo_file::Info(archive).Size());
  if (Run({"sbin/tvotar", "--extract", archive, "--list-only", ".system"}).status == 0) return {size, "", "", {}};
  for (const auto& [panel, program] : backup2::GetExternalConvertors()) {
    AXO_LOG(logger, INFO, "Extract username from archive. Try %s", panel.c_str());
    const Outcome outcome = RunConverter({program, "--archive", archive, "--get-username"});
    if (outcome.status != 0) continue;
    AXO_LOG(logger, INFO, "Backup created from %s", panel.c_str());
    return {size, panel, program, Names(outcome.said)};
  }
  Refuse();
}

axo_xml::Xml Importer::Document(const std::string& archive) const {
  const std::string member = ".system/metadata.xml";
  // A small archive can hold a thousand times its size.
  const std::string limit = "--fsize=" + std::to_string(backup2::LargestDocument());
  if (Run({"prlimit", limit, "sbin/tvotar", "--extract", archive, "--root", folder_, member}).status != 0) Refuse();
  const std::string path = axo_file::ConcatPath(folder_, member);
  axo_xml::Xml document = axo_xml::XmlFile(path);
  axo_file::RemoveFile(path);
  return document;
}

StringVector Importer::Owners(const std::string& archive) const {
  AXO_DEBUG(logger, "Extract username from metadata");
  const auto user = Document(archive).GetNode("/doc/elem[@name='user.edit']");
  return Names(user ? user.GetProp("elid") : "");
}

void Importer::Store(const Source& source, const std::string& archive, const std::string& user,
                     const std::string& owner, bool same_domain) const {
  if (same_domain && source.program.empty() && backup2::IsStrangers(Document(archive), user))
    throw axo_err::Error(Taken, "", user);
  const backup2::Settings settings("panvera", user, "");
  const axo_xml::XmlNode storage = settings.params().GetNode("/doc/storage");
  if (!storage) throw axo_err::Missed("storage", user);
  // Both would write the same pieces.
  const axo_file::Attrs closed(0700, 0, 0);
  axo_file::MkDir(settings.local_dir(), &closed);
  axo_file::Lock one_at_a_time;
  one_at_a_time.DoLock(axo_file::ConcatPath(settings.local_dir(), ".import." + user), true);
  const auto server = backup2::BackupSizeControl(storage, date_);  // until he has the backup

  // What a broken import leaves in the storage is deleted.
  backup2::Cleanup journal(settings.local_dir(), storage.Str(), user, "custom", false);
  if (source.program.empty()) {
    Split(settings, archive, user, source.size);
  } else {
    const bool single = !owner.empty() && source.panel == "Plesk";
    // Other programs pack what repeats itself a thousand times better: a few megabytes would fill the storage, where
    // everybody's older backups make room for it.
    const std::string most = std::to_string(3 * source.size + (std::uintmax_t{1} << 30));
    StringVector line{source.program, "--put", "--archive", archive, "--user", single ? owner : user, "--size", most};
    if (single) line.insert(line.end(), {"--admin", "--single", "--as", user});
    if (same_domain) line.emplace_back("--same-domain");
    const Outcome outcome = RunConverter(line);
    if (same_domain && outcome.said.find(Taken) != std::string::npos) throw axo_err::Error(Taken, "", user);
    Check(outcome, CantConvert);
  }
  journal.RemoveItem();
}

void Importer::Split(const backup2::Settings& settings, const std::string& archive, const std::string& user,
                     std::uintmax_t size) const {
  const backup2::CustomBackup backup(folder_, user, date_);
  const std::string named = axo_file::ConcatPath(folder_, backup.name()), pieces = axo_file::ConcatPath(folder_, user);
  axo_file::Move(archive, named);
  Check(
      Run({"sbin/tvotar", "--split", named, "--size", std::to_string(size), "--save-listing", backup.listing(),
           "--slice", settings.slice_size(), "--single-part", "--execute", backup.hook(settings.local_dir()), pieces}),
      "Cant split slices");
  if (const Outcome stored = Run(backup.StoreListing()); stored.status != 0) {
    // A piece goes when it is stored.
    if (axo_file::Dir(pieces).Read()) Check(stored, "Cant split slices");
    AXO_LOG(logger, WARNING, "Cant put master isolate: %s", stored.said.c_str());
  }
  backup.Publish(settings.local_dir());
  axo_file::RemoveFile(named);
}

}  // namespace backup_import
