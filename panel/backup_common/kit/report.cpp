/*
 * Keeps one XML report of restore errors per report owner and builds the answers of the download
 * programs. A change to a report goes through a Report object, which takes a lock, loads the file,
 * changes the document in memory and writes it back only when Save is called. Writers that add
 * errors call Continue first, because it clears what was read and sets up the counts on which Add
 * relies. BeginRestore leaves a waiting row that EndRestore takes away, while BackupReport gathers
 * its rows in memory and hands them over in its destructor.
 */
#include <backup_common/kit/encode.h>
#include <backup_common/kit/report.h>
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <utility>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// Each list that its owner opens reads the whole report, and who packs his own archive can fill it with millions.
constexpr std::size_t MostRows = 5'000;

/// The report in a file. Nobody else changes it meanwhile: restores of his run side by side.
class Report {
 public:
  explicit Report(std::string path) : path_(std::move(path)) {
    // The lock file is the same for the reports of all owners. It is taken before the file is read
    // and held until this object goes, so that no change made between loading and Save gets lost.
    alone_.DoLock("var/backup2_restore_report.lock", true);
    try {
      if (axo_file::Exists(path_)) xml_.LoadFromFile(path_);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "A new report takes the place of '%s': %s", path_.c_str(), e.what());
      xml_ = {};
    }
  }

  axo_xml::XmlNode Root() const { return xml_.GetRoot(); }

  /// The run goes on, or another one begins. What has been read makes way for it, but for those who still aren't back.
  Report& Continue() {
    const axo_xml::XmlNode root = Root();
    root.DropProp("finalized");
    // Rows with the attribute "restore" outlive this, as those restores haven't ended. "users" and
    // "full" describe the removed rows and must go with them.
    if (root.GetProp("viewed") == "yes") {
      xml_.RemoveNodes("/doc/*[not(@restore)]");
      root.DropProp("users");
      root.DropProp("full");
    }
    root.DropProp("viewed");
    // Counted only after the removal above. Waiting rows count towards the limit, but they aren't
    // put in named_, so a user's first real error still gets its row.
    rows_ = xml_.GetNodes("/doc/elem").size();
    for (const auto& row : xml_.GetNodes("/doc/elem[not(@restore)]")) named_.insert(Kind(row));
    return *this;
  }

  /// Behind one user's thousands of files, as after a full disk, the others are still named: they are restored again.
  void Add(const axo_xml::XmlNode& row) {
    // The insert must happen for each row, also below the limit, or a later row of the same kind
    // would pass as the first. With 5000 rows there, another "file" row of an owner who has one
    // only sets "full", while an owner not yet named still gets his.
    const bool first = named_.insert(Kind(row)).second;
    if (rows_++ < MostRows || first)
      Root().AppendChild(row);
    else
      Root().SetProp("full", "yes");
  }

  void End(const std::string& id) { xml_.RemoveNodes(Waiting(id)); }

  /// All of him comes anew: what is still missing then is told again.
  void Forget(const std::string& user) {
    xml_.RemoveNodes("/doc/elem[not(@restore)][@owner=" + axo_xml::EscapePropValue(user) + "]");
  }

  /// He is back, and the report's attribute "users" names him.
  void NameUser(const std::string& id) {
    // The waiting row is the only link from the id to the user, so this has to run before End
    // removes it. The set keeps a user who is restored twice from being named twice.
    const axo_xml::XmlNode row = xml_.GetNode(Waiting(id));
    if (!row) return;
    StringSet users = str::Split<StringSet>(Root().GetProp("users"), " ");
    users.insert(row.GetProp("owner"));
    Root().SetProp("users", str::Join(users, " "));
  }

  /// Pages read it meanwhile.
  void Save() const { axo_file::Replace(path_, xml_.Str()); }

 private:
  static std::string Waiting(const std::string& id) {
    return "/doc/elem[@restore=" + axo_xml::EscapePropValue(id) + "]";
  }

  // An owner has up to two kinds, such as "bob" and "bob file", so a flood of file rows can't hide
  // his first error of another type.
  static std::string Kind(const axo_xml::XmlNode& row) {
    return row.GetProp("owner") + (row.GetProp("type") == "file" ? " file" : "");
  }

  axo_file::Lock alone_;
  std::string path_;
  axo_xml::Xml xml_;
  // Goes on counting rows that were left out; it is zero until Continue has run.
  std::size_t rows_ = 0;
  StringSet named_;
};

