// Tells administrators of an account that sends very many letters: mostly that is spam, from a site that was broken
// into or by a mailbox's stolen password, and after some hours other servers refuse all mail from here.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_word.h>
#include <tvoapi/execute.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>
#include <map>
#include <sstream>

namespace tvopriv_email {
namespace {

constexpr char Problem[] = "email.many_letters", Period[] = "MailSendersCheckPeriod", Limit[] = "ManyLettersAnHour";

struct Sender {
  long recipients = 0;
  std::map<std::string, long> places;  // the folders of his programs, or the hosts that have logged in
};

std::map<std::string, Sender> LastHour() {
  std::map<std::string, Sender> senders;
  axo_proc::Execute sent({"etc/features/mail/sent.sh"}, axo_proc::Execute::OutPipe);
  sent.SetTimeout(60);
  std::istringstream lines(sent.Str());
  for (std::string account, place; lines >> account;) {
    long recipients = 0;
    std::getline((lines >> recipients).ignore(), place);
    senders[account].recipients += recipients;
    senders[account].places[place] += recipients;
  }
  return senders;
}

/// Ends what a mailbox that is suspended or deleted still sends. Its connections ended then, but for those that had
/// only logged in: the log tells of a host when it sends.
void EndClosed(const std::string& address) {
  const auto box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  if (email::FindByEmailName(address, box, domain) && box->Active && domain->Active) return;
  tvo_api::ExecuteLater("setsid -f timeout 60 etc/features/mail/log_out.sh " + axo_proc::Escape(address) +
                        " >/dev/null 2>&1");
  if (!domain->Eof()) email::Mta()->HoldSent(domain);
}

struct CheckSenders : tvo_api::Action {
  CheckSenders() : Action("email.senders", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    const long limit = str::Int(axo_cf::GetParam(Limit));
    for (const auto& [account, sender] : LastHour()) {
      const bool is_box = account.find('@') != std::string::npos;
      if (is_box) EndClosed(str::Lower(account));
      if (limit <= 0 || sender.recipients < limit) continue;
      // The server's own programs write to administrators.
      if (!is_box && Column("SELECT id FROM users WHERE name=?", account).empty()) continue;
      const auto& place =
          std::max_element(sender.places.begin(), sender.places.end(), [](const auto& a, const auto& b) {
            return a.second < b.second;
          })->first;
      tvo_api::RegisterProblem(Problem, account, tvo_api::ProblemError, 0)
          .add_param("name", account)
          .add_param("count", std::to_string(sender.recipients))
          .add_param("place", str::FirstWord(place))
          .add_message("advice", is_box ? "mailbox" : "site")
          .Post();
    }
  }
};

TVO_MODULE(email_senders, "email problems periodic") {
  axo_cf::AddParam(Period, "10");
  axo_cf::AddParam(Limit, "500");
  new CheckSenders;
  periodic::RegisterAction("email.senders", "", Period);
}

}  // namespace
}  // namespace tvopriv_email
