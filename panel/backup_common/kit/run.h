#pragma once
#include <libaxo/axoproc.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <stdexcept>
#include <string>

/// The steps of one user's backup.
namespace backup2 {

class BackupToken;
class Cleanup;
class Settings;

/// Each run of the night shares this lock from its beginning to its end.
constexpr char NightLock[] = "var/backup2.night";

/// A backup that wasn't made, or not stored. `output` is what the failed program said, in short.
struct BackupFailed : std::runtime_error {
  explicit BackupFailed(const std::string& said, const char* what = "Failed to create backup");
  std::string output;
};

/// What went wrong, with what the failed program said.
std::string WithOutput(const std::exception& error);

/// Whether all pieces of an archive are still in the storage, by the path of the last one. Somebody may have deleted
/// them there, or a disk isn't mounted: what builds on them could never be restored. Where that can't be told, a full
/// backup is the safe answer. But it may take a hundred times the room, so a server that refuses at once, as busy ones
/// do, is asked again for a while.
bool IsStored(const BackupToken& token, const std::string& last);

/// Whether a side file tells of a copy of that backup.
bool IsCopy(StringMap copy, StringMap original);

/// Customers have the same name on two servers for a while, as when they move, and the same folder in a storage of
/// their own: the later night would replace the earlier one. Throws when that day's place there has another backup than
/// `ours`, the side file of one that is copied, and then takes the day off the journal. Else the place is kept from the
/// other server. `storage` is the element of a job description.
void TakePlace(const axo_xml::XmlNode& storage, const std::string& date, Cleanup& journal, const StringMap& ours = {});

/// "exists" when that day's backup is there already; the listing of the full backup on which it can build; or nothing,
/// when a full one is due.
std::string LookupLastFull(const Settings& settings, const std::string& user, const std::string& date);

/// Starts the server through which all uploads to a storage go, and waits until it is ready. `storage` is the element
/// of a job description. The server ends with the last copy of the handle. Sets BACKUP_TOKEN and
/// BACKUP_STORAGE in this process: the copy utility reaches this storage from here on.
axo_proc::Execute BackupSizeControl(const axo_xml::XmlNode& storage, const std::string& date);

/// Packs the user's data and stores each piece as soon as it is finished. `listing` is the file that will tell what is
/// in the archive; `base` is the listing to build on, or nothing for a full backup. Throws BackupFailed when
/// anything fails; what was stored by then stays. Returns what the archiver has said, such as names of unreadable
/// files.
std::string BackupLocal(const Settings& settings, const std::string& info_file, const std::string& archive,
                        const std::string& listing, const std::string& base);

/// Words between blanks; there are no quotes.
StringVector Cmdline2Vector(const std::string& text);

}  // namespace backup2
