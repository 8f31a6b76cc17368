// Mail programs know each letter by a number that Dovecot gives it. A hoster's snapshot of the whole server, once it is
// put back, would give new letters the numbers of those that had come since: POP3 programs would never fetch them, and
// others show the old letter in their place.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <storage/arrived.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include <ctime>

namespace tvopriv_mxmod_dovecot {
namespace {

const axo_log::Module logger("email", "panvera");

/// A server can't tell such a snapshot from a pause, and after one a gap in the numbers does no harm.
constexpr std::time_t Pause = 10 * 60;

/// Is written each minute.
constexpr char LastMinute[] = "var/email.minute";

struct ActionNumbers : tvo_api::Action {
  ActionNumbers() : Action("dovecot.numbers", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    const axo_file::Info last(LastMinute, axo_file::IgnoreMissed);
    if (!last.IsMissed() && last.Time() + Pause < std::time(nullptr)) SkipAll();
    axo_file::Write(LastMinute, "\n");  // at last: to look through many boxes takes longer than the pause
  }

 private:
  static void SkipAll() {
    StringMap homes;  // first: nothing is to stay open while customers' files are read
    for (auto owner = tvo_db::GetCache()->Query(
             "SELECT DISTINCT u.name, u.home FROM users u JOIN emaildomain d ON d.users=u.id");
         !owner->Eof(); owner->Next())
      homes[owner->AsString(0)] = owner->AsString(1);
    for (const auto& [owner, home] : homes) {
      const std::string mail = axo_file::ConcatPath(home, axo_cf::GetPath("MailHomeDir"));
      try {
        backup2::SkipNumbers(owner, mail, backup2::LetterLists(owner, mail));
      } catch (const axo_err::Error& error) {
        AXO_LOG(logger, WARNING, "New letters of '%s' may get old numbers: %s", owner.c_str(), error.what());
      }
    }
  }
};

TVO_MODULE(email_numbers, "email_interface") {
  new ActionNumbers;
  axo_cf::AddParam("DovecotNumbersPeriod", "1");
  periodic::RegisterAction("dovecot.numbers", "", "DovecotNumbersPeriod");
}

}  // namespace
}  // namespace tvopriv_mxmod_dovecot
