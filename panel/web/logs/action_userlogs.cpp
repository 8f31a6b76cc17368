// The pages on which a user reads, empties and downloads what is in his folder "logs". He can put anything there, so a
// file counts only when his group may read it, and is judged again once it is open.
#include <libaxo/axodate.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axostream_misc.h>
#include <tvoapi/filter.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/happyfilter.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>
#include <optional>

namespace tvopriv_action_userlogs {
namespace {

axo_log::Module logger("web", "panvera");

using axo_file::safe::Folder;
using tvo_api::Session;
using UserCursor = std::shared_ptr<tvo_db::User>;

constexpr axo_access::AccessMask UsersOnly = 0x10000, AdminsAndUsers = axo_access::AccessAdmin | UsersOnly;
constexpr long Mebibyte = 1 << 20;
constexpr int MostRows = 10000;  // his folder can have a million files, and a reply with them would take gigabytes
constexpr size_t MostFiles = 100'000;  // as many archives still are counted

/// How much of a log's end may be shown.
long GetMaxFileSize() {
  // The parameter counts KiB: 512 gives 524288 bytes, and zero or less gives 1 MiB. The cap of
  // 2097151 KiB makes 2147482624 bytes, which still fits a long of 32 bits; one KiB more would
  // not.
  const long long kibibytes = str::Int64(axo_cf::GetParam("FileMaxEditSize"));
  return kibibytes <= 0 ? Mebibyte : std::min(kibibytes, 2097151LL) * 1024;
}

// ---- The folder

struct Fdesc {
  // The folder in which the file was judged. Del and the download take it from here instead of
  // opening "logs" again.
  Folder folder;
  axo_file::safe::File file;  // only of one that was chosen: years of archives would use up the descriptors
  std::string name;
  bool archive;
  // Whether the group may write. Del empties a log only then, and the list offers it only then.
  bool writable;
  std::int64_t size;
  axo_date::DateTime mtime;
};
using Files = std::map<std::string, Fdesc>;

bool IsAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin;
}

UserCursor OwnRow(const tvo_api::Authen& who) {
  return tvo_db::GetCache()->Get<tvo_db::User>(who.ext("id"));
}

// Only an administrator chooses through "plid". Anyone else gets his own row, whatever the request
// says.
UserCursor WhoseLogs(const Session& ses) {
  return IsAdmin(ses) ? tvo_api::ChosenUser(ses, "plid") : OwnRow(ses.auth);
}

// The result can be empty, so callers must test it before use. A missing folder and a failure to
// open it end alike, but an exception from GetHome lies outside the try and reaches the caller.
Folder OpenLogs(const tvo_db::User& user) {
  const Folder home = user.GetHome();
  try {
    if (const Folder logs = home.GetFolder("logs")) return logs;
  } catch (const axo_file::Fail&) {  // something else stands there
  }
  AXO_DEBUG(logger, "User '%s' log directiry is missing, skip it", user.Name.AsString().c_str());
  return {};
}

/// None for a file that is not for these pages.
std::optional<Fdesc> Describe(const tvo_db::User& user, const Folder& logs, const std::string& name,
                              const axo_file::Info& info) {
  // The end of the name decides: "a.log" is a log, "a.log.gz" an archive, and "a.log.1" is neither
  // and gets dropped.
  const bool archive = name.ends_with(".gz");
  if (info.IsMissed() || !info.IsFile() || !(archive || name.ends_with(".log"))) return {};
  // More than one link means that the same file has another name somewhere, so the archive may not
  // belong to this folder alone. Logs are not held to this.
  if (archive && info.HardLinkCount() > 1) {
    AXO_DEBUG(logger, "Archive %s has too many links. Skip it.", name.c_str());
    return {};
  }
  // The file must have the user's own group, and the bits are those of the group: 0640 is listed
  // but not writable, 0660 is both, and 0600 is dropped although its owner could read it.
  const int mode = info.GetAttrs().mode();
  if (info.Group() != static_cast<axo_file::GidType>(int(user.Gid)) || !(mode & 0040)) {
    AXO_DEBUG(logger, "File '%s' is inaccessible for user. Skip it.", name.c_str());
    return {};
  }
  return Fdesc{.folder = logs,
               .file = {},
               .name = name,
               .archive = archive,
               .writable = (mode & 0020) != 0,
               .size = info.Size(),
               .mtime = axo_date::DateTime(info.Time())};
}

Files GetUserLogs(const tvo_db::User& user) {
  Files files;
  const Folder logs = OpenLogs(user);
  if (!logs) return files;
  // The limit counts the files that were accepted, not the entries read. The map sorts them by
  // name, whatever order the folder gives, and ArchivesOf depends on that.
  for (auto dir = logs.GetDir(); files.size() < MostFiles && dir.Read();)
    if (const auto file = Describe(user, logs, dir.name(), logs.Info(dir.name()))) files.emplace(file->name, *file);
  return files;
}

std::optional<Fdesc> OpenChosen(const tvo_db::User& user, const std::string& name) {
  const Folder logs = OpenLogs(user);
  // A slash would lead out of the folder, as in "../x.log". The first judgement goes by name, so
  // that something unfit, such as a pipe, is not opened at all.
  if (!logs || name.empty() || name.find('/') != std::string::npos || !Describe(user, logs, name, logs.Info(name)))
    return {};
  // The name may lead to another file by now, so the open file is judged again. Only this second
  // description is returned, and its size and rights are those of the file that the caller holds.
  const auto file = logs.GetFile(name);
  auto chosen = file ? Describe(user, logs, name, file.Info()) : std::nullopt;
  if (chosen) chosen->file = file;
  return chosen;
}

/// They follow their log in the order of names.
std::vector<const Fdesc*> ArchivesOf(const Files& files, const std::string& log) {
  // With "a.log", "a.log.1.gz", "a.log.2.gz" and "b.log", the search for "a.log" starts just
  // behind the log itself, takes two archives and stops at "b.log". The pointers lead into
  // `files`, which must outlive them.
  std::vector<const Fdesc*> archives;
  for (auto next = files.upper_bound(log); next != files.end() && next->second.archive && next->first.starts_with(log);)
    archives.push_back(&next++->second);
  return archives;
}

// ---- The pages

void AddRow(Session& ses, const Fdesc& file) {
  ses.NewElem();
  ses.AddChildNode("name", file.name);
  ses.AddChildNode("size", str::Str(file.size));
  ses.AddChildNode("moddate", file.mtime.AsDateTime());
}

/// Both lists: an element names the log whose archives are wanted.
class UserlogsAction : public tvo_api::StdListAction {
 public:
  explicit UserlogsAction(const std::string& suffix) : StdListAction("userlogs" + suffix, AdminsAndUsers) {}

