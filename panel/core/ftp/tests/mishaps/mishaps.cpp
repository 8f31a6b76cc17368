/*
 * Adds a module for the tests that breaks off the saving and deletion of FTP accounts on demand,
 * by files in var. It also supplies an empty backup.list where the panel has none.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <tvoapi/action.h>

#include <csignal>

namespace {

/// After the function, var/ftp_fail fails the request, and var/ftp_kill ends the panel once.
struct Mishap : tvo_api::Event {
  explicit Mishap(const std::string& function) : Event(function, "mishap", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (!tvo_api::IsModify(ses)) return;
    if (axo_file::Exists("var/ftp_fail")) throw axo_err::Error("late");
    if (!axo_file::Exists("var/ftp_kill")) return;
    axo_file::RemoveFile("var/ftp_kill");
    // The trigger is already removed, so the restarted panel survives its next change.
    axo_file::Write("var/at_kill", axo_file::Read("/etc/vsftpd/passwd"));
    std::raise(SIGKILL);
  }
};

struct BackupList : tvo_api::ConstAction {
  BackupList() : ConstAction("backup.list", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session&) const override {}
};

TVO_MODULE(ftp_mishaps, "ftpuser axo:last") {
  new Mishap("ftp.user.edit");
  new Mishap("ftp.user.delete");
  if (!tvo_api::HasAction("backup.list")) new BackupList;
}

}  // namespace
