#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axoproc.h>
#include <tvodb/user.h>

#include "importer.h"

namespace tvopriv_action_userimport {

/// Moves what an archive of the previous version holds into the account of a user of this server. Whatever reads the
/// archive runs as that user.
class ImportAxo4Arc : public ImportAxo4Tools {
 public:
  ImportAxo4Arc() : ImportCommonTools("panvera4_arc") {}

  /// Finds the user and opens the archive. Refuses users of others, and files that the caller has no business with.
  void CheckAccess(Session& ses) override;
  void PrepareForm(Session& ses) override;
  void ValidateForm(Session& ses) override;
  void DoImport(Session& ses) override;
  std::string GetIpList(std::string sources, const std::string& separator) override;

  static constexpr size_t LargestMember = 64 << 20;  // that is read at once: a page of zeros packs well
  /// A member of the archive. Throws Error("userimport", "extract_file", member), also for a larger one.
  std::string GetFileContent(const std::string& member, size_t largest = LargestMember) const;
  axo_xml::Xml GetXmlFromArchive(const std::string& member, size_t largest = LargestMember) const;
  /// Plans the databases of one server, and adds the members that hold their dumps.
  void LoadDatabases(Session& ses, const std::string& server, axo_xml::XPath& items, StringVector& files);

 private:
  /// Runs tar on the archive, in the user's home.
  axo_proc::Execute Tar(const StringVector& arguments, int flags) const;
  /// Reads the archive to its end, and returns those names that it lacks. Throws for a broken one.
  StringSet Lacking(StringSet names) const;
  /// What the archive holds of a kind; nothing when this server has no function for it.
  axo_xml::XPath Items(const char* kind, const char* func);

  /// Refuses to go on without him: it may take hours.
  void RequireUser() const;
  void AddProgress(Session& ses, const char* name);
  void RunBatch(Session& ses);
  void PlanCertificates(Session& ses, StringSet& known);
  void PlanMail(Session& ses, StringMap& homes, StringVector& files);
  void PlanRecordsOfZones(Session& ses);
  void PlanDatabaseUser(Session& ses, const axo_xml::XmlNode& user, const std::string& database,
                        const std::string& server, const StringSet& here, StringSet& known);

  /// The user's own files go into his home, where there is no such one yet or all is to be replaced.
  void ExtractFiles(const StringSet& excluded);
  /// The rest goes into a folder that vanishes with this object. Returns what tar complains of.
  std::string ExtractParts(const StringVector& members);
  /// Makes the letters ready there, and returns each box's folder. Where all is to be replaced, letters that can't come
  /// are an error.
  StringMap UnpackMail(const StringMap& homes, const StringVector& members);
  std::string UnpackMailbox(const std::string& address, const std::string& member);
  void ExtractEmailBoxLocal(const StringMap& mail);
  void ExtractMailbox(const std::string& address, const std::string& mail);
  /// What names his folders there names them here afterwards.
  void MovePaths(const std::string& old_home);
  void RepairDirAccess();

  std::string path_;
  ResHandle archive_;
  std::shared_ptr<tvo_db::User> account_;
  bool by_himself_ = false;
  StringList addresses_;
  axo_xml::Xml content_;
  axo_file::safe::Folder parts_;
};

}  // namespace tvopriv_action_userimport
