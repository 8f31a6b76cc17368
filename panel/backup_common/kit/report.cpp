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

/// What has been read makes way for the next run. Returns how many rows there are.
std::size_t Open(axo_xml::Xml& xml, const std::string& path) {
  if (axo_file::Exists(path)) xml.LoadFromFile(path);
  const axo_xml::XmlNode root = xml.GetRoot();
  root.DropProp("finalized");  // the run goes on, or another one begins
  if (root.GetProp("viewed") != "yes") return xml.GetNodes("/doc/elem").size();
  root.DropProp("viewed");
  xml.RemoveNodes("/doc/*");
  return 0;
}

axo_xml::XmlNode AddRow(const axo_xml::Xml& xml, std::size_t& rows, const std::string& name, const std::string& owner,
                        const std::string& type) {
  const auto row = xml.GetRoot()
                       .AppendChild("elem")
                       .SetProp("date", axo_date::DateTime().AsDateTime())
                       .SetProp("name", name)
                       .SetProp("owner", owner)
                       .SetProp("type", type);
  return rows++ < MostRows ? row : row.Unlink();
}

class Report {
 public:
  explicit Report(const std::string& report_owner) : path_(GetReportFile(report_owner)) { rows_ = Open(xml_, path_); }

  axo_xml::XmlNode Root() const { return xml_.GetRoot(); }

  axo_xml::XmlNode Add(const std::string& name, const std::string& owner, const std::string& type) {
    return AddRow(xml_, rows_, name, owner, type);
  }

  /// Pages read it meanwhile.
  void Save() const { axo_file::Replace(path_, xml_.Str()); }

 private:
  std::string path_;
  axo_xml::Xml xml_;
  std::size_t rows_;
};

/// The error output of a program may hold markup. A name such as "R&D" is none.
std::string WithoutMarkup(const std::string& text) {
  try {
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

void SaveDataReport(const std::string& name, const std::string& owner, const std::string& report_owner,
                    const std::string& type, const axo_xml::Xml& reply) {
  const axo_xml::XmlNode error = reply.GetNode("/doc/error");
  if (!error) return;
  Report report(report_owner);
  report.Add(name, owner, type).AppendChild(error);
  report.Save();
}

void SaveFileReport(const std::string& owner, const std::string& report_owner, const std::string& text, int code) {
  Report report(report_owner);
  const std::string clean = ReplaceBadChars(text), shown = WithoutMarkup(clean);
  if (clean != text || shown != clean) report.Root().SetProp("badchars", "yes");
  const bool database = text.find("Database") != std::string::npos;
  if (database || code != 0) {
    report.Add(shown, owner, database ? "db" : "get_data").SetProp("code", str::Str(code));
  } else {
    const StringSet noise = {"data/mod-tmp", "Fail to decode", "scp failed", "std::exception"};
    for (std::string rest = shown; !rest.empty();) {
      const std::string line = str::GetWord(rest, '\n');
      if (!noise.contains(line)) report.Add(axo_file::Name(line), owner, "file");
    }
  }
  report.Save();
}

void FinalizeReport(const std::string& report_owner, const std::string& type) {
  const std::string path = GetReportFile(report_owner);
  if (!axo_file::Exists(path)) return;
  const axo_xml::XmlFile xml(path);
  xml.GetRoot().SetProp("finalized", "yes").SetProp("type", type);
  axo_file::Replace(path, xml.Str());
}

BackupReport::BackupReport(std::string owner, const std::string& report_owner)
    : owner_(std::move(owner)), path_(GetReportFile(report_owner)) {
  try {
    rows_ = Open(xml_, path_);
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "A new report takes the place of '%s': %s", path_.c_str(), e.what());
    xml_ = {};
  }
}

BackupReport::~BackupReport() {
  try {
    axo_file::Replace(path_, xml_.Str());
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "The report '%s' is lost: %s", path_.c_str(), e.what());
  }
}

void BackupReport::SaveMetadataReport(const axo_xml::Xml& reply, const std::string& name, const std::string& func) {
  for (const auto& error : reply.GetNodes("/doc/error"))
    AddRow(xml_, rows_, name, owner_, func.substr(0, func.rfind('.'))).AppendChild(error);
}

axo_xml::Xml GetBackupReport(const std::string& path, bool viewed) {
  axo_xml::XmlFile report(path);
  if (!viewed) return report;
  report.GetRoot().SetProp("viewed", "yes");
  axo_file::Replace(path, report.Str());
  return report;
}

std::string ParseErrorFiles(const std::string& text) {
  std::string files;
  for (std::string rest = text; !rest.empty();) {
    const std::string line = str::GetWord(rest, '\n');
    if (!str::StartsWith(line, "Type:")) str::inpl::Append(files, str::CGetWord(line, '\t'), "\n");
  }
  return files;
}

std::string DecorateAnswer(const std::string& answer) {
  const axo_xml::Xml xml;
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
