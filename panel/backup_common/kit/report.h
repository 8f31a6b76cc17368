#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// What went wrong in a restore, for the one who started it to read: a file for each of them. And what the download
/// programs answer.
namespace backup2 {

std::string GetReportFile(const std::string& owner);

// Each of these adds to the report of `report_owner`, or begins a new one when he has read the last. What goes beyond
// some thousand rows is left out, and the root's attribute "full" tells so.

/// A restore is ordered, or begins. Until EndRestore with the same `id` there is a row that tells who isn't back: a
/// kill, a restart or a full memory leaves it. Its attribute "restore" is the id. When it is the user, all of him comes
/// anew, and what he lacked before goes from the report.
void BeginRestore(const std::string& report_owner, const std::string& type, const std::string& id,
                  const std::string& user);
void EndRestore(const std::string& report_owner, const std::string& id);
/// An object that the panel refused. A reply without an error adds nothing.
void SaveDataReport(const std::string& name, const std::string& owner, const std::string& report_owner,
                    const std::string& type, const axo_xml::Xml& reply);
/// What a failed step said. With code 0 each line names a file that wasn't restored, with OnPurpose nothing has failed.
constexpr int OnPurpose = 3;
void SaveFileReport(const std::string& owner, const std::string& report_owner, const std::string& text, int code);
/// The end of the run; without a report it does nothing.
void FinalizeReport(const std::string& report_owner, const std::string& type);

/// What goes wrong while the objects of a user are restored. It is added to the report when this object goes, also when
/// nothing has failed, so that a page can tell the end. A broken report is replaced.
class BackupReport {
 public:
  BackupReport(std::string owner, std::string report_owner);
  /// One that only its maker reads.
  BackupReport() = default;
  BackupReport(const BackupReport&) = delete;
  ~BackupReport();

  /// Adds all errors of a reply: `func` has refused the object `name`.
  void SaveMetadataReport(const axo_xml::Xml& reply, const std::string& name, const std::string& func);
  axo_xml::XPath errors() const { return rows_.GetNodes("/doc/elem/error"); }

 private:
  std::string owner_;
  std::string report_owner_;
  axo_xml::Xml rows_;
  std::size_t count_ = 0;
};

/// Reads a report. Once it is `viewed`, the next run begins a new one.
axo_xml::Xml GetBackupReport(const std::string& path, bool viewed);

/// The file names, a line each, in the archiver's list of errors.
std::string ParseErrorFiles(const std::string& text);

/// The document that tells a program whether its request was good: "ok", or the reason why not.
std::string DecorateAnswer(const std::string& answer);
/// The parameters with which the panel explains a failed download. `what` is the error's text.
StringMap FillDownloadError(const std::string& what);

}  // namespace backup2