  bool CheckAccess(const tvo_api::Authen& who) const override {
    // Only a limit of exactly "0" shuts a user out. The level is tested first, so no row is
    // fetched for an administrator.
    return who.level() >= axo_access::Admin || tvo_limit::GetLimit(OwnRow(who), "webdomains") != "0";
  }

  void List(Session& ses) const override {
    std::string elid = ses.Param("elid");
    // An administrator who has picked a user brings the name as "elid" and no "plid". It is moved
    // over, so elid=www-root becomes plid=www-root and the empty `elid` asks for the logs. When
    // both are given, "elid" stays the name of a log. This must precede WhoseLogs, which reads
    // "plid".
    if (IsAdmin(ses) && ses.Param("plid").empty()) ses.SetParam("plid", std::exchange(elid, {}));
    const Files files = GetUserLogs(*WhoseLogs(ses));
    if (IsAdmin(ses)) {
      ses.NewNode("plid", ses.Param("plid"));
      if (const auto back = ses.xml.GetNode(Back)) back.SetProp("func", "userlogs.users");
    }
    elid.empty() ? ListLogs(ses, files) : ListArchives(ses, files, elid);
  }

  void Get(Session& ses, const std::string& elid) const override {
    ses.NewSelect("strcount");
    for (const char* lines : {"30", "100", "500", "1000", "5000", "10000"}) ses.AddChildNode("val", lines);
    FillLog(ses, elid, 30);
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field == "strcount") FillLog(ses, ses.Param("elid"), str::Int(value));
  }

  void Del(Session& ses, const std::string& elid) const override {
    const auto chosen = OpenChosen(*WhoseLogs(ses), elid);
    // A file that has gone or no longer qualifies is passed over in silence, while FillLog and the
    // download throw for it.
    if (!chosen) return;
    if (chosen->archive) {
      new axo_job::safe::RemoveFile(chosen->folder, elid);
    } else if (chosen->writable) {
      // This goes through the open file that was judged, not through its name, so an exchange in
      // the folder can't turn it on another file.
      chosen->file.Truncate(0);  // the web server has it open
    } else {
      AXO_DEBUG(logger, "File %s has bad rights. Skip it.", elid.c_str());
    }
  }

 private:
  static constexpr char Back[] = "/doc/metadata/toolbar//toolbtn[@name='back']";

  static void ListLogs(Session& ses, const Files& files) {
    // The button leads to the list of users, which is closed to a user and offers no choice when
    // there is only the default one.
    if (!IsAdmin(ses) || tvo_db::HasOnlyDefaultUser()) ses.xml.RemoveNodes(Back);
    int rows = 0;
    for (const auto& [name, log] : files) {
      if (log.archive) continue;
      // Archives were skipped before the count, so the limit concerns rows. Row 10001 ends the
      // request with an error instead of a list cut short.
      if (++rows > MostRows) throw Session::RecordLimitExceeded();
      const auto archives = ArchivesOf(files, name);
      std::int64_t bytes = 0;
      for (const Fdesc* archive : archives) bytes += archive->size;
      AddRow(ses, log);
      ses.AddChildNode("arch", std::to_string(archives.size()));
      ses.AddChildNode("archsize", str::Str(bytes));
      if (log.writable) ses.AddChildNode("canclean", "on");
    }
  }