/// What an archive names can be megabytes long.
std::string Short(std::string text) {
  constexpr std::size_t most = 2'000;
  if (text.size() <= most) return text;
  // If the cut falls inside a UTF-8 letter, it moves back to the letter's first byte. With a
  // two-byte letter at 1999 and 2000, the byte at 2000 is a continuation, so end becomes 1999 and
  // the whole letter is dropped.
  std::size_t end = most;
  while (end > 0 && (text[end] & 0xC0) == 0x80) --end;  // within a letter
  return text.substr(0, end) + "...";
}

/// A row that is in no report yet.
axo_xml::XmlNode NewRow(const axo_xml::Xml& aside, const std::string& name, const std::string& owner,
                        const std::string& type) {
  return aside.GetRoot()
      .AppendChild("elem")
      .SetProp("date", axo_date::DateTime().AsDateTime())
      .SetProp("name", name)
      .SetProp("owner", owner)
      .SetProp("type", type);
}

/// The error output of a program may hold markup. A name such as "R&D" is none.
std::string WithoutMarkup(const std::string& text) {
  try {
    // Text that doesn't parse as the content of an element comes back unchanged through the catch.
    const axo_xml::XmlString xml("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<doc>" + text + "</doc>");
    return xml.GetRoot().Str();
  } catch (const axo_err::Error&) {
    return text;
  }
}

}  // namespace

std::string GetReportFile(const std::string& owner) {
  return "var/backup2_restore_report." + owner + ".xml";
}

void BeginRestore(const std::string& report_owner, const std::string& type, const std::string& id,
                  const std::string& user) {
  const axo_xml::Xml aside;
  Report report(GetReportFile(report_owner));
  // End comes first so that a restore which is ordered and then begins, or begins again after a
  // kill, has one waiting row and not two. The new row bypasses Add, so a full report can't keep
  // it out.
  report.Continue().End(id);
  if (id == user) report.Forget(user);  // not for chosen files
  report.Root().SetProp("type", type).AppendChild(NewRow(aside, user, user, "get_data").SetProp("restore", id));
  report.Save();
}

void EndRestore(const std::string& report_owner, const std::string& id) {
  Report report(GetReportFile(report_owner));
  // There is no Continue here: the end of one restore adds no error, so it leaves the rows and the
  // marks "viewed" and "finalized" alone.
  report.NameUser(id);
  report.End(id);
  report.Save();
}

void SaveDataReport(const std::string& name, const std::string& owner, const std::string& report_owner,
                    const std::string& type, const axo_xml::Xml& reply) {
  const axo_xml::XmlNode error = reply.GetNode("/doc/error");
  // Returns before the report is opened, so a good reply neither takes the lock nor clears a
  // report that has been read.
  if (!error) return;
  const axo_xml::Xml aside;
  const axo_xml::XmlNode row = NewRow(aside, name, owner, type);
  row.AppendChild(error);
  Report report(GetReportFile(report_owner));
  report.Continue().Add(row);
  report.Save();
}

