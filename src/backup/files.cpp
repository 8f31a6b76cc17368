// The server's own files, as a kind of data.
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <backup/private.h>
#include <libaxo/axostr.h>

namespace axo_backup {
namespace {

using backup_pages::logger;
using tvo_api::Session;

// For administrators only; it answers with the root folder as the path to start from.
struct RestoreFiles : tvo_api::Action {
  RestoreFiles() : Action("restore.files", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ses.NewNode("path", "/");
  }
};

// Adds the server's files to the list of a backup's content: a module entry that describes the
// type, and a single row for "/".
struct FilesEvent : tvo_api::Event {
  FilesEvent() : Event("backup.list", "files.backup.list", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto root = ses.xml.GetRoot();
    root.AppendChild("module")
        .SetProp("name", "files")
        .SetProp("auto_filter_default", "off")
        .AppendChild("type")
        .SetProp("name", "files")
        .SetProp("filter_files", "on");
    const auto item = ses.NewElem().AppendChild("backup");
    for (const auto& [name, value] : {std::pair("type", "files"), std::pair("path", "/"), std::pair("separate", "on")})
      item.AppendChild(name, value);
  }
};

}  // namespace

// Turns the chosen file into arguments for the restore program: the data item, who asked for it,
// then the path. BackupInit::Init hands this function to the pages as their `restore_file`.
void RestoreFile(Session& ses, const backup_pages::ChosenFile& file) {
  StringVector params{"--data", file.item};
  backup_pages::AddInitiator(ses, params);
  params.insert(params.end(), {"--file", file.path});
  backup_pages::StartRestore(ses, file.backup, params, "restorefiles");
}

// Called only when `need_type_files` is set. Nothing here deletes the two objects, so they last as
// long as the process.
void MakeFilesPages() {
  new RestoreFiles;
  new FilesEvent;
}

}  // namespace axo_backup