  static void ListArchives(Session& ses, const Files& files, const std::string& log) {
    if (!files.contains(log) || files.at(log).archive) throw axo_err::Missed("elid", log);
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='show' or @name='showarch']");
    ses.xml.RemoveNodes("/doc/metadata/coldata//col[@name='arch' or @name='archsize']");
    // For an administrator List has already put the user's name there.
    if (!IsAdmin(ses)) ses.NewNode("plid", log);
    int rows = 0;
    for (const Fdesc* archive : ArchivesOf(files, log)) {
      if (++rows > MostRows) throw Session::RecordLimitExceeded();
      AddRow(ses, *archive);
      // Unlike a log, an archive needs no write bit: Del removes it from the folder and doesn't
      // write to it.
      ses.AddChildNode("canclean", "on");
    }
  }

  /// A negative count asks for all that may be read.
  static void FillLog(Session& ses, const std::string& name, long count) {
    const auto log = OpenChosen(*WhoseLogs(ses), name);
    if (!log || log->archive) throw axo_err::Missed("elid", name);
    // The stream reads the descriptor that was judged, so the name is not looked up again.
    axo_stream::Stream stream(axo_stream::Stream::Desc{log->file.fd()}, std::ios_base::in);
    if (!stream.IsOpen()) throw axo_err::Error("userlog", "open_read", name);

    axo_stream::BackReader reader(stream);
    reader.SetFileSizeLimit(GetMaxFileSize());
    StringVector lines;
    // Comparing with != lets a negative count never be reached, so reading goes on until GetLine
    // gives up. A count of 30 stops after 30 lines, and 0 reads none.
    for (std::string line; std::ssize(lines) != count && reader.GetLine(line, '\n', Mebibyte, true);)
      lines.push_back(line);
    // The reader starts at the end and hands out the last line first, so the order is turned back
    // for display.
    std::ranges::reverse(lines);
    ses.NewNode("cont", str::Join(lines, "\n"));
  }

  struct UserlogDownload : tvo_api::ConstAction {
    explicit UserlogDownload(const Action* list) : ConstAction("download", UsersOnly, list) {}

    void Execute(Session& ses) const override {
      const std::string name = ses.Param("elid");
      const auto chosen = OpenChosen(*OwnRow(ses.auth), name);
      if (!chosen) throw axo_err::Missed("elid", name);
      // A path can lead to another file by the time it is used, so the inode of the file that was
      // judged goes with it.
      const std::string path = axo_file::ConcatPath(chosen->folder.RealName(), name);
      ses.SendFromFile(name, path, false, chosen->file.Info().Inode());
    }
  };

  /// For administrators: the users who have sites.
  class Users : public tvo_api::ListAction {
   public:
    explicit Users(const Action* list) : ListAction("users", axo_access::AccessAdmin, list) {}

    void List(Session& ses) const override {
      // With one user there is nothing to choose, so the answer points straight to his logs. List
      // turns this "elid" into "plid".
      if (tvo_db::HasOnlyDefaultUser()) return ses.Ok(Session::OkList, "func=userlogs&elid=www-root");
      // The inner join drops users without a site, so the count is at least 1.
      const std::string sql = "SELECT u.name, COUNT(w.id) FROM users u INNER JOIN webdomain w ON u.id=w.users WHERE " +
                              tvo_api::IsSeenUser(ses, "u.name") + " GROUP BY u.name";
      for (const auto row = tvo_db::GetCache()->Query(filter_.AddFilter(ses, sql)); !row->Eof(); row->Next()) {
        ses.NewElem();
        ses.AddChildNode("name", row->AsString(0));
        ses.AddChildNode("count", row->AsString(1));
      }
    }

   private:
    struct HappyFilter : tvo_api::HappyFilterAction {
      using HappyFilterAction::HappyFilterAction;
      // The elements of this list are users' names, so the owner of an element is that user
      // himself.
      UserCursor GetOwnerByElid(Session&, const std::string& elid) const override { return tvo_db::UserByName(elid); }
    };

    tvo_api::DbFilterAction filter_{this, *tvo_db::GetCache()};
    HappyFilter happy_{this};
  };

  UserlogDownload download_{this};
  Users users_{this};
};

TVO_MODULE(userlogs, "webdomain") {
  // Without the feature neither the pages nor the event on their list of users are made.
  if (!tvo_api::HasFeature("web")) return;
  new UserlogsAction("");
  new UserlogsAction(".archive");
  new tvo_api::EventHappyFilter("userlogs.users", "name", "name");
}

}  // namespace
}  // namespace tvopriv_action_userlogs