void SaveFileReport(const std::string& owner, const std::string& report_owner, const std::string& text, int code) {
  const axo_xml::Xml aside;
  Report report(GetReportFile(report_owner));
  report.Continue();
  const std::string clean = ReplaceBadChars(text), shown = WithoutMarkup(clean);
  if (clean != text || shown != clean) report.Root().SetProp("badchars", "yes");
  // Looked for in the raw text, before cleaning could change it. Such a text becomes one row even
  // with code 0, instead of being split into file names.
  const bool database = text.find("Database") != std::string::npos;
  if (database || code != 0) {
    report.Add(NewRow(aside, shown, owner, database ? "db" : "get_data").SetProp("code", str::Str(code)));
  } else {
    const StringSet noise = {"data/mod-tmp", "Fail to decode", "scp failed", "std::exception"};
    for (std::string rest = shown; !rest.empty();) {
      const std::string line = str::GetWord(rest, '\n');
      // Only a line that equals one of these entirely is skipped; a longer line that contains one
      // still gets a row.
      if (!noise.contains(line)) report.Add(NewRow(aside, axo_file::Name(line), owner, "file"));
    }
  }
  report.Save();
}

void FinalizeReport(const std::string& report_owner, const std::string& type) {
  const std::string path = GetReportFile(report_owner);
  // Without this check, Save would create a report for a run that had nothing to tell.
  if (!axo_file::Exists(path)) return;
  const Report report(path);
  report.Root().SetProp("finalized", "yes").SetProp("type", type);
  report.Save();
}

BackupReport::BackupReport(std::string owner, std::string report_owner)
    : owner_(std::move(owner)), report_owner_(std::move(report_owner)) {}

BackupReport::~BackupReport() {
  // An object made by the default constructor has no report owner, and its rows are simply
  // dropped.
  if (report_owner_.empty()) return;
  // An exception that left a destructor would end the program, so a failure here is only logged.
  // The lock is taken just now, not during the whole restore, and Continue and Save run even
  // without rows.
  try {
    Report report(GetReportFile(report_owner_));
    report.Continue();
    for (const auto& row : rows_.GetNodes("/doc/elem")) report.Add(row);
    report.Save();
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "The report for '%s' is lost: %s", report_owner_.c_str(), e.what());
  }
}

void BackupReport::SaveMetadataReport(const axo_xml::Xml& reply, const std::string& name, const std::string& func) {
  for (const auto& error : reply.GetNodes("/doc/error")) {
    // Limits the memory that one user's errors can take before the destructor runs.
    if (count_++ >= MostRows) return;
    // The type is the function's name up to its last dot: "user.edit" gives "user". Without a dot
    // rfind returns npos, and the whole name is kept.
    const auto added = NewRow(rows_, Short(name), owner_, func.substr(0, func.rfind('.'))).AppendChild(error);
    for (auto param = added.FirstChild(); param; param = param.Next()) param.SetContent(Short(param.Str()));
  }
}

axo_xml::Xml GetBackupReport(const std::string& path, bool viewed) {
  if (viewed) {
    const Report report(path);
    // The mark removes nothing yet, so the reader still gets the rows below; the next Continue
    // drops them.
    report.Root().SetProp("viewed", "yes");
    report.Save();
  }
  return axo_xml::XmlFile(path);
}

std::string ParseErrorFiles(const std::string& text) {
  std::string files;
  for (std::string rest = text; !rest.empty();) {
    const std::string line = str::GetWord(rest, '\n');
    // Keeps what stands before the first tab: "data/a.txt", a tab and a reason give "data/a.txt".
    // Lines that begin with "Type:" name no file.
    if (!str::StartsWith(line, "Type:")) str::inpl::Append(files, str::CGetWord(line, '\t'), "\n");
  }
  return files;
}

std::string DecorateAnswer(const std::string& answer) {
  const axo_xml::Xml xml;
  // Any answer but exactly "ok" counts as a reason: "no space" becomes "ERR no space".
  xml.GetRoot().AppendChild("status", answer == "ok" ? answer : "ERR " + answer);
  return xml.Str(true);
}

StringMap FillDownloadError(const std::string& what) {
  AXO_LOG(logger, TRACE, "%s what = '%s'", __func__, what.c_str());
  const std::string password = "backup2_invalid_password";
  return {
      {"func", "backup2.download"},
      {"sok", "ok"},
      {"out", "html"},
      {"error_type", what == "Type: '" + password + "'" ? password : "backup2_create_download"},
  };
}

}  // namespace backup2
