#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/notloaded.h>

namespace tvopriv_email {
namespace {

// What can't be loaded is in the log already.
void LoadBackEnds(const std::string& param) {
  for (const std::string& word : str::Split<StringVector>(axo_cf::GetParam(param), " "))
    tvo_api::LoadModule("mxmod_" + word);
}

// Without its two servers mail has only its tables.
TVO_MODULE(email, "email_interface srvparam") {
  LoadBackEnds("MTA");
  LoadBackEnds("POP3");
  const std::string mta = axo_cf::GetParam("MTA"), pop3 = axo_cf::GetParam("POP3");
  if (!email::Mta() || !email::Pop3()) {
    // The domains and boxes are still there.
    if (!mta.empty() && !pop3.empty()) tvo_api::AddNotLoaded("emaildomain", "start", email::Mta() ? pop3 : mta);
    return;
  }
  LoadBackEnds("MailFilter");
  LoadBackEnds("Greylisting");

  tvo_api::AddFeature("email");
  axo_cf::AddParam("SMTPServer", "127.0.0.1");  // for the panel's own mails, unless its administrator names another one
  tvo_api::AddFeature("emailipbind");           // each domain has an address, to which DNS leads its mail
  MakeRepairs();
  MakeDomains();
  MakeBoxes();
  MakeSorter();
  MakeCertificateHooks();
  MakeDmarc();
  MakeWizardStep();
  MakeLists();
  MakeRecache();
  MakeAccountHooks();
  MakeBackup();
  MakeZoneHooks();
}

// An earlier version had other numbers there. The server's set-up would have all tables written anew for that, and
// meanwhile Exim would refuse letters to the box whose line is missing just then.
TVO_MODULE(mail_owners, "email axo:services") {
  if (!email::Mta()) return;
  tvo_api::Fix fix("mail_owners", true);
  if (!fix) return;
  try {
    email::Mta()->SetOwners();
  } catch (const axo_err::Error& error) {
    fix.Fail();
    AXO_LOG(logger, ERROR, "The owners of the mail domains were not written: %s", error.what());
  }
}

// ClamAV's set-up writes that file where there is too little memory. Here its problem also ends when it is switched
// off.
TVO_MODULE(clamav_memory, "email problems") {
  const std::string problem = "clamav.memory", id = "clamav";
  if (axo_file::Exists("/etc/systemd/system/clamav-daemon.service.d/panvera-memory.conf") &&
      !axo_file::Exists("/run/clamav/clamd.ctl"))
    tvo_api::RegisterProblem(problem, id, tvo_api::ProblemWarning, 0)
        .add_param("home", axo_file::GetCurrentDir())
        .Post();
  else
    tvo_api::DeleteProblem(problem, id);
}

}  // namespace
}  // namespace tvopriv_email
